/**
 * The settings of the program, by dotted names such as "startup.mode". They are read once and then
 * live in memory; every change writes all of them.
 */
import {
  type SettingKey,
  type SettingValue,
  settingFrom,
} from '../../src/core/settings/settings.ts'
import { isRecord, type JsonStores } from './stores.ts'

export type Settings = ReturnType<typeof createSettings>

const FILE = 'settings.json'

/** These two name a program to run, so the window changes them only through its own dialog for them. */
const CONVERTER_KEYS = new Set<string>(['dwg.converter', 'dwg.odaPath'] satisfies SettingKey[])
const RESERVED_KEYS = new Set(['__proto__', 'constructor', 'prototype'])

/** Refuses a key that the window may not read or write. */
export function checkRendererSettingKey(key: unknown): string {
  if (typeof key !== 'string' || !/^[A-Za-z0-9._-]{1,64}$/.test(key) || RESERVED_KEYS.has(key))
    throw new TypeError('invalid settings key')
  if (CONVERTER_KEYS.has(key))
    throw new TypeError(`the setting ${key} is changed only in Edit > Preferences`)
  return key
}

export function createSettings(stores: JsonStores) {
  const values = new Map<string, unknown>()
  let reading: Promise<void> | null = null
  let isRead = false

  /** What was set before the file could be read is newer than the file. */
  async function read(): Promise<void> {
    const stored = await stores.loadJson(FILE)
    isRead = true
    if (!isRecord(stored)) return
    for (const [key, value] of Object.entries(stored)) if (!values.has(key)) values.set(key, value)
  }

  /** While the file can't be read, the program runs with its defaults. */
  const load = () => {
    reading ??= read().catch(() => {})
    return reading
  }

  return {
    load,

    async get(key: string): Promise<unknown> {
      await load()
      return values.get(key)
    },

    /** A setting of the program, soundly read. */
    async read<Key extends SettingKey>(key: Key): Promise<SettingValue<Key>> {
      await load()
      return settingFrom(key, values.get(key))
    },

    /** Sets several values together; they are plain JSON. */
    async set(changes: Record<string, unknown>): Promise<void> {
      for (const [key, value] of Object.entries(changes)) values.set(key, value)
      await load()
      // Its other settings are still in the file, so it gets another chance before it is written.
      if (!isRead) await read().catch(() => {})
      await stores.saveJson(FILE, Object.fromEntries(values))
    },
  }
}
