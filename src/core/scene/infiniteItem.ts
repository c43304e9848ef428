/** Lines without an end, cut to what is shown of them. */
import { OP_L, OP_M } from '../geometry/outlines/pathOps.ts'
import { clipInfinite } from '../geometry/tessellate.ts'
import type { Box } from '../model/types.ts'
import type { PathItem } from './sceneItems.ts'

/** A copy of an endless line, cut to the box; null when it misses it. */
export function infiniteItem(item: PathItem, box: Box): PathItem | null {
  const { inf } = item
  const ends = inf && clipInfinite(inf.p, inf.dir, inf.ray, box)
  if (!ends) return null
  const [from, to] = ends
  return { ...item, ops: [OP_M, from.x, from.y, OP_L, to.x, to.y] }
}
