/** How a resolved style looks on a canvas: its colour there, its width in pixels and its dashes. */
import type { Document } from '../../model/types.ts'
import type { ResolvedColor, ResolvedStyle } from '../sceneItems.ts'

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
  const name = (style.lt || 'CONTINUOUS').toUpperCase()
  if (name === 'CONTINUOUS' || name === 'BYLAYER') return []
  const pattern = doc.linetypes.get(name)?.pattern
  if (!pattern?.length) return []
  const scale = style.lts * zoom
  if (!(sum(pattern) * scale >= MIN_PERIOD_PX)) return []
  const dashes = joinGaps(pattern).map((part) =>
    part === 0 ? 1 : Math.max(0.5, Math.abs(part) * scale),
  )
  return dashes.length % 2 ? [...dashes, ...dashes] : dashes
}

/**
 * Gaps in a row as one, because a canvas takes dashes and gaps in turn. A linetype with letters has them:
 * the letters stand between two gaps.
 */
export function joinGaps(pattern: readonly number[]): number[] {
  const parts: number[] = []
  for (const part of pattern) {
    if (part < 0 && parts[parts.length - 1] < 0) parts[parts.length - 1] += part
    else parts.push(part)
  }
  return parts
}

/** The length of a pattern of dashes and gaps. */
export function sum(pattern: readonly number[]): number {
  let total = 0
  for (const part of pattern) total += Math.abs(part)
  return total
}
