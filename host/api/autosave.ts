/** Copies of unsaved drawings; the window names them by id only. */
import type { Services } from '../services.ts'
import { asBytes, plainObject } from './checks.ts'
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
    autosaveList: () => autosave.list(),
    async autosaveRead(id) {
      const bytes = await autosave.read(id)
      const copy = await autosave.find(id)
      if (copy?.originalPath) grants.recover(copy.originalPath)
      return bytes
    },
    autosaveDiscard: (id) => autosave.discard(id),
  }
}
