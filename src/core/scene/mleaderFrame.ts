/** Multileaders with the lines around and below their text, for which it must be measured. */
import { DEG, dist } from '../geometry/matrix.ts'
import { BY_OBJECT } from '../geometry/parts/byObject.ts'
import { mleaderParts, underlinedFrom } from '../geometry/parts/mleaders.ts'
import { textStyleOf } from '../model/document.ts'
import { makePolyline } from '../model/entities.ts'
import type { Document, Entity, MLeaderEntity, Point } from '../model/types.ts'
import { textAdvance } from '../text/metrics.ts'
import { parseMText } from '../text/mtext.ts'
import { layoutMText } from '../text/mtextLayout.ts'
import { shxSubstitute, strokeLayout } from '../text/strokeFont.ts'
import { faceOf } from './styles.ts'

/** All that a multileader is drawn as. */
export function framedMLeaderParts(e: MLeaderEntity, doc: Document): Entity[] {
  const parts: Entity[] = mleaderParts(e)
  const underlined = underlinedFrom(e)
  const box = underlined.length ? textCorners(e, doc, 0) : null
  if (box) {
    const { lineColor: color = 0, lineLineweight: lineweight = -2 } = e
    const look = { ...BY_OBJECT, color, lineweight }
    for (const end of underlined) parts.push(makePolyline([end, acrossText(end, box)], false, look))
  }
  const frame = e.textFrame ? textCorners(e, doc, e.landingGap || 0) : null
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

/** The corners around the text from its top left, clockwise; null when it takes no room. */
function textCorners(e: MLeaderEntity, doc: Document, gap: number): Point[] | null {
  const style = textStyleOf(doc, e.textStyle)
  const isStroked = !!shxSubstitute(style?.fontFile || style?.font || '')
  const layout = layoutMText(parseMText(e.text, { height: e.textHeight || 1 }), {
    width: e.textWidth || 0,
    attach: e.textAttach || 1,
    lineSpacing: 1,
    measure: (text, { font, h, bold, italic }) => {
      const stroked = isStroked && !font ? strokeLayout(text, h) : null
      return stroked?.width ?? textAdvance(text, font || faceOf(style), bold, italic) * h
    },
  })
  if (!(layout.width > 0 && layout.height > 0)) return null
  const left = layout.x0 - gap
  const right = layout.x0 + layout.width + gap
  const top = layout.y0 - gap
  const bottom = layout.y0 + layout.height + gap
  const cos = Math.cos((e.textRot || 0) * DEG)
  const sin = Math.sin((e.textRot || 0) * DEG)
  const corner = (x: number, y: number) => ({
    x: e.textP.x + x * cos + y * sin,
    y: e.textP.y + x * sin - y * cos,
  })
  return [corner(left, top), corner(right, top), corner(right, bottom), corner(left, bottom)]
}
