/**
 * Loads the drawings behind external references, and the references of those drawings in turn. Reading
 * and parsing files is the caller's; what is asked for and what came of it is followed here.
 */
import { runSliced } from '../model/steps.ts'
import type { Document, Entity, ExternalReference, LackingReference } from '../model/types.ts'
import { folderOf, joinRel, relativePath, samePath } from './paths.ts'
import {
  lackingIn,
  loadXrefSteps,
  missingFrom,
  noteLacking,
  ownXrefs,
  unloadXref,
  wantedXrefs,
} from './records.ts'

export interface FoundFile {
  path: string
  bytes: Uint8Array
  /** Changes whenever somebody writes the file. */
  version?: string
}

/** Files that may only be read once the user agrees; `declined` when the answer was no. */
export interface Refusal {
  refused: string[]
  declined: boolean
}

/**
 * What came of loading a reference; `kept` when a file is cut short or can't be read, as while somebody writes it,
 * and what the reference showed before stays.
 */
export type LoadStatus = Exclude<ExternalReference['status'], 'pending' | 'unloaded'> | 'kept'

export type ReadFile<Found> = (path: string) => Promise<Found | null>
export type ParseDrawing<Found> = (bytes: Uint8Array, file: Found) => Promise<Document>

export interface XrefOptions {
  /** The drawings above this one, which it must not lead back to. */
  chain?: readonly string[]
  /** How many levels of files are read. */
  depth?: number
  /** The folder of the drawing that holds the reference, as seen from `host`. */
  base?: string
  /** The drawing that was opened, for which the host looks for files. */
  host?: string | null
  /** Whether a block of `doc` shows the whole file at this path: it isn't exchanged for a part of it. */
  showsWhole?: (name: string, path: string) => boolean
}

/** The same for what the reference shows now, with all that it refers to. */
export function wholeNow(doc: Document, reference: string): XrefOptions['showsWhole'] {
  const lacking = doc.blocks.get(reference)?.xref?.lacking ?? []
  return (name, path) =>
    !!doc.blocks.get(name)?.entities.length &&
    !lacking.some((lacks) => lacks.status === 'cut' && lacks.path === path)
}

/** Loads the drawing's own references, as far as they are wanted, one after another. */
export async function loadXrefs<Found extends FoundFile>(
  doc: Document,
  read: ReadFile<Found>,
  parse: ParseDrawing<Found>,
  options?: XrefOptions,
): Promise<Map<string, LoadStatus>> {
  const statuses = new Map<string, LoadStatus>()
  for (const { name } of wantedXrefs(doc)) {
    statuses.set(name, await loadOneXref(doc, name, read, parse, options))
  }
  return statuses
}

export async function loadOneXref<Found extends FoundFile>(
  doc: Document,
  name: string,
  read: ReadFile<Found>,
  parse: ParseDrawing<Found>,
  { chain = [], depth = 2, base = '', host = null, showsWhole }: XrefOptions = {},
): Promise<LoadStatus> {
  const block = doc.blocks.get(name)
  const failed = (status: Exclude<LoadStatus, 'kept'>): LoadStatus => {
    // Unless the step that asked for it was taken back meanwhile.
    if (doc.blocks.get(name)?.xref === block?.xref) unloadXref(doc, name, status)
    return status
  }
  const written = block?.xref?.path ?? ''
  let file: Found | null
  let source: Document
  try {
    file = await read(joinRel(base, written))
    if (!file) return failed('notfound')
    const { path } = file
    if (chain.some((above) => samePath(above, path))) return failed('circular')
    source = await parse(file.bytes, file)
  } catch {
    return showsWhole?.(name, written) ? 'kept' : failed('unreadable')
  }
  if (source.header.incomplete && showsWhole?.(name, written)) return 'kept'
  const folder = folderOf(relativePath(host, file.path))
  findPicturesFrom(folder, source)
  // Before the references of that drawing bring theirs.
  const missing = missingFrom(source, { path: written })
  let lacking: LackingReference[]
  let inner: ExternalReference['inner']
  if (depth > 1) {
    const statuses = await loadXrefs(source, read, parse, {
      chain: [...chain, file.path],
      depth: depth - 1,
      base: folder,
      host,
      showsWhole: showsWhole && ((inner, path) => showsWhole(`${name}|${inner}`, path)),
    })
    if ([...statuses.values()].includes('kept')) return 'kept'
    lacking = lackingIn(source)
    inner = filesBehind(source, folder)
    for (const block of source.blocks.values()) delete block.xref
  } else {
    lacking = lackingIn(source).map(({ path }) => ({ path, status: 'deep' }))
  }
  const { xref } = await runSliced(loadXrefSteps(doc, name, source, file.path, block))
  Object.assign(xref, { version: file.version, drawing: host, inner })
  noteLacking(xref, [...missing, ...lacking])
  return 'loaded'
}

/** The files that were loaded with a drawing, at any depth, each once. */
function filesBehind(source: Document, folder: string): ExternalReference['inner'] {
  const versions = new Map<string, string | undefined>()
  for (const { xref } of ownXrefs(source)) {
    if (xref.status !== 'loaded') continue
    versions.set(joinRel(folder, xref.path), xref.version)
    for (const { path, version } of xref.inner ?? []) versions.set(path, version)
  }
  return Array.from(versions, ([path, version]) => ({ path, version }))
}

/** Pictures lie where their own drawing says, not where the one says that shows it. */
function findPicturesFrom(folder: string, source: Document): void {
  if (folder === '.') return
  const placed = (entity: Entity): Entity =>
    entity.type === 'IMAGE' && entity.path
      ? { ...entity, path: joinRel(folder, entity.path) }
      : entity
  for (const holder of [source, ...source.blocks.values()]) {
    if (holder.entities.some(({ type }) => type === 'IMAGE')) {
      holder.entities = holder.entities.map(placed)
    }
  }
}

/** Notes which files the host held back until the user agrees to them. */
export class RefusalTracker {
  /** Each once, in the order in which they were first refused. */
  readonly refused: string[] = []
  declined = false
  /** How often something was refused. */
  refusals = 0
  private readonly known = new Set<string>()
  private readonly heldPaths = new Set<string>()

  /** The last argument of `read` is the path as the drawing writes it. */
  wrap<Args extends unknown[], Found extends object>(
    read: (...args: Args) => Promise<Found | Refusal | null>,
  ): (...args: Args) => Promise<Found | null> {
    return async (...args) => {
      const answer = await read(...args)
      const path = args.at(-1) as string
      if (!answer || !('refused' in answer)) {
        this.heldPaths.delete(path)
        return answer as Found | null
      }
      this.heldPaths.add(path)
      this.refusals++
      this.declined ||= answer.declined
      for (const file of answer.refused) {
        if (!this.known.has(file)) this.refused.push(file)
        this.known.add(file)
      }
      return null
    }
  }

  /** Whether the file last asked for under this path is there but held back. */
  held(path: string): boolean {
    return this.heldPaths.has(path)
  }
}

export const refusalTracker = (): RefusalTracker => new RefusalTracker()

/** Remembers for each path whether its latest read found a file. */
class ReadLog {
  private readonly found = new Map<string, boolean>()

  wrap<Found>(read: ReadFile<Found>): ReadFile<Found> {
    return async (path) => {
      // When the read throws, there was a file.
      this.found.set(path, true)
      const file = await read(path)
      this.found.set(path, file !== null)
      return file
    }
  }

  /** What was not found and what was held back, in the order of first reading. */
  unloaded(held: (path: string) => boolean): { missing: string[]; held: string[] } {
    const paths = [...this.found].flatMap(([path, found]) => (found ? [] : [path]))
    return { missing: paths.filter((path) => !held(path)), held: paths.filter(held) }
  }
}

export const xrefReads = (): ReadLog => new ReadLog()
