/** The view of the model that a drawing file keeps. */
import type { Box, Document } from '../../src/core/model/types.ts'

/** The box around the saved view, which may be turned; null when the file keeps none. */
export function savedViewBox({ activeView }: Pick<Document, 'activeView'>): Box | null {
  if (!activeView) return null
  const { cx, cy, height, aspect, twist = 0 } = activeView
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
