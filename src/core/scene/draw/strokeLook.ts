/** How a resolved style looks on a canvas: its colour there, its width in pixels and its dashes. */
import type { ResolvedColor } from '../../model/colors.ts'
import type { Document } from '../../model/types.ts'
import { linetypeDashes, sum } from '../drawn/dashes.ts'
import type { ResolvedStyle } from '../sceneItems.ts'

/** Brightness from 0 to 1 of a colour written as six hexadecimal digits; any other form counts as dark. */
export function luminance(colour: string): number {
  const digits = /^#?([0-9a-f]{6})$/i.exec(colour)
  if (!digits) return 0
  const value = Number.parseInt(digits[1], 16)
  const [r, g, b] = [value >> 16, (value >> 8) & 255, value & 255]
  return (0.2126 * r + 0.7152 * g + 0.0722 * b) / 255
}

export function rgbCss([r, g, b]: readonly [number, number, number]): string {
  return `rgb(${r},${g},${b})`
}

export function colourOn(isDark: boolean, color: ResolvedColor): string {
  if (color.auto) return isDark ? '#ffffff' : '#000000'
  return rgbCss(color.rgb)
}

const DEFAULT_WEIGHT_MM = 0.25

export function strokeWidth(style: ResolvedStyle, pixelsPerMm: number): number {
  const mm = style.lw >= 0 ? style.lw : DEFAULT_WEIGHT_MM
  return Math.min(8, Math.max(1, mm * pixelsPerMm))
}

/** A linetype whose whole pattern is shorter than this many pixels is drawn solid. */
const MIN_PERIOD_PX = 2.5

/** The canvas dash pattern of a style at a zoom; empty for a solid line. */
export function dashFor(doc: Document, style: ResolvedStyle, zoom: number): number[] {
  const dashes = linetypeDashes(doc, style)
  if (!dashes || !(sum(dashes) * zoom >= MIN_PERIOD_PX)) return []
  return dashes.map((dash) => (dash === 0 ? 1 : Math.max(0.5, dash * zoom)))
}
