/*
 * Checks how right-to-left text is reordered, mostly from raw MText through parsing and layout to
 * the moved glyphs and their underlines. Two tests give `visualOrder` bare levels instead. Every
 * UTF-16 unit counts as 0.6 wide, so places can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { reorderLines, reorderRules, visualOrder } from './bidi.ts'
import { parseMText } from './mtext.ts'
import { layoutMText } from './mtextLayout.ts'

const reordered = (raw: string) => {
  const layout = layoutMText(parseMText(raw))
  const glyphs = reorderLines(layout.glyphs, (text) => text.length * 0.6)
  // The rules need the glyphs that `reorderLines` returned: only those pieces know by `src` where
  // they were before.
  return { layout, glyphs, rules: reorderRules(layout.rules, glyphs) }
}
/**
 * Moved pieces keep their reading order in the list, so their order on the line shows only in x.
 */
const readAcross = (glyphs: { text: string; x: number }[]) =>
  [...glyphs].sort((a, b) => a.x - b.x).map(({ text }) => text)

test('runs turn around from the highest level down', () => {
  // Level 2 turns "de" around, giving "abcedfg"; level 1 then turns "bcedf" around, which puts
  // "de" back in order.
  const items = [...'abcdefg'].map((name, i) => ({ name, level: [0, 1, 1, 2, 2, 1, 0][i] }))
  expect(
    visualOrder(items)
      .map(({ name }) => name)
      .join(''),
  ).toBe('afdecbg')
})

test('digits stand to the left of the Arabic word before them', () => {
  const { glyphs } = reordered('\u0645\u0631\u062d\u0628\u0627 42')
  expect(readAcross(glyphs)).toEqual(['42', ' ', '\u0645\u0631\u062d\u0628\u0627'])
})

test('text after a tab stays at its stop', () => {
  const { glyphs } = reordered('\\pt9;\t\u05d0 \u05d1')
  // The tab keeps its width of 9, and the two letters after it change places, so the last one read
  // starts at the stop.
  expect(glyphs.find(({ text }) => text === '\u05d1')!.x).toBe(9)
})

test('an emoji between Hebrew words stays between them, and they change places', () => {
  const { glyphs } = reordered('\u05d0 \u{1f600} \u05d1')
  expect(readAcross(glyphs).join('')).toBe('\u05d1 \u{1f600} \u05d0')
})

test('a line of many words is no harder than a short one', () => {
  const items = Array.from({ length: 300_000 }, () => ({ level: 1 }))
  expect(visualOrder(items)[0]).toBe(items.at(-1))
})

test('Latin lines and lines with a fraction keep their glyphs', () => {
  for (const raw of ['abc 42', '\u05d0\u05d1 \\S1/2; \u05d2']) {
    const { layout, glyphs, rules } = reordered(raw)
    // Identity, not equality: with no line reordered, the lists given come back themselves.
    expect(glyphs).toBe(layout.glyphs)
    expect(rules).toBe(layout.rules)
  }
})

test('an underline follows its word, also beside Latin ones', () => {
  const { glyphs, rules } = reordered('{\\L\u05d0\u05d1} \u05d2\u05d3\u05d4 {\\Lab}')
  const word = glyphs.find(({ text }) => text === '\u05d0\u05d1')!
  // The three letters of the second word and a space now stand before it.
  expect(word.x).toBeCloseTo(4 * 0.6)
  const latin = glyphs.find(({ text }) => text.endsWith('ab'))!
  expect(rules).toMatchObject([word, latin].map(({ x, w }) => ({ x1: x, x2: x + w! })))
})
