/** Points as vectors of the plane. Angles are in radians, counter-clockwise from +X. */
import type { Point } from '../model/types.ts'

export const plus = (a: Point, b: Point): Point => ({ x: a.x + b.x, y: a.y + b.y })
export const minus = (a: Point, b: Point): Point => ({ x: a.x - b.x, y: a.y - b.y })
export const scaled = (v: Point, factor: number): Point => ({ x: v.x * factor, y: v.y * factor })
export const dot = (a: Point, b: Point): number => a.x * b.x + a.y * b.y
/** Positive when `b` points to the left of `a`. */
export const cross = (a: Point, b: Point): number => a.x * b.y - a.y * b.x
/** Turned a quarter counter-clockwise. */
export const leftOf = (v: Point): Point => ({ x: -v.y, y: v.x })

export const along = (p: Point, dir: Point, distance: number): Point => ({
  x: p.x + dir.x * distance,
  y: p.y + dir.y * distance,
})

/** The vector at length 1; null when it has no direction. */
export function unit({ x, y }: Point): Point | null {
  const length = Math.hypot(x, y)
  return length > 0 && length < Infinity ? { x: x / length, y: y / length } : null
}

export const direction = (angle: number): Point => ({ x: Math.cos(angle), y: Math.sin(angle) })
export const angleOf = (from: Point, to: Point): number => Math.atan2(to.y - from.y, to.x - from.x)

/** The point on a circle at an angle. */
export function polar(c: Point, r: number, angle: number): Point {
  return { x: c.x + r * Math.cos(angle), y: c.y + r * Math.sin(angle) }
}
