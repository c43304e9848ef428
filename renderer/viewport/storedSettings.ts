/** Which switches of the drawing area outlast the run, and under which names. */
import type { SettingKey, SettingValue } from '../../src/core/settings/settings.ts'
import { applySetting, storeSetting } from '../app/settings.ts'
import type { ViewportSettings } from './types.ts'

type KeyFor<Value> = {
  [Key in SettingKey]: SettingValue<Key> extends Value ? Key : never
}[SettingKey]

/** These only last for the run, but for the last two, which are stored in forms of their own. */
type NotAsTheyAre = 'ortho' | 'polar' | 'lineweights' | 'dark' | 'kinds'

const STORED = {
  snap: 'osnap.on',
  polarStep: 'polar.step',
  polarExtra: 'polar.extra',
  otrack: 'otrack.on',
  transparency: 'canvas.transparency',
  zoomFactor: 'view.zoomFactor',
  grid: 'grid.on',
  gridSpacing: 'grid.spacing',
  gridMajor: 'grid.major',
  gridStyle: 'grid.style',
  gridPaperSpacing: 'grid.paperSpacing',
  gridSnap: 'grid.snap',
} as const satisfies {
  [Name in Exclude<keyof ViewportSettings, NotAsTheyAre>]: KeyFor<ViewportSettings[Name]>
}

/** Applies each as it arrives, and then calls `changed`. */
export function loadViewportSettings(settings: ViewportSettings, changed: () => void): void {
  for (const [name, key] of Object.entries(STORED)) {
    applySetting(key, (value) => {
      Object.assign(settings, { [name]: value })
      changed()
    })
  }
  applySetting('osnap.modes', (modes) => {
    settings.kinds = new Set(modes)
    changed()
  })
}

/** Stores the present values of these; others only last for the run. */
export function keepViewportSettings(
  settings: ViewportSettings,
  ...names: (keyof ViewportSettings)[]
): void {
  for (const name of names) {
    if (name === 'kinds') storeSetting('osnap.modes', [...settings.kinds])
    else if (name in STORED) {
      const stored = name as keyof typeof STORED
      storeSetting(STORED[stored], settings[stored])
    }
  }
}
