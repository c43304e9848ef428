/** The commands that open a dialog about the program or the drawing as a whole. */
import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import { layerStatesDialog } from './definitions/layerStates.ts'
import { about } from './program/about.ts'
import { limitations } from './program/limitations.ts'
import { preferences } from './program/preferences.ts'

export function dialogCommands(app: App): readonly Command[] {
  return [
    {
      id: 'find',
      label: 'Find and replace…',
      names: ['find'],
      keys: ['Ctrl+F'],
      run: () => app.find.open(),
    },
    { id: 'preferences', label: 'Preferences…', run: () => preferences(app) },
    { id: 'layerstate', names: ['layerstate', 'las', 'lman'], run: () => layerStatesDialog(app) },
    { id: 'limitations', label: 'What this program can and cannot do', run: limitations },
    { id: 'about', label: 'About', run: about },
  ]
}
