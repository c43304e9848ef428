/**
 * OFFSET of a polyline: which side of it is meant, and which of two ways leads there. The parallel of one that
 * doesn't cross itself can do without what comes too near; elsewhere it crosses itself as the polyline does.
 */
import { boxesTouch } from '../../../geometry/boxes.ts'
import { pointInLoop } from '../../../geometry/intersect.ts'
import { dist, EPS, roundOff } from '../../../geometry/matrix.ts'
import { signedLoopArea } from '../../../geometry/measure.ts'
import {
  type PolylineSegment,
  plSegs,
  segParam,
  segPoint,
} from '../../../geometry/polylineParams.ts'
import { primIntersections } from '../../../geometry/primitives.ts'
import { cross } from '../../../geometry/vectors.ts'
import type { Point, PolylineEntity } from '../../../model/types.ts'
import { tooLarge, tooManyVertices, unsupported } from '../unsupported.ts'
import { Nearby } from './clearance.ts'
import { crossedParallel } from './crossedParallel.ts'
import type { Outline } from './joinedPieces.ts'
import { boxOf, heading, movedAside, primOf, runsOf } from './movedSegments.ts'
import { parallelOutlines } from './parallelOutlines.ts'

/** With more segments, leaving out what comes too near would hold the window for many seconds. */
const MOST_SEGMENTS = 20_000

/** An arc of less bulge bows less than its points are off, worked out from a centre so far away. */
const FLATTEST = 1e-7

type Shape = Pick<PolylineEntity, 'vertices' | 'closed'>

/** One outline or, where a shape falls apart, several. */
export function offsetPolyline(e: Shape, distance: number, side: Point): Outline[] {
  // Worked out around the first vertex: crossings lose no digits far from the origin.
  const origin = e.vertices[0] ?? { x: 0, y: 0 }
  const near: Shape = {
    vertices: e.vertices.map((v) => ({
      ...v,
      x: v.x - origin.x,
      y: v.y - origin.y,
      bulge: Math.abs(v.bulge) < FLATTEST ? 0 : v.bulge,
    })),
    closed: e.closed,
  }
  const nearSide = { x: side.x - origin.x, y: side.y - origin.y }
  return offsetNear(near, distance, nearSide, roundOff(origin)).map(({ vertices, closed }) => ({
    vertices: vertices.map((v) => ({ ...v, x: v.x + origin.x, y: v.y + origin.y })),
    closed,
  }))
}

function offsetNear(e: Shape, distance: number, side: Point, rounding: number): Outline[] {
  const segments = plSegs(e).filter((segment) => segment.len > EPS)
  if (!segments.length || (e.closed && segments.length < 2)) throw unsupported('polyline too short')
  const largest = segments.reduce((most, { a }) => Math.max(most, Math.abs(a.x), Math.abs(a.y)), 0)
  const tolerance = 1e-9 * (1 + distance + largest) + rounding
  const sourceArea = e.closed ? signedLoopArea(e.vertices) : 0
  // A loop that runs back on itself, or crosses itself into equal halves, has no inside to go by.
  const hasInside = Math.abs(sourceArea) > tolerance * largest
  const isInside = hasInside && pointInLoop(side, e.vertices)
  const left = hasInside ? isInside === sourceArea > 0 : isLeftOf(segments, side, e.closed)
  const shift = left ? distance : -distance
  const isSimple = (hasInside || !e.closed) && !crossesItself(segments, tolerance)
  if (!isSimple || segments.length > MOST_SEGMENTS) {
    const vertices = crossedParallel(segments, e.closed, shift, tolerance)
    // Past the middle of a closed shape its sides change places.
    if (hasInside && signedLoopArea(vertices) * Math.sign(sourceArea) <= 0) throw tooLarge()
    const outline = { vertices, closed: e.closed }
    if (isSimple && !isParallel(outline, segments, shift, tolerance)) throw tooManyVertices()
    return [outline]
  }
  const isOnSide = (p: Point) => hasInside && pointInLoop(p, e.vertices) === isInside
  const outlines = parallelOutlines(segments, e.closed, shift, tolerance, isOnSide)
  if (!outlines.length) throw tooLarge()
  return outlines
}

/** Whether an outline crosses itself nowhere, comes nowhere too near to its source, and leaves nothing out. */
function isParallel(
  outline: Outline,
  segments: readonly PolylineSegment[],
  shift: number,
  tolerance: number,
): boolean {
  const parallel = plSegs(outline).filter(({ len }) => len > tolerance)
  const slack = 1e-3 * Math.abs(shift) + tolerance
  const source = new Nearby(segments)
  const result = new Nearby(parallel)
  const isTooNear = (p: Point) => source.isWithin(p, Math.abs(shift) - slack)
  return (
    !parallel.some((segment) => [0, 0.5].some((f) => isTooNear(segPoint(segment, f)))) &&
    segments.every((segment) => {
      const side = movedAside(segment, shift, tolerance)
      const p = side && segPoint(side, 0.5)
      return !p || result.isWithin(p, slack) || isTooNear(p)
    }) &&
    !crossesItself(parallel, tolerance)
  )
}

/** Whether two segments cross between their ends. */
function crossesItself(segments: readonly PolylineSegment[], tolerance: number): boolean {
  const runs = runsOf(segments)
  const isEnd = ({ a, b }: PolylineSegment, p: Point) =>
    dist(a, p) <= 100 * tolerance || dist(b, p) <= 100 * tolerance
  return segments.some((segment, i) => {
    const box = boxOf(segment)
    return runs
      .where((other) => boxesTouch(other, box))
      .some((j) => {
        const other = segments[j]
        if (j <= i) return false
        return primIntersections(primOf(segment), primOf(other)).some((p) => {
          if (isEnd(segment, p) || isEnd(other, p)) return false
          const ways = [segment, other].map((each) => heading(each, segParam(each, p)))
          return Math.abs(cross(ways[0], ways[1])) > 1e-6
        })
      })
  })
}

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
    const t = heading(segment, at)
    const p = segPoint(segment, at)
    return t.x * (side.y - p.y) - t.y * (side.x - p.x) >= 0
  }
  // Nearest to a corner, the point may lie beyond the end of either segment.
  const around = (i: number) => segments[closed ? (i + segments.length) % segments.length : i]
  const before = around(f <= 0 ? nearest - 1 : nearest)
  const after = around(f <= 0 ? nearest : nearest + 1)
  if ((f > 0 && f < 1) || !before || !after) return leftOf(segments[nearest], f)
  const [t0, t1] = [heading(before, 1), heading(after, 0)]
  const turnsLeft = t0.x * t1.y - t0.y * t1.x > 0
  return turnsLeft ? leftOf(before, 1) && leftOf(after, 0) : leftOf(before, 1) || leftOf(after, 0)
}
