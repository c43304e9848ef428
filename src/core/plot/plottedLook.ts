/** How an item looks on paper: its colour, lineweight and dashes, once the pens of a plot style table had their say. */
import { type ResolvedColor, type Rgb, type RunColor, runAci, runColor } from '../model/colors.ts'
import type { Document } from '../model/types.ts'
import { linetypeDashes } from '../scene/drawn/dashes.ts'
import type { ResolvedStyle } from '../scene/sceneItems.ts'
import { luma, type PlotPen, type PlotStyleTable } from './plotStyleTable.ts'

export interface ColorOptions {
  monochrome?: boolean
  /** Monochrome leaves greys as they are. */
  keepGreys?: boolean
  /** The drawing compares two others: its colours have a meaning that monochrome must keep. */
  compare?: boolean
  darkBackground?: boolean
}

type Table = PlotStyleTable | null | undefined
type Colored = Pick<ResolvedStyle, 'color' | 'aci'>

/** Millimetres of the default lineweight. */
const DEFAULT_LW_MM = 0.25

/** The linetypes that the first numbers of a pen's linetype stand for. */
const PEN_LINETYPES = ['CONTINUOUS', 'DASHED', 'DOT', 'DASHDOT']

const BLACK: Rgb = [0, 0, 0]
const WHITE: Rgb = [255, 255, 255]
/** What changed, in a drawing that compares two others, and what that prints as in monochrome. */
const AMBER: Rgb = [255, 191, 0]
const MONO_CHANGED: Rgb = [96, 96, 96]

/** Named tables are never applied. */
const isApplied = (table: Table): table is PlotStyleTable => table?.kind === 'ctb'

/** The pen that an item plots with; null without a table, and for a true colour. */
function penOf({ aci }: Pick<ResolvedStyle, 'aci'>, table: Table): PlotPen | null {
  if (!isApplied(table) || !Number.isInteger(aci) || !(aci! >= 1 && aci! <= 255)) return null
  return table.styles[aci! - 1] ?? null
}

function isKeptGrey([r, g, b]: Rgb): boolean {
  return r === g && g === b && r > 0 && r < 255
}

/** With a table the other options count for nothing, but for the background. */
export function colorRgb(style: Colored, options: ColorOptions = {}, table: Table = null): Rgb {
  const { darkBackground = false } = options
  if (isApplied(table))
    return pennedColor(ownColor(style.color, darkBackground), penOf(style, table))
  return options.monochrome
    ? monochromeColor(style.color, options)
    : ownColor(style.color, darkBackground)
}

function ownColor({ auto, rgb }: ResolvedColor, onDark: boolean): Rgb {
  if (!auto) return rgb
  return onDark ? WHITE : BLACK
}

function monochromeColor({ auto, rgb }: ResolvedColor, options: ColorOptions): Rgb {
  const { keepGreys, compare } = options
  if (auto || !(keepGreys || compare)) return BLACK
  if (isKeptGrey(rgb)) return rgb
  return compare && rgb.every((value, i) => value === AMBER[i]) ? MONO_CHANGED : BLACK
}

function pennedColor(own: Rgb, pen: PlotPen | null): Rgb {
  if (!pen) return own
  let [r, g, b] = pen.color ?? own
  if (pen.grayscale) r = g = b = luma([r, g, b])
  const strength = Math.max(0, pen.screening) / 100
  if (strength >= 1) return [r, g, b]
  const faded = (value: number) => Math.round(255 - (255 - value) * strength)
  return [faded(r), faded(g), faded(b)]
}

/** The colour of a run of MTEXT. */
export function runRgb(
  run: RunColor | null,
  style: ResolvedStyle,
  options: ColorOptions = {},
  table: Table = null,
): Rgb {
  if (!isApplied(table) && options.monochrome) return colorRgb(style, options)
  const color = runColor(run, style) ?? style.color
  return colorRgb({ color, aci: runAci(run, style) }, options, table)
}

/** Millimetres; a pen's own lineweight counts even where lineweights are off. */
export function lineweightMm(
  style: ResolvedStyle,
  lineweights = true,
  table: Table = null,
): number {
  const pen = penOf(style, table)
  if (pen && pen.lineweight !== null) return pen.lineweight
  return lineweights && style.lw >= 0 ? style.lw : DEFAULT_LW_MM
}

/** Dashes and gaps in turn, in drawing units; null for a solid line. */
export function dashUnits(
  doc: Document,
  style: ResolvedStyle,
  table: Table = null,
): number[] | null {
  const number = penOf(style, table)?.linetype ?? null
  if (number === 0) return null
  const lt = number === null ? undefined : PEN_LINETYPES[number]
  const isThere = lt !== undefined && !!doc.linetypes.get(lt)?.pattern?.length
  return linetypeDashes(doc, isThere ? { lt, lts: style.lts } : style)
}

/** A dot's share of the thinnest line's width: more than nothing, and too little to be seen. */
const DOT = 0.01

/**
 * Dashes as a file gets them, in the units of `thinnest`, the width of its thinnest line. Viewers that draw with
 * Cairo leave out dashes of no length. What a dot gets is taken from the gap after it: the pattern stays as long.
 */
export function writtenDashes(dashes: readonly number[], thinnest: number): number[] {
  const dot = thinnest * DOT
  const written = [...dashes]
  for (let i = 0; i < written.length; i += 2) {
    if (written[i] === 0 && written[i + 1] > dot) {
      written[i] = dot
      written[i + 1] -= dot
    }
  }
  return written
}
