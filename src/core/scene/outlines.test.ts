import fc from 'fast-check'
import { expect, test } from 'vitest'
import { bboxOf } from '../geometry/bounds.ts'
import { compose, rotation, scaling } from '../geometry/matrix.ts'
import { Placement, pen } from '../geometry/outlines/pen.ts'
import { transformEntity } from '../geometry/transform.ts'
import { makeEllipse } from '../model/entities.ts'
import { writeOutline } from './outlines.ts'

test('part of an ellipse takes no more room than it shows', () => {
  const angle = fc.double({ min: 0, max: 6.28, noNaN: true })
  fc.assert(
    fc.property(angle, angle, angle, fc.constantFrom(1, -1), (from, sweep, turn, side) => {
      const major = { x: 1000 * Math.cos(turn), y: 1000 * Math.sin(turn) }
      const ellipse = makeEllipse({ x: 5, y: 7 }, major, 0.3, from, from + sweep)
      const matrix = compose(rotation(1), scaling(2, 2 * side))
      writeOutline(ellipse, new Placement(matrix))
      const exact = bboxOf(transformEntity(ellipse, matrix))!
      for (const [i, side] of [exact.minx, exact.miny, exact.maxx, exact.maxy].entries()) {
        expect(pen.reach[i]).toBeCloseTo(side, 3)
      }
    }),
  )
})
