/** The circle and the arc through three points. */
import type { Point } from '../../model/types.ts'
import { DEG } from '../matrix.ts'

/** Null when the points lie in a line. */
export function circleFrom3(a: Point, b: Point, c: Point): { c: Point; r: number } | null {
  // Relative to `a`: the squares of survey coordinates would leave no digits for the shape itself.
  const bx = b.x - a.x
  const by = b.y - a.y
  const cx = c.x - a.x
  const cy = c.y - a.y
  const d = 2 * (bx * cy - by * cx)
  const farthest = Math.max(...[a, b, c].flatMap(({ x, y }) => [Math.abs(x), Math.abs(y)]))
  const longest = Math.max(Math.hypot(bx, by), Math.hypot(cx, cy), Math.hypot(cx - bx, cy - by))
  if (!(Math.abs(d) >= Math.max(1e-12, 1e-15 * farthest * longest))) return null
  const B = bx * bx + by * by
  const C = cx * cx + cy * cy
  const x = (B * cy - C * by) / d
  const y = (C * bx - B * cx) / d
  return { c: { x: a.x + x, y: a.y + y }, r: Math.hypot(x, y) }
}

export interface ThreePointArc {
  c: Point
  r: number
  /** Degrees, counter-clockwise from `a0` to `a1`. */
  a0: number
  a1: number
}

/** The arc between `a` and `c` that passes through `b`; null when the points lie in a line. */
export function arcFrom3(a: Point, b: Point, c: Point): ThreePointArc | null {
  const circle = circleFrom3(a, b, c)
  if (!circle) return null
  const angle = (p: Point) => Math.atan2(p.y - circle.c.y, p.x - circle.c.x) / DEG
  const isLeftTurn = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x) > 0
  const [from, to] = isLeftTurn ? [a, c] : [c, a]
  return { ...circle, a0: angle(from), a1: angle(to) }
}
