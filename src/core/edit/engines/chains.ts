/**
 * Pieces of polylines looking for each other's ends. A chain takes up the pieces that touch one of its
 * ends in the order they were given, again and again, until none does.
 */
import { dist, roundOff } from '../../geometry/matrix.ts'
import type { Point, Vertex } from '../../model/types.ts'
import { reverseVertices } from './reversing.ts'

interface End {
  /** How far the end lies along `AXIS`. */
  place: number
  p: Point
  piece: number
}

/** Leans against both axes: in a drawing many ends share an x or a y, but few lie on one slanted line. */
const AXIS = { x: Math.cos(0.7), y: Math.sin(0.7) }
const placeOf = (p: Point): number => p.x * AXIS.x + p.y * AXIS.y

export class LoosePieces {
  private readonly ends: End[]
  private readonly taken = new Set<number>()

  private readonly pieces: readonly (readonly Vertex[])[]
  private readonly tolerance: number

  constructor(pieces: readonly (readonly Vertex[])[], tolerance: number) {
    this.pieces = pieces
    this.tolerance = tolerance
    this.ends = pieces.flatMap((vertices, piece) =>
      vertices.length
        ? [vertices[0], vertices[vertices.length - 1]].map((p) => ({ place: placeOf(p), p, piece }))
        : [],
    )
    this.ends.sort((a, b) => a.place - b.place)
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
      const reach = this.reach(p)
      const place = placeOf(p)
      for (let i = this.firstFrom(place - reach); i < this.ends.length; i++) {
        const end = this.ends[i]
        if (end.place > place + reach) break
        if (end.piece < from || (next >= 0 && end.piece >= next) || this.taken.has(end.piece))
          continue
        if (this.meets(p, end.p)) next = end.piece
      }
    }
    return next
  }

  /** Ends worked out from a circle, say, only meet as exactly as their coordinates are. */
  private reach(p: Point): number {
    return this.tolerance + roundOff(p)
  }

  private meets(p: Point, end: Point): boolean {
    return dist(p, end) <= this.reach(p)
  }

  private firstFrom(place: number): number {
    let low = 0
    let high = this.ends.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.ends[middle].place < place) low = middle + 1
      else high = middle
    }
    return low
  }
}
