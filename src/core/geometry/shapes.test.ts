import { expect, test } from 'vitest'
import { makeSpline } from '../model/entities.ts'
import type { Point } from '../model/types.ts'
import { nurbsOf } from './curves/nurbs.ts'
import { derivsAt } from './curves/nurbsCurve.ts'
import { splineFromFit } from './curves/splineFromFit.ts'
import { bulgeToArc } from './matrix.ts'
import { donutPolyline, polygonFromEdge, polygonFromRadius } from './shapes.ts'

const p = (x: number, y: number): Point => ({ x, y })
const text = (points: readonly Point[]) =>
  points.map(({ x, y }) => `${Number(x.toFixed(4)) + 0},${Number(y.toFixed(4)) + 0}`).join(' ')

test.each([
  ['inscribed', polygonFromRadius(p(0, 0), 4, true, Math.SQRT2), '-1,-1 1,-1 1,1 -1,1'],
  ['circumscribed', polygonFromRadius(p(0, 0), 4, false, 1), '-1,-1 1,-1 1,1 -1,1'],
  ['a corner on the point', polygonFromRadius(p(0, 0), 4, true, p(2, 0)), '2,0 0,2 -2,0 0,-2'],
  ['an edge on the point', polygonFromRadius(p(0, 0), 4, false, p(1, 0)), '1,-1 1,1 -1,1 -1,-1'],
  ['on an edge', polygonFromEdge(p(0, 0), p(10, 0), 4), '0,0 10,0 10,10 0,10'],
])('a square %s', (_, corners, expected) => {
  expect(text(corners)).toBe(expected)
})

test('a donut runs from its inner to its outer diameter', () => {
  const { vertices, width } = donutPolyline(p(10, 0), 0.5, 1)
  const { c, r } = bulgeToArc(vertices[0], vertices[1], 1)
  expect([c.x, 2 * r - width, 2 * r + width]).toEqual([10, 0.5, 1])
})

test('a spline goes through its points, whatever was picked twice', () => {
  const straight = splineFromFit([p(0, 0), p(0, 0), p(9, 0)])
  expect(text(straight?.ctrl ?? [])).toBe('0,0 3,0 6,0 9,0')
  expect(straight?.knots).toEqual([0, 0, 0, 0, 9, 9, 9, 9])
  expect(splineFromFit([p(1, 1), p(1, 1)])).toBeNull()
  expect(splineFromFit([p(0, 0), p(9, 0), p(0, 0)], true)?.closed).toBe(false)
})

test('a closed spline is as smooth at its seam as anywhere', () => {
  const far = [p(0, 0), p(10, 0), p(12, 7), p(-3, 9)].map(({ x, y }) => p(x + 5e5, y + 5e6))
  const curve = nurbsOf(makeSpline(splineFromFit(far, true) ?? {}))
  if (!curve) throw new Error('no curve')
  const start = derivsAt(curve, curve.U[0])
  const end = derivsAt(curve, curve.U[curve.U.length - 1], true)
  for (const key of ['p', 'd1', 'd2'] as const) {
    expect(end[key].x).toBeCloseTo(start[key].x, 6)
    expect(end[key].y).toBeCloseTo(start[key].y, 6)
  }
})
