/** The clip boundary of an INSERT, placed around each of its cells. */
import type { InsertEntity, Point } from '../../model/types.ts'
import { BlockWalker, InsertCells } from '../blockWalker.ts'
import { apply, applyVec, DEG, rotation } from '../matrix.ts'
import { type WorldClip, worldClip } from './clipPolygon.ts'

/** One cell of an INSERT as an INSERT of its own, and the boundary around it. */
export interface ClippedCell {
  view: InsertEntity
  clip: WorldClip
}

/** The cells of a clipped INSERT, row by row, made one at a time: an array may have any number of them. */
export function* insertCellClips(
  e: InsertEntity,
  base: Point = { x: 0, y: 0 },
): Generator<ClippedCell, void, void> {
  const boundary = e.clip
  if (!boundary) return
  const cells = new InsertCells(e, base)
  const { clip: _clip, attribs, ...bare } = e
  const walker = new BlockWalker()
  for (let cell = 0; cell < cells.count && !walker.isClippingSpent; cell++) {
    const matrix = cells.matrix(cell)
    const first = cells.matrix(0)
    const p = { x: e.p.x + matrix[4] - first[4], y: e.p.y + matrix[5] - first[5] }
    const view: InsertEntity = { ...bare, p, cols: 1, rows: 1 }
    if (cell === 0 && attribs) view.attribs = attribs
    yield { view, clip: worldClip(boundary, (point) => apply(matrix, point), walker) }
  }
}

/**
 * World points in the coordinates of the INSERT's block; null when its scale flattens the block. Blocks drawn
 * in micrometres stand in drawings in metres, so no scale is too small.
 */
export function worldToBlock(e: InsertEntity, base: Point, pts: readonly Point[]): Point[] | null {
  const upright = rotation(-(e.rot ?? 0) * DEG)
  const points = pts.map((p) => {
    const { x, y } = applyVec(upright, { x: p.x - e.p.x, y: p.y - e.p.y })
    return { x: x / (e.sx ?? 1) + base.x, y: y / (e.sy ?? 1) + base.y }
  })
  return points.every(({ x, y }) => Number.isFinite(x) && Number.isFinite(y)) ? points : null
}
