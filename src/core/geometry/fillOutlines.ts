/** A hatch lies along the curve that it fills. Its chords cross that everywhere, and nobody means such crossings. */
import type { Entity, Point } from '../model/types.ts'
import { nearestOnPrimitive } from './intersect.ts'
import { dist } from './matrix.ts'
import type { Primitive } from './primitives.ts'
import { cross, direction, dot, minus } from './vectors.ts'

/** An entity with its outline, or what lies near the place in question. */
export interface Outlined {
  e: Entity
  pieces: readonly Primitive[]
}

/** The sine of the angle up to which two outlines run along each other: from chord to chord, a curve turns by less. */
const ALONG = 0.15

const STRAIGHT: ReadonlySet<Entity['type']> = new Set(['LINE', 'XLINE', 'RAY'])

export function runsAlongFill(a: Outlined, b: Outlined, p: Point): boolean {
  const types = [a.e.type, b.e.type]
  if (!types.includes('HATCH') || types.some((type) => STRAIGHT.has(type))) return false
  const [A, B] = [a, b].map(({ pieces }) => wayAt(pieces, p))
  return cross(A, B) ** 2 <= ALONG ** 2 * dot(A, A) * dot(B, B)
}

/** Which way the piece runs that comes nearest to `p`. */
function wayAt(pieces: readonly Primitive[], p: Point): Point {
  let least = Infinity
  let way = direction(0)
  for (const piece of pieces) {
    const q = nearestOnPrimitive(piece, p)
    const distance = dist(q, p)
    if (distance >= least) continue
    least = distance
    way = piece.k === 'seg' ? minus(piece.b, piece.a) : { x: piece.c.y - q.y, y: q.x - piece.c.x }
  }
  return way
}
