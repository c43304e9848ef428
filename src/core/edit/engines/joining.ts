/**
 * JOIN: collinear lines become one line, arcs of one circle one arc or the circle, and whatever connects
 * end to end a polyline. The first object takes up the others.
 */
import { boxAround } from '../../geometry/bounds.ts'
import { ccwSweep, DEG, dist, normAngle, roundOff, TAU } from '../../geometry/matrix.ts'
import { cross, dot, minus, plus, scaled } from '../../geometry/vectors.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type {
  ArcEntity,
  CircleEntity,
  Entity,
  LineEntity,
  PolylineEntity,
  Vertex,
} from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { LoosePieces } from './chains.ts'
import {
  clone,
  geometryError,
  heading,
  like,
  NO_ANGLE,
  NO_LENGTH,
  storedAngle,
  unsupportedError,
} from './editSets.ts'
import { vertsOf } from './polylineVertices.ts'

export interface JoinOptions {
  /** How far apart two ends may lie; from the size of the objects when absent. */
  tol?: number
}

export function join(entities: readonly Entity[], options: JoinOptions = {}): EditSet {
  if (entities.length < 2) throw geometryError('select at least two objects to join')
  const tolerance = options.tol ?? joinTolerance(entities)
  const whole = joinLines(entities, tolerance) ?? joinRound(entities, tolerance)
  if (!whole) return joinChain(entities, tolerance)
  const [{ id }, ...others] = entities
  return { change: [{ ...whole, id }], remove: others.map((e) => e.id), add: [] }
}

function joinTolerance(entities: readonly Entity[]): number {
  const box = boxAround(entities)
  if (!box) return 1e-6
  const { minx, miny, maxx, maxy } = box
  const rounding = Math.max(roundOff({ x: minx, y: miny }), roundOff({ x: maxx, y: maxy }))
  return Math.max(1e-6 * Math.hypot(maxx - minx, maxy - miny), NO_LENGTH + rounding)
}

/** One line from end to end of all, whatever the gaps between them; null when they don't share a line. */
function joinLines(entities: readonly Entity[], tolerance: number): LineEntity | null {
  const lines = entities.filter((e) => e.type === 'LINE')
  if (lines.length < entities.length) return null
  const [first] = lines
  const straight = lines.find(({ p1, p2 }) => dist(p1, p2) > NO_LENGTH)
  if (!straight) return null
  const d = heading(minus(straight.p2, straight.p1))
  let least = 0
  let most = 0
  for (const end of lines.flatMap(({ p1, p2 }) => [p1, p2])) {
    const from = minus(end, first.p1)
    if (Math.abs(cross(d, from)) > tolerance) return null
    least = Math.min(least, dot(from, d))
    most = Math.max(most, dot(from, d))
  }
  const at = (along: number) => plus(first.p1, scaled(d, along))
  return { ...clone(first), p1: at(least), p2: at(most) }
}

function joinRound(
  entities: readonly Entity[],
  tolerance: number,
): ArcEntity | CircleEntity | null {
  const arcs = entities.filter((e) => e.type === 'ARC' || e.type === 'CIRCLE')
  const [first] = arcs
  if (arcs.length < entities.length) return null
  const isOneCircle = arcs.every(
    ({ c, r }) => dist(c, first.c) <= tolerance && Math.abs(r - first.r) <= tolerance,
  )
  return isOneCircle ? joinArcs(first, arcs, Math.max(tolerance / first.r, NO_ANGLE)) : null
}

/** Everything on the circle but the largest gap; the whole circle when there is none. */
function joinArcs(
  first: ArcEntity | CircleEntity,
  arcs: readonly (ArcEntity | CircleEntity)[],
  tolerance: number,
): ArcEntity | CircleEntity {
  const { c, r } = first
  const stretches = arcs.map((e) => {
    if (e.type === 'CIRCLE') return { start: 0, sweep: TAU }
    const start = normAngle(e.a0 * DEG)
    return { start, sweep: ccwSweep(start, e.a1 * DEG) }
  })
  let widest = { gap: tolerance, end: 0 }
  if (!stretches.some(({ sweep }) => sweep >= TAU - tolerance)) {
    for (const { start, sweep } of stretches) {
      const end = normAngle(start + sweep)
      // Another arc that starts within the tolerance of this end, on either side, meets it.
      const isMet = stretches.some(
        (other) => normAngle(end - other.start + tolerance) - tolerance < other.sweep - tolerance,
      )
      if (isMet) continue
      const gap = Math.min(...stretches.map((other) => normAngle(other.start - end)))
      if (gap > widest.gap) widest = { gap, end }
    }
  }
  if (widest.gap === tolerance) return like(first, 'CIRCLE', { c: { ...c }, r })
  const angles = { a0: storedAngle(widest.end + widest.gap), a1: storedAngle(widest.end) }
  if (first.type === 'ARC') return { ...clone(first), ...angles }
  return like(first, 'ARC', { c: { ...c }, r, ...angles })
}

/** A polyline may end where it begins without being marked as closed. */
const CLOSED = 'the first object is a closed outline'

/** Who draws a window around an outline can't know its first object: one that nothing joins is left over. */
function joinChain(entities: readonly Entity[], tolerance: number): EditSet {
  const pieces = entities.map(chainVertices)
  const loose = new LoosePieces(pieces, tolerance)
  for (const [place, first] of entities.entries()) {
    loose.take(place)
    const { vertices, joined, isClosed: closed } = loose.joinTo(pieces[place])
    if (!joined.length) continue
    if (closed) vertices.pop()
    const result: PolylineEntity =
      first.type === 'LWPOLYLINE'
        ? { ...clone(first), vertices, closed }
        : { ...like(first, 'LWPOLYLINE', { vertices, closed }), id: first.id }
    return { change: [result], remove: joined.map((piece) => entities[piece].id), add: [] }
  }
  throw geometryError(loose.isRing(pieces[0]) ? CLOSED : 'the objects do not connect end to end')
}

function chainVertices(e: Entity): Vertex[] {
  const isOpen = e.type === 'LINE' || e.type === 'ARC' || (e.type === 'LWPOLYLINE' && !e.closed)
  if (isOpen) return vertsOf(e)
  if (e.type === 'LWPOLYLINE')
    throw unsupportedError('join of LWPOLYLINE (closed)', 'not possible with closed polylines')
  throw unsupportedError(`join of ${e.type}`, notPossibleWith(e.type))
}
