/** The plot style tables of the window: those built in, and those that the user loaded from .ctb files. */
import type { OpenedFile } from '../../src/api/contract.ts'
import { BUILTIN_TABLES, type PlotStyleTable } from '../../src/core/plot/plotStyleTable.ts'
import {
  addStyleTable,
  findStyleTableName,
  isKeepable,
  type KeptTable,
  validStyleTableName,
} from '../../src/core/plot/styleTables/kept.ts'
import { parsePlotStyleTable } from '../../src/core/plot/styleTables/read.ts'
import { readSetting } from '../app/settings.ts'
import { api } from '../bridge.ts'

export interface LoadedTable extends KeptTable {
  readonly table: PlotStyleTable
}

const FILTER = { name: 'Plot style tables (*.ctb)', extensions: ['ctb', 'stb'] }
const NAMED_TABLES = 'Named plot style tables (.stb) are not supported yet.'

/** Those loaded from files; null until they are first asked for. */
let styleTables: readonly LoadedTable[] | null = null

/** Reads them at the first call of a run. Ask for them before anything below is used. */
export async function loadedStyleTables(): Promise<readonly LoadedTable[]> {
  if (!styleTables) {
    const kept = await readSetting('plot.styleTables')
    styleTables ??= kept.flatMap(usable)
  }
  return styleTables
}

function usable({ name, data }: KeptTable): LoadedTable[] {
  try {
    const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0))
    const table = parsePlotStyleTable(bytes)
    return table.kind === 'ctb' ? [{ name, data, table }] : []
  } catch {
    return []
  }
}

/** The loaded tables that don't stand in the place of one that is built in. */
export function ownTableNames(): string[] {
  const names = (styleTables ?? []).map(({ name }) => name)
  return names.filter((name) => !findStyleTableName([...BUILTIN_TABLES.keys()], name))
}

/** The name as it is offered, whatever its capitals. */
export function styleTableName(name: string | null | undefined): string | null {
  return findStyleTableName([...BUILTIN_TABLES.keys(), ...ownTableNames()], name)
}

/** Null for none, and for one that isn't there. */
export function styleTableFor(name: string | null | undefined): PlotStyleTable | null {
  const loaded = styleTables ?? []
  const names = loaded.map((each) => each.name)
  const own = findStyleTableName(names, name)
  if (own) return loaded[names.indexOf(own)].table
  return BUILTIN_TABLES.get(findStyleTableName([...BUILTIN_TABLES.keys()], name) ?? '') ?? null
}

export type LoadResult = { name: string; note: string; error?: undefined } | { error: string }

/** Null when the user cancelled; else the table's name with what to tell about it, or why there is none. */
export async function loadCtbFile(): Promise<LoadResult | null> {
  await loadedStyleTables()
  const [file] = await api.openFiles({ filters: [FILTER], multiple: false })
  if (!file) return null
  if (/\.stb$/i.test(file.name)) return { error: NAMED_TABLES }
  let bytes: Uint8Array
  let table: PlotStyleTable
  try {
    bytes = await contentOf(file)
    table = parsePlotStyleTable(bytes)
  } catch (error) {
    return { error: `${file.name} cannot be used: ${(error as Error).message.replace(/\.$/, '')}.` }
  }
  if (table.kind !== 'ctb') return { error: `${file.name}: ${NAMED_TABLES}` }
  const name = tableName(file.name)
  return { name, note: await keep({ name, data: base64(bytes), table }) }
}

/** The host leaves the reading of larger files to the window. */
const contentOf = async ({ path, bytes }: OpenedFile) => bytes ?? api.readFile(path as string)

function tableName(fileName: string): string {
  if (validStyleTableName(fileName)) return fileName
  const base = fileName
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what names can't hold
    .replace(/[\\/\u0000-\u001f]/g, '_')
    .replace(/\.[^.]*$/, '')
    .trim()
  return `${base || 'table'}.ctb`
}

function base64(bytes: Uint8Array): string {
  let text = ''
  for (let at = 0; at < bytes.length; at += 8192) {
    text += String.fromCharCode(...bytes.subarray(at, at + 8192))
  }
  return btoa(text)
}

/** Adds a table to those of this run and, if it has room there, to the settings. */
async function keep(added: LoadedTable): Promise<string> {
  const { name, data } = added
  const run = styleTables ?? []
  // One without room in the settings stays until the program is closed, and takes none from the others.
  const { list, dropped, stored } = addStyleTable(
    run.filter((each) => isKeepable(each)).map(({ name, data }) => ({ name, data })),
    added,
  )
  const others = run.filter(
    (each) => !findStyleTableName([name], each.name) && !dropped.includes(each.name),
  )
  styleTables = [...others, added]
  const untilClosed = 'it can be used until the program is closed.'
  if (!stored) {
    const size = Math.round(data.length / 1024)
    return `${name} is too large to be remembered (${size} KB); ${untilClosed}`
  }
  try {
    await api.settingsSet('plot.styleTables', list)
  } catch {
    return `${name} could not be remembered (the settings could not be saved); ${untilClosed}`
  }
  if (!dropped.length) return ''
  const were = dropped.length === 1 ? 'was' : 'were'
  return `To keep the remembered tables within the limit (5 tables, 60 KB), ${dropped.join(', ')} ${were} removed from the list.`
}
