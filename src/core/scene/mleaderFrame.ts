/** Multileaders with the lines around and below their text, for which it must be measured. */
import { dist } from '../geometry/matrix.ts'
import { BY_OBJECT } from '../geometry/parts/byObject.ts'
import { mleaderParts, underlinedFrom } from '../geometry/parts/mleaders.ts'
import { makePolyline } from '../model/entities.ts'
import type { Document, Entity, MLeaderEntity, Point } from '../model/types.ts'
import { mtextFrame } from './textItems.ts'

/** All that a multileader is drawn as. */
export function framedMLeaderParts(e: MLeaderEntity, doc: Document): Entity[] {
  const parts: Entity[] = mleaderParts(e)
  const text = parts.find((part) => part.type === 'MTEXT')
  if (!text) return parts
  const underlined = underlinedFrom(e)
  const box = underlined.length ? mtextFrame(text, doc, 0) : null
  if (box) {
    const { lineColor: color = 0, lineLineweight: lineweight = -2 } = e
    const look = { ...BY_OBJECT, color, lineweight }
    for (const end of underlined) parts.push(makePolyline([end, acrossText(end, box)], false, look))
  }
  const frame = e.textFrame ? mtextFrame(text, doc, e.landingGap || 0) : null
  if (frame) parts.push(makePolyline(frame, true, BY_OBJECT))
  return parts
}

/** The point beside `from` on the far side of the text. */
function acrossText(from: Point, [left, right]: readonly Point[]): Point {
  const far = dist(from, left) > dist(from, right) ? left : right
  const length = dist(left, right)
  const along = { x: (right.x - left.x) / length, y: (right.y - left.y) / length }
  const way = (far.x - from.x) * along.x + (far.y - from.y) * along.y
  return { x: from.x + way * along.x, y: from.y + way * along.y }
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
