/** Tells, before a layout is plotted, at which scale it will come out. */
import { plotScaleOf } from '../layouts/pageSetup.ts'
import { layoutMmPerUnit } from '../layouts/viewports.ts'
import { layoutPlotRegion, type PlotArea } from '../model/layouts.ts'
import type { Box, Layout } from '../model/types.ts'
import { CUSTOM_PAPER, type CustomPaper, OWN_PAPER, validCustomMm } from './papers.ts'
import { PT_PER_MM, pageFit, placeOnOwnPaper } from './pdf/placement.ts'

export const CUSTOM_SIZE_TEXT = 'Enter a custom page width and height from 10 to 5000 mm.'

const AREA_NAMES: Record<PlotArea, string> = {
  layout: 'layout sheet',
  extents: 'extents',
  window: 'window',
}

export interface SheetPlot {
  /** "layout" for the layout's own, or the name of another. */
  paper: string
  custom: CustomPaper
  area: PlotArea
  /** What lies on the sheet. */
  extents: Box | null
  fit: boolean
  /** N of 1:N; counts where nothing is fitted. */
  n: number
}

export function sheetScaleText(
  layout: Layout,
  { paper, custom, area, extents, fit, n }: SheetPlot,
): string {
  if (paper === CUSTOM_PAPER && !(validCustomMm(custom.w) && validCustomMm(custom.h))) {
    return CUSTOM_SIZE_TEXT
  }
  const isOwn = paper === OWN_PAPER
  if (isOwn && area === 'layout') {
    return `Scale ${ratioText(1 / plotScaleOf(layout.plot))} on the layout's own paper`
  }

  const { minx, miny, maxx, maxy } = layoutPlotRegion(layout, area, extents)
  const k = (layoutMmPerUnit(layout.plot) / n) * PT_PER_MM
  const [w, h] = [(maxx - minx) * k, (maxy - miny) * k]
  const named = isOwn ? null : pageFit(w, h, paper, { fit, custom })
  const placed = named ?? placeOnOwnPaper(layout, area, w, h, fit)
  const sheet = named ? `${paper} ${named.orientation}` : "the layout's own paper"
  const cut = placed.fits ? '' : ' (larger than the paper: edges cut off)'
  const ratio = ratioText(placed.scale / n)
  return `${fit ? 'Fit' : 'Scale'}: ${ratio} of the layout, ${AREA_NAMES[area]} on ${sheet}${cut}`
}

/** Paper : layout. */
function ratioText(scale: number): string {
  const rounded = (value: number) => Number(value.toFixed(2))
  return scale <= 1 ? `1:${rounded(1 / scale)}` : `${rounded(scale)}:1`
}
