import { expect, test } from 'vitest'
import { makeAttdef } from '../../blocks/attributes.ts'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makeLine,
  makePolyline,
  makeSpline,
  makeText,
} from '../../model/entities.ts'
import type { Entity, Point } from '../../model/types.ts'
import { shown } from './shown.ts'
import { curveOf, divideStations, measureStations, placeAt, type Station } from './stations.ts'

const p = (x: number, y: number): Point => ({ x, y })
const block = { name: 'B', base: p(0, 0), entities: [makeAttdef(p(0, 1), 1, 'TAG')] }
const places = (stations: readonly Station[]) =>
  placeAt(stations, { block }).map((e) => shown(e).replace('0: INSERT ', ''))

const line = makeLine(p(0, 0), p(10, 0))
const square = [p(0, 0), p(0, 0), p(0, 9), p(9, 9), p(9, 0)]

test.each<[string, Entity, number, string[]]>([
  ['a line', line, 2, ['5,0']],
  [
    'a circle',
    makeCircle(p(0, 0), 5),
    4,
    ['5,0 turned 90', '0,5 turned 180', '-5,0 turned -90', '0,-5'],
  ],
  ['an arc', makeArc(p(0, 0), 5, 0, 180), 2, ['0,5 turned 180']],
  [
    'a closed polyline that starts with a doubled vertex',
    makePolyline(square, true),
    4,
    ['0,0 turned 90', '0,9 turned 90', '9,9', '9,0 turned -90'],
  ],
  [
    'an outline that ends on its first corner',
    makePolyline([...square, p(0, 0)]),
    4,
    ['0,0 turned 90', '0,9 turned 90', '9,9', '9,0 turned -90'],
  ],
  ['an ellipse', makeEllipse(p(0, 0), p(5, 0), 0.5), 2, ['5,0 turned 90', '-5,0 turned -90']],
  [
    'a whole turn drawn as an arc',
    makeArc(p(0, 0), 5, 0, 360),
    2,
    ['5,0 turned 90', '-5,0 turned -90'],
  ],
  [
    'a spline that ends where it begins',
    makeSpline({ degree: 1, ctrl: [...square.slice(1), p(0, 0)], knots: [0, 0, 1, 2, 3, 4, 4] }),
    2,
    ['0,0 turned 90', '9,9'],
  ],
  ['a spline', makeSpline({ fit: [p(0, 0), p(2, 0), p(10, 0)] }), 4, ['2.5,0', '5,0', '7.5,0']],
])('divides %s', (_, e, n, expected) => {
  expect(places(divideStations(e, n))).toEqual(expected)
})

test('the length of a flat ellipse is exact', () => {
  // From the complete elliptic integral of the second kind.
  expect(curveOf(makeEllipse(p(0, 0), p(2, 0), 0.5)).len).toBeCloseTo(9.688448220547675, 10)
})

test('measures from the end that was picked, and never places anything at an end', () => {
  expect(places(measureStations(line, 2.5))).toEqual(['2.5,0', '5,0', '7.5,0'])
  expect(places(measureStations(line, 3, p(9, 0)))).toEqual(['7,0', '4,0', '1,0'])
  expect(measureStations(line, 10)).toEqual([])
  expect(measureStations(line, 11)).toEqual([])
})

test('places points, or blocks with their attributes', () => {
  const stations = divideStations(makeCircle(p(0, 0), 5), 2)
  expect(placeAt(stations, { props: { layer: 'L' } })[0]).toMatchObject({
    type: 'POINT',
    layer: 'L',
  })
  expect(placeAt(stations, { block, align: false })[0]).toMatchObject({
    rot: 0,
    attribs: [{ attrib: { tag: 'TAG' } }],
  })
})

test.each<[string, () => unknown]>([
  ['the number of segments must be 2 to 32767', () => divideStations(line, 32768)],
  ['the segment length must be greater than 0', () => measureStations(line, 0)],
  ['that length would place more than 32767 objects', () => measureStations(line, 1e-9)],
  ['the object has no length', () => divideStations(makePolyline([p(1, 1)]), 2)],
  ['the spline has no shape', () => divideStations(makeSpline(), 2)],
  ['cannot divide or measure a TEXT', () => measureStations(makeText(p(0, 0), 1, 'A'), 2)],
])('refuses: %s', (message, make) => {
  expect(make).toThrow(expect.objectContaining({ message, code: expect.any(String) }))
})
