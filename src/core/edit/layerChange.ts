/**
 * An object on its way to another layer takes along what it is drawn from. Many programs draw dimensions and tables
 * on the object's own layer, and would leave their lines there; what lies on layer 0 follows by itself.
 */
import { anonBlockName, blockNamed } from '../dimension/blockNames.ts'
import { addBlock } from '../model/document.ts'
import { isSameName } from '../model/names.ts'
import type { DimensionEntity, Document, Entity, InsertEntity } from '../model/types.ts'
import { withLayerNames } from '../objects/proxyNames.ts'

/** `after`, which may lie on another layer than `before`, with all it is drawn from. */
export function withItsParts(doc: Document, before: Entity, after: Entity): Entity {
  const { layer } = before
  if (layer === after.layer || layer === '0') return after
  const follow = (name: string) => (isSameName(name, layer) ? after.layer : name)
  if (after.type === 'PROXY') return { ...after, ...withLayerNames(after, follow) }
  const hasPicture = after.type === 'DIMENSION' || (after.type === 'INSERT' && after.table)
  return hasPicture ? withPicture(doc, after, follow) : after
}

/** The old picture stays as it is, for undo. */
function withPicture(
  doc: Document,
  e: DimensionEntity | InsertEntity,
  follow: (layer: string) => string,
): Entity {
  const picture = blockNamed(doc, e.block)
  if (!picture?.entities.some((piece) => follow(piece.layer) !== piece.layer)) return e
  const pieces = picture.entities.map((piece) => ({
    ...piece,
    id: doc.nextId++,
    layer: follow(piece.layer),
  }))
  return { ...e, block: addBlock(doc, anonBlockName(doc), picture.base, pieces).name }
}
