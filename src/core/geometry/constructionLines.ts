/** Endless lines made from others: halving an angle, or parallel to something straight. */
import type { Entity, Point, PolylineEntity } from '../model/types.ts'
import { distToSegment } from './intersect.ts'
import { STRAIGHT_BULGE } from './matrix.ts'
import { leftOf, minus, plus, unit } from './vectors.ts'

const NO_LENGTH = 1e-12

export interface StraightLine {
  p: Point
  /** A unit vector. */
  dir: Point
}

/** The direction that halves the angle at `vertex`; null when a leg has no length. */
export function bisectorDir(vertex: Point, start: Point, end: Point): Point | null {
  const a = unit(minus(start, vertex))
  const b = unit(minus(end, vertex))
  if (!a || !b) return null
  const between = plus(a, b)
  // Opposite legs cancel out but for rounding.
  return Math.hypot(between.x, between.y) > NO_LENGTH ? unit(between) : leftOf(a)
}

/** The line along an entity, of a polyline along its segment nearest to `at`; null when that isn't straight. */
export function lineOf(e: Entity | null | undefined, at?: Point): StraightLine | null {
  switch (e?.type) {
    case 'LINE':
      return straight(e.p1, minus(e.p2, e.p1))
    case 'XLINE':
    case 'RAY':
      return straight(e.p, e.dir)
    case 'LWPOLYLINE':
      return at ? segmentLine(e, at) : null
    default:
      return null
  }
}

function straight(p: Point, vector: Point): StraightLine | null {
  const dir = unit(vector)
  return dir && { p: { x: p.x, y: p.y }, dir }
}

function segmentLine({ vertices, closed }: PolylineEntity, at: Point): StraightLine | null {
  const count = closed ? vertices.length : vertices.length - 1
  let nearest = Infinity
  let line: StraightLine | null = null
  for (let i = 0; i < count; i++) {
    const a = vertices[i]
    const b = vertices[(i + 1) % vertices.length]
    const chord = straight(a, minus(b, a))
    const distance = distToSegment(at, a, b)
    if (!chord || distance >= nearest) continue
    nearest = distance
    line = Math.abs(a.bulge) > STRAIGHT_BULGE ? null : chord
  }
  return line
}

/** The parallel on the side of a point; null when that lies on the line itself. */
export function offsetXline(
  { p, dir }: StraightLine,
  distance: number,
  side: Point,
): StraightLine | null {
  const height = dir.x * (side.y - p.y) - dir.y * (side.x - p.x)
  if (!(Math.abs(height) > NO_LENGTH)) return null
  const d = height > 0 ? distance : -distance
  return { p: { x: p.x - dir.y * d, y: p.y + dir.x * d }, dir }
}
