import { expect, it } from 'vitest'
import {
  layoutPage,
  layoutPlotRegion,
  layoutPlotWindow,
  newLayout,
  paperMmPerUnit,
  paperRects,
  parseLayoutObject,
} from './layouts.ts'
import type { Box, PageSetup, RawPair } from './types.ts'

const box = (minx: number, miny: number, maxx: number, maxy: number): Box => ({
  minx,
  miny,
  maxx,
  maxy,
})
const margins = { l: 0, b: 0, r: 0, t: 0 }
const limits = { limMin: { x: -10, y: -20 }, limMax: { x: 410, y: 277 } }

it.each([
  ['a new layout', {}, {}, [-7.5, -20, 412.5, 277], [0, 0, 405, 257]],
  ['a plot that is moved', { origin: { x: 5, y: 2 } }, {}, [-12.5, -22, 407.5, 275], null],
  [
    'a turned plot that is moved, in inches',
    { origin: { x: 25.4, y: 50.8 }, rotation: 3, units: 0, paperW: 254, paperH: 508, margins },
    {},
    [-2, -1, 18, 9],
    [-2, -1, 18, 9],
  ],
  [
    'a turned sheet',
    { rotation: 1, margins: { l: 1, b: 2, r: 3, t: 4 } },
    {},
    [-4, -1, 293, 419],
    [0, 0, 291, 416],
  ],
  [
    'limits that are the sheet',
    { plotType: 1 },
    limits,
    [-10, -20, 410, 277],
    [-2.5, 0, 402.5, 257],
  ],
  ['limits of a layout plot', {}, limits, [-7.5, -20, 412.5, 277], [0, 0, 405, 257]],
  [
    'a sheet far from the origin, in inches at 1:2',
    { imageOrigin: { x: -2540, y: 254 }, units: 0, scaleDen: 2, paperW: 254, paperH: 508, margins },
    {},
    [100, -10, 120, 30],
    null,
  ],
  ['a senseless paper size', { paperW: -420, paperH: Infinity }, {}, [-7.5, -20, 412.5, 277], null],
  ['a plot scale of 1:2', { scaleDen: 2 }, {}, [-15, -40, 825, 554], null],
  ['a plot scale without one side', { scaleDen: 0 }, {}, [-7.5, -20, 412.5, 277], null],
] as [string, Partial<PageSetup>, object, number[], number[] | null][])(
  'lays out the paper of %s',
  (_, plot, props, sheet, printable) => {
    const layout = newLayout('A', 1)
    const rects = paperRects({ ...layout, ...props, plot: { ...layout.plot, ...plot } })
    expect(Object.values(rects.sheet)).toEqual(sheet)
    if (printable) expect(Object.values(rects.printable)).toEqual(printable)
  },
)

it('makes an inch page of 72 points a unit', () => {
  const layout = newLayout('A', 1)
  Object.assign(layout.plot, { units: 0, paperW: 279.4, paperH: 215.9 })
  const { pw, ph, k } = layoutPage(layout)
  expect([pw, ph, k].map((n) => Math.round(n * 1e9) / 1e9)).toEqual([792, 612, 72])
  expect(paperMmPerUnit(layout.plot)).toBe(25.4)
})

it('reads each part of a LAYOUT object for itself', () => {
  const pairs: RawPair[] = [
    [330, 'OWNER'],
    [100, 'AcDbPlotSettings'],
    [1, 'Setup'],
    [44, 'wide'],
    [74, 'x'],
    [70, '688.9'],
    [100, 'AcDbLayout'],
    [1, 'Ground floor'],
    [71, '3'],
    [330, '1F'],
    [330, '20'],
  ]
  const layout = parseLayoutObject(pairs)
  expect(layout).toMatchObject({ name: 'Ground floor', tab: 3, blockHandle: '1F', layoutFlags: 1 })
  expect(layout.plot).toMatchObject({ pageName: 'Setup', paperW: 0, plotType: 0, flags: 688 })
  expect(parseLayoutObject([])).toMatchObject({ name: 'Layout', plot: { plotType: 5, units: 1 } })
})

it('plots the sheet where the extents or the window have no area', () => {
  const layout = newLayout('A', 1)
  const { sheet } = paperRects(layout)
  expect(layoutPlotRegion(layout, 'extents', box(1, 0, -1, 0))).toEqual(sheet)
  expect(layoutPlotRegion(layout, 'extents', box(1, 0, 5, 0))).toEqual(box(1, 0, 5, 0))
  layout.plot.window = { x1: 5, y1: 9, x2: 1, y2: 2 }
  expect(layoutPlotRegion(layout, 'window')).toEqual(box(1, 2, 5, 9))
  layout.plot.window.x2 = 5
  expect(layoutPlotWindow(layout.plot)).toBeNull()
  expect(layoutPlotRegion(layout, 'window')).toEqual(sheet)
})
