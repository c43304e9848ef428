/** What the page setup dialog shows of a layout's page setup, and what its answers change in it. */
import {
  IS_CENTRED,
  isTurned,
  PLOTS_LAYOUT,
  scaleParts,
  turnedMargins,
  unturnedSides,
} from '../model/layouts.ts'
import type { PageSetup } from '../model/types.ts'

/** Long and short side in millimetres. */
export const PAPER_SIZES: readonly (readonly [name: string, long: number, short: number])[] = [
  ['A4', 297, 210],
  ['A3', 420, 297],
  ['A2', 594, 420],
  ['A1', 841, 594],
  ['A0', 1189, 841],
  ['Letter', 279.4, 215.9],
  ['Tabloid', 431.8, 279.4],
]
const SAME_MM = 0.6

/** Bit of the flags: the standard scale holds, not the two numbers. */
const USE_STANDARD_SCALE = 16
export const FIT = 0
const ONE_TO_ONE = 16

export interface PageChoice {
  /** A name of `PAPER_SIZES`; null keeps the present paper. */
  paper: string | null
  portrait: boolean
  /** The N of "1:N"; null fits the layout to the paper. */
  scale: number | null
  plotType: number
  styleSheet: string
}

export function paperNameOf(plot: PageSetup): string | null {
  const sides = unturnedSides(plot)
  const [long, short] = [Math.max(...sides), Math.min(...sides)]
  const isThis = ([, l, s]: (typeof PAPER_SIZES)[number]) =>
    Math.abs(l - long) < SAME_MM && Math.abs(s - short) < SAME_MM
  return PAPER_SIZES.find(isThis)?.[0] ?? null
}

export function isPortrait(plot: PageSetup): boolean {
  const [width, height] = unturnedSides(plot)
  return isTurned(plot) !== height > width
}

/** Some files name a fit that doesn't hold, beside a scale that does. */
export function isFitted({ stdScale, flags }: Pick<PageSetup, 'stdScale' | 'flags'>): boolean {
  return stdScale === FIT && (flags & USE_STANDARD_SCALE) !== 0
}

/** The N of the plot scale "1:N". */
export function plotScaleOf(plot: PageSetup): number {
  const [paper, layout] = scaleParts(plot)
  return layout / paper
}

export function pageSetupChange(plot: PageSetup, choice: PageChoice): Partial<PageSetup> {
  const { paper, portrait, scale, plotType, styleSheet } = choice
  const [width, height] = unturnedSides(plot)
  const size = PAPER_SIZES.find(([name]) => name === paper)
  const [paperName, paperW, paperH] = size ?? [plot.paperName, width, height]
  const change: Partial<PageSetup> = { paperName, paperW, paperH, plotType, styleSheet }
  // The list has its papers lying; an upright one is turned there, and its margins with it.
  if (paperW >= paperH !== width >= height) {
    change.margins = turnedMargins(plot.margins, plot.rotation & 1 ? plot.rotation : 3)
    change.origin = { x: plot.origin.y, y: plot.origin.x }
  }
  change.rotation = portrait === paperW >= paperH ? 1 : 0
  change.stdScale = scale === null ? FIT : ONE_TO_ONE
  if (scale !== null) Object.assign(change, { scaleNum: 1, scaleDen: scale })
  // Programs that find the bit set plot at 1:1, whatever the numbers say.
  change.flags =
    scale === null || scale === 1
      ? plot.flags | USE_STANDARD_SCALE
      : plot.flags & ~USE_STANDARD_SCALE
  // A part of the sheet that is chosen here has no place of its own on the paper.
  if (plotType !== plot.plotType && plotType !== PLOTS_LAYOUT) change.flags |= IS_CENTRED
  return change
}
