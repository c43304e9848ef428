import { expect, test } from 'vitest'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makePolyline,
  makeRect,
  makeSpline,
} from '../model/entities.ts'
import type { Entity } from '../model/types.ts'
import { ellipseParam, plParams, plSegAt, plSegs, plSlice, segParam } from './polylineParams.ts'
import { snapPoints } from './snapPoints.ts'

const point = (x: number, y: number) => ({ x, y })
const rectangle = makeRect(point(0, 0), point(4, 2))
const corner = makePolyline([point(0, 0), point(2, 0), point(2, 2)])
const halfCircle = plSegs(makePolyline([{ ...point(0, 0), bulge: 1 }, point(2, 0)]))

test.each<[string, Entity, string]>([
  ['a rectangle', rectangle, 'end 0,0 end 4,0 end 4,2 end 0,2 mid 2,0 mid 4,1 mid 2,2 mid 0,1'],
  ['a circle', makeCircle(point(0, 0), 1), 'cen 0,0 quad 1,0 quad 0,1 quad -1,0 quad 0,-1'],
  [
    'an arc',
    makeArc(point(0, 0), 10, 30, 120),
    'cen 0,0 end 8.66,5 end -5,8.66 mid 2.59,9.66 quad 0,10',
  ],
  [
    'an elliptical arc',
    makeEllipse(point(0, 0), point(2, 0), 0.5, 0, 1),
    'cen 0,0 quad 2,0 quad 0,1 quad -2,0 quad 0,-1',
  ],
  [
    'a spline with fit points',
    makeSpline({ ctrl: [point(9, 9), point(8, 8)], fit: [point(0, 0), point(1, 1)] }),
    'end 0,0 end 1,1',
  ],
  [
    'a bulge between equal points',
    makePolyline([{ ...point(1, 1), bulge: 1 }, point(1, 1)]),
    'end 1,1 end 1,1',
  ],
])('%s offers its snaps in order', (_, entity, expected) => {
  const round = (value: number) => Math.round(value * 100) / 100 + 0
  const texts = snapPoints(entity).map(({ kind, x, y }) => `${kind} ${round(x)},${round(y)}`)
  expect(texts.join(' ')).toBe(expected)
})

test('beyond an arc the nearer end counts', () => {
  expect(
    [point(2, 0.1), point(0, 0.1), point(1, 5)].map((p) => segParam(halfCircle[0], p)),
  ).toEqual([1, 0, 0])
})

test('a shared vertex belongs to the segment before it', () => {
  const segments = plSegs(corner)
  expect(plParams(segments)(point(2, 0))).toBe(1)
  expect([plSegAt(segments, 2), plSegAt(segments, -0.5)]).toMatchObject([
    { i: 1, f: 1 },
    { i: 1, f: 0.5 },
  ])
})

test('pieces keep the shape between their parameters, through the seam of a closed polyline too', () => {
  const places = (vertices: { x: number; y: number }[]) => vertices.map(({ x, y }) => [x, y])
  expect(places(plSlice(plSegs(corner), 0.5, 1.5))).toEqual([
    [1, 0],
    [2, 0],
    [2, 1],
  ])
  expect(places(plSlice(plSegs(rectangle), 3.5, 4.5))).toEqual([
    [0, 1],
    [0, 0],
    [2, 0],
  ])
  expect(places(plSlice(plSegs(rectangle), 0, 4))).toHaveLength(5)
  const [start] = plSlice(halfCircle, 0.5, 1)
  expect([start.y, start.bulge]).toEqual([
    expect.closeTo(-1),
    expect.closeTo(Math.tan(Math.PI / 8)),
  ])
})

test('the end of the minor axis is a quarter of the way round', () => {
  expect(ellipseParam(makeEllipse(point(5, 5), point(2, 0), 0.5), point(5, 6))).toBeCloseTo(
    Math.PI / 2,
  )
})
