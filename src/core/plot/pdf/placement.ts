/** Where a drawing or a sheet lies on its page, in points from the lower left corner. */
import { widened } from '../../geometry/boxes.ts'
import { plotScaleOf } from '../../layouts/pageSetup.ts'
import {
  IS_CENTRED,
  type LayoutPage,
  layoutPage,
  layoutPlotRegion,
  PLOTS_EXTENTS,
  PLOTS_WINDOW,
  type PlotArea,
  paperMmPerUnit,
  plotCorner,
} from '../../model/layouts.ts'
import type { Box, Layout } from '../../model/types.ts'
import { CUSTOM_PAPER, type CustomPaper, PAPERS, validCustomMm } from '../papers.ts'

export const PT_PER_MM = 72 / 25.4
/** 200 inches: programs that read PDF need not show more. */
export const MAX_PAGE_PT = 14400
/** Millimetres around a layout that is put on some paper. */
const LAYOUT_FIT_MARGIN_MM = 5
/** Half of the thickest line: so far what lies along the edge of the extents reaches beyond them. */
export const BEYOND_EXTENTS_MM = 1.06

/** A drawing point p lands at p * k + o. */
export interface Placement {
  k: number
  ox: number
  oy: number
}

export interface PagePlacement extends Placement {
  pw: number
  ph: number
  warnings: string[]
}

export interface ModelPageOptions {
  /** The name of a paper, or "fit" for a page of the drawing's own size. */
  pageSize?: string
  custom?: CustomPaper | null
  orientation?: 'auto' | 'landscape' | 'portrait'
  /** Millimetres on every side. */
  margin?: number
  /** Millimetres on paper for each drawing unit; without it the drawing is fitted to a paper. */
  scale?: number | null
  centre?: boolean
  /** Only for warnings about the scale. */
  mmPerUnit?: number
}

export interface LayoutPageOptions {
  /** "layout" for the layout's own paper, or the name of another. */
  paper?: string | null
  custom?: CustomPaper | null
  area?: PlotArea | null
  fit?: boolean
  /** Millimetres on paper for each layout unit, in place of that of the page setup. */
  layoutScale?: number | null
}

/** The sides of a paper in points, as its name has them. */
function paperSides(name: string, custom?: CustomPaper | null): [number, number] {
  const paper = PAPERS.find((each) => each.name === name)
  if (paper) return [paper.width * PT_PER_MM, paper.height * PT_PER_MM]
  if (name === CUSTOM_PAPER && validCustomMm(custom?.w) && validCustomMm(custom?.h)) {
    return [custom.w * PT_PER_MM, custom.h * PT_PER_MM]
  }
  throw new Error(`Unknown page size: ${name}`)
}

function turned([a, b]: [number, number], isLandscape: boolean): [number, number] {
  return isLandscape ? [Math.max(a, b), Math.min(a, b)] : [Math.min(a, b), Math.max(a, b)]
}

/** Millimetres on paper for each drawing unit at 1:n. */
export function plotScale(n: number, mmPerUnit = 1): number {
  return mmPerUnit / n
}

/** Of a plan in metres that says millimetres, no more is left even on the largest paper; details are larger. */
const LEAST_PLOT_MM = 2

/** The page for a part of model space. */
export function plotLayout(region: Box, options: ModelPageOptions = {}): PagePlacement {
  const { pageSize = 'fit', orientation = 'auto', margin = 10, centre = true } = options
  const scale = options.scale && options.scale > 0 ? options.scale : null
  const w = Math.max(region.maxx - region.minx, 1e-9)
  const h = Math.max(region.maxy - region.miny, 1e-9)
  let m = margin * PT_PER_MM
  const warnings: string[] = []
  let k: number
  let pw: number
  let ph: number
  if (pageSize === 'fit') {
    const most = Math.min((MAX_PAGE_PT - 2 * m) / w, (MAX_PAGE_PT - 2 * m) / h)
    k = (scale ?? 1) * PT_PER_MM
    if (k > most) {
      k = most
      const n = ((options.mmPerUnit ?? 1) * PT_PER_MM) / k
      warnings.push(
        `Drawing too large for one PDF page at the requested scale; scaled down to 1:${fourDigits(n)}`,
      )
    }
    pw = w * k + 2 * m
    ph = h * k + 2 * m
  } else {
    const isLandscape = orientation === 'landscape' || (orientation === 'auto' && w > h)
    ;[pw, ph] = turned(paperSides(pageSize, options.custom), isLandscape)
    m = marginOn(pw, ph, margin)
    const fitting = Math.min((pw - 2 * m) / w, (ph - 2 * m) / h)
    k = scale === null ? fitting : scale * PT_PER_MM
    if (scale !== null && !fits(w * k, h * k, pw - 2 * m, ph - 2 * m)) {
      warnings.push('Drawing does not fit inside the page margins at the requested scale')
    }
  }
  const size = (Math.max(w, h) * k) / PT_PER_MM
  const isReduced = scale !== null && scale < (options.mmPerUnit ?? 1)
  if (isReduced && size < LEAST_PLOT_MM) {
    warnings.push(
      `At this scale the drawing is only ${fourDigits(size)} mm large on paper. Perhaps it has the wrong unit: click the unit at the bottom right.`,
    )
  }
  const left = centre ? (pw - w * k) / 2 : m
  const bottom = centre ? (ph - h * k) / 2 : m
  return { pw, ph, k, ox: left - region.minx * k, oy: bottom - region.miny * k, warnings }
}

/** The smallest of papers have no room for a usual margin: half of them stays free for the drawing. */
const marginOn = (pw: number, ph: number, margin: number): number =>
  Math.min(margin * PT_PER_MM, Math.min(pw, ph) / 4)

const fits = (w: number, h: number, roomW: number, roomH: number): boolean =>
  w <= roomW + 1e-6 && h <= roomH + 1e-6

const fourDigits = (n: number): string =>
  Number(n.toPrecision(4)).toLocaleString('en', {
    useGrouping: false,
    maximumSignificantDigits: 4,
  })

export interface SheetPlacement {
  pw: number
  ph: number
  /** Points on the page for each point of the sheet. */
  scale: number
  ox: number
  oy: number
  /** Whether all of it lies inside the margins. */
  fits: boolean
}

/** A sheet in the middle of a page; all in points. */
export function placeOnPage(
  sheetW: number,
  sheetH: number,
  pw: number,
  ph: number,
  { fit = true, margin = LAYOUT_FIT_MARGIN_MM }: { fit?: boolean; margin?: number } = {},
): SheetPlacement {
  const m = marginOn(pw, ph, margin)
  const w = Math.max(sheetW, 1e-9)
  const h = Math.max(sheetH, 1e-9)
  const scale = fit ? Math.min((pw - 2 * m) / w, (ph - 2 * m) / h) : 1
  return {
    pw,
    ph,
    scale,
    ox: (pw - w * scale) / 2,
    oy: (ph - h * scale) / 2,
    fits: fits(w * scale, h * scale, pw - 2 * m, ph - 2 * m),
  }
}

/** A sheet in the middle of a named paper that is turned to suit it. */
export function pageFit(
  sheetW: number,
  sheetH: number,
  paper: string,
  options: { fit?: boolean; margin?: number; custom?: CustomPaper | null } = {},
): SheetPlacement & { orientation: 'landscape' | 'portrait' } {
  const isLandscape = sheetW > sheetH
  const [pw, ph] = turned(paperSides(paper, options.custom), isLandscape)
  return {
    ...placeOnPage(sheetW, sheetH, pw, ph, options),
    orientation: isLandscape ? 'landscape' : 'portrait',
  }
}

/** What is plotted of a layout on the layout's own paper: in its middle, or where the page setup has it. */
export function placeOnOwnPaper(
  layout: Layout,
  area: PlotArea,
  w: number,
  h: number,
  fit: boolean,
): SheetPlacement {
  const { pw, ph } = layoutPage(layout)
  const placed = placeOnPage(w, h, pw, ph, { fit })
  const { plot } = layout
  const isSetUp = plot.plotType === (area === 'window' ? PLOTS_WINDOW : PLOTS_EXTENTS)
  if (fit || !isSetUp || plot.flags & IS_CENTRED) return placed
  const corner = plotCorner(plot)
  const [ox, oy] = [corner.x * PT_PER_MM, corner.y * PT_PER_MM]
  return { ...placed, ox, oy, fits: Math.min(ox, oy) >= 0 && fits(ox + w, oy + h, pw, ph) }
}

/** The page for a layout; `clip` is the part of it that is plotted, null where nothing is cut off. */
export function placeLayout(
  layout: Layout,
  extents: Box | null,
  options: LayoutPageOptions = {},
): PagePlacement & { clip: Box | null } {
  const { custom, fit = true, layoutScale } = options
  const paper = options.paper || 'layout'
  const area = options.area || 'layout'
  const own = layoutPage(layout)
  if (paper === 'layout' && area === 'layout') return onOwnPaper(layout.name, own)

  const region = layoutPlotRegion(layout, area, extents)
  const k0 = (layoutScale || paperMmPerUnit(layout.plot)) * PT_PER_MM
  const w = (region.maxx - region.minx) * k0
  const h = (region.maxy - region.miny) * k0
  const placed =
    paper === 'layout'
      ? placeOnOwnPaper(layout, area, w, h, fit)
      : pageFit(w, h, paper, { fit, custom })
  const k = k0 * placed.scale
  const warnings: string[] = []
  if (!placed.fits) {
    const sheet = paper === 'layout' ? "the layout's paper" : paper
    warnings.push(
      area === 'layout' && !layoutScale
        ? `${layout.name}: the sheet is larger than ${sheet} at 1:${fourDigits(plotScaleOf(layout.plot))}; its edges are cut off`
        : `${layout.name}: the plot area (${area}) is larger than ${sheet} at this scale; its edges are cut off`,
    )
  }
  const { pw, ph } = placed
  const clip = area === 'extents' ? widened(region, (BEYOND_EXTENTS_MM * PT_PER_MM) / k) : region
  const [ox, oy] = [placed.ox - region.minx * k, placed.oy - region.miny * k]
  return { pw, ph, k, ox, oy, warnings, clip }
}

function onOwnPaper(
  name: string,
  { pw, ph, k, sheet }: LayoutPage,
): ReturnType<typeof placeLayout> {
  // Such a page is given in larger units, which not every program knows.
  const isHuge = Math.max(pw, ph) > MAX_PAGE_PT
  const warnings = isHuge
    ? [`${name}: the paper is longer than 200 inches; some programs show and print it smaller`]
    : []
  return { pw, ph, k, ox: -sheet.minx * k, oy: -sheet.miny * k, warnings, clip: null }
}
