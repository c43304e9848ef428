import type { Session } from '../model/session.ts'
import type { Document } from '../model/types.ts'

export function linetypeScaleOf(doc: Document): number {
  return doc.header.ltscale || 1
}

/** Sets the scale of all dashes of a drawing; false when that is no change or no scale. */
export function setLinetypeScale(s: Session, ltscale: number, target: Document = s.doc): boolean {
  if (!(ltscale > 0 && ltscale < Infinity) || ltscale === linetypeScaleOf(target)) return false
  s.transact('LTSCALE', (tx) => tx.header({ ltscale }, target))
  return true
}
