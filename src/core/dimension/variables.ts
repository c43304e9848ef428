/** Reading the variables of a dimension style, which may come from any file. */
import type { DimensionStyle } from '../model/types.ts'

/** A numeric variable, or `absent` when the style has none or holds no finite number. */
export function numberOf(style: DimensionStyle, variable: string, absent: number): number {
  const stored = style[variable]
  if (stored === undefined || stored === '') return absent
  const value = Number(stored)
  return Number.isFinite(value) ? value : absent
}

/** A text variable, or nothing when the style has none. */
export function textOf(style: DimensionStyle, variable: string): string | undefined {
  const stored = style[variable]
  return stored === undefined ? undefined : String(stored)
}
