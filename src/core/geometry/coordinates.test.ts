import { expect, test } from 'vitest'
import { angleFromWorld, parseCoordinate } from './coordinates.ts'

const last = { x: 1, y: 1 }

test.each([
  ['10,20', { x: 10, y: 20 }],
  [' @5 , 3 ', { x: 6, y: 4 }],
  ['10<45', { x: Math.SQRT1_2 * 10, y: Math.SQRT1_2 * 10 }],
  ['@10<90', { x: 1, y: 11 }],
  ['1,2,3', { x: 1, y: 2 }],
  ['1e3,.5', { x: 1000, y: 0.5 }],
  ['1,5;2', { x: 1.5, y: 2 }],
  ['@1;2', { x: 2, y: 3 }],
  ['25', { distance: 25 }],
])('"%s" is a coordinate', (text, expected) => {
  const found = parseCoordinate(text, last)
  for (const [field, value] of Object.entries(expected)) {
    expect(found).toHaveProperty(field, expect.closeTo(value, 9))
  }
  expect(Object.keys(found!)).toEqual(Object.keys(expected))
})

test.each([
  '',
  '@',
  '@5',
  '10 20',
  '1,2,x',
  '1,2,3,4',
  '1,5,3;2',
  '10<45<3',
  '10<45d',
  '10,5<45',
  '1e999',
  '6"',
])('"%s" is none', (text) => expect(parseCoordinate(text, last)).toBeNull())

test('a length goes along the rubber band', () => {
  expect(parseCoordinate('25', last, { x: 3, y: 4 })).toEqual({ x: 16, y: 21, distance: 25 })
  expect(parseCoordinate('-25', last, { x: 1, y: 0 })).toEqual({ x: -24, y: 1, distance: -25 })
})

test.each([
  ['12\'6"', 150],
  ['12\'-6"', 150],
  ['12\'6-1/2"', 150.5],
  ['6-1/2"', 6.5],
  ['1/2"', 0.5],
  ["12'", 144],
  ['-1\'6"', -18],
  ["12'6", null],
  ['1/2', null],
  ['1/0"', null],
])('%s in inches and in feet', (text, inches) => {
  const typedIn = (units: number) => parseCoordinate(text, last, null, null, units)
  for (const code of [1, 22]) expect(typedIn(code)).toEqual(inches && { distance: inches })
  for (const code of [2, 21]) expect(typedIn(code)).toEqual(inches && { distance: inches / 12 })
})

test('angles follow the drawing: clockwise from north', () => {
  const compass = { angbase: Math.PI / 2, angdir: 1 }
  const east = parseCoordinate('10<90', last, null, compass)
  expect(east).toEqual({ x: expect.closeTo(10), y: expect.closeTo(0) })
  expect(angleFromWorld(0, compass)).toBe(90)
  expect(angleFromWorld(-45)).toBe(315)
  expect(angleFromWorld(-1e-15)).toBe(0)
})
