/**
 * Paper-space layouts: their page setups as read from a file or new, where the paper lies in layout
 * units, and what a plot of it covers.
 */
import { decimalOf, integerOf } from './pairValues.ts'
import type { Box, Layout, PageSetup, Point, RawPair } from './types.ts'

/** A layout without its entities, naming the block record that owns them. */
export type ReadLayout = Omit<Layout, 'entities' | 'block'> & { blockHandle: string }

export interface PaperRects {
  sheet: Box
  printable: Box
}

/** A page in PDF points: a layout point p lands at (p - sheet minimum) * k. */
export interface LayoutPage {
  pw: number
  ph: number
  k: number
  sheet: Box
}

export type PlotArea = 'layout' | 'extents' | 'window'

/** The plot types of a page setup that plots the sheet, what is drawn on it, or a part of it. */
export const PLOTS_LAYOUT = 5
export const PLOTS_EXTENTS = 1
export const PLOTS_WINDOW = 4

/** Bit of the flags of a page setup: what is plotted lies in the middle of the paper. */
export const IS_CENTRED = 4

const A3 = { width: 420, height: 297 }

/** Reads the pairs of a LAYOUT object; each part of the object has group codes of its own. */
export function parseLayoutObject(pairs: readonly RawPair[]): ReadLayout {
  const parts = new Map<string, Map<number, string>>()
  let part = new Map<number, string>()
  for (const [code, value] of pairs) {
    if (code === 100) {
      part = new Map()
      parts.set(value, part)
    } else if (!part.has(code)) part.set(code, value)
  }
  const page = fields(parts.get('AcDbPlotSettings'))
  const layout = fields(parts.get('AcDbLayout'))
  const plot: PageSetup = {
    pageName: page.text(1),
    printer: page.text(2),
    paperName: page.text(4),
    margins: { l: page.real(40), b: page.real(41), r: page.real(42), t: page.real(43) },
    paperW: page.real(44),
    paperH: page.real(45),
    origin: { x: page.real(46), y: page.real(47) },
    scaleNum: page.real(142, 1),
    scaleDen: page.real(143, 1),
    units: page.whole(72, 1),
    rotation: page.whole(73),
    plotType: page.whole(74, PLOTS_LAYOUT),
    flags: page.whole(70),
    window: { x1: page.real(48), y1: page.real(49), x2: page.real(140), y2: page.real(141) },
    imageOrigin: { x: page.real(148), y: page.real(149) },
    styleSheet: page.text(7),
    stdScale: page.whole(75, 16),
  }
  const viewName = page.text(6)
  if (viewName) plot.viewName = viewName
  return {
    name: layout.text(1, 'Layout'),
    tab: layout.whole(71, 1),
    plot,
    limMin: { x: layout.real(10), y: layout.real(20) },
    limMax: { x: layout.real(11, A3.width), y: layout.real(21, A3.height) },
    layoutFlags: layout.whole(70, 1),
    blockHandle: layout.text(330),
  }
}

/** Look-ups with a default for an absent group; a number that can't be read counts as 0. */
function fields(groups: ReadonlyMap<number, string> = new Map()) {
  const read =
    (parse: (text: string, otherwise: number) => number) =>
    (code: number, absent = 0) => {
      const value = groups.get(code)
      return value === undefined ? absent : parse(value, 0)
    }
  return {
    text: (code: number, absent = '') => groups.get(code) ?? absent,
    real: read(decimalOf),
    whole: read(integerOf),
  }
}

/** An empty A3 sheet, landscape, in millimetres. */
export function newLayout(name: string, tab: number): Layout {
  return {
    name,
    tab,
    block: null,
    plot: {
      pageName: '',
      printer: '',
      paperName: 'ISO_A3_(420.00_x_297.00_MM)',
      margins: { l: 7.5, b: 20, r: 7.5, t: 20 },
      paperW: A3.width,
      paperH: A3.height,
      origin: { x: 0, y: 0 },
      scaleNum: 1,
      scaleDen: 1,
      units: 1,
      rotation: 0,
      plotType: PLOTS_LAYOUT,
      flags: 688,
    },
    limMin: { x: 0, y: 0 },
    limMax: { x: A3.width, y: A3.height },
    entities: [],
  }
}

/** The two numbers of the plot scale, paper first; it is 1:1 where a page setup lacks one of them. */
export function scaleParts({ scaleNum, scaleDen }: PageSetup): [paper: number, layout: number] {
  const scale = scaleNum / scaleDen
  return scaleNum > 0 && scale > 0 && scale < Infinity ? [scaleNum, scaleDen] : [1, 1]
}

/** Paper millimetres in one layout unit, the plot scale included. */
export function paperMmPerUnit(plot: PageSetup): number {
  const [paper, layout] = scaleParts(plot)
  return (plot.units === 0 ? 25.4 : 1) * (paper / layout)
}

type Sides = [width: number, height: number]

export const isTurned = ({ rotation }: PageSetup): boolean => rotation === 1 || rotation === 3

/** The width and height of the paper as it is turned, in millimetres; a sheet that has none is an A3 that lies. */
export function paperSides(plot: PageSetup): Sides {
  const { paperW, paperH } = plot
  const [across, up] = isTurned(plot) ? [paperH, paperW] : [paperW, paperH]
  return [paperSize(across, A3.width), paperSize(up, A3.height)]
}

/** The same of the paper as the printer takes it: what a page setup without a size stands for. */
export function unturnedSides(plot: PageSetup): Sides {
  const [width, height] = paperSides(plot)
  return isTurned(plot) ? [height, width] : [width, height]
}

/** The margins of paper turned by so many quarters. */
export function turnedMargins(margins: PageSetup['margins'], quarters: number) {
  let { l, b, r, t } = margins
  for (let i = 0; i < quarters; i++) [l, b, r, t] = [t, l, b, r]
  return { l, b, r, t }
}

/**
 * How far the plot is moved on the paper as it is turned, in millimetres: rightwards and up from the corner of the
 * printable area. The page setup gives it for the paper as the printer takes it.
 */
function plotOffset({ origin: { x, y }, rotation }: PageSetup): Point {
  return rotation & 1 ? { x: y, y: x } : { x, y }
}

/** Where a plot begins that isn't centred, in millimetres from the corner of the paper. */
export function plotCorner(plot: PageSetup): Point {
  const { x, y } = plotOffset(plot)
  const { l, b } = turnedMargins(plot.margins, plot.rotation & 3)
  return { x: l + x, y: b + y }
}

/** How far the layout's origin has been moved away from the paper, in its units without the plot scale. */
function movedOrigin({ imageOrigin, units }: PageSetup): Point {
  const { x, y } = imageOrigin ?? { x: 0, y: 0 }
  return units === 0 ? { x: x / 25.4, y: y / 25.4 } : { x, y }
}

/** Where the paper and its printable area lie, in layout units. */
export function paperRects(layout: Pick<Layout, 'plot' | 'limMin' | 'limMax'>): PaperRects {
  const { plot, limMin, limMax } = layout
  const unit = paperMmPerUnit(plot)
  const [width, height] = paperSides(plot).map((side) => side / unit)
  // They are those of the paper as the printer takes it, and turn with it.
  const { l, b, r, t } = turnedMargins(plot.margins, plot.rotation & 3)
  const [left, bottom, right, top] = [l / unit, b / unit, r / unit, t / unit]
  const offset = plotOffset(plot)
  const moved = movedOrigin(plot)
  let x = 0 - offset.x / unit - moved.x
  let y = 0 - offset.y / unit - moved.y
  // Limits as large as the paper record where it lies.
  const limitsAreSheet =
    plot.plotType !== PLOTS_LAYOUT &&
    limMin &&
    limMax &&
    Math.abs(limMax.x - limMin.x - width) <= 0.01 * width &&
    Math.abs(limMax.y - limMin.y - height) <= 0.01 * height
  if (limitsAreSheet) {
    x = limMin.x + left
    y = limMin.y + bottom
  }
  return {
    sheet: {
      minx: x - left,
      miny: y - bottom,
      maxx: x + width - left,
      maxy: y + height - bottom,
    },
    printable: {
      minx: x,
      miny: y,
      maxx: x + width - left - right,
      maxy: y + height - bottom - top,
    },
  }
}

function paperSize(size: number, otherwise: number): number {
  return size > 0 && size < Infinity ? size : otherwise
}

/** The plot window, or null when it has no area, as in files without one. */
export function layoutPlotWindow({ window }: PageSetup): Box | null {
  if (!window || window.x1 === window.x2 || window.y1 === window.y2) return null
  return {
    minx: Math.min(window.x1, window.x2),
    miny: Math.min(window.y1, window.y2),
    maxx: Math.max(window.x1, window.x2),
    maxy: Math.max(window.y1, window.y2),
  }
}

/** What the page setup has plotted. */
export function plottedArea(plot: PageSetup): PlotArea {
  if (plot.plotType === PLOTS_EXTENTS) return 'extents'
  return plot.plotType === PLOTS_WINDOW && layoutPlotWindow(plot) ? 'window' : 'layout'
}

/** What a plot of the layout covers. */
export function layoutPlotRegion(
  layout: Pick<Layout, 'plot' | 'limMin' | 'limMax'>,
  area: PlotArea | string,
  extents: Box | null = null,
): Box {
  if (area === 'extents' && extents) {
    if (extents.maxx >= extents.minx && extents.maxy >= extents.miny) return extents
  }
  const window = area === 'window' ? layoutPlotWindow(layout.plot) : null
  return window ?? paperRects(layout).sheet
}

export function layoutPage(layout: Pick<Layout, 'plot' | 'limMin' | 'limMax'>): LayoutPage {
  const k = (72 / 25.4) * paperMmPerUnit(layout.plot)
  const { sheet } = paperRects(layout)
  return { pw: (sheet.maxx - sheet.minx) * k, ph: (sheet.maxy - sheet.miny) * k, k, sheet }
}
