/*
 * Checks where `placePop` puts a 300 by 100 box in a 1000 by 700 window, for controls with and
 * without room around them.
 */
import { expect, test } from 'vitest'
import { placePop } from './placement.ts'

const room = { width: 1000, height: 700 }
const size = { width: 300, height: 100 }
const at = (left: number, top: number, width = 40, height = 30) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})

// For "below", y is 330 + 12 = 342 and x is (500 + 540 - 300) / 2 = 370.
test.each([
  ['below', at(500, 300), undefined, { side: 'bottom', x: 370, y: 342 }],
  ['above near the bottom', at(500, 600), undefined, { side: 'top', x: 370, y: 488 }],
  ['where it is wanted', at(500, 300), 'left', { side: 'left', x: 188, y: 265 }],
  ['elsewhere when there is no room', at(5, 300), 'left', { side: 'bottom', x: 8, y: 342 }],
  [
    'inside the window at all costs',
    at(0, 0, 1000, 700),
    'top',
    { side: 'bottom', x: 350, y: 592 },
  ],
])('a box goes %s', (_, control, preferred, placed) => {
  expect(placePop(control, size, room, preferred)).toEqual(placed)
})
