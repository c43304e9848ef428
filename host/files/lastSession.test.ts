import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createGrants } from '../api/grants.ts'
import { cleanSession, openLastSession, pushRecent } from './lastSession.ts'
import { createSettings } from './settings.ts'
import { createJsonStores } from './stores.ts'

/** Three drawings on the disk, and one run of the program after another over the same stores. */
async function desk() {
  const folder = await mkdtemp(join(tmpdir(), 'session-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const paths = ['a.dxf', 'b.dwg', 'c.dxf'].map((name) => join(folder, name))
  for (const path of paths) await writeFile(path, '')
  const stores = createJsonStores(join(folder, 'data'))
  const settings = createSettings(stores)

  async function start({ hasLaunchFiles = false } = {}) {
    const grants = createGrants()
    const session = await openLastSession({
      stores,
      settings,
      grants,
      hasLaunchFiles: () => hasLaunchFiles,
    })
    const open = (files: string[]) => {
      for (const path of files) grants.grant(path)
      session.update({ files, active: files.at(-1) })
    }
    const end = async () => {
      session.finish()
      await stores.written()
    }
    return { session, open, end, grants }
  }
  return { folder, paths, settings, stores, start }
}

test('the drawings left open are offered until the user answers', async () => {
  const { paths, settings, start } = await desk()
  const [a, b, c] = paths
  const first = await start()
  expect((await first.session.info()).offer).toBeNull()
  first.open([a, b, c])
  await first.end()

  const unanswered = await start()
  expect(await unanswered.session.info()).toEqual({ mode: 'ask', offer: { count: 3, auto: false } })
  unanswered.session.update({ files: [], active: null })
  await unanswered.end()

  await settings.set({ 'startup.mode': 'restore' })
  expect((await (await start()).session.info()).offer).toEqual({ count: 3, auto: true })
  await rm(c)
  const reopened = await start({ hasLaunchFiles: true })
  expect((await reopened.session.info()).offer).toEqual({ count: 3, auto: false })
  expect(await reopened.session.restore()).toEqual({
    files: [
      { path: a, name: 'a.dxf' },
      { path: b, name: 'b.dwg' },
    ],
    active: null,
    missing: [c],
  })
  expect(reopened.grants.isGranted(b)).toBe(true)
  expect(await reopened.session.restore()).toBeNull()

  // The window reports nothing while the first drawing still converts: a crash now loses nothing.
  reopened.session.update({ files: [], active: null })
  await reopened.end()
  const again = await start()
  expect((await again.session.info()).offer?.count).toBe(3)

  again.session.dismiss()
  await again.end()
  expect((await (await start()).session.info()).offer).toBeNull()
})

test('a reopened session that is closed again stays closed', async () => {
  const { paths, start } = await desk()
  const first = await start()
  first.open(paths)
  await first.end()
  const second = await start()
  await second.session.restore()
  second.open(paths)
  second.open([])
  await second.end()
  expect((await (await start()).session.info()).offer).toBeNull()
})

test('a session of which nothing can be opened is offered once', async () => {
  const { paths, start } = await desk()
  const [a, b] = paths
  const first = await start()
  first.open([a])
  await first.end()
  await rm(a)
  const isGone = await start()
  expect(await isGone.session.restore()).toMatchObject({ files: [], missing: [a] })
  await isGone.end()

  const other = await start()
  expect((await other.session.info()).offer).toBeNull()
  other.open([b])
  await other.end()
  const isDamaged = await start()
  await isDamaged.session.restore()
  isDamaged.session.update({ files: [], active: null, opening: [b] })
  isDamaged.session.update({ files: [], active: null, opening: [] })
  await isDamaged.end()
  expect((await (await start()).session.info()).offer).toBeNull()
})

test('a crash while the last session reopens forgets none of its drawings', async () => {
  const { paths, settings, start } = await desk()
  const [a, b, c] = paths
  await settings.set({ 'startup.mode': 'restore' })
  const first = await start()
  first.open(paths)
  await first.end()

  const crashing = await start()
  await crashing.session.restore()
  crashing.session.update({ files: [a], active: a, opening: [b, c] })
  await crashing.end()

  // Asked about, since opening b may be what ended the program.
  const next = await start()
  expect((await next.session.info()).offer).toEqual({ count: 3, auto: false })
  expect(await next.session.restore()).toMatchObject({ active: c })
  next.session.update({ files: [a, c], active: c, opening: [] })
  await next.end()
  expect((await (await start()).session.info()).offer).toEqual({ count: 2, auto: true })
})

test('only files the user opened become recent files, and only those open again', async () => {
  const { folder, paths, start } = await desk()
  const [a, b, c] = paths
  const first = await start()
  first.open([a])
  first.open([b, a, c])
  first.session.update({ files: [a, join(folder, 'never-opened.dxf')], active: null })
  await first.end()
  await rm(b)

  const { session, grants } = await start()
  const list = await session.recentFiles()
  expect(list.map(({ name, exists }) => [name, exists])).toEqual([
    ['c.dxf', true],
    ['b.dwg', false],
    ['a.dxf', true],
  ])
  expect(grants.isGranted(c)).toBe(false)
  expect(await session.openRecent(c)).toEqual({ path: c, name: 'c.dxf' })
  expect(grants.isGranted(c)).toBe(true)
  expect(await session.openRecent(b)).toBeNull()
  await session.clearRecent()
  expect(await session.recentFiles()).toEqual([])
})

test('lists from disk are cleaned and kept short', () => {
  const many = Array.from({ length: 250 }, (_, index) => `/d/${index}.dxf`)
  expect(pushRecent([5, 'relative.dxf', ...many], ['/d/3.dxf'])).toEqual([
    '/d/3.dxf',
    ...[0, 1, 2].map((index) => `/d/${index}.dxf`),
    ...Array.from({ length: 11 }, (_, index) => `/d/${index + 4}.dxf`),
  ])
  expect(cleanSession({ files: many, active: '/d/249.dxf' })).toMatchObject({
    files: { length: 200 },
    active: null,
  })
  expect(cleanSession({ files: ['/a', null, '/b/../a'], active: '/b/../a' })).toEqual({
    files: ['/a'],
    active: '/a',
  })
  expect(cleanSession([])).toBeNull()
})
