/**
 * Drawing in batches forgets the order of items. It shows only where a fill, a picture or a wipeout hides what
 * came before it, and nothing that comes after: there it is kept by drawing in levels, one over the other. They go
 * by what is in view, so that an edit, which renews a small part of the picture, has few items to put in order.
 */
import type { Steps } from '../../model/steps.ts'
import type { DisplayView, Document } from '../../model/types.ts'
import { hides, type ItemTable, PAGE_BITS, PAGE_MASK, Row } from '../itemTable.ts'

/** A cell has 4 by 4 parts. What shares one counts as overlapping, which costs a level and spoils nothing. */
const LEAST_CELL_PX = 4
const CELLS_PER_ITEM = 4
const SAMPLED = 1000
const TICK = 1 << 14

/** What drawing a level goes through, by row kind. A pattern may turn out to be a tint, drawn before the fills. */
const PHASES = 5
const LAST_PHASE = PHASES - 1
const firstPhase = new Uint8Array(16).fill(LAST_PHASE)
const lastPhase = new Uint8Array(16).fill(LAST_PHASE)
firstPhase[Row.wipeout] = lastPhase[Row.wipeout] = 0
firstPhase[Row.image] = lastPhase[Row.image] = 1
firstPhase[Row.pattern] = 2
firstPhase[Row.fill] = lastPhase[Row.fill] = lastPhase[Row.pattern] = 3

/** The order that has to be kept among the items at these places; null when any will do. */
export function* drawingOrder(
  doc: Document,
  table: ItemTable,
  view: DisplayView,
  places: Uint32Array,
): Steps<DrawingOrder | null> {
  // A compare drawing has all that changed last: it lies on what didn't, and must not hide it.
  const isCover = doc.isCompare ? (row: number) => row === Row.wipeout : hides
  const covers: number[] = []
  for (let from = 0; from < places.length; from += TICK) {
    listCovers(table, view.zoom, isCover, places.subarray(from, from + TICK), covers)
    yield
  }
  if (!covers.length) return null
  const order = new DrawingOrder(view, cellSide(table, view, places), isCover)
  for (const place of covers) {
    order.expect(table.pages[place >> PAGE_BITS].boxes, 4 * (place & PAGE_MASK))
  }
  return order
}

/** What is too small to see hides nothing. A function of its own: called again and again, it soon runs compiled. */
function listCovers(
  { pages }: ItemTable,
  zoom: number,
  isCover: (row: number) => boolean,
  places: Uint32Array,
  covers: number[],
): void {
  for (let i = 0; i < places.length; i++) {
    const { rows, boxes } = pages[places[i] >> PAGE_BITS]
    const at = places[i] & PAGE_MASK
    if (!isCover(rows[at])) continue
    const width = (boxes[4 * at + 2] - boxes[4 * at]) * zoom
    const height = (boxes[4 * at + 3] - boxes[4 * at + 1]) * zoom
    if (width >= 1 || height >= 1) covers.push(places[i])
  }
}

/** As small as leaves an item so many cells on average: a picture of large items would take long otherwise. */
function cellSide(table: ItemTable, view: DisplayView, places: Uint32Array): number {
  const { zoom, width, height } = view
  const step = Math.ceil(places.length / SAMPLED)
  let area = 0
  let count = 0
  for (let i = 0; i < places.length; i += step) {
    const { boxes } = table.pages[places[i] >> PAGE_BITS]
    const at = 4 * (places[i] & PAGE_MASK)
    const across = Math.min(width, (boxes[at + 2] - boxes[at]) * zoom)
    area += across * Math.min(height, (boxes[at + 3] - boxes[at + 1]) * zoom)
    count++
  }
  return Math.max(LEAST_CELL_PX, Math.sqrt(area / count / CELLS_PER_ITEM))
}

export class DrawingOrder {
  private readonly isCover: (row: number) => boolean
  private readonly columns: number
  private readonly rows: number
  /** Parts of cells in a pixel, and in a drawing unit. */
  private readonly scale: number
  private readonly zoom: number
  /** The world point at the upper left corner. */
  private readonly left: number
  private readonly top: number

  /** Whether anything that hides others comes to a cell. */
  private readonly covered: Uint8Array
  /** When something was last drawn in a cell, counted in phases, and on which of its parts. */
  private readonly drawn: Int32Array
  private readonly drawnParts: Uint16Array
  /** The same of what hides others. */
  private readonly hidden: Int32Array
  private readonly hiddenParts: Uint16Array

  constructor(view: DisplayView, side: number, isCover: (row: number) => boolean) {
    const { cx, cy, width, height, zoom } = view
    this.isCover = isCover
    this.columns = Math.ceil(width / side)
    this.rows = Math.ceil(height / side)
    this.scale = 4 / side
    this.zoom = zoom * this.scale
    this.left = cx - width / 2 / zoom
    this.top = cy + height / 2 / zoom
    const cells = this.columns * this.rows
    this.covered = new Uint8Array(cells)
    this.drawn = new Int32Array(cells)
    this.drawnParts = new Uint16Array(cells)
    this.hidden = new Int32Array(cells)
    this.hiddenParts = new Uint16Array(cells)
  }

  /** Something with this box will hide others. */
  expect(boxes: Float64Array, at: number): void {
    const { columns, rows, zoom, left, top, covered } = this
    const x0 = partOf((boxes[at] - left) * zoom, columns) >> 2
    const x1 = partOf((boxes[at + 2] - left) * zoom, columns) >> 2
    const y0 = partOf((top - boxes[at + 3]) * zoom, rows) >> 2
    const y1 = partOf((top - boxes[at + 1]) * zoom, rows) >> 2
    for (let y = y0; y <= y1; y++) covered.fill(1, y * columns + x0, y * columns + x1 + 1)
  }

  /** The level of a dot, which hides nothing, at a pixel of the view. */
  levelOfDot(x: number, y: number): number {
    const column = (x * this.scale) | 0
    const row = (y * this.scale) | 0
    const cell = (row >> 2) * this.columns + (column >> 2)
    if (!this.covered[cell]) return 0
    const part = 1 << (4 * (row & 3) + (column & 3))
    const level = this.hiddenParts[cell] & part ? levelAfter(this.hidden[cell], LAST_PHASE) : 0
    const now = level * PHASES + LAST_PHASE
    this.drawnParts[cell] |= part
    if (this.drawn[cell] < now) this.drawn[cell] = now
    return level
  }

  /** The level of the next item. */
  levelOf(row: number, boxes: Float64Array, at: number): number {
    const { columns, rows, zoom, left, top, covered, drawn, drawnParts, hidden, hiddenParts } = this
    const isCover = this.isCover(row)
    const x0 = partOf((boxes[at] - left) * zoom, columns)
    const x1 = partOf((boxes[at + 2] - left) * zoom, columns)
    const y0 = partOf((top - boxes[at + 3]) * zoom, rows)
    const y1 = partOf((top - boxes[at + 1]) * zoom, rows)
    const below = isCover ? drawn : hidden
    const belowParts = isCover ? drawnParts : hiddenParts
    let last = 0
    let isFree = true
    for (let y = y0 >> 2; y <= y1 >> 2; y++) {
      for (let x = x0 >> 2; x <= x1 >> 2; x++) {
        const cell = y * columns + x
        if (!covered[cell]) continue
        isFree = false
        if (below[cell] <= last) continue
        if (belowParts[cell] & (ROWS[span(y, y0, y1)] * span(x, x0, x1))) last = below[cell]
      }
    }
    if (isFree) return 0
    const level = levelAfter(last, firstPhase[row])
    const now = level * PHASES + lastPhase[row]
    for (let y = y0 >> 2; y <= y1 >> 2; y++) {
      const across = ROWS[span(y, y0, y1)]
      for (let x = x0 >> 2; x <= x1 >> 2; x++) {
        const cell = y * columns + x
        if (!covered[cell]) continue
        const parts = across * span(x, x0, x1)
        drawnParts[cell] |= parts
        if (drawn[cell] < now) drawn[cell] = now
        if (!isCover) continue
        hiddenParts[cell] |= parts
        if (hidden[cell] < now) hidden[cell] = now
      }
    }
    return level
  }
}

/** The first level on which a phase comes after something drawn, or with it. */
function levelAfter(last: number, phase: number): number {
  return last > phase ? Math.ceil((last - phase) / PHASES) : 0
}

/** Four bits for each bit of four. */
const ROWS = Uint16Array.from({ length: 16 }, (_, bits) =>
  [0, 1, 2, 3].reduce((sum, bit) => sum + (((bits >> bit) & 1) << (4 * bit)), 0),
)

/** Which of the four parts of a cell lie between two parts, as bits. */
function span(cell: number, from: number, to: number): number {
  const first = from > 4 * cell ? from & 3 : 0
  const last = to < 4 * cell + 3 ? to & 3 : 3
  return (15 << first) & (15 >> (3 - last))
}

function partOf(position: number, cells: number): number {
  return position > 0 ? Math.min(4 * cells - 1, position) | 0 : 0
}
