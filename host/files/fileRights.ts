/**
 * What Node.js can't tell of files on systems of the Unix family: their access lists (ACL), which say more than
 * the mode, and folders that only take new files. The system's own programs know; paths are arguments of them.
 */
import { execFile } from 'node:child_process'

export interface FileRights {
  /** Whether any of these has an access list. */
  haveLists(paths: string[]): Promise<boolean>
  /** Gives a file the mode and list of another, or takes its list away; false when that can't be done. */
  copyList(from: string, to: string): Promise<boolean>
  /** Whether names can neither leave this folder nor change in it. */
  isAppendOnly(folder: string): Promise<boolean>
}

/** What the program printed; null when it failed or isn't there. */
const ask = (program: string, ...args: string[]) =>
  new Promise<string | null>((resolve) => {
    if (process.platform === 'win32') return resolve(null)
    execFile(program, args, (error, output) => resolve(error ? null : output))
  })

/** The sign that follows the mode. Line breaks in names are printed as question marks. */
const listsIn = (paths: string[]) =>
  ask('ls', '-ldnq', '--', ...paths).then((lines) => lines?.match(/^[^ ]{10}\+/gm)?.length ?? 0)

export const realRights: FileRights = {
  haveLists: async (paths) => (await listsIn(paths)) > 0,

  async copyList(from, to) {
    if ((await ask('cp', '--attributes-only', '--preserve=mode', '--', from, to)) === null)
      return false
    // Not every version of that program knows lists.
    return (await listsIn([from])) === (await listsIn([to]))
  },

  isAppendOnly: async (folder) => /^\S*a/.test((await ask('lsattr', '-d', folder)) ?? ''),
}
