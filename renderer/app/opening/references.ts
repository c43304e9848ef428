/**
 * Brings in what a drawing refers to when it is opened: other drawings and pictures. Files outside its
 * folder are read only after the user agreed; the host makes sure of that.
 */
import type { Api } from '../../../src/api/contract.ts'
import type { Document, LackingReference } from '../../../src/core/model/types.ts'
import { loadOneXref, refusalTracker, xrefReads } from '../../../src/core/xref/loading.ts'
import { lastName } from '../../../src/core/xref/paths.ts'
import { canBeShown } from '../../../src/core/xref/pictureFormats.ts'
import { ownXrefs, wantedXrefs } from '../../../src/core/xref/records.ts'
import { counted, el, modal } from '../../dialogs/kit.ts'
import { doneTyping } from '../../dialogs/typing.ts'
import { loadDrawingImages } from './images.ts'
import { footprintOf, noteFootprint } from './memory.ts'
import { cancelled } from './readerThread.ts'
import type { LoadedDrawing } from './reading.ts'
import { type ReferenceApi, type ReferenceOptions, XrefFiles } from './xrefFiles.ts'

/** A drawing's references, theirs, and theirs again. */
export const LEVELS = 3
export const MOST_QUESTIONS = 3
/** The host takes no more in one answer. */
const DECIDED_AT_ONCE = 1000
const PATHS_SHOWN = 100

/** The paths of what did not load; "held" ones were found, but the user didn't allow them. */
export interface UnloadedReferences {
  missingXrefs: string[]
  /** Those that only other references name: nothing stands in their place. */
  missingInnerXrefs: string[]
  heldXrefs: string[]
  /** Left out because the drawing refers to more than can be loaded. */
  excessXrefs: string[]
  /** Of these there was only the beginning. */
  cutXrefs: string[]
  /** Found, but no drawings; among them such as somebody is just writing. */
  unreadableXrefs: string[]
  /** References and pictures on a drive that doesn't answer. */
  silentFiles: string[]
  /** Left out because too many drawings lie between. */
  deepXrefs: string[]
  /** Shown without some of their objects. */
  undrawnXrefs: string[]
  missingImages: string[]
  heldImages: string[]
}

export function hasReferences({ doc, hasImages }: LoadedDrawing): boolean {
  return hasImages || ownXrefs(doc).length > 0
}

/** Loads everything, asking about files elsewhere; fails only when cancelled. */
export async function loadDrawingRefs(
  api: ReferenceApi,
  doc: Document,
  drawing: string | null,
  options: ReferenceOptions = {},
): Promise<UnloadedReferences> {
  const { signal } = options
  const tracker = refusalTracker()
  const log = xrefReads()
  const files = new XrefFiles(api, drawing, options)
  const read = log.wrap(tracker.wrap(files.find))
  const imageReader = {
    imageRead: (host: string, path: string) => files.unlessSilent(path, api.imageRead(host, path)),
    tracker,
  }

  /** References that lack something only because it was held back, in them or further down. */
  const lacking = new Set<string>()
  const load = async (names: readonly string[]) => {
    for (const name of names) {
      const before = tracker.refusals
      lacking.delete(name)
      await loadOneXref(doc, name, read, files.parse, {
        chain: drawing ? [drawing] : [],
        depth: LEVELS,
        host: drawing,
      })
      if (signal?.aborted) throw cancelled()
      if (tracker.refusals > before) lacking.add(name)
    }
  }
  const loadImages = async (retry: boolean) => {
    const unloaded = await loadDrawingImages(imageReader, doc, drawing, { retry, signal })
    if (signal?.aborted) throw cancelled()
    return unloaded
  }

  await load(wantedXrefs(doc).map(({ name }) => name))
  let images = await loadImages(false)
  const asked = new Set<string>()
  for (let question = 0; question < MOST_QUESTIONS && drawing && !tracker.declined; question++) {
    const fresh = tracker.refused.filter((path) => !asked.has(path))
    if (!fresh.length) break
    for (const path of fresh) asked.add(path)
    if (!(await allowOutside(api, drawing, fresh))) break
    files.askAgain()
    await load([...lacking])
    images = await loadImages(true)
  }

  noteFootprint(doc, footprintOf(files.docs))
  const isHeld = (path: string) => tracker.held(path)
  const { missing, held } = log.unloaded(isHeld)
  const own = new Set(ownXrefs(doc).map(({ xref }) => xref.path))
  return {
    missingXrefs: missing.filter((path) => own.has(path)),
    missingInnerXrefs: missing.filter((path) => !own.has(path)),
    heldXrefs: held,
    excessXrefs: [...files.excess],
    cutXrefs: lackingPaths(doc, 'cut'),
    unreadableXrefs: unreadablePaths(doc).filter(
      (path) => !files.excess.has(path) && !files.silent.has(path),
    ),
    silentFiles: [...files.silent],
    deepXrefs: lackingPaths(doc, 'deep'),
    undrawnXrefs: lackingPaths(doc, 'undrawn'),
    missingImages: images.filter((path) => !isHeld(path) && !files.silent.has(path)),
    heldImages: images.filter(isHeld),
  }
}

/** What references lack for this reason, each path once. */
function lackingPaths(doc: Document, reason: LackingReference['status']): string[] {
  const lacking = ownXrefs(doc).flatMap(({ xref }) => xref.lacking ?? [])
  return [...new Set(lacking.flatMap(({ path, status }) => (status === reason ? [path] : [])))]
}

function unreadablePaths(doc: Document): string[] {
  const own = ownXrefs(doc).filter(({ xref }) => xref.status === 'unreadable')
  return [...new Set([...own.map(({ xref }) => xref.path), ...lackingPaths(doc, 'unreadable')])]
}

/** Asks whether these files may be read, and tells the host the answer before giving it. */
export async function allowOutside(
  api: Pick<Api, 'refsDecide'>,
  drawing: string,
  paths: readonly string[],
): Promise<boolean> {
  const rest = paths.length - PATHS_SHOWN
  const shown = paths.slice(0, PATHS_SHOWN)
  await doneTyping()
  const load = await modal(
    'Files outside the drawing folder',
    [
      el('p', { text: 'This drawing refers to files outside its folder:' }),
      el('pre', {
        class: 'report',
        text: shown.join('\n') + (rest > 0 ? `\n…and ${rest} more` : ''),
      }),
      el('p', { text: 'Load them?' }),
    ],
    [
      { label: 'Load', value: true, primary: true },
      { label: "Don't load", value: false },
    ],
  )
  if (!load) {
    await api.refsDecide(drawing, false, [])
    return false
  }
  for (let from = 0; from < paths.length; from += DECIDED_AT_ONCE) {
    await api.refsDecide(drawing, true, paths.slice(from, from + DECIDED_AT_ONCE))
  }
  return true
}

interface NotedReferences {
  xrefs: readonly string[]
  innerXrefs?: readonly string[]
  heldXrefs: readonly string[]
  excessXrefs: readonly string[]
  cutXrefs?: readonly string[]
  unreadableXrefs?: readonly string[]
  silentFiles?: readonly string[]
  deepXrefs?: readonly string[]
  undrawnXrefs?: readonly string[]
  images: readonly string[]
  heldImages: readonly string[]
}

/** The lines of "Opened with limitations" about them. */
export function refNotes({
  xrefs,
  innerXrefs = [],
  heldXrefs,
  excessXrefs,
  cutXrefs = [],
  unreadableXrefs = [],
  silentFiles = [],
  deepXrefs = [],
  undrawnXrefs = [],
  images,
  heldImages,
}: NotedReferences): string[] {
  const notes: string[] = []
  const add = (paths: readonly string[], text: (count: number) => string, names = lastName) => {
    if (paths.length) notes.push(`${text(paths.length)}: ${firstOf(paths.map(names))}.`)
  }
  const held = 'not loaded (outside the drawing folder)'
  add(xrefs, (count) => {
    const shown = count === 1 ? 'its path' : 'their paths'
    return `${counted(count, 'external reference')} not found (shown as ${shown} in red)`
  })
  add(
    innerXrefs,
    (count) =>
      `${counted(count, 'external reference')} of other references not found (left out there)`,
  )
  add(heldXrefs, (count) => `${counted(count, 'external reference')} ${held}`)
  add(
    excessXrefs,
    (count) =>
      `${counted(count, 'external reference')} not loaded everywhere (the drawing refers to more than can be loaded at once)`,
  )
  add(
    cutXrefs,
    (count) =>
      `${counted(count, 'external reference')} shown only in part (the file is incomplete; Reload shows the rest once it is whole)`,
  )
  add(
    unreadableXrefs,
    (count) => `${counted(count, 'external reference')} could not be read as a drawing`,
  )
  add(
    silentFiles,
    (count) => `${counted(count, 'reference')} not loaded (the drive doesn't answer)`,
  )
  add(
    deepXrefs,
    (count) => `${counted(count, 'external reference')} not loaded (nested too deeply)`,
  )
  add(
    undrawnXrefs,
    (count) =>
      `${counted(count, 'external reference')} with objects that can't be shown (View > External references… lists them)`,
  )
  add(
    images.filter(canBeShown),
    () => 'Raster images not found (shown as a red frame with the file name)',
    (path) => path,
  )
  add(
    images.filter((path) => !canBeShown(path)),
    () => "Raster images of a format that can't be shown (PNG, JPEG, BMP and GIF can)",
    (path) => path,
  )
  add(heldImages, (count) => `${counted(count, 'raster image')} ${held}`)
  return notes
}

/** A few names, and how many more there are. */
export function firstOf(names: readonly string[]): string {
  const rest = names.length - 5
  return names.slice(0, 5).join(', ') + (rest > 0 ? ` …and ${rest} more` : '')
}
