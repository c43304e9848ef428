/**
 * Places on light polylines and ellipses as parameters, and exact pieces cut between them. On a
 * polyline the parameter i + f is the fraction f along segment i; on a closed one a piece may run on past
 * the last segment into the first.
 */
import type { Point, PolylineEntity, Vertex } from '../model/types.ts'
import { around, boxBetween, boxDist } from './boxes.ts'
import { BoxRuns } from './boxRuns.ts'
import {
  arcToBulge,
  bulgeToArc,
  type CircularArc,
  dist,
  type EllipseShape,
  EPS,
  ellipseAxes,
  normAngle,
  roundOff,
  STRAIGHT_BULGE,
  TAU,
} from './matrix.ts'
import { polar } from './vectors.ts'

export interface PolylineSegment {
  /** The vertices themselves, not copies. */
  a: Vertex
  b: Vertex
  bulge: number
  /** Null for a straight segment. */
  arc: CircularArc | null
  len: number
}

/** The angle brought into (-π, π]. */
export function wrapPi(a: number): number {
  const angle = normAngle(a)
  return angle > Math.PI ? angle - TAU : angle
}

export function plSegs(e: Pick<PolylineEntity, 'vertices' | 'closed'>): PolylineSegment[] {
  const { vertices, closed } = e
  const segments: PolylineSegment[] = []
  const count = closed ? vertices.length : vertices.length - 1
  for (let i = 0; i < count; i++) {
    const a = vertices[i]
    const b = vertices[(i + 1) % vertices.length]
    const bulge = a.bulge || 0
    const chord = dist(a, b)
    const arc = Math.abs(bulge) > STRAIGHT_BULGE && chord > EPS ? bulgeToArc(a, b, bulge) : null
    segments.push({ a, b, bulge, arc, len: arc ? Math.abs(arc.sweep) * arc.r : chord })
  }
  return segments
}

/** The ends of a segment are its vertices exactly. */
export function segPoint({ a, b, arc }: PolylineSegment, f: number): Point {
  if (f <= 0) return { x: a.x, y: a.y }
  if (f >= 1) return { x: b.x, y: b.y }
  if (!arc) return { x: a.x + (b.x - a.x) * f, y: a.y + (b.y - a.y) * f }
  return polar(arc.c, arc.r, arc.a0 + arc.sweep * f)
}

/** The fraction, from 0 to 1, at which the segment comes nearest to a point. */
export function segParam({ a, b, arc }: PolylineSegment, p: Point): number {
  if (!arc) {
    const dx = b.x - a.x
    const dy = b.y - a.y
    const square = dx * dx + dy * dy
    if (square < 1e-24) return 0
    return Math.min(1, Math.max(0, ((p.x - a.x) * dx + (p.y - a.y) * dy) / square))
  }
  const angle = Math.atan2(p.y - arc.c.y, p.x - arc.c.x)
  const travelled = normAngle(arc.sweep > 0 ? angle - arc.a0 : arc.a0 - angle)
  const sweep = Math.abs(arc.sweep)
  if (travelled <= sweep) return travelled / sweep
  return travelled - sweep < TAU - travelled ? 1 : 0
}

/** Answers at which parameter a polyline comes nearest to a point. */
export function plParams(segments: readonly PolylineSegment[]): (p: Point) => number {
  const boxes = new Float64Array(4 * segments.length)
  segments.forEach(({ a, b, arc }, i) => {
    // An arc lies within its circle.
    const { minx, miny, maxx, maxy } = arc ? around(arc.c, arc.r) : boxBetween(a, b)
    boxes.set([minx, miny, maxx, maxy], 4 * i)
  })
  const runs = new BoxRuns(boxes)
  const footOn = (i: number, p: Point): { f: number; distance: number } => {
    const f = segParam(segments[i], p)
    return { f, distance: dist(segPoint(segments[i], f), p) }
  }
  return (p) => {
    if (!segments.length) return 0
    // Rounding must not put the nearest segment itself out of reach.
    const enough = footOn(runs.near(p), p).distance * (1 + 1e-9) + roundOff(p)
    let best = 0
    let bestDistance = Infinity
    for (const i of runs.where((box) => !(boxDist(box, p) > enough))) {
      const { f, distance } = footOn(i, p)
      // A vertex shared by two segments belongs to the first of them.
      if (distance >= bestDistance - 1e-12) continue
      bestDistance = distance
      best = i + f
    }
    return best
  }
}

export function plSegAt(
  segments: readonly PolylineSegment[],
  s: number,
): { sg: PolylineSegment; f: number; i: number } {
  const m = segments.length
  let i = Math.floor(s + 1e-12)
  let f = Math.max(0, s - i)
  if (i >= m) {
    i = m - 1
    f = 1
  }
  i = ((i % m) + m) % m
  return { sg: segments[i], f, i }
}

/** The vertices of the open piece from `s0` to `s1`. */
export function plSlice(segments: readonly PolylineSegment[], s0: number, s1: number): Vertex[] {
  const m = segments.length
  const vertices: Vertex[] = []
  let s = s0
  while (s < s1 - 1e-12) {
    const i = Math.floor(s + 1e-12)
    const from = Math.max(0, s - i)
    const end = Math.min(s1, i + 1)
    const segment = segments[((i % m) + m) % m]
    const to = end - i
    const bulge = segment.arc ? arcToBulge(segment.arc.sweep * (to - from)) : 0
    vertices.push({ ...segPoint(segment, from), bulge, ...widthsBetween(segment.a, from, to) })
    s = end
  }
  const last = plSegAt(segments, s1 < m ? s1 : s1 - m * Math.floor((s1 - 1e-12) / m))
  vertices.push({ ...segPoint(last.sg, last.f), bulge: 0 })
  return vertices
}

/** The widths of the part of a vertex's segment between two fractions: they change evenly along it. */
function widthsBetween({ sw, ew }: Vertex, from: number, to: number): Pick<Vertex, 'sw' | 'ew'> {
  if (sw === undefined || ew === undefined) return {}
  const at = (f: number) => sw * (1 - f) + ew * f
  return { sw: at(from), ew: at(to) }
}

export function ellipseFull(e: Pick<EllipseShape, 'a0' | 'a1'>): boolean {
  return Math.abs((e.a1 ?? TAU) - (e.a0 ?? 0)) >= TAU - 1e-9
}

/** The parameter of a point on the ellipse, in (-π, π]. */
export function ellipseParam(e: EllipseShape, p: Point): number {
  const { u, v } = ellipseAxes(e)
  const dx = p.x - e.c.x
  const dy = p.y - e.c.y
  return Math.atan2(
    (dx * v.x + dy * v.y) / (v.x * v.x + v.y * v.y),
    (dx * u.x + dy * u.y) / (u.x * u.x + u.y * u.y),
  )
}
