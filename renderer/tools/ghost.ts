/** The dashed preview of objects on the move. */
import { transformEntity } from '../../src/core/geometry/transform.ts'
import type { Entity, Matrix, Point } from '../../src/core/model/types.ts'
import { entityLookup } from '../../src/core/scene/scene.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { previewOutline, previewStroke, strokePoints } from './tool.ts'

const GHOST_IDS = 401
/** One block reference can hold half a million lines: the preview stops where it would hold up the hand. */
const GHOST_POINTS = 200_000

/** Paints the entities `ids` as they would lie under `m`. Made anew for each frame. */
export function ghost(
  vp: Viewport,
  ids: Iterable<number>,
  m: Matrix,
): (ctx: CanvasRenderingContext2D) => void {
  return (ctx) => {
    previewStroke(ctx, vp)
    const find = entityLookup(vp.scene)
    let seen = 0
    let budget = GHOST_POINTS
    for (const id of ids) {
      if (seen++ >= GHOST_IDS || budget < 0) return
      const entity = find(id)
      if (!entity) continue
      for (const outline of movedOutline(vp, entity, m)) {
        strokePoints(ctx, vp, outline)
        budget -= outline.length
      }
    }
  }
}

/** Nothing for an entity that can't be moved so. */
function movedOutline(vp: Viewport, entity: Entity, m: Matrix): Point[][] {
  try {
    return previewOutline(vp, transformEntity(entity, m))
  } catch {
    return []
  }
}
