/**
 * FILLET and CHAMFER: a corner between two objects, or every corner of a polyline, is rounded or cut.
 * Where two lines cross, the picks choose one of the four corners; between other curves, of all the arcs
 * that touch both, the one nearest to the picks.
 */
import {
  ccwSweep,
  DEG,
  dist,
  mid,
  normAngle,
  onSweep,
  roundOff,
  STRAIGHT_BULGE,
  TAU,
} from '../../geometry/matrix.ts'
import { closedLoop } from '../../geometry/measure.ts'
import { angleOf, cross, dot, leftOf, minus, plus, polar, scaled } from '../../geometry/vectors.ts'
import { makeLine } from '../../model/entities.ts'
import type { Entity, LineEntity, Point, PolylineEntity, Vertex } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import {
  carrierOf,
  clone,
  type EditDraft,
  type EntityCarrier,
  emptySet,
  foot,
  geometryError,
  heading,
  like,
  lineLine,
  meet,
  NO_ANGLE,
  NO_LENGTH,
  offsetCurve,
  POLYLINE_OPTION,
  pushTrim,
  type TrimToResult,
  tangentArc,
  trimTo,
  unsupportedError,
} from './editSets.ts'

/** The share of the way to a point by which another lies beyond it. */
const SLIGHTLY = 1e-6

export interface CornerOptions {
  /** Whether the two objects are brought to the new piece; true when absent. */
  trim?: boolean
}

/** Two distances from the corner, or one and the angle between the first line and the cut, in degrees. */
export interface ChamferSize {
  d1: number
  d2?: number
  angle?: number | null
}

/** `count` corners were changed. */
export type CornerSet = EditSet & { count: number }

type LineAndCarrier = Extract<EntityCarrier, { k: 'line' }> & { e: LineEntity }

/** Rounds the corner between lines, arcs and circles; a radius of 0 makes it sharp. */
export function fillet(
  e1: Entity,
  pick1: Point,
  e2: Entity,
  pick2: Point,
  radius: number,
  { trim = true }: CornerOptions = {},
): EditSet {
  if (!(radius >= 0)) throw geometryError('fillet radius must be >= 0')
  const a = carrierOf(e1)
  const b = carrierOf(e2)
  if (isLine(a) && isLine(b)) {
    const [X] = lineLine(a, b)
    if (!X) return filletParallel(a, pick1, b, trim)
    const legs = [legOf(a, X, pick1), legOf(b, X, pick2)] as const
    return filletLines(e1, X, legs, radius, trim)
  }

  // An arc of more than half a turn is a loop: only where nothing else fits.
  const corner =
    nearestCorner(a, pick1, b, pick2, radius, Math.PI) ??
    nearestCorner(a, pick1, b, pick2, radius, TAU - 1e-3)
  if (!corner) throw geometryError('no fillet possible with this radius')
  const { C, T1, T2, first, second, start } = corner
  const set = emptySet()
  if (trim) {
    pushTrim(set, first)
    pushTrim(set, second)
  }
  if (radius > 0) set.add.push(tangentArc(e1, C, T1, T2, start))
  return set
}

const isLine = (carrier: EntityCarrier): carrier is LineAndCarrier => carrier.k === 'line'

interface Touch {
  C: Point
  T1: Point
  T2: Point
}

interface RoundCorner extends Touch {
  first: TrimToResult
  second: TrimToResult
  /** Where the arc goes from the first object. */
  start: Point
}

/** Of all the arcs of this radius that run smoothly from one part that remains to the other, the one nearest to the picks. */
function nearestCorner(
  a: EntityCarrier,
  pick1: Point,
  b: EntityCarrier,
  pick2: Point,
  radius: number,
  mostTurn: number,
): RoundCorner | null {
  let best: RoundCorner | null = null
  let least = Infinity
  for (const touch of touches(a, b, radius)) {
    const { T1, T2 } = touch
    const score = dist(T1, pick1) + dist(T2, pick2)
    if (!(score < least - 1e-12)) continue
    const X = nearestCrossing(a, b, touch)
    const kept1 = X ? keptSide(a, X, T1, pick1) : pick1
    const kept2 = X ? keptSide(b, X, T2, pick2) : pick2
    if (!kept1 || !kept2) continue
    const first = trimTo(a, T1, kept1)
    const second = trimTo(b, T2, kept2)
    const start = radius > 0 ? startOfArc(touch, first, second, mostTurn) : first.k
    if (!start) continue
    best = { ...touch, first, second, start }
    least = score
  }
  return best
}

/**
 * Null when no arc within that turn leads on from one part to the other: it would turn back like a thorn,
 * or the two already run into each other. A circle stays whole, so the arc may meet it either way.
 */
function startOfArc(
  { C, T1, T2 }: Touch,
  first: TrimToResult,
  second: TrimToResult,
  mostTurn: number,
): Point | null {
  for (const way of [1, -1]) {
    const sweep = normAngle(way * (angleOf(C, T2) - angleOf(C, T1)))
    const start = scaled(leftOf(minus(T1, C)), way)
    const end = scaled(leftOf(minus(T2, C)), way)
    const isSmooth =
      !(first.ent && dot(start, first.k) > 0) && !(second.ent && dot(end, second.k) < 0)
    if (isSmooth && sweep > 1e-6 && sweep < mostTurn + 1e-6) return start
  }
  return null
}

/** All circles of this radius that touch both; without a radius, the crossings. */
function touches(a: EntityCarrier, b: EntityCarrier, radius: number): Touch[] {
  if (!radius) return meet(a, b).map((C) => ({ C, T1: C, T2: C }))
  return [radius, -radius].flatMap((r1) =>
    [radius, -radius].flatMap((r2) => {
      const first = offsetCurve(a, r1)
      const second = offsetCurve(b, r2)
      const centres = first && second ? meet(first, second) : []
      return centres.map((C) => ({ C, T1: foot(a, C), T2: foot(b, C) }))
    }),
  )
}

function nearestCrossing(a: EntityCarrier, b: EntityCarrier, { T1, T2 }: Touch): Point | null {
  const far = (X: Point) => dist(X, T1) + dist(X, T2)
  return meet(a, b).reduce<Point | null>(
    (X, other) => (X && far(X) <= far(other) ? X : other),
    null,
  )
}

/**
 * A point on the side of `T` that remains. A pick between the corner and the new piece means the part
 * beyond the piece; null when there is none.
 */
function keptSide(carrier: EntityCarrier, X: Point, T: Point, pick: Point): Point | null {
  const travelled = travel(carrier, X, T)
  const picked = travel(carrier, X, pick)
  if (picked * travelled <= 0 || Math.abs(picked) >= Math.abs(travelled)) return pick
  const beyond = travelled * (1 + SLIGHTLY)
  const { e } = carrier
  if (carrier.k === 'line') {
    const kept = plus(X, scaled(carrier.d, beyond))
    return e.type === 'LINE' && dot(minus(kept, e.p1), minus(kept, e.p2)) > 0 ? null : kept
  }
  const angle = angleOf(carrier.c, X) + beyond
  const isThere = e.type !== 'ARC' || onSweep(angle, e.a0 * DEG, ccwSweep(e.a0 * DEG, e.a1 * DEG))
  return isThere ? polar(carrier.c, carrier.r, angle) : null
}

/** How far `to` lies from `from` along the carrier: a length on a line, an angle on a circle. */
function travel(carrier: EntityCarrier, from: Point, to: Point): number {
  if (carrier.k === 'line') return dot(minus(to, from), carrier.d)
  const a = minus(from, carrier.c)
  const b = minus(to, carrier.c)
  return Math.atan2(cross(a, b), dot(a, b))
}

/** One side of a corner of two lines: from the crossing along the part that remains. */
interface Leg {
  line: LineAndCarrier
  u: Point
  /** How far the line reaches along `u`. */
  reach: number
}

function legOf(line: LineAndCarrier, X: Point, pick: Point): Leg {
  const { d, e } = line
  const along = (p: Point) => dot(minus(p, X), d)
  const low = Math.min(along(e.p1), along(e.p2))
  const high = Math.max(along(e.p1), along(e.p2))
  // A pick a little beyond an end still means the line, and not the empty side of the corner.
  const picked = Math.min(high, Math.max(low, along(pick)))
  const isAhead = Math.abs(picked) > NO_LENGTH ? picked > 0 : high >= -low
  return { line, u: scaled(d, isAhead ? 1 : -1), reach: isAhead ? high : -low }
}

/** Brings the line to begin at `T` on its leg; null when it doesn't reach that far. */
function cutLeg(leg: Leg, X: Point, distance: number): { T: Point; trim(): LineEntity } | null {
  if (distance > leg.reach + NO_LENGTH) return null
  const T = plus(X, scaled(leg.u, distance))
  return { T, trim: () => trimTo(leg.line, T, plus(T, leg.u)).ent as LineEntity }
}

function filletLines(
  like1: Entity,
  X: Point,
  [a, b]: readonly [Leg, Leg],
  radius: number,
  trim: boolean,
): EditSet {
  const half = Math.atan2(Math.abs(cross(a.u, b.u)), dot(a.u, b.u)) / 2
  const first = cutLeg(a, X, radius / Math.tan(half))
  const second = cutLeg(b, X, radius / Math.tan(half))
  if (!first || !second) throw geometryError('no fillet possible with this radius')
  const set = emptySet()
  if (trim) {
    pushTrim(set, { ent: first.trim() })
    pushTrim(set, { ent: second.trim() })
  }
  if (radius > 0) {
    const C = plus(X, scaled(heading(plus(a.u, b.u)), radius / Math.sin(half)))
    set.add.push(tangentArc(like1, C, first.T, second.T, scaled(a.u, -1)))
  }
  return set
}

/** A half circle from the picked end of the first line across to the second, which is brought there. */
function filletParallel(
  { e: line1, d }: LineAndCarrier,
  pick: Point,
  { e: line2 }: LineAndCarrier,
  trim: boolean,
): EditSet {
  const n = leftOf(d)
  const D = dot(minus(line2.p1, line1.p1), n)
  if (Math.abs(D) < NO_LENGTH) throw geometryError('collinear lines cannot be filleted')
  const isStart = dist(pick, line1.p1) <= dist(pick, line1.p2)
  const [E, O] = isStart ? [line1.p1, line1.p2] : [line1.p2, line1.p1]
  const F = plus(E, scaled(n, D))
  const outward = heading(minus(E, O))
  const set = emptySet()
  if (trim) {
    const copy = clone(line2)
    const isFirstFarther = dot(copy.p1, outward) > dot(copy.p2, outward)
    if (isFirstFarther) copy.p1 = F
    else copy.p2 = F
    pushTrim(set, { ent: copy })
  }
  set.add.push(tangentArc(line1, mid(E, F), E, F, outward))
  return set
}

/** Cuts the corner between two lines. */
export function chamfer(
  e1: Entity,
  pick1: Point,
  e2: Entity,
  pick2: Point,
  size: ChamferSize,
  { trim = true }: CornerOptions = {},
): EditSet {
  if (e1.type !== 'LINE' || e2.type !== 'LINE') {
    const isPolyline = e1.type === 'LWPOLYLINE' || e2.type === 'LWPOLYLINE'
    throw unsupportedError('chamfer needs two lines', isPolyline ? POLYLINE_OPTION : null)
  }
  const a = carrierOf(e1) as LineAndCarrier
  const b = carrierOf(e2) as LineAndCarrier
  const [X] = lineLine(a, b)
  if (!X) throw geometryError('parallel lines cannot be chamfered')
  const leg1 = legOf(a, X, pick1)
  const leg2 = legOf(b, X, pick2)
  const first = cutLeg(leg1, X, size.d1)
  const second = cutLeg(leg2, X, chamferSecond(leg1.u, leg2.u, size))
  if (!first || !second) throw geometryError('the lines are too short for this chamfer')
  const set = emptySet()
  if (trim) {
    pushTrim(set, { ent: first.trim() })
    pushTrim(set, { ent: second.trim() })
  }
  if (dist(first.T, second.T) > NO_LENGTH) {
    const { p1, p2 } = makeLine(first.T, second.T)
    set.add.push(like(e1, 'LINE', { p1, p2 }))
  }
  return set
}

/** How far the cut reaches along the second of two directions from the corner. */
function chamferSecond(u1: Point, u2: Point, { d1, d2 = d1, angle }: ChamferSize): number {
  if (!(d1 >= 0)) throw geometryError('chamfer distance must be >= 0')
  if (angle === undefined || angle === null) {
    if (!(d2 >= 0)) throw geometryError('chamfer distance must be >= 0')
    return d2
  }
  const a = angle * DEG
  const sine = Math.sin(Math.PI - cornerAngle(u1, u2) - a)
  if (!(sine > 1e-9)) throw geometryError('chamfer angle too large for this corner')
  return (d1 * Math.sin(a)) / sine
}

const cornerAngle = (u1: Point, u2: Point) => Math.acos(Math.min(1, Math.max(-1, dot(u1, u2))))

/** A vertex between two straight segments. */
interface Corner {
  V: Vertex
  /** Unit directions to the vertices before and after. */
  u1: Point
  u2: Point
  L1: number
  L2: number
  /** Positive for a left turn. */
  turn: number
}

interface CornerCut {
  /** How much of the segment before, and of the one after, goes. */
  t1: number
  t2: number
  /** Of the new segment. */
  bulge: number
}

function cornerAt({ vertices, closed }: PolylineEntity, i: number): Corner | null {
  const count = vertices.length
  if (!closed && (i === 0 || i === count - 1)) return null
  const V = vertices[i]
  const before = vertices[(i - 1 + count) % count]
  const after = vertices[(i + 1) % count]
  if (Math.abs(before.bulge) > STRAIGHT_BULGE || Math.abs(V.bulge) > STRAIGHT_BULGE) return null
  const L1 = dist(V, before)
  const L2 = dist(V, after)
  if (L1 < NO_LENGTH || L2 < NO_LENGTH) return null
  const u1 = heading(minus(before, V))
  const u2 = heading(minus(after, V))
  if (Math.abs(cross(u1, u2)) < NO_ANGLE) return null
  return { V, u1, u2, L1, L2, turn: cross(minus(V, before), minus(after, V)) }
}

/** A corner whose vertex is there twice, as in many drawings, is a corner like the others, the first one too. */
function withoutEmptySides(e: PolylineEntity): PolylineEntity {
  const loop = closedLoop(e.vertices, e.closed)
  const vertices = loop ?? e.vertices
  const isSide = (vertex: Vertex, i: number): boolean => {
    const next = vertices[i + 1] ?? loop?.[0]
    return !next || dist(vertex, next) > NO_LENGTH + roundOff(vertex)
  }
  return { ...e, vertices: vertices.filter(isSide), closed: loop !== null }
}

/** Cuts the corner at one vertex, or all of them; a corner whose segments are too short is left alone. */
function polyCorners(
  e: Entity,
  index: number | null,
  cut: (corner: Corner) => CornerCut,
): CornerSet {
  if (e.type !== 'LWPOLYLINE')
    throw unsupportedError(`polyline corner on ${e.type}`, 'only possible with polylines')
  const polyline = index === null ? withoutEmptySides(e) : e
  const count = polyline.vertices.length
  /** What earlier corners took of the segment after each vertex. */
  const used = new Array<number>(count).fill(0)
  const cuts = new Map<number, { A: Point; B: Point; bulge: number }>()
  for (const i of index === null ? polyline.vertices.keys() : [index]) {
    const corner = cornerAt(polyline, i)
    if (!corner) continue
    const { V, u1, u2, L1, L2 } = corner
    const { t1, t2, bulge } = cut(corner)
    const before = (i - 1 + count) % count
    if (t1 > L1 - used[before] + NO_LENGTH || t2 > L2 - used[i] + NO_LENGTH) continue
    used[before] += t1
    used[i] += t2
    cuts.set(i, { A: plus(V, scaled(u1, t1)), B: plus(V, scaled(u2, t2)), bulge })
  }
  if (index !== null && !cuts.size) {
    throw geometryError(
      'this vertex cannot be changed (end vertex, arc segment or segments too short)',
    )
  }
  const set: EditDraft & { count: number } = { ...emptySet(), count: cuts.size }
  if (!cuts.size) return set
  const changed = clone(polyline)
  changed.vertices = changed.vertices.flatMap((vertex, i) => {
    const made = cuts.get(i)
    if (!made) return [vertex]
    const { A, B, bulge } = made
    const first = { ...vertex, ...A, bulge }
    return dist(A, B) > NO_LENGTH ? [first, { ...vertex, ...B }] : [first]
  })
  // Two cuts that meet leave nothing between them: the ends of a slot.
  set.change.push(withoutEmptySides(changed))
  return set
}

export function filletPolyline(e: Entity, radius: number, index: number | null = null): CornerSet {
  if (!(radius > 0)) throw geometryError('polyline fillet radius must be > 0')
  return polyCorners(e, index, ({ u1, u2, turn }) => {
    const angle = cornerAngle(u1, u2)
    const t = radius / Math.tan(angle / 2)
    return { t1: t, t2: t, bulge: Math.tan((Math.sign(turn) * (Math.PI - angle)) / 4) }
  })
}

export function chamferPolyline(
  e: Entity,
  size: ChamferSize,
  index: number | null = null,
): CornerSet {
  return polyCorners(e, index, ({ u1, u2 }) => ({
    t1: size.d1,
    t2: chamferSecond(u1, u2, size),
    bulge: 0,
  }))
}
