/** What the user said one unit stands for, by file, in the room that a setting has. */

export const ASSUMED_UNITS = [
  [4, 'Millimetre'],
  [6, 'Metre'],
  [1, 'Inch'],
  [2, 'Foot'],
] as const

export const UNIT_ANSWERS_MAX = 200
/** The host refuses settings that aren't much longer. */
export const UNIT_ANSWERS_MAX_CHARS = 60000

/** The answers by file, oldest first. */
export type UnitAnswers = readonly (readonly [key: string, units: number])[]

const isAssumed = (units: unknown) => ASSUMED_UNITS.some(([code]) => code === units)

export function cleanUnitAnswers(stored: unknown): UnitAnswers {
  if (!Array.isArray(stored)) return []
  const kept = new Map<string, number>()
  for (const pair of stored) {
    if (!Array.isArray(pair)) continue
    const [key, units] = pair
    if (typeof key !== 'string' || !key || !isAssumed(units)) continue
    // A key that comes again takes the later place.
    kept.delete(key)
    kept.set(key, units)
  }
  return newest([...kept])
}

export function recallUnit(list: UnitAnswers, key: string): number {
  return (key && list.find(([known]) => known === key)?.[1]) || 0
}

export function rememberUnit(list: UnitAnswers, key: string, units: number): UnitAnswers {
  if (!key || !isAssumed(units)) return list
  return newest([...list.filter(([known]) => known !== key), [key, units]])
}

/** The newest answers that the setting has room for. */
function newest(list: UnitAnswers): UnitAnswers {
  let first = list.length
  let length = 1
  while (first > 0 && list.length - first < UNIT_ANSWERS_MAX) {
    length += JSON.stringify(list[first - 1]).length + 1
    if (length > UNIT_ANSWERS_MAX_CHARS) break
    first -= 1
  }
  return list.slice(first)
}
