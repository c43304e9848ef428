/**
 * A uniform grid over a scene, so that a frame visits only what lies near it. Cells are chains in
 * typed arrays; each item has a slot, under which the last query that found it is remembered.
 */
import { drain, type Steps } from '../model/steps.ts'
import type { Box } from '../model/types.ts'
import type { SceneItem } from './sceneItems.ts'

export const MAX_CELLS_AXIS = 512
/** An item over more cells than this is looked at in every query instead. */
export const OVERSIZE_CELLS = 1024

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
  size = 0
  readonly oversize = new Set<SceneItem>()

  private readonly firstLink: Int32Array
  private linkSlot: Int32Array
  private nextLink: Int32Array
  private links = 0
  private freeLink = NONE

  private readonly items: (SceneItem | null)[] = []
  private readonly freeSlots: number[] = []
  private found: Int32Array
  private stamp = 0

  constructor(extents: Box | null, expected: number) {
    const { minx, miny, maxx, maxy } = isUsable(extents)
      ? extents
      : { minx: 0, miny: 0, maxx: 1, maxy: 1 }
    const w = maxx - minx
    const h = maxy - miny
    const big = Math.max(w, h, 1e-9)
    const side = 2 * Math.sqrt(Math.max(w * h, 0) / Math.max(expected, 1))
    this.cell = Number.isFinite(side) ? Math.max(side, big / MAX_CELLS_AXIS) : big / MAX_CELLS_AXIS
    this.ox = minx
    this.oy = miny
    this.cols = Math.min(MAX_CELLS_AXIS, Math.floor(w / this.cell) + 1)
    this.rows = Math.min(MAX_CELLS_AXIS, Math.floor(h / this.cell) + 1)
    const capacity = Math.max(16, expected)
    this.firstLink = new Int32Array(this.cols * this.rows).fill(NONE)
    this.linkSlot = new Int32Array(capacity + (capacity >> 1))
    this.nextLink = new Int32Array(capacity + (capacity >> 1))
    this.found = new Int32Array(capacity)
  }

  private column(x: number): number {
    return clamp(Math.floor((x - this.ox) / this.cell), this.cols - 1)
  }

  private row(y: number): number {
    return clamp(Math.floor((y - this.oy) / this.cell), this.rows - 1)
  }

  insert(item: SceneItem): void {
    this.size++
    const box = item.bbox
    if (!isUsable(box)) {
      this.oversize.add(item)
      return
    }
    const x0 = this.column(box.minx)
    const y0 = this.row(box.miny)
    const x1 = this.column(box.maxx)
    const y1 = this.row(box.maxy)
    if ((x1 - x0 + 1) * (y1 - y0 + 1) > OVERSIZE_CELLS) {
      this.oversize.add(item)
      return
    }
    const slot = this.takeSlot(item)
    for (let y = y0; y <= y1; y++) {
      for (let x = x0; x <= x1; x++) this.link(y * this.cols + x, slot)
    }
  }

  private takeSlot(item: SceneItem): number {
    const slot = this.freeSlots.pop() ?? this.items.length
    if (slot >= this.found.length) {
      this.found = grown(this.found, 2 * slot)
    }
    this.items[slot] = item
    this.found[slot] = 0
    return slot
  }

  private link(cell: number, slot: number): void {
    let link = this.freeLink
    if (link !== NONE) {
      this.freeLink = this.nextLink[link]
    } else {
      link = this.links++
      if (link >= this.linkSlot.length) {
        this.linkSlot = grown(this.linkSlot, 2 * link)
        this.nextLink = grown(this.nextLink, 2 * link)
      }
    }
    this.linkSlot[link] = slot
    this.nextLink[link] = this.firstLink[cell]
    this.firstLink[cell] = link
  }

  remove(item: SceneItem): void {
    this.size--
    const box = item.bbox
    if (this.oversize.delete(item) || !box) return
    const x1 = this.column(box.maxx)
    const y1 = this.row(box.maxy)
    let freed = NONE
    for (let y = this.row(box.miny); y <= y1; y++) {
      for (let x = this.column(box.minx); x <= x1; x++) {
        freed = this.unlink(y * this.cols + x, item)
      }
    }
    if (freed === NONE) return
    this.items[freed] = null
    this.freeSlots.push(freed)
  }

  private unlink(cell: number, item: SceneItem): number {
    let before = NONE
    for (let link = this.firstLink[cell]; link !== NONE; link = this.nextLink[link]) {
      const slot = this.linkSlot[link]
      if (this.items[slot] !== item) {
        before = link
        continue
      }
      if (before === NONE) this.firstLink[cell] = this.nextLink[link]
      else this.nextLink[before] = this.nextLink[link]
      this.nextLink[link] = this.freeLink
      this.freeLink = link
      return slot
    }
    return NONE
  }

  /** The items whose box touches the box, and those too large or endless to have cells; in no order. */
  query(box: Box): SceneItem[] {
    return drain(this.querySteps(box))
  }

  *querySteps(box: Box): Steps<SceneItem[]> {
    const result = [...this.oversize]
    const { minx, miny, maxx, maxy } = box
    const { items, found, linkSlot, nextLink } = this
    const stamp = ++this.stamp
    const x1 = this.column(maxx)
    const y1 = this.row(maxy)
    let visited = 0
    for (let y = this.row(miny); y <= y1; y++) {
      for (let x = this.column(minx); x <= x1; x++) {
        if (visited >= QUERY_TICK) {
          visited = 0
          yield
        }
        let link = this.firstLink[y * this.cols + x]
        for (; link !== NONE; link = nextLink[link]) {
          const slot = linkSlot[link]
          visited++
          if (found[slot] === stamp) continue
          found[slot] = stamp
          const item = items[slot]!
          const own = item.bbox!
          if (own.minx <= maxx && own.maxx >= minx && own.miny <= maxy && own.maxy >= miny) {
            result.push(item)
          }
        }
      }
    }
    return result
  }
}

function clamp(value: number, max: number): number {
  return value > 0 ? Math.min(value, max) : 0
}

/** Finite, and of a finite width and height too. */
export function isUsable(box: Box | null): box is Box {
  return !!box && Number.isFinite(box.maxx - box.minx) && Number.isFinite(box.maxy - box.miny)
}
