/**
 * What must hold in the window whatever the user did. Runs in the page: a state of a drawing is known by its
 * top undo step, so whenever a step is on top again, the same objects must lie in the same places.
 */
import type { DocState } from '../../renderer/app/docState.ts'
import { dxfBytesOf } from '../../renderer/app/saving/writing.ts'
import { readDxf } from '../../src/core/dxf/read/readDxf.ts'
import { compareDocuments } from '../../src/core/dxf/readBack.ts'
import { definedLinetypes, isDefined } from '../../src/core/dxf/write/changes.ts'
import { unwritable } from '../../src/core/dxf/write/unwritable.ts'
import { moveEntities } from '../../src/core/edit/transformCommands.ts'
import type { Session } from '../../src/core/model/session.ts'
import type { Block, Document, Entity } from '../../src/core/model/types.ts'
import { gripsOf } from '../../src/core/pick/grips.ts'

type State = Map<string, readonly (Entity | string)[]>

const known = new WeakMap<Session, Map<number, State>>()
/** The last state of each drawing that was held against its file. */
const compared = new WeakMap<DocState, string>()

const TABLES = ['views', 'layerStates', 'textStyles'] as const
const textOf = (entry: readonly [string, unknown]) =>
  JSON.stringify(entry, (_, value) => (value instanceof Map ? [...value] : value))

/** All blocks but those that showed a dimension and wait for redo: they may come and go. */
function blocksInUse({ blocks, entities, layouts = [] }: Document): Block[] {
  const shown = new Set<string>()
  for (const list of [{ entities }, ...layouts, ...blocks.values()]) {
    for (const entity of list.entities) if (entity.type === 'DIMENSION') shown.add(entity.block)
  }
  return [...blocks.values()].filter(({ name }) => !/^\*D\d+$/i.test(name) || shown.has(name))
}

function stateOf(doc: Document): State {
  const state: State = new Map<string, readonly (Entity | string)[]>([
    ['the model', [...doc.entities]],
    ['the sheets', (doc.layouts ?? []).map(({ entities: _, ...sheet }) => JSON.stringify(sheet))],
  ])
  for (const table of TABLES) {
    // What a reference brings comes and goes with its file.
    const own = [...(doc[table] ?? [])].filter(([, entry]) => !('xrefDep' in entry))
    state.set(table, own.map(textOf))
  }
  for (const entry of doc.dimStyles ?? []) state.set(`style ${entry[0]}`, [textOf(entry)])
  for (const { name, entities } of doc.layouts ?? []) state.set(`layout ${name}`, [...entities])
  const layers = [...doc.layers.values()].filter(({ xrefDep }) => xrefDep === undefined)
  // The panel of a comparison turns its layers on and off as part of looking.
  if (!doc.isCompare)
    state.set(
      'the layers',
      layers.map((layer) => JSON.stringify(layer)),
    )
  for (const { name, entities, xref, xrefDep } of blocksInUse(doc)) {
    if (!xref && xrefDep === undefined) state.set(`block ${name}`, [...entities])
  }
  return state
}

function difference(then: State, now: State): string | null {
  for (const name of new Set([...then.keys(), ...now.keys()])) {
    // The style that dimensions begin with stays.
    if (!then.has(name) && name.startsWith('style ')) continue
    const before = then.get(name)
    const after = now.get(name)
    if (!before || !after) return `${name} is ${before ? 'gone' : 'new'}`
    const at = before.findIndex((item, i) => item !== after[i])
    if (at >= 0 || before.length !== after.length) {
      const place = at < 0 ? before.length : at
      const text = (item: unknown) => JSON.stringify(item)?.slice(0, 300)
      return `${name} at ${place} of ${before.length}: ${text(before[place])} became ${text(after[place])}`
    }
  }
  return null
}

/** Where in the page a grip of some object is, when it can be seen. */
export function gripPlace(luck: number): [x: number, y: number] | null {
  const { vp, doc } = app
  const entity = doc.entities[Math.floor(luck * doc.entities.length)]
  const grips = entity ? gripsOf(entity) : []
  if (!grips.length) return null
  const { x, y } = vp.toScreen(grips[Math.floor(luck * 1e6) % grips.length])
  const { left, top } = vp.canvas.getBoundingClientRect()
  const isSeen = x > 0 && y > 0 && x < vp.view.width && y < vp.view.height
  return isSeen ? [Math.round(left + x), Math.round(top + y)] : null
}

let steps = 0
const counted = new WeakMap<Session, number>()

/** How many undo steps were made in all drawings so far. */
export const stepsMade = () => steps

/** What was changed without an undo step, or not given back by undo or redo. */
export function lostEdit(): string | null {
  for (const { session, doc, file, places } of app.tabs) {
    // Its groups are made anew without a step, as long as it has none.
    if (doc.isCompare && !session.canUndo && !session.canRedo) known.delete(session)
    const fault = lostIn(session, () => stateOf(doc))
    if (fault) return `${file.name}, ${fault}`
    if (!places.block) continue
    const { edit } = places.block
    const copy = () => new Map([['the copy', [...edit.doc.entities, JSON.stringify(edit.state)]]])
    const faultInBlock = lostIn(edit.session, copy)
    if (faultInBlock) return `block ${edit.name} of ${file.name}, ${faultInBlock}`
  }
  return null
}

function lostIn(session: Session, look: () => State): string | null {
  steps += session.stepSeq - (counted.get(session) ?? 0)
  counted.set(session, session.stepSeq)
  // Without the oldest steps the bottom of the stack no longer is one state.
  const step = session.topStep || (session.savedStep === -1 ? -1 : 0)
  if (step < 0) return null
  const states = known.get(session) ?? new Map<number, State>()
  known.set(session, states)
  const now = look()
  const then = states.get(step)
  const fault = then && difference(then, now)
  if (fault) return `step ${step} "${session.undoLabel}": ${fault}`
  if (!then) states.set(step, now)
  return null
}

/**
 * How a drawing that counts as saved differs from its file. What a DXF can't hold is another matter, so it is
 * held against what a save would write now.
 */
export async function unsavedEdit(): Promise<string | null> {
  for (const tab of [...app.tabs]) {
    if (!tab.file.path || tab.session.dirty || tab.saving || tab.file.format !== 'dxf') continue
    const state = `${tab.file.path} ${tab.session.topStep}`
    if (compared.get(tab) === state) continue
    // Without changes it is the file of someone else, perhaps a damaged one.
    if (!tab.session.savedStep) continue
    const file = await api.readLargeFile?.(tab.file.path)
    if (!file) return `${tab.file.path} can't be read`
    const read = readDxf(new Uint8Array(await file.arrayBuffer()))
    const again = readDxf(dxfBytesOf(tab.doc))
    const fault = documentDifference(again, read) ?? documentDifference(tab.doc, again)
    if (fault) return `${tab.file.name} differs from its file: ${fault}`
    compared.set(tab, state)
  }
  return null
}

/** The first space in which a drawing read back differs, apart from what the save told it would leave out, and how. */
export function documentDifference(saved: Document, read: Document): string | null {
  const renamed = saved.lastWriteReport?.renamedBlocks
  const differs = (
    name: string,
    ours: readonly Entity[],
    theirs: readonly Entity[] | undefined,
  ) => {
    if (!theirs) return `${name} is missing`
    const written = ours.filter((entity) => unwritable(entity, saved) === null)
    const result = compareDocuments(
      { ...saved, entities: written },
      { ...read, entities: [...theirs] },
      5,
      renamed,
    )
    if (result.ok) return lookDifference(name, written, theirs, saved)
    const counts = [...result.counts].filter(([, [a, b]]) => a !== b)
    return `${name}: ${[...result.mismatched].map(([type, count]) => `${count} ${type}`).join(', ')} changed; ${counts.map(([type, [a, b]]) => `${type} ${a} became ${b}`).join(', ')}`
  }
  const model = differs('the model', saved.entities, read.entities)
  if (model) return model
  for (const { name, entities } of saved.layouts ?? []) {
    const other = read.layouts?.find((layout) => layout.name === name)
    const fault = differs(`layout ${name}`, entities, other?.entities)
    if (fault) return fault
  }
  for (const { name, entities, xref, xrefDep } of blocksInUse(saved)) {
    // What a reference brings stays in its own file.
    if (xref || xrefDep !== undefined) continue
    const other = read.blocks.get(renamed?.get(name) ?? name)
    if (!other && !entities.length) continue
    const fault = differs(`block ${name}`, entities, other?.entities)
    if (fault) return fault
  }
  return null
}

/** The first layer, colour and line that more or fewer objects have. */
function lookDifference(
  name: string,
  ours: readonly Entity[],
  theirs: readonly Entity[],
  { linetypes }: Document,
): string | null {
  const defined = definedLinetypes(linetypes)
  const numbers = new Map<string, number>()
  const count = (entities: readonly Entity[], by: number) => {
    for (const { type, layer, color, linetype, lineweight } of entities) {
      // A save tells that it writes any other as BYLAYER.
      const kept = linetype && isDefined(defined, linetype) ? linetype : 'BYLAYER'
      const look = [type, layer, color, kept, lineweight].join(' ').toUpperCase()
      numbers.set(look, (numbers.get(look) ?? 0) + by)
    }
  }
  count(ours, 1)
  count(theirs, -1)
  const odd = [...numbers].find(([, number]) => number !== 0)
  return odd ? `${name}: ${odd[1]} more ${odd[0]}` : null
}

/** Which pixels change when the picture, patched edit by edit, is made anew. */
export async function stalePixels(): Promise<{ count: number; places: string }> {
  const { vp } = app
  const { canvas, ctx } = vp
  const picture = async () => {
    vp.finishBuilding()
    // That of very many objects is drawn over several frames.
    for (let frame = 0; frame < 10 || !vp.isDrawn; frame++) {
      vp.render()
      await new Promise(requestAnimationFrame)
    }
    return ctx.getImageData(0, 0, canvas.width, canvas.height).data
  }
  const patched = await picture()
  vp.refreshStructure()
  vp.invalidate()
  const anew = await picture()
  // An object that came back by undo lies on top until then, so only where nothing was or is counts.
  const isEmpty = (picture: Uint8ClampedArray, at: number) =>
    Math.abs(picture[at] - background[0]) +
      Math.abs(picture[at + 1] - background[1]) +
      Math.abs(picture[at + 2] - background[2]) <
    30
  const background = [1, 3, 5].map((at) => Number.parseInt(vp.background.slice(at, at + 2), 16))
  const changed: string[] = []
  for (let i = 0; i < anew.length; i += 4) {
    const apart =
      Math.abs(anew[i] - patched[i]) +
      Math.abs(anew[i + 1] - patched[i + 1]) +
      Math.abs(anew[i + 2] - patched[i + 2])
    if (apart > 200 && isEmpty(anew, i) !== isEmpty(patched, i)) {
      const pixel = i / 4
      changed.push(`${pixel % canvas.width},${Math.floor(pixel / canvas.width)}`)
    }
  }
  return { count: changed.length, places: changed.slice(0, 40).join(' ') }
}

/** Does with the drawing in front what a user may do, and answers what went wrong. */
export async function workOn(): Promise<string | null> {
  const { vp, session, spaceBar } = app
  lostEdit()
  for (const space of [...spaceBar.querySelectorAll('button')].slice(0, 4)) {
    space.click()
    vp.zoomExtents()
    for (const factor of [1, 20, 50]) {
      vp.zoomBy(factor)
      vp.render()
      for (let x = 50; x < vp.view.width; x += 100) {
        vp.resolve(x, x / 2)
        vp.pick(vp.toWorld(x, x / 2))
      }
    }
    vp.zoomExtents()
    app.selectAll()
    await new Promise(requestAnimationFrame)
    moveEntities(session, [...vp.selection], 1, 2)
    moveEntities(session, [...vp.selection], 1, 2, { copy: true })
    app.deleteSelection()
    await new Promise(requestAnimationFrame)
    while (session.undo());
    const fault = lostEdit()
    if (fault) return fault
    while (session.redo());
    while (session.undo());
  }
  // Damaged objects may be mended by the first save; from then on the file stays the same.
  const once = readDxf(dxfBytesOf(app.fileDoc))
  const twice = readDxf(dxfBytesOf(once))
  return documentDifference(once, twice) ?? lostEdit()
}
