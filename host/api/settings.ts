/** The window's settings, one value at a time. */
import { checkRendererSettingKey } from '../files/settings.ts'
import type { Services } from '../services.ts'
import type { Handlers } from './handlers.ts'

const LONGEST_VALUE = 65_536

export function settingsHandlers({
  settings,
}: Services): Pick<Handlers, 'settingsGet' | 'settingsSet'> {
  return {
    settingsGet: async (key) => settings.get(checkRendererSettingKey(key)),

    async settingsSet(key, value) {
      const name = checkRendererSettingKey(key)
      const text = JSON.stringify(value ?? null)
      if (text.length > LONGEST_VALUE) throw new RangeError('settings value too large')
      await settings.set({ [name]: JSON.parse(text) })
    },
  }
}
