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

/** `joined` objects became part of a polyline. */
export type JoinedSet = EditSet & { joined: number }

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
  if (polyline.closed) throw geometryError('cannot join to a closed polyline')
  const others = entities.filter((e) => !!e && e.id !== pl.id && isJoinable(e)) as Entity[]
  const pieces = new LoosePieces(others.map(vertsOf), tolerance(options))
  const { vertices, joined } = pieces.joinTo(vertsOf(polyline))
  return {
    ...emptySet(),
    change: [{ ...clone(polyline), vertices }],
    remove: joined.map((piece) => others[piece].id),
    joined: joined.length,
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
  polylines.forEach((polyline, i) => {
    if (pieces.isTaken(i)) return
    pieces.take(i)
    const { vertices, joined } = pieces.joinTo(vertsOf(polyline))
    change.push({ ...clone(polyline), vertices })
    for (const piece of joined) remove.push(polylines[piece].id)
  })
  return { change, remove, add: [], joined: remove.length }
}
