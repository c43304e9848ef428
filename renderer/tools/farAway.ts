/** What is drawn in map coordinates lies thousands of kilometres from 0,0, and would land as far from a click. */
import { boxDist, longerSide } from '../../src/core/geometry/boxes.ts'
import { unionBox } from '../../src/core/geometry/matrix.ts'
import type { Box, Entity, Point } from '../../src/core/model/types.ts'
import type { Viewport } from '../viewport/viewport.ts'

/**
 * Whether nothing of these objects shows where `p` does, at the zoom of now. Whoever zooms in to hit a point has what
 * belongs to it out of sight, too: it isn't far away while it is larger than the way there.
 */
export function areFarFrom(p: Point, objects: readonly Entity[], vp: Viewport): boolean {
  let box: Box | null = null
  for (const entity of objects) box = unionBox(box, vp.boxOf(entity))
  if (!box) return false
  const { width, height, zoom } = vp.view
  const inView = Math.hypot(width, height) / zoom
  return boxDist(box, p) > Math.max(inView, longerSide(box))
}
