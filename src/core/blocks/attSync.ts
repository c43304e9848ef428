/** ATTSYNC: brings the attributes of every INSERT of a block in line with its definition. */
import { DEG, normAngle } from '../geometry/matrix.ts'
import { sameColor } from '../model/colors.ts'
import { copyEntity, rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import type { AttributeText, Block, Entity, InsertEntity } from '../model/types.ts'
import { isOnSchedule } from '../symbols/scheduleLayer.ts'
import { newAttributes, textFor } from './attributes.ts'

/** What an edit of the definition leaves as it is: somebody typed it, turned it upright or moved it aside. */
export interface KeptAttributes {
  /** New tags by their old ones. */
  renamed: ReadonlyMap<string, string>
  /** The new tags of those that the definition places as before. */
  placed: ReadonlySet<string>
}

/** A copy of the INSERT with the attributes of its definition, or null when it has them already. */
export function syncAttribs(
  insert: InsertEntity,
  block: Block,
  kept?: KeptAttributes,
): InsertEntity | null {
  const current = insert.attribs ?? []
  // A tag can occur twice: the second keeps the text of the second.
  const held = new Map<string, AttributeText[]>()
  for (const attribute of current) {
    const written = attribute.attrib?.tag ?? ''
    const tag = kept?.renamed.get(written) ?? written
    const known = held.get(tag)
    if (known) known.push(attribute)
    else held.set(tag, [attribute])
  }
  const fresh = newAttributes(insert, block).map((attribute): AttributeText => {
    const tag = attribute.attrib?.tag ?? ''
    const old = held.get(tag)?.shift()
    if (!old) return attribute
    if (kept?.placed.has(tag)) return { ...old, attrib: { flags: 0, ...old.attrib, tag } }
    return { ...attribute, text: textFor(attribute.type, old) }
  })
  const agrees = (attribute: AttributeText, i: number) => sameAttribute(attribute, current[i])
  if (fresh.length === current.length && fresh.every(agrees)) return null
  const changed = copyEntity(insert)
  if (fresh.length) changed.attribs = fresh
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

/** As `attSync`, within a step that changes more. */
export function attSyncTx(tx: Tx, session: Session, name: string, kept?: KeptAttributes): number {
  const root = rootOf(session.doc)
  const block = root.blocks.get(name)
  if (!block) return 0
  let count = 0
  const synced = (entity: Entity): InsertEntity | null => {
    if (entity.type !== 'INSERT' || entity.block !== name || isOnSchedule(entity)) return null
    const changed = syncAttribs(entity, block, kept)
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
