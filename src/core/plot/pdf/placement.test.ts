import { expect, test } from 'vitest'
import { IS_CENTRED, newLayout, PLOTS_EXTENTS } from '../../model/layouts.ts'
import {
  type LayoutPageOptions,
  type ModelPageOptions,
  placeLayout,
  plotLayout,
} from './placement.ts'

const box = (width: number, height: number) => ({ minx: 0, miny: 0, maxx: width, maxy: height })
const TOO_LARGE =
  'Drawing too large for one PDF page at the requested scale; scaled down to 1:1.976'
const OUTSIDE = 'Drawing does not fit inside the page margins at the requested scale'
const DOT =
  'At this scale the drawing is only 0.38 mm large on paper. Perhaps it has the wrong unit: click the unit at the bottom right.'

test.each<[string, number, number, ModelPageOptions, number[], string[]]>([
  ['a page of its own size', 100, 100, {}, [340.16, 340.16, 2.835], []],
  ['no page beyond 200 inches', 1e4, 100, {}, [14400, 200.15, 1.435], [TOO_LARGE]],
  ['a square upright', 5, 5, { pageSize: 'A4' }, [595.28, 841.89, 107.72], []],
  ['a wide drawing across', 6, 5, { pageSize: 'A4' }, [841.89, 595.28, 107.72], []],
  [
    'what is too large at its scale',
    300,
    9,
    { pageSize: 'A4', scale: 1 },
    [841.89, 595.28, 2.835],
    [OUTSIDE],
  ],
  [
    'a dot of a plan in metres that says millimetres',
    19,
    8,
    { pageSize: 'A4', scale: 0.02 },
    [841.89, 595.28, 0.057],
    [DOT],
  ],
  ['a small part at 1:1', 1.5, 1, { pageSize: 'A4', scale: 1 }, [841.89, 595.28, 2.835], []],
  ['a screw at 1:5', 19, 8, { pageSize: 'A4', scale: 0.2 }, [841.89, 595.28, 0.567], []],
  [
    'paper smaller than the margins',
    10,
    10,
    { pageSize: 'Custom', custom: { w: 10, h: 10 } },
    [28.35, 28.35, 1.417],
    [],
  ],
])('gets %s', (_, width, height, options, [pw, ph, k], warnings) => {
  const placed = plotLayout(box(width, height), options)
  expect(placed.pw).toBeCloseTo(pw, 1)
  expect(placed.ph).toBeCloseTo(ph, 1)
  expect(placed.k).toBeCloseTo(k, 2)
  expect(placed.warnings).toEqual(warnings)
})

test.each([
  ['A5', undefined],
  ['constructor', undefined],
  ['Custom', { w: 9, h: 100 }],
])('there is no paper %s', (pageSize, custom) => {
  expect(() => plotLayout(box(1, 1), { pageSize, custom })).toThrow(
    `Unknown page size: ${pageSize}`,
  )
})

const A3 = [1190.55, 841.89]
const A4 = [841.89, 595.28]
const CUT = 'Sheet: the sheet is larger than A4 at 1:1; its edges are cut off'

test.each<[string, LayoutPageOptions, number[], number, string[]]>([
  ['on its own paper is 1:1', { fit: true, layoutScale: 7 }, A3, 1, []],
  ['is fitted to a smaller paper', { paper: 'A4' }, A4, 200 / 297, []],
  ['is cut off by a smaller paper', { paper: 'A4', fit: false }, A4, 1, [CUT]],
])('a layout %s', (_, options, [pw, ph], scale, warnings) => {
  const placed = placeLayout(newLayout('Sheet', 1), null, options)
  expect(placed.pw).toBeCloseTo(pw, 1)
  expect(placed.ph).toBeCloseTo(ph, 1)
  expect((placed.k * 25.4) / 72).toBeCloseTo(scale, 5)
  expect(placed.warnings).toEqual(warnings)
})

test.each([
  ['where its page setup has them', 0, 10 + 7.5, 20 + 20],
  ['in the middle of the paper when it says so', IS_CENTRED, 210 - 50, 148.5 - 50],
])('the extents of a layout lie %s', (_, flags, left, bottom) => {
  const layout = newLayout('Sheet', 1)
  Object.assign(layout.plot, { plotType: PLOTS_EXTENTS, origin: { x: 10, y: 20 }, flags })
  const extents = { minx: 300, miny: 400, maxx: 400, maxy: 500 }
  const { k, ox, oy, clip } = placeLayout(layout, extents, { area: 'extents', fit: false })
  const [x, y] = [ox + 300 * k, oy + 400 * k].map((points) => (points * 25.4) / 72)
  expect(x).toBeCloseTo(left, 6)
  expect(y).toBeCloseTo(bottom, 6)
  const thickestLine = 2.11
  expect(clip!.maxx - 400).toBeGreaterThan(thickestLine / 2)
})
