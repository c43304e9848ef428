/** ATTSYNC: brings the attributes of every INSERT of a block in line with its definition. */
import { insertMatrix } from '../geometry/insertMatrix.ts'
import { apply, DEG, normAngle, translation } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { sameColor } from '../model/colors.ts'
import { copyEntity, rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import type { AttributeText, Block, InsertEntity, Point } from '../model/types.ts'
import { isSample } from '../symbols/samples.ts'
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
  /** Those that INSERTs had a text for, in their order. */
  definitions: readonly AttributeDefinitionEntity[]
  /** What the attributes of the edited definition were in it; new ones are missing. */
  attributes: ReadonlyMap<AttributeDefinitionEntity, FormerAttribute>
  /** The INSERTs as they were then, by what earlier saves of the edit made of them. */
  inserts: Map<InsertEntity, InsertEntity>
}

interface FormerAttribute {
  was: AttributeDefinitionEntity
  /** The fields that say something else now, but for its place. */
  changes: ReadonlySet<string>
}

const looksOf = ({ id: _, p: __, text: ___, attdef, ...looks }: AttributeDefinitionEntity) =>
  new Map<string, unknown>([...Object.entries(looks), ['flags', attdef.flags]])

export function formerAttribute(
  was: AttributeDefinitionEntity,
  definition: AttributeDefinitionEntity,
): FormerAttribute {
  const [before, after] = [looksOf(was), looksOf(definition)]
  const fields = [...new Set([...before.keys(), ...after.keys()])]
  const isChanged = (field: string) =>
    JSON.stringify(before.get(field)) !== JSON.stringify(after.get(field))
  return { was, changes: new Set(fields.filter(isChanged)) }
}

/** How a text lies around its place: such fields say something only together. */
const TURN = ['type', 'rot', 'hAlign', 'vAlign', 'genFlags', 'p2', 'attach', 'width']

/**
 * A copy of the INSERT with the attributes of its definition, or null when it has them already. After an edit of the
 * definition they only follow what changed about it: somebody may have turned them upright or aside.
 */
export function syncAttribs(
  insert: InsertEntity,
  block: Block,
  former?: FormerBlock,
): InsertEntity | null {
  const source = former?.inserts.get(insert) ?? insert
  const definitions = attdefsOf(block).filter(hasAttribute)
  const held = heldBy(source.attribs ?? [], definitions, former)
  const [before, after] = [former ?? block, block].map((one) => insertMatrix(insert, one))
  const fresh = newAttributes(insert, block).flatMap((attribute, i) => {
    const definition = definitions[i]
    const old = held.get(definition)
    const edited = former?.attributes.get(definition)
    // One that it lacked before doesn't come with an edit of others.
    if (!old) return edited && hasAttribute(edited.was) ? [] : attribute
    if (!edited || TURN.some((field) => edited.changes.has(field))) {
      return { ...attribute, text: textFor(attribute.type, old) }
    }
    const [from, to] = [apply(before, edited.was.p), apply(after, definition.p)]
    const moved = transformEntity(old, translation(to.x - from.x, to.y - from.y)) as AttributeText
    return withChanges(moved, attribute, edited)
  })
  if (former) {
    const [from, to] = [before, after].map((matrix) => apply(matrix, former.base))
    for (const attribute of undefinedOf(source.attribs ?? [], held, former)) {
      const moved = transformEntity(attribute, translation(to.x - from.x, to.y - from.y))
      fresh.push(moved as AttributeText)
    }
  }
  const current = insert.attribs ?? []
  const agrees = (attribute: AttributeText, i: number) => sameAttribute(attribute, current[i])
  if (fresh.length === current.length && fresh.every(agrees)) return null
  const changed = copyEntity(insert)
  former?.inserts.set(changed, source)
  if (fresh.length) changed.attribs = fresh
  else delete changed.attribs
  return changed
}

type HeldAttributes = ReadonlyMap<AttributeDefinitionEntity, AttributeText>

/** The attribute that an INSERT has for each definition, whatever that was called before. */
function heldBy(
  attributes: readonly AttributeText[],
  definitions: readonly AttributeDefinitionEntity[],
  former?: FormerBlock,
): HeldAttributes {
  if (!former) return pairedByTag(attributes, definitions)
  const heldBefore = pairedByTag(attributes, former.definitions)
  const held = new Map<AttributeDefinitionEntity, AttributeText>()
  for (const [definition, { was }] of former.attributes) {
    const attribute = heldBefore.get(was)
    if (attribute) held.set(definition, attribute)
  }
  // One that was drawn anew takes over from the one that is gone.
  const taken = new Set(held.values())
  const left = attributes.filter((attribute) => !taken.has(attribute))
  const others = definitions.filter((definition) => !held.has(definition))
  return new Map([...held, ...pairedByTag(left, others)])
}

/** Attributes that had no definition before the edit either, as title blocks of other programs have for long texts. */
function undefinedOf(
  attributes: readonly AttributeText[],
  held: HeldAttributes,
  { definitions }: FormerBlock,
): AttributeText[] {
  const defined = new Set([...held.values(), ...pairedByTag(attributes, definitions).values()])
  return attributes.filter((attribute) => !defined.has(attribute))
}

/** A tag can occur twice: the second definition has the second attribute. */
function pairedByTag(
  attributes: readonly AttributeText[],
  definitions: readonly AttributeDefinitionEntity[],
): HeldAttributes {
  const left = [...attributes]
  const pairs = new Map<AttributeDefinitionEntity, AttributeText>()
  for (const definition of definitions) {
    const place = left.findIndex(({ attrib }) => attrib?.tag === definition.attdef.tag)
    if (place >= 0) pairs.set(definition, left.splice(place, 1)[0])
  }
  return pairs
}

/** The attribute with what its definition says otherwise now; `fresh` is as that would make it. */
function withChanges(
  attribute: AttributeText,
  fresh: AttributeText,
  { changes }: FormerAttribute,
): AttributeText {
  const { flags = 0 } = (changes.has('flags') ? fresh : attribute).attrib ?? {}
  const followed = { ...attribute, attrib: { tag: fresh.attrib?.tag ?? '', flags } }
  for (const field of changes) {
    if (field in fresh) Reflect.set(followed, field, Reflect.get(fresh, field))
    else Reflect.deleteProperty(followed, field)
  }
  return followed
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
  const synced = (...[entity, place, list]: Parameters<typeof isSample>): InsertEntity | null => {
    if (entity.type !== 'INSERT' || entity.block !== name || isSample(entity, place, list))
      return null
    const changed = syncAttribs(entity, block, former)
    if (changed) count++
    return changed
  }

  const { layouts = [] } = root
  const lists = new Set([root.entities, ...layouts.map((layout) => layout.entities)])
  for (const list of lists) {
    for (const [place, entity] of list.entries()) {
      const changed = synced(entity, place, list)
      if (changed) tx.replaceAt(list, place, changed)
    }
  }

  for (const [key, other] of [...root.blocks]) {
    if (other === block || other.xref || other.xrefDep || lists.has(other.entities)) continue
    if (layouts.length && /^\*(paper|model)_space/i.test(key)) continue
    const before = count
    const entities = other.entities.map((...each) => synced(...each) ?? each[0])
    if (count > before) tx.block(key, { ...other, entities })
  }
  return count
}

/** Returns how many INSERTs changed. */
export function attSync(session: Session, name: string): number {
  if (!rootOf(session.doc).blocks.has(name)) return 0
  return session.transact('ATTSYNC', (tx) => attSyncTx(tx, session, name))
}
