/*
 * Pins down the view arithmetic with hand-worked numbers: fitting, the conversions between world
 * and screen, twisted views, and zooming within limits.
 */
import { expect, test } from 'vitest'
import {
  fitView,
  screenAngle,
  screenToWorld,
  turnedView,
  visibleWorldBox,
  worldToScreen,
  zoomAt,
  zoomLimits,
} from './displayView.ts'

const box = (minx: number, miny: number, maxx: number, maxy: number) => ({ minx, miny, maxx, maxy })
const quarter = Math.PI / 2

test('a box is fitted as the twist turns it', () => {
  // A quarter turn swaps the sides to 100 by 200, so the height decides: 1000 / 200 × 0.92 = 4.6.
  expect(fitView(box(0, 0, 200, 100), 1000, 1000, 0.04, quarter)).toEqual({
    cx: 100,
    cy: 50,
    zoom: expect.closeTo(4.6),
    width: 1000,
    height: 1000,
    rot: quarter,
  })
  expect(fitView(null, 100, 100)).toEqual({ cx: 0, cy: 0, zoom: 1, width: 100, height: 100 })
  // The width overflows to Infinity, which would make the zoom 0, so the default view is kept.
  expect(fitView(box(-1e308, 0, 1e308, 0), 100, 100).zoom).toBe(1)
})

test('screen and world points are each other’s inverse, and the twist turns counter-clockwise', () => {
  for (const rot of [0, 0.3, -2]) {
    const view = { cx: 500000, cy: 5400000, zoom: 3, width: 800, height: 600, rot }
    const there = worldToScreen(view, { x: 500010, y: 5399990 })
    const back = screenToWorld(view, there.x, there.y)
    expect(back).toEqual({ x: expect.closeTo(500010, 6), y: expect.closeTo(5399990, 6) })
  }
  const turned = { cx: 0, cy: 0, zoom: 2, width: 100, height: 100, rot: quarter }
  // World +x points up on the screen after the quarter turn: one unit at zoom 2 is two pixels
  // above the middle, and y counts downwards.
  expect(worldToScreen(turned, { x: 1, y: 0 })).toEqual({ x: 50, y: 48 })
  expect(screenAngle(turned, 0)).toBe(-quarter)
})

test('a twisted screen sees, and is drawn through, the box around it', () => {
  const view = { cx: 0, cy: 0, zoom: 2, width: 100, height: 100, rot: Math.PI / 4 }
  const half = (100 * Math.SQRT2) / 4
  expect(visibleWorldBox(view).maxx).toBeCloseTo(half)
  // The turned square is 141.4 pixels wide, rounded up to 142, plus 2 to spare.
  expect(turnedView(view).width).toBe(144)
})

test('zooming keeps the point under the cursor, and stops at the limits with the same view', () => {
  const view = { cx: 10, cy: 20, zoom: 1, width: 100, height: 80, rot: 1 }
  const zoomed = zoomAt(view, 13, 70, 4)
  expect(zoomed.zoom).toBe(4)
  const before = screenToWorld(view, 13, 70)
  const after = screenToWorld(zoomed, 13, 70)
  expect(Math.hypot(after.x - before.x, after.y - before.y)).toBeLessThan(1e-9)
  expect(zoomAt(view, 0, 0, 2, { min: 0.1, max: 1 })).toBe(view)
  // Outside the limits already: it may come back, but isn't pulled in.
  expect(zoomAt(view, 0, 0, 2, { min: 0.1, max: 0.5 })).toBe(view)
  // The current zoom of 1 serves as the upper limit, so 0.9 is accepted although it is still above
  // 0.5.
  expect(zoomAt(view, 0, 0, 0.9, { min: 0.1, max: 0.5 }).zoom).toBe(0.9)
})

test('far from the origin one can’t zoom in as deep', () => {
  const near = zoomLimits(box(0, 0, 10, 10), 1000, 1000)
  expect(near).toEqual({ min: expect.closeTo(0.092), max: 1e8 })
  // Here 2 ** 36 / 1e7, about 6872, is the limit; near the origin it was 1e9 / 10.
  expect(zoomLimits(box(1e7, 0, 1e7 + 10, 10), 1000, 1000).max).toBeLessThan(7000)
  expect(zoomLimits(null, 10, 10)).toEqual({ min: 1e-9, max: 1e9 })
})
