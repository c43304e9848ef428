import { describe, expect, test } from 'vitest'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makeHatch,
  makeLine,
  makePolyline,
  makeSpline,
  makeText,
  makeXline,
} from '../model/entities.ts'
import type { Entity, Point, XlineEntity } from '../model/types.ts'
import { distanceToEntity, intersections, nearestPoint } from './intersect.ts'
import { DEG, dist } from './matrix.ts'

const point = (x: number, y: number) => ({ x, y })

describe.each([point(0, 0), point(500000, 5400000)])('at ($x, $y)', (origin) => {
  const at = (x: number, y: number): Point => point(origin.x + x, origin.y + y)
  const line = (x1: number, y1: number, x2: number, y2: number) => makeLine(at(x1, y1), at(x2, y2))
  const circle = (x: number, y: number, r: number) => makeCircle(at(x, y), r)
  const endless = (type: 'XLINE' | 'RAY', x: number, y: number, dir: Point) =>
    makeXline(type, at(x, y), dir) as XlineEntity
  const wave = makeSpline({ ctrl: [at(0, 0), at(10, 30), at(20, -30), at(30, 0)] })
  const [cos30, sin30] = [Math.cos(30 * DEG), Math.sin(30 * DEG)]

  test.each<[string, Entity, Entity, [number, number][]]>([
    ['lines', line(0, 0, 10, 10), line(0, 10, 10, 0), [[5, 5]]],
    ['a line ending on another', line(0, 0, 10, 0), line(3, 0, 3, 0.1), [[3, 0]]],
    ['parallel lines', line(0, 0, 10, 0), line(0, 1, 10, 1), []],
    ['collinear lines', line(0.1, 0.2, 1000.1, 700.2), line(500.1, 350.2, 1500.1, 1050.2), []],
    [
      'a line through a circle',
      line(-9, 0, 9, 0),
      circle(0, 0, 5),
      [
        [-5, 0],
        [5, 0],
      ],
    ],
    [
      'a touching line',
      line(0, 825.3, 2000, 825.3),
      circle(1200.3, 800.1, 25.2),
      [[1200.3, 825.3]],
    ],
    [
      'a touching line, rounded outwards',
      line(0, 825, 2000, 825),
      circle(3000.1 - 2000, 800, 25),
      [[1000.1, 825]],
    ],
    ['a line just outside', line(-9, 5.001, 9, 5.001), circle(0, 0, 5), []],
    [
      'a line through the start of an arc',
      line(0, 0, 20 * cos30, 20 * sin30),
      makeArc(at(0, 0), 10, 30, 120),
      [[10 * cos30, 10 * sin30]],
    ],
    [
      'circles',
      circle(0, 0, 5),
      circle(6, 0, 5),
      [
        [3, 4],
        [3, -4],
      ],
    ],
    ['circles touching outside', circle(0, 0, 5), circle(5.7, 0, 0.7), [[5, 0]]],
    ['circles touching inside', circle(0, 0, 5), circle(-4.3, 0, 0.7), [[-5, 0]]],
    ['equal circles', circle(0, 0, 5), circle(0, 0, 5), []],
    [
      'a line and a far base point',
      endless('XLINE', -1e5, -1e5, point(1, 1)),
      line(0, 10, 10, 0),
      [[5, 5]],
    ],
    ['a ray pointing away', endless('RAY', 20, 0, point(1, 0)), line(0, -5, 0, 5), []],
    ['a ray and a circle around it', endless('RAY', 0, 0, point(1, 0)), circle(0, 0, 5), [[5, 0]]],
    [
      'a polyline arc',
      makePolyline([{ ...at(0, 0), bulge: 1 }, at(10, 0)]),
      line(5, -9, 5, 9),
      [[5, -5]],
    ],
    [
      'a polyline crossed at its corner',
      makePolyline([at(0, 0), at(5, 5), at(10, 0)]),
      line(5, 0, 5, 9),
      [[5, 5]],
    ],
    [
      'an ellipse',
      makeEllipse(at(0, 0), point(10, 0), 0.5),
      line(6, -9, 6, 9),
      [
        [6, -4],
        [6, 4],
      ],
    ],
    [
      'an ellipse and a construction line',
      makeEllipse(at(0, 0), point(10, 0), 0.5),
      endless('XLINE', 6, -5000, point(0, 1)),
      [
        [6, -4],
        [6, 4],
      ],
    ],
    [
      'a nearly straight arc and a small circle',
      makePolyline([{ ...at(0, 0), bulge: 1e-6 }, at(10, 0)]),
      circle(5, 0, 0.04),
      [
        [4.96, -5e-6],
        [5.04, -5e-6],
      ],
    ],
    ['a spline and a ray', wave, endless('RAY', 6, 0, point(0, 1)), [[6, 8.64]]],
    [
      'a spline through points and a line',
      makeSpline({ fit: [at(0, 0), at(30, 0)], startTan: point(0, 1), endTan: point(0, 1) }),
      line(3.12, 0, 3.12, 9),
      [[3.12, 2.88]],
    ],
    [
      'ellipses',
      makeEllipse(at(0, 0), point(10, 0), 0.5),
      makeEllipse(at(0, 0), point(0, 10), 0.5),
      [
        [-Math.sqrt(20), -Math.sqrt(20)],
        [-Math.sqrt(20), Math.sqrt(20)],
        [Math.sqrt(20), -Math.sqrt(20)],
        [Math.sqrt(20), Math.sqrt(20)],
      ],
    ],
    [
      'an ellipse and a part of it',
      makeEllipse(at(0, 0), point(10, 0), 0.5),
      makeEllipse(at(0, 0), point(10, 0), 0.5, 1, 3),
      [],
    ],
    ['equal splines', wave, { ...wave }, []],
    [
      'a spline on its axis',
      wave,
      line(-5, 0, 35, 0),
      [
        [0, 0],
        [15, 0],
        [30, 0],
      ],
    ],
    [
      'a spline and an ellipse',
      wave,
      makeEllipse(at(15, 0), point(0, 20), 0.01),
      [
        [15.2, -0.3],
        [14.8, 0.3],
      ],
    ],
  ])('%s', (_, a, b, expected) => {
    const digits = a.type === 'SPLINE' && b.type === 'ELLIPSE' ? 0 : 6
    for (const found of [intersections(a, b), intersections(b, a)]) {
      expect(found).toHaveLength(expected.length)
      const sorted = (points: number[][]) => points.sort((p, q) => p[0] - q[0] || p[1] - q[1])
      const relative = found.map((p) =>
        [p.x - origin.x, p.y - origin.y].map((v) => Math.round(v * 1e6) / 1e6),
      )
      sorted(relative).forEach((p, i) => {
        const [x, y] = sorted([...expected])[i]
        expect(p[0]).toBeCloseTo(x, digits)
        expect(p[1]).toBeCloseTo(y, digits)
      })
    }
  })

  test.each<[string, Entity, Point, Point]>([
    ['an endless line', endless('XLINE', 0, 0, point(1, 0)), at(-50, 3), at(-50, 0)],
    ['a ray, from behind', endless('RAY', 0, 0, point(1, 0)), at(-50, 3), at(0, 0)],
    ['a circle', circle(0, 0, 1000), at(300, 400), at(600, 800)],
    ['an arc, off its sweep', makeArc(at(0, 0), 5, 0, 90), at(6, -2), at(5, 0)],
    ['an arc, as near to both ends', makeArc(at(0, 0), 5, 0, 90), at(-3, -3), at(0, 5)],
    ['a line without length', line(1, 1, 1, 1), at(4, 5), at(1, 1)],
    ['an ellipse', makeEllipse(at(0, 0), point(1000, 0), 0.5), at(0, 700), at(0, 500)],
    ['an elliptical arc', makeEllipse(at(0, 0), point(10, 0), 0.5, 0, 1), at(9, -4), at(10, 0)],
    ['a thin ellipse', makeEllipse(at(0, 0), point(10, 0), 0.05, 0, 6), at(0, 0.2), at(0, 0.5)],
  ])('the nearest point of %s', (_, entity, p, expected) => {
    const nearest = nearestPoint(entity, p) as Point
    expect(dist(nearest, expected)).toBeLessThan(1e-5)
    expect(distanceToEntity(entity, p)).toBeCloseTo(dist(expected, p), 5)
  })
})

test('inside a fill or a text the distance is 0, inside a pattern it is that of the edge', () => {
  const pts = [point(0, 0), point(10, 0), point(10, 10), point(0, 10)].map((p) => ({
    ...p,
    bulge: 0,
  }))
  const hatch = makeHatch([{ pts, closed: true }])
  const distances = [
    hatch,
    { ...hatch, solid: false, pattern: 'ANSI31' },
    makeText(point(0, 3), 4, 'wide enough'),
  ].map((entity) => distanceToEntity(entity, point(3, 5)))
  expect(distances).toEqual([0, 3, 0])
})
