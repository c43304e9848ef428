import { describe, expect, test } from 'vitest'
import { parseMText } from './mtext.ts'
import { type LayoutOptions, layoutMText } from './mtextLayout.ts'

const layout = (raw: string, height = 2.5, options: LayoutOptions = {}) =>
  layoutMText(parseMText(raw, { height }), options)
const textsOf = (lines: ReturnType<typeof layout>['lines']) =>
  lines.map(({ parts }) => parts.map((part) => ('text' in part ? part.text : '')).join(''))

test('a single line sits in its box', () => {
  const { lines, glyphs, ...box } = layout('Hello world')
  expect(box).toMatchObject({ width: 22, height: 2.5, x0: 0, y0: 0 })
  expect(lines[0].y).toBe(2.5)
  expect(glyphs.map(({ text }) => text)).toEqual(['Hello', ' ', 'world'])
})

test('lines break at spaces, which are dropped there', () => {
  const { lines } = layout('Hello world', 2.5, { width: 10, lineSpacing: 2 })
  expect(textsOf(lines)).toEqual(['Hello', 'world'])
  expect(lines.map(({ w, y }) => [w, y])).toEqual([
    [10, 2.5],
    [10, expect.closeTo(2.5 + (2 * 5 * 2.5) / 3)],
  ])
  expect(textsOf(layout('Incomprehensible', 2.5, { width: 1 }).lines)).toHaveLength(1)
})

test.each([
  [5, -11, -1.25],
  [9, -22, -2.5],
])('attachment %i moves the box', (attach, x0, y0) => {
  expect(layout('Hello world', 2.5, { attach })).toMatchObject({ x0, y0 })
})

test('a break at the very end adds a line: text attached at its bottom stands one higher', () => {
  const at = (raw: string) => layout(raw, 2, { attach: 7 }).lines[0].y
  expect(at('abc\\P')).toBeCloseTo(at('abc') - (5 * 2) / 3)
})

test('every line has a height: empty paragraphs, and spaces before a word too wide for the rest', () => {
  expect(layout('A\\P\\PB', 2).lines.map(({ h }) => h)).toEqual([2, 2, 2])
  const { lines, height } = layout('   Wide', 2, { width: 4 })
  expect(lines.map(({ h }) => h)).toEqual([2, 2])
  expect(Number.isFinite(height)).toBe(true)
})

test('a smaller run stands on the baseline, or is raised by its vertical alignment', () => {
  const baselines = (code: string) => layout(`{\\H5;A}${code}b`, 2).glyphs.map(({ y }) => y)
  expect(baselines('')).toEqual([5, 5])
  expect(baselines('\\A1;')[1]).toBeCloseTo(5 - 1.5)
  expect(baselines('\\A2;')[1]).toBeCloseTo(5 - 3)
})

describe('fractions', () => {
  test('with a bar', () => {
    const { glyphs, rules, lines } = layout('\\S1/2;', 3)
    const { y } = lines[0]
    expect(glyphs.map((glyph) => [glyph.text, glyph.h, glyph.y - y])).toEqual([
      ['1', 3, expect.closeTo(-2)],
      ['2', 3, expect.closeTo(2)],
    ])
    expect(rules).toMatchObject([{ x1: 0, x2: expect.closeTo(2.4), y: expect.closeTo(y - 1.5) }])
  })

  test('push their line down, and are centred with it', () => {
    const { lines, height } = layout('ab\\P\\A1;c\\S1/2;', 3)
    expect(lines.map(({ y }) => y)).toEqual([3, expect.closeTo(3 + 5 + 2)])
    expect(height).toBeCloseTo(3 + 5 + 2 + 2)
    const [c] = layout('\\A1;c\\S1/2;', 3, { attach: 5 }).glyphs
    expect(c.y).toBeCloseTo(1.5)
  })

  test('diagonal', () => {
    const { glyphs, lines } = layout('\\S1#2;', 2)
    expect(glyphs.map(({ text, x, y }) => [text, x, y - lines[0].y])).toEqual([
      ['1', 0, expect.closeTo(-0.9)],
      ['/', expect.closeTo(1.6), 0],
      ['2', expect.closeTo(3.2), expect.closeTo(0.9)],
    ])
  })
})

test('indents are in heights of the text after x, else in drawing units, and hold until others are set', () => {
  const { lines } = layout('\\pxi-3,l3,t3;1. aaaa bbbb\\P2. aaaa bbbb\\P\\pi1,l*;aa', 2, {
    width: 16,
  })
  expect(lines.map(({ x }) => x)).toEqual([0, 6, 0, 6, 1])
  expect(textsOf(lines)).toEqual(['1. aaaa', 'bbbb', '2. aaaa', 'bbbb', 'aa'])
})

test.each([
  ['at a stop, where the lines below begin', '\\pxi-3,l3,t3;1\tX Xaaa', [6, 6]],
  ['at the hanging indent before a farther stop', '\\pxi-1,l1,t2;1\tX', [2]],
  ['at the next of several stops, also in later paragraphs', '\\pt5,9;a\tX\tX\\Pa\tX', [5, 9, 5]],
  ['four blanks further past all stops', '\\pt1;a\tX', [8]],
  ['four blanks further where the stops ended', '\\pt5;a\\P\\ptz;a\tX', [8]],
  ['four blanks further where the stop lies outside the box', '\\pt13;a\tX', [8]],
  ['four blanks further where text would end at a stop', '\\pt4,r10;a\tX', [8]],
])('after a tab, text goes on %s', (_, raw, places) => {
  const { glyphs } = layout(raw, 2, { width: 12 })
  expect(glyphs.filter(({ text }) => text[0] === 'X').map(({ x }) => x)).toEqual(places)
})

test('200000 stops and tabs take seconds at most', () => {
  const started = process.cpuUsage()
  layout(`\\pt${'9,'.repeat(200000)};${'a\t'.repeat(200000)}`)
  expect(process.cpuUsage(started).user).toBeLessThan(10_000_000)
}, 60_000)

test.each([
  [9.45, 1],
  [9.35, 2],
])('the room beside the last letter of a line may lie outside a box %d wide', (width, lines) => {
  expect(layout('aaa bb', 2, { width }).lines).toHaveLength(lines)
})

test('underlines of neighbouring parts meet', () => {
  const { rules } = layout('\\La b', 2)
  expect(rules.map(({ x1, x2 }) => [x1, x2])).toEqual([
    [0, 1.6],
    [1.6, 3.2],
    [3.2, expect.closeTo(4.8)],
  ])
})
