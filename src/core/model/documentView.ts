/**
 * A part of a drawing seen as a document of its own, such as a layout or a block: what it doesn't own is
 * read from the drawing at each use, so that tools, panels and undo need not know what they work on.
 */
import type { Document } from './types.ts'

/** What a view shares with its drawing; a field that isn't listed doesn't compile. */
const SHARED: Record<Exclude<keyof Document, 'entities' | 'modelDoc' | 'layout'>, true> = {
  units: true,
  layers: true,
  linetypes: true,
  textStyles: true,
  blocks: true,
  skipped: true,
  losses: true,
  header: true,
  nextId: true,
  lastWriteReport: true,
  activeView: true,
  snapAndGrid: true,
  dimStyles: true,
  mlineStyles: true,
  layerStates: true,
  referenceLayers: true,
  layouts: true,
  kept: true,
  ties: true,
  modelPage: true,
  views: true,
  viewTwist: true,
  images: true,
  isCompare: true,
  compareExtent: true,
  blockEdit: true,
}

type Own = Pick<Document, 'entities'> & Partial<Document>

/** Gives `own` the other fields of the drawing: they are read from it and written to it. */
export function documentView<View extends Own>(doc: Document, own: View): Document & View {
  for (const field of Object.keys(SHARED) as (keyof typeof SHARED)[]) {
    if (field in own) continue
    Object.defineProperty(own, field, {
      enumerable: true,
      get: () => doc[field],
      set: (value) => Object.assign(doc, { [field]: value }),
    })
  }
  return Object.assign(own, { modelDoc: doc }) as unknown as Document & View
}
