/*
 * Checks the sign and scale of center mark sizes, the segments drawn for them, and the axis
 * between two lines with its ends.
 */
import { expect, test } from 'vitest'
import { makeArc, makeLine } from '../model/entities.ts'
import type { DimensionStyle, Point } from '../model/types.ts'
import { centerlineSeg, centerMarkSegs, dimCenOf, dimCenterSegs } from './centerMarks.ts'

const p = (x: number, y: number): Point => ({ x, y })

// A DIMSCALE of 0 counts as 1, so 2.5 stays 2.5. An own DIMCEN of 0 is kept, not replaced by the
// default.
test.each<[DimensionStyle | null, number]>([
  [null, 2.5],
  [{ name: 'Standard', DIMSCALE: 2 }, 0.18],
  [{ name: 'ISO-25', DIMSCALE: 0 }, 2.5],
  [{ name: 'Mine', DIMCEN: -2.5, DIMSCALE: 2 }, -5],
  [{ name: 'Mine', DIMCEN: 0 }, 0],
])('mark size of %j', (style, size) => {
  expect(dimCenOf(style)).toBe(size)
})

test('a mark has lines out of the circle when there is room for them', () => {
  const arc = makeArc(p(0, 0), 10, 0, 90)
  const marked = dimCenterSegs(arc, -2.5)
  // Two lines of the cross, then four from 2 * 2.5 = 5 to 10 + 2.5 = 12.5 off the centre.
  expect(marked).toHaveLength(6)
  expect(marked[0]).toEqual([p(-2.5, 0), p(2.5, 0)])
  expect(marked[5]).toEqual([p(0, -5), p(0, -12.5)])
  expect(dimCenterSegs(arc, 2.5)).toHaveLength(2)
  // At radius 2 the outer lines would run from 5 back to 4.5, so they are left out.
  expect(centerMarkSegs(p(0, 0), 2, 2.5, true)).toHaveLength(2)
  expect(dimCenterSegs(arc, 0)).toEqual([])
  expect(() => dimCenterSegs(makeLine(p(0, 0), p(1, 0)), 1)).toThrow('select an arc or a circle')
})

// In both cases the second line runs against the first. In the V it is turned to point away from
// the crossing, or the axis would stand upright.
test.each<[string, [number, number, number, number][], [Point, Point]]>([
  [
    'parallel lines',
    [
      [0, 0, 10, 0],
      [12, 4, 2, 4],
    ],
    [p(-1, 2), p(13, 2)],
  ],
  [
    'a V, whichever way its lines run',
    [
      [0, 0, 10, 10],
      [10, -10, 2, -2],
    ],
    [p(-1, 0), p(11, 0)],
  ],
])('the axis of %s', (_, lines, expected) => {
  const [l1, l2] = lines.map(([x1, y1, x2, y2]) => makeLine(p(x1, y1), p(x2, y2)))
  const segment = centerlineSeg(l1, l2, 1)
  segment.forEach((point, i) => {
    expect(point.x).toBeCloseTo(expected[i].x)
    expect(point.y).toBeCloseTo(expected[i].y)
  })
  expect(() => centerlineSeg(l1, makeLine(p(1, 1), p(1, 1)), 1)).toThrow(
    'the lines must have length',
  )
})
