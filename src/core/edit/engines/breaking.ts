/**
 * BREAK: an object is cut in two at a point, or loses the part between two points. Whatever can be broken
 * is seen as a stretch of parameters out of which pieces are copied.
 */
import { nurbsOf } from '../../geometry/curves/nurbs.ts'
import { domain, isClosed } from '../../geometry/curves/nurbsCurve.ts'
import { nearestParam } from '../../geometry/curves/nurbsHits.ts'
import { ccwSweep, DEG, normAngle, TAU } from '../../geometry/matrix.ts'
import {
  ellipseFull,
  plParams,
  plSegs,
  plSlice,
  splinePiece,
} from '../../geometry/polylineParams.ts'
import { angleOf, dot, minus } from '../../geometry/vectors.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type {
  ArcEntity,
  CircleEntity,
  Entity,
  LineEntity,
  Point,
  PolylineEntity,
  SplineEntity,
} from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import {
  clone,
  emptySet,
  geometryError,
  like,
  NO_ANGLE,
  storedAngle,
  unsupportedError,
} from './editSets.ts'

interface Breakable {
  /** The parameters at the two ends. */
  from: number
  to: number
  closed: boolean
  /** A piece that spans no more is none. */
  least: number
  /** The parameter of the point nearest to `p`. */
  paramOf(p: Point): number
  /** On a closed curve `b` may lie past the end: the piece runs on through the seam. */
  piece(a: number, b: number): Entity
}

/** Cuts the object in two at the point; what is closed opens there. */
export function breakAt(e: Entity, p: Point): EditSet {
  if (e.type === 'CIRCLE') throw geometryError('a circle cannot be broken at a single point')
  const curve = breakable(e)
  const { from, to, closed, least } = curve
  const t = curve.paramOf(p)
  if (closed) return replaced(e, [curve.piece(t, t + to - from)])
  if (!(t > from + least && t < to - least)) {
    throw geometryError('break point is at or beyond an end')
  }
  return replaced(e, [curve.piece(from, t), curve.piece(t, to)])
}

/** Removes the part between the points; of something closed, the part that runs from `p1` on to `p2`. */
export function breakBetween(e: Entity, p1: Point, p2: Point): EditSet {
  if (e.type === 'CIRCLE') return breakCircle(e, p1, p2)
  const curve = breakable(e)
  const { from, to, closed, least } = curve
  const first = curve.paramOf(p1)
  const second = curve.paramOf(p2)
  if (closed) {
    const end = first <= second ? first + to - from : first
    return replaced(e, end - second > least ? [curve.piece(second, end)] : [])
  }
  const a = Math.min(first, second)
  const b = Math.max(first, second)
  const kept: Entity[] = []
  if (a > from + least) kept.push(curve.piece(from, a))
  if (b < to - least) kept.push(curve.piece(b, to))
  return replaced(e, kept)
}

/** As `breakAt`, but nothing closed is opened. */
export function breakAtPoint(e: Entity, p: Point): EditSet {
  if (e.type === 'CIRCLE' || (e.type === 'ELLIPSE' && ellipseFull(e))) {
    throw geometryError('Arc cannot be full 360 degrees.')
  }
  if ((e.type === 'LWPOLYLINE' || e.type === 'SPLINE') && e.closed) {
    throw geometryError('Cannot break a closed object at a single point.')
  }
  return breakAt(e, p)
}

/** The pieces in place of the entity, the first with its id. */
function replaced(e: Entity, [first, ...others]: readonly Entity[]): EditSet {
  if (!first) return { ...emptySet(), remove: [e.id] }
  const add = others.map((piece) => Object.assign(piece, { id: 0 }))
  return { change: [Object.assign(first, { id: e.id })], remove: [], add }
}

function breakable(e: Entity): Breakable {
  switch (e.type) {
    case 'LINE':
      return breakableLine(e)
    case 'ARC':
      return breakableArc(e)
    case 'LWPOLYLINE':
      return breakablePolyline(e)
    case 'SPLINE':
      return breakableSpline(e)
    default:
      throw unsupportedError(`break of ${e.type}`, notPossibleWith(e.type))
  }
}

function breakableLine(e: LineEntity): Breakable {
  const along = minus(e.p2, e.p1)
  const square = dot(along, along)
  const at = (t: number): Point =>
    t >= 1 ? { ...e.p2 } : { x: e.p1.x + along.x * t, y: e.p1.y + along.y * t }
  return {
    from: 0,
    to: 1,
    closed: false,
    least: 1e-9,
    paramOf: (p) =>
      square > 0 ? Math.min(1, Math.max(0, dot(minus(p, e.p1), along) / square)) : 0,
    piece: (a, b) => ({ ...clone(e), p1: at(a), p2: at(b) }),
  }
}

/** The parameter is the angle travelled from the start. */
function breakableArc(e: ArcEntity): Breakable {
  const start = e.a0 * DEG
  const sweep = ccwSweep(start, e.a1 * DEG)
  return {
    from: 0,
    to: sweep,
    closed: false,
    least: 1e-9,
    paramOf(p) {
      const travelled = normAngle(angleOf(e.c, p) - start)
      if (travelled <= sweep) return travelled
      return travelled - sweep < TAU - travelled ? sweep : 0
    },
    piece: (a, b) => ({
      ...clone(e),
      a0: a === 0 ? e.a0 : storedAngle(start + a),
      a1: b === sweep ? e.a1 : storedAngle(start + b),
    }),
  }
}

function breakablePolyline(e: PolylineEntity): Breakable {
  const segments = plSegs(e)
  return {
    from: 0,
    to: segments.length,
    closed: e.closed && segments.length > 0,
    least: 1e-9,
    paramOf: plParams(segments),
    piece: (a, b) => ({ ...clone(e), vertices: plSlice(segments, a, b), closed: false }),
  }
}

function breakableSpline(e: SplineEntity): Breakable {
  const curve = nurbsOf(e)
  if (!curve) throw unsupportedError('break of a spline without control points')
  const [t0, t1] = domain(curve)
  return {
    from: t0,
    to: t1,
    closed: isClosed(curve),
    least: 1e-9 * (t1 - t0),
    paramOf: (p) => nearestParam(curve, p),
    piece: (a, b) => splinePiece(e, a, b),
  }
}

function breakCircle(e: CircleEntity, p1: Point, p2: Point): EditSet {
  const a1 = angleOf(e.c, p1)
  const a2 = angleOf(e.c, p2)
  const between = normAngle(a2 - a1)
  if (between < NO_ANGLE || TAU - between < NO_ANGLE) {
    throw geometryError('the two break points coincide')
  }
  const arc = like(e, 'ARC', { c: { ...e.c }, r: e.r, a0: storedAngle(a2), a1: storedAngle(a1) })
  return replaced(e, [arc])
}
