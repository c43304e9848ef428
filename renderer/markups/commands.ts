/** The commands for markups that are no tools. */
import type { Command } from '../app/commands/registry.ts'
import type { AppHost } from '../app/host.ts'
import { importFromFile } from './importing.ts'
import { markupsShown, toggleMarkups } from './visibility.ts'

export function markupCommands(app: AppHost): readonly Command[] {
  return [
    {
      id: 'showmarkups',
      label: 'Show markups',
      run: () => toggleMarkups(app),
      isOn: () => markupsShown(app.doc),
    },
    {
      id: 'mkimport',
      label: 'Import markups…',
      names: ['mkimport'],
      hint: 'MKIMPORT',
      run: () => importFromFile(app),
    },
  ]
}
