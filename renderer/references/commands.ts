/** What the window does about external references beside loading them when a drawing opens. */
import type { ExternalReference } from '../../src/core/model/types.ts'
import { matchContent, ownXrefs } from '../../src/core/xref/records.ts'
import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import { homePath } from '../app/docState.ts'
import { toast } from '../dialogs/kit.ts'
import { beingLoaded, reloadReference } from './xrefActions.ts'
import { showAgain, xrefPanel } from './xrefPanel.ts'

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

/**
 * Loading is no step of its own, so what is loaded has to be brought in line after an undo. References that come
 * in with a copy are loaded at once, and so are those of a redo whose step was undone before they were there.
 */
export function followReferences(app: App): void {
  app.vp.on('change', ({ kind, structure }) => {
    if (!structure) return
    if (kind !== 'do' && matchContent(app.fileDoc)) {
      app.vp.refreshStructure()
      app.refreshPanels()
    }
    void loadNewReferences(app)
  })
}

const isLoaded = ({ status }: ExternalReference): boolean => status === 'loaded'

async function loadNewReferences(app: App): Promise<void> {
  const { active: tab, fileDoc: doc } = app
  const path = homePath(tab)
  // References are looked for from the drawing's folder.
  if (!path) return
  for (const { name, xref } of ownXrefs(doc)) {
    if (xref.status !== 'pending' || beingLoaded.has(xref)) continue
    beingLoaded.add(xref)
    const message = await reloadReference({ doc, session: app.session, path }, name).catch(
      () => `${name}: could not be loaded`,
    )
    showAgain(app, tab)
    if (message && !isLoaded(xref)) toast(message, 4000)
  }
}
