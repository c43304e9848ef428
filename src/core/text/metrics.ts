/**
 * Where a single-line text lies and how wide it is: the one answer that drawing, boxes and the DXF
 * writer share. Widths come from the stroke font, from the canvas measure that the window registers,
 * or, without a canvas, from an estimate.
 */
import { DEG } from '../geometry/matrix.ts'
import { textStyleOf } from '../model/document.ts'
import type { Document, Matrix, MTextEntity, Point, TextEntity } from '../model/types.ts'
import { mtextPlain } from './mtext.ts'
import { codePoints, textPlain } from './plainText.ts'
import { gdtText, isGdtFont, STROKE_DESCENT, shxSubstitute, strokeAdvance } from './strokeFont.ts'

/** The advance width of a text at font size 1. */
export type TextMeasure = (text: string, family: string, bold: boolean, italic: boolean) => number

export interface TextFrame {
  /** The start of the baseline, whatever the justification. */
  o: Point
  /** Direction of the baseline, in radians. */
  rot: number
  /** Height and width factor as drawn: fitted for Aligned and Fit text. */
  h: number
  wf: number
  w: number
  /** Extent above and below the baseline. */
  top: number
  desc: number
  /** Tangent of the oblique angle. */
  t: number
  /** Drawn with the stroke font. */
  stroke: boolean
  /** The mirror of a backward or upside-down text. */
  xf: Matrix | null
}

/** `ui`: a label for missing content, always in a canvas font. */
export type FramedText = (TextEntity | MTextEntity) & { ui?: boolean }

/** As fractions of the height. */
interface VerticalMetrics {
  top: number
  middle: number
  descent: number
}

const STROKE_METRICS: VerticalMetrics = { top: 1, middle: 0.5, descent: STROKE_DESCENT }
const CANVAS_METRICS: VerticalMetrics = { top: 0.8, middle: 0.35, descent: 0.2 }

export const CENTER = 1
const RIGHT = 2
const ALIGNED = 3
const MIDDLE = 4
const FIT = 5

const BACKWARD = 2
const UPSIDE_DOWN = 4

const MAX_WIDTHS = 50000
let registered: TextMeasure | null = null
const widths = new Map<string, number>()

/** Registers the canvas measure; null goes back to the estimate. */
export function setTextMeasure(measure: TextMeasure | null): void {
  registered = measure
  widths.clear()
}

export function textAdvance(text: string, family: string, bold = false, italic = false): number {
  if (!registered) return codePoints(text) * (bold ? 0.66 : 0.6)
  const key = `${family}\0${bold ? 1 : 0}${italic ? 1 : 0}\0${text}`
  let width = widths.get(key)
  if (width === undefined) {
    width = registered(text, family, bold, italic)
    if (widths.size > MAX_WIDTHS) widths.clear()
    widths.set(key, width)
  }
  return width
}

/** What a single-line text shows, symbols of its font included. */
export function displayedText(entity: FramedText, font: string | undefined): string {
  const text = entity.type === 'MTEXT' ? mtextPlain(entity.text) : textPlain(entity.text)
  return isGdtFont(font) ? gdtText(text) : text
}

export function textFrame(entity: FramedText, doc?: Document | null): TextFrame {
  const style = doc ? textStyleOf(doc, entity.style) : undefined
  const font = style?.fontFile || style?.font
  const text = displayedText(entity, font)
  const isStrokeText = !entity.ui && !text.includes('\n') && shxSubstitute(font) !== null
  const strokeWidth = isStrokeText ? strokeAdvance(text) : null
  const family = style?.family || style?.font || 'Arial'
  const unitWidth =
    strokeWidth ??
    text
      .split('\n')
      .reduce((w, line) => Math.max(w, textAdvance(line, family, style?.bold, style?.italic)), 0)
  const metrics = strokeWidth === null ? CANVAS_METRICS : STROKE_METRICS

  const { p } = entity
  const justification = entity.type === 'TEXT' ? entity : null
  const hAlign = justification?.hAlign ?? 0
  const t = Math.tan((justification?.oblique ?? 0) * DEG)
  let h = entity.height || 1
  let wf = justification?.widthFactor || 1
  let rot = (entity.rot || 0) * DEG
  const p2 = hAlign === ALIGNED || hAlign === FIT ? justification?.p2 : undefined
  if (p2) {
    const length = Math.hypot(p2.x - p.x, p2.y - p.y)
    if (length > 1e-12) {
      rot = Math.atan2(p2.y - p.y, p2.x - p.x)
      if (unitWidth > 0 && hAlign === ALIGNED) h = length / (unitWidth * wf)
      else if (unitWidth > 0) wf = length / (unitWidth * h)
    }
  }
  const w = unitWidth * h * wf
  const cos = Math.cos(rot)
  const sin = Math.sin(rot)
  let o = { x: p.x, y: p.y }
  if (!p2) {
    const rise = baselineRise(hAlign, justification?.vAlign ?? 0, metrics) * h
    const along = -w * shareBefore(hAlign) + rise * t
    o = { x: p.x + along * cos - rise * sin, y: p.y + along * sin + rise * cos }
  }
  const fixed = p2 ? { x: o.x + (w / 2) * cos, y: o.y + (w / 2) * sin } : p
  return {
    o,
    rot,
    h,
    wf,
    w,
    top: metrics.top * h,
    desc: metrics.descent * h,
    t,
    stroke: strokeWidth !== null,
    xf: textMirror(justification?.genFlags ?? 0, rot, fixed),
  }
}

/** How much of the text's width lies before its alignment point. */
export function shareBefore(hAlign: number): 0 | 0.5 | 1 {
  if (hAlign === CENTER || hAlign === MIDDLE) return 0.5
  return hAlign === RIGHT ? 1 : 0
}

/** How far the baseline lies above the alignment point, as a fraction of the height. */
export function baselineRise(
  hAlign: number,
  vAlign: number,
  metrics: VerticalMetrics = CANVAS_METRICS,
): number {
  if (vAlign === 1) return metrics.descent
  if (vAlign === 2 || (hAlign === MIDDLE && vAlign === 0)) return -metrics.middle
  return vAlign === 3 ? -metrics.top : 0
}

/** The reflection (or, with both flags, half turn) that leaves `fixed` where it is. */
function textMirror(flags: number, rot: number, fixed: Point): Matrix | null {
  const kind = flags & (BACKWARD | UPSIDE_DOWN)
  if (!kind) return null
  const cos = Math.cos(2 * rot)
  const sin = Math.sin(2 * rot)
  let [a, b, c, d] = [-1, 0, 0, -1]
  if (kind === BACKWARD) [a, b, c, d] = [-cos, -sin, -sin, cos]
  else if (kind === UPSIDE_DOWN) [a, b, c, d] = [cos, sin, sin, -cos]
  const { x, y } = fixed
  return [a, b, c, d, x - a * x - c * y, y - b * x - d * y]
}

/** The corners of the text's box: bottom left, bottom right, top right, top left. */
export function textCorners(frame: TextFrame): [Point, Point, Point, Point] {
  const { o, rot, w, top, desc, t, xf } = frame
  const cos = Math.cos(rot)
  const sin = Math.sin(rot)
  const corner = (along: number, up: number): Point => {
    const x = along + up * t
    const placed = { x: o.x + x * cos - up * sin, y: o.y + x * sin + up * cos }
    if (!xf) return placed
    return {
      x: xf[0] * placed.x + xf[2] * placed.y + xf[4],
      y: xf[1] * placed.x + xf[3] * placed.y + xf[5],
    }
  }
  return [corner(0, -desc), corner(w, -desc), corner(w, top), corner(0, top)]
}
