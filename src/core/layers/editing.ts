/** Creating, changing, renaming and deleting layers, with everything that names them. */
import { formerPictures } from '../dimension/blockNames.ts'
import { ownLists, rootOf } from '../model/document.ts'
import { renameKept } from '../model/keptRecords.ts'
import { relabelInStates } from '../model/layerStates.ts'
import { FORBIDDEN_CHARACTERS, hasForbiddenCharacter, isSameName } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import type { Document, Entity, Layer } from '../model/types.ts'
import { partsOf } from '../objects/entityNames.ts'
import { withLayerNames } from '../objects/proxyNames.ts'

export function setLayerProps(s: Session, name: string, props: Partial<Layer>): void {
  s.transact('Layer', (tx) => tx.layer(name, props))
}

/** A new layer that new objects go to; taking it back leads to the layer before. */
export function addCurrentLayer(s: Session, name: string, current: { layer: string }): void {
  s.transact('Layer', (tx) => {
    tx.layer(name, { color: 7 })
    tx.current(current, current.layer, name)
  })
}

/** Why the layer can't be renamed like this, or an empty text. */
export function layerRenameError(doc: Document, from: string, name: string): string {
  const layer = doc.layers.get(from)
  if (!layer) return 'No such layer.'
  if (from === '0') return 'Layer 0 cannot be renamed.'
  if (from.includes('|') || layer.xrefDep) return 'Xref-dependent layers cannot be renamed.'
  return layerNameError(
    [...doc.layers.keys()].filter((other) => other !== from),
    name,
  )
}

/** Why a drawing with these other layers can't have one of this name, or an empty text. */
export function layerNameError(others: Iterable<string>, name: string): string {
  if (!name.trim()) return 'The layer name cannot be empty.'
  if (hasForbiddenCharacter(name)) return `A layer name cannot contain ${FORBIDDEN_CHARACTERS}`
  if (name !== name.trim()) return 'A layer name cannot start or end with a space.'
  for (const other of others) {
    if (isSameName(other, name)) return `A layer named "${other}" already exists.`
  }
  return ''
}

/** `current` is the record of properties for new objects; false when the name stays the same. */
export function renameLayer(
  s: Session,
  from: string,
  to: string,
  { doc = s.doc, current }: { doc?: Document; current?: { layer: string } } = {},
): boolean {
  const message = layerRenameError(doc, from, to)
  if (message) throw new Error(message)
  if (from === to) return false
  const root = rootOf(doc)
  // An entity may name the layer in another case, unless that is a layer of its own.
  const known = new Set(root.layers.keys())
  const names = (layer: string) => layer === from || (!known.has(layer) && isSameName(layer, from))

  const relabel = (tx: Tx, entity: Entity) => {
    if (names(entity.layer)) tx.props(entity, { layer: to })
    if (entity.type === 'INSERT') {
      for (const attribute of entity.attribs ?? []) {
        if (names(attribute.layer)) tx.props(attribute, { layer: to })
      }
    }
    if (entity.type === 'VIEWPORT' && entity.frozen.some(names)) {
      tx.props(entity, { frozen: entity.frozen.map((layer) => (names(layer) ? to : layer)) })
    }
    if (entity.type === 'PROXY' && entity.parts.some((part) => names(part.layer))) {
      tx.props(
        entity,
        withLayerNames(entity, (layer) => (names(layer) ? to : layer)),
      )
    }
  }

  s.transact('Rename layer', (tx) => {
    const { name: _name, ...props } = root.layers.get(from)!
    tx.layer(from, null)
    tx.layer(to, props)
    for (const list of entityLists(s.doc, root)) for (const entity of list) relabel(tx, entity)
    if (current) tx.current(current, names(current.layer) ? current.layer : from, to)
    // What a save names as the current layer.
    const { header } = root
    if (header.currentLayer !== undefined && names(header.currentLayer)) {
      tx.props(header, { currentLayer: to })
    }
    relabelInStates(tx, root, names, to)
    renameKept(tx, root, ['LAYER'], from, to)
  })
  return true
}

/** Every list of entities that the drawing owns, and the one being edited; each once. */
function entityLists(shown: Document, root: Document): Set<Entity[]> {
  return new Set([shown.entities, ...ownLists(root)])
}

/** Deletes a layer that nothing is on; false when it can't go. */
export function deleteLayer(s: Session, name: string): boolean {
  const root = rootOf(s.doc)
  if (name === '0' || !root.layers.has(name)) return false
  const lists = entityLists(s.doc, root)
  for (const block of root.blocks.values()) lists.add(block.entities)
  for (const { entities } of formerPictures(s.doc)) lists.delete(entities)
  const isOnLayer = (entity: Entity): boolean =>
    entity.layer === name || partsOf(entity).some(isOnLayer)
  for (const list of lists) if (list.some(isOnLayer)) return false
  s.transact('Delete layer', (tx) => tx.layer(name, null))
  return true
}
