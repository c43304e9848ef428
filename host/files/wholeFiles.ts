/** Writes and copies whole files: each is on the disk, with its full length, when that is done. */
import { constants } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { codeOf } from '../../src/core/model/errors.ts'
import type { Disk, Files } from './disk.ts'
import { coded } from './diskErrors.ts'
import { firstMode, type Model, succeeds, takeAccess } from './fileRights.ts'

const COPIED_AT_ONCE = 1 << 20

/** What places answer that know no flushing, most of them on a network. */
const NO_FLUSHING = new Set(['EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'])

/** Writes a file that must not exist yet; false when its model lets in other people. */
export async function writeNewFile(
  disk: Disk,
  path: string,
  content: Uint8Array,
  model: Model | null = null,
): Promise<boolean> {
  const handle = await disk.files.open(path, 'wx', firstMode(model))
  let isForTheSame: boolean
  let isWhole: boolean
  try {
    isForTheSame = !model || (await takeAccess(handle, path, model, disk.rights))
    isWhole = await writeAll(handle, content)
  } finally {
    await handle.close()
  }
  if (!isWhole) await awaitLength(() => disk.files.stat(path), content.length, disk)
  return isForTheSame
}

/** False when the file doesn't have its new length yet. */
export async function writeAll(handle: FileHandle, content: Uint8Array): Promise<boolean> {
  let written = 0
  while (written < content.length) {
    const { bytesWritten } = await handle.write(content, written, content.length - written, written)
    if (!bytesWritten) throw coded('nothing was written', 'EIO')
    written += bytesWritten
  }
  await handle.truncate(content.length)
  return flush(handle, content.length)
}

async function flush(handle: FileHandle, length: number): Promise<boolean> {
  await handle.sync().catch((error) => {
    if (!NO_FLUSHING.has(codeOf(error))) throw error
  })
  return hasLength(() => handle.stat(), length)
}

/** A length that can't be asked for says nothing against the file. */
type Look = () => Promise<{ size: number }>

const hasLength = (look: Look, length: number): Promise<boolean> =>
  look().then(
    ({ size }) => size === length,
    () => true,
  )

/**
 * Some drives that lost their server or are full take all that is written, and keep less. Others keep it, but tell
 * the new length only a moment after the file was closed.
 */
export async function awaitLength(
  look: Look,
  length: number,
  { waits, sleep }: Disk,
): Promise<void> {
  for (const wait of [0, ...waits]) {
    if (wait) await sleep(wait)
    if (await hasLength(look, length)) return
  }
  throw coded('its drive did not keep what was written', 'EIO')
}

/**
 * Makes a lasting copy, for the same people, of a file that another program may be writing into. Where the disk
 * can't clone it, it is read piece by piece: the plain `copyFile` never ends when the file gets shorter
 * meanwhile. All is done through one handle, because some places don't open a file again for writing.
 */
export async function copyFile(
  from: string,
  to: string,
  disk: Disk,
  model: Model | null,
): Promise<void> {
  const { files } = disk
  const clone = constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE
  const isCloned = await succeeds(files.copyFile(from, to, clone))
  const copy = await files.open(to, isCloned ? 'r+' : 'wx', firstMode(model))
  let length: number
  let isWhole: boolean
  try {
    if (model) await takeAccess(copy, to, model, disk.rights)
    length = isCloned ? (await copy.stat()).size : await pour(from, copy, files)
    isWhole = await flush(copy, length)
  } finally {
    await copy.close()
  }
  if (!isWhole) await awaitLength(() => files.stat(to), length, disk)
}

async function pour(from: string, to: FileHandle, files: Files): Promise<number> {
  const source = await files.open(from, 'r')
  let length = 0
  try {
    const piece = Buffer.allocUnsafe(COPIED_AT_ONCE)
    for (;;) {
      const { bytesRead } = await source.read(piece, 0, piece.length)
      if (!bytesRead) return length
      await to.writeFile(piece.subarray(0, bytesRead))
      length += bytesRead
    }
  } finally {
    await source.close()
  }
}
