/** What the window does about external references beside loading them when a drawing opens. */
import { getEntity } from '../../src/core/model/document.ts'
import type { ChangeInfo } from '../../src/core/model/session.ts'
import type { Document, ExternalReference } from '../../src/core/model/types.ts'
import { blockShownBy } from '../../src/core/objects/entityNames.ts'
import { matchContent, ownXrefs, wantedXrefs, type XrefBlock } from '../../src/core/xref/records.ts'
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
 * in with a copy are loaded at once, and so are those of a redo whose step was undone before they were there, and
 * those that nothing placed until now.
 */
export function followReferences(app: App): void {
  app.vp.on('change', (change) => {
    if (change.structure && change.kind !== 'do' && matchContent(app.fileDoc)) {
      app.vp.refreshStructure()
      app.refreshPanels()
    }
    void loadNewReferences(app, change)
  })
}

const isLoaded = ({ status }: ExternalReference): boolean => status === 'loaded'

/** The references that wait for being loaded, as far as a change may have placed them. */
function newReferences(drawing: Document, { doc, ids, structure }: ChangeInfo): XrefBlock[] {
  const waiting = ownXrefs(drawing).filter(
    ({ xref }) => xref.status === 'pending' && !beingLoaded.has(xref),
  )
  if (!waiting.length) return waiting
  if (structure) {
    const wanted = new Set(wantedXrefs(drawing))
    return waiting.filter((block) => wanted.has(block))
  }
  const changed = ids.map((id) => getEntity(doc, id))
  const placed = new Set(changed.map((entity) => entity && blockShownBy(entity)))
  return waiting.filter(({ name }) => placed.has(name))
}

async function loadNewReferences(app: App, change: ChangeInfo): Promise<void> {
  const { active: tab, fileDoc: doc } = app
  const path = homePath(tab)
  // References are looked for from the drawing's folder.
  if (!path) return
  for (const { name, xref } of newReferences(doc, change)) {
    // Another change may have asked for it since.
    if (beingLoaded.has(xref)) continue
    beingLoaded.add(xref)
    const message = await reloadReference({ doc, session: app.session, path }, name).catch(
      () => `${name}: could not be loaded`,
    )
    showAgain(app, tab)
    if (message && !isLoaded(xref)) toast(message, 4000)
  }
}
