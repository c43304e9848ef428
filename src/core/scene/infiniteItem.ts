/** Lines without an end, cut to what is shown of them. */
import { OP_L, OP_M } from '../geometry/outlines/pathOps.ts'
import { clipInfinite } from '../geometry/tessellate.ts'
import type { Box } from '../model/types.ts'
import type { PathItem } from './sceneItems.ts'

/**
 * A copy of an endless line, cut to the box; null when it misses it. With the length of a dash pattern it
 * starts where one begins, counted from the line's own point: dashes stay in place whatever the box.
 */
export function infiniteItem(item: PathItem, box: Box, period = 0): PathItem | null {
  const { inf } = item
  const ends = inf && clipInfinite(inf.p, inf.dir, inf.ray, box)
  if (!ends) return null
  const [from, to] = ends
  if (period > 0) {
    const { p, dir } = inf
    const along = (from.x - p.x) * dir.x + (from.y - p.y) * dir.y
    const back = along - Math.floor(along / period) * period
    from.x -= back * dir.x
    from.y -= back * dir.y
  }
  return { ...item, ops: [OP_M, from.x, from.y, OP_L, to.x, to.y] }
}
