import { expect, test } from 'vitest'
import { newLayout, paperRects, paperSides } from '../model/layouts.ts'
import type { PageSetup } from '../model/types.ts'
import { isFitted, isPortrait, pageSetupChange, paperNameOf, plotScaleOf } from './pageSetup.ts'

const { plot: a3 } = newLayout('Sheet', 1)

/** The page setup after an unchanged dialog. */
function confirmed(plot: PageSetup, scale: number | null = plotScaleOf(plot)): PageSetup {
  const choice = { paper: paperNameOf(plot), portrait: isPortrait(plot), scale }
  return { ...plot, ...pageSetupChange(plot, { ...choice, plotType: 5, styleSheet: '' }) }
}

test('an upright sheet stays upright, whether or not its size has a name', () => {
  const a4 = { ...a3, paperW: 210, paperH: 297 }
  expect(confirmed(a4)).toMatchObject({ paperName: 'A4', paperW: 297, paperH: 210, rotation: 1 })
  const own = { ...a3, paperName: 'Roll', paperW: 609.6, paperH: 914.4 }
  expect(confirmed(own)).toMatchObject({ paperName: 'Roll', paperW: 609.6, rotation: 0 })
})

test.each([
  { paperW: 210, paperH: 297 },
  { paperW: 210, paperH: 297, rotation: 1 },
  { paperW: 210, paperH: 297, rotation: 3 },
  { paperW: 0, paperH: 0, rotation: 1 },
  { paperW: 0, paperH: 0, rotation: 3 },
  { scaleNum: 0, scaleDen: 50 },
])('what is confirmed unchanged leaves the sheet where it lies: %o', (setup) => {
  const margins = { l: 1, b: 2, r: 3, t: 4 }
  const layout = newLayout('Sheet', 1)
  const origin = { x: 5, y: 6 }
  const plot = { ...a3, margins, origin, ...setup }
  expect(paperRects({ ...layout, plot: confirmed(plot) })).toEqual(paperRects({ ...layout, plot }))
})

test('a sheet without a size can be turned', () => {
  const plot = { ...a3, paperW: 0, paperH: 0 }
  const choice = { paper: null, portrait: true, scale: 1, plotType: 5, styleSheet: '' }
  expect(paperSides({ ...plot, ...pageSetupChange(plot, choice) })).toEqual([297, 420])
})

test('a scale of its own is not announced as the standard one', () => {
  expect(confirmed(a3, 50)).toMatchObject({ scaleNum: 1, scaleDen: 50, flags: 672 })
  expect(confirmed(confirmed(a3, 50), 1)).toMatchObject({ scaleDen: 1, flags: 688, stdScale: 16 })
  expect(confirmed(confirmed(a3, 50), null)).toMatchObject({
    scaleDen: 50,
    flags: 688,
    stdScale: 0,
  })
})

test('a fit counts only where the standard scale does', () => {
  expect(isFitted(confirmed(a3, null))).toBe(true)
  expect(isFitted({ ...a3, stdScale: 0, flags: 0 })).toBe(false)
})
