import { describe, expect, test } from 'vitest'
import type { DisplayView } from '../model/types.ts'
import { worldToScreen } from '../scene/displayView.ts'
import {
  type CachedFrame,
  exposedStrips,
  type FrameKey,
  frameKey,
  framePlan,
  placeFrame,
  sameKey,
} from './frameCache.ts'

const selection = new Set([1])
const scene = { version: 3 }
const settings = { dark: true, lineweights: false, transparency: true }
const keyOf = (changes: Partial<Parameters<typeof frameKey>[0]> = {}): FrameKey =>
  frameKey({ scene, settings, selection, dpr: 2, pxWidth: 1600, pxHeight: 1200, ...changes })

const view: DisplayView = { cx: 100, cy: 50, zoom: 4, width: 800, height: 600 }
const key = keyOf()
const frame: CachedFrame = { key, view, exact: true }

describe('the key', () => {
  test.each([
    ['another scene', keyOf({ scene: { version: 3 } })],
    ['a patched scene', keyOf({ scene: { version: 4 } })],
    ['an equal set of selected objects', keyOf({ selection: new Set(selection) })],
    ['a field that only the new one has', { ...key, grid: true }],
  ])('differs for %s', (_, other) => {
    expect(sameKey(key, other)).toBe(false)
    expect(sameKey(other, key)).toBe(false)
  })

  test('sees a selection that was pruned in place', () => {
    const pruned = new Set([1, 2])
    const before = keyOf({ selection: pruned })
    pruned.delete(2)
    expect(sameKey(before, keyOf({ selection: pruned }))).toBe(false)
  })
})

test.each([
  ['nothing changed', {}, null, 'blit'],
  ['the view moved without a gesture', { cx: 101 }, null, 'full'],
  ['a pan moved it by a quarter of a device pixel', { cx: 100 + 0.25 / 8 }, 'pan', 'blit'],
  ['a pan moved it', { cx: 101 }, 'pan', 'shift'],
  ['a pan moved it by the width of the canvas', { cx: 300 }, 'pan', 'full'],
  ['the wheel turned', { zoom: 5 }, 'zoom', 'scale'],
  ['the canvas has another size', { width: 801 }, 'pan', 'full'],
  ['the view was turned', { rot: 0.1 }, 'pan', 'full'],
] as const)('when %s', (_, change, gesture, mode) => {
  expect(framePlan(frame, key, { ...view, ...change }, gesture).mode).toBe(mode)
})

test('after a pan the exact picture is drawn over the one put together', () => {
  const plan = framePlan({ ...frame, exact: false }, key, view, null)
  expect(plan).toEqual({ mode: 'full', under: { s: 1, ox: 0, oy: 0 } })
})

test.each([0, 0.7])('pictures stay under the pointer in a view turned by %s', (rot) => {
  const from = { ...view, rot }
  const turned = { ...frame, view: from }
  const mark = { x: 130, y: 70 }
  const before = worldToScreen(from, mark)

  const panned = { ...from, cx: 103.3, cy: 41.7 }
  const shift = framePlan(turned, key, panned, 'pan')
  if (shift.mode !== 'shift') throw new Error(shift.mode)
  const wanted = worldToScreen(panned, mark)
  expect(Math.abs(before.x + shift.dx / 2 - wanted.x)).toBeLessThanOrEqual(0.25)
  expect(Math.abs(before.y + shift.dy / 2 - wanted.y)).toBeLessThanOrEqual(0.25)
  expect(worldToScreen(shift.view, mark).x).toBeCloseTo(before.x + shift.dx / 2, 6)

  const zoomed = { ...panned, zoom: 7 }
  const scale = framePlan(turned, key, zoomed, 'zoom')
  if (scale.mode !== 'scale') throw new Error(scale.mode)
  expect(before.x * scale.s + scale.ox).toBeCloseTo(worldToScreen(zoomed, mark).x, 6)
  expect(before.y * scale.s + scale.oy).toBeCloseTo(worldToScreen(zoomed, mark).y, 6)
})

test.each([
  [3, 2],
  [-3, 2],
  [3, -2],
  [-3, -2],
  [0, -2],
  [10, 1],
])('the strips of a move by %s, %s cover exactly what it bares', (dx, dy) => {
  const [width, height] = [10, 8]
  const strips = exposedStrips(dx, dy, width, height)
  for (let x = 0; x < width; x++) {
    for (let y = 0; y < height; y++) {
      const isCovered = x - dx >= 0 && x - dx < width && y - dy >= 0 && y - dy < height
      const over = strips.filter(
        ([left, top, w, h]) => x >= left && x < left + w && y >= top && y < top + h,
      )
      expect(over.length).toBe(isCovered ? 0 : 1)
    }
  }
})

test('the picture from before the canvas was made narrower lies about the same centre', () => {
  expect(placeFrame(view, { ...view, width: 600 })).toEqual({ s: 1, ox: -100, oy: 0 })
})
