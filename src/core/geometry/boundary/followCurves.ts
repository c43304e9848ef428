/**
 * Ellipses and splines are searched as chords, few enough for large drawings. The outline that is found then
 * follows the curves themselves, with an arc for each chord: its area is that of what is drawn.
 */
import type { Point, Vertex } from '../../model/types.ts'
import { ellipseRange } from '../curvePoints.ts'
import type { CurveAdaptor } from '../curves/nurbsCurve.ts'
import { exactCurve } from '../intersect.ts'
import { dist } from '../matrix.ts'
import type { Arrangement } from './arrangement.ts'
import type { Chord } from './boundaryOutlines.ts'

/** What bends less is straight but for rounding. */
const LEAST_BULGE = 1e-6
/** An arc that bends more follows the tip of a narrow ellipse badly: the curve is halved there. */
const MOST_BULGE = 0.2
const MOST_HALVINGS = 8

/** A chord that something crosses stays as it is: the crossing was found on it. */
export function followCurves(
  loop: readonly Vertex[],
  halfEdges: readonly number[],
  { edges }: Arrangement,
): Vertex[] {
  const curves = new Map<Chord['curve'], CurveAdaptor | null>()
  return loop.flatMap((a, i) => {
    const { chord } = edges[halfEdges[i] >> 1]
    if (!chord) return a
    if (!curves.has(chord.curve)) curves.set(chord.curve, exactCurve(chord.curve))
    const curve = curves.get(chord.curve)
    if (!curve) return a
    const at = pointsOf(chord, curve)
    const isBack = halfEdges[i] & 1
    const b = loop[(i + 1) % loop.length]
    return arcsAlong(isBack ? (t) => at(1 - t) : at, a, b, 0, 1)
  })
}

/** The curve from the start of a chord, at 0, to its end, at 1. */
function pointsOf({ curve: e, step, steps }: Chord, curve: CurveAdaptor): (t: number) => Point {
  const start = e.type === 'ELLIPSE' ? ellipseRange(e).a0 : curve.t0
  return (t) => curve.at(start + ((curve.t1 - curve.t0) * (step + t)) / steps)
}

function arcsAlong(
  at: (t: number) => Point,
  a: Point,
  b: Point,
  from: number,
  to: number,
): Vertex[] {
  const middle = (from + to) / 2
  const m = at(middle)
  const right = (b.y - a.y) * (m.x - a.x) - (b.x - a.x) * (m.y - a.y)
  const bulge = (2 * right) / dist(a, b) ** 2
  if (Math.abs(bulge) < LEAST_BULGE || to - from < 2 ** -MOST_HALVINGS) {
    return [{ x: a.x, y: a.y, bulge: 0 }]
  }
  if (Math.abs(bulge) <= MOST_BULGE) return [{ x: a.x, y: a.y, bulge }]
  return [...arcsAlong(at, a, m, from, middle), ...arcsAlong(at, m, b, middle, to)]
}
