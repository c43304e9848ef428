import { readdir, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createDwgCache, openCached } from './cache.ts'
import { createHandoffStore } from './handoff.ts'
import { DXF, testFolder } from './standIns.ts'

const meta = { dwgSize: 3, header: 'AC1015', errorCount: 0, log: '' }
const libre = { ...meta, engine: 'libredwg', converter: 'LibreDWG' } as const
const key = (digit: number) => String(digit).repeat(64)

async function setUp({ limit = 10_000 } = {}) {
  const folder = await testFolder()
  const dir = join(folder, 'dwg-cache')
  const state = { limit, now: Date.now() }
  const cache = createDwgCache({ dir, limitBytes: async () => state.limit, now: () => state.now })
  const dwg = join(folder, 'plan.dwg')
  await writeFile(dwg, 'AC1015 one')
  let conversions = 0
  const open = async (converter = 'one', meanwhile?: () => Promise<unknown>) => {
    const opened = await openCached(cache, dwg, {
      converter,
      read: async () => Buffer.from('AC1015 one'),
      convert: async () => {
        conversions++
        await meanwhile?.()
        return { ...libre, dxfBytes: Buffer.from(DXF) }
      },
    })
    const isStored = await opened.stored
    return { ...opened, isStored }
  }
  return { dir, dwg, cache, state, open, count: () => conversions }
}

test('an unchanged DWG is converted once for each state of the converters', async () => {
  const { open, count, dwg, state } = await setUp()
  expect(await open()).toMatchObject({ cached: false, isStored: true, dwgSize: 10 })
  const { stored: _, isStored: __, ...second } = await open()
  expect(second).toEqual({
    ...libre,
    dwgSize: 10,
    dxfBytes: Buffer.from(DXF),
    cached: true,
  })
  expect(await open('two')).toMatchObject({ cached: false })
  await writeFile(dwg, 'AC1015 two')
  expect(await open()).toMatchObject({ cached: false })
  state.limit = 0
  expect(await open()).toMatchObject({ cached: false, isStored: false })
  expect(count()).toBe(4)
})

test('a DWG that changes while it is converted is opened and not kept', async () => {
  const { open, dwg, cache } = await setUp()
  const opened = await open('one', () => writeFile(dwg, 'AC1015 longer'))
  expect(opened).toMatchObject({ cached: false, isStored: false })
  expect(await cache.info()).toEqual({ entries: 0, bytes: 0 })
})

test('the drawing used longest ago makes room', async () => {
  const { cache, state } = await setUp({ limit: 2600 })
  const dxf = Buffer.from(DXF.padStart(1000))
  for (const digit of [1, 2]) {
    expect(await cache.put(key(digit), dxf, libre)).toBe(true)
    state.now += 5000
  }
  await cache.get(key(1))
  state.now += 5000
  await cache.put(key(3), dxf, libre)
  expect(await Promise.all([1, 2, 3].map((digit) => cache.get(key(digit))))).toMatchObject([
    { dxfBytes: dxf, meta: libre },
    null,
    { dxfBytes: dxf },
  ])
  expect(await cache.put(key(4), Buffer.from(DXF.padStart(2601)), libre)).toBe(false)
  await expect(cache.get('../settings')).rejects.toThrow('invalid cache key')
})

test('damaged entries are never served, and only own files are removed', async () => {
  const { dir, cache } = await setUp()
  const damage = [
    (digit: number) => writeFile(join(dir, `${key(digit)}.dxf`), DXF.slice(1)),
    (digit: number) => writeFile(join(dir, `${key(digit)}.dxf`), DXF.replace('EOF', 'EO ')),
    (digit: number) => writeFile(join(dir, `${key(digit)}.json`), '{'),
  ]
  for (const [digit, spoil] of damage.entries()) {
    await cache.put(key(digit), Buffer.from(DXF), libre)
    await spoil(digit)
    expect(await cache.get(key(digit))).toBeNull()
  }
  expect(await readdir(dir)).toEqual([])

  const [leftover, recent] = [`.${key(1)}.dxf.1-a.tmp`, `.${key(2)}.dxf.1-a.tmp`]
  for (const name of [leftover, recent, `${key(3)}.dxf`, 'notes.txt'])
    await writeFile(join(dir, name), '')
  await utimes(join(dir, leftover), 1, 1)
  await cache.info()
  expect((await readdir(dir)).sort()).toEqual([recent, 'notes.txt'])
  await cache.put(key(5), Buffer.from(DXF), libre)
  expect(await cache.clear()).toBe(1)
  expect(await readdir(dir)).toEqual(['notes.txt'])
})

test('a converted drawing is handed over once, and others wait for their turn', async () => {
  vi.useFakeTimers()
  try {
    const store = createHandoffStore()
    const [first, second] = [store.put(Buffer.of(1)), store.put(Buffer.of(2))]
    const third = store.putWhenFree(Buffer.of(3))
    const fourth = store.putWhenFree(Buffer.of(4))
    expect(store.take(first.toUpperCase())).toBeNull()
    expect(store.take(first)).toEqual(Buffer.of(1))
    expect(store.take(first)).toBeNull()
    expect(store.take(await third)).toEqual(Buffer.of(3))
    await fourth
    expect(store.size).toBe(2)
    vi.advanceTimersByTime(60_000)
    expect([store.size, store.take(second)]).toEqual([0, null])
  } finally {
    vi.useRealTimers()
  }
})
