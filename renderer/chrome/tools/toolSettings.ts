/** What the tool panel keeps between runs, all under names that begin with "tools.". */
import { firstLook } from '../../app/firstLook.ts'
import { api } from '../../bridge.ts'

const NAMES = [
  'layout',
  'labels',
  'colours',
  'collapsed',
  'placement',
  'mode',
  'floatLayout',
  'floatPos',
  'floatOpacity',
  'floatOpaqueHover',
  'railPins',
] as const
type Name = (typeof NAMES)[number]

/** Stored values, undefined where nothing is stored. */
export type StoredTools = Readonly<Record<Name, unknown>>

const named = (values: readonly unknown[]) =>
  Object.fromEntries(NAMES.map((name, index) => [name, values[index]])) as StoredTools

/** The value stays for this run even where it can't be stored. */
export function storeTools(name: Name, value: unknown): void {
  void api.settingsSet(`tools.${name}`, value).catch(() => {})
}

/** Applies what the host has handed over with the page, and what is stored where that differs. */
export function readToolSettings(apply: (stored: StoredTools) => void): void {
  const keys = NAMES.map((name) => `tools.${name}`)
  const first = keys.map(firstLook)
  apply(named(first))
  const read = (key: string) => api.settingsGet(key).catch(() => undefined)
  void Promise.all(keys.map(read)).then((values) => {
    if (JSON.stringify(values) !== JSON.stringify(first)) apply(named(values))
  })
}
