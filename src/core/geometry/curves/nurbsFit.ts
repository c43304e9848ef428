/** Curves made to pass through points: interpolating cubics, and the offset of a spline within a tolerance. */
import { CodedError } from '../../model/errors.ts'
import type { Point } from '../../model/types.ts'
import { dist } from '../matrix.ts'
import { unit } from '../vectors.ts'
import { derivsAt, domain, joinCurves, lineNurbs, type NurbsCurve, pointAt } from './nurbsCurve.ts'

/** The four cubic basis functions that are not zero on the span `k`, at `t`. */
function basis3(U: readonly number[], k: number, t: number): [number, number, number, number] {
  const values: [number, number, number, number] = [1, 0, 0, 0]
  for (let degree = 1; degree <= 3; degree++) {
    let carried = 0
    for (let r = 0; r < degree; r++) {
      const right = U[k + r + 1] - t
      const left = t - U[k + 1 - degree + r]
      const share = right + left === 0 ? 0 : values[r] / (right + left)
      values[r] = carried + right * share
      carried = left * share
    }
    values[degree] = carried
  }
  return values
}

/**
 * The cubic through every point of `Q` at the strictly rising parameters `u`, smooth to the second
 * derivative, leaving and arriving with the derivatives `D0` and `Dm`.
 */
export function interpolateCubic(
  Q: readonly Point[],
  u: readonly number[],
  D0: Point,
  Dm: Point,
): NurbsCurve {
  const m = Q.length - 1
  const U = [u[0], u[0], u[0], ...u, u[m], u[m], u[m]]
  // Relative to the first point, so that a curve far from the origin is solved as well as one near it.
  const origin = Q[0]
  const end = { x: Q[m].x - origin.x, y: Q[m].y - origin.y }
  const first = (u[1] - u[0]) / 3
  const last = (u[m] - u[m - 1]) / 3
  const x = new Float64Array(m + 3)
  const y = new Float64Array(m + 3)
  x[1] = first * D0.x
  y[1] = first * D0.y
  x[m + 1] = end.x - last * Dm.x
  y[m + 1] = end.y - last * Dm.y
  x[m + 2] = end.x
  y[m + 2] = end.y

  // Row k: below * P[k] + diagonal * P[k+1] + above * P[k+2] = Q[k], eliminated downwards. The known
  // P[1] needs no special case: it enters the first row as if it had been eliminated already.
  const factor = new Float64Array(m + 2)
  for (let k = 1; k < m; k++) {
    const [below, diagonal, above] = basis3(U, k + 3, u[k])
    const pivot = diagonal - below * factor[k]
    x[k + 1] = (Q[k].x - origin.x - below * x[k]) / pivot
    y[k + 1] = (Q[k].y - origin.y - below * y[k]) / pivot
    factor[k + 1] = above / pivot
  }
  for (let i = m; i >= 2; i--) {
    x[i] -= factor[i] * x[i + 1]
    y[i] -= factor[i] * y[i + 1]
  }
  const P = Array.from(x, (_, i) => ({ x: origin.x + x[i], y: origin.y + y[i], w: 1 }))
  P[m + 2] = { x: Q[m].x, y: Q[m].y, w: 1 }
  return { p: 3, P, U, closed: false }
}

/** The curve that a SPLINE with fit points only stands for, or null when they have no extent. */
export function fitNurbs(
  fit: readonly Point[],
  closed: boolean,
  startTan?: Point,
  endTan?: Point,
): NurbsCurve | null {
  const Q: Point[] = []
  for (const p of fit) {
    const before = Q[Q.length - 1]
    if (before && dist(before, p) <= 1e-12 * (1 + Math.abs(p.x) + Math.abs(p.y))) continue
    Q.push(p)
  }
  if (Q.length < 2) return null
  if (closed && dist(Q[0], Q[Q.length - 1]) > 1e-12) Q.push({ x: Q[0].x, y: Q[0].y })

  const m = Q.length - 1
  const u = [0]
  for (let i = 1; i <= m; i++) u.push(u[i - 1] + (dist(Q[i - 1], Q[i]) || 1e-9))
  const chord = (i: number): Point => {
    const length = u[i + 1] - u[i]
    return { x: (Q[i + 1].x - Q[i].x) / length, y: (Q[i + 1].y - Q[i].y) / length }
  }
  /** What the parabola through three points has at an end: `near` and `far` are the chords from there. */
  const bessel = (near: Point, nearLength: number, far: Point, farLength: number): Point => {
    const whole = nearLength + farLength
    return {
      x: ((whole + nearLength) * near.x - nearLength * far.x) / whole,
      y: ((whole + nearLength) * near.y - nearLength * far.y) / whole,
    }
  }

  let start = chord(0)
  let end = chord(m - 1)
  if (m >= 2) {
    const h0 = u[1] - u[0]
    const hm = u[m] - u[m - 1]
    if (closed) {
      const seam = {
        x: (h0 * end.x + hm * start.x) / (h0 + hm),
        y: (h0 * end.y + hm * start.y) / (h0 + hm),
      }
      start = seam
      end = seam
    } else {
      const afterStart = chord(1)
      const beforeEnd = chord(m - 2)
      start = bessel(start, h0, afterStart, u[2] - u[1])
      end = bessel(end, hm, beforeEnd, u[m - 1] - u[m - 2])
    }
  }
  if (!closed) {
    start = (startTan && unit(startTan)) ?? start
    end = (endTan && unit(endTan)) ?? end
  }
  return { ...interpolateCubic(Q, u, start, end), closed }
}

/** The exact point beside the curve at one parameter, and its derivative. */
function offsetAt(curve: NurbsCurve, t: number, d: number, left: boolean): { p: Point; d1: Point } {
  const { p, d1, d2 } = derivsAt(curve, t, left)
  const speed = Math.hypot(d1.x, d1.y)
  if (!(speed > 0)) {
    throw new CodedError(
      'Not supported yet: offset of a spline with a zero-length tangent',
      'UNSUPPORTED',
    )
  }
  const curvature = (d1.x * d2.y - d1.y * d2.x) / speed ** 3
  const stretch = 1 - d * curvature
  return {
    p: { x: p.x - (d * d1.y) / speed, y: p.y + (d * d1.x) / speed },
    d1: { x: d1.x * stretch, y: d1.y * stretch },
  }
}

const OFFSET_PASSES = 16
const OFFSET_PARAMETERS = 4000

/** The offset of a stretch without corners, refined where it strays by more than `tol`. */
function offsetPiece(curve: NurbsCurve, a: number, b: number, d: number, tol: number): NurbsCurve {
  const knots = [a, ...new Set(curve.U.filter((knot) => knot > a && knot < b)), b]
  let u = [a]
  for (let i = 1; i < knots.length; i++) {
    for (let j = 1; j <= 4; j++) {
      u.push(j === 4 ? knots[i] : knots[i - 1] + ((knots[i] - knots[i - 1]) * j) / 4)
    }
  }
  const start = offsetAt(curve, a, d, false).d1
  const end = offsetAt(curve, b, d, true).d1
  for (let pass = 1; ; pass++) {
    const Q = u.map((t, i) => offsetAt(curve, t, d, i === u.length - 1).p)
    const fit = interpolateCubic(Q, u, start, end)
    if (pass === OFFSET_PASSES || u.length >= OFFSET_PARAMETERS) return fit
    const refined = [a]
    for (let i = 1; i < u.length; i++) {
      const from = u[i - 1]
      const length = u[i] - from
      const strays = [0.25, 0.5, 0.75].some((share) => {
        const t = from + length * share
        return dist(offsetAt(curve, t, d, false).p, pointAt(fit, t)) > tol
      })
      if (strays) refined.push(from + length / 2)
      refined.push(u[i])
    }
    if (refined.length === u.length) return fit
    u = refined
  }
}

/** Joins two offset pieces, with a straight piece between them where the source has a corner. */
function bridge(A: NurbsCurve, B: NurbsCurve, tol: number): NurbsCurve {
  const from = A.P[A.P.length - 1]
  const to = B.P[0]
  const gap = dist(from, to)
  if (gap <= tol) return joinCurves(A, { ...B, P: [{ ...from }, ...B.P.slice(1)] })
  return joinCurves(joinCurves(A, lineNurbs(from, to, 3, A.U[A.U.length - 1], gap)), B)
}

/** The curve at distance `d`, left of the direction of travel when positive, as a cubic within `tol`. */
export function offsetNurbs(curve: NurbsCurve, d: number, tol: number): NurbsCurve {
  const [t0, t1] = domain(curve)
  const corners = new Set(
    curve.U.filter((knot, i, U) => knot > t0 && knot < t1 && U[i + curve.p - 1] === knot),
  )
  const breaks = [t0, ...corners, t1]
  let result = offsetPiece(curve, breaks[0], breaks[1], d, tol)
  for (let i = 2; i < breaks.length; i++) {
    result = bridge(result, offsetPiece(curve, breaks[i - 1], breaks[i], d, tol), tol)
  }
  return result
}
