import { expect, test } from 'vitest'
import {
  apply,
  boxOfPoints,
  bulgeToArc,
  ccwSweep,
  clampedKnots,
  compose,
  invert,
  isSimilarity,
  mirrorLine,
  onSweep,
  rotation,
  scaling,
  TAU,
  translation,
  unionBox,
} from './matrix.ts'

const point = (x: number, y: number) => ({ x, y })
const near = (x: number, y: number) => ({ x: expect.closeTo(x, 9), y: expect.closeTo(y, 9) })

test('matrices act right to left and are undone by their inverse', () => {
  const m = compose(translation(1, 0), rotation(Math.PI / 2))
  expect(apply(m, point(1, 0))).toEqual(near(1, 1))
  expect(apply(rotation(Math.PI / 2, 1, 1), point(2, 1))).toEqual(near(1, 2))
  expect(apply(mirrorLine(point(0, 0), point(1, 1)), point(1, 0))).toEqual(near(0, 1))
  expect(apply(invert(m), apply(m, point(3, 4)))).toEqual(near(3, 4))
  expect(() => invert(scaling(1e-5))).toThrow('singular matrix')
})

test('circles stay round under turns and mirrors, not under unequal scales', () => {
  expect(
    [scaling(1, -1), scaling(2, 3), scaling(1, 1 + 1e-10)].map((m) => isSimilarity(m)),
  ).toEqual([true, false, true])
})

test('sweeps run counter-clockwise, equal angles make a full turn', () => {
  expect([ccwSweep(1, 1), ccwSweep(0, TAU), ccwSweep(0.5, 0.25)]).toEqual([TAU, TAU, TAU - 0.25])
})

test('rounding at either end keeps an angle on its sweep', () => {
  expect([0.5 - 5e-10, 0.5, 1.5 + 5e-10].map((a) => onSweep(a, 0.5, 1))).toEqual([true, true, true])
  expect([0.4, 1.6].map((a) => onSweep(a, 0.5, 1))).toEqual([false, false])
})

test('a bulge is the tangent of a quarter of its arc, positive to the left', () => {
  const quarter = Math.tan(Math.PI / 8)
  const left = bulgeToArc(point(1, 0), point(0, 1), quarter)
  expect(left).toMatchObject({ c: near(0, 0), a0: expect.closeTo(0) })
  expect([left.r, left.sweep]).toEqual([expect.closeTo(1), expect.closeTo(Math.PI / 2)])
  const right = bulgeToArc(point(1, 0), point(0, 1), -quarter)
  expect(right).toMatchObject({ c: near(1, 1), sweep: expect.closeTo(-Math.PI / 2) })
})

test('clamped knots', () => {
  expect(clampedKnots(4, 3)).toEqual([0, 0, 0, 0, 1, 1, 1, 1])
  expect(clampedKnots(5, 2)).toEqual([0, 0, 0, 1, 2, 3, 3, 3])
})

test('null is the empty box', () => {
  const box = boxOfPoints([point(1, 5), point(-2, 3)])
  expect(box).toEqual({ minx: -2, miny: 3, maxx: 1, maxy: 5 })
  expect(unionBox(box, null)).toBe(box)
  expect([boxOfPoints([]), unionBox(null, null)]).toEqual([null, null])
})
