/** Keeps other windows, of other hosts and computers too, from replacing the same file at the same time. */
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { codeOf } from '../../src/core/model/errors.ts'
import { type Disk, type Files, isBusy, retried } from './disk.ts'
import { removeTemp, STALE_TEMP_MS, tempStem } from './temporaryFiles.ts'

/** Whoever replaces a file holds its lock for a moment. One that stays this long was left by a crash. */
const LOCK_MS = 30_000

const LOCK_WAIT_MS = 50

/**
 * Keeps other windows, of other hosts and computers too, from replacing the file at the same time: each
 * then sees what the one before it wrote. A lock that can't be had is no reason to refuse a save.
 */
export async function lock(target: string, disk: Disk): Promise<() => Promise<void>> {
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
