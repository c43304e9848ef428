/**
 * The parallel of a polyline. Every segment is moved on its own, then neighbours are extended or cut to
 * where they meet; what would run backwards after that has vanished between its neighbours and goes.
 */
import type { Point, PolylineEntity, Vertex } from '../../model/types.ts'
import { pointInPoly } from '../intersect.ts'
import { arcToBulge, type CircularArc, dist, EPS, mid, roundOff, TAU } from '../matrix.ts'
import { signedLoopArea } from '../measure.ts'
import { type PolylineSegment, plSegs, segParam, segPoint, wrapPi } from '../polylineParams.ts'
import { arcArcIntersect, segArcIntersect, segSegIntersect } from '../primitives.ts'
import { polylinePoints } from '../tessellate.ts'
import { polar } from '../vectors.ts'
import { unsupported } from './unsupported.ts'

/** A moved segment, straight or with its circle, in the polyline's direction. */
interface Element {
  a: Point
  b: Point
  arc: CircularArc | null
  /** Those of the segment's two ends, where it has its own. */
  widths: Widths
}

type Widths = Pick<Vertex, 'sw' | 'ew'>

/** Where one element ends and the next starts: the same point, or the two ends of a straight bridge. */
interface Join {
  end: Point
  start: Point
}

type Shape = Pick<PolylineEntity, 'vertices' | 'closed'>

export function offsetPolyline(e: Shape, distance: number, side: Point): Vertex[] {
  // Worked out around the first vertex: crossings lose no digits far from the origin.
  const origin = e.vertices[0] ?? { x: 0, y: 0 }
  const near: Shape = {
    vertices: e.vertices.map((v) => ({ ...v, x: v.x - origin.x, y: v.y - origin.y })),
    closed: e.closed,
  }
  const nearSide = { x: side.x - origin.x, y: side.y - origin.y }
  return offsetNear(near, distance, nearSide, roundOff(origin)).map((v) => ({
    ...v,
    x: v.x + origin.x,
    y: v.y + origin.y,
  }))
}

function offsetNear(e: Shape, distance: number, side: Point, rounding: number): Vertex[] {
  const segments = plSegs(e).filter((segment) => segment.len > EPS)
  if (!segments.length || (e.closed && segments.length < 2)) throw unsupported('polyline too short')
  const largest = segments.reduce((most, { a }) => Math.max(most, Math.abs(a.x), Math.abs(a.y)), 0)
  const tolerance = 1e-9 * (1 + distance + largest) + rounding
  const sourceArea = e.closed ? signedLoopArea(e.vertices) : 0
  // A loop that runs back on itself, or crosses itself into equal halves, has no inside to go by.
  const hasInside = Math.abs(sourceArea) > tolerance * largest
  const left = hasInside
    ? pointInPoly(side, polylinePoints(e)) === sourceArea > 0
    : isLeftOf(segments, side, e.closed)
  const shift = left ? distance : -distance

  const moved = segments
    .map((segment) => movedSegment(segment, shift))
    .filter(({ arc }) => !arc || arc.r > tolerance)
  const arcsVanished = moved.length < segments.length
  const { elements, joins } = reconcile(moved, e.closed, tolerance)
  const vertices = emit(elements, joins, e.closed)

  // Past the middle of a closed shape its sides change places and enclose a shape that isn't parallel to
  // it. A slot whose round ends vanished keeps its two sides, though: they are all there.
  const turnedOver = hasInside && signedLoopArea(vertices) * Math.sign(sourceArea) <= 0
  const onlyArcsVanished = arcsVanished && elements.length === moved.length
  if (turnedOver && !onlyArcsVanished) throw tooLarge()
  return vertices
}

const tooLarge = () => unsupported('offset distance too large for this polyline')

/** Whether a point lies left of the nearest part of a polyline, seen along it. */
function isLeftOf(segments: readonly PolylineSegment[], side: Point, closed: boolean): boolean {
  let nearest = 0
  let f = 0
  let least = Infinity
  segments.forEach((segment, i) => {
    const fraction = segParam(segment, side)
    const distance = dist(segPoint(segment, fraction), side)
    if (distance >= least) return
    nearest = i
    f = fraction
    least = distance
  })
  const leftOf = (segment: PolylineSegment, at: number): boolean => {
    const t = tangent(segment, at)
    const p = segPoint(segment, at)
    return t.x * (side.y - p.y) - t.y * (side.x - p.x) >= 0
  }
  // Nearest to a corner, the point may lie beyond the end of either segment.
  const around = (i: number) => segments[closed ? (i + segments.length) % segments.length : i]
  const before = around(f <= 0 ? nearest - 1 : nearest)
  const after = around(f <= 0 ? nearest : nearest + 1)
  if ((f > 0 && f < 1) || !before || !after) return leftOf(segments[nearest], f)
  const [t0, t1] = [tangent(before, 1), tangent(after, 0)]
  const turnsLeft = t0.x * t1.y - t0.y * t1.x > 0
  return turnsLeft ? leftOf(before, 1) && leftOf(after, 0) : leftOf(before, 1) || leftOf(after, 0)
}

function tangent({ a, b, arc }: PolylineSegment, f: number): Point {
  if (!arc) return { x: b.x - a.x, y: b.y - a.y }
  const angle = arc.a0 + arc.sweep * f
  const turn = Math.sign(arc.sweep)
  return { x: -Math.sin(angle) * turn, y: Math.cos(angle) * turn }
}

function movedSegment({ a, b, arc, len }: PolylineSegment, shift: number): Element {
  const widths: Widths = a.sw === undefined || a.ew === undefined ? {} : { sw: a.sw, ew: a.ew }
  if (arc) {
    const { c, a0, sweep } = arc
    const r = sweep > 0 ? arc.r - shift : arc.r + shift
    return { a: polar(c, r, a0), b: polar(c, r, a0 + sweep), arc: { c, r, a0, sweep }, widths }
  }
  const [nx, ny] = [(-(b.y - a.y) / len) * shift, ((b.x - a.x) / len) * shift]
  return { a: { x: a.x + nx, y: a.y + ny }, b: { x: b.x + nx, y: b.y + ny }, arc: null, widths }
}

/** Joins neighbours and drops what runs backwards, until nothing does. */
function reconcile(moved: readonly Element[], closed: boolean, tolerance: number) {
  const fewest = closed ? 2 : 1
  let count = moved.length
  if (count < fewest) throw tooLarge()
  // Linked by their places: taking thousands out of a list would move its rest thousands of times.
  const next = moved.map((_element, i) => (i + 1 < count ? i + 1 : -1))
  const before = moved.map((_element, i) => i - 1)
  let first = 0
  let last = count - 1
  const joins: (Join | undefined)[] = []
  /** What needs no other look until a neighbour goes. */
  const isSound: boolean[] = []
  const follower = (i: number) => (i === last && closed ? first : next[i])
  const joinAfter = (i: number): void => {
    const to = follower(i)
    joins[i] = to < 0 ? undefined : join(moved[i], moved[to], tolerance)
  }
  for (let i = 0; i < count; i++) joinAfter(i)

  for (let i = first; i >= 0; ) {
    const leader = i === first && closed ? last : before[i]
    const start = joins[leader]?.start ?? moved[i].a
    const end = joins[i]?.end ?? moved[i].b
    isSound[i] ||= !runsBackwards(moved[i], start, end) || (!closed && count === 1)
    if (isSound[i]) {
      i = next[i]
      continue
    }
    if (--count < fewest) throw tooLarge()
    const isSeam = i === first || i === last
    const behind = follower(i)
    if (i === first) first = next[i]
    else next[before[i]] = next[i]
    if (i === last) last = before[i]
    else before[next[i]] = before[i]
    if (leader >= 0) {
      joinAfter(leader)
      isSound[leader] = false
    }
    if (behind >= 0) isSound[behind] = false
    // Only the neighbours have changed; around the seam of a closed polyline that includes the first.
    i = isSeam && (closed || leader < 0) ? first : leader
  }

  const kept: number[] = []
  for (let i = first; i >= 0; i = next[i]) kept.push(i)
  return {
    elements: kept.map((i) => moved[i]),
    joins: kept.flatMap((i) => joins[i] ?? []),
  }
}

/** The two ends of an element between its joins. */
function span(elements: readonly Element[], joins: readonly Join[], i: number) {
  const closed = joins.length === elements.length
  const before = i > 0 ? joins[i - 1] : closed ? joins[joins.length - 1] : null
  return { start: before?.start ?? elements[i].a, end: joins[i]?.end ?? elements[i].b }
}

function join(A: Element, B: Element, tolerance: number): Join {
  const middle = mid(A.b, B.a)
  let met: Point | null = null
  if (dist(A.b, B.a) <= tolerance) met = middle
  else {
    let least = Infinity
    for (const p of carrierCrossings(A, B)) {
      const distance = dist(p, middle)
      if (distance < least) [met, least] = [p, distance]
    }
  }
  return met ? { end: met, start: met } : { end: A.b, start: B.a }
}

/** Where the endless lines and whole circles of two elements cross. */
function carrierCrossings(A: Element, B: Element): readonly Point[] {
  const circle = ({ c, r }: CircularArc): CircularArc => ({ c, r, a0: 0, sweep: TAU })
  if (A.arc && B.arc) return arcArcIntersect(circle(A.arc), circle(B.arc))
  if (A.arc) return segArcIntersect(B.a, B.b, A.arc, true, true)
  if (B.arc) return segArcIntersect(A.a, A.b, B.arc, true, true)
  const hit = segSegIntersect(A.a, A.b, B.a, B.b, true, true)
  return hit ? [hit] : []
}

function runsBackwards({ a, b, arc }: Element, start: Point, end: Point): boolean {
  if (!arc) return (end.x - start.x) * (b.x - a.x) + (end.y - start.y) * (b.y - a.y) <= 0
  const sweep = sweepBetween(arc, start, end)
  return sweep * Math.sign(arc.sweep) <= 1e-12 || Math.abs(sweep) >= TAU
}

/** The arc's sweep after each of its ends moved along the circle, by up to half a turn. */
function sweepBetween({ c, a0, sweep }: CircularArc, start: Point, end: Point): number {
  const movedBy = (p: Point, from: number) => wrapPi(Math.atan2(p.y - c.y, p.x - c.x) - from)
  return sweep + movedBy(end, a0 + sweep) - movedBy(start, a0)
}

function emit(elements: readonly Element[], joins: readonly Join[], closed: boolean): Vertex[] {
  const vertices: Vertex[] = []
  elements.forEach((element, i) => {
    const { start, end } = span(elements, joins, i)
    const bulge = element.arc ? arcToBulge(sweepBetween(element.arc, start, end)) : 0
    vertices.push({ x: start.x, y: start.y, bulge, ...element.widths })
    const isBridged = joins[i] !== undefined && joins[i].start !== joins[i].end
    if (isBridged) {
      const { ew } = element.widths
      vertices.push({ x: end.x, y: end.y, bulge: 0, ...(ew !== undefined && { sw: ew, ew }) })
    } else if (!closed && i === elements.length - 1) {
      vertices.push({ x: end.x, y: end.y, bulge: 0 })
    }
  })
  return vertices
}
