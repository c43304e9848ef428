/** What a save leaves out, told by one rule to the writer, which counts it, and to the question asked before a save. */
import { ownLists } from '../../model/document.ts'
import { drain, type Steps } from '../../model/steps.ts'
import type { Document, Entity } from '../../model/types.ts'
import { lossCounts } from '../losses.ts'
import { type TieCheck, tieCheckSteps } from '../ties.ts'
import {
  Changes,
  changesOf,
  changesOfTables,
  definedLinetypes,
  isMLeaderGeometry,
  type Target,
} from './changes.ts'

export interface WriteOptions {
  /** Dimensions, multileaders and proxies as plain geometry or not at all. */
  dimensionsAsGeometry?: boolean
  mleadersAsGeometry?: boolean
  /**
   * Layers frozen in viewports, external references, and hatches along part of an ellipse as LibreDWG's dxf2dwg takes
   * them.
   */
  forDxf2dwg?: boolean
  /** The space the file opens in; that of the drawing's header when absent. */
  space?: { tilemode?: number; activeLayout?: string }
}

/** A block that an external reference brought is made again by that reference, never written. */
function hasWrittenBlock(doc: Document, name: string): boolean {
  const block = doc.blocks.get(name)
  return !!block && !block.xrefDep
}

/** The name under which an entity that can't be written is counted; null when it is written. */
export function unwritable(
  entity: Entity,
  doc: Document,
  options: WriteOptions = {},
): string | null {
  switch (entity.type) {
    case 'LWPOLYLINE':
      return entity.vertices.length < 2 ? 'LWPOLYLINE (fewer than 2 vertices)' : null
    case 'SPLINE':
      return entity.ctrl.length < 2 && (entity.fit?.length ?? 0) < 2 ? 'SPLINE (unusable)' : null
    case 'INSERT':
    case 'DIMENSION':
      return hasWrittenBlock(doc, entity.block) ? null : `${entity.type} (block missing)`
    case 'MLEADER':
      return entity.leaders.length || entity.text ? null : 'MLEADER (unusable)'
    case 'LEADER':
      return entity.pts.length < 2 ? 'LEADER (unusable)' : null
    case 'HATCH':
      return entity.loops.length ? null : 'HATCH (unusable)'
    case 'MLINE':
      return entity.verts.length ? null : 'MLINE (unusable)'
    case 'PROXY': {
      const isKept = entity.name === 'ACAD_PROXY_ENTITY' && entity.raw?.length
      return isKept && !options.dimensionsAsGeometry ? null : entity.name
    }
    default:
      return null
  }
}

const unreadKey = (type: string): string => `${type} (not read)`

/** The ties that a save keeps. Converters get none. */
export function* keptTieSteps(doc: Document, options: WriteOptions): Steps<TieCheck> {
  const isKept = (entity: Entity) =>
    !isMLeaderGeometry(options) && unwritable(entity, doc, options) === null
  const spaces = [doc, ...(doc.layouts ?? [])].map(({ entities }) => entities)
  const blocks = ownLists(doc).filter((list) => !spaces.includes(list))
  return yield* tieCheckSteps(doc.ties ?? [], [spaces, ...blocks.map((list) => [list])], isKept)
}

/** What the file that the drawing came from held, and the drawing doesn't; `lostTies` came undone since. */
export function unreadCounts(doc: Document, lostTies: number): [what: string, count: number][] {
  const losses = new Map(doc.losses)
  if (lostTies) losses.set('tie', (losses.get('tie') ?? 0) + lostTies)
  const unread = Array.from(doc.skipped, ([type, count]): [string, number] => [
    unreadKey(type),
    count,
  ])
  return [...unread, ...lossCounts({ losses })]
}

/**
 * What a save leaves out, each kind as "<count> <what>". Some objects of a kind may have been read and
 * others not, which is the same to whoever loses them.
 */
export function keptOutTexts(counts: ReadonlyMap<string, number>): string[] {
  const shown = new Map(counts)
  for (const [type, count] of counts) {
    const unread = shown.get(unreadKey(type))
    if (unread === undefined) continue
    shown.set(type, count + unread)
    shown.delete(unreadKey(type))
  }
  // A reason why it was not read says enough.
  return [...shown].map(([what, count]) => `${count} ${what.replace(unreadKey(')'), ')')}`)
}

/** What a save with certain options would leave out or change, counted object by object. */
class Unkept {
  private readonly target: Target
  private readonly leftOut = new Map<string, number>()
  private readonly changes = new Changes()

  constructor(doc: Document, options: WriteOptions = {}) {
    this.target = { doc, options, linetypes: definedLinetypes(doc.linetypes) }
    changesOfTables(doc, this.target.linetypes, this.changes.add)
  }

  add(entity: Entity): void {
    const { target, leftOut, changes } = this
    const key = unwritable(entity, target.doc, target.options)
    if (key !== null) {
      leftOut.set(key, (leftOut.get(key) ?? 0) + 1)
      return
    }
    changesOf(entity, target, changes.add)
    if (entity.type === 'INSERT') for (const attribute of entity.attribs ?? []) this.add(attribute)
  }

  get counts(): Map<string, number> {
    return new Map([...this.leftOut, ...this.changes.counts])
  }
}

/** Everything a save with these options would leave out or change, counted by name. */
export function unkeptObjects(doc: Document, options: WriteOptions = {}): Map<string, number> {
  const unkept = new Unkept(doc, options)
  for (const entities of ownLists(doc)) for (const entity of entities) unkept.add(entity)
  const { lost } = drain(keptTieSteps(doc, options))
  return new Map([...unkept.counts, ...unreadCounts(doc, lost)])
}
