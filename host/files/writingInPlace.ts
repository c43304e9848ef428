/** Writes into a file that can't be replaced, with a copy to roll back to. */
import type { FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { codeOf } from '../../src/core/model/errors.ts'
import {
  type Backup,
  backupPathOf,
  backupPlaceIsFree,
  changedBefore,
  keepOther,
  keptPathOf,
  type Previous,
} from './backups.ts'
import { type Disk, isBusy, retried, syncFolder } from './disk.ts'
import { backupRefused, saveError } from './diskErrors.ts'
import { isSilence } from './drives.ts'
import type { Model } from './fileRights.ts'
import { removeTemp, tempPathOf } from './temporaryFiles.ts'
import { versionOf } from './versions.ts'
import { awaitLength, writeAll, writeNewFile } from './wholeFiles.ts'

/** Left behind, once for each user, in a folder where nothing can be removed. */
const PROBE = `.quillmere-${process.getuid?.() ?? 0}.tmp`

/**
 * True in a folder where files can be made, but neither removed nor renamed. Only trying it tells.
 */
export async function namesStay(folder: string, disk: Disk): Promise<boolean> {
  const { files } = disk
  const probe = join(folder, PROBE)
  const remove = () => files.unlink(probe)
  try {
    await (await files.open(probe, 'wx')).close()
  } catch (error) {
    // Whatever else stands in the way, the save itself finds and tells it.
    return codeOf(error) === 'EEXIST' && remove().then(() => false, isBusy)
  }
  return retried(remove, disk).then(() => false, isBusy)
}

/**
 * Saves where names stay: everything is written in place, the backup first, so that one of the two is whole at
 * any time.
 */
export async function writeWhereNamesStay(
  target: string,
  bytes: Uint8Array,
  disk: Disk,
  { version, isForeign, model }: Previous,
): Promise<Backup> {
  const { files } = disk
  const usual = backupPathOf(target)
  if (!usual || version === null) {
    await writeInPlace(target, bytes, disk, { model, copy: null })
    return { backup: null }
  }
  const backup = isForeign ? keptPathOf(usual) : usual
  await backupPlaceIsFree(files, backup)
  try {
    await writeInPlace(backup, await files.readFile(target), disk, { model, copy: null })
  } catch (error) {
    throw backupRefused(backup, error)
  }
  await writeInPlace(target, bytes, disk, { model, copy: backup })
  return isForeign ? { backup, warning: changedBefore(target, backup) } : { backup }
}

interface InPlace {
  model: Model | null
  /** The version that may go; without it, any may. */
  known?: string | null
  /** Where the previous content is safe already; null when it can't be kept. */
  copy?: string | null
}

/**
 * Overwrites a file that can't be replaced, after its previous content is safe in a file of its own. Gives the
 * name of that where it isn't the known version.
 */
export async function writeInPlace(
  target: string,
  content: Uint8Array,
  disk: Disk,
  { model, known, copy }: InPlace,
): Promise<string | null> {
  const { files } = disk
  /** Null once it had to be closed. */
  let handle: FileHandle | null
  try {
    handle = await files.open(target, 'r+')
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw saveError(error, target, { inUse: true })
    await createInPlace(target, content, disk, model)
    return null
  }

  const put = async (bytes: Uint8Array) => {
    handle ??= await files.open(target, 'r+')
    if (await writeAll(handle, bytes)) return
    const written = handle
    handle = null
    await written.close()
    await awaitLength(() => files.stat(target), bytes.length, disk)
  }
  const previous = copy === undefined ? tempPathOf(target, 'prev') : copy
  const found = await versionOf(target, files)
  let mustStay = copy !== undefined
  try {
    // Read through the handle: some systems refuse any second opening of a file held for writing.
    const old = await handle.readFile().catch((error) => {
      throw saveError(error, target)
    })
    if (previous && !mustStay) {
      try {
        await writeNewFile(disk, previous, old, model)
        await syncFolder(files, previous)
      } catch (error) {
        throw saveError(error, target)
      }
    }
    try {
      await put(content)
    } catch (error) {
      const failure = saveError(error, target)
      await put(old).catch(() => {
        mustStay = true
        if (previous) failure.message += ` Its previous content is kept in ${previous}.`
      })
      throw failure
    }
    if (!previous || known === undefined || found?.version === known) return null
    mustStay = true
    return await keepOther(previous, target, disk)
  } finally {
    // What was said of the write itself tells more.
    await handle?.close().catch((error) => {
      if (!isSilence(error)) throw error
    })
    if (previous && !mustStay) await removeTemp(previous, disk)
  }
}

/** A new file whose temporary file was refused the rename, or can't be removed. */
async function createInPlace(
  target: string,
  content: Uint8Array,
  disk: Disk,
  model: Model | null,
): Promise<void> {
  try {
    await writeNewFile(disk, target, content, model)
    await syncFolder(disk.files, target)
  } catch (error) {
    // EEXIST: another program made the file meanwhile, and it is not ours to delete.
    if (codeOf(error) !== 'EEXIST') await disk.files.unlink(target).catch(() => {})
    throw saveError(error, target, { inUse: true })
  }
}
