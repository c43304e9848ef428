/** ATTSYNC: gives every INSERT of a block the attributes of its definition, with the texts it has for them. */
import { rootOf } from '../model/document.ts'
import type { Session } from '../model/session.ts'
import type { Block, InsertEntity } from '../model/types.ts'
import { attdefsOf, hasAttribute, newAttributes, textFor } from './attributes.ts'
import { changeInserts, pairedByTag, withAttributes } from './placedAttributes.ts'

/** A copy of the INSERT with the attributes of its definition, or null when it has them already. */
export function syncAttribs(insert: InsertEntity, block: Block): InsertEntity | null {
  const definitions = attdefsOf(block).filter(hasAttribute)
  const held = pairedByTag(insert.attribs ?? [], definitions)
  const attributes = newAttributes(insert, block).map((attribute, i) => {
    const old = held.get(definitions[i])
    return old ? { ...attribute, text: textFor(attribute.type, old) } : attribute
  })
  return withAttributes(insert, attributes)
}

/** Returns how many INSERTs changed. */
export function attSync(session: Session, name: string): number {
  if (!rootOf(session.doc).blocks.has(name)) return 0
  return session.transact('ATTSYNC', (tx) => changeInserts(tx, session, name, syncAttribs))
}
