/** Marks that have no size of their own: every output gives them one that suits it. */
import { along, leftOf, minus, scaled, unit } from '../../geometry/vectors.ts'
import type { Point } from '../../model/types.ts'

/** The tip of the arrowhead on a leader's last segment, then its back corners, left and right. */
export function arrowTriangle(
  [from, tip]: readonly [Point, Point],
  size: number,
): [Point, Point, Point] {
  const dir = unit(minus(tip, from)) ?? { x: 0, y: 0 }
  const back = along(tip, dir, -size)
  const side = scaled(leftOf(dir), 0.2 * size)
  return [tip, along(back, side, 1), along(back, side, -1)]
}
