/**
 * The versions of files that the window holds. A file is often read or written well before the window
 * asks for its version: what another program writes in between must not pass for what the window has.
 */
import type { FileVersion } from '../../src/api/contract.ts'
import type { SeenVersions } from './safeSave.ts'
import { isSameFile, versionOf, withMark } from './versions.ts'

export function createSeenVersions() {
  const notAskedFor = new Map<string, string>()
  const note = ({ realPath, version }: FileVersion) => void notAskedFor.set(realPath, version)
  /** The versions last read, with their marks: the window may have asked for them before that. */
  const marked = new Map<string, string>()
  const withKnownMark = ({ realPath, version }: FileVersion): string => {
    const known = marked.get(realPath)
    return known?.startsWith(`${version} `) ? known : version
  }

  return {
    /** Call this before a file is read whose version the window asks for only then. */
    async reading(path: string): Promise<void> {
      const found = await versionOf(path)
      if (found) note(found)
    },

    /** Reads a file for the window, which then knows it by its content, too. */
    async read(path: string, contentOf: (path: string) => Promise<Uint8Array>) {
      const found = await versionOf(path)
      const content = await contentOf(path)
      if (found) marked.set(found.realPath, withMark(found.version, content))
      return content
    },

    /** The version last read or written for the window, or else the one that it can read now. */
    async take(path: string): Promise<FileVersion | null> {
      const found = await versionOf(path)
      if (!found) return null
      const version = notAskedFor.get(found.realPath) ?? found.version
      notAskedFor.delete(found.realPath)
      return { ...found, version: withKnownMark({ ...found, version }) }
    },

    /** For the save of a drawing that was read from `read`. Other files are the user's own choice. */
    since: (read: FileVersion | null): SeenVersions => ({
      knows: async (file) =>
        file.realPath !== read?.realPath || isSameFile(file, withKnownMark(read)),
      wrote: note,
    }),
  }
}
