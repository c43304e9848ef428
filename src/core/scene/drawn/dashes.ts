/**
 * Dash patterns in drawing units, as every output takes them: on and off in turn, beginning with on and
 * even in number. A dot is a dash of length 0.
 */
import { nameKey } from '../../model/names.ts'
import type { Document, Linetype } from '../../model/types.ts'
import type { ResolvedStyle } from '../sceneItems.ts'

/** The share of a pattern with letters or shapes that dashes have at least where they are to be seen, too. */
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
 * A stored pattern, whose gaps are negative, in turns of on and off; empty without gaps. `lead` is how far along
 * the line the first dash begins: a gap that comes first goes to the end, and a dash that comes last to the front.
 */
export function onAndOff(
  pattern: readonly number[],
  scale = 1,
): { dashes: number[]; lead: number } {
  if (!pattern.some((part) => part < 0)) return { dashes: [], lead: 0 }
  let lead = pattern[0] < 0 ? -pattern[0] : 0
  const parts: number[] = []
  // Gaps in a row are one, and so are dashes: letters or shapes stand between.
  for (const part of lead ? [...pattern.slice(1), pattern[0]] : pattern) {
    if (parts[parts.length - 1] * part > 0) parts[parts.length - 1] += part
    else parts.push(part)
  }
  if (parts.length % 2 && parts[parts.length - 1] > 0) {
    lead = -parts.pop()!
    parts[0] -= lead
  }
  const dashes = parts.map((part) => Math.abs(part) * scale)
  return { dashes: dashes.length % 2 ? [...dashes, ...dashes] : dashes, lead: lead * scale }
}

export function sum(lengths: readonly number[]): number {
  let total = 0
  for (const length of lengths) total += length
  return total
}
