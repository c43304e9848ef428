import { afterEach, describe, expect, test } from 'vitest'
import { addTextStyle, newDocument } from '../model/document.ts'
import { makeText } from '../model/entities.ts'
import type { Point } from '../model/types.ts'
import { setTextMeasure, textAdvance, textCorners, textFrame } from './metrics.ts'

const at = (x: number, y: number): Point => ({ x, y })
const doc = newDocument()
addTextStyle(doc, { name: 'STROKES', font: 'romans.shx' })

afterEach(() => setTextMeasure(null))

test('without a canvas every character counts the same, a surrogate pair once', () => {
  expect(textAdvance('abc', 'Arial')).toBeCloseTo(1.8)
  expect(textAdvance('abc', 'Arial', true)).toBeCloseTo(1.98)
  expect(textAdvance('😀😀', 'Arial')).toBeCloseTo(1.2)
})

test('a new measure replaces every remembered width', () => {
  setTextMeasure((text) => text.length)
  expect(textAdvance('abc', 'Arial')).toBe(3)
  setTextMeasure((text) => text.length * 2)
  expect(textAdvance('abc', 'Arial')).toBe(6)
})

describe('the baseline starts', () => {
  // Four characters 2 high are 4.8 wide.
  test.each([
    ['left', { hAlign: 0, vAlign: 0 }, 10, 20],
    ['centre and bottom', { hAlign: 1, vAlign: 1 }, 7.6, 20.4],
    ['right and top', { hAlign: 2, vAlign: 3 }, 5.2, 18.4],
    ['middle', { hAlign: 4, vAlign: 0 }, 7.6, 19.3],
    ['middle and top', { hAlign: 4, vAlign: 3 }, 7.6, 18.4],
    ['turned', { hAlign: 2, vAlign: 2, rot: 90 }, 10.7, 15.2],
    ['aligned without a second point', { hAlign: 3, vAlign: 3 }, 10, 18.4],
  ])('%s', (_, options, x, y) => {
    const { o } = textFrame(makeText(at(10, 20), 2, 'abcd', options), doc)
    expect(o.x).toBeCloseTo(x)
    expect(o.y).toBeCloseTo(y)
  })
})

test('text between two points is fitted by height or by width', () => {
  setTextMeasure(() => 5)
  const between = (hAlign: number, p2: Point) =>
    textFrame(makeText(at(0, 0), 1, 'x', { hAlign, p2, rot: 30 }), doc)
  expect(between(3, at(10, 0))).toMatchObject({ h: 2, wf: 1, rot: 0, w: 10, o: at(0, 0) })
  expect(between(5, at(10, 0))).toMatchObject({ h: 1, wf: 2, rot: 0, w: 10, o: at(0, 0) })
  expect(between(3, at(0, 0))).toMatchObject({ h: 1, wf: 1, rot: Math.PI / 6 })
})

test('only one line that the stroke font covers takes its metrics', () => {
  const isStroke = (text: string, ui = false) =>
    textFrame({ ...makeText(at(0, 0), 1, text, { style: 'strokes' }), ui }, doc).stroke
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
  const frame = textFrame(makeText(at(3, 4), 2, 'ab', { hAlign: 2, vAlign: 3, oblique: 45 }), doc)
  const [, , topRight] = textCorners(frame)
  expect(topRight.x).toBeCloseTo(3)
  expect(topRight.y).toBeCloseTo(4)
})

test.each([
  [2, -2.4, 1.6],
  [4, 2.4, -1.6],
  [6, -2.4, -1.6],
])('generation flag %i mirrors the box about the insertion point', (genFlags, x, y) => {
  const corners = textCorners(textFrame(makeText(at(0, 0), 2, 'ab', { genFlags }), doc))
  expect(corners[2].x).toBeCloseTo(x)
  expect(corners[2].y).toBeCloseTo(y)
})
