/**
 * Dash patterns in drawing units, as every output takes them: on and off in turn, beginning with on and
 * even in number. A dot is a dash of length 0.
 */
import { nameKey } from '../../model/names.ts'
import type { Document, Linetype } from '../../model/types.ts'
import type { ResolvedStyle } from '../sceneItems.ts'

/** Dashes with a smaller share of their pattern only hold its letters or shapes. */
const LEAST_DASHES = 0.01

/** The dashes of a linetype at the style's scale; null for a solid line. */
export function linetypeDashes(
  doc: Document,
  { lt, lts }: Pick<ResolvedStyle, 'lt' | 'lts'>,
): number[] | null {
  const name = nameKey(lt || 'CONTINUOUS')
  if (name === 'CONTINUOUS' || name === 'BYLAYER' || name === 'BYBLOCK') return null
  const linetype = doc.linetypes.get(name)
  if (!linetype?.pattern?.length || isOnlyMarks(linetype)) return null
  const { dashes } = onAndOff(linetype.pattern, lts || 1)
  return sum(dashes) > 0 ? dashes : null
}

/**
 * Insulation, for one, is nothing but shapes. As they aren't drawn, a solid line shows where it runs. Old formats keep
 * only the pattern of such a linetype, in which two gaps meet where a shape stood.
 */
function isOnlyMarks({ pattern, marks }: Linetype): boolean {
  const hasMarks = !!marks || pattern.some((part, i) => part < 0 && pattern[i + 1] < 0)
  if (!hasMarks) return false
  const dashes = sum(pattern.filter((part) => part > 0))
  return dashes < sum(pattern.map(Math.abs)) * LEAST_DASHES
}

/**
 * A stored pattern, whose gaps are negative, in turns of on and off, from the first dash that follows a gap; `lead`
 * is how far along the line that is. Empty for nothing but dashes, or nothing but gaps.
 */
export function onAndOff(
  pattern: readonly number[],
  scale = 1,
): { dashes: number[]; lead: number } {
  const first = pattern.findIndex((part, i) => part >= 0 && pattern.at(i - 1)! < 0)
  if (first < 0) return { dashes: [], lead: 0 }
  const before = pattern.slice(0, first)
  const dashes: number[] = []
  for (const part of [...pattern.slice(first), ...before]) {
    const length = Math.abs(part) * scale
    const isGap = part < 0
    const isGapNext = dashes.length % 2 === 1
    // Gaps in a row are one, and so are dashes: letters or shapes stand between.
    if (isGap === isGapNext) dashes.push(length)
    else dashes[dashes.length - 1] += length
  }
  return { dashes, lead: sum(before.map(Math.abs)) * scale }
}

export function sum(lengths: readonly number[]): number {
  let total = 0
  for (const length of lengths) total += length
  return total
}
