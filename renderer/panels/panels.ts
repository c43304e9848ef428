/** Puts the panels and the layer list into the window and keeps them in step with the drawing. */

import type { AppHost } from '../app/host.ts'
import { api } from '../bridge.ts'
import type { LayerCombo } from './layerCombo.ts'
import { LAYER_COLS_KEY, layerColsFrom, renderLayers } from './layers.ts'
import { renderProperties } from './properties.ts'
import { initSidePanel, revealSection } from './sidePanel.ts'

export function initPanels(app: AppHost, combo: LayerCombo): void {
  app.panels.add((selectionOnly) => {
    if (!selectionOnly) renderLayers(app)
    const selected = app.vp.selectedEntities()
    renderProperties(app, selected)
    combo.refresh(selected)
  })
  initSidePanel(app, api)
  document.getElementById('work')?.addEventListener('keydown', ({ key, target }) => {
    const field = target as Element
    const isLeft =
      key === 'Escape' && field.matches(':is(#side, #tools) :is(input, textarea, select)')
    // A value is in the drawing with Enter: an undo then takes it back there, not in the field.
    const isDone = key === 'Enter' && field.matches(':is(#props, #tools) input')
    if (isLeft || isDone) app.vp.canvas.focus()
  })
  leaveChosenLists(app, document.getElementById('work')!)
  api.settingsGet(LAYER_COLS_KEY).then(
    (saved) => app.setLayerCols(layerColsFrom(saved), false),
    () => {},
  )

  app.shortcuts.set('Ctrl+3', () => app.setSidePanel(!app.sideShown))
  for (const name of ['la', 'layer']) {
    app.commands.set(name, () => revealSection(app, 'layers'))
  }
  for (const name of ['pr', 'properties', 'ch', 'mo']) {
    app.commands.set(name, () => revealSection(app, 'props'))
  }
}

/** A choice from a list with the pointer is done once it is made: the next letters are a command again. */
function leaveChosenLists(app: AppHost, panels: HTMLElement): void {
  let byPointer = false
  panels.addEventListener('pointerdown', () => {
    byPointer = true
  })
  panels.addEventListener('keydown', () => {
    byPointer = false
  })
  panels.addEventListener('change', ({ target }) => {
    if (byPointer && (target as Element).matches('select')) app.vp.canvas.focus()
  })
}

/** Shows or hides the columns of the Layers panel. */
export function setLayerCols(app: AppHost, shown: boolean, save: boolean): void {
  app.layerCols = shown
  if (app.active) renderLayers(app)
  if (save) void api.settingsSet(LAYER_COLS_KEY, shown).catch(() => {})
}
