/** Outlines as straight segments and counter-clockwise arcs, and how two of those cross. */
import type { Box, Document, Entity, HatchEntity, Point, Vertex } from '../model/types.ts'
import { around, boxBetween, boxesTouch, INF_BOX, widened } from './boxes.ts'
import { BoxRuns } from './boxRuns.ts'
import { hatchLoopVertices } from './curvePoints.ts'
import {
  bulgeToArc,
  type CircularArc,
  ccwSweep,
  DEG,
  dist,
  EPS,
  normAngle,
  roundOff,
  STRAIGHT_BULGE,
  TAU,
} from './matrix.ts'
import { tessellate } from './tessellate.ts'

/** From `a` to `b`; with `ext` 1 a ray from `a`, with 2 a line without ends, and b - a a unit vector. */
export interface SegmentPrimitive {
  k: 'seg'
  a: Point
  b: Point
  ext?: 1 | 2
  /** What b - a would be without rounding, on endless lines: far along them every digit counts. */
  dir?: Point
}

/** Always counter-clockwise: `sweep` is positive. */
export interface ArcPrimitive extends CircularArc {
  k: 'arc'
}

export type Primitive = SegmentPrimitive | ArcPrimitive

/** Whether lines and arcs alone bound a hatch: what it fills is crossed where its outline is, then. */
export const isOfArcs = (e: Entity): e is HatchEntity =>
  e.type === 'HATCH' &&
  e.loops.every(({ segs = [] }) => segs.every(({ type }) => type === 'line' || type === 'arc'))

/** Points may be those of the entity itself: they are for reading only. */
export function toPrims(e: Entity, doc: Document | null = null): Primitive[] {
  if (isOfArcs(e)) {
    return e.loops.flatMap((loop) =>
      polylinePrims(hatchLoopVertices(loop), !loop.segs && loop.closed !== false),
    )
  }
  switch (e.type) {
    case 'XLINE':
    case 'RAY': {
      const b = { x: e.p.x + e.dir.x, y: e.p.y + e.dir.y }
      return [{ k: 'seg', a: e.p, b, ext: e.type === 'XLINE' ? 2 : 1, dir: e.dir }]
    }
    case 'LINE':
      return [{ k: 'seg', a: e.p1, b: e.p2 }]
    case 'CIRCLE':
      return [{ k: 'arc', c: e.c, r: e.r, a0: 0, sweep: TAU }]
    case 'ARC': {
      const a0 = e.a0 * DEG
      return [{ k: 'arc', c: e.c, r: e.r, a0, sweep: ccwSweep(a0, e.a1 * DEG) }]
    }
    case 'LWPOLYLINE':
      return polylinePrims(e.vertices, e.closed)
    default: {
      const prims: Primitive[] = []
      for (const outline of tessellate(e, doc)) {
        for (let i = 1; i < outline.length; i++) {
          prims.push({ k: 'seg', a: outline[i - 1], b: outline[i] })
        }
      }
      return prims
    }
  }
}

function polylinePrims(vertices: readonly Vertex[], closed: boolean): Primitive[] {
  const prims: Primitive[] = []
  const count = closed ? vertices.length : vertices.length - 1
  for (let i = 0; i < count; i++) {
    prims.push(segmentPrim(vertices[i], vertices[i + 1 === vertices.length ? 0 : i + 1]))
  }
  return prims
}

/** The segment of a polyline from one vertex to the next. */
export function segmentPrim(a: Point & { bulge?: number }, b: Point): Primitive {
  const { bulge = 0 } = a
  if (!(Math.abs(bulge) > STRAIGHT_BULGE && dist(a, b) > EPS)) return { k: 'seg', a, b }
  const { c, r, a0, sweep } = bulgeToArc(a, b, bulge)
  return { k: 'arc', c, r, a0: sweep < 0 ? a0 + sweep : a0, sweep: Math.abs(sweep) }
}

export interface SegmentHit extends Point {
  /** The share of the way along the first segment, and along the second. */
  t: number
  u: number
}

/** How far past an end, as a share of the length, a crossing still counts as on the segment. */
function endTolerance(a: Point, length: number): number {
  return 1e-9 + (length > 0 ? roundOff(a) / length : 0)
}

/** From the first point of a segment to its second. */
export function vectorOf({ a, b, dir }: SegmentPrimitive): Point {
  return dir ?? { x: b.x - a.x, y: b.y - a.y }
}

/** Whether a parameter lies on a segment primitive, whose `ext` says which ends it lacks. */
export function withinSegment(t: number, { a, b, ext }: SegmentPrimitive): boolean {
  if (ext === 2 || (t >= 0 && t <= 1)) return true
  const tolerance = endTolerance(a, dist(a, b))
  return t >= -tolerance && (ext === 1 || t <= 1 + tolerance)
}

/** Where two endless lines cross, each given by a point and a direction. */
function crossLines(a: Point, r: Point, c: Point, s: Point): SegmentHit | null {
  const cross = r.x * s.y - r.y * s.x
  const lengthR = Math.sqrt(r.x * r.x + r.y * r.y)
  const lengthS = Math.sqrt(s.x * s.x + s.y * s.y)
  // Parallel is a matter of the angle, and of how well the ends are known at this place.
  const parallel = 1e-12 * lengthR * lengthS + roundOff(a) * (lengthR + lengthS)
  if (!(Math.abs(cross) > parallel)) return null
  const dx = c.x - a.x
  const dy = c.y - a.y
  const t = (dx * s.y - dy * s.x) / cross
  const u = (dx * r.y - dy * r.x) / cross
  return { x: a.x + t * r.x, y: a.y + t * r.y, t, u }
}

function withinEnds(t: number, a: Point, b: Point): boolean {
  if (t >= 0 && t <= 1) return true
  const tolerance = endTolerance(a, dist(a, b))
  return t >= -tolerance && t <= 1 + tolerance
}

/** Where two segments cross; either may be taken as endless. Parallel ones never do. */
export function segSegIntersect(
  a: Point,
  b: Point,
  c: Point,
  d: Point,
  infiniteAB = false,
  infiniteCD = false,
): SegmentHit | null {
  const hit = crossLines(a, { x: b.x - a.x, y: b.y - a.y }, c, { x: d.x - c.x, y: d.y - c.y })
  if (!hit) return null
  if (!infiniteAB && !withinEnds(hit.t, a, b)) return null
  return infiniteCD || withinEnds(hit.u, c, d) ? hit : null
}

/** Whether a point of the circle lies on the arc, both ends included. */
export function onArc(arc: CircularArc, p: Point): boolean {
  if (arc.sweep >= TAU) return true
  const travelled = normAngle(Math.atan2(p.y - arc.c.y, p.x - arc.c.x) - arc.a0)
  const tolerance = 1e-9 + roundOff(arc.c) / arc.r
  return travelled <= arc.sweep + tolerance || travelled >= TAU - tolerance
}

/** How far apart a curve and what touches it may be: their size decides, and what rounding takes there. */
function touchTolerance(c: Point, r: number): number {
  return 1e-9 * (1 + r) + roundOff(c)
}

const NO_HITS: readonly never[] = Object.freeze([])

/** In order along the segment; a line that touches the circle meets it once. */
export function segArcIntersect(
  a: Point,
  b: Point,
  arc: CircularArc,
  infinite = false,
  arcFull = false,
): readonly (Point & { t: number })[] {
  return lineArcHits(a, { x: b.x - a.x, y: b.y - a.y }, arc, infinite, arcFull)
}

function lineArcHits(
  a: Point,
  { x: dx, y: dy }: Point,
  arc: CircularArc,
  infinite: boolean,
  arcFull: boolean,
): readonly (Point & { t: number })[] {
  const { c, r } = arc
  const length = Math.sqrt(dx * dx + dy * dy)
  if (!(length > 1e-12)) return NO_HITS
  const toCentre = ((c.x - a.x) * dx + (c.y - a.y) * dy) / length
  const height = Math.abs((c.x - a.x) * dy - (c.y - a.y) * dx) / length
  const tolerance = touchTolerance(c, r)
  if (!(height <= r + tolerance)) return NO_HITS
  const half = height >= r - tolerance ? 0 : Math.sqrt((r - height) * (r + height))
  const slack = endTolerance(a, length)
  const hits: (Point & { t: number })[] = []
  for (const along of half ? [toCentre - half, toCentre + half] : [toCentre]) {
    const t = along / length
    if (!infinite && (t < -slack || t > 1 + slack)) continue
    const p = { x: a.x + t * dx, y: a.y + t * dy, t }
    if (arcFull || onArc(arc, p)) hits.push(p)
  }
  return hits
}

/** Circles with the same centre never cross. */
export function arcArcIntersect(A: CircularArc, B: CircularArc): readonly Point[] {
  // Seen from the far centre of a nearly straight arc, crossings would lose their digits.
  if (A.r > B.r) return [...arcArcIntersect(B, A)].reverse()
  const dx = B.c.x - A.c.x
  const dy = B.c.y - A.c.y
  const d = Math.sqrt(dx * dx + dy * dy)
  const tolerance = touchTolerance(A.c, Math.max(A.r, B.r))
  const widest = A.r + B.r
  const least = Math.abs(A.r - B.r)
  if (d < EPS || !(d <= widest + tolerance && d >= least - tolerance)) return NO_HITS
  const touching = d >= widest - tolerance || d <= least + tolerance
  const reach = ((A.r - B.r) * (A.r + B.r) + d * d) / (2 * d)
  const along = touching ? Math.min(A.r, Math.max(-A.r, reach)) : reach
  const half = touching ? 0 : Math.sqrt(Math.max(0, (A.r - reach) * (A.r + reach)))
  const ux = dx / d
  const uy = dy / d
  const middle = { x: A.c.x + along * ux, y: A.c.y + along * uy }
  const points = half
    ? [
        { x: middle.x - half * uy, y: middle.y + half * ux },
        { x: middle.x + half * uy, y: middle.y - half * ux },
      ]
    : [middle]
  return points.filter((p) => onArc(A, p) && onArc(B, p))
}

/** Where two primitives cross; on segments with the parameter `t` (and `u` of a second one). */
export function primIntersections(
  p: Primitive,
  q: Primitive,
): readonly (Point & { t?: number; u?: number })[] {
  if (p.k === 'arc') return q.k === 'arc' ? arcArcIntersect(p, q) : segmentArcHits(q, p)
  if (q.k === 'arc') return segmentArcHits(p, q)
  const hit = crossLines(p.a, vectorOf(p), q.a, vectorOf(q))
  return hit && withinSegment(hit.t, p) && withinSegment(hit.u, q) ? [hit] : NO_HITS
}

function segmentArcHits(
  segment: SegmentPrimitive,
  arc: ArcPrimitive,
): readonly (Point & { t: number })[] {
  const hits = lineArcHits(segment.a, vectorOf(segment), arc, Boolean(segment.ext), false)
  return segment.ext === 1 ? hits.filter((hit) => withinSegment(hit.t, segment)) : hits
}

/** Adds a point unless one of the list lies on it. */
export function addDistinct<P extends Point>(points: P[], p: P, tolerance = 1e-7): void {
  for (const known of points) if (dist(known, p) <= tolerance) return
  points.push(p)
}

function boxOfPrim(prim: Primitive): Box {
  if (prim.k === 'arc') return around(prim.c, prim.r)
  return prim.ext ? INF_BOX : boxBetween(prim.a, prim.b)
}

/** A long outline is crossed with one object after another. */
const longOutlines = new WeakMap<readonly Primitive[], BoxRuns>()
const LONG = 64

function runsOfPrims(prims: readonly Primitive[]): BoxRuns {
  const known = longOutlines.get(prims)
  if (known) return known
  const row = new Float64Array(4 * prims.length)
  prims.forEach((prim, i) => {
    const { minx, miny, maxx, maxy } = boxOfPrim(prim)
    row[4 * i] = minx
    row[4 * i + 1] = miny
    row[4 * i + 2] = maxx
    row[4 * i + 3] = maxy
  })
  const runs = new BoxRuns(row)
  if (prims.length > LONG) longOutlines.set(prims, runs)
  return runs
}

/** The primitives whose box is wanted. A box that isn't wanted may hold none that is. */
export function primsWhere(
  prims: readonly Primitive[],
  isWanted: (box: Box) => boolean,
): Primitive[] {
  return runsOfPrims(prims)
    .where(isWanted)
    .map((i) => prims[i])
}

/** One of the primitives near `p`, if not always the nearest. */
export function primNear(prims: readonly Primitive[], p: Point): Primitive {
  return prims[runsOfPrims(prims).near(p)]
}

/** The crossings of two outlines in the order they are met, each once. */
export function primsIntersections(P: readonly Primitive[], Q: readonly Primitive[]): Point[] {
  const found: Point[] = []
  const add = (p: Primitive, q: Primitive): void => {
    for (const { x, y } of primIntersections(p, q)) addDistinct(found, { x, y })
  }
  if (P.length * Q.length <= 16) {
    for (const p of P) for (const q of Q) add(p, q)
    return found
  }
  const runsQ = runsOfPrims(Q)
  for (const i of placesNear(runsOfPrims(P), runsQ.around)) {
    for (const j of placesNear(runsQ, boxOfPrim(P[i]))) add(P[i], Q[j])
  }
  return found
}

/** The numbers of what comes to a box, also when rounding has moved it. */
function placesNear(runs: BoxRuns, box: Box): number[] {
  const { minx, miny, maxx, maxy } = box
  const size = Math.max(Math.abs(minx), Math.abs(miny), Math.abs(maxx), Math.abs(maxy))
  const wide = widened(box, 1e-6 + 1e-13 * size)
  return runs.where((own) => boxesTouch(own, wide))
}
