/** Multileaders with the frame around their text, a polyline that takes the multileader's own properties. */
import { mleaderParts } from '../geometry/parts/mleaders.ts'
import { makePolyline } from '../model/entities.ts'
import type { Document, Entity, MLeaderEntity } from '../model/types.ts'
import { mtextFrame } from './textItems.ts'

/** All that a multileader is drawn as. */
export function framedMLeaderParts(e: MLeaderEntity, doc: Document): Entity[] {
  const parts: Entity[] = mleaderParts(e)
  const text = e.textFrame && parts.at(-1)
  const frame = text && text.type === 'MTEXT' && mtextFrame(text, doc, e.landingGap || 0)
  if (frame) {
    parts.push(makePolyline(frame, true, { color: 0, linetype: 'BYBLOCK', lineweight: -2 }))
  }
  return parts
}

/** The same as objects of their own, which no longer take their look from the multileader. */
export function mleaderAsGeometry(e: MLeaderEntity, doc: Document): Entity[] {
  const { layer, linetype, alpha, invisible } = e
  return framedMLeaderParts(e, doc).map((part) => {
    const color = part.color || e.color
    const lineweight = part.lineweight === -2 ? e.lineweight : part.lineweight
    return { ...part, layer, color, linetype, lineweight, alpha, invisible }
  })
}
