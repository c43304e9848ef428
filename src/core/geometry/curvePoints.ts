/**
 * Points along curves, within a chord tolerance. The tolerance is in drawing units; 0 stands for a fixed share of
 * the radius, good for boxes and hit tests.
 */
import type {
  HatchEdge,
  HatchLoop,
  LeaderEntity,
  Point,
  PolylineEntity,
  Vertex,
} from '../model/types.ts'
import { arcSteps, FINEST } from './chords.ts'
import { nurbsOf, type SplineShape } from './curves/nurbs.ts'
import { samplePoints } from './curves/nurbsCurve.ts'
import { splineFromFit } from './curves/splineFromFit.ts'
import {
  arcToBulge,
  bulgeToArc,
  ccwSweep,
  DEG,
  dist,
  type EllipseShape,
  EPS,
  ellipsePoint,
  roundOff,
  STRAIGHT_BULGE,
  TAU,
} from './matrix.ts'
import { polar } from './vectors.ts'

export function arcPoints(c: Point, r: number, a0: number, sweep: number, tol = 0): Point[] {
  const steps = arcSteps(r, sweep, tol)
  const points = new Array<Point>(steps + 1)
  for (let i = 0; i <= steps; i++) {
    const angle = a0 + (sweep * i) / steps
    points[i] = { x: c.x + r * Math.cos(angle), y: c.y + r * Math.sin(angle) }
  }
  return points
}

/** The parameters an ellipse runs over, counter-clockwise; missing ones make it whole. */
export function ellipseRange(e: Pick<EllipseShape, 'a0' | 'a1'>): { a0: number; sweep: number } {
  const a0 = e.a0 ?? 0
  const a1 = e.a1 ?? TAU
  return { a0, sweep: Math.abs(a1 - a0) >= TAU - 1e-9 ? TAU : ccwSweep(a0, a1) }
}

export function ellipsePoints(e: EllipseShape, tol = 0): Point[] {
  const { a0, sweep } = ellipseRange(e)
  const steps = arcSteps(Math.hypot(e.major.x, e.major.y), sweep, tol)
  const points = new Array<Point>(steps + 1)
  for (let i = 0; i <= steps; i++) points[i] = ellipsePoint(e, a0 + (sweep * i) / steps)
  return points
}

export const copied = (p: Point): Point => ({ x: p.x, y: p.y })

export function splinePoints(e: SplineShape, tol = 0): Point[] {
  const count = e.ctrl?.length ?? 0
  const curve = nurbsOf(e)
  // Without a usable curve the control polygon still shows where the spline is.
  if (!curve) return count >= 2 ? e.ctrl.map(copied) : []
  const refinement = 1 / Math.max(tol > 0 ? tol / 0.01 : 1, 0.25)
  if (count >= 2) {
    const steps = Math.min(2000, Math.max(24, count * 16 * Math.max(1, Math.round(refinement))))
    return samplePoints(curve, curve.U[curve.p], curve.U[count], steps)
  }
  // Every fit point is a knot, so sampling span by span makes each of them a vertex.
  const steps = Math.min(64, Math.max(8, Math.round(16 * refinement)))
  const points: Point[] = [copied(curve.P[0])]
  for (let k = 3; k < curve.P.length; k++) {
    if (!(curve.U[k + 1] > curve.U[k])) continue
    const span = samplePoints(curve, curve.U[k], curve.U[k + 1], steps)
    for (let i = 1; i <= steps; i++) points.push(span[i])
  }
  return points
}

/** A closed polyline ends with a copy of its first vertex. */
export function polylinePoints(e: Pick<PolylineEntity, 'vertices' | 'closed'>, tol = 0): Point[] {
  const { vertices, closed } = e
  const n = vertices.length
  if (!n) return []
  const points: Point[] = [copied(vertices[0])]
  const segments = closed ? n : n - 1
  for (let i = 0; i < segments; i++) {
    const from = vertices[i]
    const to = vertices[i + 1 === n ? 0 : i + 1]
    const { bulge } = from
    if (Math.abs(bulge) > STRAIGHT_BULGE && dist(from, to) > EPS) {
      const { c, r, a0, sweep } = bulgeToArc(from, to, bulge)
      const steps = arcSteps(r, sweep, tol)
      for (let k = 1; k < steps; k++) {
        const angle = a0 + (sweep * k) / steps
        points.push({ x: c.x + r * Math.cos(angle), y: c.y + r * Math.sin(angle) })
      }
    }
    points.push(copied(to))
  }
  return points
}

export function hatchLoopPoints(loop: HatchLoop, tol = 0): Point[] {
  if (loop.segs === undefined) {
    return polylinePoints({ vertices: loop.pts, closed: loop.closed !== false }, tol)
  }
  const points: Point[] = []
  for (const edge of loop.segs) {
    for (const p of edgePoints(edge, tol)) {
      const before = points[points.length - 1]
      if (before && dist(before, p) <= 1e-9 + roundOff(p)) continue
      points.push(p)
    }
  }
  return points
}

function edgePoints(edge: HatchEdge, tol: number): Point[] {
  switch (edge.type) {
    case 'line':
      return [copied(edge.p1), copied(edge.p2)]
    case 'arc': {
      const clockwise = edge.ccw === false
      const a0 = (clockwise ? -edge.a1 : edge.a0) * DEG
      const a1 = (clockwise ? -edge.a0 : edge.a1) * DEG
      const points = arcPoints(edge.c, edge.r, a0, ccwSweep(a0, a1), tol)
      return clockwise ? points.reverse() : points
    }
    case 'ellipse': {
      if (edge.ccw !== false) return ellipsePoints(edge, tol)
      return ellipsePoints({ ...edge, a0: -edge.a1, a1: -edge.a0 }, tol).reverse()
    }
    case 'spline':
      return splinePoints(edge, tol)
    default:
      return edge satisfies never
  }
}

/** A loop as a polyline: exact along lines and arcs, close enough to measure along other curves. */
export function hatchLoopVertices(loop: HatchLoop): Vertex[] {
  if (loop.segs === undefined) return loop.pts
  return loop.segs.flatMap((edge) => {
    if (edge.type !== 'arc') return edgePoints(edge, FINEST).map((p) => ({ ...p, bulge: 0 }))
    const turn = edge.ccw === false ? -DEG : DEG
    const half = (Math.sign(turn) * ccwSweep(edge.a0 * DEG, edge.a1 * DEG)) / 2
    // In two halves, because a bulge can't hold a whole circle.
    return [0, 1, 2].map((i) => ({
      ...polar(edge.c, edge.r, edge.a0 * turn + i * half),
      bulge: i < 2 ? arcToBulge(half) : 0,
    }))
  })
}

/** The line of a leader from the tip of its arrow; a straight one's are its own points. */
export function leaderPoints({ pts, curved }: LeaderEntity, tol = 0): readonly Point[] {
  const curve = curved && pts.length > 2 ? splineFromFit(pts) : null
  return curve ? splinePoints({ ...curve, weights: null }, tol) : pts
}
