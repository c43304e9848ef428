/**
 * Keeps the DXF that each opened DWG was converted to, so that opening the same unchanged file again
 * needs no conversion. An entry is two files: the drawing, and its description, which is written last
 * and whose time tells when the entry was last used.
 */
import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, utimes } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { DwgConversion, DwgConvertResult } from '../../src/api/contract.ts'
import { files } from '../files/drives.ts'
import { atomicWrite } from '../files/ownFiles.ts'
import { endsWithEof } from './output.ts'

/** A temporary file of this age was left by a crash. */
const STALE_TEMP_MS = 3_600_000

const KEY = /^[0-9a-f]{64}$/
const OWN_NAME = /^\.?([0-9a-f]{64})\.(dxf|json)(\..*\.tmp)?$/

/** What is told about a conversion, besides the drawing itself. */
export interface ConversionMeta extends DwgConversion {
  dwgSize: number
  /** The version code the DWG begins with. */
  header: string
}

interface CacheEntry {
  key: string
  usedMs: number
  bytes: number
}

interface FileState {
  size: number
  mtimeMs: number
  ino: number | null
  ctimeMs: number | null
}

export type DwgCache = ReturnType<typeof createDwgCache>

function cacheKey(file: FileState & { path: string; converter: string }): string {
  const { path, size, mtimeMs, ino, ctimeMs, converter } = file
  const parts = [resolve(path), size, mtimeMs, ino ?? null, ctimeMs ?? null, converter]
  return createHash('sha256').update(JSON.stringify(parts)).digest('hex')
}

interface CacheOptions {
  dir: string
  limitBytes(): Promise<number>
  now?(): number
}

export function createDwgCache({ dir, limitBytes, now = Date.now }: CacheOptions) {
  let last: Promise<unknown> = Promise.resolve()
  /** One operation at a time, so that making room never races a reading. */
  function inTurn<Args extends unknown[], Result>(operation: (...args: Args) => Promise<Result>) {
    return (...args: Args): Promise<Result> => {
      const mine = last.then(() => operation(...args))
      last = mine.catch(() => {})
      return mine
    }
  }

  const pathsOf = (key: string) => [join(dir, `${key}.json`), join(dir, `${key}.dxf`)]
  const remove = (path: string) => rm(path, { force: true })
  const removeEntry = async (key: string) => void (await Promise.all(pathsOf(key).map(remove)))

  async function ownNames(): Promise<string[]> {
    const names = await readdir(dir).catch((error) => {
      if (error.code === 'ENOENT') return []
      throw error
    })
    return names.filter((name) => OWN_NAME.test(name))
  }

  /** The complete entries. What a crash left is removed on the way. */
  async function scan(): Promise<CacheEntry[]> {
    const names = new Set(await ownNames())
    const entries: CacheEntry[] = []
    for (const name of names) {
      const [, key, kind, temporary] = OWN_NAME.exec(name) as RegExpExecArray
      if (temporary) {
        const found = await stat(join(dir, name)).catch(() => null)
        if (found && now() - found.mtimeMs > STALE_TEMP_MS) await remove(join(dir, name))
      } else if (kind === 'dxf') {
        if (!names.has(`${key}.json`)) await remove(join(dir, name))
      } else {
        try {
          const [json, dxf] = await Promise.all(pathsOf(key).map((path) => stat(path)))
          entries.push({ key, usedMs: json.mtimeMs, bytes: json.size + dxf.size })
        } catch {
          await removeEntry(key)
        }
      }
    }
    return entries
  }

  async function markUsed(path: string): Promise<void> {
    const time = new Date(now())
    await utimes(path, time, time).catch(() => {})
  }

  async function evict(limit: number): Promise<void> {
    const entries = (await scan()).sort((a, b) => a.usedMs - b.usedMs)
    let total = entries.reduce((sum, { bytes }) => sum + bytes, 0)
    for (const { key, bytes } of entries) {
      if (total <= limit) return
      await removeEntry(key)
      total -= bytes
    }
  }

  return {
    enabled: async (): Promise<boolean> => (await limitBytes()) > 0,

    /** The drawing and its description; null when there is no sound entry. */
    get: inTurn(async (key: string) => {
      const [jsonPath, dxfPath] = pathsOf(checkKey(key))
      try {
        const { dxfSize, ...meta } = JSON.parse(await readFile(jsonPath, 'utf8'))
        const dxfBytes: Uint8Array = await readFile(dxfPath)
        if (dxfBytes.length !== dxfSize || !endsWithEof(dxfBytes)) throw new Error('damaged')
        await markUsed(jsonPath)
        return { dxfBytes, meta: meta as ConversionMeta }
      } catch (error) {
        const { code, path } = error as NodeJS.ErrnoException
        if (code !== 'ENOENT' || path !== jsonPath) await removeEntry(key)
        return null
      }
    }),

    /** False when the drawing alone is larger than the whole cache may be. */
    put: inTurn(async (key: string, dxfBytes: Uint8Array, meta: ConversionMeta) => {
      const [jsonPath, dxfPath] = pathsOf(checkKey(key))
      if (!(dxfBytes instanceof Uint8Array)) throw new TypeError('dxfBytes must be a byte array')
      const limit = await limitBytes()
      if (dxfBytes.length > limit) return false
      // Drawings may be confidential: only this user reads the copies.
      await mkdir(dir, { recursive: true, mode: 0o700 })
      await atomicWrite(dxfPath, dxfBytes)
      await atomicWrite(jsonPath, JSON.stringify({ ...meta, dxfSize: dxfBytes.length }))
      await markUsed(jsonPath)
      await evict(limit)
      return true
    }),

    info: inTurn(async () => {
      const entries = await scan()
      return { entries: entries.length, bytes: entries.reduce((sum, { bytes }) => sum + bytes, 0) }
    }),

    /** Gives the number of entries it deleted. */
    clear: inTurn(async () => {
      const names = await ownNames()
      for (const name of names) await remove(join(dir, name))
      return names.filter((name) => name.endsWith('.json')).length
    }),
  }
}

function checkKey(key: string): string {
  if (!KEY.test(key)) throw new TypeError('invalid cache key')
  return key
}

interface OpenOptions {
  /** Tells one state of the converters from another. */
  converter: string
  read(path: string): Promise<Uint8Array>
  convert(dwg: Uint8Array): Promise<DwgConvertResult>
}

export interface CachedOpen extends ConversionMeta {
  dxfBytes: Uint8Array
  cached: boolean
  /** Settles, always well, when a new conversion is in the cache or can't be. */
  stored?: Promise<boolean>
}

/** Opens a DWG through the cache. Nothing that fails in the cache fails the opening. */
export async function openCached(
  cache: DwgCache,
  path: string,
  { converter, read, convert }: OpenOptions,
): Promise<CachedOpen> {
  const before = await stateOf(path)
  const key = cacheKey({ path, ...before, converter })
  if (await cache.enabled()) {
    const hit = await cache.get(key).catch(() => null)
    if (hit) return { ...hit.meta, dxfBytes: hit.dxfBytes, cached: true }
  }

  const dwg = await read(path)
  const { dxfBytes, ...conversion } = await convert(dwg)
  const meta = describe(dwg, conversion)
  // A file that changed meanwhile is not the one its key would describe.
  const after = await stateOf(path).catch(() => null)
  const isSame = after !== null && cacheKey({ path, ...after, converter }) === key
  const stored =
    isSame && (await cache.enabled())
      ? cache.put(key, dxfBytes, meta).catch(() => false)
      : Promise.resolve(false)
  return { ...meta, dxfBytes, cached: false, stored }
}

export function describe(dwg: Uint8Array, conversion: DwgConversion): ConversionMeta {
  const { warnings, isEmpty, engine, converter, errorCount = 0, log = '' } = conversion
  return {
    dwgSize: dwg.length,
    header: Buffer.from(dwg.subarray(0, 6)).toString('latin1'),
    ...(warnings?.length ? { warnings } : {}),
    ...(isEmpty === undefined ? {} : { isEmpty }),
    engine,
    converter,
    errorCount,
    log,
  }
}

async function stateOf(path: string): Promise<FileState> {
  const { size, mtimeMs, ino, ctimeMs } = await files.stat(path)
  return { size, mtimeMs, ino, ctimeMs }
}
