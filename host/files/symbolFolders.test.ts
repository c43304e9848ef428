import { mkdir, mkdtemp, readdir, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { thumbKey } from '../../src/core/symbols/thumbKey.ts'
import { createJsonStores } from './stores.ts'
import { listSymbolFiles } from './symbolFiles.ts'
import { createSymbolLibrary } from './symbolFolders.ts'

const PNG = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]
const png = (size: number) => new Uint8Array(size).map((_, index) => PNG[index] ?? 0)

async function newFolder() {
  const folder = await mkdtemp(join(tmpdir(), 'symbols-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  return folder
}

async function library(maxCacheBytes?: number) {
  const [root, data] = [await newFolder(), await newFolder()]
  await writeFile(join(root, 'door.dxf'), 'door')
  await writeFile(join(root, 'valve.DWG'), 'valve')
  let ids = 0
  const open = () =>
    createSymbolLibrary({
      dir: () => data,
      stores: createJsonStores(data),
      pickFolder: async () => root,
      toDxf: async (dwg) => ({ dxfBytes: Buffer.from(`${dwg} as dxf`) }),
      newId: () => String(++ids).padStart(16, '0'),
      maxCacheBytes,
    })
  return { root, data, open }
}

test('a folder is added once, found again at the next start, and read', async () => {
  const { root, open } = await library()
  const symbols = open()
  const added = await symbols.addFolder()
  expect(added?.files.map(({ rel }) => rel)).toEqual(['door.dxf', 'valve.DWG'])
  expect((await symbols.addFolder())?.id).toBe(added?.id)
  const id = added!.id

  const later = open()
  expect(await later.folders()).toMatchObject([{ id, path: root }])
  const { bytes, ...valve } = await later.read(id, 'valve.DWG')
  expect(valve).toEqual({ name: 'valve.DWG', format: 'dxf', sourceFormat: 'dwg' })
  expect(`${bytes}`).toBe('valve as dxf')

  await writeFile(join(root, 'large.dxf'), new Uint8Array(8 * 1024 * 1024 + 1))
  await expect(later.read(id, 'large.dxf')).rejects.toThrow('symbol file too large')
  await later.removeFolder(id)
  expect(await open().folders()).toEqual([])
})

test('the walk through a folder has its limits', async () => {
  const root = await newFolder()
  const deep = 'a/b/c/d/e/f/g'
  await mkdir(join(root, deep), { recursive: true })
  for (const name of ['top.dxf', 'a/b/c/d/e/f/six.dxf', `${deep}/seven.dxf`, 'a/notes.txt'])
    await writeFile(join(root, name), '')
  await symlink(join(root, 'top.dxf'), join(root, 'link.dxf'))

  const whole = await listSymbolFiles(root)
  expect(whole).toMatchObject({
    files: [{ rel: 'a/b/c/d/e/f/six.dxf', category: 'a/b/c/d/e/f' }, { rel: 'top.dxf' }],
    truncated: false,
  })
  expect(await listSymbolFiles(root, { max: 1 })).toMatchObject({
    files: { length: 1 },
    truncated: true,
  })
  expect((await listSymbolFiles(root, { maxVisited: 3 })).truncated).toBe(true)
})

test('a thumbnail belongs to the file as it is; the ones unused for longest go first', async () => {
  const { root, data, open } = await library(250)
  const symbols = open()
  const id = (await symbols.addFolder())!.id
  await symbols.thumbPut(id, 'door.dxf', png(100))
  await symbols.thumbPut(id, 'valve.DWG', png(100))
  for (const name of await readdir(join(data, 'symbol-cache')))
    await utimes(join(data, 'symbol-cache', name), 1, 1)
  expect(await symbols.thumbGet(id, 'door.dxf')).toHaveLength(100)

  await writeFile(join(root, 'new.dxf'), '')
  await symbols.thumbPut(id, 'new.dxf', png(100))
  expect(await symbols.thumbGet(id, 'valve.DWG')).toBeNull()
  expect(await symbols.thumbGet(id, 'door.dxf')).toHaveLength(100)
  await writeFile(join(root, 'door.dxf'), 'another door')
  expect(await symbols.thumbGet(id, 'door.dxf')).toBeNull()
})

test('thumbnails are named the same way in every run', () => {
  expect(thumbKey('ABC', 0.4, Number.NaN)).toBe('16e6682befd299e1')
})
