import { expect, test } from 'vitest'
import { visibleBounds } from './windowPlace.ts'

const screen = { x: 0, y: 0, width: 1920, height: 1040 }
const size = { width: 1000, height: 700 }

test.each([
  ['inside', { x: 100, y: 100, ...size }, { x: 100, y: 100, ...size }],
  ['small', { x: 5, y: 6, width: 500, height: 300 }, { x: 5, y: 6, width: 640, height: 480 }],
  ['mostly off to the left', { x: -949, y: 0, ...size }, { x: -949, y: 0, ...size }],
  ['out of reach on the left', { x: -950, y: 0, ...size }, null],
  ['out of reach on the right', { x: 1870, y: 0, ...size }, null],
  ['title bar above the screen', { x: 0, y: -11, ...size }, null],
  ['below the screen', { x: 0, y: 990, ...size }, null],
  ['on a display that is gone', { x: 2500, y: 100, ...size }, null],
  ['not all numbers', { x: 0, y: null, ...size }, null],
  ['missing', undefined, null],
])('a remembered window %s', (_, remembered, bounds) => {
  expect(visibleBounds(remembered, [screen])).toEqual(bounds)
})
