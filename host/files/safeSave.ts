/**
 * Writes files so that nothing is lost: new content goes to a temporary file that replaces the old
 * one in a single step, and the previous content of a drawing stays beside it as a backup.
 *
 * Sync clients and virus scanners hold files for a moment, so refused renames are tried again; a
 * file that can't be replaced at all is written in place, with a copy to roll back to.
 */
import { constants } from 'node:fs'
import { basename, dirname } from 'node:path'
import type { FileVersion } from '../../src/api/contract.ts'
import { codeOf } from '../../src/core/model/errors.ts'
import {
  type Backup,
  backupPathOf,
  backupPlaceIsFree,
  changedBefore,
  copyPrevious,
  keepBackup,
  type Previous,
} from './backups.ts'
import { type Disk, type Files, realDisk } from './disk.ts'
import { coded, saveError } from './diskErrors.ts'
import type { Model } from './fileRights.ts'
import { replaceFile } from './replacing.ts'
import { removeTemp } from './temporaryFiles.ts'
import { versionOf, withMarkOfNow } from './versions.ts'
import { namesStay, writeWhereNamesStay } from './writingInPlace.ts'

export interface DrawingSave extends Backup {
  path: string
}

/** Tells the versions of a file that the window has seen from those that another program wrote since. */
export interface SeenVersions {
  knows(file: FileVersion): Promise<boolean>
  wrote(file: FileVersion): void
}

const ANY_VERSION: SeenVersions = { knows: async () => true, wrote: () => {} }

/** Replaces the file that has the version `known`, and gives the name of any other that it found instead. */
type Writer = (target: string, bytes: Uint8Array, known?: string | null) => Promise<string | null>

/**
 * Saves a file the user named. The previous content of an existing .dxf or .dwg becomes its backup,
 * after the new content is safely on the disk. A version that the window never saw is kept apart,
 * whether it was there before the save or came while that ran.
 */
export async function saveDrawingFile(
  target: string,
  bytes: Uint8Array,
  disk: Disk = realDisk,
  seen: SeenVersions = ANY_VERSION,
): Promise<DrawingSave> {
  const real = await writableFile(target, disk.files)
  const place = await placeOf(real, disk.files)
  const isUsual = place !== null && place === disk.usual.get(real)
  const [model, found, keepsNames] = await Promise.all([
    modelOf(real, disk, isUsual),
    versionOf(real, disk.files),
    !isUsual && namesStay(dirname(real), disk),
  ])
  const write: Writer = async (path, content, known) => {
    const { version, other } = await replaceFile(path, content, disk, model, known)
    if (version) seen.wrote({ realPath: path, version: withMarkOfNow(version, content) })
    return other
  }
  const isForeign = found !== null && !(await seen.knows(found))
  const previous = { version: found?.version ?? null, isForeign, model }
  const { backup, warning } = await (keepsNames
    ? writeWhereNamesStay(real, bytes, disk, previous)
    : writeWithBackup(real, bytes, write, disk, previous))
  const written = keepsNames ? await versionOf(real, disk.files) : null
  if (written) seen.wrote({ ...written, version: withMarkOfNow(written.version, bytes) })
  const next = model && !model.hasList && !keepsNames ? await placeOf(real, disk.files) : null
  if (next) disk.usual.set(real, next)
  return { path: target, backup, ...(warning && { warning }) }
}

/** What the new file's access follows; null where there is no file yet. */
async function modelOf(
  path: string,
  { files, rights }: Disk,
  isUsual: boolean,
): Promise<Model | null> {
  const stats = await files.stat(path).catch(() => null)
  const hasList = !isUsual && stats !== null && (await rights.haveLists([path, dirname(path)]))
  return stats && { path, stats, hasList }
}

/**
 * Changes with whatever is done to the file, to its folder or to the rights of either. While it stays the same,
 * what takes other programs and probes to find out needn't be found out again.
 */
async function placeOf(path: string, files: Files): Promise<string | null> {
  try {
    const [file, folder] = await Promise.all([files.stat(path), files.stat(dirname(path))])
    return [file.ino, file.ctimeMs, folder.ino, folder.ctimeMs].join()
  } catch {
    return null
  }
}

/**
 * The file behind a symbolic link, so that the drawing is saved and not the link replaced. Refuses a
 * read-only file here, because a rename would go through on many systems all the same.
 */
async function writableFile(target: string, files: Files): Promise<string> {
  let real: string
  try {
    real = await files.realpath(target)
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw saveError(error, target)
    const found = await files.lstat(target).catch(() => null)
    if (!found?.isSymbolicLink()) return target
    // Saving would put a plain file in the place of the link, and the drawing behind it stay as it was.
    throw coded(
      `${target} is a link to a file that can't be found now; its drive may not be connected. Nothing was saved. Connect the drive and save again, or use Save As.`,
      'ENOENT',
      error,
    )
  }
  try {
    await files.access(real, constants.W_OK)
    const { mode } = await files.stat(real)
    if ((mode & 0o222) === 0) throw coded('the file is read-only', 'EACCES')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return real
    throw saveError(error, target, { inUse: true })
  }
  return real
}

/** Runs `write` and keeps what the file held before as its backup. A failed write changes no backup. */
async function writeWithBackup(
  target: string,
  bytes: Uint8Array,
  write: Writer,
  disk: Disk,
  previous: Previous,
): Promise<Backup> {
  const backup = backupPathOf(target)
  if (!backup) {
    await write(target, bytes)
    return { backup: null }
  }
  if (!(await isFile(disk.files, target))) {
    return { backup: null, warning: changedMeanwhile(target, await write(target, bytes, null)) }
  }

  const hadBackup = await backupPlaceIsFree(disk.files, backup)
  const copy = await copyPrevious(target, backup, previous, disk)
  let other: string | null
  try {
    other = await write(target, bytes, copy && previous.version)
  } catch (error) {
    if (copy) await removeTemp(copy, disk)
    throw error
  }
  const meanwhile = changedMeanwhile(target, other)
  if (!copy) return { backup: other, warning: meanwhile }
  const kept = previous.isForeign
    ? { backup: copy, warning: changedBefore(target, copy) }
    : await keepBackup(copy, backup, hadBackup, disk)
  const warnings = [kept.warning, meanwhile].filter(Boolean)
  return { backup: kept.backup, warning: warnings.join(' ') || undefined }
}

const changedMeanwhile = (target: string, other: string | null) =>
  other
    ? `Another program changed ${basename(target)} while it was being saved; that version is kept as ${basename(other)}.`
    : undefined

/** Only a missing file counts as none: one that can't be looked at may hold content to keep. */
async function isFile(files: Files, path: string): Promise<boolean> {
  try {
    return (await files.stat(path)).isFile()
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw saveError(error, path)
  }
}
