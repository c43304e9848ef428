/** The Join of PEDIT: lines, arcs and open polylines become part of the polyline whose ends they touch. */
import type { Entity, PolylineEntity } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { LoosePieces } from './chains.ts'
import { clone, emptySet, geometryError, NO_LENGTH } from './editSets.ts'
import { asPolyline } from './polylines.ts'
import { toPolylineEntity, vertsOf } from './polylineVertices.ts'

export interface JoinToOptions {
  /** How far apart two ends may lie. */
  fuzz?: number
}

/** `joined` objects became part of a polyline, `left` of them none. */
export type JoinedSet = EditSet & { joined: number; left: number }

const tolerance = ({ fuzz = 0 }: JoinToOptions) => Math.max(fuzz, NO_LENGTH)

function isJoinable(e: Entity): boolean {
  return e.type === 'LINE' || e.type === 'ARC' || (e.type === 'LWPOLYLINE' && !e.closed)
}

export function joinToPolyline(
  pl: Entity,
  entities: readonly (Entity | null | undefined)[],
  options: JoinToOptions = {},
): JoinedSet {
  const polyline = asPolyline(pl)
  const chosen = entities.filter((e): e is Entity => !!e && e.id !== pl.id)
  const others = chosen.filter(isJoinable)
  const pieces = new LoosePieces(others.map(vertsOf), tolerance(options))
  const { vertices, joined, isClosed } = pieces.joinTo(vertsOf(polyline))
  if (polyline.closed || (isClosed && !joined.length)) {
    throw geometryError('cannot join to a closed polyline')
  }
  return {
    ...emptySet(),
    change: [{ ...clone(polyline), vertices }],
    remove: joined.map((piece) => others[piece].id),
    joined: joined.length,
    left: chosen.length - joined.length,
  }
}

/** Every chain among the objects becomes one polyline, also one of a single line. */
export function joinMany(entities: readonly Entity[], options: JoinToOptions = {}): JoinedSet {
  const byId = new Map<number, PolylineEntity>()
  for (const e of entities) {
    if (isJoinable(e)) byId.set(e.id, e.type === 'LWPOLYLINE' ? e : toPolylineEntity(e))
  }
  const polylines = [...byId.values()]
  const pieces = new LoosePieces(polylines.map(vertsOf), tolerance(options))
  const change: PolylineEntity[] = []
  const remove: number[] = []
  let left = 0
  polylines.forEach((polyline, i) => {
    if (pieces.isTaken(i)) return
    pieces.take(i)
    const { vertices, joined } = pieces.joinTo(vertsOf(polyline))
    change.push({ ...clone(polyline), vertices })
    if (!joined.length) left++
    for (const piece of joined) remove.push(polylines[piece].id)
  })
  return { change, remove, add: [], joined: remove.length, left }
}
