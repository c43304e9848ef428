/** The pictures of symbol files, kept from one run to the next; the ones unused for longest go first. */
import { lstat, mkdir, readdir, readFile, unlink, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { atomicWrite } from './ownFiles.ts'

const MAX_THUMB_BYTES = 256 * 1024
export const MAX_THUMB_CACHE_BYTES = 64 * 1024 * 1024
const PNG_SIG = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]
const THUMB_NAME = /^[0-9a-f]{16}\.png$/

export function checkPng(bytes: unknown): Uint8Array {
  if (!(bytes instanceof Uint8Array)) throw new TypeError('thumbnail must be a byte array')
  if (bytes.length > MAX_THUMB_BYTES) throw new RangeError('thumbnail too large')
  if (!PNG_SIG.every((value, index) => bytes[index] === value))
    throw new TypeError('thumbnail is not a PNG')
  return bytes
}

export function createThumbnails(dir: () => string, maxBytes: number) {
  const fileOf = (key: string) => join(dir(), `${key}.png`)
  /** About what the folder holds, so that it is looked through only when that matters. */
  let total: number | null = null

  return {
    async get(key: string): Promise<Uint8Array | null> {
      const bytes = await readFile(fileOf(key)).catch(() => null)
      const now = new Date()
      if (bytes) await utimes(fileOf(key), now, now).catch(() => {})
      return bytes
    },

    async put(key: string, png: Uint8Array): Promise<void> {
      await mkdir(dir(), { recursive: true })
      await atomicWrite(fileOf(key), png)
      total = total === null ? await pruneThumbCache(dir(), Infinity) : total + png.length
      if (total > maxBytes) total = await pruneThumbCache(dir(), maxBytes)
    },
  }
}

/** Deletes the oldest pictures until at most `max` bytes are left, and gives what is left. */
async function pruneThumbCache(dir: string, max: number): Promise<number> {
  const names = await readdir(dir).catch(() => [])
  const thumbs = []
  let total = 0
  for (const name of names.filter((found) => THUMB_NAME.test(found))) {
    const path = join(dir, name)
    const found = await lstat(path).catch(() => null)
    if (!found?.isFile()) continue
    thumbs.push({ path, size: found.size, usedAt: found.mtimeMs })
    total += found.size
  }
  thumbs.sort((one, other) => one.usedAt - other.usedAt)
  for (const { path, size } of thumbs) {
    if (total <= max) break
    const isGone = await unlink(path).then(
      () => true,
      () => false,
    )
    if (isGone) total -= size
  }
  return total
}
