/**
 * Splines as exact curves: everything that must not lose precision (cutting, joining, projecting,
 * crossing, offsetting) reads a SPLINE with `nurbsOf` and writes one with `splineEntity`.
 */
import { deepCopy } from '../../model/document.ts'
import type { Point, SplineEntity } from '../../model/types.ts'
import { clampedKnots } from '../matrix.ts'
import { MAX_DEGREE, type NurbsCurve } from './nurbsCurve.ts'
import { fitNurbs } from './nurbsFit.ts'

/** What a SPLINE and a spline edge of a hatch have in common. */
export type SplineShape = Pick<SplineEntity, 'degree' | 'ctrl' | 'knots' | 'weights' | 'fit'> &
  Partial<Pick<SplineEntity, 'closed' | 'startTan' | 'endTan'>>

/** The curve of a SPLINE; null when it has no usable shape. */
export function nurbsOf(e: SplineShape): NurbsCurve | null {
  const { ctrl } = e
  const n = ctrl?.length ?? 0
  if (n < 2) {
    if (!e.fit || e.fit.length < 2) return null
    return fitNurbs(e.fit, Boolean(e.closed), e.startTan, e.endTan)
  }
  const degree = Math.min(e.degree >= 1 ? Math.floor(e.degree) : 3, n - 1)
  if (degree > MAX_DEGREE) return null
  const U = e.knots?.length === n + degree + 1 ? [...e.knots] : clampedKnots(n, degree)
  if (!(U[n] > U[degree])) return null
  const weights = e.weights?.length === n ? e.weights : null
  const P = ctrl.map((point, i) => weighted(point, weights ? weights[i] : 1))
  return { p: degree, P, U, closed: Boolean(e.closed) }
}

/** A weight that can't be divided out again counts as none. */
function weighted(point: Point, weight: number): Point & { w: number } {
  const w = weight !== 0 && Number.isFinite(weight) ? weight : 1
  return { x: point.x * w, y: point.y * w, w }
}

/** A copy of `source` that holds the curve instead: same id, layer and so on, without fit points. */
export function splineEntity(
  source: SplineEntity,
  curve: NurbsCurve,
  closed = false,
): SplineEntity {
  const { parent: _parent, ...own } = source
  const first = curve.P[0].w
  const weights = curve.P.map((point) => point.w / first)
  return {
    ...(deepCopy(own) as SplineEntity),
    degree: curve.p,
    ctrl: curve.P.map(({ x, y, w }) => ({ x: x / w, y: y / w })),
    knots: [...curve.U],
    weights: weights.some((w) => Math.abs(w - 1) > 1e-14) ? weights : null,
    fit: [],
    closed,
  }
}
