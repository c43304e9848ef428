/** The view of the model that a drawing file keeps. */
import type { Box, Document } from '../../src/core/model/types.ts'

/** How high the sheets are on which new drawings begin, 420 by 297 and 12 by 9. */
const NEW_SHEETS: readonly number[] = [297, 9]

/**
 * The box around the saved view, which may be turned; null when nobody has chosen one. Programs that have no
 * window write the view of a new drawing, whatever theirs holds.
 */
export function savedViewBox({ activeView }: Pick<Document, 'activeView'>): Box | null {
  if (!activeView) return null
  const { cx, cy, height, aspect, twist = 0 } = activeView
  if (NEW_SHEETS.includes(height) && cy === height / 2) return null
  const halfWidth = (height * aspect) / 2
  const halfHeight = height / 2
  const cos = Math.abs(Math.cos(twist))
  const sin = Math.abs(Math.sin(twist))
  const reachX = cos * halfWidth + sin * halfHeight
  const reachY = sin * halfWidth + cos * halfHeight
  return { minx: cx - reachX, miny: cy - reachY, maxx: cx + reachX, maxy: cy + reachY }
}

/** How far the saved view is turned, in radians. */
export function savedTwist({ activeView }: Pick<Document, 'activeView'>): number {
  return activeView?.twist ?? 0
}
