import { expect, test } from 'vitest'
import { parseZoomFactor } from './zoomFactor.ts'
import { parseZoomInput, wheelScale } from './zooming.ts'

test.each([
  ['E', { opt: 'extents' }],
  ['previous', { opt: 'previous' }],
  ['2x', { scale: 2 }],
  ['0,5 X', { scale: 0.5 }],
  ['1/50xp', { mode: 'xp', k: 0.02 }],
  ['1/0xp', null],
  ['-2x', null],
  ['10,20', null],
])('ZOOM reads %s', (text, input) => {
  expect(parseZoomInput(text)).toEqual(input)
})

test('the wheel zooms by its setting, at most four notches at once', () => {
  expect([60, '60.0', '', 2, 12.5, 101, true, null].map(parseZoomFactor)).toEqual([
    60,
    60,
    null,
    null,
    null,
    null,
    null,
    null,
  ])
  expect(wheelScale(60, -100)).toBeCloseTo(1.2727, 4)
  expect(wheelScale(60, 3, 1)).toBeCloseTo(1 / wheelScale(60, -99), 9)
  expect(wheelScale(60, -5000)).toBeCloseTo(2.6239, 4)
})
