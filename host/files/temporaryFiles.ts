/** The files that a save makes on its way: their names, and how they go again. */
import { randomBytes } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { type Disk, type Files, retried } from './disk.ts'
import { isSilence } from './drives.ts'

/** A temporary file of an earlier save that is older than this is a leftover. */
export const STALE_TEMP_MS = 600_000

/** So long until a drive that didn't answer is tried again. */
const AWAY_MS = 10_000

/** The longest file name that every common file system takes, in bytes of UTF-8. */
const LONGEST_NAME = 255

/** Room that a temporary name leaves for what stands around the file's own name. */
const TEMP_NAME_ROOM = 40

/** A "prev" file holds the content to recover from, so no sweep ever matches it. */
export function tempPathOf(target: string, kind: 'tmp' | 'prev'): string {
  const unique = `${process.pid}-${randomBytes(4).toString('hex')}`
  return join(dirname(target), `.${tempStem(target)}.${unique}.${kind}`)
}

export const tempStem = (target: string) =>
  cutToBytes(basename(target), LONGEST_NAME - TEMP_NAME_ROOM)

export function fittingName(stem: string, ending: string): string {
  return cutToBytes(stem, LONGEST_NAME - Buffer.byteLength(ending)) + ending
}

function cutToBytes(text: string, limit: number): string {
  if (Buffer.byteLength(text) <= limit) return text
  let cut = ''
  let size = 0
  for (const character of text) {
    size += Buffer.byteLength(character)
    if (size > limit) break
    cut += character
  }
  return cut
}

export async function sweepStaleTemps(target: string, files: Files): Promise<void> {
  const folder = dirname(target)
  const start = `.${tempStem(target)}.`
  const names = await files.readdir(folder).catch(() => [])
  for (const name of names) {
    if (!name.startsWith(start) || !/^\d+-[0-9a-f]{8}\.tmp$/.test(name.slice(start.length)))
      continue
    const path = join(folder, name)
    const found = await files.lstat(path).catch(() => null)
    if (found?.isFile() && Date.now() - found.mtimeMs > STALE_TEMP_MS)
      await files.unlink(path).catch(() => {})
  }
}

/** On a drive that doesn't answer, it is removed once that is back. */
export async function removeTemp(path: string, disk: Disk): Promise<void> {
  await retried(() => disk.files.unlink(path), disk).catch((error) => {
    if (isSilence(error)) void disk.sleep(AWAY_MS).then(() => removeTemp(path, disk))
  })
}
