import { expect, test } from 'vitest'
import type { Point } from '../model/types.ts'
import { alignTransform } from './align.ts'
import { apply } from './matrix.ts'

const p = (x: number, y: number): Point => ({ x, y })

test.each<[string, Parameters<typeof alignTransform>, Point]>([
  ['one pair moves', [p(0, 0), p(5, 5)], p(6, 5)],
  ['two pairs turn', [p(0, 0), p(5, 5), p(1, 0), p(5, 7)], p(5, 6)],
  ['and scale when asked', [p(0, 0), p(5, 5), p(1, 0), p(5, 7), true], p(5, 7)],
])('%s', (_, points, expected) => {
  const { x, y } = apply(alignTransform(...points), p(1, 0))
  expect(x).toBeCloseTo(expected.x)
  expect(y).toBeCloseTo(expected.y)
})

test('two pairs need two points each', () => {
  const at = p(1, 1)
  expect(() => alignTransform(at, p(0, 0), at, p(5, 5))).toThrow(
    'ALIGN: the source points coincide',
  )
  expect(() => alignTransform(p(0, 0), at, p(5, 5), at)).toThrow(
    'ALIGN: the destination points coincide',
  )
})
