/**
 * A drawing can show the layers of its external references otherwise than their own files do: frozen, say,
 * or in grey. That outlasts a reload, and is saved with the drawing.
 */
import { sameColor } from '../model/colors.ts'
import type { Document, Layer } from '../model/types.ts'

const isRestyled = ({ asReferred, ...layer }: Layer): boolean =>
  !asReferred ||
  !sameColor(layer.color, asReferred.color) ||
  (
    [
      'linetype',
      'lineweight',
      'visible',
      'frozen',
      'locked',
      'plot',
      'alpha',
      'description',
    ] as const
  ).some((setting) => layer[setting] !== asReferred[setting])

/** Remembers the layers of a reference that is about to be unloaded. */
export function keepLooks(doc: Document, reference: string): void {
  for (const layer of doc.layers.values()) {
    if (layer.xrefDep !== reference) continue
    doc.referenceLayers ??= new Map()
    doc.referenceLayers.set(layer.name, layer)
  }
}

/** The layer of a reference's file as this drawing shows it. */
export function layerHere(doc: Document, reference: string, layer: Layer): Layer {
  const { referenceLayers: kept, linetypes } = doc
  const name = `${reference}|${layer.name}`
  // Other programs name what a reference refers to without the reference itself.
  const known = kept?.get(name) ?? (layer.name.includes('|') ? kept?.get(layer.name) : undefined)
  const look = known && isRestyled(known) ? known : layer
  const linetype = linetypes.has(look.linetype.toUpperCase()) ? look.linetype : layer.linetype
  return { ...look, linetype, name, xrefDep: reference, asReferred: layer }
}

/** The layers of references that the drawing's file has to tell of. */
export function restyledLayers({ layers, referenceLayers, blocks }: Document): Layer[] {
  const isUnloaded = ({ name }: Layer) => {
    const xref = blocks.get(name.slice(0, name.indexOf('|')))?.xref
    return xref !== undefined && xref.status !== 'loaded'
  }
  const loaded = [...layers.values()].filter(({ xrefDep }) => xrefDep !== undefined)
  const unloaded = [...(referenceLayers?.values() ?? [])].filter(isUnloaded)
  return [...loaded, ...unloaded].filter(isRestyled)
}
