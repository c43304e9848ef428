/*
 * Checks the size, width, frame and corners of text, partly with the estimate of 0.8 per character
 * and partly with a made-up font measure. The measure is state of the module that the tests share,
 * so it is reset after each one. Expected numbers follow from the text's height and these simple
 * widths.
 */
import { afterEach, describe, expect, test } from 'vitest'
import { addTextStyle, newDocument } from '../model/document.ts'
import { makeText } from '../model/entities.ts'
import type { Point } from '../model/types.ts'
import { fontSize, setTextMeasure, textAdvance, textCorners, textFrame } from './metrics.ts'

const at = (x: number, y: number): Point => ({ x, y })
const doc = newDocument()
addTextStyle(doc, { name: 'STROKES', font: 'romans.shx' })

afterEach(() => setTextMeasure(null))

test('without a canvas every character counts the same, a surrogate pair once', () => {
  expect(textAdvance('abc', 'Arial')).toBeCloseTo(2.4)
  // Bold is a tenth wider: 3 × 0.8 × 1.1.
  expect(textAdvance('abc', 'Arial', true)).toBeCloseTo(2.64)
  expect(textAdvance('😀😀', 'Arial')).toBeCloseTo(1.6)
})

/** At size 1, a letter is `width` wide and a capital `height` high. */
const letters = (width: number, height: number) =>
  setTextMeasure({ width: (text) => width * text.length, capitals: () => height })

test('text is as high as its capitals, in each font; a new measure replaces all that is known', () => {
  letters(0.5, 0.5)
  // Capitals 0.5 high need size 2, and three letters of 0.5 are then 3 wide.
  expect([fontSize('Low'), textAdvance('abc', 'Low')]).toEqual([2, 3])
  // The same font name again, so a size or width kept from the first measure would show.
  letters(0.5, 0.8)
  expect([fontSize('Low'), textAdvance('abc', 'Low')]).toEqual([1.25, 1.875])
  // Without capitals the size falls back to that of Arial, 1 / 0.716.
  letters(0.5, 0)
  expect(fontSize('Symbols')).toBeCloseTo(1.4, 1)
})

describe('the baseline starts', () => {
  // Four characters 2 high are 6.4 wide.
  test.each([
    ['left', { hAlign: 0, vAlign: 0 }, 10, 20],
    ['centre and bottom', { hAlign: 1, vAlign: 1 }, 6.8, 20 + 2 / 3],
    ['right and top', { hAlign: 2, vAlign: 3 }, 3.6, 18],
    ['middle', { hAlign: 4, vAlign: 0 }, 6.8, 19],
    ['middle and top', { hAlign: 4, vAlign: 3 }, 6.8, 18],
    ['turned', { hAlign: 2, vAlign: 2, rot: 90 }, 11, 13.6],
    ['aligned without a second point', { hAlign: 3, vAlign: 3 }, 10, 18],
  ])('%s', (_, options, x, y) => {
    // In the turned case the text runs upwards: its whole width of 6.4 lies below the point, so y
    // is 13.6, and half its height moves the baseline from x = 10 to 11.
    const { o } = textFrame(makeText(at(10, 20), 2, 'abcd', options), doc)
    expect(o.x).toBeCloseTo(x)
    expect(o.y).toBeCloseTo(y)
  })
})

test('text between two points is fitted by height or by width', () => {
  letters(5, 1)
  // The letter is 5 wide at height 1 and has 10 to fill: Aligned doubles the height, Fit the width
  // factor. The direction of the points replaces the 30 degrees, unless both points coincide.
  const between = (hAlign: number, p2: Point) =>
    textFrame(makeText(at(0, 0), 1, 'x', { hAlign, p2, rot: 30 }), doc)
  expect(between(3, at(10, 0))).toMatchObject({ h: 2, wf: 1, rot: 0, w: 10, o: at(0, 0) })
  expect(between(5, at(10, 0))).toMatchObject({ h: 1, wf: 2, rot: 0, w: 10, o: at(0, 0) })
  expect(between(3, at(0, 0))).toMatchObject({ h: 1, wf: 1, rot: Math.PI / 6 })
})

test('only one line that the stroke font covers is drawn with it', () => {
  const isStroke = (text: string, ui = false) =>
    textFrame({ ...makeText(at(0, 0), 1, text, { style: 'strokes' }), ui }, doc).stroke
  // In turn: covered by the font, a letter it lacks, a line break written as character code 10,
  // and a label that must use a canvas font.
  expect([isStroke('A%%d'), isStroke('É'), isStroke('a%%010b'), isStroke('A', true)]).toEqual([
    true,
    false,
    false,
    false,
  ])
})

test('a text whose style is missing looks as in the standard one', () => {
  const own = newDocument()
  addTextStyle(own, { name: 'STANDARD', font: 'romans.shx' })
  expect(textFrame(makeText(at(0, 0), 1, 'A', { style: 'GONE' }), own).stroke).toBe(true)
})

test('a slanted text justified to its top right has that corner on its point', () => {
  // At 45 degrees the top leans right by the full height of 2, so the baseline has to start at 3 -
  // 3.2 - 2 = -2.2.
  const frame = textFrame(makeText(at(3, 4), 2, 'ab', { hAlign: 2, vAlign: 3, oblique: 45 }), doc)
  const [, , topRight] = textCorners(frame)
  expect(topRight.x).toBeCloseTo(3)
  expect(topRight.y).toBeCloseTo(4)
})

test.each([
  [2, -3.2, 2],
  [4, 3.2, -2],
  [6, -3.2, -2],
])('generation flag %i mirrors the box about the insertion point', (genFlags, x, y) => {
  // Unmirrored, the top right corner would be at (3.2, 2); flag 2 turns the sign of x, flag 4 that
  // of y, and 6 both.
  const corners = textCorners(textFrame(makeText(at(0, 0), 2, 'ab', { genFlags }), doc))
  expect(corners[2].x).toBeCloseTo(x)
  expect(corners[2].y).toBeCloseTo(y)
})
