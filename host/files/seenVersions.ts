/**
 * The versions of files that the window holds. A file is often read or written well before the window
 * asks for its version: what another program writes in between must not pass for what the window has.
 */
import type { FileVersion } from '../../src/api/contract.ts'
import type { SeenVersions } from './safeSave.ts'
import { isSameFile, versionOf } from './versions.ts'

export function createSeenVersions() {
  const notAskedFor = new Map<string, string>()
  const note = ({ realPath, version }: FileVersion) => void notAskedFor.set(realPath, version)

  return {
    /** Call this before a file is read for the window. */
    async reading(path: string): Promise<void> {
      const found = await versionOf(path)
      if (found) note(found)
    },

    /** The version last read or written for the window, or else the one that it can read now. */
    async take(path: string): Promise<FileVersion | null> {
      const found = await versionOf(path)
      if (!found) return null
      const version = notAskedFor.get(found.realPath) ?? found.version
      notAskedFor.delete(found.realPath)
      return { ...found, version }
    },

    /** For the save of a drawing that was read from `read`. Other files are the user's own choice. */
    since: (read: FileVersion | null): SeenVersions => ({
      knows: async (file) => file.realPath !== read?.realPath || isSameFile(file, read.version),
      wrote: note,
    }),
  }
}
