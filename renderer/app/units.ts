/**
 * What one unit stands for in a drawing that doesn't say. The answer holds for this run and never enters
 * the file; it is remembered for each file and offered the next time.
 */
import { api } from '../bridge.ts'
import { type DialogButton, el, modal } from '../dialogs/kit.ts'
import type { DocState, FileRecord } from './docState.ts'
import { pathKey } from './tabs.ts'

export const ASSUMED_UNITS = [
  [4, 'Millimetre'],
  [6, 'Metre'],
  [1, 'Inch'],
  [2, 'Foot'],
] as const

/** The short names that the status bar shows. */
export const UNIT_NAMES: Readonly<Record<number, string>> = {
  0: 'unitless',
  1: 'inches',
  2: 'feet',
  4: 'mm',
  5: 'cm',
  6: 'm',
  7: 'km',
  13: 'microns',
}

export const UNIT_ANSWERS_KEY = 'draw.unitAnswers'
export const UNIT_ANSWERS_MAX = 200
/** The host refuses settings that aren't much longer. */
export const UNIT_ANSWERS_MAX_CHARS = 60000
const KEY_MAX = 240

/** The answers by file, oldest first. */
export type UnitAnswers = readonly (readonly [key: string, units: number])[]

/** What has units: an open drawing, or one that was only read. */
export type Measured = Pick<DocState, 'doc' | 'file' | 'assumedUnits'>

let answers: UnitAnswers | null = null

const isAssumed = (units: unknown) => ASSUMED_UNITS.some(([code]) => code === units)

/** The $INSUNITS code a drawing is measured and plotted in; 0 while nobody knows. */
export function unitsOf(drawing: Pick<Measured, 'doc' | 'assumedUnits'> | null): number {
  return drawing?.doc.units || drawing?.assumedUnits || 0
}

/** The drawing's units, asked for when it has none; null when the user cancels. */
export async function ensureUnits(drawing: Measured | null): Promise<number | null> {
  const known = unitsOf(drawing)
  if (known || !drawing) return known
  answers ??= cleanUnitAnswers(await api.settingsGet(UNIT_ANSWERS_KEY).catch(() => null))
  const key = unitKey(drawing.file)
  const remembered = recallUnit(answers, key)
  const label = ASSUMED_UNITS.find(([code]) => code === remembered)?.[1]

  const buttons: DialogButton<number | null>[] = ASSUMED_UNITS.map(([code, name]) => ({
    label: name,
    value: code,
    primary: code === (remembered || 4),
  }))
  const body = [
    el('p', { text: 'This drawing has no units set. Treat 1 drawing unit as:' }),
    label && el('p', { class: 'note', text: `${label} (remembered from last time)` }),
  ]
  const units = await modal('Drawing units', body, [...buttons, { label: 'Cancel', value: null }])
  if (units === null) return null
  drawing.assumedUnits = units
  if (key) {
    answers = rememberUnit(answers, key, units)
    api.settingsSet(UNIT_ANSWERS_KEY, answers).catch(() => {})
  }
  return units
}

/** Knows a file again by its path, or by name and size when it was read without one; '' when it can't. */
export function unitKey({ path, name, size }: Partial<FileRecord>): string {
  if (path) return `p:${pathKey(path).slice(-KEY_MAX)}`
  if (name && Number.isFinite(size)) return `n:${name.toLowerCase().slice(-KEY_MAX)}:${size}`
  return ''
}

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
