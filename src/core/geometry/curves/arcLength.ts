/** Curves read by the length travelled along them. */
import type { Point, PolylineEntity } from '../../model/types.ts'
import { EPS } from '../matrix.ts'
import { closedLoop } from '../measure.ts'
import { type PolylineSegment, plSegs, segPoint } from '../polylineParams.ts'
import { unit } from '../vectors.ts'
import { integral } from './integral.ts'
import type { CurveAdaptor } from './nurbsCurve.ts'

export interface CurveByLength {
  len: number
  /** The point at a distance from the start, and the unit direction of travel there. */
  at(s: number): { p: Point; d: Point }
}

/** Lines of no length run to the right. */
const NO_DIRECTION: Point = { x: 1, y: 0 }

export function directionOf(v: Point): Point {
  return unit(v) ?? { ...NO_DIRECTION }
}

/**
 * Of two segments that meet, the first gives the direction; one without length never does. An outline is closed, too,
 * when it ends on its first corner.
 */
export function polylineByLength(
  e: Pick<PolylineEntity, 'vertices' | 'closed'>,
): CurveByLength & { closed: boolean } {
  const loop = closedLoop(e.vertices, e.closed)
  const closed = loop !== null
  const segments = plSegs({ vertices: [...(loop ?? e.vertices)], closed }).filter(
    (segment) => segment.len > EPS,
  )
  let len = 0
  const ends = segments.map((segment) => {
    len += segment.len
    return len
  })
  const slack = 1e-12 * (1 + len)
  return {
    len,
    closed,
    at(s) {
      if (!segments.length) {
        const { x = 0, y = 0 } = e.vertices[0] ?? {}
        return { p: { x, y }, d: { ...NO_DIRECTION } }
      }
      const i = Math.min(firstReaching(ends, s - slack), segments.length - 1)
      const segment = segments[i]
      const f = Math.min(1, Math.max(0, 1 - (ends[i] - s) / segment.len))
      return { p: segPoint(segment, f), d: segmentDirection(segment, f) }
    },
  }
}

/** The first place in an ascending list whose value is at least `s`. */
function firstReaching(values: readonly number[], s: number): number {
  let low = 0
  let high = values.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (values[middle] < s) low = middle + 1
    else high = middle
  }
  return low
}

function segmentDirection({ a, b, arc }: PolylineSegment, f: number): Point {
  if (!arc) return directionOf({ x: b.x - a.x, y: b.y - a.y })
  const angle = arc.a0 + arc.sweep * f
  const turn = Math.sign(arc.sweep)
  return { x: -Math.sin(angle) * turn, y: Math.cos(angle) * turn }
}

const NEWTON_STEPS = 20

export type SmoothCurve = CurveAdaptor & Required<Pick<CurveAdaptor, 'd1'>>

/** The lengths of short intervals are summed once; a place between two of them is found by Newton's method. */
export function byLength(curve: SmoothCurve): CurveByLength {
  const { t0, t1 } = curve
  const speed = (t: number): number => {
    const { x, y } = curve.d1(t)
    return Math.hypot(x, y)
  }
  const lengthOver = (a: number, b: number) => integral(speed, a, b)

  const n = Math.max(64, curve.n)
  const params = Array.from({ length: n + 1 }, (_, i) => t0 + ((t1 - t0) * i) / n)
  const lengths = [0]
  for (let i = 0; i < n; i++) lengths.push(lengths[i] + lengthOver(params[i], params[i + 1]))
  const len = lengths[n]

  const paramAt = (s: number): number => {
    if (s <= 0) return t0
    if (s >= len) return t1
    const k = Math.max(0, firstReaching(lengths, s) - 1)
    const [from, to] = [params[k], params[k + 1]]
    const wanted = s - lengths[k]
    let t = from + ((to - from) * wanted) / (lengths[k + 1] - lengths[k] || 1)
    for (let step = 0; step < NEWTON_STEPS; step++) {
      const v = speed(t)
      const dt = v > 1e-15 ? (lengthOver(from, t) - wanted) / v : 0
      t = Math.min(to, Math.max(from, t - dt))
      if (Math.abs(dt) <= 1e-14 * (1 + Math.abs(t))) break
    }
    return t
  }
  return {
    len,
    at(s) {
      const t = paramAt(s)
      // Where control points lie on each other, as at the corners of letters, only the places beside have a direction.
      const beside = t + (t < (t0 + t1) / 2 ? 1e-6 : -1e-6) * (t1 - t0)
      return { p: curve.at(t), d: unit(curve.d1(t)) ?? directionOf(curve.d1(beside)) }
    },
  }
}
