/**
 * What one unit stands for in a drawing that doesn't say. The answer holds for this run and never enters
 * the file; it is remembered for each file and offered the next time.
 */
import { sheetUnits } from '../../src/core/layouts/viewports.ts'
import {
  ASSUMED_UNITS,
  recallUnit,
  rememberUnit,
  type UnitAnswers,
} from '../../src/core/settings/unitAnswers.ts'
import { type DialogButton, el, modal } from '../dialogs/kit.ts'
import type { DocState, FileRecord } from './docState.ts'
import type { AppHost } from './host.ts'
import { readSetting, storeSetting } from './settings.ts'
import { pathKey } from './tabs.ts'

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
  21: 'US survey feet',
  22: 'US survey inches',
  23: 'US survey yards',
  24: 'US survey miles',
}

const KEY_MAX = 240

/** What has units: an open drawing, or one that was only read. */
export type Measured = Pick<DocState, 'doc' | 'file' | 'assumedUnits' | 'recoveredFrom'>

let answers: UnitAnswers | null = null

/** The $INSUNITS code a drawing is measured and plotted in; 0 while nobody knows. */
export function unitsOf(drawing: Pick<Measured, 'doc' | 'assumedUnits'> | null): number {
  return drawing?.doc.units || drawing?.assumedUnits || 0
}

/** The $INSUNITS code that lengths count in where the user is: a sheet has units of its own. */
export function shownUnits({ vp, active }: Pick<AppHost, 'vp' | 'active'>): number {
  return vp.layout && !vp.mspace ? sheetUnits(vp.layout.plot) : unitsOf(active)
}

async function storedAnswers(): Promise<UnitAnswers> {
  answers ??= await readSetting('draw.unitAnswers')
  return answers
}

/** What the user last said of a file without units; 0 when nobody has asked. */
export async function recalledUnits(file: Partial<FileRecord>): Promise<number> {
  return recallUnit(await storedAnswers(), unitKey(file))
}

/** The drawing's units, asked for when it has none; null when the user cancels. */
export async function ensureUnits(drawing: Measured | null): Promise<number | null> {
  const known = unitsOf(drawing)
  if (known || !drawing) return known
  const key = drawingKey(drawing)
  const remembered = recallUnit(await storedAnswers(), key)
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
    answers = rememberUnit(await storedAnswers(), key, units)
    storeSetting('draw.unitAnswers', answers)
  }
  return units
}

/** What is remembered for a drawing goes by this; a recovered one goes on where its original stopped. */
export function drawingKey({ file, recoveredFrom }: Pick<DocState, 'file' | 'recoveredFrom'>) {
  return unitKey(recoveredFrom?.path ? recoveredFrom : file)
}

/** Knows a file again by its path, or by name and size when it was read without one; '' when it can't. */
export function unitKey({ path, name, size }: Partial<FileRecord>): string {
  if (path) return `p:${pathKey(path).slice(-KEY_MAX)}`
  if (name && Number.isFinite(size)) return `n:${name.toLowerCase().slice(-KEY_MAX)}:${size}`
  return ''
}
