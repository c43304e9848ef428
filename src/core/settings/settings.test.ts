import { expect, test } from 'vitest'
import { SETTINGS, type SettingKey, settingFrom } from './settings.ts'

test('whatever is stored, a setting has a sound value, which reads back as it is', () => {
  const stored = [undefined, null, 'junk', -1, 1e308, Number.NaN, true, [null], { x: '1' }]
  for (const key of Object.keys(SETTINGS) as SettingKey[]) {
    for (const value of stored) {
      const read = settingFrom(key, value)
      const again = settingFrom(key, JSON.parse(JSON.stringify(read)))
      expect(again, `${key} from ${JSON.stringify(value)}`).toEqual(read)
    }
  }
})

test.each<[SettingKey, unknown[], unknown[]]>([
  ['dwg.cacheMaxMB', [0, 1024, '1024', 1.5, -1, 102_401], [0, 1024, 2048, 2048, 2048, 2048]],
  ['canvas.transparency', [false, 'false', undefined], [false, true, true]],
  ['startup.mode', ['restore', 'later'], ['restore', 'ask']],
  ['polar.extra', [[370, 'x', 10], '10'], [[10], []]],
])('%s stored as %j is %j', (key, stored, values) => {
  expect(stored.map((value) => settingFrom(key, value))).toEqual(values)
})
