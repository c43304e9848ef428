/**
 * A copy of a markup is a remark of its own: sharing an identity with its source, the two would be listed,
 * answered and deleted as one. Pasted where its source isn't, a markup stays the one it was, so that what
 * two reviewers exchange is known again.
 */
import { rootOf } from '../model/document.ts'
import type { Document, Entity } from '../model/types.ts'
import { withData, withNumber } from './edits.ts'
import { newUid } from './markups.ts'
import { markupData } from './metadata.ts'

/**
 * Gives the markups among new copies in `doc` their own identity where the drawing has their source, and a
 * free number. The copies come in groups of objects copied together, and are changed in place.
 */
export function separateMarkups(doc: Document, groups: readonly (readonly Entity[])[]): void {
  if (!groups.some((group) => group.some((entity) => markupData(entity)))) return
  const copies = new Set(groups.flat())
  const root = rootOf(doc)
  const known = new Set<string>()
  const numbers = new Set<number>()
  for (const { entities } of new Set([root, doc, ...(root.layouts ?? [])])) {
    for (const entity of entities) {
      const data = copies.has(entity) ? null : markupData(entity)
      if (!data) continue
      known.add(data.uid)
      if (entities === doc.entities) numbers.add(data.no)
    }
  }
  let highest = Math.max(0, ...numbers)

  for (const group of groups) {
    const renewed = new Map<string, { uid: string; no: number }>()
    for (const copy of group) {
      const data = markupData(copy)
      if (!data) continue
      let identity = renewed.get(data.uid)
      if (!identity) {
        const isCopy = known.has(data.uid)
        identity = {
          uid: isCopy ? newUid() : data.uid,
          no: numbers.has(data.no) ? highest + 1 : data.no,
        }
        renewed.set(data.uid, identity)
        known.add(identity.uid)
        numbers.add(identity.no)
        highest = Math.max(highest, identity.no)
      }
      const { uid, no } = identity
      if (uid === data.uid && no === data.no) continue
      Object.assign(copy, withData(withNumber(copy, data, no), { ...data, ...identity }))
    }
  }
}
