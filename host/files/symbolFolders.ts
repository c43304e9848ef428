/**
 * The folders of symbol files that the user added. The window names a folder by its id and a file by
 * its path inside; only the folder dialog ever adds one.
 */
import { basename, isAbsolute, join, resolve } from 'node:path'
import type { SymbolFile, SymbolFolder, SymbolListing } from '../../src/api/contract.ts'
import { thumbKey } from '../../src/core/symbols/thumbKey.ts'
import { files } from './drives.ts'
import { isRecord, type JsonStores } from './stores.ts'
import { findSymbolFile, listSymbolFiles, readSymbolFile } from './symbolFiles.ts'
import { checkPng, createThumbnails, MAX_THUMB_CACHE_BYTES } from './symbolThumbnails.ts'

const FILE = 'symbol-folders.json'
const FOLDER_ID = /^[0-9a-f]{16}$/

type StoredFolder = SymbolFolder & { path: string }

interface Options {
  /** The user-data folder. */
  dir(): string
  stores: JsonStores
  /** Shows the folder dialog. */
  pickFolder(): Promise<string | null>
  toDxf(dwg: Uint8Array): Promise<{ dxfBytes: Uint8Array }>
  newId(): string
  maxCacheBytes?: number
}

export type SymbolLibrary = ReturnType<typeof createSymbolLibrary>

export function createSymbolLibrary(options: Options) {
  const { dir, stores, pickFolder, toDxf, newId, maxCacheBytes = MAX_THUMB_CACHE_BYTES } = options
  const thumbnails = createThumbnails(() => join(dir(), 'symbol-cache'), maxCacheBytes)
  let loading: Promise<StoredFolder[]> | null = null

  /** One list for the whole run. A file that can't be read just now is read again the next time. */
  function load(): Promise<StoredFolder[]> {
    loading ??= stores.loadJson(FILE).then(cleanFolders)
    loading.catch(() => {
      loading = null
    })
    return loading
  }

  async function rootOf(id: unknown): Promise<string> {
    if (typeof id !== 'string' || !FOLDER_ID.test(id))
      throw new TypeError('invalid symbol folder id')
    const folder = (await load()).find((known) => known.id === id)
    if (!folder) throw new Error('unknown symbol folder')
    return folder.path
  }

  async function keyOf(id: unknown, rel: unknown): Promise<string> {
    const { path, mtimeMs, size } = await findSymbolFile(await rootOf(id), rel)
    return thumbKey(path, mtimeMs, size)
  }

  return {
    async addFolder(): Promise<(SymbolFolder & SymbolListing) | null> {
      const chosen = await pickFolder()
      if (!chosen) return null
      const path = resolve(chosen)
      if (!(await files.stat(path)).isDirectory()) throw new Error('not a folder')
      const folders = await load()
      let folder = folders.find((known) => known.path === path)
      if (!folder) {
        folder = { id: newId(), path, name: basename(path) || path }
        folders.push(folder)
        await stores.saveJson(FILE, folders)
      }
      return { ...folder, ...(await listSymbolFiles(path)) }
    },

    async folders(): Promise<SymbolFolder[]> {
      const folders = await load().catch(() => [])
      return folders.map((folder) => ({ ...folder }))
    },

    async removeFolder(id: unknown): Promise<boolean> {
      await rootOf(id)
      const folders = await load()
      const place = folders.findIndex((folder) => folder.id === id)
      if (place >= 0) folders.splice(place, 1)
      await stores.saveJson(FILE, folders)
      return true
    },

    list: async (id: unknown): Promise<SymbolListing> => listSymbolFiles(await rootOf(id)),

    async read(id: unknown, rel: unknown): Promise<SymbolFile> {
      const { name, sourceFormat, bytes } = await readSymbolFile(await rootOf(id), rel)
      const dxf = sourceFormat === 'dwg' ? (await toDxf(bytes)).dxfBytes : bytes
      return { name, format: 'dxf', sourceFormat, bytes: dxf }
    },

    thumbGet: async (id: unknown, rel: unknown) => thumbnails.get(await keyOf(id, rel)),

    async thumbPut(id: unknown, rel: unknown, png: unknown): Promise<boolean> {
      const picture = checkPng(png)
      await thumbnails.put(await keyOf(id, rel), picture)
      return true
    },
  }
}

function cleanFolders(stored: unknown): StoredFolder[] {
  if (!Array.isArray(stored)) return []
  return stored.filter(isRecord).flatMap(({ id, path, name }) => {
    if (typeof id !== 'string' || !FOLDER_ID.test(id)) return []
    if (typeof path !== 'string' || !isAbsolute(path)) return []
    return [{ id, path, name: typeof name === 'string' ? name : basename(path) || path }]
  })
}
