/** ATTSYNC: brings the attributes of every INSERT of a block in line with its definition. */
import { insertMatrix } from '../geometry/insertMatrix.ts'
import { DEG, normAngle, translation } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { sameColor } from '../model/colors.ts'
import { copyEntity, rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import type { AttributeText, Block, Entity, InsertEntity, Matrix, Point } from '../model/types.ts'
import { isOnSchedule } from '../symbols/scheduleLayer.ts'
import {
  type AttributeDefinitionEntity,
  attdefsOf,
  hasAttribute,
  newAttributes,
  textFor,
} from './attributes.ts'

/** A definition before it was edited. */
export interface FormerBlock {
  base: Point
  /** What the attributes of the edited definition were in it; new ones are missing. */
  attributes: ReadonlyMap<AttributeDefinitionEntity, AttributeDefinitionEntity>
}

/**
 * A copy of the INSERT with the attributes of its definition, or null when it has them already. After an edit of the
 * definition, those that it places as before stay as they are: somebody may have turned them upright or aside.
 */
export function syncAttribs(
  insert: InsertEntity,
  block: Block,
  former?: FormerBlock,
): InsertEntity | null {
  const current = insert.attribs ?? []
  const definitions = attdefsOf(block).filter(hasAttribute)
  const held = heldBy(current, definitions, former)
  const moved = former && movedBy(insert, former, block)
  const fresh = newAttributes(insert, block).map((attribute, i) => {
    const definition = definitions[i]
    const old = held.get(definition)
    if (!old) return attribute
    const was = former?.attributes.get(definition)
    if (!moved || !was || !isPlacedAlike(was, definition)) {
      return { ...attribute, text: textFor(attribute.type, old) }
    }
    const { tag } = definition.attdef
    return {
      ...(transformEntity(old, moved) as AttributeText),
      attrib: { flags: 0, ...old.attrib, tag },
    }
  })
  const agrees = (attribute: AttributeText, i: number) => sameAttribute(attribute, current[i])
  if (fresh.length === current.length && fresh.every(agrees)) return null
  const changed = copyEntity(insert)
  if (fresh.length) changed.attribs = fresh
  else delete changed.attribs
  return changed
}

/** The attribute that an INSERT has for each definition, by the tag that the definition had. */
function heldBy(
  attributes: readonly AttributeText[],
  definitions: readonly AttributeDefinitionEntity[],
  former?: FormerBlock,
): Map<AttributeDefinitionEntity, AttributeText> {
  // A tag can occur twice: the second keeps the text of the second.
  const byTag = new Map<string, AttributeText[]>()
  for (const attribute of attributes) {
    const tag = attribute.attrib?.tag ?? ''
    byTag.set(tag, [...(byTag.get(tag) ?? []), attribute])
  }
  const held = new Map<AttributeDefinitionEntity, AttributeText>()
  const was = (definition: AttributeDefinitionEntity) => former?.attributes.get(definition)
  // A new definition may have the tag that another one had.
  const known = definitions.filter(was)
  for (const definition of [...known, ...definitions.filter((one) => !was(one))]) {
    const attribute = byTag.get((was(definition) ?? definition).attdef.tag)?.shift()
    if (attribute) held.set(definition, attribute)
  }
  return held
}

/** How the content of a block lies elsewhere in an INSERT since its base point was moved. */
function movedBy(insert: InsertEntity, former: FormerBlock, block: Block): Matrix {
  const [before, after] = [former, block].map((one) => insertMatrix(insert, one))
  return translation(after[4] - before[4], after[5] - before[5])
}

/** Whether two states of a definition give the same attribute, whatever it is called and asks for. */
function isPlacedAlike(a: AttributeDefinitionEntity, b: AttributeDefinitionEntity): boolean {
  const placing = ({ id: _, text: __, attdef, ...rest }: AttributeDefinitionEntity) =>
    JSON.stringify([rest, attdef.flags])
  return placing(a) === placing(b)
}

function sameAttribute(a: AttributeText, b: AttributeText): boolean {
  const near = (m = 0, n = 0) => Math.abs(m - n) <= 1e-9 * Math.max(1, Math.abs(m), Math.abs(n))
  const style = (text: AttributeText) => nameKey(text.style || 'Standard')
  const layer = (text: AttributeText) => nameKey(text.layer || '0')
  const isAlignedAlike =
    a.type === 'TEXT'
      ? b.type === 'TEXT' &&
        a.hAlign === b.hAlign &&
        a.vAlign === b.vAlign &&
        near(a.widthFactor, b.widthFactor) &&
        near(a.oblique, b.oblique)
      : b.type === 'MTEXT' &&
        a.attach === b.attach &&
        near(a.width, b.width) &&
        near(a.lineSpacing, b.lineSpacing)
  return (
    isAlignedAlike &&
    layer(a) === layer(b) &&
    sameColor(a.color, b.color) &&
    a.attrib?.tag === b.attrib?.tag &&
    (a.text ?? '') === (b.text ?? '') &&
    near(a.p.x, b.p.x) &&
    near(a.p.y, b.p.y) &&
    near(a.height, b.height) &&
    // A turn adds to the angle, past a full circle too.
    near(normAngle((a.rot - b.rot) * DEG + Math.PI), Math.PI) &&
    style(a) === style(b) &&
    (a.attrib?.flags ?? 0) === (b.attrib?.flags ?? 0) &&
    !!a.invisible === !!b.invisible
  )
}

/** As `attSync`, within a step that changes more. */
export function attSyncTx(tx: Tx, session: Session, name: string, former?: FormerBlock): number {
  const root = rootOf(session.doc)
  const block = root.blocks.get(name)
  if (!block) return 0
  let count = 0
  const synced = (entity: Entity): InsertEntity | null => {
    if (entity.type !== 'INSERT' || entity.block !== name || isOnSchedule(entity)) return null
    const changed = syncAttribs(entity, block, former)
    if (changed) count++
    return changed
  }

  const { layouts = [] } = root
  const lists = new Set([root.entities, ...layouts.map((layout) => layout.entities)])
  for (const list of lists) {
    for (const [place, entity] of list.entries()) {
      const changed = synced(entity)
      if (changed) tx.replaceAt(list, place, changed)
    }
  }

  for (const [key, other] of [...root.blocks]) {
    if (other === block || other.xref || other.xrefDep || lists.has(other.entities)) continue
    if (layouts.length && /^\*(paper|model)_space/i.test(key)) continue
    const before = count
    const entities = other.entities.map((entity) => synced(entity) ?? entity)
    if (count > before) tx.block(key, { ...other, entities })
  }
  return count
}

/** Returns how many INSERTs changed. */
export function attSync(session: Session, name: string): number {
  if (!rootOf(session.doc).blocks.has(name)) return 0
  return session.transact('ATTSYNC', (tx) => attSyncTx(tx, session, name))
}
