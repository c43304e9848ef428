/**
 * The loaded patterns as they are kept from one run to the next: what of a stored list can be used, and which
 * patterns have room in it. The oldest go first.
 */
import { nameKey } from '../../model/names.ts'
import { type LoadedPattern, PAT_LIMITS, type PatternFamily } from './patFile.ts'

/** Characters of JSON; the store takes a little more for one setting. */
export const SETTINGS_MAX = 60 * 1024

const isNumber = (value: unknown): value is number => Number.isFinite(value)

const isPair = (value: unknown): value is [number, number] =>
  Array.isArray(value) && value.length === 2 && value.every(isNumber)

const textOr = <Other>(value: unknown, other: Other) => (typeof value === 'string' ? value : other)

/** Settings can be edited by hand, so each pattern and each line of it must prove itself. */
export function cleanPatterns(stored: unknown): LoadedPattern[] {
  if (!Array.isArray(stored)) return []
  return stored.slice(0, PAT_LIMITS.maxPatterns).flatMap((entry: unknown): LoadedPattern[] => {
    const { name, description, units, type, lines } = (entry ?? {}) as Record<string, unknown>
    if (typeof name !== 'string' || !name.trim() || !Array.isArray(lines)) return []
    const kept = lines.slice(0, PAT_LIMITS.maxLinesPerPattern).flatMap(cleanFamily)
    if (!kept.length) return []
    return [
      {
        name: nameKey(name.trim()),
        description: textOr(description, ''),
        units: textOr(units, null),
        type: textOr(type, null),
        lines: kept,
      },
    ]
  })
}

function cleanFamily(line: unknown): PatternFamily[] {
  const { angle, base, delta, dashes } = (line ?? {}) as Record<string, unknown>
  if (!isNumber(angle) || !isPair(base) || !isPair(delta) || delta[1] === 0) return []
  if (!Array.isArray(dashes) || dashes.length > PAT_LIMITS.maxDashes) return []
  return dashes.every(isNumber) ? [{ angle, base, delta, dashes }] : []
}

export interface Merged {
  /** All that are loaded now, the oldest first. */
  patterns: LoadedPattern[]
  /** New ones that would not even fit alone. */
  tooLarge: LoadedPattern[]
  /** Those that had to make room. */
  dropped: LoadedPattern[]
}

/** Adds new patterns, each in place of one with its name. */
export function mergePatterns(
  loaded: readonly LoadedPattern[],
  fresh: readonly LoadedPattern[],
): Merged {
  const sizes = new Map<LoadedPattern, number>()
  const sizeOf = (pattern: LoadedPattern) => {
    // With its comma; the brackets of the list make up for the comma that the last one hasn't.
    const size = sizes.get(pattern) ?? JSON.stringify(pattern).length + 1
    sizes.set(pattern, size)
    return size
  }
  const byName = new Map(loaded.map((pattern) => [pattern.name, pattern]))
  const tooLarge: LoadedPattern[] = []
  for (const pattern of fresh) {
    if (sizeOf(pattern) + 1 > SETTINGS_MAX) {
      tooLarge.push(pattern)
      continue
    }
    byName.delete(pattern.name)
    byName.set(pattern.name, pattern)
  }
  const patterns = [...byName.values()]
  let size = patterns.reduce((sum, pattern) => sum + sizeOf(pattern), 1)
  let first = 0
  while (size > SETTINGS_MAX) size -= sizeOf(patterns[first++])
  return { patterns: patterns.slice(first), tooLarge, dropped: patterns.slice(0, first) }
}
