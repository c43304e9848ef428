/** Block definitions: their names, making one from entities, and which of them a person can insert. */
import { shiftDimension } from '../dimension/dimension.ts'
import { translation } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { CodedError } from '../model/errors.ts'
import { FORBIDDEN_CHARACTERS, hasForbiddenCharacter, isSameName, nameKey } from '../model/names.ts'
import type { Block, Document, Entity, InsertEntity, Point } from '../model/types.ts'
import { attdefsOf, instantiate } from './attributes.ts'
import { blocksLeadingTo } from './nesting.ts'

/** Why a new block can't have this name, or null. */
export function blockNameError(doc: Document, proposed: string): string | null {
  const name = proposed.trim()
  if (!name) return 'Enter a block name.'
  if (name.length > 255) return 'Block names are limited to 255 characters.'
  if (hasForbiddenCharacter(name)) return `Block names cannot contain ${FORBIDDEN_CHARACTERS}`
  for (const key of doc.blocks.keys()) {
    if (isSameName(key, name)) return `A block named "${key}" already exists.`
  }
  return null
}

/** A block definition of copies of the entities, and the INSERT that shows them where they are. */
export function makeBlock(
  doc: Document,
  name: string,
  entities: readonly Entity[],
  base: Point,
): { block: Block; insert: InsertEntity } {
  const message = blockNameError(doc, name)
  if (message) throw new CodedError(message, 'BAD_NAME')
  const toOrigin = translation(-base.x, -base.y)
  const moved = (entity: Entity) =>
    entity.type === 'DIMENSION' && entity.def
      ? shiftDimension(doc, entity, toOrigin)
      : transformEntity(entity, toOrigin)
  const copies = entities.map((entity) => ({ ...moved(entity), id: 0 }))
  const block: Block = { name: name.trim(), base: { x: 0, y: 0 }, entities: copies }
  return { block, insert: instantiate(block, base) }
}

/**
 * Without anonymous blocks and those of layouts, and without what references brought: no save keeps those, nor
 * what is placed of them.
 */
export function insertableBlocks(doc: Document): string[] {
  const own = [...doc.blocks].filter(([, { xrefDep }]) => xrefDep === undefined)
  const names = own.map(([name]) => name).filter((name) => !/^[*$]/.test(name))
  return names.sort((a, b) => a.localeCompare(b))
}

/** The blocks that a person can place in the space shown: into a block, none that leads back to it. */
export function placeableBlocks(doc: Document): string[] {
  const names = insertableBlocks(doc)
  if (!doc.blockEdit) return names
  const leading = blocksLeadingTo(doc, doc.blockEdit.name)
  return names.filter((name) => !leading.has(nameKey(name)))
}

/** The block of that name, whatever the case of its letters, as the drawing spells it. */
export function findBlockName(doc: Document, text: string): string | null {
  const wanted = nameKey(text.trim())
  return [...doc.blocks.keys()].find((name) => nameKey(name) === wanted) ?? null
}

export function blocksWithAttdefs(doc: Document): string[] {
  return insertableBlocks(doc).filter((name) => attdefsOf(doc.blocks.get(name)).length > 0)
}
