/**
 * A uniform grid over a scene, so that a frame visits only what lies near it. Cells are chains in
 * typed arrays; items are known by their places in the scene's table, which holds their boxes.
 */
import { hasFiniteSize } from '../geometry/boxes.ts'
import type { Steps } from '../model/steps.ts'
import type { Box } from '../model/types.ts'
import { type ItemTable, PAGE_BITS, PAGE_MASK } from './itemTable.ts'

const MAX_CELLS_AXIS = 512
/** An item over more cells than this is looked at in every query instead. */
const OVERSIZE_CELLS = 1024

const NONE = -1
/** Items looked at between two pauses of a search. */
const QUERY_TICK = 1024

function grown(array: Int32Array, length: number): Int32Array {
  const longer = new Int32Array(length)
  longer.set(array)
  return longer
}

export class SceneGrid {
  readonly ox: number
  readonly oy: number
  readonly cell: number
  readonly cols: number
  readonly rows: number
  readonly oversize = new Set<number>()
  /** How many places there were when it was made. */
  readonly laidFor: number
  /** How many items all searches so far had to look at: tells long work when to stop. */
  looked = 0

  private readonly firstLink: Int32Array
  private linkPlace: Int32Array
  private nextLink: Int32Array
  private links = 0
  private freeLink = NONE

  private readonly table: ItemTable
  /** For each place the last query that found it. */
  private found: Int32Array
  private stamp = 0

  constructor(extents: Box | null, table: ItemTable) {
    this.table = table
    const expected = table.length
    this.laidFor = expected
    const { minx, miny, maxx, maxy } = hasFiniteSize(extents)
      ? extents
      : { minx: 0, miny: 0, maxx: 1, maxy: 1 }
    const w = maxx - minx
    const h = maxy - miny
    const big = Math.max(w, h, 1e-9)
    const side = 2 * Math.sqrt(Math.max(w * h, 0) / Math.max(expected, 1))
    // Cells much smaller than the items would only list each of them many times.
    const least = Math.max(big / MAX_CELLS_AXIS, table.meanSize() / 2)
    this.cell = Number.isFinite(side) ? Math.max(side, least) : least
    this.ox = minx
    this.oy = miny
    this.cols = Math.min(MAX_CELLS_AXIS, Math.floor(w / this.cell) + 1)
    this.rows = Math.min(MAX_CELLS_AXIS, Math.floor(h / this.cell) + 1)
    const capacity = Math.max(16, expected)
    this.firstLink = new Int32Array(this.cols * this.rows).fill(NONE)
    this.linkPlace = new Int32Array(capacity + (capacity >> 1))
    this.nextLink = new Int32Array(capacity + (capacity >> 1))
    this.found = new Int32Array(capacity)
  }

  private column(x: number): number {
    return clamp(Math.floor((x - this.ox) / this.cell), this.cols - 1)
  }

  private row(y: number): number {
    return clamp(Math.floor((y - this.oy) / this.cell), this.rows - 1)
  }

  /** Call it once the table has the item's box. */
  insert(place: number): void {
    const { boxes } = this.table.pages[place >> PAGE_BITS]
    const side = 4 * (place & PAGE_MASK)
    const x0 = this.column(boxes[side])
    const y0 = this.row(boxes[side + 1])
    const x1 = this.column(boxes[side + 2])
    const y1 = this.row(boxes[side + 3])
    const isEndless = boxes[side] === -Infinity
    if (isEndless || (x1 - x0 + 1) * (y1 - y0 + 1) > OVERSIZE_CELLS) {
      this.oversize.add(place)
      return
    }
    if (place >= this.found.length) this.found = grown(this.found, 2 * place)
    for (let y = y0; y <= y1; y++) {
      for (let x = x0; x <= x1; x++) this.link(y * this.cols + x, place)
    }
  }

  private link(cell: number, place: number): void {
    let link = this.freeLink
    if (link !== NONE) {
      this.freeLink = this.nextLink[link]
    } else {
      link = this.links++
      if (link >= this.linkPlace.length) {
        this.linkPlace = grown(this.linkPlace, 2 * link)
        this.nextLink = grown(this.nextLink, 2 * link)
      }
    }
    this.linkPlace[link] = place
    this.nextLink[link] = this.firstLink[cell]
    this.firstLink[cell] = link
  }

  /**
   * Call it while the table still has the items' boxes. Each cell is looked through once: one stray object far
   * away has a whole drawing lie in a single cell.
   */
  remove(places: readonly number[]): void {
    const cells = new Set<number>()
    const stamp = ++this.stamp
    for (const place of places) {
      if (this.oversize.delete(place)) continue
      this.found[place] = stamp
      const { boxes } = this.table.pages[place >> PAGE_BITS]
      const side = 4 * (place & PAGE_MASK)
      const x1 = this.column(boxes[side + 2])
      const y1 = this.row(boxes[side + 3])
      for (let y = this.row(boxes[side + 1]); y <= y1; y++) {
        for (let x = this.column(boxes[side]); x <= x1; x++) cells.add(y * this.cols + x)
      }
    }
    for (const cell of cells) this.clear(cell, stamp)
  }

  /** Follows the items, which lie where they did, to other places of the table. */
  renumber(places: Uint32Array): void {
    const { linkPlace, oversize } = this
    for (let link = 0; link < this.links; link++) linkPlace[link] = places[linkPlace[link]]
    const large = Array.from(oversize, (place) => places[place])
    oversize.clear()
    for (const place of large) oversize.add(place)
  }

  /** Takes out of a cell what has this stamp. */
  private clear(cell: number, stamp: number): void {
    const { found, linkPlace, nextLink } = this
    let before = NONE
    let next: number
    for (let link = this.firstLink[cell]; link !== NONE; link = next) {
      next = nextLink[link]
      if (found[linkPlace[link]] !== stamp) {
        before = link
        continue
      }
      if (before === NONE) this.firstLink[cell] = next
      else nextLink[before] = next
      nextLink[link] = this.freeLink
      this.freeLink = link
    }
  }

  /** The places of items whose box touches the box, in no order. */
  *querySteps(box: Box): Steps<number[]> {
    const result: number[] = []
    const { found, linkPlace, nextLink, oversize } = this
    for (const place of oversize) if (this.touches(place, box)) result.push(place)
    this.looked += oversize.size
    const stamp = ++this.stamp
    const x1 = this.column(box.maxx)
    const y1 = this.row(box.maxy)
    let pause = this.looked + QUERY_TICK
    for (let y = this.row(box.miny); y <= y1; y++) {
      for (let x = this.column(box.minx); x <= x1; x++) {
        if (this.looked >= pause) {
          pause = this.looked + QUERY_TICK
          yield
        }
        let link = this.firstLink[y * this.cols + x]
        for (; link !== NONE; link = nextLink[link]) {
          const place = linkPlace[link]
          this.looked++
          if (found[place] === stamp) continue
          found[place] = stamp
          if (this.touches(place, box)) result.push(place)
        }
      }
    }
    return result
  }

  private touches(place: number, { minx, miny, maxx, maxy }: Box): boolean {
    const { boxes } = this.table.pages[place >> PAGE_BITS]
    const side = 4 * (place & PAGE_MASK)
    return (
      boxes[side] <= maxx &&
      boxes[side + 2] >= minx &&
      boxes[side + 1] <= maxy &&
      boxes[side + 3] >= miny
    )
  }
}

function clamp(value: number, max: number): number {
  return value > 0 ? Math.min(value, max) : 0
}
