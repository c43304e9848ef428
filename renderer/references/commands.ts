/** What the window does about external references beside loading them when a drawing opens. */
import { matchContent } from '../../src/core/xref/records.ts'
import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import { xrefPanel } from './xrefPanel.ts'

export function referenceCommands(app: App): readonly Command[] {
  return [
    {
      id: 'xref',
      label: 'External references…',
      names: ['xref', 'xr'],
      hint: 'XREF',
      run: () => xrefPanel(app),
    },
  ]
}

/** Loading is no step of its own, so what is loaded has to be brought in line after an undo. */
export function followReferences(app: App): void {
  app.vp.on('change', ({ kind, structure }) => {
    if (kind === 'do' || !structure || !matchContent(app.fileDoc)) return
    app.vp.refreshStructure()
    app.refreshPanels()
  })
}
