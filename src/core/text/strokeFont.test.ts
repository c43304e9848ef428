import { expect, test } from 'vitest'
import { DESCENT } from './metrics.ts'
import { parseMText } from './mtext.ts'
import {
  gdtModel,
  isGdtFont,
  shxSubstitute,
  strokeAdvance,
  strokeLayout,
  strokeTop,
} from './strokeFont.ts'

test.each([
  ['romans.shx', true],
  ['C:\\Fonts\\ROMANS.SHX', true],
  ['ROMANS', true],
  ['mytext.shx', true],
  ['greek.shx', true],
  ['romans.ttf', false],
  ['arial', false],
  ['Arial.ttf', false],
  ['gdt.shx', false],
  ['amgdt', false],
  ['syastro.shx', false],
  ['greekc.shx', false],
  ['gothicg.shx', false],
])('%s is drawn with strokes: %s', (font, isStroke) => {
  expect(shxSubstitute(font) !== null).toBe(isStroke)
})

test('every printable character lies within its bounds, capitals on the baseline and at full height', () => {
  for (let code = 33; code < 127; code++) {
    const character = String.fromCharCode(code)
    const { strokes, width } = strokeLayout(character, 21)!
    const xs = strokes.flatMap((stroke) => stroke.filter((_, i) => i % 2 === 0))
    const ys = strokes.flatMap((stroke) => stroke.filter((_, i) => i % 2 === 1))
    expect(Math.min(...xs), character).toBeGreaterThanOrEqual(0)
    expect(Math.max(...xs), character).toBeLessThanOrEqual(width)
    expect(Math.min(...ys), character).toBeGreaterThanOrEqual(-21 * DESCENT)
    expect(Math.max(...ys), character).toBeLessThanOrEqual(21 * strokeTop(character))
    if (!/[A-Z]/.test(character)) continue
    expect([Math.min(...ys), Math.max(...ys)], character).toEqual([character === 'Q' ? -2 : 0, 21])
  }
})

test('a line is as wide as its characters and their tracking', () => {
  expect(strokeLayout('°', 21)?.width).toBe(10)
  expect(strokeLayout('°°', 21, 1.5)?.width).toBe(30)
  expect(strokeLayout('Ab 1', 2.5)?.width).toBeCloseTo(strokeAdvance('Ab 1')! * 2.5)
  for (const text of ['', '\u00ad'])
    expect(strokeLayout(text, 1)).toEqual({ strokes: [], width: 0 })
  expect(strokeLayout('é', 1)).toBeNull()
})

test('letters of fonts of symbols show these, run by run', () => {
  const fonts = ['x/AMGDT.SHX', 'gdt.ttf', 'AIGDT']
  expect([...fonts, 'gdtx', 'Arial'].filter(isGdtFont)).toEqual(fonts)
  const shown = (raw: string, styleIsGdt: boolean) =>
    gdtModel(parseMText(raw), styleIsGdt).paras[0].runs.map((run) => 'text' in run && run.text)
  expect(shown('n{\\Fgdt;n0.5 oA}', false)).toEqual(['n', '⌀0.5 oA'])
  expect(shown('n{\\fArial;n}', true)).toEqual(['⌀', 'n'])
  expect(shown('W{\\fSymbol|b0|i0|c2|p18;·W °}', false)).toEqual(['W', '•Ω °'])
})
