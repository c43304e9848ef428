/** What the tool panel keeps between runs. */
import {
  type SettingValue,
  TOOL_SETTINGS,
  type ToolSetting,
} from '../../../src/core/settings/settings.ts'
import { firstSetting, readSetting } from '../../app/settings.ts'

export type ToolSettings = { readonly [Key in ToolSetting]: SettingValue<Key> }

const named = (values: readonly unknown[]) =>
  Object.fromEntries(TOOL_SETTINGS.map((key, index) => [key, values[index]])) as ToolSettings

/** Applies what the host has handed over with the page, and what is stored where that differs. */
export function readToolSettings(apply: (settings: ToolSettings) => void): void {
  const first = TOOL_SETTINGS.map((key) => firstSetting(key))
  apply(named(first))
  void Promise.all(TOOL_SETTINGS.map((key) => readSetting(key))).then((values) => {
    if (JSON.stringify(values) !== JSON.stringify(first)) apply(named(values))
  })
}
