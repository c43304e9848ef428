import { describe, expect, test } from 'vitest'
import { makeSpline } from '../../model/entities.ts'
import type { Point } from '../../model/types.ts'
import { dist } from '../matrix.ts'
import { nurbsOf, splineEntity } from './nurbs.ts'
import {
  curveOfNurbs,
  derivsAt,
  domain,
  isClosed,
  joinCurves,
  type NurbsCurve,
  pointAt,
  slice,
  subCurve,
} from './nurbsCurve.ts'
import { offsetNurbs } from './nurbsFit.ts'
import { curveCurveHits, nearestParam } from './nurbsHits.ts'

const WAVE = [
  [0, 0],
  [10, 30],
  [25, -20],
  [40, 25],
  [55, -5],
  [60, 10],
]

/** Whether both curves run through the same points at the same parameters. */
function expectSameShape(piece: NurbsCurve, whole: NurbsCurve, shift = 0): void {
  const [a, b] = domain(piece)
  for (let i = 0; i <= 20; i++) {
    const t = a + ((b - a) * i) / 20
    expect(dist(pointAt(piece, t), pointAt(whole, t + shift))).toBeLessThan(2e-8)
  }
}

describe.each([
  { x: 0, y: 0 },
  { x: 500000, y: 5400000 },
])('a spline at ($x, $y)', (origin) => {
  const at = (x: number, y: number): Point => ({ x: origin.x + x, y: origin.y + y })
  const ctrl = WAVE.map(([x, y]) => at(x, y))
  const plain = nurbsOf(makeSpline({ ctrl })) as NurbsCurve
  const rational = nurbsOf(makeSpline({ ctrl, weights: [1, 2, 0.5, 3, 1, 1] })) as NurbsCurve

  test.each([plain, rational])('cut and joined again it is the same curve', (curve) => {
    const [t0, t1] = domain(curve)
    const head = subCurve(curve, t0, 1.3)
    const tail = subCurve(curve, 1.3, t1)
    expectSameShape(head, curve)
    expectSameShape(tail, curve)
    expectSameShape(joinCurves(head, tail), curve)
    const entity = splineEntity(makeSpline({ ctrl }), tail)
    expectSameShape(nurbsOf(entity) as NurbsCurve, curve)
  })

  test('a piece through the seam of a closed spline runs on from the start', () => {
    const ring = [...ctrl, ctrl[0]]
    const curve = nurbsOf(makeSpline({ ctrl: ring, closed: true })) as NurbsCurve
    expect([isClosed(curve), isClosed({ ...plain, closed: true })]).toEqual([true, false])
    const piece = slice(curve, 3.5, 4.5)
    expect(dist(pointAt(piece, 3.75), pointAt(curve, 3.75))).toBeLessThan(1e-8)
    expect(dist(pointAt(piece, 4.25), pointAt(curve, 0.25))).toBeLessThan(1e-8)
  })

  test('projecting a curve point gives its parameter, a point beyond the end gives the end', () => {
    for (const t of [0.1, 1, 2.7]) {
      expect(nearestParam(rational, pointAt(rational, t))).toBeCloseTo(t, 6)
    }
    expect(nearestParam(plain, at(70, 50))).toBe(3)
  })

  test('crossings lie on both curves and count once', () => {
    const level = nurbsOf(makeSpline({ degree: 1, ctrl: [at(-5, 6), at(70, 6.5)] })) as NurbsCurve
    const hits = curveCurveHits(curveOfNurbs(plain), curveOfNurbs(level))
    expect(hits).toHaveLength(5)
    for (const { x, y, t, s } of hits) {
      expect(dist(pointAt(plain, t), { x, y })).toBeLessThan(1e-8)
      expect(dist(pointAt(level, s), { x, y })).toBeLessThan(1e-8)
    }
  })

  test('curves a millimetre apart do not cross', () => {
    const a = nurbsOf(makeSpline({ ctrl: [at(0, 0), at(1, 1), at(2, 0)] })) as NurbsCurve
    const b = nurbsOf(makeSpline({ ctrl: [at(0, 1.001), at(1, 0.001), at(2, 1.001)] }))
    expect(curveCurveHits(curveOfNurbs(a), curveOfNurbs(b as NurbsCurve))).toEqual([])
  })

  test('a curve through fit points meets each of them and its stored tangents', () => {
    const fit = [at(0, 0), at(4, 3), at(4, 3), at(8, 0), at(9, 9)]
    const curve = nurbsOf(makeSpline({ fit, startTan: { x: 0, y: 5 } })) as NurbsCurve
    const u = curve.U.slice(3, -3)
    expect(u).toHaveLength(4)
    ;[0, 1, 3, 4].forEach((i, k) => {
      expect(dist(pointAt(curve, u[k]), fit[i])).toBeLessThan(1e-8)
    })
    const { d1 } = derivsAt(curve, u[0])
    expect([d1.x, d1.y]).toEqual([expect.closeTo(0, 6), expect.closeTo(1, 6)])
  })

  test('a closed curve through fit points is smooth at its seam', () => {
    const fit = [at(0, 0), at(10, 0), at(10, 8), at(0, 10)]
    const curve = nurbsOf(makeSpline({ fit, closed: true })) as NurbsCurve
    const [t0, t1] = domain(curve)
    expect(isClosed(curve)).toBe(true)
    expect(dist(derivsAt(curve, t0).d1, derivsAt(curve, t1, true).d1)).toBeLessThan(1e-6)
  })

  test('an offset keeps its distance', () => {
    const offset = offsetNurbs(plain, 0.5, 1e-4)
    const [t0, t1] = domain(offset)
    for (let i = 0; i <= 50; i++) {
      const p = pointAt(offset, t0 + ((t1 - t0) * i) / 50)
      const foot = pointAt(plain, nearestParam(plain, p))
      expect(Math.abs(dist(p, foot) - 0.5)).toBeLessThan(2e-4)
    }
  })
})

const line = [
  { x: 0, y: 0 },
  { x: 1, y: 0 },
  { x: 2, y: 1 },
]

test.each([
  ['no points', { ctrl: [] }],
  ['all knots equal', { ctrl: line, degree: 2, knots: [1, 1, 1, 1, 1, 1] }],
  ['one distinct fit point', { fit: [line[0], line[0]] }],
  ['a damaged degree', { ctrl: Array(3001).fill(line[0]), degree: 3000 }],
])('a spline with %s has no curve', (_, fields) => {
  expect(nurbsOf(makeSpline(fields))).toBeNull()
})

test('damaged fields are read as the nearest sound curve', () => {
  expect(nurbsOf(makeSpline({ ctrl: line, knots: [0, 1] }))).toMatchObject({
    p: 2,
    U: [0, 0, 0, 1, 1, 1],
  })
  const curve = nurbsOf(makeSpline({ ctrl: line, weights: [0, 1, Number.NaN] })) as NurbsCurve
  const cut = splineEntity(makeSpline({ ctrl: line }), slice(curve, 0.2, 0.5))
  expect(cut.ctrl.every((p) => Number.isFinite(p.x + p.y))).toBe(true)
})

test('an offset at a point without direction is refused', () => {
  const cusp = nurbsOf(makeSpline({ ctrl: [line[0], line[0], line[1], line[2]] })) as NurbsCurve
  expect(() => offsetNurbs(cusp, 1, 0.01)).toThrow(expect.objectContaining({ code: 'UNSUPPORTED' }))
})
