/** The Quick Access row under the menu bar: a button for each of the user's usual commands. */
import { quickCommand, toolTitle } from '../../../src/core/toolPanel/commands.ts'
import { quickRow, SEP, type ToolLayout } from '../../../src/core/toolPanel/toolLayout.ts'
import type { App } from '../../app/app.ts'
import { keyName } from '../../app/browser/keptKeys.ts'
import { el } from '../../dialogs/kit.ts'
import { iconSvg } from '../icons.ts'

/** The command that a button of the tool panel or of this row runs. */
export const commandOf = ({ dataset }: HTMLElement) => dataset.tool ?? dataset.cmd

export const separator = () => el('span', { class: 'separator', role: 'separator' })

/** Builds the row anew, with the lists of layers and symbols after the button of the layers. */
export function fillQuickAccess(row: HTMLElement, app: App, layout: ToolLayout): void {
  const entries = quickRow(layout).map((entry) => {
    if (entry === SEP) return separator()
    const [hue, id] = entry
    const [label, typed] = quickCommand(id) ?? [id]
    return el(
      'button',
      {
        type: 'button',
        class: 'quiet',
        'data-cmd': id,
        'data-hue': hue,
        title: toolTitle(label, keyName(typed)),
        'aria-label': label,
        onclick: () => app.commands.run(id),
      },
      iconSvg(id, 18),
    )
  })
  const { layerCombo, symbolPalette } = app
  layerCombo.close()
  symbolPalette.close()
  row.replaceChildren(...entries)
  const layers = row.querySelector('[data-cmd="layers"]')
  if (layers) layers.after(layerCombo.el)
  else row.append(layerCombo.el)
  layerCombo.el.after(symbolPalette.el)
}
