/**
 * The attributes of placed blocks after an edit of the definition. They change by what the edit changed and nothing
 * else: somebody may have turned them upright or aside, and other programs leave some out or add their own.
 */
import { insertMatrix } from '../geometry/insertMatrix.ts'
import { apply, translation } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import type { AttributeText, Block, InsertEntity, Point } from '../model/types.ts'
import {
  type AttributeDefinitionEntity,
  attdefsOf,
  hasAttribute,
  newAttributes,
  textFor,
} from './attributes.ts'
import { pairedByTag, withAttributes } from './placedAttributes.ts'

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

/** A copy of the INSERT with attributes that follow the edit of `former` to `block`, or null when none has to. */
export function followEdit(
  insert: InsertEntity,
  block: Block,
  former: FormerBlock,
): InsertEntity | null {
  const source = former.inserts.get(insert) ?? insert
  const { attribs = [] } = source
  const definitions = attdefsOf(block).filter(hasAttribute)
  const heldBefore = pairedByTag(attribs, former.definitions)
  const held = heldAfter(attribs, heldBefore, definitions, former)
  const [before, after] = [former, block].map((one) => insertMatrix(insert, one))
  const moved = (attribute: AttributeText, was: Point, is: Point) => {
    const [from, to] = [apply(before, was), apply(after, is)]
    return transformEntity(attribute, translation(to.x - from.x, to.y - from.y)) as AttributeText
  }

  const followed = new Map<AttributeText, AttributeText>()
  const added: AttributeText[] = []
  for (const [i, fresh] of newAttributes(insert, block).entries()) {
    const definition = definitions[i]
    const old = held.get(definition)
    const edited = former.attributes.get(definition)
    if (!old) {
      // One that it lacked before doesn't come with an edit of others.
      if (!edited || !hasAttribute(edited.was)) added.push(fresh)
    } else if (!edited || TURN.some((field) => edited.changes.has(field))) {
      followed.set(old, { ...fresh, text: textFor(fresh.type, old) })
    } else {
      followed.set(old, withChanges(moved(old, edited.was.p, definition.p), fresh, edited))
    }
  }
  // Title blocks of other programs hold the lines of long texts without definitions.
  const defined = new Set(heldBefore.values())
  const kept = attribs.flatMap((attribute) => {
    const isGone = defined.has(attribute)
    return followed.get(attribute) ?? (isGone ? [] : moved(attribute, former.base, former.base))
  })
  const changed = withAttributes(insert, [...kept, ...added])
  if (changed) former.inserts.set(changed, source)
  return changed
}

type HeldAttributes = ReadonlyMap<AttributeDefinitionEntity, AttributeText>

/** The attribute that an INSERT has for each edited definition, whatever that was called before. */
function heldAfter(
  attributes: readonly AttributeText[],
  heldBefore: HeldAttributes,
  definitions: readonly AttributeDefinitionEntity[],
  former: FormerBlock,
): HeldAttributes {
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
