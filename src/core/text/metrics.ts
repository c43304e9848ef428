/**
 * How large text is: its height is that of its capitals, whatever the font. All that draws, plots or frames
 * text asks here. Fonts are measured by the canvas that the window registers, the stroke font by its own
 * strokes; without a canvas an estimate serves.
 */
import { DEG } from '../geometry/matrix.ts'
import { textStyleOf } from '../model/document.ts'
import type { Document, Matrix, MTextEntity, Point, TextEntity } from '../model/types.ts'
import { mtextPlain } from './mtext.ts'
import { codePoints, textPlain } from './plainText.ts'
import { gdtText, isGdtFont, shxSubstitute, strokeAdvance } from './strokeFont.ts'

/** What a canvas tells of a font, all at font size 1. */
export interface FontMeasure {
  /** The advance width of a text. */
  width(text: string, family: string, bold: boolean, italic: boolean): number
  /** The height of capitals. */
  capitals(family: string, bold: boolean, italic: boolean): number
}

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

/** How deep descenders go, as a share of the height. */
export const DESCENT = 1 / 3
/** From one line to the next, as a share of the height. */
export const LINE_PITCH = 5 / 3

export const CENTER = 1
const RIGHT = 2
const ALIGNED = 3
export const MIDDLE = 4
const FIT = 5

export const BACKWARD = 2
export const UPSIDE_DOWN = 4

/** The height of Arial's capitals at size 1. */
export const ARIAL_CAPITALS = 0.716
const USUAL_SIZE = 1 / ARIAL_CAPITALS
/** How wide a letter is for its height, where it can't be measured. */
export const LETTER_WIDTH = 0.8
const BOLDER = 1.1

const MAX_WIDTHS = 50000
let registered: FontMeasure | null = null

interface Face {
  readonly family: string
  readonly bold: boolean
  readonly italic: boolean
  /** With capitals 1 high. */
  readonly size: number
  readonly widths: Map<string, number>
}

const faces = new Map<string, Face>()
/** Texts in one font mostly come together. */
let last: Face | null = null

/** Registers the canvas measure; null goes back to the estimate. */
export function setTextMeasure(measure: FontMeasure | null): void {
  registered = measure
  faces.clear()
  last = null
}

function faceOf(measure: FontMeasure, family: string, bold: boolean, italic: boolean): Face {
  if (last?.family === family && last.bold === bold && last.italic === italic) return last
  const key = `${bold ? 1 : 0}${italic ? 1 : 0}${family}`
  let face = faces.get(key)
  if (!face) {
    const capitals = measure.capitals(family, bold, italic)
    // A font of symbols may have none.
    const size = capitals > 0 ? 1 / capitals : USUAL_SIZE
    face = { family, bold, italic, size, widths: new Map() }
    faces.set(key, face)
  }
  last = face
  return face
}

/** The size that a font is set in for text 1 high. */
export function fontSize(family: string, bold = false, italic = false): number {
  return registered ? faceOf(registered, family, bold, italic).size : USUAL_SIZE
}

/** The advance width of a text 1 high. */
export function textAdvance(text: string, family: string, bold = false, italic = false): number {
  if (!registered) return codePoints(text) * LETTER_WIDTH * (bold ? BOLDER : 1)
  const { size, widths } = faceOf(registered, family, bold, italic)
  let width = widths.get(text)
  if (width === undefined) {
    width = registered.width(text, family, bold, italic) * size
    if (widths.size > MAX_WIDTHS) widths.clear()
    widths.set(text, width)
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
    const rise = baselineRise(hAlign, justification?.vAlign ?? 0) * h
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
    top: h,
    desc: DESCENT * h,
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
export function baselineRise(hAlign: number, vAlign: number): number {
  if (vAlign === 1) return DESCENT
  if (vAlign === 2 || (hAlign === MIDDLE && vAlign === 0)) return -0.5
  return vAlign === 3 ? -1 : 0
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
