/** Copies of unsaved drawings; the window names them by id only. */
import type { AutosaveEntry } from '../../src/api/contract.ts'
import { files } from '../files/drives.ts'
import { isSameFile, versionOf } from '../files/versions.ts'
import type { Services } from '../services.ts'
import { asBytes, inTime, plainObject } from './checks.ts'
import type { Handlers } from './handlers.ts'

type AutosaveHandlers = Pick<
  Handlers,
  'autosaveWrite' | 'autosaveList' | 'autosaveRead' | 'autosaveDiscard'
>

export function autosaveHandlers({ autosave, grants, writes }: Services): AutosaveHandlers {
  return {
    autosaveWrite(id, dxf, meta) {
      const { originalPath: path, ...rest } = plainObject(meta)
      // What is stored here lets the next run read beside it.
      const originalPath = typeof path === 'string' && grants.isHome(path) ? path : null
      return writes.add(autosave.write(id, asBytes(dxf, 'DXF data'), { ...rest, originalPath }))
    },
    autosaveList: async () =>
      Promise.all(
        (await autosave.list()).map((copy) =>
          inTime(
            withFileTime(copy).catch(() => copy),
            copy,
          ),
        ),
      ),
    async autosaveRead(id) {
      const bytes = await autosave.read(id)
      const copy = await autosave.find(id)
      if (copy?.originalPath) grants.recover(copy.originalPath)
      return bytes
    },
    autosaveDiscard: (id) => autosave.discard(id),
  }
}

/** Whoever saved the file since its drawing was read, it may be newer than the copy. */
async function withFileTime(copy: AutosaveEntry): Promise<AutosaveEntry> {
  const { originalPath, read } = copy
  if (!originalPath || !read) return copy
  const found = await versionOf(originalPath)
  if (!found || (await isSameFile(found, read.version))) return copy
  const { mtime } = await files.stat(originalPath)
  return { ...copy, fileSavedAt: mtime.toISOString() }
}
