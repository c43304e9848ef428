/**
 * Crossing what an INSERT, DIMENSION or PROXY draws: each shape inside it is crossed itself, where it is
 * drawn, and not the chords of its outline.
 */
import { makePolyline } from '../model/entities.ts'
import type { Box, Document, Entity, Matrix, Point } from '../model/types.ts'
import { BlockWalker } from './blockWalker.ts'
import { bboxOf } from './bounds.ts'
import { boxesTouch, widened } from './boxes.ts'
import { keepsPoint } from './clip/clipPolygon.ts'
import { insertCellClips } from './clip/insertClips.ts'
import { type CompositeEntity, type ContentVisitor, visitContent } from './drawnContent.ts'
import { apply, boxOfPoints, cornersOf, IDENTITY } from './matrix.ts'
import { placedOutline } from './tessellate.ts'
import { transformEntity } from './transform.ts'

/** What `cross` finds on the shapes that come near `reach`. */
export function contentHits<Hit extends Point>(
  e: CompositeEntity,
  doc: Document | null,
  reach: Box,
  cross: (shape: Entity) => readonly Hit[],
): Hit[] {
  const { minx, miny, maxx, maxy } = reach
  const size = Math.max(Math.abs(minx), Math.abs(miny), Math.abs(maxx), Math.abs(maxy))
  // Rounding grows with the coordinates, and so does the margin: at 1e7 it is 1e-6 + 1e-6. An
  // endless reach stays as it is, because an infinite margin would also push its finite sides out
  // to infinity.
  const near = Number.isFinite(size) ? widened(reach, 1e-6 + 1e-13 * size) : reach
  let hits: Hit[] = []
  const visitor: ContentVisitor = {
    doc,
    walker: new BlockWalker(),
    cells: 'all',
    visit(entity, matrix) {
      if (!hasOutline(entity)) return
      if (entity.type !== 'INSERT' && !comesNear(entity, matrix, doc, near)) return
      const placed = placedOrNull(entity, matrix)
      if (placed?.type === 'INSERT') visitClipped(placed)
      else if (placed) hits.push(...cross(placed))
      else {
        // Without a transformed shape, the outline's points are crossed as polylines, so these
        // hits do lie on chords.
        for (const points of placedOutline(entity, matrix, visitor)) {
          hits.push(...cross(makePolyline(points)))
        }
      }
    },
  }
  // Gathers each cell's hits in a list of their own and passes on those its boundary keeps. For
  // clips within clips this runs again inside `visitContent`, so a hit has to pass every boundary
  // around it.
  const visitClipped = (insert: Entity & { type: 'INSERT' }): void => {
    const outer = hits
    for (const { view, clip } of insertCellClips(insert, doc?.blocks.get(insert.block)?.base)) {
      hits = []
      visitContent(view, IDENTITY, visitor)
      outer.push(...hits.filter(({ x, y }) => keepsPoint(clip, x, y)))
    }
    // The visitor pushes to whatever `hits` names, so the caller's list must be back before its
    // walk goes on.
    hits = outer
  }
  visitContent(e, IDENTITY, visitor)
  return hits
}

const hasOutline = ({ type }: Entity): boolean =>
  type !== 'TEXT' && type !== 'MTEXT' && type !== 'XLINE' && type !== 'RAY' && type !== 'POINT'

function comesNear(e: Entity, matrix: Matrix, doc: Document | null, near: Box): boolean {
  const box = bboxOf(e, doc)
  if (!box) return true
  // The box around the four placed corners can be larger than the shape, as when it is turned by
  // 45°, so this lets some distant shapes through.
  const placed = boxOfPoints(cornersOf(box).map((corner) => apply(matrix, corner)))
  return !placed || boxesTouch(placed, near)
}

/** Null for what a skewed block makes another kind of shape. */
function placedOrNull(e: Entity, matrix: Matrix): Entity | null {
  // Compared by reference: an equal matrix that is another object goes through `transformEntity`.
  if (matrix === IDENTITY) return e
  try {
    return transformEntity(e, matrix)
  } catch {
    return null
  }
}
