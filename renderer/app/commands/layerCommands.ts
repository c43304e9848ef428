/** The commands that show, hide and choose layers by the objects on them. */
import {
  layerNamed,
  layFreeze,
  layIsolate,
  layOn,
  layThaw,
  layUnisolate,
} from '../../../src/core/layers/showing.ts'
import type { Document } from '../../../src/core/model/types.ts'
import type { AppHost } from '../host.ts'
import type { Command } from './registry.ts'

/** Which layers of a drawing were on before its last LAYISO. */
const isoSaved = new WeakMap<Document, Map<string, boolean>>()

/** LAYUNISO finds a renamed layer under its new name, and under the old one when that is undone. */
export function renameSavedLayer(doc: Document, from: string, to: string): void {
  const saved = isoSaved.get(doc)
  const wasOn = saved?.get(from)
  if (wasOn !== undefined) saved?.set(to, wasOn)
}

export function layerCommands(app: AppHost): readonly Command[] {
  /** Runs `act` on the selection, or tells that there is none. */
  const onSelection = (act: (ids: ReadonlySet<number>) => void) => () => {
    if (app.vp.selection.size) act(app.vp.selection)
    else app.toast('Select objects first, then run the command.')
  }
  const runs: Record<string, () => unknown> = {
    layiso: onSelection((ids) => {
      const saved = layIsolate(app.session, ids)
      if (saved) isoSaved.set(app.fileDoc, saved)
      app.toast('Layers isolated (LAYUNISO restores)', 2500)
    }),
    layuniso: () => {
      if (layUnisolate(app.session, isoSaved.get(app.fileDoc) ?? null)) {
        isoSaved.delete(app.fileDoc)
        app.toast('Layers restored', 1500)
      } else app.toast('Nothing isolated.')
    },
    layfrz: onSelection((ids) => {
      const names = layFreeze(app.session, ids)
      app.vp.setSelection([])
      app.toast(`Frozen: ${names.join(', ')}`, 2500)
    }),
    laymcur: onSelection((ids) => {
      if (ids.size > 1) {
        app.toast('Select one object to make its layer current.')
        return
      }
      const [entity] = app.vp.selectedEntities()
      if (!entity) return
      app.state.layer = layerNamed(app.doc, entity.layer)
      app.refreshPanels()
      app.toast(`Current layer: ${app.state.layer}`, 2500)
    }),
    layon: () => layOn(app.session),
    laythw: () => layThaw(app.session),
  }
  return Object.entries(runs).map(([id, run]) => ({ id, names: [id], run }))
}
