/**
 * The numbers of plane geometry: affine matrices, points, angles and counter-clockwise sweeps, the
 * bulge of polyline arcs, the axes of ellipses, and boxes. Angles are in radians; null is the empty box.
 */
import type { Box, Entity, Matrix, Point } from '../model/types.ts'

/** Degrees times DEG are radians. */
export const DEG = Math.PI / 180
export const TAU = 2 * Math.PI
/** The general tolerance for lengths and determinants, whatever the size of the drawing. */
export const EPS = 1e-9
export const IDENTITY: Matrix = Object.freeze([1, 0, 0, 1, 0, 0] as const)

/** A circular arc from the angle `a0` through `sweep`, which is positive counter-clockwise. */
export interface CircularArc {
  c: Point
  r: number
  a0: number
  sweep: number
}

/** What an ELLIPSE and an elliptical hatch edge have in common. */
export interface EllipseShape {
  c: Point
  major: Point
  ratio: number
  a0?: number
  a1?: number
}

/** The matrix that applies `b` first, then `a`. */
export function compose(a: Matrix, b: Matrix): Matrix {
  return [
    a[0] * b[0] + a[2] * b[1],
    a[1] * b[0] + a[3] * b[1],
    a[0] * b[2] + a[2] * b[3],
    a[1] * b[2] + a[3] * b[3],
    a[0] * b[4] + a[2] * b[5] + a[4],
    a[1] * b[4] + a[3] * b[5] + a[5],
  ]
}

export function apply(m: Matrix, p: Point): Point {
  return { x: m[0] * p.x + m[2] * p.y + m[4], y: m[1] * p.x + m[3] * p.y + m[5] }
}

/** Maps a direction or distance: the translation has no part in it. */
export function applyVec(m: Matrix, v: Point): Point {
  return { x: m[0] * v.x + m[2] * v.y, y: m[1] * v.x + m[3] * v.y }
}

export function det(m: Matrix): number {
  return m[0] * m[3] - m[1] * m[2]
}

export function translation(dx: number, dy: number): Matrix {
  return [1, 0, 0, 1, dx, dy]
}

export function isTranslation([a, b, c, d]: Matrix): boolean {
  return a === 1 && b === 0 && c === 0 && d === 1
}

/** A counter-clockwise turn about a centre. */
export function rotation(rad: number, cx = 0, cy = 0): Matrix {
  const co = Math.cos(rad)
  const si = Math.sin(rad)
  return [co, si, -si, co, cx - co * cx + si * cy, cy - si * cx - co * cy]
}

export function scaling(sx: number, sy = sx, cx = 0, cy = 0): Matrix {
  return [sx, 0, 0, sy, cx - sx * cx, cy - sy * cy]
}

/** The reflection about the line through two points; equal points mirror about the horizontal. */
export function mirrorLine(p1: Point, p2: Point): Matrix {
  const angle = Math.atan2(p2.y - p1.y, p2.x - p1.x)
  const co = Math.cos(2 * angle)
  const si = Math.sin(2 * angle)
  return [co, si, si, -co, p1.x - (co * p1.x + si * p1.y), p1.y - (si * p1.x - co * p1.y)]
}

export function invert(m: Matrix): Matrix {
  const determinant = det(m)
  if (Math.abs(determinant) < EPS) throw new Error('singular matrix')
  const a = m[3] / determinant
  const b = -m[1] / determinant
  const c = -m[2] / determinant
  const d = m[0] / determinant
  return [a, b, c, d, -(a * m[4] + c * m[5]), -(b * m[4] + d * m[5])]
}

/** Whether the matrix turns, mirrors and scales evenly, so that circles stay circles. */
export function isSimilarity(m: Matrix, tol = 1e-9): boolean {
  const l1 = Math.hypot(m[0], m[1])
  const l2 = Math.hypot(m[2], m[3])
  const dot = m[0] * m[2] + m[1] * m[3]
  return (
    Math.abs(l1 - l2) <= tol * Math.max(l1, l2, 1) && Math.abs(dot) <= tol * Math.max(l1 * l2, 1)
  )
}

/** The one factor by which radii, heights and widths grow. */
export function matScale(m: Matrix): number {
  return Math.sqrt(Math.abs(det(m)))
}

/** The angle through which the x axis is turned. */
export function linearAngle(m: Matrix): number {
  return Math.atan2(m[1], m[0])
}

/** How far rounding may move a point computed at this place: far from the origin doubles are coarser. */
export function roundOff(p: Point): number {
  return 1e-14 * Math.max(Math.abs(p.x), Math.abs(p.y))
}

/** Points nearer to each other than this are one. */
export const SAME_PLACE = 1e-12

export function dist(a: Point, b: Point): number {
  // Several times as fast as Math.hypot, which guards against numbers no drawing has.
  const dx = b.x - a.x
  const dy = b.y - a.y
  return Math.sqrt(dx * dx + dy * dy)
}

export function mid(a: Point, b: Point): Point {
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
}

/** The angle brought into [0, 2π). */
export function normAngle(a: number): number {
  if (a >= 0 && a < TAU) return a
  const rest = a % TAU
  return rest < 0 ? rest + TAU : rest
}

/** The angle in degrees brought into [0, 360); one that lies there already stays exactly what it is. */
export function inTurn(degrees: number): number {
  if (degrees >= 0 && degrees < 360) return degrees + 0
  const rest = degrees % 360
  return rest < 0 ? (rest + 360) % 360 : rest + 0
}

/** The counter-clockwise way from `a0` to `a1`, in (0, 2π]: equal angles are a full turn. */
export function ccwSweep(a0: number, a1: number): number {
  const sweep = normAngle(a1 - a0)
  return sweep < 1e-12 ? TAU : sweep
}

/** Whether an angle lies on a counter-clockwise sweep, both ends included within a rounding. */
export function onSweep(a: number, a0: number, sweep: number): boolean {
  const travelled = normAngle(a - a0)
  return travelled <= sweep + 1e-9 || travelled >= TAU - 1e-9
}

/** A vertex whose bulge is smaller starts a straight segment. */
export const STRAIGHT_BULGE = 1e-12

/** The arc of a bulged polyline segment. Needs a bulge other than 0 and two distinct ends. */
export function bulgeToArc(p1: Point, p2: Point, bulge: number): CircularArc {
  const dx = p2.x - p1.x
  const dy = p2.y - p1.y
  const d = Math.sqrt(dx * dx + dy * dy)
  // How far the centre lies left of the chord, as a share of its length.
  const height = (1 - bulge * bulge) / (4 * bulge)
  const c = {
    x: (p1.x + p2.x) / 2 - dy * height,
    y: (p1.y + p2.y) / 2 + dx * height,
  }
  return {
    c,
    r: (d * (1 + bulge * bulge)) / (4 * Math.abs(bulge)),
    // From the chord rather than from the centre, whose last digits are gone far from the origin.
    a0: Math.atan2(0 - dy / 2 - dx * height, 0 - dx / 2 + dy * height),
    sweep: 4 * Math.atan(bulge),
  }
}

export function arcToBulge(sweep: number): number {
  return Math.tan(sweep / 4)
}

/** Files hold no ellipses that are flatter, by the ratio of their axes. */
export const LEAST_RATIO = 1e-6

/** The half axes as vectors from the centre; the minor one lies counter-clockwise of the major. */
export function ellipseAxes(e: Pick<EllipseShape, 'major' | 'ratio'>): { u: Point; v: Point } {
  return {
    u: { x: e.major.x, y: e.major.y },
    v: { x: -e.major.y * e.ratio, y: e.major.x * e.ratio },
  }
}

/** The parameter of the point of an ellipse that lies in a direction, both counted from the main axis. */
export function parameterTowards(angle: number, ratio: number): number {
  return stretchedAngle(angle, Math.abs(ratio), Math.sign(ratio))
}

/** The direction in which a parameter's point lies. */
export function directionAt(parameter: number, ratio: number): number {
  return stretchedAngle(parameter, 1, ratio)
}

function stretchedAngle(angle: number, x: number, y: number): number {
  const turns = Math.round(angle / TAU) * TAU
  const rest = angle - turns
  return turns + Math.atan2(y * Math.sin(rest), x * Math.cos(rest))
}

export function ellipsePoint(e: Pick<EllipseShape, 'c' | 'major' | 'ratio'>, t: number): Point {
  const co = Math.cos(t)
  const si = Math.sin(t) * e.ratio
  return {
    x: e.c.x + e.major.x * co - e.major.y * si,
    y: e.c.y + e.major.y * co + e.major.x * si,
  }
}

/** Uniform knots that make a spline of `n` control points start and end on the outer ones. */
export function clampedKnots(n: number, degree: number): number[] {
  const knots = new Array<number>(n + degree + 1)
  for (let i = 0; i < knots.length; i++) knots[i] = Math.min(Math.max(0, i - degree), n - degree)
  return knots
}

/** Whether the entity has no end on at least one side. */
export function isInfinite(e: Pick<Entity, 'type'>): boolean {
  return e.type === 'XLINE' || e.type === 'RAY'
}

/** Widens the box in place; starts a new one from null. */
export function growBox(b: Box | null, p: Point): Box {
  if (!b) return { minx: p.x, miny: p.y, maxx: p.x, maxy: p.y }
  if (p.x < b.minx) b.minx = p.x
  if (p.y < b.miny) b.miny = p.y
  if (p.x > b.maxx) b.maxx = p.x
  if (p.y > b.maxy) b.maxy = p.y
  return b
}

export function boxOfPoints(pts: Iterable<Point>): Box | null {
  let box: Box | null = null
  for (const p of pts) box = growBox(box, p)
  return box
}

/** The smallest box around both. With `b` empty that is `a` itself: growing the result grows `a`. */
export function unionBox(a: Box | null, b: Box | null): Box | null {
  if (!a) return b && { minx: b.minx, miny: b.miny, maxx: b.maxx, maxy: b.maxy }
  if (!b) return a
  return {
    minx: Math.min(a.minx, b.minx),
    miny: Math.min(a.miny, b.miny),
    maxx: Math.max(a.maxx, b.maxx),
    maxy: Math.max(a.maxy, b.maxy),
  }
}

/** The corners of a box, counter-clockwise from the lower left. */
export function cornersOf({ minx, miny, maxx, maxy }: Box): Point[] {
  return [
    { x: minx, y: miny },
    { x: maxx, y: miny },
    { x: maxx, y: maxy },
    { x: minx, y: maxy },
  ]
}
