/** The dashed preview of objects on the move. */
import { apply, cornersOf } from '../../src/core/geometry/matrix.ts'
import { tessellate } from '../../src/core/geometry/tessellate.ts'
import { transformEntity } from '../../src/core/geometry/transform.ts'
import type { Box, Entity, Matrix, Point } from '../../src/core/model/types.ts'
import { isBlank } from '../../src/core/pick/outlines.ts'
import { entityLookup, itemsBox } from '../../src/core/scene/scene.ts'
import type { Viewport } from '../viewport/viewport.ts'
import { previewOutline, previewStroke, tracePoints } from './tool.ts'

const GHOST_IDS = 401
/** What can be stroked in every frame without holding up the hand. */
export const GHOST_POINTS = 10_000

/** Paints the entities `ids` as they would lie under `m`. Made anew for each frame. */
export function ghost(
  vp: Viewport,
  ids: Iterable<number>,
  m: Matrix,
): (ctx: CanvasRenderingContext2D) => void {
  return (ctx) => {
    previewStroke(ctx, vp)
    const find = entityLookup(vp.entities)
    let seen = 0
    let budget = GHOST_POINTS
    ctx.beginPath()
    for (const id of ids) {
      if (seen++ >= GHOST_IDS || budget < 0) break
      const entity = find(id)
      if (!entity) continue
      for (const outline of movedOutline(vp, entity, m)) {
        tracePoints(ctx, vp, outline)
        budget -= outline.length
      }
    }
    ctx.stroke()
  }
}

/** Nothing for an entity that can't be moved so. */
function movedOutline(vp: Viewport, entity: Entity, m: Matrix): Point[][] {
  const frame = frameInstead(vp, entity)
  if (frame) return [frame.map((corner) => apply(m, corner))]
  try {
    const moved = transformEntity(entity, m)
    // A block may hold thousands of curves.
    return entity.type === 'INSERT'
      ? tessellate(moved, vp.doc, vp.tolWorld / 4)
      : previewOutline(vp, moved)
  } catch {
    return []
  }
}

/**
 * The frame that stands for an object without lines, such as text, or with too many to be drawn in every
 * frame; null for others.
 */
export function frameInstead(vp: Viewport, e: Entity): Point[] | null {
  const box = piecesOf(vp, e) > GHOST_POINTS ? vp.index.bboxOf(e) : textBoxOf(vp, e)
  return box && ringOf(box)
}

/** A box as a closed line. */
export function ringOf(box: Box): Point[] {
  const corners = cornersOf(box)
  return [...corners, corners[0]]
}

function textBoxOf(vp: Viewport, e: Entity): Box | null {
  const isText =
    e.type === 'TEXT' || e.type === 'MTEXT' || (e.type === 'INSERT' && isBlank(vp.index, e))
  return isText ? itemsBox(vp.scene.byId.get(e.id) ?? []) : null
}

/** How many lines an object has, about, where that can be many. */
export function piecesOf(vp: Viewport, e: Entity): number {
  switch (e.type) {
    case 'LWPOLYLINE':
      return e.vertices.length
    case 'LEADER':
      return e.pts.length
    case 'SPLINE':
      return e.ctrl.length + e.fit.length
    case 'HATCH':
      return e.loops.reduce((sum, { pts, segs }) => sum + (pts ?? segs).length, 0)
    case 'INSERT':
      return vp.index._leafCount(e.block) * Math.max(1, e.cols) * Math.max(1, e.rows)
    default:
      return 0
  }
}
