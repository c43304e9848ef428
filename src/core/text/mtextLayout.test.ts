import { describe, expect, test } from 'vitest'
import { parseMText } from './mtext.ts'
import { type LayoutOptions, layoutMText } from './mtextLayout.ts'

const layout = (raw: string, height = 2.5, options: LayoutOptions = {}) =>
  layoutMText(parseMText(raw, { height }), options)
const textsOf = (lines: ReturnType<typeof layout>['lines']) =>
  lines.map(({ parts }) => parts.map((part) => ('text' in part ? part.text : '')).join(''))

test('a single line sits in its box', () => {
  const { lines, glyphs, ...box } = layout('Hello world')
  expect(box).toMatchObject({ width: 16.5, height: 2.875, x0: 0, y0: 0 })
  expect(lines[0].y).toBe(2.25)
  expect(glyphs.map(({ text }) => text)).toEqual(['Hello', ' ', 'world'])
})

test('lines break at spaces, which are dropped there', () => {
  const { lines } = layout('Hello world', 2.5, { width: 10, lineSpacing: 2 })
  expect(textsOf(lines)).toEqual(['Hello', 'world'])
  expect(lines.map(({ w, y }) => [w, y])).toEqual([
    [7.5, 2.25],
    [7.5, 8.5],
  ])
  expect(textsOf(layout('Incomprehensible', 2.5, { width: 1 }).lines)).toHaveLength(1)
})

test.each([
  [5, -8.25, -1.4375],
  [9, -16.5, -2.875],
])('attachment %i moves the box', (attach, x0, y0) => {
  expect(layout('Hello world', 2.5, { attach })).toMatchObject({ x0, y0 })
})

test('a break at the very end adds a line: text attached at its bottom stands one higher', () => {
  const at = (raw: string) => layout(raw, 2, { attach: 7 }).lines[0].y
  expect(at('abc\\P')).toBeCloseTo(at('abc') - 1.25 * 2)
})

test('every line has a height: empty paragraphs, and spaces before a word too wide for the rest', () => {
  expect(layout('A\\P\\PB', 2).lines.map(({ h }) => h)).toEqual([2, 2, 2])
  const { lines, height } = layout('   Wide', 2, { width: 4 })
  expect(lines.map(({ h }) => h)).toEqual([2, 2])
  expect(Number.isFinite(height)).toBe(true)
})

test('a smaller run stands on the baseline, or is raised by its vertical alignment', () => {
  const baselines = (code: string) => layout(`{\\H5;A}${code}b`, 2).glyphs.map(({ y }) => y)
  expect(baselines('')).toEqual([4.5, 4.5])
  expect(baselines('\\A1;')[1]).toBeCloseTo(4.5 - 3 * 0.45)
  expect(baselines('\\A2;')[1]).toBeCloseTo(4.5 - 3 * 0.9)
})

describe('fractions', () => {
  test('with a bar', () => {
    const { glyphs, rules, lines } = layout('\\S1/2;', 2)
    const { y } = lines[0]
    expect(glyphs.map((glyph) => [glyph.text, glyph.h, glyph.y - y])).toEqual([
      ['1', 1.4, expect.closeTo(-1.1)],
      ['2', 1.4, expect.closeTo(0.3)],
    ])
    expect(rules).toMatchObject([{ x1: 0, x2: expect.closeTo(0.84), y: expect.closeTo(y - 0.8) }])
  })

  test('diagonal', () => {
    const { glyphs, lines } = layout('\\S1#2;', 2)
    expect(glyphs.map(({ text, x, y }) => [text, x, y - lines[0].y])).toEqual([
      ['1', 0, expect.closeTo(-0.9)],
      ['/', expect.closeTo(0.84), 0],
      ['2', expect.closeTo(1.68), 0],
    ])
  })
})

test('a list item hangs: its wrapped lines start behind the marker', () => {
  const { lines } = layout('\\pxi-3,l3,t3;1. aaaa bbbb', 1, { width: 6 })
  expect(lines.map(({ x }) => x)).toEqual([0, 3])
  expect(textsOf(lines)).toEqual(['1. aaaa', 'bbbb'])
})

test('underlines of neighbouring parts meet', () => {
  const { rules } = layout('\\La b', 2)
  expect(rules.map(({ x1, x2 }) => [x1, x2])).toEqual([
    [0, 1.2],
    [1.2, 2.4],
    [2.4, expect.closeTo(3.6)],
  ])
})
