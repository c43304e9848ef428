import { describe, expect, test } from 'vitest'
import {
  makeCircle,
  makeEllipse,
  makeLine,
  makePolyline,
  makeRect,
  makeSpline,
} from '../model/entities.ts'
import type { HatchLoop, Vertex } from '../model/types.ts'
import { splineFromFit } from './curves/splineFromFit.ts'
import {
  angleAt,
  entityMeasure,
  formatLength,
  formatNumber,
  hatchMeasure,
  looksLikeMapMetres,
  loopMeasure,
} from './measure.ts'
import { tessellate } from './tessellate.ts'

describe.each([
  ['at the origin', 0, 0],
  ['on a survey grid', 512345.678, 5423456.789],
])('%s', (_where, ox, oy) => {
  const square = (x: number, y: number, size: number, bulge = 0): Vertex[] => [
    { x: ox + x, y: oy + y, bulge },
    { x: ox + x + size, y: oy + y, bulge: 0 },
    { x: ox + x + size, y: oy + y + size, bulge: 0 },
    { x: ox + x, y: oy + y + size, bulge: 0 },
  ]
  const loop = (pts: Vertex[]): HatchLoop => ({ pts, closed: true })

  test.each([
    ['a square', square(0, 0, 10), 100, 40],
    ['the same clockwise', square(0, 0, 10).reverse(), 100, 40],
    ['a small square', square(0, 0, 0.3), 0.09, 1.2],
    ['with an all but straight arc', square(0, 0, 10, 1e-200), 100, 40],
    ['with a half disc', square(0, 0, 10, 1), 100 + 12.5 * Math.PI, 30 + 5 * Math.PI],
    ['with a bite', square(0, 0, 10, -1), 100 - 12.5 * Math.PI, 30 + 5 * Math.PI],
    [
      'a circle of two arcs',
      [
        { x: ox, y: oy, bulge: 1 },
        { x: ox + 10, y: oy, bulge: 1 },
      ],
      25 * Math.PI,
      10 * Math.PI,
    ],
  ])('%s', (_name, vertices, area, perimeter) => {
    const measure = loopMeasure(vertices)
    expect(measure.area).toBeCloseTo(area, 7)
    expect(measure.perimeter).toBeCloseTo(perimeter, 7)
  })

  test.each([
    ['a hole', [square(0, 0, 10), square(3, 3, 4)], 84],
    ['an island in it', [square(4, 4, 2), square(0, 0, 10), square(3, 3, 4)], 88],
    ['two places', [square(0, 0, 10), square(20, 0, 10)], 200],
    ['a hole along the edge', [square(0, 0, 10), square(0, 3, 4)], 84],
    ['a small hole along the edge', [square(0, 0, 0.1), square(0, 0.03, 0.04)], 0.0084],
  ])('a hatch with %s', (_name, loops, area) => {
    const measure = hatchMeasure(loops.map(loop))
    expect(measure?.area).toBeCloseTo(area, 7)
    expect(measure?.loops).toBe(loops.length)
  })
})

test('the box of a text takes from a hatch what is filled under it', () => {
  const box = (from: number, to: number, textBox?: true): HatchLoop => ({
    pts: makeRect({ x: from, y: from }, { x: to, y: to }).vertices,
    closed: true,
    textBox,
  })
  const ring = [box(0, 10), box(3, 8)]
  const areaWith = (...texts: HatchLoop[]) => hatchMeasure([...ring, ...texts])?.area
  expect(areaWith(box(1, 2, true))).toBeCloseTo(74, 9)
  expect(areaWith(box(4, 5, true))).toBeCloseTo(75, 9)
  expect(areaWith(box(7, 9, true), box(9, 11, true))).toBeCloseTo(71, 9)
})

test('a hatch bounded by edges is measured exactly along its arcs', () => {
  const arc = (r: number, a0: number, a1: number, ccw: boolean): HatchLoop['segs'] => [
    { type: 'arc', c: { x: 5, y: 5 }, r, a0, a1, ccw },
  ]
  const half = [
    ...arc(2, -90, 90, false)!,
    { type: 'line' as const, p1: { x: 5, y: 3 }, p2: { x: 5, y: 7 } },
  ]
  const ring = hatchMeasure([
    { segs: arc(3, 0, 360, true)!, closed: true },
    { segs: half, closed: true },
  ])
  expect(ring?.area).toBeCloseTo(7 * Math.PI, 9)
  expect(ring?.perimeter).toBeCloseTo(8 * Math.PI + 4, 9)
})

test('closed entities have a measure', () => {
  const center = { x: 3, y: 4 }
  expect(entityMeasure(makeCircle(center, 1))).toEqual({ area: Math.PI, perimeter: 2 * Math.PI })
  const round = entityMeasure(makeEllipse(center, { x: 0, y: 2 }, 1))
  expect(round?.perimeter).toBeCloseTo(4 * Math.PI, 12)
  expect(entityMeasure(makeEllipse(center, { x: 0, y: 2 }, 1, 0, 3))).toBeNull()
  expect(entityMeasure(makeLine(center, center))).toBeNull()
  expect(entityMeasure(makePolyline([center, center, center]))).toBeNull()
})

test('a closed spline is measured along its curve, not along the points that it is drawn with', () => {
  const corners = [
    100, 0, 100, 100, 0, 100, -100, 100, -100, 0, -100, -100, 0, -100, 100, -100, 100, 0,
  ]
  const circle = makeSpline({
    degree: 2,
    ctrl: Array.from({ length: 9 }, (_, i) => ({ x: 5e5 + corners[2 * i], y: corners[2 * i + 1] })),
    weights: Array.from({ length: 9 }, (_, i) => (i % 2 ? Math.SQRT1_2 : 1)),
    knots: [0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4],
    closed: true,
  })
  const measure = entityMeasure(circle, tessellate(circle)[0])
  expect(measure?.area).toBeCloseTo(1e4 * Math.PI, 5)
  expect(measure?.perimeter).toBeCloseTo(200 * Math.PI, 6)

  const drawn = [
    { x: 20, y: 8 },
    { x: 28, y: 18 },
    { x: 36, y: 8 },
    { x: 28, y: 5 },
    { x: 20, y: 18 },
  ]
  const sharp = makeSpline(splineFromFit(drawn, true) ?? {})
  expect(entityMeasure(sharp, tessellate(sharp)[0])?.perimeter).toBeCloseTo(63.7702, 4)
})

test('an outline that ends on its first corner is closed, flagged or not', () => {
  const [a, b, c] = [
    { x: 5e5, y: 5.4e6 },
    { x: 5e5 + 30, y: 5.4e6 },
    { x: 5e5 + 30, y: 5.4e6 + 40 },
  ]
  const measured = (...corners: Partial<Vertex>[]) =>
    entityMeasure(makePolyline(corners as Vertex[]))
  const triangle = { area: 600, perimeter: expect.closeTo(120) }
  expect(measured(a, b, c, a)).toEqual(triangle)
  expect(measured(a, b, c, { x: a.x + 1e-9, y: a.y })).toEqual(triangle)
  expect(measured({ ...a, bulge: 1 }, { ...b, bulge: 1 }, a)?.area).toBeCloseTo(225 * Math.PI)
  expect(measured(a, b, c, { x: a.x + 0.01, y: a.y })).toBeNull()
  expect(measured(a, b, a)).toBeNull()
})

test.each([
  [2.5, 2, '2.5'],
  [12, 0, '12'],
  [10, 0, '10'],
  [12.5, 0, '13'],
  [-0.00001, 4, '0'],
  [1 / 3, 9, '0.3333'],
  [1.5e30, 2, '1.5e+30'],
  // a half that lies a little below in binary, or between far-off points
  [-2.675, 2, '-2.68'],
  [5_400_001.005 - 5_400_000, 2, '1.01'],
  [0.000000004, 8, '0'],
  [1e15, 8, '1000000000000000'],
])('%d with %d decimals reads %s', (value, precision, text) => {
  expect(formatNumber(value, precision)).toBe(text)
})

test('a measured value carries its unit', () => {
  expect(formatLength(6.98364, 2, 6)).toBe('6.98 m')
  expect(formatLength(12.5, 2, 6, 2)).toBe('12.5 m²')
  expect(formatLength(3, 2, 0)).toBe('3')
})

test('an angle is the smaller one between its rays', () => {
  const ray = (degrees: number) => ({
    x: Math.cos((degrees * Math.PI) / 180),
    y: Math.sin((degrees * Math.PI) / 180),
  })
  expect(angleAt({ x: 0, y: 0 }, ray(350), ray(10))).toBeCloseTo(20)
  expect(angleAt({ x: 0, y: 0 }, ray(0), ray(270))).toBeCloseTo(90)
})

test('survey coordinates in a millimetre drawing are noticed', () => {
  const survey = { minx: 5e5, miny: 5e6, maxx: 5.01e5, maxy: 5.001e6 }
  const thousandfold = { minx: 5e8, miny: 5e9, maxx: 5.01e8, maxy: 5.001e9 }
  expect(looksLikeMapMetres(4, survey)).toBe(true)
  expect(looksLikeMapMetres(6, survey)).toBe(false)
  expect(looksLikeMapMetres(4, thousandfold)).toBe(false)
})
