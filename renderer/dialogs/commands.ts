/** The commands that open a dialog about the program or the drawing as a whole. */
import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import { symcountDialog } from '../symbols/symcount.ts'
import { loadPatFile, patternsDialog } from './definitions/hatchPatterns.ts'
import { layerStatesDialog } from './definitions/layerStates.ts'
import { purgeDialog } from './definitions/purge.ts'
import { qselectDialog, selectSimilarCommand } from './finding/quickSelect.ts'
import { about } from './program/about.ts'
import { limitations } from './program/limitations.ts'
import { preferences } from './program/preferences.ts'

/**
 * Builds the table of dialog commands for one App. Entries bind that App in a closure or name a
 * function that needs none, so building the table opens nothing and the work starts when `run` is
 * called. Entries differ in what they carry: some have typed names but no label, others a label
 * but no names, so code that reads the table has to cope with either being absent.
 */
export function dialogCommands(app: App): readonly Command[] {
  return [
    {
      id: 'qselect',
      label: 'Quick Select…',
      names: ['qselect'],
      hint: 'QSELECT',
      run: () => qselectDialog(app),
    },
    {
      id: 'selectsimilar',
      label: 'Select Similar',
      names: ['selectsimilar'],
      hint: 'SELECTSIMILAR',
      run: () => selectSimilarCommand(app),
    },
    {
      id: 'purge',
      label: 'Purge…',
      names: ['purge', 'pu'],
      hint: 'PURGE',
      run: () => purgeDialog(app),
    },
    {
      id: 'loadpatterns',
      label: 'Load patterns from .pat file…',
      // A file that can't be read or parsed ends in a message inside `loadPatFile`, so it isn't
      // for the caller of `run` to report.
      run: () => loadPatFile(app),
    },
    { id: 'hatchpatterns', label: 'Hatch patterns…', run: () => patternsDialog(app) },
    { id: 'symcount', names: ['symcount', 'bcount'], run: () => symcountDialog(app) },
    {
      id: 'find',
      label: 'Find and replace…',
      names: ['find'],
      keys: ['Ctrl+F'],
      // `app.find` is looked up when the command runs, not when the table is built.
      run: () => app.find.open(),
    },
    { id: 'preferences', label: 'Preferences…', run: () => preferences(app) },
    { id: 'layerstate', names: ['layerstate', 'las', 'lman'], run: () => layerStatesDialog(app) },
    { id: 'limitations', label: 'What this program can and cannot do', run: limitations },
    { id: 'about', label: 'About', run: about },
  ]
}
