import { expect, test } from 'vitest'
import { shortcutKey } from './shortcutKey.ts'

test.each([
  ['English', 's', 'KeyS', 'S'],
  ['Russian', 'ы', 'KeyS', 'S'],
  ['French: the digits need Shift', '"', 'Digit3', '3'],
  ['French: the letter counts, not its place', 'z', 'KeyW', 'Z'],
  ['Dvorak: a comma where others close the drawing', ',', 'KeyW', ','],
  ['any', 'F8', 'F8', 'F8'],
])('%s: "%s" on %s is %s in a shortcut', (_, key, code, name) => {
  expect(shortcutKey({ key, code })).toBe(name)
})
