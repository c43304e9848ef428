/**
 * Draws a list of items in two passes: one sorts them into what is drawn alike, the other draws kind
 * after kind, with a few canvas calls for thousands of items. What is too small to see costs a dot.
 */
import { OP_M } from '../../geometry/outlines/pathOps.ts'
import type { Steps } from '../../model/steps.ts'
import type { Box, DisplayView, Document, Point } from '../../model/types.ts'
import { LETTER_WIDTH } from '../../text/metrics.ts'
import { sum } from '../drawn/dashes.ts'
import { endDashes } from '../drawn/endDashes.ts'
import { infiniteItem } from '../infiniteItem.ts'
import { type ItemTable, PAGE_BITS, PAGE_MASK, Row } from '../itemTable.ts'
import { readableHeight } from '../missingReference.ts'
import type {
  FillItem,
  HatchItem,
  ImageItem,
  PathItem,
  PointItem,
  ResolvedStyle,
  SceneItem,
  TextItem,
  WipeoutItem,
} from '../sceneItems.ts'
import { drawMText, drawText, READABLE_PX } from './canvasText.ts'
import type { PathTracer } from './deepZoom.ts'
import { drawPatternHatch, patternSpacing } from './drawHatch.ts'
import { drawImageItem } from './drawImage.ts'
import type { DrawingContext } from './drawingContext.ts'
import { type DrawingOrder, drawingOrder } from './drawingOrder.ts'
import { colourOn, dashFor, strokeWidth } from './strokeLook.ts'

/** Units of work between two pauses. */
const DRAW_TICK = 1024
/** Hatches are clipped one by one, and a letter is slow to draw for the first time. */
const FILL_TICK = 64
const TEXT_TICK = 16
/** Sorting an item takes a hundredth of the time that drawing it does. */
const SORT_TICK = 16384
/** Items made for their first drawing between two pauses. */
const MAKE_TICK = 1024
/** Most outlines in one stroke. */
const STROKE_CHUNK = 16384
/** Most dots or bars in one path: one with very many pieces takes the canvas far longer than several paths. */
const MARK_CHUNK = 2048
/** Wide and dashed lines take a canvas far longer in one path with very many pieces: about 3000 points are enough. */
const COSTLY_CHUNK = 10_000
const TINT_SPACING_PX = 2

/** What stays the same for a whole drawing. `view` is upright. */
export interface Frame {
  canvas: DrawingContext
  doc: Document
  table: ItemTable
  view: DisplayView
  tracer: PathTracer
  /** What endless lines are cut to: a little more than can be seen. */
  reach: Box
  /** What wipeouts are filled with. */
  background: string
  isDark: boolean
  transparency: boolean
  /** 0 when lineweights aren't shown. */
  pixelsPerMm: number
  /** The size of a pixel, by which the paths of missing references go. */
  pixel: number
  ltZoom: number
  faintness: number
  profile?: (phase: string, detail?: unknown) => void
}

const NO_PIXELS = new Uint32Array(0)

/** Pixel numbers, counted row by row. */
class Pixels {
  list = NO_PIXELS
  length = 0

  add(pixel: number): void {
    if (this.length === this.list.length) {
      const longer = new Uint32Array(Math.max(64, 4 * this.length))
      longer.set(this.list)
      this.list = longer
    }
    this.list[this.length++] = pixel
  }
}

/** What is painted in one colour and opacity: items too small or too dense to show as they are. */
interface Paint {
  colour: string
  opacity: number
  tints: HatchItem[]
  dots: Pixels
  /** x, y, dx, dy in pixels. */
  bars: number[]
}

interface Batch {
  colour: string
  opacity: number
  width: number
  dash: number[]
  paths: PathItem[]
}

interface Look {
  paint: Paint
  batch: Batch
}

/** Draws the items at these places of the scene. */
export function* drawItems(frame: Frame, places: Uint32Array): Steps<void> {
  const order = yield* drawingOrder(frame.doc, frame.table, frame.view, places)
  const sorter = new Sorter(frame, order)
  for (let from = 0; from < places.length; ) {
    from += sorter.add(places.subarray(from, from + SORT_TICK))
    yield
  }
  order?.end()
  for (const level of sorter.levels) yield* drawLevel(frame, level)
}

function* drawLevel(frame: Frame, sorted: Level): Steps<void> {
  frame.profile?.('bucket', sorted.sizes())
  yield* drawWipeouts(frame, sorted.wipeouts)
  yield* drawImages(frame, sorted.images)
  frame.profile?.('images')
  yield* drawTints(frame, sorted.paints)
  frame.profile?.('tints')
  yield* drawFills(frame, sorted.fills)
  frame.profile?.('fills')
  yield* drawDots(frame, sorted.paints)
  frame.profile?.('dots')
  yield* drawLines(frame, sorted.batches)
  frame.profile?.('lines')
  yield* drawMarks(frame, sorted.marks)
  frame.profile?.('marks')
  drawBars(frame, sorted.paints)
  frame.profile?.('bars')
  yield* drawTexts(frame, sorted.texts)
  frame.profile?.('text')
}

/** By row kind: a pattern hatch becomes a tint instead, a point and a picture never shrink to a dot. */
const canBeDot = new Uint8Array(16)
for (const row of [Row.path, Row.strokeText, Row.fill, Row.text]) canBeDot[row] = 1

/** Sorts items into the levels on which they are drawn. */
class Sorter {
  readonly levels: Level[] = []
  private readonly frame: Frame
  private readonly order: DrawingOrder | null
  private readonly columns: number
  private readonly rows: number

  constructor(frame: Frame, order: DrawingOrder | null) {
    this.frame = frame
    this.order = order
    this.columns = Math.ceil(frame.view.width)
    this.rows = Math.ceil(frame.view.height)
  }

  private level(number: number): Level {
    this.levels[number] ??= new Level(this.frame)
    return this.levels[number]
  }

  /**
   * Most of a large drawing is too small to see: that part is sorted here, without a look at any item.
   * Answers how many were sorted: fewer when many had to be made first.
   */
  add(places: Uint32Array): number {
    const { table, view } = this.frame
    const mostMade = table.made + MAKE_TICK
    const { pages } = table
    const { columns, rows, order } = this
    const { zoom, cx, cy } = view
    const middleX = view.width / 2
    const middleY = view.height / 2
    const ground = this.level(0)
    for (let i = 0; i < places.length; i++) {
      const place = places[i]
      const page = pages[place >> PAGE_BITS]
      const at = place & PAGE_MASK
      const row = page.rows[at]
      const { boxes } = page
      const minx = boxes[4 * at]
      const miny = boxes[4 * at + 1]
      const width = boxes[4 * at + 2] - minx
      const height = boxes[4 * at + 3] - miny
      const isTiny = width * zoom < 1 && height * zoom < 1
      if (isTiny && canBeDot[row]) {
        const column = Math.floor((minx + width / 2 - cx) * zoom + middleX)
        const line = Math.floor(middleY - (miny + height / 2 - cy) * zoom)
        if (column >= 0 && line >= 0 && column < columns && line < rows) {
          const number = order ? order.levelOfDot(column, line) : 0
          const level = number ? this.level(number) : ground
          level.lookOf(page.styles[at]).paint.dots.add(line * columns + column)
        }
      } else {
        const item = table.itemAt(place)
        if (item) {
          const number = order ? order.levelOf(row, boxes, 4 * at) : 0
          const level = number ? this.level(number) : ground
          level.add(row, page.styles[at], item, isTiny)
        }
        if (table.made >= mostMade) return i + 1
      }
    }
    return places.length
  }
}

/** Items that may be drawn in any order, sorted into what is drawn alike. */
class Level {
  readonly wipeouts: WipeoutItem[] = []
  readonly images: ImageItem[] = []
  readonly fills: (FillItem | HatchItem)[] = []
  readonly marks: PointItem[] = []
  readonly texts: TextItem[] = []
  readonly paints: Paint[] = []
  readonly batches: Batch[] = []

  private readonly frame: Frame
  /** By the number of a style in the scene's table. */
  private readonly looks: (Look | undefined)[] = []
  private readonly paintOf = new Map<string, Paint>()
  private readonly batchOf = new Map<string, Batch>()

  constructor(frame: Frame) {
    this.frame = frame
  }

  sizes(): Record<string, number> {
    const { images, fills, marks, texts, paints, batches } = this
    return {
      images: images.length,
      fills: fills.length,
      marks: marks.length,
      texts: texts.length,
      tints: paints.reduce((n, paint) => n + paint.tints.length, 0),
      dots: paints.reduce((n, paint) => n + paint.dots.length, 0),
      bars: paints.reduce((n, paint) => n + paint.bars.length / 4, 0),
      lines: batches.reduce((n, batch) => n + batch.paths.length, 0),
    }
  }

  lookOf(style: number): Look {
    this.looks[style] ??= this.makeLook(this.frame.table.styles[style])
    return this.looks[style]
  }

  add(row: number, style: number, item: SceneItem, isTiny: boolean): void {
    switch (row) {
      case Row.path:
        this.lookOf(style).batch.paths.push(item as PathItem)
        return
      case Row.strokeText:
        this.addStrokeText(this.lookOf(style), item as PathItem)
        return
      case Row.endless: {
        const { reach, view } = this.frame
        const { batch } = this.lookOf(style)
        const cut = infiniteItem(item as PathItem, reach, sum(batch.dash) / view.zoom)
        if (cut) batch.paths.push(cut)
        return
      }
      case Row.fill:
        this.fills.push(item as FillItem | HatchItem)
        return
      case Row.pattern: {
        const hatch = item as HatchItem
        const isDense = patternSpacing(hatch) * this.frame.view.zoom < TINT_SPACING_PX
        if (isTiny || isDense) this.lookOf(style).paint.tints.push(hatch)
        else this.fills.push(hatch)
        return
      }
      case Row.point:
        this.marks.push(item as PointItem)
        return
      case Row.wipeout:
        this.wipeouts.push(item as WipeoutItem)
        return
      case Row.image:
        this.images.push(item as ImageItem)
        return
      case Row.text:
        this.addText(style, item as TextItem)
        return
      case Row.label: {
        const label = item as TextItem
        this.texts.push({ ...label, h: readableHeight(label.h, this.frame.pixel) })
        return
      }
    }
  }

  private addStrokeText(look: Look, item: PathItem): void {
    const text = item.strokeText!
    if (text.h * this.frame.view.zoom < READABLE_PX) this.addBar(look, text.p, text.rot, text.w)
    else look.batch.paths.push(item)
  }

  private addText(style: number, item: TextItem): void {
    if (item.mt || item.h * this.frame.view.zoom >= READABLE_PX) {
      this.texts.push(item)
      return
    }
    const letters = item.lines.reduce((most, line) => Math.max(most, line.length), 0)
    this.addBar(this.lookOf(style), item.p, item.rot, letters * item.h * LETTER_WIDTH * item.wf)
  }

  private addBar({ paint }: Look, p: Point, rot: number, length: number): void {
    const { tracer, view } = this.frame
    const pixels = length * view.zoom
    paint.bars.push(tracer.sx(p.x), tracer.sy(p.y), Math.cos(rot) * pixels, -Math.sin(rot) * pixels)
  }

  /** Styles differ in more than what can be seen: what looks alike shares a paint and a batch. */
  private makeLook(style: ResolvedStyle): Look {
    const { frame } = this
    const colour = colourOn(frame.isDark, style.color)
    const opacity = opacityOf(frame, style)
    const paintKey = `${colour}|${opacity}`
    let paint = this.paintOf.get(paintKey)
    if (!paint) {
      paint = { colour, opacity, tints: [], dots: new Pixels(), bars: [] }
      this.paintOf.set(paintKey, paint)
      this.paints.push(paint)
    }
    const width = frame.pixelsPerMm ? strokeWidth(style, frame.pixelsPerMm) : 1
    const dash = dashFor(frame.doc, style, frame.ltZoom)
    const batchKey = `${paintKey}|${width}|${dash.length ? `${style.lts}|${style.lt}` : ''}`
    let batch = this.batchOf.get(batchKey)
    if (!batch) {
      batch = { colour, opacity, width, dash, paths: [] }
      this.batchOf.set(batchKey, batch)
      this.batches.push(batch)
    }
    return { paint, batch }
  }
}

function opacityOf(frame: Frame, style: ResolvedStyle): number {
  return frame.transparency ? (style.alpha ?? 1) : 1
}

/** One by one: two masks in one path can cancel out where they overlap. */
function* drawWipeouts(
  { canvas, tracer, background }: Frame,
  wipeouts: readonly WipeoutItem[],
): Steps<void> {
  canvas.globalAlpha = 1
  canvas.fillStyle = background
  let work = 0
  for (const { ops } of wipeouts) {
    canvas.beginPath()
    tracer.fillPath(ops)
    canvas.fill('evenodd')
    if (++work % FILL_TICK === 0) yield
  }
}

function* drawImages(frame: Frame, images: readonly ImageItem[]): Steps<void> {
  for (const item of images) {
    drawImageItem(frame.canvas, frame.tracer, frame.view.zoom, frame.doc, item)
    yield
  }
  frame.canvas.globalAlpha = 1
}

function loopCount(item: HatchItem): number {
  if (item._loops === undefined) {
    let loops = 0
    // Only moves, lines and closes: every third number is a code, but for the closes.
    for (let at = 0; at < item.ops.length; at += item.ops[at] === 4 ? 1 : 3) {
      if (item.ops[at] === OP_M) loops++
    }
    item._loops = loops
  }
  return item._loops
}

function* drawTints(frame: Frame, paints: readonly Paint[]): Steps<void> {
  const { canvas, tracer, faintness } = frame
  let work = 0
  for (const { colour, opacity, tints } of paints) {
    if (!tints.length) continue
    canvas.fillStyle = colour
    canvas.globalAlpha = faintness * opacity
    // All running the same way round, overlapping tints add up to one surface.
    canvas.beginPath()
    for (const item of tints) {
      if (loopCount(item) !== 1) continue
      tracer.traceLoopCcw(item.ops)
      if (++work % DRAW_TICK === 0) yield
    }
    canvas.fill('nonzero')
    for (const item of tints) {
      if (loopCount(item) === 1) continue
      canvas.beginPath()
      tracer.fillPath(item.ops)
      canvas.fill('evenodd')
      if (++work % DRAW_TICK === 0) yield
    }
  }
  canvas.globalAlpha = 1
}

function* drawFills(frame: Frame, fills: readonly (FillItem | HatchItem)[]): Steps<void> {
  const { canvas, tracer, view, faintness } = frame
  canvas.lineWidth = 1
  canvas.setLineDash([])
  let work = 0
  for (const item of fills) {
    const colour = colourOn(frame.isDark, item.style.color)
    const opacity = opacityOf(frame, item.style)
    canvas.fillStyle = colour
    canvas.strokeStyle = colour
    if (item.kind === 'hatch' && !item.solid && item.lines?.length) {
      drawPatternHatch(canvas, tracer, view, item, opacity, faintness * opacity)
    } else {
      canvas.beginPath()
      const isExact = tracer.fillPath(item.ops)
      const isFaint = !isExact || (item.kind === 'hatch' && !item.solid)
      canvas.globalAlpha = isFaint ? faintness * opacity : opacity
      canvas.fill('evenodd')
      if (item.kind === 'fill' && item.wide) {
        // Even a band narrower than a pixel leaves a visible line.
        canvas.beginPath()
        tracer.strokePath(item.ops)
        canvas.stroke()
      }
    }
    if (++work % FILL_TICK === 0) yield
  }
  canvas.globalAlpha = 1
}

/** Marks the pixels that have their dot already. Handed from drawing to drawing, never shared by two. */
let spareMarks: { of: Uint32Array; last: number } | null = null

function* drawDots(frame: Frame, paints: readonly Paint[]): Steps<void> {
  if (!paints.some((paint) => paint.dots.length)) return
  const { canvas, view } = frame
  const columns = Math.ceil(view.width)
  const pixels = columns * Math.ceil(view.height)
  let marks = spareMarks
  spareMarks = null
  if (!marks || marks.of.length < pixels || marks.last + paints.length > 0xfffffff0) {
    marks = { of: new Uint32Array(pixels), last: 0 }
  }
  for (const { colour, opacity, dots } of paints) {
    if (!dots.length) continue
    const mark = ++marks.last
    canvas.fillStyle = colour
    canvas.globalAlpha = opacity
    let inPath = 0
    for (let i = 0; i < dots.length; i++) {
      const pixel = dots.list[i]
      if (marks.of[pixel] !== mark) {
        marks.of[pixel] = mark
        if (inPath === 0) canvas.beginPath()
        const row = Math.floor(pixel / columns)
        canvas.rect(pixel - row * columns, row, 1, 1)
        if (++inPath === MARK_CHUNK) {
          canvas.fill()
          inPath = 0
        }
      }
      if (i % DRAW_TICK === DRAW_TICK - 1) yield
    }
    if (inPath) canvas.fill()
  }
  canvas.globalAlpha = 1
  spareMarks = marks
}

/** At most `end`. */
function costlyChunkEnd(paths: readonly PathItem[], from: number, end: number): number {
  let to = from
  for (let size = 0; to < end && size < COSTLY_CHUNK; to++) size += paths[to].ops.length
  return to
}

function* drawLines(frame: Frame, batches: readonly Batch[]): Steps<void> {
  const { canvas, tracer, view } = frame
  let work = 0
  for (const { colour, opacity, width, dash, paths } of batches) {
    if (!paths.length) continue
    const period = sum(dash)
    // Where translucent lines cross, another stroke would show.
    const isCostly = (width > 1 || period) && opacity === 1
    for (let from = 0, to = 0; from < paths.length; from = to) {
      to = Math.min(paths.length, from + STROKE_CHUNK)
      if (isCostly) to = costlyChunkEnd(paths, from, to)
      canvas.beginPath()
      /** Only thin solid lines are quick however often they cross. */
      const thin: PathItem[] = []
      for (let i = from; i < to; i++) {
        if ((width > 1 || period) && tracer.isTangled(paths[i].ops)) thin.push(paths[i])
        else {
          tracer.strokePath(paths[i].ops, period)
          if (period) tracer.strokePath(endDashes(paths[i], dash, 1 / view.zoom), period)
        }
        if (++work % DRAW_TICK === 0) yield
      }
      canvas.strokeStyle = colour
      canvas.globalAlpha = opacity
      canvas.lineWidth = width
      canvas.setLineDash(dash)
      canvas.stroke()
      if (!thin.length) continue
      canvas.lineWidth = 1
      canvas.setLineDash([])
      canvas.beginPath()
      for (const { ops } of thin) tracer.strokePath(ops)
      canvas.stroke()
    }
  }
  canvas.setLineDash([])
  canvas.globalAlpha = 1
}

const POINT_PX = 3

function* drawMarks(frame: Frame, marks: readonly PointItem[]): Steps<void> {
  const { canvas, tracer } = frame
  canvas.lineWidth = 1
  let work = 0
  for (const item of marks) {
    const colour = colourOn(frame.isDark, item.style.color)
    canvas.globalAlpha = opacityOf(frame, item.style)
    canvas.beginPath()
    const x = tracer.sx(item.p.x)
    const y = tracer.sy(item.p.y)
    canvas.moveTo(x - POINT_PX, y)
    canvas.lineTo(x + POINT_PX, y)
    canvas.moveTo(x, y - POINT_PX)
    canvas.lineTo(x, y + POINT_PX)
    canvas.strokeStyle = colour
    canvas.stroke()
    if (++work % DRAW_TICK === 0) yield
  }
  canvas.globalAlpha = 1
}

function drawBars({ canvas }: Frame, paints: readonly Paint[]): void {
  canvas.lineWidth = 1
  for (const { colour, opacity, bars } of paints) {
    canvas.strokeStyle = colour
    canvas.globalAlpha = opacity / 2
    for (let start = 0; start < bars.length; start += 4 * MARK_CHUNK) {
      const end = Math.min(bars.length, start + 4 * MARK_CHUNK)
      canvas.beginPath()
      for (let i = start; i < end; i += 4) {
        canvas.moveTo(bars[i], bars[i + 1])
        canvas.lineTo(bars[i] + bars[i + 2], bars[i + 1] + bars[i + 3])
      }
      canvas.stroke()
    }
  }
  canvas.globalAlpha = 1
}

function* drawTexts(frame: Frame, texts: readonly TextItem[]): Steps<void> {
  const { canvas, tracer, isDark } = frame
  const { zoom } = frame.view
  let work = 0
  for (const item of texts) {
    const colour = colourOn(isDark, item.style.color)
    const x = tracer.sx(item.p.x)
    const y = tracer.sy(item.p.y)
    canvas.globalAlpha = opacityOf(frame, item.style)
    if (item.mt) {
      drawMText(canvas, item, x, y, zoom, colour, isDark)
    } else if (item.xf) {
      const [a, b, c, d, e, f] = item.xf
      const x0 = tracer.sx(0)
      const y0 = tracer.sy(0)
      canvas.save()
      canvas.transform(a, -b, -c, d, tracer.sx(e) - a * x0 + c * y0, tracer.sy(f) + b * x0 - d * y0)
      drawText(canvas, item, x, y, zoom, colour)
      canvas.restore()
    } else {
      drawText(canvas, item, x, y, zoom, colour)
    }
    if (++work % TEXT_TICK === 0) yield
  }
  canvas.globalAlpha = 1
}
