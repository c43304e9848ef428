/**
 * Writes files so that nothing is lost: new content goes to a temporary file that replaces the old
 * one in a single step, and the previous content of a drawing stays beside it as a backup.
 *
 * Sync clients and virus scanners hold files for a moment, so refused renames are tried again; a
 * file that can't be replaced at all is written in place, with a copy to roll back to.
 */
import { randomBytes } from 'node:crypto'
import { constants } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { hostname } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type { FileVersion } from '../../src/api/contract.ts'
import { codeOf } from '../../src/core/model/errors.ts'
import { diskCode, isFull } from './diskCodes.ts'
import { isSilence, files as realFiles } from './drives.ts'
import {
  type FileRights,
  firstMode,
  type Model,
  realRights,
  succeeds,
  takeAccess,
} from './fileRights.ts'
import { versionOf, withMark } from './versions.ts'

/** The waits between the six tries of a rename or of a temporary file's removal. */
const RENAME_RETRY_MS = [100, 200, 300, 500, 900]
/** A temporary file of an earlier save that is older than this is a leftover. */
const STALE_TEMP_MS = 600_000
/** Whoever replaces a file holds its lock for a moment. One that stays this long was left by a crash. */
const LOCK_MS = 30_000
const LOCK_WAIT_MS = 50
/** So long until a drive that didn't answer is tried again. */
const AWAY_MS = 10_000
/** The mode of a folder, such as /tmp, where everybody removes only their own files. */
const STICKY = 0o1000
/** How often a file is copied anew because somebody goes on writing it. */
const MOST_COPIES = 5

const COPIED_AT_ONCE = 1 << 20

/** The longest file name that every common file system takes, in bytes of UTF-8. */
const LONGEST_NAME = 255
/** Room that a temporary name leaves for what stands around the file's own name. */
const TEMP_NAME_ROOM = 40
const BUSY = new Set(['EPERM', 'EBUSY', 'EACCES'])
/** What places answer that know no flushing, most of them on a network. */
const NO_FLUSHING = new Set(['EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'])
const FULL =
  ' The disk is full: free some space on it and save again, or use Save As to save on another drive.'
const REFUSED =
  " You don't have permission to write to this folder: use Save As to save in another one."
const LOST = ' The drive failed or lost its connection: use Save As to save on another one.'
const BACKUP_ADVICE: Record<string, string> = {
  EIO: LOST,
  ESTALE: LOST,
  ENOSPC: FULL,
  EDQUOT: FULL,
  EACCES: REFUSED,
  EPERM: REFUSED,
  EROFS: REFUSED,
}
/** Left behind, once for each user, in a folder where nothing can be removed. */
const PROBE = `.quillmere-${process.getuid?.() ?? 0}.tmp`

export interface DrawingSave {
  path: string
  /** Where the previous content is now; null when there was none, or none could be kept. */
  backup: string | null
  warning?: string
}

type Backup = Omit<DrawingSave, 'path'>

type Files = Pick<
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
    if (version) seen.wrote({ realPath: path, version: withMark(version, content) })
    return other
  }
  const isForeign = found !== null && !(await seen.knows(found))
  const previous = { version: found?.version ?? null, isForeign, model }
  const { backup, warning } = await (keepsNames
    ? writeWhereNamesStay(real, bytes, disk, previous)
    : writeWithBackup(real, bytes, write, disk, previous))
  const written = keepsNames ? await versionOf(real, disk.files) : null
  if (written) seen.wrote({ ...written, version: withMark(written.version, bytes) })
  const next = model && !model.hasList && !keepsNames ? await placeOf(real, disk.files) : null
  if (next) disk.usual.set(real, next)
  return { path: target, backup, ...(warning && { warning }) }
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

/** What the file holds before a save, as far as that was looked at. */
interface Previous {
  version: string | null
  /** Another program wrote it, so it gets a name that no later save uses again. */
  isForeign: boolean
  model: Model | null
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
    ? { backup: copy, warning: changedBefore(target, backup, copy) }
    : await keepBackup(copy, backup, hadBackup, disk)
  const warnings = [kept.warning, meanwhile].filter(Boolean)
  return { backup: kept.backup, warning: warnings.join(' ') || undefined }
}

/** Null when somebody is writing the file right now: a copy in halves is none. */
async function copyPrevious(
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

const changedBefore = (target: string, backup: string, copy: string) =>
  `The previous version could not be kept as ${basename(backup)} (another program changed ${basename(target)} since it was read); it is kept as ${basename(copy)}.`

const changedMeanwhile = (target: string, other: string | null) =>
  other
    ? `Another program changed ${basename(target)} while it was being saved; that version is kept as ${basename(other)}.`
    : undefined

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
async function backupPlaceIsFree(files: Files, backup: string): Promise<boolean> {
  try {
    if (!(await files.lstat(backup)).isFile()) throw coded('not a file', 'EISDIR')
    return true
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw backupRefused(backup, error)
  }
}

function backupRefused(backup: string, error: unknown): Error {
  if (isSilence(error)) return saveError(error, backup)
  const code = diskCode(error)
  const text = `Could not make the backup copy ${basename(backup)} (${code || messageOf(error)}); the file was not saved.`
  return coded(`${text}${BACKUP_ADVICE[code] ?? ''}`, code, error)
}

/** The new content is saved by now: whatever happens to the backup is a warning, not a failure. */
async function keepBackup(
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
async function replaceFile(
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
 * Keeps other windows, of other hosts and computers too, from replacing the file at the same time: each
 * then sees what the one before it wrote. A lock that can't be had is no reason to refuse a save.
 */
async function lock(target: string, disk: Disk): Promise<() => Promise<void>> {
  const { files, sleep } = disk
  const path = join(dirname(target), `.${tempStem(target)}.lock`)
  const none = async () => {}
  let holder: number | undefined
  let waited = 0
  for (;;) {
    try {
      const handle = await files.open(path, 'wx')
      ownLocks.add(path)
      await handle.write(Buffer.from(LOCK_HOLDER)).catch(() => {})
      await handle.close().catch(() => {})
      return () => {
        ownLocks.delete(path)
        // Never later: somebody else may hold it then.
        return retried(() => files.unlink(path), disk).catch(() => {})
      }
    } catch (error) {
      const isHeld = codeOf(error) === 'EEXIST' || isBusy(error)
      if (!isHeld || waited > 2 * LOCK_MS) return none
    }
    const since = (await files.lstat(path).catch(() => null))?.mtimeMs
    if (since !== holder) waited = 0
    holder = since
    const isLeft =
      waited >= LOCK_MS ||
      Date.now() - (since ?? Infinity) > STALE_TEMP_MS ||
      (await isOfEndedProcess(path, files))
    // Where everybody removes only their own files, somebody else's would stay for good.
    if (isLeft && !(await removeLeftLock(path, since, disk))) return none
    await sleep(LOCK_WAIT_MS)
    waited += LOCK_WAIT_MS
  }
}

/**
 * Removes a lock that a crash left; false when it has to stay. Only one window at a time may, and looks once
 * more: the others, who saw the same lock, would remove the one that somebody has taken since.
 */
async function removeLeftLock(
  path: string,
  since: number | undefined,
  disk: Disk,
): Promise<boolean> {
  const { files } = disk
  // Named as a temporary file, so that a later save removes it after a crash.
  const turn = path.replace(/lock$/, '0-00000000.tmp')
  try {
    await (await files.open(turn, 'wx')).close()
  } catch {
    return true
  }
  try {
    if ((await files.lstat(path)).mtimeMs === since) await files.unlink(path)
    return true
  } catch (error) {
    return codeOf(error) === 'ENOENT'
  } finally {
    await removeTemp(turn, disk)
  }
}

/** The locks that saves of this process hold now. One that it couldn't remove, on a drive that was away, is left. */
const ownLocks = new Set<string>()
const LOCK_HOLDER = `${process.pid} ${hostname()}`

/** Only processes of this computer can be asked for. */
async function isOfEndedProcess(path: string, files: Files): Promise<boolean> {
  const text = await files.readFile(path, 'utf8').catch(() => '')
  const [, pid, computer] = /^(\d+) (.*)$/.exec(text) ?? []
  if (computer !== hostname()) return false
  if (Number(pid) === process.pid) return !ownLocks.has(path)
  try {
    process.kill(Number(pid), 0)
    return false
  } catch (error) {
    return codeOf(error) === 'ESRCH'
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

/** What another program wrote gets a name that no later save uses again. */
function keepOther(held: string, target: string, disk: Disk): Promise<string> {
  return giveKeptName(held, backupPathOf(target) ?? target, disk).catch(() => held)
}

async function modelOf(
  path: string,
  { files, rights }: Disk,
  isUsual: boolean,
): Promise<Model | null> {
  const stats = await files.stat(path).catch(() => null)
  const hasList = !isUsual && stats !== null && (await rights.haveLists([path, dirname(path)]))
  return stats && { path, stats, hasList }
}

/** Writes a file that must not exist yet; false when its model lets in other people. */
async function writeNewFile(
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

/**
 * True in a folder where files can be made, but neither removed nor renamed. Only trying it tells.
 */
async function namesStay(folder: string, disk: Disk): Promise<boolean> {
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
async function writeWhereNamesStay(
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
  return isForeign ? { backup, warning: changedBefore(target, usual, backup) } : { backup }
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
async function writeInPlace(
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

/**
 * Writes one of the host's own files that must outlast a power cut, in a single step. The errors are
 * those of the file system.
 */
export async function durableWrite(
  target: string,
  bytes: Uint8Array | string,
  disk: Disk = realDisk,
): Promise<void> {
  const { files } = disk
  const content = typeof bytes === 'string' ? new TextEncoder().encode(bytes) : bytes
  await sweepStaleTemps(target, files)
  const temp = tempPathOf(target, 'tmp')
  try {
    const stats = await files.stat(target).catch(() => null)
    await writeNewFile(disk, temp, content, stats && { path: target, stats, hasList: false })
    await retried(() => files.rename(temp, target), disk)
  } catch (error) {
    await removeTemp(temp, disk)
    throw error
  }
  await syncFolder(files, target)
}

/**
 * Writes one file of a cache: a crash of the host never leaves half of it. Only a power cut may,
 * which is the price for not waiting until the disk has it.
 */
export async function atomicWrite(target: string, bytes: Uint8Array | string): Promise<void> {
  const temp = tempPathOf(target, 'tmp')
  try {
    await realFiles.writeFile(temp, bytes, { flag: 'wx' })
    await realFiles.rename(temp, target)
  } catch (error) {
    await realFiles.unlink(temp).catch(() => {})
    throw error
  }
}

/** "Plan.dwg" keeps its previous content as "Plan.bak", "Plan.dxf" as "Plan.dxf.bak"; others keep none. */
function backupPathOf(target: string): string | null {
  const name = basename(target)
  if (/\.dwg$/i.test(name)) return join(dirname(target), `${name.slice(0, -4)}.bak`)
  if (/\.dxf$/i.test(name)) return join(dirname(target), fittingName(name, '.bak'))
  return null
}

/** The dated name that a backup gets when the usual one is held by another program. */
function keptPathOf(backup: string, date = new Date()): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join('-')
  const stem = basename(backup).replace(/\.bak$/i, '')
  return join(dirname(backup), fittingName(stem, ` (previous ${day} ${time}).bak`))
}

/** A "prev" file holds the content to recover from, so no sweep ever matches it. */
function tempPathOf(target: string, kind: 'tmp' | 'prev'): string {
  const unique = `${process.pid}-${randomBytes(4).toString('hex')}`
  return join(dirname(target), `.${tempStem(target)}.${unique}.${kind}`)
}

const tempStem = (target: string) => cutToBytes(basename(target), LONGEST_NAME - TEMP_NAME_ROOM)

function fittingName(stem: string, ending: string): string {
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

async function sweepStaleTemps(target: string, files: Files): Promise<void> {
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

/** False when the file doesn't have its new length yet. */
async function writeAll(handle: FileHandle, content: Uint8Array): Promise<boolean> {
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
async function awaitLength(look: Look, length: number, { waits, sleep }: Disk): Promise<void> {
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
async function copyFile(from: string, to: string, disk: Disk, model: Model | null): Promise<void> {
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

async function retried(run: () => Promise<void>, { waits, sleep }: Disk): Promise<void> {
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

/** On a drive that doesn't answer, it is removed once that is back. */
async function removeTemp(path: string, disk: Disk): Promise<void> {
  await retried(() => disk.files.unlink(path), disk).catch((error) => {
    if (isSilence(error)) void disk.sleep(AWAY_MS).then(() => removeTemp(path, disk))
  })
}

/** Only a missing file counts as none: one that can't be looked at may hold content to keep. */
async function isFile(files: Files, path: string): Promise<boolean> {
  try {
    return (await files.stat(path)).isFile()
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw saveError(error, path)
  }
}

/**
 * Says in plain words what kept a file from being saved and what to do. `inUse`: the file itself
 * could not be opened for writing, rather than its folder.
 */
function saveError(
  error: unknown,
  target: string,
  { inUse = false }: { inUse?: boolean } = {},
): Error {
  const code = diskCode(error)
  if (inUse && ['EBUSY', 'ETXTBSY'].includes(code))
    return coded(
      `The file is in use by another program (for example AutoCAD or a sync client): ${target}. Close it there and save again, or use Save As.`,
      code,
      error,
    )
  if (isSilence(error))
    return coded(
      `${messageOf(error)} The file was not saved; use Save As to save it on another drive.`,
      code,
      error,
    )
  if (isFull(code))
    return coded(
      `The disk is full: ${target} could not be saved. Free some space on that drive and save again, or use Save As to save it on another drive.`,
      code,
      error,
    )
  if (inUse && ['EPERM', 'EACCES'].includes(code))
    return coded(
      `You don't have permission to write to ${target} (the file may be read-only). Use Save As to save it under another name or in another folder.`,
      code,
      error,
    )
  if (code === 'ENOENT')
    return coded(
      `The folder ${dirname(target)} can't be found. It may have been moved or renamed, or its drive may not be connected. ${basename(target)} was not saved; use Save As to save it in another folder.`,
      code,
      error,
    )
  if (['EPERM', 'EACCES', 'EROFS'].includes(code))
    return coded(
      `You don't have permission to write to this folder: ${dirname(target)}. ${basename(target)} was not saved; use Save As to save it in another folder.`,
      code,
      error,
    )
  return coded(
    `${target} could not be saved (${messageOf(error)}).${code === 'ESTALE' ? LOST : ''}`,
    code || undefined,
    error,
  )
}

function coded(message: string, code?: string, cause?: unknown): Error {
  const error = new Error(message, cause === undefined ? undefined : { cause })
  return code ? Object.assign(error, { code }) : error
}

const isBusy = (error: unknown) => BUSY.has(codeOf(error))
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
