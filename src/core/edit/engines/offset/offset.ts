/**
 * OFFSET: the entity parallel to another at a distance, on the side of a point. Polylines are offset in
 * `offsetPolyline.ts`; ellipses, whose parallel is no ellipse, become polylines.
 */
import { diagonal } from '../../../geometry/boxes.ts'
import { ellipseRange } from '../../../geometry/curvePoints.ts'
import { nurbsOf, splineEntity } from '../../../geometry/curves/nurbs.ts'
import {
  derivsAt,
  domain,
  isClosed,
  pointAt,
  samplePoints,
  splineSteps,
} from '../../../geometry/curves/nurbsCurve.ts'
import { offsetNurbs } from '../../../geometry/curves/nurbsFit.ts'
import { nearestParam } from '../../../geometry/curves/nurbsHits.ts'
import { distToSegment, pointInPoly } from '../../../geometry/intersect.ts'
import { boxOfPoints, dist, EPS, ellipseAxes, ellipsePoint, TAU } from '../../../geometry/matrix.ts'
import { signedLoopArea } from '../../../geometry/measure.ts'
import { dot } from '../../../geometry/vectors.ts'
import { cloneEntity, deepCopy } from '../../../model/document.ts'
import { entityHead, headOptions } from '../../../model/entities.ts'
import { notPossibleWith } from '../../../model/refusedKinds.ts'
import type {
  EllipseEntity,
  Entity,
  LineEntity,
  Point,
  PolylineEntity,
  SplineEntity,
  Vertex,
} from '../../../model/types.ts'
import { unsupported } from '../unsupported.ts'
import { offsetPolyline } from './offsetPolyline.ts'

/** Looks like its source, but for its transparency. */
function polylineLike(source: Entity, points: readonly Point[], closed: boolean): PolylineEntity {
  const vertices: Vertex[] = points.map((p) => ({ x: p.x, y: p.y, bulge: 0 }))
  const { alpha: _alpha, ...look } = deepCopy(headOptions(source))
  return Object.assign(entityHead('LWPOLYLINE', look), { vertices, closed })
}

/**
 * `distance` is positive; of `side` only the side of the entity it lies on matters. The parallel of a polyline
 * may fall into several.
 */
export function offsetEntity(e: Entity, distance: number, side: Point): Entity[] {
  if (e.type === 'LWPOLYLINE') {
    return offsetPolyline(e, distance, side).map((outline) => ({ ...cloneEntity(e), ...outline }))
  }
  // Beside an inner corner the parallel of a spline would run past itself, and a laser cut notches into the part.
  const angular = e.type === 'SPLINE' && angularOutline(e)
  if (!angular) return [parallelTo(e, distance, side)]
  return offsetPolyline(angular, distance, side).map((outline) => ({
    ...polylineLike(e, [], outline.closed),
    ...outline,
  }))
}

function parallelTo(e: Exclude<Entity, PolylineEntity>, distance: number, side: Point): Entity {
  switch (e.type) {
    case 'LINE':
      return offsetLine(e, distance, side)
    case 'CIRCLE':
    case 'ARC': {
      const r = dist(side, e.c) > e.r ? e.r + distance : e.r - distance
      if (!(r > 0)) throw unsupported('offset radius would be zero or negative')
      return { ...cloneEntity(e), r }
    }
    case 'XLINE':
    case 'RAY': {
      const onRight = e.dir.x * (side.y - e.p.y) - e.dir.y * (side.x - e.p.x) < 0
      const d = onRight ? -distance : distance
      return { ...cloneEntity(e), p: { x: e.p.x - e.dir.y * d, y: e.p.y + e.dir.x * d } }
    }
    case 'ELLIPSE':
      return offsetEllipse(e, distance, side)
    case 'SPLINE':
      return offsetSpline(e, distance, side)
    default:
      throw unsupported(`offset of ${e.type}`, notPossibleWith(e.type))
  }
}

function offsetLine(e: LineEntity, distance: number, side: Point): LineEntity {
  const { p1, p2 } = e
  const length = dist(p1, p2)
  if (length < EPS) throw unsupported('zero-length line')
  const u = { x: (p2.x - p1.x) / length, y: (p2.y - p1.y) / length }
  const onRight = u.x * (side.y - p1.y) - u.y * (side.x - p1.x) < 0
  const d = onRight ? -distance : distance
  const moved = (p: Point): Point => ({ x: p.x - u.y * d, y: p.y + u.x * d })
  return { ...cloneEntity(e), p1: moved(p1), p2: moved(p2) }
}

const CURVE_DEPTH = 20

/** Points of a curve between two parameters, without the last, first in even steps and then as fine as needed. */
function follow(
  at: (t: number) => Point,
  [start, end]: readonly [number, number],
  steps: number,
  tolerance: number,
): Point[] {
  const points: Point[] = []
  /** Adds the points between two parameters, without those at the two. */
  const refine = (t0: number, p0: Point, t1: number, p1: Point, depth: number): void => {
    const t = (t0 + t1) / 2
    const p = at(t)
    if (depth === 0 || distToSegment(p, p0, p1) <= tolerance) return
    refine(t0, p0, t, p, depth - 1)
    points.push(p)
    refine(t, p, t1, p1, depth - 1)
  }
  let from = at(start)
  for (let i = 0; i < steps; i++) {
    const [t0, t1] = [i, i + 1].map((step) => start + ((end - start) * step) / steps)
    const to = at(t1)
    points.push(from)
    refine(t0, from, t1, to, CURVE_DEPTH)
    from = to
  }
  return points
}

/** How finely an ellipse's parallel is followed, as a share of its larger radius. */
const ELLIPSE_TOLERANCE = 1e-4
const ELLIPSE_STEPS = 16

function offsetEllipse(e: EllipseEntity, distance: number, side: Point): PolylineEntity {
  const { u, v } = ellipseAxes(e)
  const a = Math.hypot(u.x, u.y)
  const b = Math.hypot(v.x, v.y)
  const w = { x: side.x - e.c.x, y: side.y - e.c.y }
  const X = (w.x * u.x + w.y * u.y) / (a * a)
  const Y = (w.x * v.x + w.y * v.y) / (b * b)
  const outward = X * X + Y * Y > 1
  if (!outward && !(distance < Math.min(a, b))) {
    throw unsupported('offset distance would collapse the ellipse')
  }
  const d = outward ? distance : -distance
  const at = (t: number): Point => {
    const tx = v.x * Math.cos(t) - u.x * Math.sin(t)
    const ty = v.y * Math.cos(t) - u.y * Math.sin(t)
    const speed = Math.hypot(tx, ty)
    const p = ellipsePoint(e, t)
    return { x: p.x + (d * ty) / speed, y: p.y - (d * tx) / speed }
  }

  const { a0, sweep } = ellipseRange(e)
  const tolerance = ELLIPSE_TOLERANCE * Math.max(a, b)
  const points = follow(at, [a0, a0 + sweep], ELLIPSE_STEPS, tolerance)
  const whole = sweep >= TAU
  if (!whole) points.push(at(a0 + sweep))
  return polylineLike(e, points, whole)
}

function offsetSpline(e: SplineEntity, distance: number, side: Point): SplineEntity {
  const curve = nurbsOf(e)
  if (!curve) throw unsupported('spline without control or fit points')
  const closed = isClosed(curve)
  const [t0, t1] = domain(curve)
  const nearest = nearestParam(curve, side)
  // Through the nearest point: otherwise the side may lie between the curve and a chord.
  const outline = [
    ...samplePoints(curve, t0, nearest, splineSteps(curve.P.length)),
    ...samplePoints(curve, nearest, t1, splineSteps(curve.P.length)),
  ]
  let left: boolean
  if (closed) left = pointInPoly(side, outline) === signedLoopArea(outline) > 0
  else {
    const { p, d1 } = derivsAt(curve, nearest)
    left = d1.x * (side.y - p.y) - d1.y * (side.x - p.x) >= 0
  }
  const size = diagonalOf(outline)
  const offset = offsetNurbs(curve, left ? distance : -distance, 1e-6 * (size + distance))
  return { ...splineEntity(e, offset, closed), id: 0 }
}

/** Of the box around the points. */
function diagonalOf(points: readonly Point[]): number {
  const box = boxOfPoints(points)
  return box ? diagonal(box) : 0
}

/** Many a smooth spline turns by a little at its knots, in radians, where nobody sees it. */
const SLIGHT_BEND = 0.05

/** How finely a spline is followed, as a share of its size: the width of a cut is small beside a letter. */
const SPLINE_TOLERANCE = 1e-5
const SPAN_STEPS = 4

/** A spline with corners as a polyline; null for a smooth one. */
function angularOutline(e: SplineEntity): Pick<PolylineEntity, 'vertices' | 'closed'> | null {
  const curve = nurbsOf(e)
  if (!curve) return null
  // Many letters end where they begin without being flagged closed.
  const closed = isClosed({ ...curve, closed: true })
  const [t0, t1] = domain(curve)
  const knots = [...new Set(curve.U.filter((knot) => knot > t0 && knot < t1))]
  const isCorner = (end: number, start = end): boolean => {
    const [before, after] = [derivsAt(curve, end, true).d1, derivsAt(curve, start).d1]
    const speeds = Math.hypot(before.x, before.y) * Math.hypot(after.x, after.y)
    // Drawing programs lay the handles of a corner on the corner itself: the curve has no direction there.
    return dot(before, after) <= Math.cos(SLIGHT_BEND) * speeds
  }
  const hasAngularEnd = closed ? isCorner(t1, t0) : isCorner(t0) || isCorner(t1)
  if (!hasAngularEnd && !knots.some((knot) => isCorner(knot))) return null

  const size = diagonalOf(samplePoints(curve, t0, t1, splineSteps(curve.P.length)))
  const at = (t: number) => pointAt(curve, t)
  const points = [t0, ...knots].flatMap((knot, i) =>
    follow(at, [knot, knots[i] ?? t1], SPAN_STEPS, SPLINE_TOLERANCE * size),
  )
  if (!closed) points.push(at(t1))
  return { vertices: points.map(({ x, y }) => ({ x, y, bulge: 0 })), closed }
}
