/** DIVIDE and MEASUREPOINTS: places at even distances along a curve, and the points or blocks put there. */
import { instantiate } from '../../blocks/attributes.ts'
import {
  byLength,
  type CurveByLength,
  directionOf,
  polylineByLength,
} from '../../geometry/curves/arcLength.ts'
import { nurbsOf } from '../../geometry/curves/nurbs.ts'
import { curveOfNurbs, derivsAt, isClosed } from '../../geometry/curves/nurbsCurve.ts'
import {
  ccwSweep,
  DEG,
  dist,
  ellipseAxes,
  ellipsePoint,
  normAngle,
  TAU,
} from '../../geometry/matrix.ts'
import { ellipseFull } from '../../geometry/polylineParams.ts'
import { along, minus, plus, polar, scaled } from '../../geometry/vectors.ts'
import { type HeadOptions, makePoint } from '../../model/entities.ts'
import { CodedError } from '../../model/errors.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type { Block, EllipseEntity, Entity, Point, SplineEntity } from '../../model/types.ts'
import { ccwTan, geometryError, unsupportedError } from './editSets.ts'

/** The most objects that one command places, and parts it makes. */
export const DIVIDE_MAX = 32767

const NO_CURVE = 1e-12

export interface DivisibleCurve extends CurveByLength {
  closed: boolean
}

export interface Station {
  p: Point
  /** The direction of the curve, in radians. */
  angle: number
}

export function curveOf(e: Entity): DivisibleCurve {
  switch (e.type) {
    case 'LINE': {
      const d = directionOf(minus(e.p2, e.p1))
      const len = dist(e.p1, e.p2)
      return { len, closed: false, at: (s) => ({ p: along(e.p1, d, s), d }) }
    }
    case 'ARC': {
      const a0 = e.a0 * DEG
      const sweep = ccwSweep(a0, e.a1 * DEG)
      return { ...turnByLength(e.c, e.r, a0, sweep), closed: sweep >= TAU }
    }
    case 'CIRCLE':
      return { ...turnByLength(e.c, e.r, 0, TAU), closed: true }
    case 'LWPOLYLINE':
      return polylineByLength(e)
    case 'ELLIPSE':
      return ellipseByLength(e)
    case 'SPLINE':
      return splineByLength(e)
    default:
      throw unsupportedError(`cannot divide or measure a ${e.type}`, notPossibleWith(e.type))
  }
}

function turnByLength(c: Point, r: number, a0: number, sweep: number): CurveByLength {
  return {
    len: r * sweep,
    at(s) {
      const angle = a0 + s / r
      return { p: polar(c, r, angle), d: ccwTan(angle) }
    },
  }
}

function ellipseByLength(e: EllipseEntity): DivisibleCurve {
  const closed = ellipseFull(e)
  const t0 = closed ? 0 : normAngle(e.a0)
  const sweep = closed ? TAU : ccwSweep(t0, normAngle(e.a1))
  const { u, v } = ellipseAxes(e)
  const curve = byLength({
    at: (t) => ellipsePoint(e, t),
    d1: (t) => plus(scaled(u, -Math.sin(t)), scaled(v, Math.cos(t))),
    t0,
    t1: t0 + sweep,
    n: Math.ceil((256 * sweep) / TAU),
  })
  return { ...curve, closed }
}

function splineByLength(e: SplineEntity): DivisibleCurve {
  const curve = nurbsOf(e)
  if (!curve) throw geometryError('the spline has no shape')
  const d1 = (t: number) => derivsAt(curve, t).d1
  // Many letters end where they begin without being flagged closed.
  const closed = isClosed({ ...curve, closed: true })
  return { ...byLength({ ...curveOfNurbs(curve), d1 }), closed }
}

const rangeError = (message: string) => new CodedError(message, 'RANGE')

function measurable(e: Entity): DivisibleCurve {
  const curve = curveOf(e)
  if (!(curve.len > NO_CURVE)) throw geometryError('the object has no length')
  return curve
}

function stationAt(curve: CurveByLength, s: number): Station {
  const { p, d } = curve.at(s)
  return { p, angle: Math.atan2(d.y, d.x) }
}

/** The places between `n` equal parts; on a closed curve also its start. */
export function divideStations(e: Entity, n: number): Station[] {
  if (!(Number.isInteger(n) && n >= 2 && n <= DIVIDE_MAX)) {
    throw rangeError(`the number of segments must be 2 to ${DIVIDE_MAX}`)
  }
  const curve = measurable(e)
  const first = curve.closed ? 0 : 1
  return Array.from({ length: n - first }, (_, i) =>
    stationAt(curve, (curve.len * (i + first)) / n),
  )
}

/** Every `seg` from the end nearer to `pick`, never at an end itself; a closed curve is read from its start. */
export function measureStations(e: Entity, seg: number, pick: Point | null = null): Station[] {
  if (!(seg > 0)) throw rangeError('the segment length must be greater than 0')
  const curve = measurable(e)
  const { len, closed } = curve
  const count = Math.ceil(len / seg - 1e-9) - 1
  if (count > DIVIDE_MAX) {
    throw rangeError(`that length would place more than ${DIVIDE_MAX} objects`)
  }
  const isBackwards =
    !closed && pick !== null && dist(pick, curve.at(len).p) < dist(pick, curve.at(0).p)
  return Array.from({ length: Math.max(0, count) }, (_, i) => {
    const s = (i + 1) * seg
    return stationAt(curve, isBackwards ? len - s : s)
  })
}

export interface PlacingOptions {
  props?: HeadOptions
  /** Put in place of points. */
  block?: Block | null
  /** Whether blocks turn with the curve. */
  align?: boolean
}

export function placeAt(stations: readonly Station[], options: PlacingOptions = {}): Entity[] {
  const { props, block, align = true } = options
  return stations.map(({ p, angle }) =>
    block ? instantiate(block, p, { ...props, rot: align ? angle / DEG : 0 }) : makePoint(p, props),
  )
}
