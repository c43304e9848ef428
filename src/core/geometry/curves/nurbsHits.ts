/** Finding parameters on exact curves: the point nearest to another, and where two curves cross. */
import type { Box, Point } from '../../model/types.ts'
import { boxesTouch, widened } from '../boxes.ts'
import { boxOfPoints, roundOff } from '../matrix.ts'
import { cross, dot, minus } from '../vectors.ts'
import {
  type CurveAdaptor,
  derivsAt,
  domain,
  type NurbsCurve,
  pointAt,
  samplePoints,
  splineSteps,
} from './nurbsCurve.ts'

const clamp = (value: number, low: number, high: number): number =>
  Math.max(low, Math.min(high, value))

export function nearestParam(curve: NurbsCurve, q: Point): number {
  const [t0, t1] = domain(curve)
  const steps = splineSteps(curve.P.length)
  const samples = samplePoints(curve, t0, t1, steps)
  let best = t0
  let bestDistance = Infinity
  samples.forEach((sample, i) => {
    const distance = Math.hypot(sample.x - q.x, sample.y - q.y)
    if (distance >= bestDistance) return
    bestDistance = distance
    best = i === steps ? t1 : t0 + ((t1 - t0) * i) / steps
  })
  let t = best
  for (let i = 0; i < 30; i++) {
    const { p, d1, d2 } = derivsAt(curve, t, t === t1)
    const dx = p.x - q.x
    const dy = p.y - q.y
    const slope = d2.x * dx + d2.y * dy + d1.x * d1.x + d1.y * d1.y
    if (!(slope > 0)) break
    const next = clamp(t - (d1.x * dx + d1.y * dy) / slope, t0, t1)
    const moved = Math.abs(next - t)
    t = next
    if (moved <= 1e-15 * (1 + Math.abs(t))) break
  }
  const refined = pointAt(curve, t, t === t1)
  return Math.hypot(refined.x - q.x, refined.y - q.y) <= bestDistance ? t : best
}

/** A crossing: `t` is the parameter on the first curve, `s` on the second. */
export interface CurveHit extends Point {
  t: number
  s: number
}

/** A curve's sample points, with a box for each half, quarter and so on of them. */
interface SampledCurve {
  curve: CurveAdaptor
  steps: number
  t: Float64Array
  points: Point[]
  /** Four numbers a node; the children of node i are 2i + 1 and 2i + 2. */
  boxes: Float64Array
}

/** A curve is crossed with one other after another. */
const sampled = new WeakMap<CurveAdaptor, SampledCurve>()

function sampleCurve(curve: CurveAdaptor): SampledCurve {
  const known = sampled.get(curve)
  if (known) return known
  const steps = Math.min(curve.n, 1024)
  const t = new Float64Array(steps + 1)
  const points: Point[] = []
  for (let i = 0; i <= steps; i++) {
    t[i] = Math.min(curve.t1, curve.t0 + ((curve.t1 - curve.t0) * i) / steps)
    points.push(curve.at(t[i]))
  }
  const boxes = new Float64Array(16 * steps)
  const fill = (node: number, from: number, to: number): void => {
    const at = 4 * node
    if (to - from === 1) {
      const a = points[from]
      const b = points[to]
      boxes[at] = Math.min(a.x, b.x)
      boxes[at + 1] = Math.min(a.y, b.y)
      boxes[at + 2] = Math.max(a.x, b.x)
      boxes[at + 3] = Math.max(a.y, b.y)
      return
    }
    const middle = (from + to) >> 1
    fill(2 * node + 1, from, middle)
    fill(2 * node + 2, middle, to)
    const left = 4 * (2 * node + 1)
    for (let side = 0; side < 4; side++) {
      const pick = side < 2 ? Math.min : Math.max
      boxes[at + side] = pick(boxes[left + side], boxes[left + 4 + side])
    }
  }
  fill(0, 0, steps)
  const result = { curve, steps, t, points, boxes }
  sampled.set(curve, result)
  return result
}

/** A curve is held against one box after another. */
const hullBoxes = new WeakMap<readonly Point[], Box>()

function boxOfHull(hull: readonly Point[]): Box | null {
  const box = hullBoxes.get(hull) ?? boxOfPoints(hull)
  if (box) hullBoxes.set(hull, box)
  return box
}

/** Whether a curve may come to a box, told by the points it lies between: sampling it takes far longer. */
export function mayReach({ hull }: CurveAdaptor, box: Box | null): boolean {
  const own = hull && boxOfHull(hull)
  if (!own || !box) return true
  const { minx, miny, maxx, maxy } = own
  const margin = 1e-6 + 1e-9 * (maxx - minx + maxy - miny) + 10 * roundOff({ x: minx, y: miny })
  return boxesTouch(widened(own, margin), box)
}

/**
 * The crossings of two curves with derivatives. Curves that only touch are found where their chords cross; those
 * that run along each other have none there.
 */
export function curveCurveHits(A: CurveAdaptor, B: CurveAdaptor): CurveHit[] {
  if (B.hull && !mayReach(A, boxOfPoints(B.hull))) return []
  const a = sampleCurve(A)
  const b = sampleCurve(B)
  const hits: CurveHit[] = []
  const [minx, miny, maxx, maxy] = a.boxes
  // The tolerance belongs to the size of the curve; its place only adds what rounding takes there.
  const tolerance =
    1e-9 * (1 + Math.hypot(maxx - minx, maxy - miny)) +
    Math.max(roundOff({ x: minx, y: miny }), roundOff({ x: maxx, y: maxy }))

  const visit = (i: number, i0: number, i1: number, j: number, j0: number, j1: number): void => {
    const p = 4 * i
    const q = 4 * j
    if (
      a.boxes[p] > b.boxes[q + 2] + tolerance ||
      b.boxes[q] > a.boxes[p + 2] + tolerance ||
      a.boxes[p + 1] > b.boxes[q + 3] + tolerance ||
      b.boxes[q + 1] > a.boxes[p + 3] + tolerance
    ) {
      return
    }
    if (i1 - i0 === 1 && j1 - j0 === 1) {
      const hit = refine(a, i0, b, j0, tolerance)
      if (hit && !hits.some((h) => Math.hypot(h.x - hit.x, h.y - hit.y) <= tolerance)) {
        hits.push(hit)
      }
    } else if (i1 - i0 >= j1 - j0) {
      const middle = (i0 + i1) >> 1
      visit(2 * i + 1, i0, middle, j, j0, j1)
      visit(2 * i + 2, middle, i1, j, j0, j1)
    } else {
      const middle = (j0 + j1) >> 1
      visit(i, i0, i1, 2 * j + 1, j0, middle)
      visit(i, i0, i1, 2 * j + 2, middle, j1)
    }
  }
  visit(0, 0, a.steps, 0, 0, b.steps)
  return hits
}

/** Newton's method from the crossing of two chords to that of the curves, or null when they miss. */
function refine(
  a: SampledCurve,
  i: number,
  b: SampledCurve,
  j: number,
  tolerance: number,
): CurveHit | null {
  const p = a.points[i]
  const q = b.points[j]
  const r = { x: a.points[i + 1].x - p.x, y: a.points[i + 1].y - p.y }
  const s = { x: b.points[j + 1].x - q.x, y: b.points[j + 1].y - q.y }
  const turn = cross(r, s)
  if (Math.abs(turn) < 1e-300) return null
  const u = ((q.x - p.x) * s.y - (q.y - p.y) * s.x) / turn
  const v = ((q.x - p.x) * r.y - (q.y - p.y) * r.x) / turn
  if (!(u >= -1e-6 && u <= 1 + 1e-6 && v >= -1e-6 && v <= 1 + 1e-6)) return null

  const A = a.curve
  const B = b.curve
  let ta = clamp(a.t[i] + (a.t[i + 1] - a.t[i]) * u, A.t0, A.t1)
  let tb = clamp(b.t[j] + (b.t[j + 1] - b.t[j]) * v, B.t0, B.t1)
  let pa = A.at(ta)
  let pb = B.at(tb)
  if (!A.d1 || !B.d1) return null
  for (let step = 0; step < 40; step++) {
    const da = A.d1(ta)
    const db = B.d1(tb)
    const determinant = da.y * db.x - da.x * db.y
    if (Math.abs(determinant) < 1e-300) break
    const dx = pa.x - pb.x
    const dy = pa.y - pb.y
    const nextA = clamp(ta + (dx * db.y - dy * db.x) / determinant, A.t0, A.t1)
    const nextB = clamp(tb + (dx * da.y - dy * da.x) / determinant, B.t0, B.t1)
    const settled =
      Math.abs(nextA - ta) <= 1e-15 * (1 + Math.abs(ta)) &&
      Math.abs(nextB - tb) <= 1e-15 * (1 + Math.abs(tb))
    ta = nextA
    tb = nextB
    pa = A.at(ta)
    pb = B.at(tb)
    if (settled) break
  }
  if (!(Math.hypot(pa.x - pb.x, pa.y - pb.y) <= tolerance)) return null
  if (doTouch(A.d1(ta), B.d1(tb))) {
    const half = (a.t[i + 1] - a.t[i]) / 2
    const beside = [ta - half, ta + half].filter((t) => t >= A.t0 && t <= A.t1).map(A.at)
    // Past the seam of a closed curve its other end goes on.
    const starts = [tb, B.t0, B.t1]
    if (beside.some((near) => starts.some((start) => isOn(B, start, near, tolerance)))) return null
  }
  return { x: pa.x, y: pa.y, t: ta, s: tb }
}

const doTouch = (da: Point, db: Point): boolean =>
  Math.abs(cross(da, db)) <= 1e-6 * Math.sqrt(dot(da, da) * dot(db, db))

/** Whether a curve passes through a point near the parameter `s`. */
function isOn(curve: CurveAdaptor, s: number, p: Point, tolerance: number): boolean {
  for (let step = 0; step < 10; step++) {
    const away = minus(p, curve.at(s))
    if (Math.hypot(away.x, away.y) <= tolerance) return true
    const d = curve.d1!(s)
    s = clamp(s + dot(away, d) / dot(d, d), curve.t0, curve.t1)
  }
  return false
}
