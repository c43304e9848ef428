/** The "Plot style table" choice of the dialogs that plot or set up a sheet. */
import { BUILTIN_TABLES, type PlotStyleTable } from '../../src/core/plot/plotStyleTable.ts'
import { el } from '../dialogs/kit.ts'
import type { MonoPair } from './controls.ts'
import {
  type LoadResult,
  loadCtbFile,
  ownTableNames,
  styleTableFor,
  styleTableName,
} from './styleTables.ts'

export interface StyleTableField {
  /** To be placed in the dialog. */
  rows: HTMLElement[]
  /** The table's name; empty for none. */
  value(): string
  table(): PlotStyleTable | null
  changed(): boolean
}

interface FieldOptions {
  /** The boxes that say nothing while a table sets the colours. */
  mono?: MonoPair
  /** The table that a layout names itself. */
  sheet?: string
  /** A name that isn't there stays: another program may have it. */
  keepUnknown?: boolean
}

/** Not a name of a table: those end in ".ctb". */
const LOAD = 'load'

/** The loaded tables must have been read. */
export function styleTableField(
  initial: string,
  { mono, sheet = '', keepUnknown = false }: FieldOptions = {},
): StyleTableField {
  let value = ''
  const list = el('select', { name: 'styleTable', onchange: () => choose() })
  const status = el('p', { class: 'note', role: 'status' })
  const sheetLine = el(
    'p',
    { class: 'sheet-table' },
    `This layout uses '${sheet}' `,
    el('button', { type: 'button', text: 'Load…', onclick: () => void load() }),
  )
  const note = el('p', { class: 'note', text: 'The plot style table sets the colours.' })

  const fill = (wanted: string) => {
    const offered = styleTableName(wanted)
    const isUnknown = keepUnknown && wanted !== '' && !offered
    value = offered ?? (isUnknown ? wanted : '')
    const option = (name: string) => el('option', { value: name, text: name })
    const own = ownTableNames()
    list.replaceChildren(
      el('option', { value: '', text: 'None' }),
      ...[...BUILTIN_TABLES.keys()].map(option),
      ...(isUnknown ? [el('option', { value: wanted, text: `${wanted} (not loaded)` })] : []),
      ...(own.length ? [el('optgroup', { label: 'Loaded' }, own.map(option))] : []),
      el('option', { value: LOAD, text: 'Load .ctb…' }),
    )
    list.value = value
    update()
  }
  const update = () => {
    note.hidden = !mono || !value
    sheetLine.hidden = !sheet || styleTableName(sheet) !== null
    status.hidden = !status.textContent
    mono?.overrule(value !== '')
  }
  const choose = () => {
    if (list.value === LOAD) {
      void load()
      return
    }
    value = list.value
    update()
  }
  const load = async () => {
    const before = value
    const result = await loadCtbFile().catch(
      (error: Error): LoadResult => ({ error: error.message }),
    )
    const name = result && 'name' in result ? result.name : null
    status.textContent = result ? (result.error ?? (result as { note: string }).note) : ''
    fill(name ?? before)
  }

  fill(sheet && styleTableName(sheet) ? sheet : initial)
  const first = value
  return {
    rows: [el('label', null, 'Plot style table ', list), status, sheetLine, note],
    value: () => value,
    table: () => styleTableFor(value),
    changed: () => value !== first,
  }
}
