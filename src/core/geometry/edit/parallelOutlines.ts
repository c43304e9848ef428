/**
 * The parallel of a polyline that doesn't cross itself. Its segments are moved to one side and mitred at outer
 * corners; all that is cut at every crossing, and what lies nowhere nearer to the polyline than the distance is
 * joined again. So a recess that is too narrow closes, and a shape may fall into several, or vanish.
 */
import type { Point, Vertex } from '../../model/types.ts'
import { boxBetween, boxDist, boxesTouch, widened } from '../boxes.ts'
import { BoxRuns } from '../boxRuns.ts'
import { arcToBulge, type CircularArc, dist, growBox, normAngle, TAU } from '../matrix.ts'
import { type PolylineSegment, segParam, segPoint } from '../polylineParams.ts'
import { type Primitive, primIntersections, segSegIntersect } from '../primitives.ts'
import { along, angleOf, cross, dot, leftOf, minus, plus, polar } from '../vectors.ts'
import {
  boxOf,
  carrierCrossings,
  heading,
  movedAside,
  primOf,
  runsOf,
  segmentBetween,
  widthsOf,
} from './movedSegments.ts'

/** The cosine of the sharpest corner that gets a tip from tangents: it may reach 2.6 times the distance. */
const SHARPEST = -0.7

export interface Outline {
  vertices: Vertex[]
  closed: boolean
}

/** A part of the parallel before it is cut: a moved segment, or what links two of them around a corner. */
interface Strand extends PolylineSegment {
  /** The place of its segment in the polyline. */
  place: number
  /** How much of it, as fractions, lies beside its segment; the rest was added for the corners. */
  from: number
  to: number
}

/** An outer corner: up to its tip, all before the two strands belongs to the polyline. */
interface Mitre {
  vertex: Point
  /** The directions in which the polyline comes and goes. */
  before: Point
  after: Point
  strands: readonly [Strand, Strand]
  tip: Point
}

interface Piece {
  strand: Strand
  from: number
  to: number
  start: Point
  end: Point
}

/**
 * `shift` is the distance, positive to the left of the polyline. Points closer than `tolerance` are the same one;
 * `isOnSide` tells whether a point lies on the wanted side of a closed polyline.
 */
export function parallelOutlines(
  segments: readonly PolylineSegment[],
  closed: boolean,
  shift: number,
  tolerance: number,
  isOnSide: (p: Point) => boolean,
): Outline[] {
  const source = new Nearby(segments)
  const { strands, mitres } = strandsOf(segments, closed, shift, tolerance)
  const own = strands.flatMap((strand) => openParts(strand, source, Math.abs(shift) - tolerance))
  const others = closed ? [] : farSide(segments, shift, tolerance)
  const test = new Test(source, mitres, shift, tolerance, isOnSide)
  const pieces = piecesOf(own, others, tolerance).filter((piece) => test.isKept(piece))
  const reach = 100 * tolerance
  const single = withoutTwins(pieces, reach)
  const outlines = joined(closed ? withoutDeadEnds(single, reach) : single, reach).filter(
    ({ vertices }) => vertices.some((p) => dist(p, vertices[0]) > reach),
  )
  // Around a closed polyline, only what encloses nothing is open, such as the middle of a slot.
  return closed ? outlines.filter((outline) => outline.closed) : outlines
}

const asStrand = (segment: PolylineSegment, place: number): Strand => ({
  ...segment,
  place,
  from: 0,
  to: 1,
})

function strandsOf(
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
  if (Math.abs(turn) < 1e-9) {
    if (dot(before, after) > 0) return false
    // Straight back: the curves tell on which side of the way there it returns.
    turn = -(curvature(segment) + curvature(next))
    if (Math.abs(turn * shift) < 1e-9) return true
  }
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
function farSide(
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

const distanceTo = (segment: PolylineSegment, p: Point): number =>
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
function openParts(s: Strand, source: Nearby, reach: number): Strand[] {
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

/** Every strand cut where it meets another. */
function piecesOf(
  own: readonly Strand[],
  others: readonly PolylineSegment[],
  tolerance: number,
): Piece[] {
  const strands = [...own, ...others]
  const runs = runsOf(strands)
  const met = own.map((): Point[] => [])
  const inLine = own.map((_strand, i) => [i])
  // Strands that come so near run into each other, and shorter pieces are none.
  const slack = 10 * tolerance
  own.forEach((strand, i) => {
    const box = widened(boxOf(strand), slack)
    for (const j of runs.where((other) => boxesTouch(other, box))) {
      if (j <= i) continue
      const ends = endsOnEachOther(strand, strands[j], slack)
      // Two in one line, or on one circle, may be said to cross anywhere along it.
      const isInLine = ends.length > 1 && runTogether(strand, strands[j], ends, slack)
      const points = isInLine
        ? ends
        : [...ends, ...primIntersections(primOf(strand), primOf(strands[j]))]
      met[i].push(...points)
      met[j]?.push(...points)
      if (!isInLine || !met[j]) continue
      inLine[i].push(j)
      inLine[j].push(i)
    }
  })
  return own.flatMap((strand, i) => {
    // What cuts one of two in line cuts both, so that their pieces match.
    const cuts = inLine[i].flatMap((j) => met[j].map((p) => segParam(strand, p)))
    const pieces: Piece[] = []
    let from = 0
    for (const to of [...cuts, 1].sort((f, g) => f - g)) {
      if ((to - from) * strand.len <= slack) continue
      pieces.push({ strand, from, to, start: segPoint(strand, from), end: segPoint(strand, to) })
      from = to
    }
    return pieces
  })
}

function endsOnEachOther(s: PolylineSegment, t: PolylineSegment, tolerance: number): Point[] {
  return [
    ...[t.a, t.b].filter((p) => distanceTo(s, p) <= tolerance),
    ...[s.a, s.b].filter((p) => distanceTo(t, p) <= tolerance),
  ]
}

/** Whether two segments are the same between the ends that lie on both. */
function runTogether(
  s: PolylineSegment,
  t: PolylineSegment,
  ends: readonly Point[],
  tolerance: number,
): boolean {
  const far = ends.find((p) => dist(p, ends[0]) > tolerance)
  if (!far) return false
  const middle = segPoint(s, (segParam(s, ends[0]) + segParam(s, far)) / 2)
  return distanceTo(t, middle) <= tolerance
}

class Test {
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

/** Where two strands barely touch, nobody can tell exactly where: such ends may lie so much farther apart. */
const FAR_APART = 1000

/** Things found by a point that lies within `reach`. */
class Places<Item> {
  /** By a mix of the column and row of a cell: others may share it. */
  private readonly cells = new Map<number, [Point, Item][]>()
  private readonly reach: number

  constructor(reach: number) {
    this.reach = reach
  }

  add(p: Point, item: Item): void {
    const key = this.keyOf(p.x, p.y)
    const cell = this.cells.get(key)
    if (cell) cell.push([p, item])
    else this.cells.set(key, [[p, item]])
  }

  at(p: Point): Item[] {
    const { reach } = this
    const keys = new Set<number>()
    // Cells are much wider than the reach: most points have no other one near.
    for (const x of [p.x - reach, p.x + reach]) {
      for (const y of [p.y - reach, p.y + reach]) keys.add(this.keyOf(x, y))
    }
    const found: Item[] = []
    for (const key of keys) {
      for (const [q, item] of this.cells.get(key) ?? []) if (dist(p, q) <= reach) found.push(item)
    }
    return found
  }

  private keyOf(x: number, y: number): number {
    const size = 16 * this.reach
    return Math.imul(Math.floor(x / size), 73856093) ^ Math.imul(Math.floor(y / size), 19349663)
  }
}

/**
 * Where the polyline runs twice along the same way, one piece is enough. Those that run against each other
 * enclose nothing, as in a recess exactly as wide as twice the distance: all go.
 */
function withoutTwins(pieces: readonly Piece[], tolerance: number): Piece[] {
  const middles = new Places<Piece>(tolerance)
  const dropped = new Set<Piece>()
  const isAt = (a: Point, b: Point) => dist(a, b) <= tolerance
  for (const piece of pieces) {
    const { strand, from, to, start, end } = piece
    const middle = segPoint(strand, (from + to) / 2)
    const others = middles.at(middle)
    const opposite = others.find((other) => isAt(other.start, end) && isAt(other.end, start))
    if (opposite) dropped.add(opposite).add(piece)
    else if (others.some((other) => isAt(other.start, start) && isAt(other.end, end))) {
      dropped.add(piece)
    } else middles.add(middle, piece)
  }
  return pieces.filter((piece) => !dropped.has(piece))
}

/**
 * Leaves out what nothing leads to or on from. Of two strands that barely part, a piece may be kept whose
 * counterpart isn't, and would lead the outline astray.
 */
function withoutDeadEnds(pieces: readonly Piece[], tolerance: number): Piece[] {
  const starts = new Places<Piece>(FAR_APART * tolerance)
  const ends = new Places<Piece>(FAR_APART * tolerance)
  for (const piece of pieces) {
    starts.add(piece.start, piece)
    ends.add(piece.end, piece)
  }
  const dropped = new Set<Piece>()
  const left = (near: readonly Piece[]) => near.filter((piece) => !dropped.has(piece))
  const doubtful = [...pieces]
  for (const piece of doubtful) {
    if (dropped.has(piece)) continue
    const [before, after] = [left(ends.at(piece.start)), left(starts.at(piece.end))]
    if (before.length && after.length) continue
    dropped.add(piece)
    doubtful.push(...before, ...after)
  }
  return left(pieces)
}

function joined(pieces: readonly Piece[], tolerance: number): Outline[] {
  const next = pieces.map(() => -1)
  const hasLeader = pieces.map(() => false)
  pieces.forEach(({ end }, i) => {
    const j = (i + 1) % pieces.length
    if (i === j || dist(end, pieces[j].start) > tolerance) return
    next[i] = j
    hasLeader[j] = true
  })
  for (const reach of [tolerance, FAR_APART * tolerance]) {
    const starts = new Places<number>(reach)
    pieces.forEach(({ start }, i) => {
      if (!hasLeader[i]) starts.add(start, i)
    })
    pieces.forEach((piece, i) => {
      if (next[i] >= 0) return
      const free = starts.at(piece.end).filter((j) => j !== i && !hasLeader[j])
      if (!free.length) return
      next[i] = free.find((j) => goesOn(piece, pieces[j])) ?? free[0]
      hasLeader[next[i]] = true
    })
  }
  const outlines: Outline[] = []
  const isDone = pieces.map(() => false)
  const follow = (first: number): void => {
    const chain: Piece[] = []
    let i = first
    for (; i >= 0 && !isDone[i]; i = next[i]) {
      isDone[i] = true
      chain.push(pieces[i])
    }
    outlines.push(outlineOf(chain, i === first))
  }
  for (const i of pieces.keys()) if (!hasLeader[i]) follow(i)
  for (const i of pieces.keys()) if (!isDone[i]) follow(i)
  return outlines
}

const goesOn = (piece: Piece, next: Piece): boolean =>
  piece.strand === next.strand && piece.to === next.from

function outlineOf(chain: Piece[], closed: boolean): Outline {
  const merged: Piece[] = []
  for (const piece of chain) {
    const last = merged.at(-1)
    if (last && isOneLine(last, piece)) merged[merged.length - 1] = together(last, piece)
    else merged.push(piece)
  }
  if (closed && merged.length > 2 && isOneLine(merged[merged.length - 1], merged[0])) {
    merged[0] = together(merged.pop()!, merged[0])
  }
  const vertices = merged.map(({ strand: { a, arc }, from, to, start }): Vertex => {
    return { ...start, bulge: arc ? arcToBulge(arc.sweep * (to - from)) : 0, ...widthsOf(a) }
  })
  if (!closed) vertices.push({ ...merged[merged.length - 1].end, bulge: 0 })
  return { vertices, closed }
}

/** Whether a piece goes on with the one before: it was only cut, or its strand lies on another. */
function isOneLine(piece: Piece, next: Piece): boolean {
  if (goesOn(piece, next)) return true
  const [s, t] = [piece.strand, next.strand]
  if (s.arc || t.arc) return false
  const isVertex = Math.abs(s.place - t.place) === 1 && s.to === 1 && t.from === 0
  return (
    !isVertex && dist(heading(s, 0), heading(t, 0)) < 1e-9 && s.a.sw === t.a.sw && s.a.ew === t.a.ew
  )
}

function together(piece: Piece, next: Piece): Piece {
  if (goesOn(piece, next)) return { ...piece, to: next.to, end: next.end }
  return { ...piece, strand: { ...piece.strand, b: next.strand.b }, end: next.end }
}
