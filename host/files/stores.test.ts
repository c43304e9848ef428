import { normalize } from 'node:path'
import { expect, test } from 'vitest'
import { MemoryDisk } from './memoryDisk.ts'
import { createSettings } from './settings.ts'
import { createJsonStores } from './stores.ts'

const FILE = normalize('/data/settings.json')
const stored = JSON.stringify({ theme: 'dark', recent: { a: 1 }, zoom: 2 }, null, 2)
const asides = ({ contents }: MemoryDisk) =>
  [...contents].filter(([path]) => path.startsWith(normalize('/data/settings (unreadable ')))

function open(text: string) {
  const disk = new MemoryDisk({ [FILE]: text })
  return { disk, settings: createSettings(createJsonStores('/data', disk)) }
}
const written = (disk: MemoryDisk) => JSON.parse(disk.contents.get(FILE) ?? '')

test('settings that could not be read at the start are back before the first write', async () => {
  const { disk, settings } = open(stored)
  const { readFile } = disk.files
  let isLocked = true
  disk.files.readFile = (async (...args: Parameters<typeof readFile>) => {
    if (isLocked) throw Object.assign(new Error('locked'), { code: 'EBUSY' })
    return readFile(...args)
  }) as typeof readFile

  expect(await settings.get('theme')).toBeUndefined()
  isLocked = false
  await settings.set({ zoom: 3 })
  expect(written(disk)).toEqual({ theme: 'dark', recent: { a: 1 }, zoom: 3 })
  expect(await settings.get('theme')).toBe('dark')
  expect(asides(disk)).toEqual([])
})

test.each([
  { what: 'cut off', text: stored.slice(0, -6), left: { theme: 'dark', recent: { a: 1 } } },
  { what: 'broken', text: '\0\0\0', left: {} },
])('settings that are $what keep what is whole, and the old file', async ({ text, left }) => {
  const { disk, settings } = open(text)
  await settings.set({ units: 'mm' })
  expect(written(disk)).toEqual({ ...left, units: 'mm' })
  expect(asides(disk).map(([, content]) => content)).toEqual([text])

  await settings.set({ units: 'm' })
  expect(asides(disk).length).toBe(1)
})

test('the newest of many changes made at once is what stays', async () => {
  const { disk, settings } = open('{"__proto__":{"a":1},"theme":"dark"}')
  await Promise.all([1, 2, 3].map((zoom) => settings.set({ zoom })))
  expect(disk.contents.get(FILE)).toBe(
    '{\n  "zoom": 3,\n  "__proto__": {\n    "a": 1\n  },\n  "theme": "dark"\n}',
  )
  expect(await settings.get('constructor')).toBeUndefined()
})
