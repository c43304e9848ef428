/** Multileaders with the frame around their text, a polyline that takes the multileader's own properties. */
import { DEG } from '../geometry/matrix.ts'
import { mleaderParts } from '../geometry/parts/mleaders.ts'
import { textStyleOf } from '../model/document.ts'
import { makePolyline } from '../model/entities.ts'
import type { Document, Entity, MLeaderEntity, PolylineEntity } from '../model/types.ts'
import { textAdvance } from '../text/metrics.ts'
import { parseMText } from '../text/mtext.ts'
import { layoutMText } from '../text/mtextLayout.ts'
import { shxSubstitute, strokeLayout } from '../text/strokeFont.ts'
import { faceOf } from './styles.ts'

/** All that a multileader is drawn as. */
export function framedMLeaderParts(e: MLeaderEntity, doc: Document): Entity[] {
  const frame = e.textFrame && e.text ? mleaderFrame(e, doc) : null
  return frame ? [...mleaderParts(e), frame] : mleaderParts(e)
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

/** Null when the text takes no room. */
function mleaderFrame(e: MLeaderEntity, doc: Document): PolylineEntity | null {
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
  const gap = e.landingGap || 0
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
  return makePolyline(
    [corner(left, top), corner(right, top), corner(right, bottom), corner(left, bottom)],
    true,
    { color: 0, linetype: 'BYBLOCK', lineweight: -2 },
  )
}
