/** What a save leaves out, told by one rule to the writer, which counts it, and to the question asked before a save. */
import type { Document, Entity, EntityType } from '../../model/types.ts'
import { lossCounts } from '../losses.ts'

export interface WriteOptions {
  /** Dimensions, multileaders and proxies as plain geometry or not at all. */
  dimensionsAsGeometry?: boolean
  mleadersAsGeometry?: boolean
  /** The space the file opens in; that of the drawing's header when absent. */
  space?: { tilemode?: number; activeLayout?: string }
}

export const WRITTEN: ReadonlySet<string> = new Set<EntityType>([
  'LINE',
  'XLINE',
  'RAY',
  'CIRCLE',
  'ARC',
  'ELLIPSE',
  'LWPOLYLINE',
  'SPLINE',
  'TEXT',
  'MTEXT',
  '3DFACE',
  'OLE2FRAME',
  'POINT',
  'SOLID',
  'INSERT',
  'DIMENSION',
  'MLEADER',
  'LEADER',
  'HATCH',
  'IMAGE',
  'WIPEOUT',
  'MLINE',
  'PROXY',
  'VIEWPORT',
])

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
      return WRITTEN.has(entity.type) ? null : (entity as Entity).type
  }
}

const unreadKey = (type: string): string => `${type} (not read)`

/** What the file that the drawing came from held, and the drawing doesn't. */
export function unreadCounts(doc: Document): [what: string, count: number][] {
  const unread = Array.from(doc.skipped, ([type, count]): [string, number] => [
    unreadKey(type),
    count,
  ])
  return [...unread, ...lossCounts(doc)]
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
  return [...shown].map(([what, count]) => `${count} ${what}`)
}

/** Everything a save with these options would leave out, counted by name. */
export function unkeptObjects(doc: Document, options: WriteOptions = {}): Map<string, number> {
  const counts = new Map<string, number>()
  const count = (entities: readonly Entity[]) => {
    for (const entity of entities) {
      const key = unwritable(entity, doc, options)
      if (key !== null) counts.set(key, (counts.get(key) ?? 0) + 1)
      else if (entity.type === 'INSERT' && entity.attribs) count(entity.attribs)
    }
  }
  count(doc.entities)
  for (const block of doc.blocks.values()) if (!block.xref && !block.xrefDep) count(block.entities)
  for (const layout of doc.layouts ?? []) count(layout.entities)
  for (const [key, count] of unreadCounts(doc)) counts.set(key, count)
  return counts
}
