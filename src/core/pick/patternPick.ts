/** Whether a click means the lines of a hatch pattern, which no outline tells. */
import { DEG } from '../geometry/matrix.ts'
import { cross, direction, dot, minus } from '../geometry/vectors.ts'
import type { PatternLine, Point } from '../model/types.ts'

/** Whether a line of the family is drawn at most `tol` from `p`, if the hatch reaches so far. */
export function isOnFamily(family: PatternLine, p: Point, tol: number): boolean {
  const { base, offset, dashes } = family
  const along = direction(family.angle * DEG)
  const spacing = Math.abs(cross(along, offset))
  // Where lines lie so close, any place shows one.
  if (spacing > 0 && spacing <= tol) return true
  const from = minus(p, base)
  const rows = spacing > 0 ? cross(along, from) / cross(along, offset) : 0
  return [Math.floor(rows), Math.ceil(rows)].some((row) => {
    const q = minus(from, { x: offset.x * row, y: offset.y * row })
    return Math.abs(cross(along, q)) <= tol && isOnDash(dashes, dot(along, q), tol)
  })
}

/** Gaps are negative; a line without dashes is drawn throughout. */
function isOnDash(dashes: readonly number[], place: number, tol: number): boolean {
  const period = dashes.reduce((sum, dash) => sum + Math.abs(dash), 0)
  if (!(period > 0)) return true
  const at = place - Math.floor(place / period) * period
  let start = 0
  return dashes.some((dash) => {
    const [from, to] = [start - tol, start + Math.abs(dash) + tol]
    start += Math.abs(dash)
    return dash >= 0 && [at - period, at, at + period].some((x) => x >= from && x <= to)
  })
}
