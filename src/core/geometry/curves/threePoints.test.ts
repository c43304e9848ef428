/*
 * Checks that swapping the end points leaves an arc unchanged, and that points in a line give null
 * even far from the origin.
 */
import { expect, test } from 'vitest'
import type { Point } from '../../model/types.ts'
import { arcFrom3, circleFrom3 } from './threePoints.ts'

const p = (x: number, y: number): Point => ({ x, y })

test('the arc through three points is the same from either end', () => {
  for (const [a, c] of [
    [p(0, 0), p(2, 0)],
    [p(2, 0), p(0, 0)],
  ]) {
    // From (2, 0) over (1, 1) the path turns left, so a0 is 0; the opposite order turns right and
    // swaps the ends.
    expect(arcFrom3(a, p(1, 1), c)).toEqual({ c: p(1, 0), r: 1, a0: 0, a1: 180 })
  }
  expect(arcFrom3(p(0, 0), p(1, 0), p(2, 0))).toBeNull()
})

test('a small circle at survey coordinates keeps its size, and a line there is still a line', () => {
  const far = (x: number, y: number) => p(500000 + x, 5400000 + y)
  const circle = circleFrom3(far(0.1, 0), far(0, 0.1), far(-0.1, 0))
  expect(circle?.r).toBeCloseTo(0.1, 7)
  expect(circle?.c.y).toBeCloseTo(5400000, 7)
  expect(circleFrom3(far(0.1, 0.1), far(0.2, 0.2), far(0.3, 0.3))).toBeNull()
})
