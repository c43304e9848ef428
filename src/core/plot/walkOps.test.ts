import { expect, test } from 'vitest'
import { walkOps } from './walkOps.ts'

function walked(ops: number[]): [skipped: number, ...steps: string[]] {
  const steps: string[] = []
  const rounded = (...numbers: number[]) => numbers.map((n) => Number(n.toFixed(3)) + 0).join(' ')
  const skipped = walkOps(ops, {
    moveTo: (x, y) => steps.push(`M ${rounded(x, y)}`),
    lineTo: (x, y) => steps.push(`L ${rounded(x, y)}`),
    close: () => steps.push('Z'),
    arc: (_, p0, p1) => steps.push(`A ${rounded(p0.x, p0.y, p1.x, p1.y)}`),
  })
  return [skipped, ...steps]
}

test.each([
  ['starts with a move whatever comes first', [1, 5, 5, 1, 6, 5], 0, 'M 5 5, L 6 5'],
  [
    'resumes with a move after a gap',
    [0, 0, 0, 1, Number.NaN, 1, 1, 3, 4, 1, 5, 4],
    1,
    'M 0 0, M 3 4, L 5 4',
  ],
  ['closes nothing after a gap', [0, 0, 0, 1, Infinity, 1, 4], 1, 'M 0 0'],
  [
    'goes on from its start after closing',
    [0, 0, 0, 1, 2, 0, 4, 2, 0, 0, 1, 0, 1],
    0,
    'M 0 0, L 2 0, Z, L 1 0, A 1 0 0.54 0.841',
  ],
  [
    'needs no line to an arc that begins where it is',
    [0, 1, 0, 2, 0, 0, 1, 0, Math.PI],
    0,
    'M 1 0, A 1 0 -1 0',
  ],
  [
    'draws an arc without a radius as a line',
    [0, 0, 0, 3, 0, 0, 2, 0, 0, 0, Math.PI],
    0,
    'M 0 0, L 2 0, L -2 0',
  ],
  ['skips an outline that ends too early', [0, 0, 0, 1, 5], 1, 'M 0 0'],
])('an outline %s', (_, ops, skipped, steps) => {
  expect(walked(ops)).toEqual([skipped, ...steps.split(', ')])
})

test('an unknown command is an error', () => {
  expect(() => walked([7, 1, 1])).toThrow('bad path op 7')
})
