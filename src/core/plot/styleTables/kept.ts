/**
 * The loaded plot style tables as they are kept from one run to the next: the bytes of their files, which
 * are many times smaller than what is read from them. The oldest go first.
 */
import { isSameName } from '../../model/names.ts'

const STYLE_TABLES_MAX = 5
/** Characters of JSON; the store takes a little more for one setting. */
const STYLE_TABLES_MAX_CHARS = 60_000

export interface KeptTable {
  name: string
  /** The file in Base64. */
  data: string
}

/** A file name that can stand for a colour-dependent table. */
export function validStyleTableName(name: unknown): boolean {
  return (
    typeof name === 'string' &&
    name.length <= 255 &&
    name === name.trim() &&
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what names can't hold
    /^[^\\/\u0000-\u001f]+\.ctb$/i.test(name)
  )
}

/** The one of these names that differs in capitals at most. */
export function findStyleTableName(names: readonly string[], name: unknown): string | null {
  if (typeof name !== 'string' || !name) return null
  return names.find((each) => isSameName(each, name)) ?? null
}

interface Caps {
  max?: number
  maxChars?: number
}

const sizeOf = (list: readonly KeptTable[]) => JSON.stringify(list).length

/** Whether a table has room in the settings when it is alone there. */
export function isKeepable(
  { name, data }: KeptTable,
  maxChars: number = STYLE_TABLES_MAX_CHARS,
): boolean {
  return sizeOf([{ name, data }]) <= maxChars
}

/** `stored` is false for a table that is too large even alone; nothing makes room for it. */
export function addStyleTable(
  list: readonly KeptTable[],
  { name, data }: KeptTable,
  { max = STYLE_TABLES_MAX, maxChars = STYLE_TABLES_MAX_CHARS }: Caps = {},
): { list: KeptTable[]; dropped: string[]; stored: boolean } {
  const entry = { name, data }
  if (!isKeepable(entry, maxChars)) return { list: [...list], dropped: [], stored: false }
  const kept = [...list.filter((each) => !isSameName(each.name, name)), entry]
  const dropped: string[] = []
  while (kept.length > max || sizeOf(kept) > maxChars) dropped.push(kept.shift()!.name)
  return { list: kept, dropped, stored: true }
}

/** Settings can be edited by hand, so each entry must prove itself. */
export function styleTablesFrom(stored: unknown): KeptTable[] {
  if (!Array.isArray(stored)) return []
  let list: KeptTable[] = []
  for (const entry of stored) {
    const { name, data } = (entry ?? {}) as Record<string, unknown>
    if (typeof name !== 'string' || typeof data !== 'string') continue
    const isData = /^[A-Za-z0-9+/]+={0,2}$/.test(data)
    if (validStyleTableName(name) && isData) list = addStyleTable(list, { name, data }).list
  }
  return list
}
