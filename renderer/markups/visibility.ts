/** Markups are on a layer of their own, and shown or hidden with it. */
import { setMarkupsVisible } from '../../src/core/markups/edits.ts'
import { MARKUP_LAYER } from '../../src/core/markups/markups.ts'
import { markupData } from '../../src/core/markups/metadata.ts'
import { getLayer } from '../../src/core/model/document.ts'
import type { Document, Entity } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'

export const NO_MARKUPS = 'This drawing has no markups.'

export function markupsShown(doc: Document): boolean {
  return getLayer(doc, MARKUP_LAYER)?.visible !== false
}

export function toggleMarkups(app: AppHost): void {
  if (!setMarkupsVisible(app.session, !markupsShown(app.doc))) {
    // Somebody may have renamed their layer.
    const part = app.doc.entities.find(markupData)
    app.toast(part ? `The markups are on the layer ${part.layer}: hide that.` : NO_MARKUPS)
  }
  if (getLayer(app.doc, MARKUP_LAYER)?.frozen) tellIfHidden(app, app.doc)
}

/** The user may look for markups that can't be seen. */
export function tellIfHidden(app: AppHost, doc: Document): void {
  const { visible, frozen } = getLayer(doc, MARKUP_LAYER) ?? { visible: true }
  if (frozen) app.toast(`Markups are hidden: the layer ${MARKUP_LAYER} is frozen.`)
  else if (!visible) app.toast('Markups are hidden. View > Show markups shows them.')
}

/** What to say when markups go into a block with these: lists hold only those of a space. */
export function unlistedMarkups(contents: readonly Entity[]): string[] {
  return contents.some(markupData) ? ['markups in a block are not listed until it is exploded'] : []
}
