/** Giving INSERTs a clip boundary, changing it or taking it away. */
import { deepCopy } from '../model/document.ts'
import type { Session } from '../model/session.ts'
import type { InsertClip, InsertEntity } from '../model/types.ts'

/** The new clip of an INSERT, null to remove it, nothing to leave the INSERT alone. */
export type ClipChange = (
  clip: InsertClip | undefined,
  insert: InsertEntity,
) => InsertClip | null | undefined

/** Changes the clips of the INSERTs among these entities in one undo step; tells how many changed. */
export function xclipInserts(
  session: Session,
  ids: Iterable<number>,
  change: ClipChange,
  label = 'XCLIP',
): number {
  const wanted = new Set(ids)
  const inserts = session.doc.entities.filter(
    (e): e is InsertEntity => e.type === 'INSERT' && wanted.has(e.id),
  )
  if (!inserts.length) return 0
  return session.transact(label, (tx) => {
    let count = 0
    for (const insert of inserts) {
      const clip = change(insert.clip, insert)
      if (clip === undefined || (clip === null && !insert.clip)) continue
      const copy = deepCopy(insert)
      if (clip) copy.clip = clip
      else delete copy.clip
      tx.replace(copy)
      count++
    }
    return count
  })
}
