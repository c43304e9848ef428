/** The list of dimension styles in the tool panel, with the button of their manager. */
import {
  dimStyleNames,
  dimVarsOf,
  setCurrentDimStyle,
} from '../../../src/core/dimension/current.ts'
import { isSameName } from '../../../src/core/model/names.ts'
import type { AppHost } from '../../app/host.ts'
import { el } from '../../dialogs/kit.ts'
import { dimStyleManager } from '../../tools/dimension/styleManager.ts'
import { iconButton } from './toolGroups.ts'

export class DimStyleList {
  readonly element: HTMLElement
  private readonly app: AppHost
  private readonly list: HTMLSelectElement
  private names: readonly string[] = []

  constructor(app: AppHost) {
    this.app = app
    this.list = el('select', {
      id: 'dimstyle',
      title: 'Current dimension style (DIMSTYLE)',
      'aria-label': 'Current dimension style',
      onchange: () => setCurrentDimStyle(app.doc, this.list.value),
    })
    const manager = iconButton('dimstyle', 'Dim styles…', {
      class: 'tool',
      title: 'Dimension Style Manager (D)',
      onclick: () => app.commands.run('dimstyle'),
    })
    this.element = el('div', { class: 'dim-styles' }, this.list, manager)
    app.commands.add({
      id: 'dimstyle',
      label: 'Dimension style…',
      names: ['d', 'dimstyle', 'ddim'],
      hint: 'D',
      run: async () => {
        await dimStyleManager(app)
        this.refresh()
      },
    })
    app.panels.add((selectionOnly) => {
      if (!selectionOnly) this.refresh()
    })
  }

  refresh(): void {
    const { doc } = this.app
    const names = dimStyleNames(doc)
    if (names.length !== this.names.length || names.some((name, i) => name !== this.names[i])) {
      this.list.replaceChildren(...names.map((name) => el('option', { value: name, text: name })))
      this.names = names
    }
    const current = dimVarsOf(doc).style
    this.list.value = names.find((name) => isSameName(name, current)) ?? ''
  }
}
