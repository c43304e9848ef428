import { expect, test } from 'vitest'
import {
  cleanRounds,
  defaultRound,
  isPassed,
  latestRevLabel,
  nextRevLabel,
  rememberRound,
  roundOf,
  useRound,
} from './rounds.ts'

test.each([
  [['Rev.00'], 'Rev.01'],
  [['R99'], 'R100'],
  [['Rev 1', 'rev_a'], 'Rev 2'],
  [['Rev.A', 'Rev.00'], 'Rev.01'],
  [['r-b'], 'r-c'],
  [['Rev.Z'], 'Rev.AA'],
  [['Rev.AA', 'Review 3'], 'Rev.01'],
])('after %j comes %s', (labels, next) => {
  expect(nextRevLabel(labels)).toBe(next)
})

test('of equal labels the first counts', () => {
  expect(latestRevLabel(['x', ' R02 ', 'Rev.02'])).toBe('R02')
})

test('a drawing stays in the round in which it was first used, until another is typed', () => {
  const markups = [{ rev: 'Rev.00', followUps: [{ rev: 'Rev.01' }] }]
  expect(defaultRound([])).toBe('Rev.00')
  expect(defaultRound(markups)).toBe('Rev.02')
  const passed = ['Rev.00', 'R1', 'Rev.02', 'Rev.A', 'Tender'].filter((round) =>
    isPassed(round, markups),
  )
  expect(passed).toEqual(['Rev.00'])
  let list = useRound([], 'p:a', 'Rev.02')
  list = useRound(list, 'p:a', 'Rev.03')
  expect(roundOf(list, 'p:a', 'Rev.09', '')).toBe('Rev.02')
  expect(rememberRound(list, 'p:a', ' ')).toEqual([])
  expect(roundOf([], '', 'Rev.09', 'Rev.01')).toBe('Rev.09')
})

test('stored rounds are read for what is sound in them', () => {
  const many = Array.from({ length: 250 }, (_, i) => [`k${i}`, 'R1'])
  expect(cleanRounds(many).length).toBe(200)
  expect(cleanRounds({})).toEqual([])
  const stored = [['a', 'R1'], ['b', 'x'.repeat(25)], [1, 'R1'], ['c', ' '], null, ['a', 'R2']]
  expect(cleanRounds(stored)).toEqual([
    ['b', 'x'.repeat(20)],
    ['a', 'R2'],
  ])
})
