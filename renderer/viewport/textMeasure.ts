/**
 * Has texts measured with the fonts in which the canvas writes them. The browser shapes a text word by
 * word, so the words' widths add up; and words repeat where whole texts don't.
 */
import { mtextFont } from '../../src/core/scene/draw/canvasText.ts'
import { ARIAL_CAPITALS, setTextMeasure } from '../../src/core/text/metrics.ts'

const MEASURED_PX = 100
/** Larger capitals are no longer measured as they are; smaller ones are rounded too much. */
const CAPITALS_PX = 250
const MAX_WORDS = 50000
/** What other programs take for the capitals of Times New Roman. */
const TIMES_CAPITALS = 0.68
/** The reader thread measures as well, and has no page. */
const context = new OffscreenCanvas(1, 1).getContext('2d')!
context.fontKerning = 'none'

/** Widths in the font that was asked for last. */
const words = new Map<string, number>()
let current = ''

setTextMeasure({ width, capitals })

function width(text: string, font: string, bold: boolean, italic: boolean): number {
  const wanted = mtextFont({ font, bold, italic }, MEASURED_PX, 'Arial')
  if (wanted !== current || words.size > MAX_WORDS) {
    context.font = wanted
    current = wanted
    words.clear()
  }
  const parts = text.split(' ')
  let width = (parts.length - 1) * widthOf(' ')
  for (const part of parts) width += widthOf(part)
  return width / MEASURED_PX
}

/**
 * What stands in for Arial, and so for every font that is missing, has Arial's widths but may have lower capitals:
 * made as high as Arial's, text would be too wide.
 */
function capitals(font: string, bold: boolean, italic: boolean): number {
  const height = capitalHeight(font, bold, italic)
  if (height === capitalHeight('Arial', bold, italic)) return Math.max(height, ARIAL_CAPITALS)
  return /^times new roman$/i.test(font) ? TIMES_CAPITALS : height
}

/** The box around a letter is one of whole pixels: on average, half a pixel too high. */
function capitalHeight(font: string, bold: boolean, italic: boolean): number {
  current = ''
  context.font = mtextFont({ font, bold, italic }, CAPITALS_PX, 'Arial')
  const { actualBoundingBoxAscent: top, actualBoundingBoxDescent: bottom } =
    context.measureText('H')
  return (top - bottom - 0.5) / CAPITALS_PX
}

/** Numbers seldom repeat, but their digits do. */
const NUMBER = /^[\d.,+-]{3,}$/

function widthOf(word: string): number {
  if (!NUMBER.test(word)) return word ? measured(word) : 0
  let width = 0
  for (const digit of word) width += measured(digit)
  return width
}

function measured(text: string): number {
  let width = words.get(text)
  if (width === undefined) {
    width = context.measureText(text).width
    words.set(text, width)
  }
  return width
}
