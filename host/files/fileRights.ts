/**
 * Who may use a file. Access lists (ACL), which say more than the mode, are unknown to Node.js; the system's own
 * programs tell. Paths are arguments of these.
 */
import { execFile } from 'node:child_process'
import type { Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { dirname } from 'node:path'
import { silence } from './drives.ts'

export interface FileRights {
  /** Whether any of these has an access list. */
  haveLists(paths: string[]): Promise<boolean>
  /**
   * Gives a file the mode and list of another, or takes its list away, and then makes `changes` to it, written as
   * for `setfacl`; false when that can't be done.
   */
  copyList(from: string, to: string, changes?: string): Promise<boolean>
}

/** These programs answer at once, unless the drive is gone. */
const ANSWER_MS = 15_000

/** What the program printed; null when it failed or isn't there. Its last argument is a path. */
const ask = (program: string, ...args: string[]) =>
  new Promise<string | null>((resolve, reject) => {
    if (process.platform === 'win32') return resolve(null)
    const asked = execFile(program, args, (error, output) => {
      clearTimeout(patience)
      resolve(error ? null : output)
    })
    const patience = setTimeout(() => {
      asked.kill('SIGKILL')
      reject(silence(dirname(args.at(-1) ?? '')))
    }, ANSWER_MS)
  })

/** The sign that follows the mode. Line breaks in names are printed as question marks. */
const listsIn = (paths: string[]) =>
  ask('ls', '-ldnq', '--', ...paths).then((lines) => lines?.match(/^[^ ]{10}\+/gm)?.length ?? 0)

export const realRights: FileRights = {
  haveLists: async (paths) => (await listsIn(paths)) > 0,

  async copyList(from, to, changes) {
    if ((await ask('cp', '--attributes-only', '--preserve=mode', '--', from, to)) === null)
      return false
    // Not every version of that program knows lists.
    if ((await listsIn([from, to])) === 1) return false
    return !changes || (await ask('setfacl', '-m', changes, '--', to)) !== null
  },
}

/** A file whose access others take over. */
export interface Model {
  path: string
  stats: Stats
  /** It has an access list (ACL), or its folder gives one to new files. */
  hasList: boolean
}

/** With a list, the bits of the group tell what the whole list allows, so they say nothing for the group itself. */
export const firstMode = (model: Model | null) =>
  model ? model.stats.mode & (model.hasList ? 0o700 : 0o777) : 0o666

/**
 * Lets the same people use a file as its model, as far as this user may. Few may give a file away, but
 * its group can stay, and with it everybody who shares the drawing. Where it can't, the members of
 * another group come in its place: nobody but the owner gets more than both the old group and all others had.
 * False when an access list can't be taken over as it is, because the file has another owner, or not at all; only
 * that owner gets in then.
 */
export async function takeAccess(
  handle: FileHandle,
  path: string,
  model: Model,
  rights: FileRights,
): Promise<boolean> {
  if (process.platform === 'win32') return true
  const { uid, gid, mode } = model.stats
  const sameOwner = -1
  const hasOwner = await succeeds(handle.chown(uid, gid))
  const hasGroup = hasOwner || (await succeeds(handle.chown(sameOwner, gid)))
  if (model.hasList) {
    if (await rights.copyList(model.path, path, hasOwner ? '' : ownerAsGuest(model, hasGroup)))
      return hasOwner
    await handle.chmod(firstMode(model)).catch(() => {})
    return false
  }
  const all = (mode >> 3) & mode & 0o007
  // Shares of other systems keep no modes and refuse this. The file never let in more than its model.
  await handle.chmod(hasGroup ? mode & 0o777 : (mode & 0o700) | (all << 3) | all).catch(() => {})
  return true
}

/** The old owner gets an entry of the list; the new owner's group gets nothing. */
function ownerAsGuest({ stats: { uid, mode } }: Model, hasGroup: boolean): string {
  const entries = `u:${uid}:${(mode >> 6) & 7},m::${(mode >> 3) & 7}`
  return hasGroup ? entries : `${entries},g::0`
}

export const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  )
