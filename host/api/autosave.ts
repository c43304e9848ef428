/** Copies of unsaved drawings; the window names them by id only. */
import type { Services } from '../services.ts'
import { asBytes, plainObject } from './checks.ts'
import type { Handlers } from './handlers.ts'

type AutosaveHandlers = Pick<
  Handlers,
  'autosaveWrite' | 'autosaveList' | 'autosaveRead' | 'autosaveDiscard'
>

export function autosaveHandlers({ autosave, writes }: Services): AutosaveHandlers {
  return {
    autosaveWrite: (id, dxf, meta) =>
      writes.add(autosave.write(id, asBytes(dxf, 'DXF data'), plainObject(meta))),
    autosaveList: () => autosave.list(),
    autosaveRead: (id) => autosave.read(id),
    autosaveDiscard: (id) => autosave.discard(id),
  }
}
