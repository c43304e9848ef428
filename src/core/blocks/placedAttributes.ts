/** The attributes that the INSERTs of a block have, and how a change of theirs reaches every INSERT of a drawing. */
import { DEG, normAngle } from '../geometry/matrix.ts'
import { sameColor } from '../model/colors.ts'
import { copyEntity, rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import type { AttributeDefinition, AttributeText, Block, InsertEntity } from '../model/types.ts'
import { isSample } from '../symbols/samples.ts'
import { type AttributeDefinitionEntity, attdefsOf, hasAttribute } from './attributes.ts'

/** The attribute of each definition that has one. A tag can occur twice: the second definition has the second one. */
export function pairedByTag(
  attributes: readonly AttributeText[],
  definitions: readonly AttributeDefinitionEntity[],
): ReadonlyMap<AttributeDefinitionEntity, AttributeText> {
  const left = [...attributes]
  const pairs = new Map<AttributeDefinitionEntity, AttributeText>()
  for (const definition of definitions) {
    const place = left.findIndex(({ attrib }) => attrib?.tag === definition.attdef.tag)
    if (place >= 0) pairs.set(definition, left.splice(place, 1)[0])
  }
  return pairs
}

/** What the block says of each attribute that it still defines. */
export function definitionsOf(
  attributes: readonly AttributeText[],
  block: Block | undefined,
): ReadonlyMap<AttributeText, AttributeDefinition> {
  const pairs = pairedByTag(attributes, attdefsOf(block).filter(hasAttribute))
  return new Map(Array.from(pairs, ([{ attdef }, attribute]) => [attribute, attdef]))
}

/** A copy of the INSERT with these attributes, or null when it has them already. */
export function withAttributes(
  insert: InsertEntity,
  attributes: AttributeText[],
): InsertEntity | null {
  const current = insert.attribs ?? []
  const agrees = (attribute: AttributeText, i: number) => sameAttribute(attribute, current[i])
  if (attributes.length === current.length && attributes.every(agrees)) return null
  const changed = copyEntity(insert)
  if (attributes.length) changed.attribs = attributes
  else delete changed.attribs
  return changed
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

/**
 * Changes the INSERTs of a block in every space and block of the drawing; null leaves one as it is. Returns how many
 * changed.
 */
export function changeInserts(
  tx: Tx,
  session: Session,
  name: string,
  change: (insert: InsertEntity, block: Block) => InsertEntity | null,
): number {
  const root = rootOf(session.doc)
  const block = root.blocks.get(name)
  if (!block) return 0
  let count = 0
  const changedIn = (
    ...[entity, place, list]: Parameters<typeof isSample>
  ): InsertEntity | null => {
    if (entity.type !== 'INSERT' || entity.block !== name || isSample(entity, place, list))
      return null
    const changed = change(entity, block)
    if (changed) count++
    return changed
  }

  const { layouts = [] } = root
  const lists = new Set([root.entities, ...layouts.map((layout) => layout.entities)])
  for (const list of lists) {
    for (const [place, entity] of list.entries()) {
      const changed = changedIn(entity, place, list)
      if (changed) tx.replaceAt(list, place, changed)
    }
  }

  for (const [key, other] of [...root.blocks]) {
    if (other === block || other.xref || other.xrefDep || lists.has(other.entities)) continue
    if (layouts.length && /^\*(paper|model)_space/i.test(key)) continue
    const before = count
    const entities = other.entities.map((...each) => changedIn(...each) ?? each[0])
    if (count > before) tx.block(key, { ...other, entities })
  }
  return count
}
