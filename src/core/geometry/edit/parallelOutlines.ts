/**
 * The parallel of a polyline that doesn't cross itself. Its segments are moved to one side and mitred at outer
 * corners; all that is cut at every crossing, and what lies nowhere nearer to the polyline than the distance is
 * joined again. So a recess that is too narrow closes, and a shape may fall into several, or vanish.
 */
import type { Point, Vertex } from '../../model/types.ts'
import { boxBetween, boxDist, boxesTouch, widened } from '../boxes.ts'
import { BoxRuns } from '../boxRuns.ts'
import { arcToBulge, dist, growBox } from '../matrix.ts'
import { type PolylineSegment, segParam, segPoint } from '../polylineParams.ts'
import { type Primitive, primIntersections } from '../primitives.ts'
import { along, cross, dot, leftOf, minus, polar } from '../vectors.ts'
import { boxOf, heading, primOf, runsOf, widthsOf } from './movedSegments.ts'
import { farSide, type Mitre, type Strand, strandsOf } from './outerCorners.ts'

export interface Outline {
  vertices: Vertex[]
  closed: boolean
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
