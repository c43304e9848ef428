/**
 * Copying objects to the system clipboard and pasting them, between drawings, windows and programs. The window
 * keeps its own copy as well, for when the system's clipboard can't have it.
 */
import { keptOutTexts } from '../../src/core/dxf/write/unwritable.ts'
import {
  drawingText,
  fragmentDxfSteps,
  keptOutOfFragment,
  type PasteOptions,
  type PasteResult,
  pasteFragmentSteps,
  readFragmentSteps,
} from '../../src/core/edit/fragments.ts'
import { NameFinder, Needs } from '../../src/core/edit/neededNames.ts'
import { boxAround } from '../../src/core/geometry/bounds.ts'
import { dimensionContent } from '../../src/core/geometry/dimensionContent.ts'
import { INSUNITS } from '../../src/core/geometry/measure.ts'
import { getLayer } from '../../src/core/model/document.ts'
import { nameKey } from '../../src/core/model/names.ts'
import { hidesOwn } from '../../src/core/model/shownContent.ts'
import { spaceSnapshotOf } from '../../src/core/model/snapshot.ts'
import { drain, runSliced, type Steps } from '../../src/core/model/steps.ts'
import type {
  Box,
  DimensionEntity,
  Document,
  Entity,
  LoadedImage,
  Point,
  TextStyle,
} from '../../src/core/model/types.ts'
import { snapToGrid } from '../../src/core/scene/draw/draftingGrid.ts'
import { refusalTracker } from '../../src/core/xref/loading.ts'
import { lastName, relativePath } from '../../src/core/xref/paths.ts'
import { canBeShown } from '../../src/core/xref/pictureFormats.ts'
import type { Command } from '../app/commands/registry.ts'
import { homePath } from '../app/docState.ts'
import type { AppHost } from '../app/host.ts'
import { imagePaths, loadDrawingImages } from '../app/opening/images.ts'
import { readDxfAsync } from '../app/opening/readerThread.ts'
import { firstOf } from '../app/opening/references.ts'
import { Queue } from '../app/queue.ts'
import { shownUnits } from '../app/units.ts'
import { api } from '../bridge.ts'
import { toast } from '../dialogs/kit.ts'
import { unlistedMarkups } from '../markups/visibility.ts'
import { markUsed } from '../viewport/staysSelected.ts'
import { isNews } from './news.ts'
import { pickPoint } from './pickPoint.ts'

type PasteMode = 'clip' | 'block' | 'orig'

/** Many objects take a moment: whoever pastes meanwhile means them, and the last copy is the one that stays. */
const copies = new Queue()
const systemWrites = new Queue()

/** The last fragment copied in this window. */
let clip: string | null = null
/** The drawing that it comes from, as long as that is open. */
let clipSource: WeakRef<Document> | null = null
/** The system's clipboard hasn't got it. */
let clipLocal = false

/** Splitting up a text of so many characters would hold the window; a thread does it. */
const LONG_TEXT = 1_000_000

export function clipboardCommands(app: AppHost): readonly Command[] {
  const copy = (base: boolean) => () => copyClip(app, { base })
  const paste = (mode: PasteMode) => () => {
    // What was pasted stays selected: Enter pastes again, and does nothing else to it.
    if (app.toolId === 'select') app.lastCommand = `paste${mode}`
    return pasteClip(app, mode)
  }
  return [
    { id: 'copyclip', label: 'Copy', names: ['copyclip'], keys: ['Ctrl+C'], run: copy(false) },
    {
      id: 'copybase',
      label: 'Copy with Base Point',
      names: ['copybase'],
      keys: ['Ctrl+Shift+C'],
      run: copy(true),
    },
    { id: 'pasteclip', label: 'Paste', names: ['pasteclip'], keys: ['Ctrl+V'], run: paste('clip') },
    {
      id: 'pasteblock',
      label: 'Paste as Block',
      names: ['pasteblock'],
      keys: ['Ctrl+Shift+V'],
      run: paste('block'),
    },
    {
      id: 'pasteorig',
      label: 'Paste to Original Coordinates',
      names: ['pasteorig'],
      hint: 'PASTEORIG',
      run: paste('orig'),
    },
  ]
}

/** Copied objects travel as text, which no field and no note means. The command line takes them for what they are. */
export function keepObjectsOutOfFields(commandBox: HTMLElement): void {
  const refuse = (event: ClipboardEvent) => {
    if (event.target === commandBox) return
    if (drawingText(event.clipboardData?.getData('text/plain')) === null) return
    event.preventDefault()
    event.stopPropagation()
    toast('The clipboard holds drawing objects, not text.')
  }
  document.addEventListener('paste', refuse, { capture: true })
}

/** Copies what is selected; with `base` the user first says which point it is held by. */
function copyClip(app: AppHost, { base = false } = {}): void {
  const ids = [...app.vp.selection]
  if (!ids.length) {
    app.toast('Select objects first, then copy.')
    return
  }
  if (base) pickPoint(app, 'COPYBASE  Specify base point:', (p) => void copy(app, ids, p))
  else void copy(app, ids, heldBy(app.vp))
}

/** The point that a copy is held by when nobody says so. With grid snap on, it lies on the grid as its source does. */
function heldBy(vp: AppHost['vp']): Point | null {
  const corner = lowerLeftCorner(vp)
  return corner && vp.settings.gridSnap ? snapToGrid(corner, vp.gridSnapSpacing()) : corner
}

/** Of what is selected; endless lines have none but the point that they go through. */
function lowerLeftCorner(vp: AppHost['vp']): Point | null {
  const corner = { x: Infinity, y: Infinity }
  let onLine: Point | null = null
  for (const entity of vp.selectedEntities()) {
    // The windows of a sheet aren't copied.
    if (entity.type === 'VIEWPORT') continue
    if (entity.type === 'XLINE' || entity.type === 'RAY') {
      onLine ??= entity.p
      continue
    }
    const box = entity.type === 'DIMENSION' ? linesOf(entity, vp.doc) : vp.index.bboxOf(entity)
    if (!box) continue
    corner.x = Math.min(corner.x, box.minx)
    corner.y = Math.min(corner.y, box.miny)
  }
  return Number.isFinite(corner.x + corner.y) ? corner : onLine
}

/** The box of a dimension without its points: one may mark the origin that it measures from. */
function linesOf(e: DimensionEntity, doc: Document): Box | null {
  return boxAround(dimensionContent(e, doc).entities.filter(({ type }) => type !== 'POINT'))
}

/** How many objects locked layers hold back from whoever copies all that can be selected, and means the rest, too. */
function heldBackByLocks(vp: AppHost['vp'], copied: ReadonlySet<number>): number {
  let count = 0
  for (const entity of vp.doc.entities) {
    if (copied.has(entity.id) || !vp.sees(entity) || !vp.index.bboxOf(entity)) continue
    if (vp.isSelectable(entity)) return 0
    count += 1
  }
  return count
}

async function copy(app: AppHost, ids: readonly number[], base: Point | null): Promise<void> {
  markUsed(app.vp)
  const { doc, fileDoc: source } = app
  const units = shownUnits(app)
  const drawing = homePath(app.active)
  const wanted = new Set(ids)
  const keptOut = keptOutOfFragment(
    doc,
    doc.entities.filter(({ id }) => wanted.has(id)),
  )
  const notCopied = keptOutTexts(keptOut)
  const locked = heldBackByLocks(app.vp, wanted)
  if (locked) notCopied.push(`${locked} on locked layers`)
  const missing = notCopied.length ? `. Not copied: ${notCopied.join(', ')}` : ''
  const count = [...keptOut.values()].reduce((left, number) => left - number, ids.length)
  // Who copies to cut erases before all of it is written, or before its turn has come.
  const copied = spaceSnapshotOf(doc)
  const text = await copies.run(async () => {
    clip = await runSliced(fragmentDxfSteps(copied, ids, base, units, drawing))
    clipSource = new WeakRef(source)
    clipLocal = true
    return clip
  })
  const done = () => app.toast(`${count} object(s) copied${missing}`, missing ? 4000 : 1500)
  if (!api.clipboardWriteDxf) {
    done()
    return
  }
  try {
    if ((await systemWrites.run(() => api.clipboardWriteDxf?.(text))) === false) {
      app.toast('Selection too large for the system clipboard - copied inside Kelvane only.', 4000)
      return
    }
    // Something else may have been copied since.
    if (clip === text) clipLocal = false
  } catch {
    // The window's own copy is pasted then.
  }
  done()
}

async function pasteClip(app: AppHost, mode: PasteMode = 'clip'): Promise<void> {
  const name = `PASTE${mode.toUpperCase()}`
  const copied = await app.starts.wait(name, 'the clipboard', copiedFragment())
  if (!copied) return
  const { text, isSystem, fragment } = copied
  const source = text === clip ? clipSource : null
  if (!fragment) {
    app.toast(
      isSystem
        ? 'Nothing to paste (the clipboard holds no drawing objects).'
        : 'The clipboard holds no drawing objects.',
    )
    return
  }
  if (mode === 'orig') {
    await place(app, fragment, source, { orig: true })
    return
  }
  const asBlock = mode === 'block'
  pickPoint(app, `${name}  Specify insertion point:`, (at) => {
    void place(app, fragment, source, { at, asBlock })
  })
}

async function copiedFragment() {
  await copies.run(() => {})
  const found = await clipboardText()
  return { ...found, fragment: await fragmentIn(found.text) }
}

async function clipboardText() {
  const own = { text: clip, isSystem: false }
  if ((clipLocal && clip) || !api.clipboardReadDxf) return own
  try {
    return { text: await api.clipboardReadDxf(), isSystem: true }
  } catch {
    return own
  }
}

async function fragmentIn(text: string | null): Promise<Document | null> {
  if (!text || text.length < LONG_TEXT) return runSliced(readFragmentSteps(text))
  const content = drawingText(text)
  if (content === null) return null
  const fragment = await readDxfAsync({ text: content }).catch(() => null)
  return fragment?.entities.length ? fragment : null
}

/** In slices until the user does something else: the rest is then done first. */
async function place(
  app: AppHost,
  fragment: Document,
  source: WeakRef<Document> | null,
  options: PasteOptions,
): Promise<void> {
  // Between the model and the sheets of one drawing a unit stays a unit.
  const isAtHome = source?.deref() === app.fileDoc
  const units = isAtHome ? fragment.units : shownUnits(app)
  const steps = placeSteps(app, fragment, { ...options, units, drawing: homePath(app.active) })
  const finish = () => drain(steps)
  const listening = new AbortController()
  const { signal } = listening
  for (const input of ['keydown', 'pointerdown']) {
    addEventListener(input, finish, { capture: true, signal })
  }
  app.handOvers.add(finish)
  try {
    // With every pause comes a frame that shows what was added, and takes longer than adding it.
    await runSliced(steps, { budgetMs: 40 })
  } finally {
    listening.abort()
    app.handOvers.delete(finish)
  }
}

function* placeSteps(app: AppHost, fragment: Document, options: PasteOptions): Steps<void> {
  const pasted = yield* pasteFragmentSteps(app.session, fragment, options)
  app.vp.selectWithinReach(pasted.entities.map(({ id }) => id))
  // New references of a drawing that has a folder are being loaded.
  const references = homePath(app.active) ? [] : pasted.references
  const notes = pasteNotes({ ...pasted, references }, fragment.units, options.units ?? 0)
  notes.push(...hiddenNotes(app, pasted))
  const { fileDoc } = app
  const looks = [...dashNotes(fragment, pasted.scale, fileDoc), ...fontNotes(fragment, fileDoc)]
  // How the same drawings differ is told with the first paste only.
  notes.push(...looks.filter((note) => isNews(note, fileDoc)))
  if (options.asBlock) notes.push(...unlistedMarkups(fragment.entities))
  const done = `${pasted.entities.length} object(s) pasted`
  const losses = [...pasted.notes]
  if (pasted.leftOut.size) {
    losses.unshift(`Not pasted: ${keptOutTexts(pasted.leftOut).join(', ')} (can't be moved).`)
  }
  const said = notes.length ? `${done} - ${notes.join('; ')}` : done
  const text = losses.length ? `${said}. ${losses.join(' ')}` : said
  app.toast(text, text === done ? 1500 : 4000)
  if (text !== done) app.log(text)
  void pastePictures(app, pasted.entities, text)
}

/** Whoever sees a frame without its picture is told why, after what was `told` of the paste. */
export async function pastePictures(
  app: AppHost,
  pasted: readonly Entity[],
  told: string,
): Promise<void> {
  const { fileDoc } = app
  const missing = (await showPictures(app, pasted)).filter((path) => isNews(path, fileDoc))
  if (!missing.length) return
  const namesOf = (paths: readonly string[]) => firstOf([...new Set(paths.map(lastName))])
  const later = namesOf(missing.filter(canBeShown))
  const never = namesOf(missing.filter((path) => !canBeShown(path)))
  const text = [
    later &&
      `Pictures not loaded: ${later}. If their files are still there, they show once the drawing is saved and opened again.`,
    never && `Pictures of a format that can't be shown (PNG, JPEG, BMP and GIF can): ${never}.`,
  ]
    .filter(Boolean)
    .join(' ')
  app.toast(`${told.replace(/\.$/, '')}. ${text}`, 9000)
  app.log(text)
}

/** Shows the pictures that are new in the drawing, in pasted blocks too, and answers the paths of those it can't. */
async function showPictures(app: AppHost, pasted: readonly Entity[]): Promise<string[]> {
  const { fileDoc: doc } = app
  const home = homePath(app.active)
  const paths = new Set(imagePaths(doc).keys())
  for (const e of pasted) if (e.type === 'IMAGE' && e.path) paths.add(e.path)
  const missing = [...paths].filter((path) => !doc.images?.has(path))
  if (!missing.length) return []
  // A drawing that is open may show them already, from a folder that this one can't read from.
  const shown = new Map<string, LoadedImage>()
  for (const { doc: open } of app.tabs) {
    for (const image of open.images?.values() ?? []) {
      if (image.status !== 'loaded' || !image.file) continue
      shown.set(image.file, image)
      shown.set(relativePath(home, image.file), image)
    }
  }
  const found = missing.filter((path) => shown.has(path))
  if (!home && !found.length) return missing
  doc.images ??= new Map()
  for (const path of found) doc.images.set(path, shown.get(path)!)
  if (home && found.length < missing.length) {
    // Whether files outside its folder may be read is asked when the drawing is opened again.
    const reader = { imageRead: api.imageRead, tracker: refusalTracker() }
    await loadDrawingImages(reader, doc, home, { retry: true })
  }
  if (app.fileDoc === doc) app.vp.refreshStructure()
  return missing.filter((path) => (doc.images?.get(path)?.status ?? 'notfound') === 'notfound')
}

function pasteNotes(
  { scale, renamed, references }: PasteResult,
  from: number,
  to: number,
): string[] {
  const notes: string[] = []
  if (scale !== 1) {
    const factor = Number(scale.toPrecision(6))
    notes.push(`scaled ×${factor} from ${unitsName(from)} to ${unitsName(to)}`)
  }
  if (renamed.length) {
    const names = renamed.map(([before, after]) => `${before} → ${after}`)
    notes.push(`blocks renamed: ${names.join(', ')}`)
  }
  if (references.length)
    notes.push(`not loaded yet: ${references.join(', ')} (see External References)`)
  return notes
}

/** Whoever sees nothing come would paste again. */
function hiddenNotes({ vp, doc }: AppHost, { block, entities }: PasteResult): string[] {
  const pasted = (block !== null && doc.blocks.get(block)?.entities) || entities
  const hidden = pasted.filter((entity) => !vp.sees(entity))
  if (!hidden.length) return []
  // What a block holds may be hidden although its own layer shows.
  const onHidden = hidden.filter((e) => e.type !== 'INSERT' || hidesOwn(getLayer(doc, e.layer)))
  const layers = [...new Set(onHidden.map(({ layer }) => layer))]
  const names = layers.length ? ` (${firstOf(layers)})` : ''
  return [`${hidden.length} can't be seen, as their layers are off or frozen here${names}`]
}

/** Dashes may be too long or too short to be seen at another scale. */
function dashNotes(fragment: Document, scale: number, { header }: Document): string[] {
  if (![...fragment.linetypes.values()].some(({ pattern }) => pattern.length > 0)) return []
  const own = header.ltscale || 1
  const wanted = Number(((fragment.header.ltscale || 1) * scale).toPrecision(6))
  if (Math.abs(wanted - own) <= 1e-5 * own) return []
  return [`linetype scale here is ${own}: LTSCALE ${wanted} shows the dashes as they were`]
}

/** Texts that look different here, since the drawing has their style with another font. */
function fontNotes(fragment: Document, doc: Document): string[] {
  const fontOf = ({ fontFile, font }: TextStyle) => (fontFile || font).replace(/\.\w{3}$/, '')
  const own = new NameFinder(doc.textStyles)
  const others = [...fragment.textStyles.values()].flatMap((style) => {
    const here = own.find(style.name)?.[1]
    const isSame = !here || fontOf(here).toLowerCase() === fontOf(style).toLowerCase()
    return isSame ? [] : [{ name: style.name, here: fontOf(here), there: fontOf(style) }]
  })
  if (!others.length) return []
  // A fragment has a standard style even when no text is in it.
  const needs = new Needs(fragment)
  needs.visit(fragment.entities)
  return others
    .filter(({ name }) => needs.textStyles.has(nameKey(name)))
    .map(({ name, here, there }) => `texts in ${name} have the font ${here} here, not ${there}`)
}

export function unitsName(code: number): string {
  return INSUNITS.find(([known]) => known === code)?.[1] ?? `units ${code}`
}
