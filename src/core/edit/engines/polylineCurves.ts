/**
 * Fit and Spline curves through or along the vertices of a polyline. The curve takes the place of the
 * vertices; these stay with it as its frame, from which it can be straightened or made anew. A frame counts
 * only while the curve made from it is the one the polyline has.
 */
import { type NurbsCurve, samplePoints } from '../../geometry/curves/nurbsCurve.ts'
import { clampedKnots, dist, mid, roundOff } from '../../geometry/matrix.ts'
import { cross, dot, minus, plus, scaled } from '../../geometry/vectors.ts'
import { codeOf } from '../../model/errors.ts'
import type { Entity, Point, PolylineEntity, Vertex } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { clone, emptySet, geometryError, heading, NO_ANGLE } from './editSets.ts'
import { asPolyline, dropFrame, endVertex } from './polylines.ts'

type CurveKind = NonNullable<PolylineEntity['frameKind']>

export interface SplineOptions {
  /** 5 for quadratic, 6 for cubic. */
  splineType?: number
  /** How many straight segments follow each span. */
  segs?: number
}

const DEFAULT_SEGMENTS = 8

/** Arcs through all vertices, without corners. */
export function fitCurve(e: Entity): EditSet {
  return withCurve(asPolyline(e), 'fit', DEFAULT_SEGMENTS)
}

/** A B-spline with the vertices as its control points. */
export function splineFit(e: Entity, options: SplineOptions = {}): EditSet {
  const { splineType = 6, segs = DEFAULT_SEGMENTS } = options
  const polyline = asPolyline(e)
  if (splineType !== 5 && splineType !== 6) throw geometryError('spline type must be 5 or 6')
  if (!(Number.isInteger(segs) && segs >= 1)) {
    throw geometryError('segments per span must be a whole number of 1 or more')
  }
  return withCurve(polyline, splineType === 5 ? 'spline5' : 'spline6', segs)
}

/** Back to the frame, or to straight segments when there is none. */
export function decurve(e: Entity): EditSet {
  const polyline = asPolyline(e)
  const frame = validFrame(polyline)
  const copy = clone(polyline)
  copy.vertices = (frame ?? polyline.vertices).map((vertex) => ({ ...vertex, bulge: 0 }))
  dropFrame(copy)
  return { ...emptySet(), change: [copy] }
}

export function validFrame(e: PolylineEntity): Vertex[] | null {
  const { frame, frameKind, frameSegs, vertices, closed } = e
  if (!Array.isArray(frame) || !frameKind) return null
  let curve: Vertex[]
  try {
    curve = frameCurve(frame, closed, frameKind, frameSegs || DEFAULT_SEGMENTS)
  } catch (error) {
    if (!codeOf(error)) throw error
    return null
  }
  const isSame = curve.length === vertices.length && curve.every((v, i) => matches(v, vertices, i))
  return isSame ? frame : null
}

/** Far from the origin a polyline that was moved is only as exact as its coordinates. */
function matches(made: Vertex, vertices: readonly Vertex[], i: number): boolean {
  const vertex = vertices[i]
  const slack = roundOff(vertex)
  const isNear = (a: number, b: number, tolerance: number) => Math.abs(a - b) <= tolerance
  const chord = dist(vertex, vertices[(i + 1) % vertices.length])
  return (
    isNear(made.x, vertex.x, 1e-9 + slack) &&
    isNear(made.y, vertex.y, 1e-9 + slack) &&
    isNear(made.bulge, vertex.bulge || 0, 1e-9 + (chord > slack ? slack / chord : 0))
  )
}

function withCurve(e: PolylineEntity, kind: CurveKind, segs: number): EditSet {
  const frame = (validFrame(e) ?? e.vertices).map((vertex) => ({ ...vertex, bulge: 0 }))
  const copy = { ...clone(e), vertices: frameCurve(frame, e.closed, kind, segs) }
  copy.frame = frame
  copy.frameKind = kind
  if (kind === 'fit') delete copy.frameSegs
  else copy.frameSegs = segs
  return { ...emptySet(), change: [copy] }
}

function frameCurve(
  frame: readonly Vertex[],
  closed: boolean,
  kind: CurveKind,
  segs: number,
): Vertex[] {
  const points = distinct(frame, closed)
  if (points.length < 2) {
    throw geometryError(
      `a polyline needs two distinct vertices to ${kind === 'fit' ? 'fit' : 'spline'}`,
    )
  }
  if (kind === 'fit') return fitVertices(points, closed)
  return bsplinePoints(points, closed, kind === 'spline5' ? 2 : 3, segs)
}

function distinct(vertices: readonly Vertex[], closed: boolean): Vertex[] {
  const isSame = (a: Point, b: Point) => dist(a, b) <= 1e-12
  const kept = vertices.filter((vertex, i) => i === 0 || !isSame(vertex, vertices[i - 1]))
  if (closed && kept.length > 1 && isSame(kept[0], kept[kept.length - 1])) kept.pop()
  return kept
}

/** Two arcs for each segment. */
function fitVertices(points: readonly Vertex[], closed: boolean): Vertex[] {
  const tangents = fitTangents(points, closed)
  const count = points.length
  const vertices: Vertex[] = []
  for (let i = 0; i < (closed ? count : count - 1); i++) {
    const next = (i + 1) % count
    const from = points[i]
    const { J, first, second } = biarc(from, tangents[i], points[next], tangents[next])
    const { sw, ew } = from
    const middle = sw !== undefined && ew !== undefined ? (sw + ew) / 2 : undefined
    vertices.push(
      withWidths({ ...from, bulge: first }, sw, middle),
      withWidths({ ...J, bulge: second }, middle, ew),
    )
  }
  if (!closed) vertices.push(endVertex(points[count - 1]))
  return vertices
}

function withWidths(vertex: Vertex, sw: number | undefined, ew: number | undefined): Vertex {
  const { sw: _start, ew: _end, ...result } = vertex
  return Object.assign(result, sw !== undefined && { sw }, ew !== undefined && { ew })
}

function fitTangents(points: readonly Point[], closed: boolean): Point[] {
  const count = points.length
  const chord = (i: number) => heading(minus(points[(i + 1) % count], points[i % count]))
  if (!closed && count === 2) return [chord(0), chord(0)]
  const between = (i: number): Point => {
    const next = chord(i)
    const sum = plus(chord(i + count - 1), next)
    // Where the polyline doubles back on itself there is no direction between the two.
    return Math.hypot(sum.x, sum.y) > NO_ANGLE ? heading(sum) : next
  }
  if (closed) return points.map((_p, i) => between(i))

  // An open polyline may end where it starts, so there need be no chord between its ends.
  const inner = points.slice(1, -1).map((_p, i) => between(i + 1))
  // The mirror image of the neighbour's tangent makes the end segment one arc.
  const mirrored = (m: Point, d: Point) => minus(scaled(d, 2 * dot(d, m)), m)
  const last = inner[inner.length - 1]
  return [mirrored(inner[0], chord(0)), ...inner, mirrored(last, chord(count - 2))]
}

/** Two arcs that leave `p0` along `t0`, arrive at `p1` along `t1` and meet in `J` without a corner. */
function biarc(p0: Point, t0: Point, p1: Point, t1: Point) {
  const a = tangentLength(p0, t0, p1, t1)
  const J = a === null ? mid(p0, p1) : mid(plus(p0, scaled(t0, a)), minus(p1, scaled(t1, a)))
  return {
    J,
    first: bulgeBetween(t0, minus(J, p0)),
    second: bulgeBetween(minus(p1, J), t1),
  }
}

/** How far the joint's tangent points lie from both ends; null when no two arcs will do. */
function tangentLength(p0: Point, t0: Point, p1: Point, t1: Point): number | null {
  const d = minus(p1, p0)
  const A = 2 * (dot(t0, t1) - 1)
  const B = -2 * dot(d, plus(t0, t1))
  const C = dot(d, d)
  const root = Math.sqrt(B * B - 4 * A * C)
  let length: number
  // Of the two forms of the same root, the one that doesn't subtract nearly equal numbers.
  if (B < 0) length = (2 * C) / (root - B)
  else length = Math.abs(A) < 1e-12 ? Number.NaN : (-B - root) / (2 * A)
  // Far beyond the segment itself the joint can't be told from the middle.
  return length > 0 && length < 1e6 * Math.sqrt(C) ? length : null
}

const HAIRPIN = Math.PI - 2e-6
const MAX_BULGE = 1e6

/** The bulge of an arc whose chord turns by this much from its tangent. */
function bulgeBetween(from: Point, to: Point): number {
  if (!(Math.hypot(from.x, from.y) > 0 && Math.hypot(to.x, to.y) > 0)) return 0
  const angle = Math.atan2(cross(from, to), dot(from, to))
  if (Math.abs(angle) >= HAIRPIN) return 0
  return Math.min(MAX_BULGE, Math.max(-MAX_BULGE, Math.tan(angle / 2)))
}

/** Straight segments along a uniform B-spline; an open one starts and ends on its outer points. */
function bsplinePoints(
  points: readonly Point[],
  closed: boolean,
  degree: number,
  segs: number,
): Vertex[] {
  const n = points.length
  const p = Math.min(degree, n - 1)
  const controls = closed ? [...points, ...points.slice(0, p)] : points
  const curve: NurbsCurve = {
    p,
    P: controls.map(({ x, y }) => ({ x, y, w: 1 })),
    U: closed ? Array.from({ length: n + 2 * p + 1 }, (_, i) => i) : clampedKnots(n, p),
    closed,
  }
  const spans = closed ? n : n - p
  const from = closed ? p : 0
  const made = samplePoints(curve, from, from + spans, spans * segs)
  if (closed) made.pop()
  return made.map(({ x, y }) => ({ x, y, bulge: 0 }))
}
