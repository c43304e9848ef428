/*
 * Draws up to four random rings, cuts a rectangle out of them with `cutOut` and compares the fill
 * before and after at a grid of sample points. Only the fill is compared, so the rings may come
 * back in any order, number or winding.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import type { Point } from '../../model/types.ts'
import { pointInPoly } from '../intersect.ts'
import { cutOut } from './cutOut.ts'

const isFilled = (p: Point, rings: readonly Point[][]) =>
  rings.filter((ring) => pointInPoly(p, ring)).length % 2 === 1

test('what was filled stays so outside the hole, and nothing inside', () => {
  // Whole numbers, so that corners and sides often fall on each other; looked at between them.
  const place = fc.integer({ min: 0, max: 8 })
  const corner = fc.record({ x: place, y: place })
  const ring = fc.array(corner, { minLength: 3, maxLength: 7 })
  const hole = fc.tuple(
    place,
    place,
    fc.integer({ min: 1, max: 5 }),
    fc.integer({ min: 1, max: 5 }),
  )
  // At 5e6 doubles lie about 1e-9 apart, so the crossings are rounded far more coarsely than near
  // the origin.
  const far = fc.constantFrom(0, 5e6)
  fc.assert(
    fc.property(
      fc.array(ring, { maxLength: 4 }),
      hole,
      far,
      fc.boolean(),
      (drawn, size, o, ccw) => {
        const [x, y, w, h] = size
        const moved = (p: Point) => ({ x: p.x + o, y: p.y + o })
        const corners = [
          { x, y },
          { x: x + w, y },
          { x: x + w, y: y + h },
          { x, y: y + h },
          // A ring may come back to its start.
          { x, y },
        ].map(moved)
        const rings = drawn.map((each) => each.map(moved))
        const left = cutOut(rings, [ccw ? corners : corners.toReversed()])
        // The rectangle reaches at most 8 + 5 = 13, so the grid spans whatever can be drawn or
        // cut.
        for (let u = 0.1372913; u < 13; u += 0.7103177) {
          for (let v = 0.2111731; v < 13; v += 0.7300719) {
            const p = moved({ x: u, y: v })
            expect(isFilled(p, left)).toBe(isFilled(p, rings) && !pointInPoly(p, corners))
          }
        }
      },
    ),
    { numRuns: 200 },
  )
})
