/** Lines and arcs as polylines. */
import { arcToBulge, ccwSweep, DEG, dist, roundOff } from '../../geometry/matrix.ts'
import { polar } from '../../geometry/vectors.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type { ArcEntity, Entity, PolylineEntity, Vertex } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { clone, emptySet, NO_LENGTH, unsupportedError } from './editSets.ts'

/** The vertices that draw a LINE, ARC or LWPOLYLINE; new records each time. */
export function vertsOf(e: Entity): Vertex[] {
  switch (e.type) {
    case 'LINE':
      return [e.p1, e.p2].map(({ x, y }) => ({ x, y, bulge: 0 }))
    case 'ARC':
      return arcVertices(e)
    case 'LWPOLYLINE':
      return e.vertices.map((vertex) => ({ ...vertex, bulge: vertex.bulge || 0 }))
    default:
      throw unsupportedError(`${e.type} is not a line, arc or polyline`, notPossibleWith(e.type))
  }
}

function arcVertices({ c, r, a0, a1 }: ArcEntity): Vertex[] {
  const start = a0 * DEG
  const sweep = ccwSweep(start, a1 * DEG)
  const first = polar(c, r, start)
  const last = polar(c, r, start + sweep)
  // A single segment between two ends that coincide has no shape, so a whole turn becomes two halves.
  const isRound = dist(first, last) <= NO_LENGTH + roundOff(first)
  const points = isRound ? [first, polar(c, r, start + sweep / 2)] : [first]
  const bulge = arcToBulge(sweep / points.length)
  return [...points.map((p) => ({ ...p, bulge })), { ...last, bulge: 0 }]
}

/** A LINE or ARC as a polyline that keeps its id and everything but the shape's own fields. */
export function toPolylineEntity(e: Entity): PolylineEntity {
  if (e.type !== 'LINE' && e.type !== 'ARC') {
    throw unsupportedError(`${e.type} cannot be turned into a polyline`, notPossibleWith(e.type))
  }
  const copy: Record<string, unknown> = { ...clone(e) }
  for (const field of ['p1', 'p2', 'c', 'r', 'a0', 'a1']) delete copy[field]
  const shape = { type: 'LWPOLYLINE', vertices: vertsOf(e), closed: false }
  return Object.assign(copy, shape) as unknown as PolylineEntity
}

export function toPolyline(e: Entity): EditSet {
  return { ...emptySet(), change: [toPolylineEntity(e)] }
}
