/*
 * Checks by small worked cases how a bisector, the line along a polyline segment and a parallel
 * are found, and when each gives null.
 */
import { expect, test } from 'vitest'
import { makePolyline } from '../model/entities.ts'
import type { Point } from '../model/types.ts'
import { bisectorDir, lineOf, offsetXline } from './constructionLines.ts'

const p = (x: number, y: number): Point => ({ x, y })

test('an angle is halved, a straight one by its perpendicular', () => {
  const half = bisectorDir(p(1, 1), p(11, 1), p(1, 3))
  expect(half?.x).toBeCloseTo(Math.SQRT1_2)
  expect(half?.y).toBeCloseTo(Math.SQRT1_2)
  // The unit legs (1, 0) and (-1, 0) add up to nothing, so the left normal of the first is
  // returned; its x is -0, which `toEqual` tells from 0.
  expect(bisectorDir(p(0, 0), p(10, 0), p(-10, 0))).toEqual(p(-0, 1))
  expect(bisectorDir(p(0, 0), p(0, 0), p(1, 0))).toBeNull()
})

test('a polyline gives the segment nearest to the pick, unless that is an arc', () => {
  const polyline = makePolyline([p(0, 0), { ...p(10, 0), bulge: 1 }, p(10, 10), p(0, 10)], true)
  expect(lineOf(polyline, p(5, 1))).toEqual({ p: p(0, 0), dir: p(1, 0) })
  expect(lineOf(polyline, p(0.5, 5))).toEqual({ p: p(0, 10), dir: p(0, -1) })
  // The arc's chord is nearest, 0.5 away, and no straight segment farther off replaces it.
  expect(lineOf(polyline, p(9.5, 5))).toBeNull()
  expect(lineOf(polyline)).toBeNull()
})

test('the parallel lies on the side of the point', () => {
  const line = { p: p(0, 0), dir: p(1, 0) }
  expect(offsetXline(line, 5, p(3, 2))?.p.y).toBe(5)
  expect(offsetXline(line, 5, p(3, -2))?.p.y).toBe(-5)
  expect(offsetXline(line, 5, p(3, 0))).toBeNull()
})
