/**
 * Rational B-spline curves: evaluation, derivatives, and exact cutting and joining by knot insertion.
 * Nothing here approximates; a piece of a curve is that curve.
 */
import type { Point } from '../../model/types.ts'
import { dist, roundOff } from '../matrix.ts'

/** A control point in homogeneous form: `x` and `y` are already multiplied by the weight `w`. */
interface WeightedPoint extends Point {
  w: number
}

interface ControlNet {
  p: number
  P: WeightedPoint[]
  U: number[]
}

/** A curve of degree `p` over the control points `P` and the knots `U`, on the domain U[p] to U[P.length]. */
export interface NurbsCurve extends ControlNet {
  /** What the SPLINE says of itself; `isClosed` tells whether it is true. */
  closed: boolean
  /** The nets of the first and second derivative, made when first needed. */
  _d?: [ControlNet, ControlNet]
}

/** Any exact curve, as the crossing, projection and arc-length code sees it. */
export interface CurveAdaptor {
  at(t: number): Point
  d1?(t: number): Point
  t0: number
  t1: number
  /** How many equal parameter steps follow the curve closely enough to find what lies on it. */
  n: number
  nu?: NurbsCurve
  /** Points between which all of the curve lies, where some are known. */
  hull?: readonly Point[]
}

/** Beyond this a degree is a damaged value: evaluation costs its square for every point. */
export const MAX_DEGREE = 25

export function domain(curve: NurbsCurve): [number, number] {
  return [curve.U[curve.p], curve.U[curve.P.length]]
}

/** The knot interval that holds `t`; with `left`, the one that ends at `t` when `t` is a knot. */
function span(p: number, U: readonly number[], n: number, t: number, left: boolean): number {
  let k: number
  if (t >= U[n]) {
    k = n - 1
    while (k > p && U[k] >= U[n]) k--
  } else if (t <= U[p]) {
    k = p
    while (k < n - 1 && U[k + 1] <= U[p]) k++
  } else {
    let low = p
    let high = n
    while (high - low > 1) {
      const middle = (low + high) >> 1
      if (U[middle] <= t) low = middle
      else high = middle
    }
    k = low
  }
  if (left) while (k > p && U[k] >= t) k--
  return k
}

const scratchX = new Float64Array(MAX_DEGREE + 1)
const scratchY = new Float64Array(MAX_DEGREE + 1)
const scratchW = new Float64Array(MAX_DEGREE + 1)

/** De Boor's recurrence on the span `k`; the homogeneous result goes into `out`. */
function deBoor(net: ControlNet, k: number, t: number, out: WeightedPoint): void {
  const { p, P, U } = net
  if (p < 0) {
    out.x = out.y = out.w = 0
    return
  }
  const first = k - p
  for (let j = 0; j <= p; j++) {
    const point = P[first + j]
    scratchX[j] = point.x
    scratchY[j] = point.y
    scratchW[j] = point.w
  }
  for (let r = 1; r <= p; r++) {
    for (let j = p; j >= r; j--) {
      const start = U[first + j]
      const length = U[k + 1 + j - r] - start
      const share = length === 0 ? 0 : (t - start) / length
      const rest = 1 - share
      scratchX[j] = rest * scratchX[j - 1] + share * scratchX[j]
      scratchY[j] = rest * scratchY[j - 1] + share * scratchY[j]
      scratchW[j] = rest * scratchW[j - 1] + share * scratchW[j]
    }
  }
  out.x = scratchX[p]
  out.y = scratchY[p]
  out.w = scratchW[p]
}

/** With `left`, the end of the span before `t`: it differs at corners and at the end of a piece. */
export function pointAt(curve: NurbsCurve, t: number, left = false): Point {
  const out = { x: 0, y: 0, w: 0 }
  deBoor(curve, span(curve.p, curve.U, curve.P.length, t, left), t, out)
  const w = out.w || 1
  return { x: out.x / w, y: out.y / w }
}

/** The points at `steps` + 1 evenly spaced parameters from `from` to `to`, both ends exact. */
export function samplePoints(curve: NurbsCurve, from: number, to: number, steps: number): Point[] {
  const points = new Array<Point>(steps + 1)
  const { p, U } = curve
  const n = curve.P.length
  const out = { x: 0, y: 0, w: 0 }
  let k = span(p, U, n, from, false)
  const last = span(p, U, n, to, true)
  for (let i = 0; i <= steps; i++) {
    const t = i === steps ? to : from + ((to - from) * i) / steps
    while (k < last && U[k + 1] <= t) k++
    deBoor(curve, k, t, out)
    const w = out.w || 1
    points[i] = { x: out.x / w, y: out.y / w }
  }
  return points
}

function derivativeNet(net: ControlNet): ControlNet {
  const { p, P, U } = net
  const points: WeightedPoint[] = []
  if (p < 1) return { p: -1, P: points, U: [] }
  for (let i = 0; i + 1 < P.length; i++) {
    const length = U[i + p + 1] - U[i + 1]
    const factor = length === 0 ? 0 : p / length
    points.push({
      x: factor * (P[i + 1].x - P[i].x),
      y: factor * (P[i + 1].y - P[i].y),
      w: factor * (P[i + 1].w - P[i].w),
    })
  }
  return { p: p - 1, P: points, U: U.slice(1, -1) }
}

/** Point, first and second derivative. */
export function derivsAt(
  curve: NurbsCurve,
  t: number,
  left = false,
): { p: Point; d1: Point; d2: Point } {
  if (!curve._d) {
    const first = derivativeNet(curve)
    curve._d = [first, derivativeNet(first)]
  }
  const k = span(curve.p, curve.U, curve.P.length, t, left)
  const a = { x: 0, y: 0, w: 0 }
  const a1 = { x: 0, y: 0, w: 0 }
  const a2 = { x: 0, y: 0, w: 0 }
  deBoor(curve, k, t, a)
  deBoor(curve._d[0], k - 1, t, a1)
  deBoor(curve._d[1], k - 2, t, a2)
  const w = a.w || 1
  const p = { x: a.x / w, y: a.y / w }
  const d1 = { x: (a1.x - a1.w * p.x) / w, y: (a1.y - a1.w * p.y) / w }
  const d2 = {
    x: (a2.x - 2 * a1.w * d1.x - a2.w * p.x) / w,
    y: (a2.y - 2 * a1.w * d1.y - a2.w * p.y) / w,
  }
  return { p, d1, d2 }
}

/** How many steps sample a spline of this many control points. */
export function splineSteps(controlPoints: number): number {
  return Math.min(4000, Math.max(64, 32 * controlPoints))
}

export function curveOfNurbs(curve: NurbsCurve): CurveAdaptor {
  const [t0, t1] = domain(curve)
  return {
    at: (t) => pointAt(curve, t),
    d1: (t) => derivsAt(curve, t).d1,
    t0,
    t1,
    n: splineSteps(curve.P.length),
    nu: curve,
    ...(curve.P.every(({ w }) => w > 0) && {
      hull: curve.P.map(({ x, y, w }) => ({ x: x / w, y: y / w })),
    }),
  }
}

/** Whether a curve flagged closed really comes back to its start. */
export function isClosed(curve: NurbsCurve): boolean {
  if (!curve.closed) return false
  const [t0, t1] = domain(curve)
  const start = pointAt(curve, t0)
  return dist(start, pointAt(curve, t1, true)) <= 1e-9 * (1 + size(curve)) + roundOff(start)
}

/** The diagonal of the box around the control points. */
function size(curve: NurbsCurve): number {
  let minx = Infinity
  let miny = Infinity
  let maxx = -Infinity
  let maxy = -Infinity
  for (const { x, y, w } of curve.P) {
    minx = Math.min(minx, x / w)
    miny = Math.min(miny, y / w)
    maxx = Math.max(maxx, x / w)
    maxy = Math.max(maxy, y / w)
  }
  return Math.hypot(maxx - minx, maxy - miny)
}

/** The knot that `u` stands for, or `u` itself: a cut beside a knot would leave a sliver of a span. */
function snapKnot(curve: NurbsCurve, u: number): number {
  const [t0, t1] = domain(curve)
  return curve.U.find((knot) => Math.abs(knot - u) <= 1e-10 * (t1 - t0)) ?? u
}

function multiplicity(U: readonly number[], u: number): number {
  let count = 0
  for (const knot of U) if (knot === u) count++
  return count
}

function blend(a: WeightedPoint, b: WeightedPoint, share: number): WeightedPoint {
  return {
    x: (1 - share) * a.x + share * b.x,
    y: (1 - share) * a.y + share * b.y,
    w: (1 - share) * a.w + share * b.w,
  }
}

/** Boehm's knot insertion: one more knot and control point, the same curve. */
function insertOnce(curve: NurbsCurve, u: number): NurbsCurve {
  const { p, P, U } = curve
  const present = multiplicity(U, u)
  let k = U.length - 1
  while (k > 0 && U[k] > u) k--
  const blended: WeightedPoint[] = []
  for (let i = k - p + 1; i <= k - present; i++) {
    blended.push(blend(P[i - 1], P[i], (u - U[i]) / (U[i + p] - U[i])))
  }
  const points = [...P.slice(0, k - p + 1), ...blended, ...P.slice(k - present)]
  return { p, P: points, U: [...U.slice(0, k + 1), u, ...U.slice(k + 1)], closed: curve.closed }
}

function insertTo(curve: NurbsCurve, u: number, wanted: number): NurbsCurve {
  let result = curve
  for (let m = multiplicity(curve.U, u); m < wanted; m++) result = insertOnce(result, u)
  return result
}

/** The exact piece from `a` to `b`, with the parameters of the whole. */
export function subCurve(curve: NurbsCurve, a: number, b: number): NurbsCurve {
  const { p } = curve
  const start = snapKnot(curve, a)
  let cut = insertTo(curve, start, p)
  const end = snapKnot(cut, b)
  cut = insertTo(cut, end, p)
  const lastOfStart = cut.U.lastIndexOf(start)
  const firstOfEnd = cut.U.indexOf(end)
  const ends = new Array<number>(p + 1)
  return {
    p,
    P: cut.P.slice(lastOfStart - p, firstOfEnd).map((point) => ({ ...point })),
    U: [...ends.fill(start), ...cut.U.slice(lastOfStart + 1, firstOfEnd), ...ends.fill(end)],
    closed: false,
  }
}

/** One curve out of two of the same degree, the second starting where the first ends. */
export function joinCurves(A: NurbsCurve, B: NurbsCurve): NurbsCurve {
  const { p } = A
  const shift = A.U[A.U.length - 1] - B.U[0]
  const scale = A.P[A.P.length - 1].w / B.P[0].w
  return {
    p,
    P: [
      ...A.P.map((point) => ({ ...point })),
      ...B.P.slice(1).map(({ x, y, w }) => ({ x: x * scale, y: y * scale, w: w * scale })),
    ],
    U: [...A.U.slice(0, -1), ...B.U.slice(p + 1).map((knot) => knot + shift)],
    closed: false,
  }
}

/** A straight piece from `a` to `b` at even speed, on the parameters from `u` to `u` + `du`. */
export function lineNurbs(a: Point, b: Point, p: number, u = 0, du = 1): NurbsCurve {
  const points: WeightedPoint[] = []
  for (let i = 0; i <= p; i++) {
    const share = i / p
    points.push({ x: a.x * (1 - share) + b.x * share, y: a.y * (1 - share) + b.y * share, w: 1 })
  }
  const U = new Array<number>(2 * p + 2).fill(u).fill(u + du, p + 1)
  return { p, P: points, U, closed: false }
}

/** The piece from `a` to `b`; on a closed curve `b` may lie past the end, and the piece runs on through the seam. */
export function slice(curve: NurbsCurve, a: number, b: number): NurbsCurve {
  const [t0, t1] = domain(curve)
  const period = t1 - t0
  const tiny = 1e-12 * period
  if (b <= t1 + tiny) return subCurve(curve, a, Math.min(b, t1))
  const wrapped = b - period
  if (a >= t1 - tiny) return subCurve(curve, Math.max(t0, a - period), wrapped)
  if (wrapped <= t0 + tiny) return subCurve(curve, a, t1)
  return joinCurves(subCurve(curve, a, t1), subCurve(curve, t0, wrapped))
}
