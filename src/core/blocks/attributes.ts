/**
 * Attributes: definitions are texts among a block's entities, showing their tag; the values are texts in
 * the `attribs` of each INSERT, placed where they show. One that may have several lines is an MTEXT.
 */
import type { Rec } from '../dxf/records.ts'
import { insertMatrix } from '../geometry/insertMatrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { copyEntity } from '../model/document.ts'
import { makeInsert, makeText } from '../model/entities.ts'
import { nameKey } from '../model/names.ts'
import type {
  AttributeDefinition,
  AttributeText,
  Block,
  Entity,
  InsertEntity,
  Point,
  TextEntity,
} from '../model/types.ts'
import { mtextPlain, paragraphsOf } from '../text/mtext.ts'
import { textPlain } from '../text/plainText.ts'

export const ATT_INVISIBLE = 1
/** The value stands in the definition; an INSERT has no attribute for it. */
export const ATT_CONSTANT = 2
export const ATT_VERIFY = 4
export const ATT_PRESET = 8

export type AttributeDefinitionEntity = AttributeText & { attdef: AttributeDefinition }

export const isAttributeDefinition = (entity: Entity): entity is AttributeDefinitionEntity =>
  (entity.type === 'TEXT' || entity.type === 'MTEXT') && entity.attdef !== undefined

/** Texts by tag, or by the place among the attributes of an INSERT, as a tag can occur twice. */
export type AttributeValues = ReadonlyMap<string | number, string | number>

const givenText = (values: AttributeValues | undefined, tag: string, place: number) =>
  values?.get(place) ?? values?.get(tag)

/** Completes the text built from an ATTDEF or ATTRIB record. */
export function buildAttribute<Built extends AttributeText | null | undefined>(
  rec: Rec,
  text: Built,
): Built {
  if (!text) return text
  if (text.type === 'TEXT') {
    // Group 73 is the length of the field here; the vertical alignment is in 74.
    text.vAlign = rec.int(74)
    if (rec.int(72) === 0) {
      const second = text.vAlign !== 0 && rec.has(11)
      text.p = second ? { x: rec.num(11), y: rec.num(21) } : { x: rec.num(10), y: rec.num(20) }
    }
  }
  const tag = rec.str(2)
  const flags = rec.int(70)
  if (rec.type === 'ATTDEF') {
    text.attdef = { tag, prompt: rec.str(3), default: text.text, flags }
    text.text = tag
  } else text.attrib = { tag, flags }
  return text
}

/** Gives an INSERT the attributes that followed it in the file. */
export function linkAttribs(
  entity: Entity | null | undefined,
  attributes: readonly (Entity | null | undefined)[],
): void {
  if (entity?.type !== 'INSERT') return
  entity.attribs = []
  for (const attribute of attributes) {
    if (attribute?.type !== 'TEXT' && attribute?.type !== 'MTEXT') continue
    if (!attribute.attrib) continue
    attribute.id = 0
    entity.attribs.push(attribute)
  }
}

/** A new attribute definition. */
export function makeAttdef(
  p: Point,
  height: number,
  tag: string,
  options: Parameters<typeof makeText>[3] & Partial<Omit<AttributeDefinition, 'tag'>> = {},
): TextEntity & { attdef: AttributeDefinition } {
  const name = nameKey(tag)
  const { prompt = '', default: value = '', flags = 0 } = options
  const attdef = { tag: name, prompt, default: value, flags }
  return { ...makeText(p, height, name, options), attdef }
}

/** The tag that a text gives: a blank would end it wherever it is typed. Empty when there is nothing for one. */
export const tagFrom = (text: string): string => text.trim().replace(/\s+/g, '_')

/** A reference gives its INSERTs none: their texts would stay as they are when its file changes. */
export function attdefsOf(block: Block | null | undefined): AttributeDefinitionEntity[] {
  return block && !block.xref ? block.entities.filter(isAttributeDefinition) : []
}

/** Whether an INSERT has a text of its own for it. */
export const hasAttribute = ({ attdef }: AttributeDefinitionEntity): boolean =>
  !(attdef.flags & ATT_CONSTANT)

/**
 * How an entity of a definition shows inside an INSERT; null when it doesn't. A dynamic block holds all that it can
 * show, most of it invisible.
 */
export function blockContentView(entity: Entity): Entity | null {
  if (entity.invisible) return null
  if (!isAttributeDefinition(entity)) return entity
  const { flags, default: value } = entity.attdef
  if (!(flags & ATT_CONSTANT) || flags & ATT_INVISIBLE) return null
  return { ...entity, text: value }
}

/** A new INSERT of the block with its attributes. */
export function instantiate(
  block: Block,
  p: Point,
  options: Parameters<typeof makeInsert>[2] & { values?: AttributeValues } = {},
): InsertEntity {
  const sx = options.sx || 1
  const sy = options.sy || sx
  const insert = makeInsert(block.name, p, { ...options, sx, sy })
  const attributes = newAttributes(insert, block, options.values)
  if (attributes.length) insert.attribs = attributes
  return insert
}

/** The attributes that the definition gives an INSERT placed like this one. */
export function newAttributes(
  insert: InsertEntity,
  block: Block,
  values?: AttributeValues,
): AttributeText[] {
  const matrix = insertMatrix(insert, block)
  const attributes: AttributeText[] = []
  for (const [place, definition] of attdefsOf(block).filter(hasAttribute).entries()) {
    const { attdef } = definition
    // Heights that the text names are those of the block, too.
    const text = String(givenText(values, attdef.tag, place) ?? attdef.default ?? '')
    const attribute = transformEntity({ ...definition, text }, matrix) as AttributeText
    delete attribute.attdef
    attribute.id = 0
    attribute.attrib = { tag: attdef.tag, flags: attdef.flags & (ATT_INVISIBLE | ATT_PRESET) }
    attributes.push(attribute)
  }
  return attributes
}

/** A copy of the INSERT with the new texts; its other attributes keep theirs. */
export function withAttribValues(insert: InsertEntity, values: AttributeValues): InsertEntity {
  const changed = copyEntity(insert)
  for (const [place, attribute] of (changed.attribs ?? []).entries()) {
    const { attrib, text } = attribute
    attribute.text = String(givenText(values, attrib?.tag ?? '', place) ?? text)
  }
  return changed
}

/** What an attribute says, as one of the given type holds it. */
export function textFor(type: AttributeText['type'], { type: own, text }: AttributeText): string {
  if (type === own) return text
  return type === 'MTEXT'
    ? paragraphsOf(textPlain(text))
    : mtextPlain(text).replaceAll('\n', ' ').trim()
}
