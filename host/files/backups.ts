/** The previous content of a drawing, which stays beside it. */
import { basename, dirname, join } from 'node:path'
import { codeOf } from '../../src/core/model/errors.ts'
import { type Disk, type Files, retried, syncFolder } from './disk.ts'
import { backupRefused, coded } from './diskErrors.ts'
import type { Model } from './fileRights.ts'
import { fittingName, removeTemp, sweepStaleTemps, tempPathOf } from './temporaryFiles.ts'
import { versionOf } from './versions.ts'
import { copyFile } from './wholeFiles.ts'

export interface Backup {
  /** Where the previous content is now; null when there was none, or none could be kept. */
  backup: string | null
  warning?: string
}

/** What the file holds before a save, as far as that was looked at. */
export interface Previous {
  version: string | null
  /** Another program wrote it, so it gets a name that no later save uses again. */
  isForeign: boolean
  model: Model | null
}

/** Null when somebody is writing the file right now: a copy in halves is none. */
export async function copyPrevious(
  target: string,
  backup: string,
  { version, isForeign, model }: Previous,
  disk: Disk,
): Promise<string | null> {
  const { files } = disk
  await sweepStaleTemps(backup, files)
  const copy = tempPathOf(backup, 'tmp')
  try {
    await copyFile(target, copy, disk, model)
    if ((await versionOf(target, files))?.version === version) {
      return isForeign ? await giveKeptName(copy, backup, disk) : copy
    }
  } catch (error) {
    await removeTemp(copy, disk)
    throw backupRefused(backup, error)
  }
  await removeTemp(copy, disk)
  return null
}

export const changedBefore = (target: string, copy: string) =>
  `Another program changed ${basename(target)} since it was read, and this save replaced that version; it is kept as ${basename(copy)}.`

/**
 * Gives a kept version a dated name that no other has. A second name never takes the place of a file that
 * another window made just now, as a rename does; the rename is for disks where files have only one.
 */
async function giveKeptName(copy: string, backup: string, disk: Disk): Promise<string> {
  const { files } = disk
  for (let time = Date.now(); ; time += 1000) {
    const path = keptPathOf(backup, new Date(time))
    try {
      await files.link(copy, path)
      await removeTemp(copy, disk)
    } catch (error) {
      if (codeOf(error) === 'EEXIST' || (await files.lstat(path).catch(() => null))) continue
      await retried(() => files.rename(copy, path), disk)
    }
    await syncFolder(files, path)
    return path
  }
}

/** True when an older backup stands there, false for nothing; anything else refuses the save. */
export async function backupPlaceIsFree(files: Files, backup: string): Promise<boolean> {
  try {
    if (!(await files.lstat(backup)).isFile()) throw coded('not a file', 'EISDIR')
    return true
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw backupRefused(backup, error)
  }
}

/** The new content is saved by now: whatever happens to the backup is a warning, not a failure. */
export async function keepBackup(
  copy: string,
  backup: string,
  hadBackup: boolean,
  disk: Disk,
): Promise<Backup> {
  const name = basename(backup)
  const notKept = `The previous version could not be kept as ${name} (it may be open in another program or held by a sync client)`
  try {
    await retried(() => disk.files.rename(copy, backup), disk)
    await syncFolder(disk.files, backup)
    return { backup }
  } catch {
    // Held by another program: a dated name beside it still keeps the content.
  }
  try {
    const dated = await giveKeptName(copy, backup, disk)
    return { backup: dated, warning: `${notKept}; it is kept as ${basename(dated)}.` }
  } catch {
    await removeTemp(copy, disk)
    const older = hadBackup ? `; ${name} still holds an older version` : ''
    return { backup: null, warning: `${notKept}${older}.` }
  }
}

/** What another program wrote gets a name that no later save uses again. */
export function keepOther(held: string, target: string, disk: Disk): Promise<string> {
  return giveKeptName(held, backupPathOf(target) ?? target, disk).catch(() => held)
}

/** "Plan.dwg" keeps its previous content as "Plan.bak", "Plan.dxf" as "Plan.dxf.bak"; others keep none. */
export function backupPathOf(target: string): string | null {
  const name = basename(target)
  if (/\.dwg$/i.test(name)) return join(dirname(target), `${name.slice(0, -4)}.bak`)
  if (/\.dxf$/i.test(name)) return join(dirname(target), fittingName(name, '.bak'))
  return null
}

/** The dated name that a backup gets when the usual one is held by another program. */
export function keptPathOf(backup: string, date = new Date()): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join('-')
  const stem = basename(backup).replace(/\.bak$/i, '')
  return join(dirname(backup), fittingName(stem, ` (previous ${day} ${time}).bak`))
}
