/** Puts new content in the place of the old in a single step. What another program wrote meanwhile is kept. */
import { dirname } from 'node:path'
import { codeOf } from '../../src/core/model/errors.ts'
import { keepOther } from './backups.ts'
import { type Disk, type Files, isBusy, retried, syncFolder } from './disk.ts'
import { coded, saveError } from './diskErrors.ts'
import { isSilence } from './drives.ts'
import type { Model } from './fileRights.ts'
import { lock } from './locks.ts'
import { removeTemp, sweepStaleTemps, tempPathOf } from './temporaryFiles.ts'
import { versionOf } from './versions.ts'
import { copyFile, writeNewFile } from './wholeFiles.ts'
import { writeInPlace } from './writingInPlace.ts'

/** The mode of a folder, such as /tmp, where everybody removes only their own files. */
const STICKY = 0o1000

/** How often a file is copied anew because somebody goes on writing it. */
const MOST_COPIES = 5

interface Replaced {
  /** The new content's. */
  version: string | null
  /** Where a version that was not the known one is kept. */
  other: string | null
}

/**
 * Replaces one file in a single step, or leaves it as it was. `known` is the version that may go, null for
 * none; without it, any may.
 */
export async function replaceFile(
  target: string,
  content: Uint8Array,
  disk: Disk,
  model: Model | null,
  known?: string | null,
): Promise<Replaced> {
  const { files } = disk
  await sweepStaleTemps(target, files)
  const temp = tempPathOf(target, 'tmp')
  try {
    let isForTheSame: boolean
    try {
      isForTheSame = await writeNewFile(disk, temp, content, model)
    } catch (error) {
      throw saveError(error, target)
    }
    const written = await versionOf(temp, files)
    const unlock = await lock(target, disk)
    try {
      let held: string | null = null
      try {
        // Its access list would be lost: as good as held.
        if (!isForTheSame) throw coded('the file has to stay', 'EPERM')
        await retried(async () => {
          if (known !== undefined) held = await holdOn(target, known, disk, model)
          try {
            await files.rename(temp, target)
          } catch (error) {
            if (held) await removeTemp(held, disk)
            throw error
          }
        }, disk)
      } catch (error) {
        if (!isBusy(error)) throw saveError(error, target)
        const other = await writeInPlace(target, content, disk, { known, model })
        return { version: (await versionOf(target, files))?.version ?? null, other }
      }
      const version = written?.version ?? null
      if (!held) return { version, other: null }
      if ((await versionOf(held, files))?.version !== known) {
        return { version, other: await keepOther(held, target, disk) }
      }
      await removeTemp(held, disk)
      return { version, other: null }
    } finally {
      await unlock()
      await syncFolder(files, target)
    }
  } finally {
    await removeTemp(temp, disk)
  }
}

/**
 * Gives whatever stands at `target` a second name, right before it is replaced: what somebody else is just
 * writing into it arrives there, too. Where files can't have two names, a version not known is copied.
 */
async function holdOn(
  target: string,
  known: string | null,
  disk: Disk,
  model: Model | null,
): Promise<string | null> {
  const { files } = disk
  const held = tempPathOf(target, 'prev')
  try {
    if (await mayRemove(target, files)) {
      await files.link(target, held)
      return held
    }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null
    if (isSilence(error)) {
      // The name may still arrive.
      await removeTemp(held, disk)
      throw error
    }
  }
  let last = known
  for (let copies = 0; ; copies++) {
    const found = await versionOf(target, files)
    if (!found || found.version === last || copies === MOST_COPIES) return copies ? held : null
    if (copies) await files.unlink(held)
    try {
      await copyFile(target, held, disk, model)
    } catch (error) {
      // A part of it is no copy, and would only fill the disk.
      await removeTemp(held, disk)
      throw error
    }
    last = found.version
  }
}

/**
 * False where a second name of this file would stay: in a folder where everybody removes only their own files, and
 * on Windows while another program holds it.
 */
async function mayRemove(target: string, files: Files): Promise<boolean> {
  if (process.platform === 'win32') return false
  const user = process.getuid?.() ?? 0
  const folder = await files.stat(dirname(target))
  if (!user || !(folder.mode & STICKY) || folder.uid === user) return true
  return (await files.stat(target)).uid === user
}
