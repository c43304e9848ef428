/**
 * The segments of a polyline moved to one side and led around its outer corners: to the tip where two of them
 * meet, or in an arc. An open polyline has another side and two ends besides.
 */
import { type CircularArc, dist, normAngle, TAU } from '../../../geometry/matrix.ts'
import type { PolylineSegment } from '../../../geometry/polylineParams.ts'
import { segSegIntersect } from '../../../geometry/primitives.ts'
import {
  along,
  angleOf,
  cross,
  dot,
  leftOf,
  minus,
  plus,
  polar,
} from '../../../geometry/vectors.ts'
import type { Point, Vertex } from '../../../model/types.ts'
import { carrierCrossings, heading, movedAside, segmentBetween } from './movedSegments.ts'

/** The cosine of the sharpest corner that gets a tip from tangents: it may reach 2.6 times the distance. */
const SHARPEST = -0.7

/** How far from a corner it is seen where the polyline returns, as a share of its shorter segment. */
const NEAR_CORNER = 0.01

/** A part of the parallel before it is cut: a moved segment, or what links two of them around a corner. */
export interface Strand extends PolylineSegment {
  /** The place of its segment in the polyline. */
  place: number
  /** How much of it, as fractions, lies beside its segment; the rest was added for the corners. */
  from: number
  to: number
}

/** An outer corner: up to its tip, all before the two strands belongs to the polyline. */
export interface Mitre {
  vertex: Point
  /** The directions in which the polyline comes and goes. */
  before: Point
  after: Point
  strands: readonly [Strand, Strand]
  tip: Point
}

const asStrand = (segment: PolylineSegment, place: number): Strand => ({
  ...segment,
  place,
  from: 0,
  to: 1,
})

export function strandsOf(
  segments: readonly PolylineSegment[],
  closed: boolean,
  shift: number,
  tolerance: number,
) {
  const count = segments.length
  const sides = segments.map((segment, i) => {
    const side = movedAside(segment, shift, tolerance)
    return side && asStrand(side, i)
  })
  const strands: Strand[] = []
  const mitres: Mitre[] = []
  const links: Strand[][] = []
  for (let i = 0; i < (closed ? count : count - 1); i++) {
    const next = (i + 1) % count
    const vertex = segments[i].b
    const before = heading(segments[i], 1)
    const after = heading(segments[next], 0)
    const [p, q] = [before, after].map((way) => along(vertex, leftOf(way), shift))
    links[i] = []
    if (!isOuter(segments[i], segments[next], shift) || dist(p, q) <= tolerance) continue
    const [A, B] = [sides[i], sides[next]]
    const isAhead = (tip: Point) =>
      dot(minus(tip, vertex), before) >= 0 && dot(minus(tip, vertex), after) <= 0
    const meeting = A && B ? extended(A, B, isAhead) : null
    if (meeting) {
      sides[i] = meeting.A
      sides[next] = meeting.B
      mitres.push({ vertex, before, after, strands: [meeting.A, meeting.B], tip: meeting.tip })
      continue
    }
    // An arc that has vanished leaves the corner to its tangent. Two that pass each other have no tip: a straight
    // link would come too near, and their tangents may meet anywhere.
    const corner =
      (A && B) || dot(before, after) < SHARPEST
        ? null
        : segSegIntersect(p, plus(p, before), q, plus(q, after), true, true)
    const widths = widthAtEnd(segments[i].a)
    if (corner) {
      const tip = { x: corner.x, y: corner.y }
      const leg = (a: Point, b: Point): Strand => ({
        ...asStrand(segmentBetween(a, b, null, widths), i),
        to: 0,
      })
      const legs = [leg(p, tip), leg(tip, q)] as const
      links[i] = [...legs]
      mitres.push({ vertex, before, after, strands: legs, tip })
    } else links[i] = [asStrand(roundCorner(vertex, p, shift, Math.PI, widths), i)]
  }
  for (let i = 0; i < count; i++) {
    const side = sides[i]
    if (side) strands.push(side)
    strands.push(...(links[i] ?? []))
  }
  return { strands, mitres }
}

const widthAtEnd = ({ ew }: Vertex) => (ew === undefined ? {} : { sw: ew, ew })

/** Around a vertex at the distance, from a point beside it. */
function roundCorner(
  vertex: Point,
  from: Point,
  shift: number,
  sweep = Math.PI,
  widths: Pick<Vertex, 'sw' | 'ew'> = {},
): PolylineSegment {
  const a0 = angleOf(vertex, from)
  const arc = { c: vertex, r: Math.abs(shift), a0, sweep: -Math.sign(shift) * sweep }
  return segmentBetween(from, polar(vertex, arc.r, a0 + arc.sweep), arc, widths)
}

/** Whether the polyline turns away, from one segment to the next, from the side that it is moved to. */
function isOuter(segment: PolylineSegment, next: PolylineSegment, shift: number): boolean {
  const before = heading(segment, 1)
  const after = heading(next, 0)
  let turn = cross(before, after)
  const isStraight = Math.abs(turn) < 1e-9
  if (dot(before, after) > 0) return !isStraight && turn * shift < 0
  // Straight back, or nearly: the curves tell on which side of the way there it returns.
  turn -=
    ((curvature(segment) + curvature(next)) * NEAR_CORNER * Math.min(segment.len, next.len)) / 2
  if (isStraight && Math.abs(turn * shift) < 1e-9) return true
  return turn * shift < 0
}

/** Positive to the left. */
const curvature = ({ arc }: PolylineSegment): number => (arc ? Math.sign(arc.sweep) / arc.r : 0)

const turnBetween = (A: Strand, B: Strand) => cross(heading(A, 1), heading(B, 0))

/** The two strands up to where they meet ahead of the first and behind the second. */
function extended(
  A: Strand,
  B: Strand,
  isAhead: (tip: Point) => boolean,
): { A: Strand; B: Strand; tip: Point } | null {
  let best: { A: Strand; B: Strand; tip: Point } | null = null
  let least = Infinity
  for (const { x, y } of carrierCrossings(A, B)) {
    const tip = { x, y }
    if (!isAhead(tip)) continue
    const ahead = longer(A, tip, true)
    const behind = longer(B, tip, false)
    if (!ahead || !behind) continue
    // Two that only touch go on side by side: no corner.
    if (Math.abs(turnBetween(ahead, behind)) < 1e-3 * Math.abs(turnBetween(A, B))) continue
    const added = ahead.len - A.len + behind.len - B.len
    if (added < least) [best, least] = [{ A: ahead, B: behind, tip }, added]
  }
  return best
}

/** Null when the point lies the other way, or farther than half around. */
function longer(s: Strand, tip: Point, atEnd: boolean): Strand | null {
  const { a, b, arc, len } = s
  let added: number
  let longerArc: CircularArc | null = null
  if (arc) {
    const end = atEnd ? arc.a0 + arc.sweep : arc.a0
    const turn = Math.sign(arc.sweep) * (atEnd ? 1 : -1)
    const more = normAngle(turn * (Math.atan2(tip.y - arc.c.y, tip.x - arc.c.x) - end))
    if (more >= Math.PI || more + Math.abs(arc.sweep) >= TAU - 1e-9) return null
    const sweep = arc.sweep + Math.sign(arc.sweep) * more
    longerArc = { ...arc, sweep, a0: atEnd ? arc.a0 : arc.a0 + turn * more }
    added = more * arc.r
  } else {
    added = dot(minus(tip, atEnd ? b : a), heading(s, 0)) * (atEnd ? 1 : -1)
    if (added < 0) return null
  }
  const whole = len + added
  const [from, to] = [s.from * len + (atEnd ? 0 : added), s.to * len + (atEnd ? 0 : added)]
  return {
    ...s,
    a: atEnd ? a : { ...a, ...tip },
    b: atEnd ? { ...b, ...tip } : b,
    arc: longerArc,
    len: whole,
    from: from / whole,
    to: to / whole,
  }
}

/** All else that lies at the distance from an open polyline: its other side and the circles around its ends. */
export function farSide(
  segments: readonly PolylineSegment[],
  shift: number,
  tolerance: number,
): PolylineSegment[] {
  const strands: PolylineSegment[] = []
  segments.forEach((segment, i) => {
    const side = movedAside(segment, -shift, tolerance)
    if (side) strands.push(side)
    const next = segments[i + 1]
    if (!next) return
    const [before, after] = [heading(segment, 1), heading(next, 0)]
    if (!isOuter(segment, next, -shift)) return
    const sweep = Math.abs(Math.atan2(cross(before, after), dot(before, after)))
    const from = along(segment.b, leftOf(before), -shift)
    if (sweep * Math.abs(shift) > tolerance) {
      strands.push(roundCorner(segment.b, from, -shift, sweep))
    }
  })
  const first = segments[0]
  const last = segments[segments.length - 1]
  strands.push(
    roundCorner(first.a, along(first.a, leftOf(heading(first, 0)), shift), -shift),
    roundCorner(last.b, along(last.b, leftOf(heading(last, 1)), shift), shift),
  )
  return strands
}
