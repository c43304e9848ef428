/** Showing and hiding many layers at once. Being off and being frozen are independent: each command minds its own. */
import { nameKey } from '../model/names.ts'
import type { Session } from '../model/session.ts'
import type { Document, Entity, Layer } from '../model/types.ts'
import { blockShownBy } from '../objects/entityNames.ts'

/** A file may spell the layer of an object in another case than the layer table. */
export function layerNamed(doc: Document, name: string): string {
  if (doc.layers.has(name)) return name
  const upper = nameKey(name)
  return [...doc.layers.keys()].find((other) => nameKey(other) === upper) ?? name
}

const isOn = (layer: Layer) => layer.visible !== false

/** The names of the layers that the objects lie on, each once, as the layer table spells them. */
function layersOf(doc: Document, ids: Iterable<number>): string[] {
  const wanted = new Map<number, string | null>()
  for (const id of ids) wanted.set(id, null)
  for (const { id, layer } of doc.entities) if (wanted.has(id)) wanted.set(id, layer)
  const found = new Set([...wanted.values()].filter((name) => name !== null))
  return [...new Set([...found].map((name) => layerNamed(doc, name)))]
}

/** The layers that the objects show something on through blocks and attributes. */
function layersWithin(doc: Document, ids: Iterable<number>): Set<string> {
  const chosen = new Set(ids)
  const layers = new Set<string>()
  const blocks = new Set<string>()
  const lookInto = (e: Entity) => {
    const block = blockShownBy(e)
    if (block) blocks.add(block)
    if (e.type === 'INSERT') for (const { layer } of e.attribs ?? []) layers.add(layer)
  }
  for (const e of doc.entities) if (chosen.has(e.id)) lookInto(e)
  // The set grows while it is gone through.
  for (const name of blocks) {
    for (const e of doc.blocks.get(name)?.entities ?? []) {
      layers.add(e.layer)
      lookInto(e)
    }
  }
  // What lies on layer "0" there goes by the layer of its INSERT.
  layers.delete('0')
  return layers
}

/**
 * Leaves only the layers of the objects on, and those without which their blocks would vanish. Returns which layers
 * were on before, for `layUnisolate`, or null when there are no such objects.
 */
export function layIsolate(s: Session, ids: Iterable<number>): Map<string, boolean> | null {
  const { doc } = s
  const chosen = [...ids]
  const kept = new Set(layersOf(doc, chosen))
  if (!kept.size) return null
  const within = layersWithin(doc, chosen)
  const layers = [...doc.layers.values()]
  const before = new Map(layers.map((layer) => [layer.name, isOn(layer)]))
  s.transact('Layer isolate', (tx) => {
    for (const layer of layers) {
      if (kept.has(layer.name)) {
        if (!isOn(layer) || layer.frozen) tx.layer(layer.name, { visible: true, frozen: false })
      } else if (isOn(layer) && !within.has(layer.name)) tx.layer(layer.name, { visible: false })
    }
  })
  return before
}

/** False when nothing was isolated. */
export function layUnisolate(
  s: Session,
  saved: ReadonlyMap<string, boolean> | null | undefined,
): boolean {
  if (!saved) return false
  s.transact('Layer unisolate', (tx) => {
    for (const [name, visible] of saved) {
      const layer = s.doc.layers.get(name)
      if (layer && isOn(layer) !== visible) tx.layer(name, { visible })
    }
  })
  return true
}

/** Freezes the layers of the objects and returns their names, those frozen before included. */
export function layFreeze(s: Session, ids: Iterable<number>): string[] {
  const names = layersOf(s.doc, ids)
  s.transact('Layer freeze', (tx) => {
    for (const name of names) {
      if (!s.doc.layers.get(name)?.frozen) tx.layer(name, { frozen: true })
    }
  })
  return names
}

/** Turns every layer on and returns how many were off. */
export function layOn(s: Session): number {
  return changeAll(s, 'Layers on', (layer) => layer.visible !== true, { visible: true })
}

/** Thaws every layer and returns how many were frozen. */
export function layThaw(s: Session): number {
  return changeAll(s, 'Thaw all layers', (layer) => layer.frozen, { frozen: false })
}

function changeAll(
  s: Session,
  label: string,
  needsChange: (layer: Layer) => boolean,
  props: Partial<Layer>,
): number {
  const names = [...s.doc.layers.values()].filter(needsChange).map(({ name }) => name)
  s.transact(label, (tx) => {
    for (const name of names) tx.layer(name, props)
  })
  return names.length
}
