/** Center marks of circles and the axis between two lines, as the plain lines that draw them. */
import { defaultDimStyle } from '../model/dimensionStyles.ts'
import { CodedError } from '../model/errors.ts'
import type { DimensionStyle, Entity, LineEntity, Point } from '../model/types.ts'
import { dist, mid } from './matrix.ts'
import { along, cross, dot, minus, plus, unit } from './vectors.ts'

export type LineSegment = [Point, Point]

/** The size of a center mark in a dimension style: negative with lines out to the circle, 0 for none. */
export function dimCenOf(style?: DimensionStyle | null): number {
  const own = style?.DIMCEN
  const size =
    typeof own === 'number' && Number.isFinite(own) ? own : defaultDimStyle(style?.name).DIMCEN
  const scale = Number(style?.DIMSCALE)
  return Number(size) * (scale > 0 ? scale : 1)
}

const HALF_AXES: readonly Point[] = [
  { x: 1, y: 0 },
  { x: -1, y: 0 },
  { x: 0, y: 1 },
  { x: 0, y: -1 },
]

/** A cross and, with `ext`, a line on each side of it that ends just outside the circle. */
export function centerMarkSegs(c: Point, r: number, size: number, ext: boolean): LineSegment[] {
  const s = Math.abs(size)
  if (!(s > 0)) return []
  const [right, left, up, down] = HALF_AXES.map((axis) => along(c, axis, s))
  const mark: LineSegment[] = [
    [left, right],
    [down, up],
  ]
  if (!ext || !(r + s > 2 * s + 1e-9)) return mark
  return [
    ...mark,
    ...HALF_AXES.map((axis): LineSegment => [along(c, axis, 2 * s), along(c, axis, r + s)]),
  ]
}

export function dimCenterSegs(e: Entity, dimcen: number): LineSegment[] {
  if (e.type !== 'CIRCLE' && e.type !== 'ARC') {
    throw new CodedError('select an arc or a circle', 'NOTARC')
  }
  return centerMarkSegs(e.c, e.r, dimcen, dimcen < 0)
}

/** The line midway between two others, as long as both and longer by `ext` at each end. */
export function centerlineSeg(l1: LineEntity, l2: LineEntity, ext: number): LineSegment {
  const u1 = headingOf(l1)
  const u2 = headingOf(l2)
  const { o, u } = axisBetween(l1, u1, l2, u2)
  const reach = [l1.p1, l1.p2, l2.p1, l2.p2].map((p) => dot(minus(p, o), u))
  return [along(o, u, Math.min(...reach) - ext), along(o, u, Math.max(...reach) + ext)]
}

function headingOf({ p1, p2 }: LineEntity): Point {
  const heading = dist(p1, p2) > 1e-9 ? unit(minus(p2, p1)) : null
  if (!heading) throw new CodedError('the lines must have length', 'ZERO')
  return heading
}

function axisBetween(l1: LineEntity, u1: Point, l2: LineEntity, u2: Point): { o: Point; u: Point } {
  const between = minus(l2.p1, l1.p1)
  const sine = cross(u1, u2)
  if (Math.abs(sine) < 1e-9) {
    const foot = along(l2.p1, u2, -dot(between, u2))
    return { o: mid(l1.p1, foot), u: u1 }
  }
  const o = along(l1.p1, u1, cross(between, u2) / sine)
  /** From the crossing towards the line. */
  const outward = ({ p1, p2 }: LineEntity, u: Point): Point =>
    dot(minus(mid(p1, p2), o), u) < 0 ? { x: -u.x, y: -u.y } : u
  return { o, u: unit(plus(outward(l1, u1), outward(l2, u2))) ?? u1 }
}
