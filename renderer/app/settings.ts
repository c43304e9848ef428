/** The settings as the window reads and keeps them. What they are stands in one table for host and window. */
import {
  type SettingKey,
  type SettingValue,
  settingFrom,
} from '../../src/core/settings/settings.ts'
import { api } from '../bridge.ts'
import { asking } from '../dialogs/kit.ts'

/**
 * The value of a setting; the one that the window began with when it can't be read. Dialogs begin with it, so that
 * nothing may come before it.
 */
export async function readSetting<Key extends SettingKey>(key: Key): Promise<SettingValue<Key>> {
  try {
    return settingFrom(key, await asking(api.settingsGet(key)))
  } catch {
    return firstSetting(key)
  }
}

/** Applies a stored setting when it arrives. Without one, things stay as they are by then. */
export function applySetting<Key extends SettingKey>(
  key: Key,
  apply: (value: SettingValue<Key>) => void,
): void {
  api.settingsGet(key).then(
    (stored) => {
      if (stored !== undefined) apply(settingFrom(key, stored))
    },
    () => {},
  )
}

/** The value stays for this run even where it can't be stored. */
export function storeSetting<Key extends SettingKey>(key: Key, value: SettingValue<Key>): void {
  void api.settingsSet(key, value).catch(() => {})
}

/**
 * A setting that shapes the first picture of the window. The host puts those into the page's address, so
 * that nothing moves when the others arrive.
 */
export function firstSetting<Key extends SettingKey>(key: Key): SettingValue<Key> {
  return settingFrom(key, fromAddress(key))
}

function fromAddress(key: string): unknown {
  const text = new URLSearchParams(location.search).get(key)
  if (text === null) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
