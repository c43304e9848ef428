import { expect, test } from 'vitest'
import { makeArc, makeCircle, makeLine, makePolyline, makeSpline } from '../../model/entities.ts'
import type { Entity, Point } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { breakAt, breakAtPoint, breakBetween } from './breaking.ts'
import { join } from './joining.ts'
import { toPolyline } from './polylineVertices.ts'
import { shownSet } from './shown.ts'

const p = (x: number, y: number): Point => ({ x, y })
const numbered = <E extends Entity>(e: E, id: number): E => ({ ...e, id })
const line = (x1: number, y1: number, x2: number, y2: number, id = 1) =>
  numbered(makeLine(p(x1, y1), p(x2, y2)), id)
const arc = (a0: number, a1: number, id = 1) => numbered(makeArc(p(0, 0), 5, a0, a1), id)
const square = numbered(makePolyline([p(0, 0), p(9, 0), p(9, 9), p(0, 9)], true), 1)
const circle = numbered(makeCircle(p(0, 0), 5), 1)
const ctrl = [p(0, 0), p(0, 9), p(9, 9), p(9, 0)]
const spline = numbered(makeSpline({ ctrl, knots: [0, 0, 0, 0, 1, 1, 1, 1] }), 1)

test.each<[string, () => EditSet, string[]]>([
  ['a line', () => breakAt(line(0, 0, 10, 0), p(4, 1)), ['1: 0,0 4,0', '0: 4,0 10,0']],
  ['an arc', () => breakAt(arc(0, 90), p(5, 5)), ['1: arc 0,0 r5 0..45', '0: arc 0,0 r5 45..90']],
  [
    'a closed polyline, which opens',
    () => breakAt(square, p(4, 9)),
    ['1: open 4,9 0,9 0,0 9,0 9,9 4,9'],
  ],
  [
    'a spline',
    () => breakAt(spline, p(4.5, 7)),
    ['1: spline 0,0 4.5,6.75', '0: spline 4.5,6.75 9,0'],
  ],
  [
    'the middle of a line',
    () => breakBetween(line(0, 0, 10, 0), p(7, 1), p(2, 0)),
    ['1: 0,0 2,0', '0: 7,0 10,0'],
  ],
  ['past one end', () => breakBetween(line(0, 0, 9, 0), p(11, 1), p(12, 0)), ['1: 0,0 9,0']],
  ['past both ends', () => breakBetween(line(0, 0, 9, 0), p(-1, 1), p(12, 0)), ['1 removed']],
  ['the end of an arc', () => breakBetween(arc(0, 90), p(5, 5), p(-5, 5)), ['1: arc 0,0 r5 0..45']],
  ['a circle', () => breakBetween(circle, p(5, 0), p(0, 5)), ['1: arc 0,0 r5 90..0']],
  [
    'a closed polyline through its first vertex',
    () => breakBetween(square, p(0, 4), p(4, 0)),
    ['1: open 4,0 9,0 9,9 0,9 0,4'],
  ],
  [
    'a closed polyline the long way round',
    () => breakBetween(square, p(4, 0), p(0, 4)),
    ['1: open 0,4 0,0 4,0'],
  ],
])('breaks %s', (_, make, expected) => {
  expect(shownSet(make())).toEqual(expected)
})

test('the pieces of a tapered polyline stay as wide as they were', () => {
  const tapered = numbered(makePolyline([p(0, 0), p(10, 0), p(20, 0)], false), 1)
  Object.assign(tapered.vertices[0], { sw: 0, ew: 4 })
  const { change, add } = breakBetween(tapered, p(2.5, 0), p(5, 0))
  expect([...change, ...add]).toMatchObject([
    { vertices: [{ sw: 0, ew: 1 }, { x: 2.5 }] },
    { vertices: [{ x: 5, sw: 2, ew: 4 }, { x: 10 }, { x: 20 }] },
  ])
})

test.each<[string, Entity[], string[]]>([
  [
    'collinear lines across their gaps',
    [line(0, 0, 2, 0), line(5, 0, 9, 0, 2), line(4, 0, 3, 0, 3)],
    ['1: 0,0 9,0', '2 removed', '3 removed'],
  ],
  [
    'a line to one without length',
    [line(3, 0, 3, 0), line(5, 0, 9, 0, 2)],
    ['1: 3,0 9,0', '2 removed'],
  ],
  [
    'arcs to a circle',
    [arc(0, 120), arc(120, 240, 2), arc(240, 360, 3)],
    ['1: circle 0,0 r5', '2 removed', '3 removed'],
  ],
  [
    'arcs that overlap by less than can be seen',
    [arc(0, 90), arc(90 - 1e-13, 180, 2)],
    ['1: arc 0,0 r5 0..180', '2 removed'],
  ],
  [
    'arcs with two equal gaps',
    [arc(0, 90), arc(180, 270, 2)],
    ['1: arc 0,0 r5 180..90', '2 removed'],
  ],
  [
    'lines to a closed polyline, whatever their order',
    [line(0, 0, 9, 0), line(9, 5, 0, 0, 2), line(9, 0, 9, 5, 3)],
    ['1: closed 9,5 0,0 9,0', '2 removed', '3 removed'],
  ],
  [
    'an outline, leaving a side that is there twice and what lies beyond a corner',
    [line(0, 0, 9, 0), line(9, 0, 0, 0, 2), line(4, 0, 9, 0, 3), line(9, 0, 9, 5, 4)].concat(
      line(9, 5, 0, 0, 5),
      line(9, 5, 20, 5, 6),
    ),
    ['1: closed 0,0 9,0 9,5', '4 removed', '5 removed'],
  ],
  [
    'a round outline, leaving an arc that is there twice',
    [arc(0, 180), arc(0, 180, 2), line(-5, 0, 5, 0, 3)],
    ['1: closed 5,0~1 -5,0', '3 removed'],
  ],
  [
    'an arc against its direction, leaving what is far away',
    [line(0, -5, -9, -5), line(50, 50, 60, 50, 2), arc(270, 90, 3)],
    ['1: open 0,5~-1 0,-5 -9,-5', '3 removed'],
  ],
  [
    'what connects, though the first object lies apart',
    [line(50, 50, 60, 55), line(0, 0, 9, 0, 2), line(9, 0, 9, 5, 3)],
    ['2: open 0,0 9,0 9,5', '3 removed'],
  ],
  [
    'a slot with a round end at its tail',
    [line(-9, -5, 0, -5), arc(270, 90, 2), line(0, 5, -9, 5, 3)],
    ['1: open -9,-5 0,-5~1 0,5 -9,5', '2 removed', '3 removed'],
  ],
])('joins %s', (_, entities, expected) => {
  const before = JSON.stringify(entities)
  expect(shownSet(join(entities))).toEqual(expected)
  expect(JSON.stringify(entities)).toBe(before)
})

test('an arrowhead stays one, whichever way it is joined', () => {
  const arrow = numbered(makePolyline([p(20, 0), p(10, 0)], false), 2)
  Object.assign(arrow.vertices[0], { sw: 0, ew: 4 })
  expect(join([line(0, 0, 10, 0), arrow]).change).toMatchObject([
    { vertices: [{ x: 0 }, { x: 10, sw: 4, ew: 0 }, { x: 20 }] },
  ])
})

test('a whole turn drawn as an arc stays round in a polyline', () => {
  expect(shownSet(toPolyline(arc(0, 360)))).toEqual(['1: open 5,0~1 -5,0~1 5,0'])
})

test('thousands of pieces in any order join at once', () => {
  const count = 20000
  const pieces = Array.from({ length: count }, (_, i) => {
    const x = (i * 7919) % count
    return line(x, x % 2, x + 1, (x + 1) % 2, i + 1)
  })
  const [joined] = join(pieces).change
  expect(joined.type === 'LWPOLYLINE' && joined.vertices.length).toBe(count + 1)
})

test.each<[string, () => unknown]>([
  ['break point is at or beyond an end', () => breakAt(line(0, 0, 10, 0), p(10, 0))],
  ['a circle cannot be broken at a single point', () => breakAt(circle, p(5, 0))],
  ['the two break points coincide', () => breakBetween(circle, p(5, 0), p(9, 0))],
  ['break of a spline without control points', () => breakAt(makeSpline(), p(5, 0))],
  [
    'break of POINT',
    () => breakBetween({ ...circle, type: 'POINT', p: p(0, 0) }, p(1, 1), p(2, 2)),
  ],
  ['Arc cannot be full 360 degrees.', () => breakAtPoint(circle, p(5, 0))],
  ['Cannot break a closed object at a single point.', () => breakAtPoint(square, p(5, 0))],
  ['select at least two objects to join', () => join([circle])],
  ['the objects do not connect end to end', () => join([line(0, 0, 1, 0), line(5, 5, 9, 7)])],
  [
    'the first object is a closed outline',
    () => join([makePolyline([p(0, 0), p(9, 0), p(9, 9), p(0, 0)]), line(0, 0, 9, 9, 2)]),
  ],
  ['join of CIRCLE', () => join([line(0, 0, 1, 0), circle])],
  ['join of LWPOLYLINE (closed)', () => join([line(0, 0, 1, 0), square])],
])('refuses: %s', (message, make) => {
  expect(make).toThrow(expect.objectContaining({ message, code: expect.any(String) }))
})
