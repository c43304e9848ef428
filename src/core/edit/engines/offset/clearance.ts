/** What lies near a polyline, and so what of its parallel comes too near to it. */
import { boxBetween, boxDist, boxesTouch, widened } from '../../../geometry/boxes.ts'
import { BoxRuns } from '../../../geometry/boxRuns.ts'
import { dist, growBox } from '../../../geometry/matrix.ts'
import { type PolylineSegment, segParam, segPoint } from '../../../geometry/polylineParams.ts'
import { type Primitive, primIntersections } from '../../../geometry/primitives.ts'
import { along, cross, dot, leftOf, minus, polar } from '../../../geometry/vectors.ts'
import type { Point } from '../../../model/types.ts'
import type { Piece } from './joinedPieces.ts'
import { primOf, runsOf } from './movedSegments.ts'
import type { Mitre, Strand } from './outerCorners.ts'

export const distanceTo = (segment: PolylineSegment, p: Point): number =>
  dist(segPoint(segment, segParam(segment, p)), p)

/** The polyline itself, asked what of it lies near a point. */
export class Nearby {
  readonly segments: readonly PolylineSegment[]
  readonly runs: BoxRuns

  constructor(segments: readonly PolylineSegment[]) {
    this.segments = segments
    this.runs = runsOf(segments)
  }

  nearOne(p: Point): PolylineSegment {
    return this.segments[this.runs.near(p)]
  }

  isWithin(p: Point, reach: number): boolean {
    if (distanceTo(this.nearOne(p), p) < reach) return true
    return this.runs
      .where((box) => boxDist(box, p) < reach)
      .some((i) => distanceTo(this.segments[i], p) < reach)
  }

  /** Whether anything lies across the way between two points, apart from where it starts. */
  isBetween(from: Point, to: Point, tolerance: number): boolean {
    const way: Primitive = { k: 'seg', a: from, b: to }
    const box = boxBetween(from, to)
    return this.runs
      .where((other) => boxesTouch(other, box))
      .some((i) =>
        primIntersections(way, primOf(this.segments[i])).some((p) => dist(p, from) > tolerance),
      )
  }
}

/** How often a strand is halved to find what of it lies near the polyline. */
const HALVINGS = 4

/**
 * What is left of a strand without parts that lie too near to one segment all along. Where a long contour is moved
 * far, that is little, and only this has to be crossed with all else.
 */
export function openParts(s: Strand, source: Nearby, reach: number): Strand[] {
  const ranges: [number, number][] = []
  const look = (from: number, to: number, halvings: number): void => {
    if (isBuried(s, from, to, source, reach)) return
    if (halvings) {
      const middle = (from + to) / 2
      look(from, middle, halvings - 1)
      look(middle, to, halvings - 1)
      return
    }
    const last = ranges.at(-1)
    if (last?.[1] === from) last[1] = to
    else ranges.push([from, to])
  }
  // Mostly it is what the corners added that lies too near.
  look(0, 1, s.to - s.from < 0.9 ? HALVINGS : 0)
  return ranges.map(([from, to]) => (from === 0 && to === 1 ? s : partOf(s, from, to)))
}

function partOf(s: Strand, from: number, to: number): Strand {
  const share = to - from
  const { arc } = s
  return {
    ...s,
    a: { ...s.a, ...segPoint(s, from) },
    b: { ...s.b, ...segPoint(s, to) },
    arc: arc && { ...arc, a0: arc.a0 + arc.sweep * from, sweep: arc.sweep * share },
    len: s.len * share,
    from: (s.from - from) / share,
    to: (s.to - from) / share,
  }
}

function isBuried(s: Strand, from: number, to: number, source: Nearby, reach: number): boolean {
  const segment = source.nearOne(segPoint(s, (from + to) / 2))
  if (segment.arc) return false
  const isNear = (p: Point) => distanceTo(segment, p) < reach
  if (!isNear(segPoint(s, from)) || !isNear(segPoint(s, to))) return false
  if (!s.arc) return true
  // What lies near a straight segment has no dents: the corner around the arc suffices.
  const half = (s.arc.sweep * (to - from)) / 2
  if (Math.abs(half) > 1) return false
  return isNear(polar(s.arc.c, s.arc.r / Math.cos(half), s.arc.a0 + s.arc.sweep * from + half))
}

/** Whether a piece of the parallel keeps the distance from the polyline and its outer corners. */
export class ClearanceTest {
  private readonly source: Nearby
  private readonly mitres: readonly Mitre[]
  private readonly runs: BoxRuns
  private readonly shift: number
  private readonly tolerance: number

  private readonly isOnSide: (p: Point) => boolean

  constructor(
    source: Nearby,
    mitres: readonly Mitre[],
    shift: number,
    tolerance: number,
    isOnSide: (p: Point) => boolean,
  ) {
    this.isOnSide = isOnSide
    this.source = source
    this.shift = shift
    this.tolerance = tolerance
    const distance = Math.abs(shift)
    this.mitres = mitres.filter(({ vertex, tip }) => dist(vertex, tip) > distance + 100 * tolerance)
    const row = new Float64Array(4 * this.mitres.length)
    this.mitres.forEach(({ vertex, before, after, strands, tip }, i) => {
      const ends = [before, after].map((way) => along(vertex, leftOf(way), shift))
      // Beyond the lines between these three reach arcs only.
      const isBent = strands.some(({ arc }) => arc)
      const added = isBent ? Math.max(...ends.map((p) => dist(p, tip))) : tolerance
      const { minx, miny, maxx, maxy } = widened(growBox(boxBetween(ends[0], ends[1]), tip), added)
      row.set([minx, miny, maxx, maxy], 4 * i)
    })
    this.runs = new BoxRuns(row)
  }

  isKept({ strand, from, to }: Piece): boolean {
    const { source, shift, tolerance } = this
    const f = (from + to) / 2
    const p = segPoint(strand, f)
    if (source.isWithin(p, Math.abs(shift) - tolerance) || this.isInMitre(p)) return false
    if (f >= strand.from && f <= strand.to) return true
    // A long tip may reach through the polyline to its other side.
    const { a, b } = source.segments[strand.place]
    const vertex = f > strand.to ? b : a
    if (dist(vertex, p) <= Math.abs(shift) * (1 + 1e-6)) return true
    return !source.isBetween(vertex, p, tolerance) || this.isOnSide(p)
  }

  private isInMitre(p: Point): boolean {
    return this.runs
      .where((box) => boxDist(box, p) === 0)
      .some((i) => {
        const { vertex, before, after, strands, tip } = this.mitres[i]
        const way = minus(p, vertex)
        return (
          dot(way, before) > 0 &&
          dot(way, after) < 0 &&
          dist(p, vertex) < dist(tip, vertex) &&
          strands.every((s) => this.beyond(s, p) < -this.tolerance)
        )
      })
  }

  /** How far a point lies outside of the endless line or whole circle of a strand. */
  private beyond({ a, b, arc, len }: Strand, p: Point): number {
    const { shift } = this
    if (!arc) return (cross(minus(b, a), minus(p, a)) / len) * Math.sign(shift)
    return (arc.r - dist(p, arc.c)) * Math.sign(arc.sweep) * Math.sign(shift)
  }
}
