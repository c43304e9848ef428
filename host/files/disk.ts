/** What saving and the stores need of the platform, and what holds of every disk. */
import { dirname } from 'node:path'
import { codeOf } from '../../src/core/model/errors.ts'
import { files as realFiles } from './drives.ts'
import { type FileRights, realRights } from './fileRights.ts'

/** The waits between the six tries of a rename or of a temporary file's removal. */
const RENAME_RETRY_MS = [100, 200, 300, 500, 900]

const BUSY = new Set(['EPERM', 'EBUSY', 'EACCES'])

export type Files = Pick<
  typeof realFiles,
  | 'access'
  | 'copyFile'
  | 'link'
  | 'lstat'
  | 'mkdir'
  | 'open'
  | 'readFile'
  | 'readdir'
  | 'realpath'
  | 'rename'
  | 'stat'
  | 'unlink'
>

/** What saving and the stores need of the platform, replaced in tests. */
export interface Disk {
  files: Files
  rights: FileRights
  /** Drawings saved in the usual way, each with its `placeOf` right after that. */
  usual: Map<string, string>
  waits: readonly number[]
  sleep(milliseconds: number): Promise<void>
}

export const realDisk: Disk = {
  files: realFiles,
  rights: realRights,
  usual: new Map(),
  waits: RENAME_RETRY_MS,
  sleep: (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds)),
}

/**
 * Makes the names in the folder of `path` last: a new name counts as written only then. Not every
 * system can do this, and the content is safe by now, so a failure is none of the save's.
 */
export async function syncFolder(files: Files, path: string): Promise<void> {
  if (process.platform === 'win32') return
  const handle = await files.open(dirname(path), 'r').catch(() => null)
  await handle?.sync().catch(() => {})
  await handle?.close().catch(() => {})
}

export async function retried(run: () => Promise<void>, { waits, sleep }: Disk): Promise<void> {
  for (const wait of waits) {
    try {
      return await run()
    } catch (error) {
      if (!isBusy(error)) throw error
      await sleep(wait)
    }
  }
  return run()
}

export const isBusy = (error: unknown) => BUSY.has(codeOf(error))
