/**
 * Pieces of polylines looking for each other's ends. A chain takes up the pieces that touch one of its
 * ends in the order they were given, again and again, until none does or it is closed. It never runs back
 * over itself: where lines lie on each other, one of them is left.
 */
import { around, boxesTouch } from '../../geometry/boxes.ts'
import { bulgeToArc, dist, growBox, roundOff, STRAIGHT_BULGE } from '../../geometry/matrix.ts'
import { polar } from '../../geometry/vectors.ts'
import type { Box, Point, Vertex } from '../../model/types.ts'
import { reverseVertices } from './reversing.ts'

/** The ends that share a small tile: thousands may lie in one, where spokes meet, say. */
interface Meeting {
  /** How far its first end lies along `AXIS`. */
  place: number
  /** Around all the ends. */
  box: Box
  /** In the order of their pieces. */
  ends: End[]
  /** For each of them where to look for the next one that isn't taken. */
  next: number[]
}

interface End {
  p: Point
  piece: number
}

export interface Chain {
  vertices: Vertex[]
  /** The pieces taken for it, in their order. */
  joined: number[]
  /** Whether its last vertex lies on its first. */
  isClosed: boolean
}

interface Joining {
  piece: number
  isForward: boolean
  isAtTail: boolean
}

/** Both ends of a chain, each as its outermost segment seen from there. */
type Ends = Record<'head' | 'tail', readonly Vertex[]>

/** Leans against both axes: in a drawing many ends share an x or a y, but few lie on one slanted line. */
const AXIS = { x: Math.cos(0.7), y: Math.sin(0.7) }
const placeOf = (p: Point): number => p.x * AXIS.x + p.y * AXIS.y

export class LoosePieces {
  private readonly meetings: Meeting[]
  /** Of the tiles: so small that all in one meet whatever meets its middle. */
  private readonly side: number
  private readonly taken = new Set<number>()

  private readonly pieces: readonly (readonly Vertex[])[]
  private readonly tolerance: number

  constructor(pieces: readonly (readonly Vertex[])[], tolerance: number) {
    this.pieces = pieces
    this.tolerance = tolerance
    const ends = pieces.flatMap((vertices, piece) =>
      vertices.length && !this.isRing(vertices)
        ? [vertices[0], vertices[vertices.length - 1]].map((p) => ({ p, piece }))
        : [],
    )
    this.side = ends.reduce((most, { p }) => Math.max(most, this.reach(p)), 0) / 4
    const tiles = new Map<string, Meeting>()
    for (const end of ends) {
      const { x, y } = end.p
      const tile = `${Math.floor(x / this.side)},${Math.floor(y / this.side)}`
      const known = tiles.get(tile)
      if (known) {
        known.box = growBox(known.box, end.p)
        known.next.push(known.ends.push(end))
      } else
        tiles.set(tile, {
          place: placeOf(end.p),
          box: growBox(null, end.p),
          ends: [end],
          next: [1],
        })
    }
    this.meetings = [...tiles.values()].sort((a, b) => a.place - b.place)
  }

  isTaken(piece: number): boolean {
    return this.taken.has(piece)
  }

  take(piece: number): void {
    this.taken.add(piece)
  }

  /** The chain with all that joins it. */
  joinTo(start: readonly Vertex[]): Chain {
    const vertices = [...start]
    const joined: number[] = []
    /** What was put before the start, the nearest first. */
    const before: (readonly Vertex[])[] = []
    let from = 0
    let isClosed = this.isRing(start)
    while (start.length && !isClosed) {
      const head = (before.at(-1) ?? vertices).slice(0, 2)
      const next = this.nextJoining({ head, tail: reverseVertices(vertices.slice(-2)) }, from)
      if (!next) {
        if (from === 0) break
        from = 0
        continue
      }
      const { piece, isForward, isAtTail } = next
      const run = isForward ? this.pieces[piece] : reverseVertices(this.pieces[piece])
      this.take(piece)
      joined.push(piece)
      from = piece + 1
      if (isAtTail) {
        // A gap closes on the side of what is joined: the chain stays where it is.
        const { x, y } = vertices[vertices.length - 1]
        vertices[vertices.length - 1] = { ...run[0], x, y }
        for (let i = 1; i < run.length; i++) vertices.push(run[i])
      } else if (run.length > 1) before.push(run)
      const { x, y } = before.at(-1)?.[0] ?? vertices[0]
      const last = vertices[vertices.length - 1]
      isClosed =
        this.meets({ x, y }, last) && this.isRing([{ x, y }, ...before.flat(), ...vertices])
      if (isClosed) vertices[vertices.length - 1] = { ...last, x, y }
    }
    const ahead = before.reverse().flatMap((run) => run.slice(0, -1))
    return { vertices: ahead.concat(vertices), joined, isClosed }
  }

  /** Whether the vertices come back to where they begin, so that nothing can be joined to them. */
  isRing(vertices: readonly Point[]): boolean {
    const [first] = vertices
    const comesBack = vertices.length > 2 && this.meets(first, vertices[vertices.length - 1])
    return comesBack && vertices.some((vertex) => !this.meets(first, vertex))
  }

  /** The first piece from `from` on that joins either end of a chain. */
  private nextJoining(chain: Ends, from: number): Joining | null {
    let next: Joining | null = null
    for (const [p] of [chain.head, chain.tail]) {
      const window = this.reach(p) + 2 * this.side
      const place = placeOf(p)
      for (let i = firstFrom(this.meetings, place - window, (meeting) => meeting.place); ; i++) {
        const meeting = this.meetings[i]
        if (!meeting || meeting.place > place + window) break
        if (!boxesTouch(meeting.box, around(p, this.reach(p)))) continue
        const { ends } = meeting
        let at = this.firstLeft(
          meeting,
          firstFrom(ends, from, (end) => end.piece),
        )
        while (at < ends.length && ends[at].piece < (next?.piece ?? Infinity)) {
          const joining = this.joining(chain, ends[at].piece)
          if (joining) next = joining
          at = this.firstLeft(meeting, at + 1)
        }
      }
    }
    return next
  }

  /** How a piece joins a chain; null when it doesn't. */
  private joining({ head, tail }: Ends, piece: number): Joining | null {
    const vertices = this.pieces[piece]
    const first = vertices[0]
    const last = vertices[vertices.length - 1]
    const goesOn = (end: readonly Vertex[], isForward: boolean): boolean =>
      this.meets(end[0], isForward ? first : last) &&
      !this.runsBack(end, isForward ? vertices : reverseVertices(vertices.slice(-2)))
    if (goesOn(tail, true)) return { piece, isForward: true, isAtTail: true }
    if (goesOn(tail, false)) return { piece, isForward: false, isAtTail: true }
    if (goesOn(head, false)) return { piece, isForward: true, isAtTail: false }
    if (goesOn(head, true)) return { piece, isForward: false, isAtTail: false }
    return null
  }

  /** Whether the first segments of two lines that begin at one point lie on each other. */
  private runsBack(a: readonly Vertex[], b: readonly Vertex[]): boolean {
    if (a.length < 2 || b.length < 2) return false
    const length = Math.min(lengthOf(a), lengthOf(b))
    // Short pieces may well lie within the tolerance and still go another way.
    const near = Math.min(this.reach(a[0]), length / 1000)
    return (
      length > 0 && dist(pointAlong(a, length), pointAlong(b, length)) <= near + dist(a[0], b[0])
    )
  }

  /** The place of the first end from `start` on whose piece isn't taken yet. */
  private firstLeft({ ends, next }: Meeting, start: number): number {
    let found = start
    while (found < ends.length && this.taken.has(ends[found].piece)) found = next[found]
    // Nobody has to come this way again.
    for (let at = start; at < found; ) {
      const after = next[at]
      next[at] = found
      at = after
    }
    return found
  }

  /** Ends worked out from a circle, say, only meet as exactly as their coordinates are. */
  private reach(p: Point): number {
    return this.tolerance + roundOff(p)
  }

  private meets(p: Point, end: Point): boolean {
    return dist(p, end) <= this.reach(p)
  }
}

/** Where in an ordered list the values from `least` on begin. */
function firstFrom<Item>(list: readonly Item[], least: number, measure: (item: Item) => number) {
  let low = 0
  let high = list.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (measure(list[middle]) < least) low = middle + 1
    else high = middle
  }
  return low
}

/** How long the first segment is. */
function lengthOf([from, to]: readonly Vertex[]): number {
  if (Math.abs(from.bulge) <= STRAIGHT_BULGE || !dist(from, to)) return dist(from, to)
  const { r, sweep } = bulgeToArc(from, to, from.bulge)
  return r * Math.abs(sweep)
}

/** The point of the first segment at this distance from its start. */
function pointAlong([from, to]: readonly Vertex[], length: number): Point {
  if (Math.abs(from.bulge) <= STRAIGHT_BULGE) {
    const share = length / dist(from, to)
    return { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share }
  }
  const { c, r, a0, sweep } = bulgeToArc(from, to, from.bulge)
  return polar(c, r, a0 + (Math.sign(sweep) * length) / r)
}
