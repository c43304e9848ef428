/** The cells of a spatial index: which entries lie where, as chains in typed arrays. */
import type { Box } from '../model/types.ts'

export const MAX_CELLS_AXIS = 1024

/** So many entries tell where most of them lie. */
const SAMPLED = 256
/** What most entries take up counts where all of them take up more than so many times that. */
const STRAY = 8

/** What entries take up together; endless ones only count. */
export class Extent {
  count = 0
  readonly box: Box = { minx: Infinity, miny: Infinity, maxx: -Infinity, maxy: -Infinity }
  private sizes = 0
  private sample: Box[] = []
  private sampledEach = 1

  include(reaches: Float64Array, entry: number): void {
    const at = 4 * entry
    const { box } = this
    this.count++
    if (reaches[at] === -Infinity) return
    if (reaches[at] < box.minx) box.minx = reaches[at]
    if (reaches[at + 1] < box.miny) box.miny = reaches[at + 1]
    if (reaches[at + 2] > box.maxx) box.maxx = reaches[at + 2]
    if (reaches[at + 3] > box.maxy) box.maxy = reaches[at + 3]
    this.sizes += Math.max(reaches[at + 2] - reaches[at], reaches[at + 3] - reaches[at + 1])
    if (this.count % this.sampledEach) return
    const [minx, miny, maxx, maxy] = reaches.subarray(at, at + 4)
    this.sample.push({ minx, miny, maxx, maxy })
    if (this.sample.length < 2 * SAMPLED) return
    this.sample = this.sample.filter((_box, i) => i % 2)
    this.sampledEach *= 2
  }

  /** Where most entries lie, when a few stray ones far away take up nearly all the room; else all of them. */
  get crowd(): Pick<Extent, 'box' | 'meanSize'> {
    const { box, sample, meanSize } = this
    if (sample.length < SAMPLED) return { box, meanSize }
    const [minx, maxx] = middle(sample.map((one) => (one.minx + one.maxx) / 2))
    const [miny, maxy] = middle(sample.map((one) => (one.miny + one.maxy) / 2))
    const size = Math.max(maxx - minx, maxy - miny)
    if (STRAY * size >= Math.max(box.maxx - box.minx, box.maxy - box.miny)) return { box, meanSize }
    const sizes = sample.map((one) => Math.max(one.maxx - one.minx, one.maxy - one.miny))
    return {
      box: {
        minx: Math.max(box.minx, minx - size),
        miny: Math.max(box.miny, miny - size),
        maxx: Math.min(box.maxx, maxx + size),
        maxy: Math.min(box.maxy, maxy + size),
      },
      meanSize: sizes.sort((a, b) => a - b)[sizes.length >> 1],
    }
  }

  get meanSize(): number {
    return this.sizes / Math.max(1, this.count)
  }
}

/** Where all but a few of the values begin and end. */
function middle(values: number[]): [from: number, to: number] {
  values.sort((a, b) => a - b)
  const few = values.length >> 5
  return [values[few], values[values.length - 1 - few]]
}

/** Cells over an extent; each is a chain of entries in the order in which they came. */
export class Grid {
  readonly cell: number
  readonly columns: number
  readonly rows: number
  readonly heads: Int32Array<ArrayBuffer>
  /** Pairs: an entry, and the next link of its chain or -1. */
  links: Int32Array<ArrayBuffer>
  /** How many entries it was made for. */
  readonly laidFor: number
  private readonly tails: Int32Array<ArrayBuffer>
  private readonly x: number
  private readonly y: number
  private used = 0
  private spare = -1

  constructor({ crowd: { box, meanSize }, count: n }: Extent) {
    const isEmpty = box.minx > box.maxx
    const { minx, miny, maxx, maxy } = isEmpty ? { minx: 0, miny: 0, maxx: 1, maxy: 1 } : box
    const w = maxx - minx
    const h = maxy - miny
    const longest = Math.max(w, h, 1e-9)
    // Two roots, since the product of two finite lengths may not be finite.
    const share = (Math.sqrt(w) * Math.sqrt(h)) / Math.sqrt(Math.max(n, 1))
    // Cells much smaller than the entries would only list each of them many times.
    this.cell = Math.max(share, meanSize / 2, longest / MAX_CELLS_AXIS)
    this.x = minx
    this.y = miny
    this.columns = Math.min(MAX_CELLS_AXIS, Math.floor(w / this.cell) + 1)
    this.rows = Math.min(MAX_CELLS_AXIS, Math.floor(h / this.cell) + 1)
    this.laidFor = n
    this.heads = new Int32Array(this.columns * this.rows).fill(-1)
    this.tails = new Int32Array(this.columns * this.rows).fill(-1)
    this.links = new Int32Array(4 * Math.max(n, 16))
  }

  /** First column, first row, last column, last row. What lies outside counts to the cells at the edge. */
  rangeOf(
    minx: number,
    miny: number,
    maxx: number,
    maxy: number,
  ): [number, number, number, number] {
    const { x, y, cell, columns, rows } = this
    return [
      within(Math.floor((minx - x) / cell), columns),
      within(Math.floor((miny - y) / cell), rows),
      within(Math.floor((maxx - x) / cell), columns),
      within(Math.floor((maxy - y) / cell), rows),
    ]
  }

  get arrays(): Int32Array<ArrayBuffer>[] {
    return [this.heads, this.tails, this.links]
  }

  append(cell: number, entry: number): void {
    let link = this.spare
    if (link >= 0) this.spare = this.links[2 * link + 1]
    else {
      link = this.used++
      if (2 * link >= this.links.length) {
        this.links = grown(this.links, new Int32Array(2 * this.links.length))
      }
    }
    this.links[2 * link] = entry
    this.links[2 * link + 1] = -1
    const tail = this.tails[cell]
    if (tail < 0) this.heads[cell] = link
    else this.links[2 * tail + 1] = link
    this.tails[cell] = link
  }

  /** Takes out all entries of a cell that are gone. */
  clear(cell: number, isGone: (entry: number) => boolean): void {
    const { links, heads, tails } = this
    let before = -1
    let next: number
    for (let link = heads[cell]; link >= 0; link = next) {
      next = links[2 * link + 1]
      if (!isGone(links[2 * link])) {
        before = link
        continue
      }
      if (before < 0) heads[cell] = next
      else links[2 * before + 1] = next
      if (next < 0) tails[cell] = before
      links[2 * link + 1] = this.spare
      this.spare = link
    }
  }
}

function within(index: number, count: number): number {
  return index > 0 ? Math.min(index, count - 1) : 0
}

/** The longer array, with what the shorter one holds. */
export function grown<Numbers extends { set(from: Numbers): void }>(
  from: Numbers,
  to: Numbers,
): Numbers {
  to.set(from)
  return to
}
