import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import { compareUses } from './compareState.ts'
import { compareCommand } from './runCompare.ts'

export function compareCommands(app: App): readonly Command[] {
  // What is being compared stays open, unless the whole window closes.
  app.settlers.add(async (tab, why) => {
    if (why !== 'close' || !compareUses(tab.doc)) return true
    app.toast('A compare is running on this drawing: wait for it or cancel it first.')
    return false
  })
  return [
    {
      id: 'compare',
      label: 'Compare…',
      names: ['compare'],
      hint: 'COMPARE',
      run: () => compareCommand(app),
    },
  ]
}
