/**
 * Writes text items with canvas fonts, in screen space at the item's point. Letters stand as far apart as they are
 * wide, without kerning: so do those of the programs that drawings come from.
 */
import { DEG } from '../../geometry/matrix.ts'
import { runColor } from '../../model/colors.ts'
import { fontSize, LETTER_WIDTH } from '../../text/metrics.ts'
import type { LaidOutGlyph } from '../../text/mtextLayout.ts'
import { alignedShare, baselineOf, letterSpacing, ruleWidth, shownLayout } from '../drawn/texts.ts'
import type { TextItem } from '../sceneItems.ts'
import type { DrawingContext } from './drawingContext.ts'
import { colourOn } from './strokeLook.ts'

/** Lower text is drawn as bars. */
export const READABLE_PX = 2

/** Browsers write no larger; beyond it the canvas is scaled instead. */
const MAX_FONT_PX = 2000

interface Face {
  font: string | null
  bold?: boolean
  italic?: boolean
}

/** A canvas font description. Names come from drawings: what could end the quoted name is left out. */
export function mtextFont({ font, bold, italic }: Face, px: number, fallback: string): string {
  const name = printable(font || fallback) || 'Arial'
  const face = `${italic ? 'italic ' : ''}${bold ? 'bold ' : ''}${px}px`
  return `${face} "${name}", ${standIns(name)}, "Segoe UI", sans-serif`
}

const NARROW = /narrow|condensed|^swis721 \w*cn/i

/** What to write a text in where its font is missing: narrow letters in place of narrow ones, if there are any. */
export function standIns(font: string): string {
  return NARROW.test(font) ? 'Liberation Sans Narrow, Arial' : 'Arial'
}

function printable(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go
  return name.replace(/["\\\u0000-\u001f\u007f]/g, '').trim()
}

/** Sets the font for text `px` high and returns by how much the canvas must be scaled to reach it. */
function setFont(canvas: DrawingContext, face: Face, px: number, fallback: string): number {
  const wanted = px * fontSize(face.font || fallback, face.bold, face.italic)
  const size = Math.min(wanted, MAX_FONT_PX)
  canvas.fontKerning = 'none'
  canvas.font = mtextFont(face, size, fallback)
  return wanted / size
}

/** Writes a TEXT; `x` and `y` are where its point lies on the screen. */
export function drawText(
  canvas: DrawingContext,
  item: TextItem,
  x: number,
  y: number,
  zoom: number,
  colour: string,
): void {
  const px = item.h * zoom
  canvas.save()
  canvas.translate(x, y)
  canvas.rotate(-item.rot)
  const { font, bold, italic } = item
  const scale = setFont(canvas, { font, bold, italic }, px, 'Arial')
  canvas.scale(item.wf * scale, scale)
  canvas.fillStyle = colour
  canvas.direction = 'ltr'
  canvas.textBaseline = 'alphabetic'
  canvas.textAlign = ALIGNMENTS[alignedShare(item) * 2]
  item.lines.forEach((line, i) => {
    canvas.fillText(line, 0, (baselineOf(item, i) * zoom) / scale)
  })
  canvas.restore()
}

const ALIGNMENTS = ['left', 'center', 'right']

/** Writes an MTEXT; `x` and `y` are where its insertion point lies on the screen. */
export function drawMText(
  canvas: DrawingContext,
  item: TextItem,
  x: number,
  y: number,
  zoom: number,
  colour: string,
  isDark: boolean,
): void {
  canvas.save()
  const { glyphs, rules } = shownLayout(item)
  canvas.translate(x, y)
  canvas.rotate(-item.rot)
  canvas.textBaseline = 'alphabetic'
  canvas.textAlign = 'left'
  const colourOf = (color: LaidOutGlyph['color']): string => {
    const own = runColor(color, item.style)
    return own ? colourOn(isDark, own) : colour
  }
  const tiny: LaidOutGlyph[] = []
  for (const glyph of glyphs) {
    if (glyph.h * zoom < READABLE_PX) {
      tiny.push(glyph)
      continue
    }
    canvas.fillStyle = colourOf(glyph.color)
    drawGlyph(canvas, glyph, zoom, item.font)
  }
  if (tiny.length) drawBars(canvas, tiny, zoom, colourOf)
  for (const rule of rules) {
    canvas.beginPath()
    canvas.moveTo(rule.x1 * zoom, rule.y * zoom)
    canvas.lineTo(rule.x2 * zoom, rule.y * zoom)
    canvas.strokeStyle = colourOf(rule.color)
    canvas.lineWidth = Math.max(1, ruleWidth(rule) * zoom)
    canvas.stroke()
  }
  canvas.restore()
}

/** Stands for text too small to be read: what stands side by side is one bar, a pixel high. */
function drawBars(
  canvas: DrawingContext,
  glyphs: readonly LaidOutGlyph[],
  zoom: number,
  colourOf: (color: LaidOutGlyph['color']) => string,
): void {
  const opacity = canvas.globalAlpha
  canvas.globalAlpha = opacity / 2
  let [left, right, y] = [0, 0, 0]
  let colour = ''
  const draw = (): void => {
    if (right === left) return
    canvas.fillStyle = colour
    canvas.fillRect(left * zoom, y * zoom - 1, (right - left) * zoom, 1)
  }
  for (const glyph of glyphs) {
    const own = colourOf(glyph.color)
    const isBeside = Math.abs(glyph.x - right) * zoom < 0.1
    if (!isBeside || glyph.y !== y || own !== colour) {
      draw()
      left = glyph.x
      y = glyph.y
      colour = own
    }
    right = glyph.x + (glyph.w ?? glyph.text.length * glyph.h * LETTER_WIDTH)
  }
  draw()
  canvas.globalAlpha = opacity
}

function drawGlyph(
  canvas: DrawingContext,
  glyph: LaidOutGlyph,
  zoom: number,
  family: string,
): void {
  const px = glyph.h * zoom
  canvas.save()
  canvas.translate(glyph.x * zoom, glyph.y * zoom)
  if (glyph.oblique) canvas.transform(1, 0, -Math.tan(glyph.oblique * DEG), 1, 0, 0)
  const scale = setFont(canvas, glyph, px, family)
  canvas.scale((glyph.wf || 1) * scale, scale)
  if (glyph.track && glyph.track !== 1) {
    canvas.letterSpacing = `${(letterSpacing(glyph) * zoom) / scale}px`
  }
  canvas.direction = (glyph.level ?? 0) % 2 ? 'rtl' : 'ltr'
  canvas.fillText(glyph.text, 0, 0)
  canvas.restore()
}
