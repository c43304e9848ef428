import { expect, test } from 'vitest'
import type { PatternLine } from '../model/types.ts'
import { hatchFamilies } from './hatchFamilies.ts'

const bbox = { minx: 0, miny: 0, maxx: 30, maxy: 40 }
const line = (
  spacing: number,
  dashes: number[] = [],
  offset = { x: 0, y: spacing },
): PatternLine => ({
  angle: 0,
  base: { x: 0.25, y: 0 },
  offset,
  dashes,
})

test('the lines cover the hatch, and their dashes start where the pattern does', () => {
  const [family] = hatchFamilies({ bbox, lines: [line(10, [2, -1])] })!
  expect(family.dashes).toEqual([2, 1])
  expect(family.segs.map(([, y]) => y)).toEqual(expect.arrayContaining([0, 10, 20, 30, 40]))
  for (const [x0, , x1] of family.segs) {
    expect(x0).toBeLessThanOrEqual(0)
    expect(x1).toBeGreaterThanOrEqual(30)
    expect((x0 - 0.25) / 3).toBeCloseTo(Math.round((x0 - 0.25) / 3))
  }
})

test.each([
  ['begins with a gap', [-1, 2], 1],
  ['begins within a dash', [0.5, -1, 1.5], 1.5],
])('dashes are in place where a pattern %s', (_, pattern, first) => {
  const [family] = hatchFamilies({ bbox, lines: [line(10, pattern)] })!
  expect(family.dashes).toEqual([2, 1])
  const periods = (family.segs[0][0] - 0.25 - first) / 3
  expect(periods).toBeCloseTo(Math.round(periods))
})

test('lines that lie on each other fill nothing', () => {
  expect(hatchFamilies({ bbox, lines: [line(0, [], { x: 5, y: 0 })] })).toEqual([])
})

test('too many lines are none at all, in one family or in all of them together', () => {
  expect(hatchFamilies({ bbox, lines: [line(0.01)] })).toBeNull()
  const dense = line(0.02)
  expect(hatchFamilies({ bbox, lines: [dense] })![0].segs.length).toBeGreaterThan(2000)
  expect(hatchFamilies({ bbox, lines: new Array(10_000).fill(dense) })).toBeNull()
})
