/** Curves as courses from their start, out of which TRIM and BREAK cut exact pieces. */
import { splineEntity } from '../../geometry/curves/nurbs.ts'
import {
  derivsAt,
  domain,
  isClosed,
  type NurbsCurve,
  slice,
} from '../../geometry/curves/nurbsCurve.ts'
import { nearestParam } from '../../geometry/curves/nurbsHits.ts'
import {
  ccwSweep,
  DEG,
  dist,
  EPS,
  ellipseAxes,
  normAngle,
  roundOff,
  TAU,
} from '../../geometry/matrix.ts'
import {
  ellipseFull,
  ellipseParam,
  plParams,
  plSegs,
  plSlice,
} from '../../geometry/polylineParams.ts'
import { cloneEntity } from '../../model/document.ts'
import type {
  ArcEntity,
  CircleEntity,
  EllipseEntity,
  Entity,
  LineEntity,
  Point,
  PolylineEntity,
  SplineEntity,
} from '../../model/types.ts'

/** An entity as a way from its start, 0, to its end, `length`, in whatever measure suits it. */
export interface Course {
  length: number
  closed: boolean
  /** The place nearest to a point. */
  placeOf: (p: Point) => number
  /** Places closer than this are the same. */
  slack: (at: number) => number
  piece: (from: number, to: number) => Entity
}

/** The least difference between places, where `speed` drawing units make one unit of the course. */
export function slackAt(p: Point, speed: number): number {
  return Math.max(EPS, speed > 0 ? Math.min(roundOff(p) / speed, 1e-3) : 0)
}

export function lineCourse(e: LineEntity): Course {
  const { p1, p2 } = e
  const d = { x: p2.x - p1.x, y: p2.y - p1.y }
  const square = d.x * d.x + d.y * d.y
  const along = (p: Point) => ((p.x - p1.x) * d.x + (p.y - p1.y) * d.y) / square
  const at = (t: number): Point => {
    if (t === 0 || t === 1) return t ? { ...p2 } : { ...p1 }
    return { x: p1.x + t * d.x, y: p1.y + t * d.y }
  }
  const slack = slackAt(p1, dist(p1, p2))
  return {
    length: 1,
    closed: false,
    placeOf: (p) => (square > 0 ? Math.min(1, Math.max(0, along(p))) : 0),
    slack: () => slack,
    piece: (from, to) => ({ ...cloneEntity(e), p1: at(from), p2: at(to) }),
  }
}

/** The place of a direction on a turn that need not be whole; beyond its ends, the nearer end. */
function placeOnTurn(angle: number, start: number, sweep: number): number {
  const travelled = normAngle(angle - start)
  if (travelled <= sweep) return travelled
  return travelled - sweep < TAU - travelled ? sweep : 0
}

export function arcCourse(e: ArcEntity): Course {
  const a0 = e.a0 * DEG
  const sweep = ccwSweep(a0, e.a1 * DEG)
  const angle = (p: Point) => Math.atan2(p.y - e.c.y, p.x - e.c.x)
  const slack = slackAt(e.c, e.r)
  return {
    length: sweep,
    closed: false,
    placeOf: (p) => placeOnTurn(angle(p), a0, sweep),
    slack: () => slack,
    // The end that stays is the one stored, not one computed from it.
    piece: (from, to) => ({
      ...cloneEntity(e),
      a0: from === 0 ? e.a0 : normAngle(a0 + from) / DEG,
      a1: to === sweep ? e.a1 : normAngle(a0 + to) / DEG,
    }),
  }
}

export function circleCourse(e: CircleEntity): Course {
  const angle = (p: Point) => normAngle(Math.atan2(p.y - e.c.y, p.x - e.c.x))
  const slack = slackAt(e.c, e.r)
  return {
    length: TAU,
    closed: true,
    placeOf: angle,
    slack: () => slack,
    piece: (from, to): ArcEntity => ({
      ...cloneEntity(e),
      type: 'ARC',
      a0: normAngle(from) / DEG,
      a1: normAngle(to) / DEG,
    }),
  }
}

export function ellipseCourse(e: EllipseEntity): Course {
  const closed = ellipseFull(e)
  const start = normAngle(e.a0 ?? 0)
  const sweep = closed ? TAU : ccwSweep(start, normAngle(e.a1 ?? TAU))
  const { v } = ellipseAxes(e)
  const slack = slackAt(e.c, Math.hypot(v.x, v.y))
  return {
    length: sweep,
    closed,
    placeOf: (p) => placeOnTurn(ellipseParam(e, p), start, sweep),
    slack: () => slack,
    piece: (from, to) => ({
      ...cloneEntity(e),
      a0: normAngle(start + from),
      a1: normAngle(start + to),
    }),
  }
}

export function polylineCourse(e: PolylineEntity): Course {
  const segments = plSegs(e)
  const last = segments.length - 1
  return {
    length: segments.length,
    closed: e.closed && segments.length > 0,
    placeOf: plParams(segments),
    slack: (at) => {
      const segment = segments[Math.min(last, Math.floor(at))]
      return slackAt(segment.a, segment.len)
    },
    piece: (from, to) => ({
      ...cloneEntity(e),
      closed: false,
      vertices: plSlice(segments, from, to),
    }),
  }
}

/** A spline is measured by its knots; `curve` is its shape. */
export function splineCourse(e: SplineEntity, curve: NurbsCurve): Course {
  const [t0, t1] = domain(curve)
  return {
    length: t1 - t0,
    closed: isClosed(curve),
    placeOf: (p) => nearestParam(curve, p) - t0,
    slack: (at) => {
      const { p, d1 } = derivsAt(curve, Math.min(t1, t0 + at))
      return slackAt(p, Math.hypot(d1.x, d1.y))
    },
    piece: (from, to) => splineEntity(e, slice(curve, t0 + from, t0 + to)),
  }
}
