/** Renaming a layer in its row of the Layers panel. */
import { layerRenameError, renameLayer } from '../../src/core/layers/editing.ts'
import type { Layer } from '../../src/core/model/types.ts'
import { renameSavedLayer } from '../app/commands/layerCommands.ts'
import type { AppHost } from '../app/host.ts'
import { el } from '../dialogs/kit.ts'

/** Turns the name in the row into a field. Enter and leaving the field take the new name, Escape the old. */
export function startRename(app: AppHost, row: HTMLElement, { name, xrefDep }: Layer): void {
  const label = row.querySelector('.name')
  if (!label) return
  const { session, fileDoc } = app
  if (name === '0' || name.includes('|') || xrefDep) {
    app.toast(layerRenameError(fileDoc, name, name))
    return
  }
  if (app.commands.isRefused('renamelayer')) return
  let isOver = false
  const end = (returnFocus: boolean) => {
    // First, because the field reports being left as it goes.
    isOver = true
    if (returnFocus) row.focus({ preventScroll: true })
    field.replaceWith(label)
  }
  const commit = (byEnter: boolean) => {
    const { value } = field
    const isInFront = app.session === session
    const refusal = value === name || !isInFront ? '' : layerRenameError(fileDoc, name, value)
    if (refusal) app.toast(refusal)
    if (refusal && byEnter) {
      field.select()
      return
    }
    end(byEnter)
    if (refusal || value === name || !isInFront) return
    // The focus finds the row again by the layer's name.
    row.dataset.layer = value
    renameLayer(session, name, value, { doc: fileDoc, current: app.state })
    renameSavedLayer(fileDoc, name, value)
    app.refreshPanels()
  }
  const field = el('input', {
    type: 'text',
    class: 'name',
    value: name,
    'aria-label': 'Layer name',
    onblur: () => isOver || commit(false),
    onkeydown: (event: KeyboardEvent) => {
      event.stopPropagation()
      if (isOver || event.isComposing) return
      if (event.key === 'Enter') commit(true)
      else if (event.key === 'Escape') end(true)
      else return
      event.preventDefault()
    },
  })
  label.replaceWith(field)
  field.focus()
  field.select()
}
