import { expect, it } from 'vitest'
import { cleanPatterns, mergePatterns, SETTINGS_MAX } from './keptPatterns.ts'
import type { LoadedPattern } from './patFile.ts'

const line = { angle: 45, base: [0, 0], delta: [0, 1], dashes: [1, -1] }

function pattern(name: string, lines = 1): LoadedPattern {
  const family = {
    angle: 0,
    base: [0, 0],
    delta: [0, 1],
    dashes: new Array(64).fill(12.5),
  } as const
  return { name, description: '', units: null, type: null, lines: Array(lines).fill(family) }
}

it('takes of a stored list what makes sense', () => {
  const stored = [
    { name: ' brick ', units: 5, lines: [line, { ...line, delta: [0, 0] }, null] },
    { name: 'FLAT', lines: [{ ...line, delta: [0, 0] }] },
    { name: 'LONG', lines: [{ ...line, dashes: new Array(65).fill(1) }] },
    { name: ' ', lines: [line] },
    null,
  ]
  expect(cleanPatterns(stored)).toEqual([
    { name: 'BRICK', description: '', units: null, type: null, lines: [line] },
  ])
  expect(cleanPatterns({ length: 1 })).toEqual([])
})

it('refuses a pattern that alone is too large, and keeps the others', () => {
  const old = pattern('OLD')
  const merged = mergePatterns([old], [pattern('OLD', 256), pattern('NEW')])
  expect(merged.tooLarge.map(({ name }) => name)).toEqual(['OLD'])
  expect([merged.patterns.map(({ name }) => name), merged.dropped]).toEqual([['OLD', 'NEW'], []])
  expect(merged.patterns[0]).toBe(old)
})

it('drops the oldest until the list fits, to the character', () => {
  const loaded = ['A', 'B', 'C'].map((name) => pattern(name, 55))
  const { patterns, dropped } = mergePatterns(loaded, [pattern('A', 56)])
  expect(dropped.map(({ name }) => name)).toEqual(['B'])
  expect(patterns.map(({ name }) => name)).toEqual(['C', 'A'])
  const left = SETTINGS_MAX - JSON.stringify(patterns).length
  const filler = { ...pattern('D', 1), lines: [], description: '' }
  filler.description = 'x'.repeat(left - JSON.stringify(filler).length - 1)
  expect(mergePatterns(patterns, [filler]).dropped).toEqual([])
  filler.description += 'x'
  expect(mergePatterns(patterns, [filler]).dropped.length).toBe(1)
})
