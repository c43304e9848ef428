/** Checks of the arguments that arrive from the page, shared by its handlers. */
import type { FileHandle } from 'node:fs/promises'
import type { FileFilter } from '../../src/api/contract.ts'
import { files, isSilence } from '../files/drives.ts'

/** The largest file read for the window and the largest content it may send. */
export const MAX_FILE_BYTES = 1536 * 1024 * 1024

const PIECE_BYTES = 16 * 1024 * 1024

/** Stands for content that was too large to be sent at all. */
export class OversizedBytes {}

export function plainObject(value: unknown): Record<string, unknown> {
  if (value === undefined || value === null) return {}
  if (typeof value !== 'object' || Array.isArray(value))
    throw new TypeError('options must be an object')
  return value as Record<string, unknown>
}

export function asBytes(value: unknown, what = 'bytes'): Uint8Array {
  const bytes = value instanceof ArrayBuffer ? new Uint8Array(value) : value
  if (
    bytes instanceof OversizedBytes ||
    (bytes instanceof Uint8Array && bytes.length > MAX_FILE_BYTES)
  )
    throw new RangeError(`${what} too large`)
  if (!(bytes instanceof Uint8Array)) throw new TypeError(`${what} must be a byte array`)
  return bytes
}

export function asFilters(value: unknown): FileFilter[] {
  if (value === undefined || value === null) return []
  if (!Array.isArray(value) || value.length > 20) throw new TypeError('filters must be an array')
  return value.map((filter) => {
    const { name, extensions } = (filter ?? {}) as Record<string, unknown>
    if (
      typeof name !== 'string' ||
      name.length > 80 ||
      !Array.isArray(extensions) ||
      extensions.length > 30
    )
      throw new TypeError('invalid filter')
    for (const extension of extensions)
      if (typeof extension !== 'string' || !/^(\*|[A-Za-z0-9]{1,10})$/.test(extension))
        throw new TypeError('invalid filter extension')
    return { name, extensions: [...extensions] }
  })
}

/** The size of a regular file that is small enough for the window. */
export async function readableSize(path: string): Promise<number> {
  const found = await files.stat(path)
  if (!found.isFile()) throw new Error('not a file')
  if (found.size > MAX_FILE_BYTES) throw new RangeError('file too large')
  return found.size
}

/** The content of a file whose path was granted. A large one is read in pieces side by side, which is quicker. */
export async function readGranted(path: string): Promise<Uint8Array> {
  const size = await readableSize(path)
  if (size <= PIECE_BYTES) return files.readFile(path)
  const content = Buffer.allocUnsafeSlow(size)
  const file = await files.open(path)
  try {
    const starts = Array.from({ length: Math.ceil(size / PIECE_BYTES) }, (_, i) => i * PIECE_BYTES)
    await Promise.all(starts.map((start) => readPiece(file, content, start)))
  } finally {
    await file.close()
  }
  return content
}

async function readPiece(file: FileHandle, content: Buffer, start: number): Promise<void> {
  const end = Math.min(content.length, start + PIECE_BYTES)
  for (let at = start; at < end; ) {
    const { bytesRead } = await file.read(content, at, end - at, at)
    if (!bytesRead) throw new Error('the file became shorter while it was read')
    at += bytesRead
  }
}

export async function isRegularFile(path: string): Promise<boolean> {
  return files.stat(path).then(
    (found) => found.isFile(),
    () => false,
  )
}

/** The longest that anything waits for a mere look at a drive. */
const LOOK_MS = 2000

/** False for what is certainly no file. One whose drive doesn't answer in time may be there: opening it tells. */
export function mayBeFile(path: string): Promise<boolean> {
  const isThere = files.stat(path).then((found) => found.isFile(), isSilence)
  return inTime(isThere, true)
}

/** True for a folder that answers in time. */
export function isReadyFolder(path: string): Promise<boolean> {
  const isThere = files.stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )
  return inTime(isThere, false)
}

export function inTime<Answer>(look: Promise<Answer>, otherwise: Answer): Promise<Answer> {
  let timer: NodeJS.Timeout
  const late = new Promise<Answer>((resolve) => {
    timer = setTimeout(resolve, LOOK_MS, otherwise)
  })
  return Promise.race([look, late]).finally(() => clearTimeout(timer))
}
