/** The symbol schedule: a table of lines and texts with a small picture of each counted symbol. */
import { blockContentView } from '../blocks/attributes.ts'
import { blocksLeadingTo } from '../blocks/nesting.ts'
import { unitScale } from '../edit/fragments.ts'
import { NameFinder } from '../edit/neededNames.ts'
import { boxAround } from '../geometry/bounds.ts'
import { rootOf } from '../model/document.ts'
import { makeInsert, makeLine, makeText } from '../model/entities.ts'
import { nameKey } from '../model/names.ts'
import type { Session } from '../model/session.ts'
import type { Document, Entity, InsertEntity, Point } from '../model/types.ts'
import { textFrame } from '../text/metrics.ts'
import { DESCRIPTION_WIDTH, SCHEDULE_LAYER } from './samples.ts'
import type { CountRow } from './symbolCount.ts'

const TITLE = 'SYMBOL SCHEDULE'
const MILLIMETRES = 4
/** On paper, in millimetres. */
const TEXT_HEIGHT = 2.5
/** In text heights. */
const ROW_HEIGHT = 2.4

/** What a line of the schedule tells: of a symbol, or in the last one of them all. */
type Line = Pick<CountRow, 'name' | 'count'>

interface Column {
  title: string
  /** The least width, in text heights. */
  least: number
  /** Null where no text stands. */
  value(line: Line): string | number | null
}

const COLUMNS: readonly Column[] = [
  { title: 'Symbol', least: 1.6 * ROW_HEIGHT, value: () => null },
  { title: 'Description', least: DESCRIPTION_WIDTH, value: ({ name }) => name },
  { title: 'Qty', least: 5, value: ({ count }) => count },
]
/** The column of the pictures. */
const PICTURES = 0
/** The column that grows when the title is longer than the table. */
const GROWING = 1

/** The usual height of texts on a plan at 1 : `drawingScale`, in drawing units. */
export function textHeightOnPlan(units: number, drawingScale: number): number {
  return TEXT_HEIGHT * (drawingScale > 0 ? drawingScale : 1) * unitScale(MILLIMETRES, units)
}

/** The schedule with its top left corner at `at` and texts of height `th`. */
function scheduleEntities(
  doc: Document,
  rows: readonly CountRow[],
  total: number,
  at: Point,
  th: number,
  layer = SCHEDULE_LAYER,
): Entity[] {
  const options = { layer }
  const rowHeight = ROW_HEIGHT * th
  const pad = 0.5 * th
  const titleHeight = Math.min(1.2 * th, 0.6 * rowHeight)
  const widthOf = (text: string | number, height = th) =>
    textFrame(makeText(at, height, String(text)), doc).w + 2 * pad

  const lines: readonly Line[] = [...rows, { name: 'Total', count: total }]
  const widths = COLUMNS.map(({ title, least, value }) => {
    const texts = [title, ...lines.map(value)].filter((text) => text !== null)
    return widest(
      least * th,
      texts.map((text) => widthOf(text)),
    )
  })
  const tableWidth = widths.reduce((sum, width) => sum + width)
  widths[GROWING] += Math.max(0, widthOf(TITLE, titleHeight) - tableWidth)
  /** The left edge of each column, and the right one of the last. */
  const edges = [at.x]
  for (const width of widths) edges.push(edges[edges.length - 1] + width)
  const [left, right] = [at.x, edges[edges.length - 1]]
  const rowCount = lines.length + 2
  const top = (row: number) => at.y - row * rowHeight

  const line = (xa: number, ya: number, xb: number, yb: number) =>
    makeLine({ x: xa, y: ya }, { x: xb, y: yb }, options)
  const text = (value: string | number, x: number, row: number, height = th) =>
    makeText(
      { x: x + pad, y: top(row + 1) + (rowHeight - height) / 2 },
      height,
      String(value),
      options,
    )
  const box = {
    x: edges[PICTURES] + widths[PICTURES] / 2,
    width: Math.min(0.8 * rowHeight, 0.8 * widths[PICTURES]),
    height: 0.8 * rowHeight,
  }
  const picture = pictures(doc)
  return [
    ...Array.from({ length: rowCount + 1 }, (_, row) => line(left, top(row), right, top(row))),
    ...[left, right].map((x) => line(x, top(0), x, top(rowCount))),
    ...edges.slice(1, -1).map((x) => line(x, top(1), x, top(rowCount))),
    text(TITLE, left, 0, titleHeight),
    ...COLUMNS.map(({ title }, column) => text(title, edges[column], 1)),
    ...lines.flatMap((told, i) => {
      const row = i + 2
      const texts = COLUMNS.flatMap(({ value }, column) => {
        const content = value(told)
        return content === null ? [] : [text(content, edges[column], row)]
      })
      const middle = (top(row) + top(row + 1)) / 2
      const insert = i < rows.length ? picture(rows[i], { ...box, y: middle }, layer) : null
      return insert ? [...texts, insert] : texts
    }),
  ]
}

/** The longest of very many widths: they don't fit into one call. */
function widest(least: number, widths: readonly number[]): number {
  return widths.reduce((most, width) => Math.max(most, width), least)
}

interface PictureBox extends Point {
  width: number
  height: number
}

/** Fits a symbol into a box around its centre; null for one that has nothing to show. */
function pictures(doc: Document) {
  const blocks = new NameFinder(rootOf(doc).blocks)
  // In the block editor: a block can't show itself.
  const barred = doc.blockEdit ? blocksLeadingTo(doc, doc.blockEdit.name) : null
  return (row: CountRow, box: PictureBox, layer: string): InsertEntity | null => {
    const [name, block] = blocks.find(row.block || row.name) ?? []
    if (!name || !block || barred?.has(nameKey(name))) return null
    const shown = block.entities.flatMap((entity) => blockContentView(entity) ?? [])
    const extent = boxAround(shown, doc)
    if (!extent) return null
    const width = extent.maxx - extent.minx
    const height = extent.maxy - extent.miny
    const scale = Math.min(
      width > 0 ? box.width / width : Infinity,
      height > 0 ? box.height / height : Infinity,
    )
    if (!(scale > 0 && scale < Infinity)) return null
    const p = {
      x: box.x - scale * ((extent.minx + extent.maxx) / 2 - block.base.x),
      y: box.y - scale * ((extent.miny + extent.maxy) / 2 - block.base.y),
    }
    return makeInsert(name, p, { sx: scale, sy: scale, layer })
  }
}

/** Adds the schedule to the space shown as one step and answers its entities. */
export function placeSchedule(
  s: Session,
  doc: Document,
  rows: readonly CountRow[],
  total: number,
  at: Point,
  th: number,
): Entity[] {
  const known = new NameFinder(doc.layers).key(SCHEDULE_LAYER)
  const layer = known ?? SCHEDULE_LAYER
  // The space shown tells whether it is a block that can't hold itself.
  const entities = scheduleEntities(s.doc.blockEdit ? s.doc : doc, rows, total, at, th, layer)
  return s.transact('Symbol schedule', (tx) => {
    if (known === null) tx.layer(layer, { color: 7 })
    return entities.map((entity) => tx.add(entity))
  })
}
