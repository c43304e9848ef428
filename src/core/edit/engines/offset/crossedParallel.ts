/**
 * The parallel of a polyline that crosses itself, runs back on itself or has very many vertices. Every segment is
 * moved on its own, then neighbours are extended or cut to where they meet; what would run backwards after that
 * has vanished between its neighbours and goes.
 */
import { arcToBulge, type CircularArc, dist, mid, TAU } from '../../../geometry/matrix.ts'
import { type PolylineSegment, wrapPi } from '../../../geometry/polylineParams.ts'
import type { Point, Vertex } from '../../../model/types.ts'
import { tooLarge } from '../unsupported.ts'
import { carrierCrossings, movedAside, widthsOf } from './movedSegments.ts'

/** Where one element ends and the next starts: the same point, or the two ends of a straight bridge. */
interface Join {
  end: Point
  start: Point
}

/** `shift` is the distance, positive to the left of the polyline. */
export function crossedParallel(
  segments: readonly PolylineSegment[],
  closed: boolean,
  shift: number,
  tolerance: number,
): Vertex[] {
  const moved = segments.flatMap((segment) => movedAside(segment, shift, tolerance) ?? [])
  const { elements, joins } = reconcile(moved, closed, tolerance)
  return emit(elements, joins, closed)
}

/** Joins neighbours and drops what runs backwards, until nothing does. */
function reconcile(moved: readonly PolylineSegment[], closed: boolean, tolerance: number) {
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
function span(elements: readonly PolylineSegment[], joins: readonly Join[], i: number) {
  const closed = joins.length === elements.length
  const before = i > 0 ? joins[i - 1] : closed ? joins[joins.length - 1] : null
  return { start: before?.start ?? elements[i].a, end: joins[i]?.end ?? elements[i].b }
}

function join(A: PolylineSegment, B: PolylineSegment, tolerance: number): Join {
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

function runsBackwards({ a, b, arc }: PolylineSegment, start: Point, end: Point): boolean {
  if (!arc) return (end.x - start.x) * (b.x - a.x) + (end.y - start.y) * (b.y - a.y) <= 0
  const sweep = sweepBetween(arc, start, end)
  return sweep * Math.sign(arc.sweep) <= 1e-12 || Math.abs(sweep) >= TAU
}

/** The arc's sweep after each of its ends moved along the circle, by up to half a turn. */
function sweepBetween({ c, a0, sweep }: CircularArc, start: Point, end: Point): number {
  const movedBy = (p: Point, from: number) => wrapPi(Math.atan2(p.y - c.y, p.x - c.x) - from)
  return sweep + movedBy(end, a0 + sweep) - movedBy(start, a0)
}

function emit(
  elements: readonly PolylineSegment[],
  joins: readonly Join[],
  closed: boolean,
): Vertex[] {
  const vertices: Vertex[] = []
  elements.forEach((element, i) => {
    const { start, end } = span(elements, joins, i)
    const widths = widthsOf(element.a)
    const bulge = element.arc ? arcToBulge(sweepBetween(element.arc, start, end)) : 0
    vertices.push({ x: start.x, y: start.y, bulge, ...widths })
    const isBridged = joins[i] !== undefined && joins[i].start !== joins[i].end
    if (isBridged) {
      const { ew } = widths
      vertices.push({ x: end.x, y: end.y, bulge: 0, ...(ew !== undefined && { sw: ew, ew }) })
    } else if (!closed && i === elements.length - 1) {
      vertices.push({ x: end.x, y: end.y, bulge: 0 })
    }
  })
  return vertices
}
