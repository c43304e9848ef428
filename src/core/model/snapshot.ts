/**
 * A drawing as it is now, for slow readers: it may be edited on while they read. Entities are values, so
 * only what is changed in place is copied: lists, tables and some records in them.
 *
 * One change reaches into a snapshot: a renamed layer gets its new name in the entities themselves. Who reads
 * a snapshot over a while asks `isIntact` at the end.
 */
import { rootOf } from './document.ts'
import { documentView } from './documentView.ts'
import type { Document, Layer, Layout } from './types.ts'

export interface Snapshot {
  doc: Document
  isIntact(): boolean
}

export function snapshotOf(shown: Document): Snapshot {
  const live = rootOf(shown)
  const doc: Document = {
    ...live,
    header: { ...live.header },
    layers: mapped(live.layers, (layer) => ({ ...layer })),
    linetypes: new Map(live.linetypes),
    textStyles: new Map(live.textStyles),
    skipped: new Map(live.skipped),
    blocks: mapped(live.blocks, (block) => ({ ...block, entities: [...block.entities] })),
    entities: [...live.entities],
  }
  const { dimStyles, mlineStyles, layerStates, referenceLayers, layouts, views, images } = live
  if (dimStyles) doc.dimStyles = new Map(dimStyles)
  if (mlineStyles) doc.mlineStyles = new Map(mlineStyles)
  if (layerStates) doc.layerStates = new Map(layerStates)
  if (referenceLayers) doc.referenceLayers = new Map(referenceLayers)
  if (views) doc.views = new Map(views)
  if (images) doc.images = new Map(images)
  if (live.kept) doc.kept = { ...live.kept }
  if (layouts) doc.layouts = layouts.map(copiedLayout)
  const layers = [...live.layers.values()]
  return { doc, isIntact: () => hasAll(live.layers, layers) }
}

/** The space shown, as a view of such a snapshot. */
export function spaceSnapshotOf(shown: Document): Document {
  const { doc } = snapshotOf(shown)
  const { entities, layout, blockEdit } = shown
  return shown.modelDoc ? documentView(doc, { entities: [...entities], layout, blockEdit }) : doc
}

/** Renaming a layer, and taking that back, each leave a new record. */
function hasAll(table: ReadonlyMap<string, Layer>, layers: readonly Layer[]): boolean {
  const present = new Set(table.values())
  return layers.every((layer) => present.has(layer))
}

function mapped<Value>(
  table: ReadonlyMap<string, Value>,
  copy: (value: Value) => Value,
): Map<string, Value> {
  return new Map(Array.from(table, ([name, value]) => [name, copy(value)]))
}

/** The view that a VIEWPORT shows is changed in place. */
function copiedLayout(layout: Layout): Layout {
  const entities = layout.entities.map((each) => (each.type === 'VIEWPORT' ? { ...each } : each))
  return { ...layout, entities }
}
