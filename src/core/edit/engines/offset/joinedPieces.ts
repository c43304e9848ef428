/** Pieces of a parallel joined to outlines, end to start, without those that are there twice or lead nowhere. */
import { arcToBulge, dist } from '../../../geometry/matrix.ts'
import { segPoint } from '../../../geometry/polylineParams.ts'
import type { Point, Vertex } from '../../../model/types.ts'
import { heading, widthsOf } from './movedSegments.ts'
import type { Strand } from './outerCorners.ts'

export interface Outline {
  vertices: Vertex[]
  closed: boolean
}

export interface Piece {
  strand: Strand
  from: number
  to: number
  start: Point
  end: Point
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
export function withoutTwins(pieces: readonly Piece[], tolerance: number): Piece[] {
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
export function withoutDeadEnds(pieces: readonly Piece[], tolerance: number): Piece[] {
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

export function joined(pieces: readonly Piece[], tolerance: number): Outline[] {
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
