/** The segments of a polyline moved to one side, and what is asked of them to join them again. */
import { around, boxBetween, widened } from '../../../geometry/boxes.ts'
import { BoxRuns } from '../../../geometry/boxRuns.ts'
import { type CircularArc, dist, TAU } from '../../../geometry/matrix.ts'
import type { PolylineSegment } from '../../../geometry/polylineParams.ts'
import {
  arcArcIntersect,
  type Primitive,
  segArcIntersect,
  segSegIntersect,
} from '../../../geometry/primitives.ts'
import { leftOf, plus, polar, scaled } from '../../../geometry/vectors.ts'
import type { Box, Point, Vertex } from '../../../model/types.ts'

type Widths = Pick<Vertex, 'sw' | 'ew'>

/** Those of a segment's two ends, where it has its own. */
export const widthsOf = ({ sw, ew }: Vertex): Widths =>
  sw === undefined || ew === undefined ? {} : { sw, ew }

export function segmentBetween(
  a: Point,
  b: Point,
  arc: CircularArc | null,
  widths: Widths = {},
): PolylineSegment {
  const len = arc ? Math.abs(arc.sweep) * arc.r : dist(a, b)
  const [start, end] = [a, b].map(({ x, y }): Vertex => ({ x, y, bulge: 0 }))
  return { a: { ...start, ...widths }, b: end, bulge: 0, arc, len }
}

/** The segment moved to its left by `shift`; null for an arc that has vanished in its centre. */
export function movedAside(
  segment: PolylineSegment,
  shift: number,
  tolerance: number,
): PolylineSegment | null {
  const { a, b, arc } = segment
  if (!arc) {
    const aside = scaled(leftOf(heading(segment, 0)), shift)
    return segmentBetween(plus(a, aside), plus(b, aside), null, widthsOf(a))
  }
  const { c, a0, sweep } = arc
  const r = sweep > 0 ? arc.r - shift : arc.r + shift
  if (r <= tolerance) return null
  return segmentBetween(polar(c, r, a0), polar(c, r, a0 + sweep), { ...arc, r }, widthsOf(a))
}

/** The direction of travel. */
export function heading({ a, b, arc, len }: PolylineSegment, f: number): Point {
  if (!arc) return { x: (b.x - a.x) / len, y: (b.y - a.y) / len }
  const angle = arc.a0 + arc.sweep * f
  const turn = Math.sign(arc.sweep)
  return { x: -Math.sin(angle) * turn, y: Math.cos(angle) * turn }
}

/** Where the endless lines and whole circles of two segments cross. */
export function carrierCrossings(A: PolylineSegment, B: PolylineSegment): readonly Point[] {
  const circle = ({ c, r }: CircularArc): CircularArc => ({ c, r, a0: 0, sweep: TAU })
  if (A.arc && B.arc) return arcArcIntersect(circle(A.arc), circle(B.arc))
  if (A.arc) return segArcIntersect(B.a, B.b, A.arc, true, true)
  if (B.arc) return segArcIntersect(A.a, A.b, B.arc, true, true)
  const hit = segSegIntersect(A.a, A.b, B.a, B.b, true, true)
  return hit ? [hit] : []
}

export function boxOf({ a, b, arc }: PolylineSegment): Box {
  if (!arc) return boxBetween(a, b)
  const sweep = Math.abs(arc.sweep)
  if (sweep >= Math.PI) return around(arc.c, arc.r)
  return widened(boxBetween(a, b), arc.r * (1 - Math.cos(sweep / 2)))
}

export function runsOf(segments: readonly PolylineSegment[]): BoxRuns {
  const row = new Float64Array(4 * segments.length)
  segments.forEach((segment, i) => {
    const { minx, miny, maxx, maxy } = boxOf(segment)
    row.set([minx, miny, maxx, maxy], 4 * i)
  })
  return new BoxRuns(row)
}

export function primOf({ a, b, arc }: PolylineSegment): Primitive {
  if (!arc) return { k: 'seg', a, b }
  const { c, r, a0, sweep } = arc
  return { k: 'arc', c, r, a0: sweep < 0 ? a0 + sweep : a0, sweep: Math.abs(sweep) }
}
