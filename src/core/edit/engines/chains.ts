/**
 * Pieces of polylines looking for each other's ends. A chain takes up the pieces that touch one of its
 * ends in the order they were given, again and again, until none does.
 */
import { around, boxesTouch } from '../../geometry/boxes.ts'
import { cornersOf, dist, growBox, roundOff } from '../../geometry/matrix.ts'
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
      vertices.length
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

  /** The chain with all that joins it, and the pieces taken for that in their order. */
  joinTo(start: readonly Vertex[]): { vertices: Vertex[]; joined: number[] } {
    const vertices = [...start]
    const joined: number[] = []
    if (!vertices.length) return { vertices, joined }
    /** What was put before the start, the nearest first. */
    const before: (readonly Vertex[])[] = []
    let from = 0
    for (;;) {
      const head = before.at(-1)?.[0] ?? vertices[0]
      const tail = vertices[vertices.length - 1]
      const next = this.nextTouching(head, tail, from)
      if (next < 0) {
        if (from === 0) break
        from = 0
        continue
      }
      this.take(next)
      joined.push(next)
      from = next + 1

      const piece = this.pieces[next]
      const first = piece[0]
      const last = piece[piece.length - 1]
      const atTail = this.meets(tail, first) || this.meets(tail, last)
      const isForward = atTail ? this.meets(tail, first) : this.meets(head, last)
      const run = isForward ? piece : reverseVertices(piece)
      if (atTail) {
        // A gap closes on the side of what is joined: the chain stays where it is.
        vertices[vertices.length - 1] = { ...run[0], x: tail.x, y: tail.y }
        for (let i = 1; i < run.length; i++) vertices.push(run[i])
      } else if (run.length > 1) before.push(run.slice(0, -1))
    }
    return { vertices: before.reverse().flat().concat(vertices), joined }
  }

  /** The first piece from `from` on that has an end at either point, or -1. */
  private nextTouching(head: Point, tail: Point, from: number): number {
    let next = -1
    for (const p of [head, tail]) {
      const window = this.reach(p) + 2 * this.side
      const place = placeOf(p)
      for (let i = firstFrom(this.meetings, place - window, (meeting) => meeting.place); ; i++) {
        const meeting = this.meetings[i]
        if (!meeting || meeting.place > place + window) break
        const piece = this.firstTouching(meeting, p, from)
        if (piece !== undefined && (next < 0 || piece < next)) next = piece
      }
    }
    return next
  }

  private firstTouching(meeting: Meeting, p: Point, from: number): number | undefined {
    const { box, ends } = meeting
    if (!boxesTouch(box, around(p, this.reach(p)))) return undefined
    let at = this.firstLeft(
      meeting,
      firstFrom(ends, from, (end) => end.piece),
    )
    if (cornersOf(box).every((corner) => this.meets(p, corner))) return ends[at]?.piece
    while (at < ends.length && !this.meets(p, ends[at].p)) at = this.firstLeft(meeting, at + 1)
    return ends[at]?.piece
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
