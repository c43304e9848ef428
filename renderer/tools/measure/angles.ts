/** The angle between two straight pieces of a drawing, on the sides where they were picked. */
import { distToSegment } from '../../../src/core/geometry/intersect.ts'
import { angleAt } from '../../../src/core/geometry/measure.ts'
import { cross, minus } from '../../../src/core/geometry/vectors.ts'
import type { Entity, Point } from '../../../src/core/model/types.ts'

export interface PickedSegment {
  a: Point
  b: Point
  /** Where it was picked. */
  at: Point
}

/** The straight piece of a line or polyline that lies nearest to `at`; null when there is none. */
export function segmentAt(e: Entity, at: Point): PickedSegment | null {
  if (e.type === 'LINE') return { a: e.p1, b: e.p2, at }
  if (e.type !== 'LWPOLYLINE') return null
  const { vertices } = e
  let nearest: PickedSegment | null = null
  let least = Number.POSITIVE_INFINITY
  const count = e.closed ? vertices.length : vertices.length - 1
  for (let i = 0; i < count; i++) {
    const a = vertices[i]
    const b = vertices[(i + 1) % vertices.length]
    if (a.bulge) continue
    const distance = distToSegment(at, a, b)
    if (distance >= least) continue
    least = distance
    nearest = { a, b, at }
  }
  return nearest
}

export interface Angle {
  v: Point
  a: Point
  b: Point
}

/** The vertex, and a point on each ray; null for parallel segments. */
export function angleGeom(first: PickedSegment, second: PickedSegment): Angle | null {
  const along = minus(first.b, first.a)
  const other = minus(second.b, second.a)
  const turn = cross(along, other)
  const size = Math.hypot(along.x, along.y) * Math.hypot(other.x, other.y)
  if (!(Math.abs(turn) >= 1e-12 * size) || !size) return null
  const t = cross(minus(second.a, first.a), other) / turn
  const v = { x: first.a.x + along.x * t, y: first.a.y + along.y * t }
  return { v, a: sidePoint(v, first), b: sidePoint(v, second) }
}

function sidePoint(v: Point, { a, b, at }: PickedSegment): Point {
  const { x, y } = minus(b, a)
  const length = Math.hypot(x, y)
  const reach = ((at.x - v.x) * x + (at.y - v.y) * y) / length
  if (Math.abs(reach) > 1e-9 * length) {
    return { x: v.x + (x / length) * reach, y: v.y + (y / length) * reach }
  }
  const isFarther = Math.hypot(b.x - v.x, b.y - v.y) > Math.hypot(a.x - v.x, a.y - v.y)
  return isFarther ? b : a
}

/** In degrees, 0 to 180. */
export function angleBetween(first: PickedSegment, second: PickedSegment): number {
  const found = angleGeom(first, second)
  return found ? angleAt(found.v, found.a, found.b) : 0
}
