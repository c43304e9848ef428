/**
 * Layers as the compare looks them up: in any case. A compare works on records of the drawings made for it
 * alone, so that what is found once holds until its end.
 */
import { nameKey } from '../model/names.ts'
import type { Document, Layer } from '../model/types.ts'

interface KnownLayers {
  byUpperName: Map<string, Layer>
  /** As asked for, which saves the change of case for every object. */
  asked: Map<string, Layer | null>
}

const known = new WeakMap<Document, KnownLayers>()

/** Of layers that differ only in case, the later one. An absent name is "0". */
export function layerOf(doc: Document, name: string | undefined): Layer | null {
  let layers = known.get(doc)
  if (!layers) {
    const byUpperName = new Map<string, Layer>()
    for (const [key, layer] of doc.layers) byUpperName.set(nameKey(key), layer)
    layers = { byUpperName, asked: new Map() }
    known.set(doc, layers)
  }
  const wanted = name || '0'
  let layer = layers.asked.get(wanted)
  if (layer === undefined) {
    layer = layers.byUpperName.get(nameKey(wanted)) ?? null
    layers.asked.set(wanted, layer)
  }
  return layer
}
