import { expect, test } from 'vitest'
import { newLayout } from '../model/layouts.ts'
import { placeLayout } from './pdf/placement.ts'
import { type SheetPlot, sheetScaleText } from './sheetScale.ts'

const A3 = newLayout('A3', 1)
const plot = { custom: { w: 420, h: 297 }, area: 'layout', extents: null, fit: true, n: 1 } as const
const small = { minx: 0, miny: 0, maxx: 10, maxy: 20 }

test.each<[change: Partial<SheetPlot> & { paper: string }, text: string]>([
  [{ paper: 'layout' }, "Scale 1:1 on the layout's own paper"],
  [{ paper: 'A1' }, 'Fit: 1.97:1 of the layout, layout sheet on A1 landscape'],
  [{ paper: 'A4', fit: false, n: 2 }, 'Scale: 1:2 of the layout, layout sheet on A4 landscape'],
  [
    { paper: 'A4', fit: false },
    'Scale: 1:1 of the layout, layout sheet on A4 landscape (larger than the paper: edges cut off)',
  ],
  [
    { paper: 'layout', area: 'extents', extents: small, fit: false, n: 0.5 },
    "Scale: 2:1 of the layout, extents on the layout's own paper",
  ],
  [
    { paper: 'Custom', custom: { w: 9, h: 20 } },
    'Enter a custom page width and height from 10 to 5000 mm.',
  ],
])('%o is told as it will be plotted', (change, text) => {
  expect(sheetScaleText(A3, { ...plot, ...change })).toBe(text)
})

test('a sheet that its page setup reduces is not told as 1:1', () => {
  const halved = { ...A3, plot: { ...A3.plot, scaleNum: 1, scaleDen: 2 } }
  const text = sheetScaleText(halved, { ...plot, paper: 'layout' })
  expect(text).toBe("Scale 1:2 on the layout's own paper")
  const { warnings } = placeLayout(halved, null, { paper: 'A4', fit: false })
  expect(warnings).toEqual(['A3: the sheet is larger than A4 at 1:2; its edges are cut off'])
})
