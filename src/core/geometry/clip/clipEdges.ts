/**
 * The edges of a clip boundary, sorted into strips, so that what is cut is compared only with those near it.
 * Every comparison counts: a small file can ask for billions of them.
 */
import type { Box, Point } from '../../model/types.ts'
import type { BlockWalker } from '../blockWalker.ts'

/** Boundaries with fewer edges are looked through faster than sorted. */
const SORTED_FROM = 16
/** An edge lies in about so many strips, or fewer. */
const SHARES = 4
const NONE = new Int32Array(0)

export class ClipEdges {
  /** Strips stand side by side along x, or else along y. */
  readonly isAlongX: boolean
  /** Each holds the positions of its edges. An edge ends at the corner of its position. */
  private readonly strips: Int32Array[]
  private readonly start: number
  private readonly width: number
  private readonly walker: BlockWalker
  private readonly found: Int32Array
  /** The last search that met an edge. */
  private readonly metIn: Int32Array
  private searches = 0

  /** What lies nearer than `reach` to a strip belongs to it. */
  constructor(poly: readonly Point[], box: Box, reach: number, walker: BlockWalker) {
    const { length } = poly
    this.walker = walker
    const isSorted = length >= SORTED_FROM
    const w = box.maxx - box.minx
    const h = box.maxy - box.miny
    let [alongX, alongY] = [0, 0]
    for (let i = 0, j = length - 1; isSorted && i < length; j = i++) {
      alongX += Math.abs(poly[i].x - poly[j].x)
      alongY += Math.abs(poly[i].y - poly[j].y)
    }
    // Edges should lie in as few strips as can be.
    this.isAlongX = isSorted && alongX * h < alongY * w
    const size = this.isAlongX ? w : h
    const overlap = (this.isAlongX ? alongX : alongY) / size
    const wanted = Math.floor(Math.min(length, (SHARES * length) / overlap))
    const count = isSorted && wanted > 1 ? wanted : 1
    this.start = this.isAlongX ? box.minx : box.miny
    this.width = size / count
    this.found = count > 1 ? new Int32Array(length) : NONE
    this.metIn = count > 1 ? new Int32Array(length) : NONE
    if (count === 1) {
      this.strips = [Int32Array.from(poly, (_, i) => i)]
      return
    }
    const strips = Array.from({ length: count }, (): number[] => [])
    for (let i = 0, j = length - 1; i < length; j = i++) {
      const a = this.isAlongX ? poly[j].x : poly[j].y
      const b = this.isAlongX ? poly[i].x : poly[i].y
      const last = this.stripAt(Math.max(a, b) + reach, count)
      for (let k = this.stripAt(Math.min(a, b) - reach, count); k <= last; k++) strips[k].push(i)
    }
    this.strips = strips.map((strip) => Int32Array.from(strip))
  }

  private stripAt(place: number, count: number): number {
    return Math.max(0, Math.min(count - 1, Math.floor((place - this.start) / this.width)))
  }

  /** The edges that may touch a point; none once the walker's budget is spent. */
  at(x: number, y: number): Int32Array {
    const { strips } = this
    const strip = strips[strips.length > 1 ? this.stripAt(this.isAlongX ? x : y, strips.length) : 0]
    return this.walker.compare(strip.length) ? strip : NONE
  }

  /** The edges that may touch what lies in a box, until the next search. */
  within(minx: number, miny: number, maxx: number, maxy: number): Int32Array {
    const { strips, found, metIn, walker } = this
    if (walker.isClippingSpent) return NONE
    const first = strips.length > 1 ? this.stripAt(this.isAlongX ? minx : miny, strips.length) : 0
    const last = strips.length > 1 ? this.stripAt(this.isAlongX ? maxx : maxy, strips.length) : 0
    if (first === last) return walker.compare(strips[first].length) ? strips[first] : NONE
    this.searches++
    let count = 0
    let compared = 0
    for (let k = first; k <= last; k++) {
      const strip = strips[k]
      compared += strip.length + 1
      for (const edge of strip) {
        if (metIn[edge] === this.searches) continue
        metIn[edge] = this.searches
        found[count++] = edge
      }
    }
    return walker.compare(compared) ? found.subarray(0, count) : NONE
  }
}
