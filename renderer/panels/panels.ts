/** Puts the panels and the layer list into the window and keeps them in step with the drawing. */
import type { SideMode } from '../../src/core/settings/sidePanel.ts'
import type { Command } from '../app/commands/registry.ts'
import type { AppHost } from '../app/host.ts'
import { applySetting } from '../app/settings.ts'
import { currentWindow } from '../layouts/mspace.ts'
import type { LayerCombo } from './layerCombo.ts'
import { renderLayers, setLayerCols } from './layers.ts'
import { renderProperties } from './properties.ts'

export function initPanels(app: AppHost, combo: LayerCombo): void {
  let window = currentWindow(app)
  app.panels.add((selectionOnly) => {
    // Layers have one more switch while a window of a layout is selected.
    if (!selectionOnly || window !== currentWindow(app)) renderLayers(app)
    window = currentWindow(app)
    const selected = app.vp.selectedEntities()
    renderProperties(app, selected)
    combo.refresh(selected)
  })
  for (const id of ['work', 'status']) leaveFields(app, document.getElementById(id)!)
  applySetting('layers.columns', (shown) => setLayerCols(app, shown, false))

  app.commands.add(
    {
      id: 'layers',
      keys: ['Ctrl+3'],
      run: () => app.sidePanel.setSidePanel(!app.sidePanel.isShown),
    },
    { id: 'layer', names: ['la', 'layer'], run: () => app.sidePanel.revealSection('layers') },
    {
      id: 'properties',
      names: ['pr', 'properties', 'ch', 'mo'],
      run: () => app.sidePanel.revealSection('props'),
    },
    sideModeCommand(app, 'Expanded', 'Ctrl+3'),
    sideModeCommand(app, 'Collapsed'),
    sideModeCommand(app, 'Hidden'),
  )
}

function sideModeCommand(
  app: AppHost,
  label: 'Expanded' | 'Collapsed' | 'Hidden',
  hint = '',
): Command {
  const mode = label.toLowerCase() as SideMode
  return {
    id: `sidepanel-${mode}`,
    label: `Side panel: ${label}`,
    hint,
    run: () => app.sidePanel.setSideMode(mode),
    isOn: () => app.sidePanel.mode === mode,
  }
}

/** Brings the keyboard back to the drawing from a field of this part of the window. */
export function leaveFields(app: AppHost, part: HTMLElement): void {
  part.addEventListener('keydown', ({ key, target }) => {
    const field = target as Element
    const isLeft =
      key === 'Escape' &&
      field.matches(':is(#side, #tools, #status, #sym-panel) :is(input, textarea, select)')
    // A value is in the drawing with Enter: an undo then takes it back there, not in the field.
    const isDone =
      key === 'Enter' && field.matches(':is(#props, #tools, #sym-panel, #mk-panel) input')
    if (isLeft || isDone) app.vp.canvas.focus()
  })
}
