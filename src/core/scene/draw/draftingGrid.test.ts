import { expect, test } from 'vitest'
import { axisPositions, cleanMajor, gridStep, snapToGrid } from './draftingGrid.ts'

test.each([
  ['lines wide enough apart stay', 1, 1000, 800, 'lines', 10],
  ['lines too close together coarsen by the major count', 0.5, 1000, 800, 'lines', 50],
  ['too many dots coarsen too', 1, 1600, 1000, 'dots', 50],
] as const)('%s', (_name, zoom, width, height, style, step) => {
  const view = { cx: 0, cy: 0, zoom, width, height }
  expect(gridStep(10, 5, view, style)).toEqual({ step, major: 5 })
})

test('there is no grid without a spacing, or where coordinates are too large to count in', () => {
  expect(gridStep(0, 5, { cx: 0, cy: 0, zoom: 1, width: 10, height: 10 })).toBeNull()
  expect(axisPositions(1e20, 1e20 + 1e5, 10, 5)).toEqual([])
})

test('positions and snapping count from the origin', () => {
  expect(axisPositions(-15, 25, 10, 5)).toEqual([
    { v: -10, major: false },
    { v: 0, major: true },
    { v: 10, major: false },
    { v: 20, major: false },
  ])
  expect(snapToGrid({ x: 14.9, y: -5 }, 10)).toEqual({ x: 10, y: 0 })
  expect(snapToGrid({ x: 15, y: -15 }, 10)).toEqual({ x: 20, y: -10 })
  expect([cleanMajor(0), cleanMajor(101), cleanMajor(2.5), cleanMajor(5)]).toEqual([
    null,
    null,
    null,
    5,
  ])
})
