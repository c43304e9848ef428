/** The smooth cubic that SPLINE draws through the points picked. */
import type { Point, SplineEntity } from '../../model/types.ts'
import { dist, SAME_PLACE } from '../matrix.ts'
import { interpolateCubic } from './nurbsFit.ts'

export type SplineData = Pick<SplineEntity, 'degree' | 'ctrl' | 'knots' | 'fit' | 'closed'>

/** The derivatives that a curve leaves its first point with, and arrives with at its last. */
export type SplineEnds = [Point, Point]

/** Null for fewer than two places. Closed only with three or more. Its ends are free unless given. */
export function splineFromFit(
  picked: readonly Point[],
  closed = false,
  ends?: SplineEnds,
): SplineData | null {
  const fit: Point[] = []
  for (const p of picked) {
    const before = fit.at(-1)
    if (!before || dist(before, p) > SAME_PLACE) fit.push({ x: p.x, y: p.y })
  }
  if (closed && fit.length > 2 && dist(fit[0], fit[fit.length - 1]) <= SAME_PLACE) fit.pop()
  if (fit.length < 2) return null
  const isClosed = closed && fit.length > 2

  const through = isClosed ? [...fit, fit[0]] : fit
  const chords = through.slice(1).map((to, i) => chord(through[i], to))
  const params = [0]
  for (const { length } of chords) params.push(params[params.length - 1] + length)
  const [start, end] = ends ?? (isClosed ? seamDerivatives(chords) : endDerivatives(chords))
  const { P, U } = interpolateCubic(through, params, start, end)
  const ctrl = P.map(({ x, y }) => ({ x, y }))
  return { degree: 3, ctrl, knots: [...U], fit, closed: isClosed }
}

interface Chord {
  length: number
  /** The unit direction. */
  slope: Point
}

function chord(from: Point, to: Point): Chord {
  const length = dist(from, to)
  return { length, slope: { x: (to.x - from.x) / length, y: (to.y - from.y) / length } }
}

/** What the parabola through the first, and through the last, three points has at the end. */
function endDerivatives(chords: readonly Chord[]): SplineEnds {
  const last = chords.length - 1
  if (last === 0) return [chords[0].slope, chords[0].slope]
  return [parabolaEnd(chords[0], chords[1]), parabolaEnd(chords[last], chords[last - 1])]
}

function parabolaEnd(near: Chord, far: Chord): Point {
  const whole = near.length + far.length
  const along = (axis: 'x' | 'y') =>
    ((whole + near.length) * near.slope[axis] - near.length * far.slope[axis]) / whole
  return { x: along('x'), y: along('y') }
}

function seamDerivatives(chords: readonly Chord[]): SplineEnds {
  const tangent = periodicTangent(chords)
  return [tangent, tangent]
}

/**
 * The derivative where a closed curve begins, such that it is as smooth there as everywhere else. The
 * derivatives at all points form a tridiagonal system that closes into a ring: it is solved without the
 * two terms that close it, and corrected for them (Sherman–Morrison).
 */
function periodicTangent(chords: readonly Chord[]): Point {
  const m = chords.length
  const at = (i: number) => chords[(i + m) % m]
  const below = chords.map(({ length }) => length)
  const above = chords.map((_, i) => at(i - 1).length)
  const diagonal = chords.map(({ length }, i) => 2 * (at(i - 1).length + length))

  const gamma = -diagonal[0]
  const corner = below[0] / gamma
  const inner = [...diagonal]
  inner[0] -= gamma
  inner[m - 1] -= above[m - 1] * corner
  const correction = new Array<number>(m).fill(0)
  correction[0] = gamma
  correction[m - 1] = above[m - 1]
  const z = solveTridiagonal(below, inner, above, correction)

  const along = (axis: 'x' | 'y'): number => {
    const right = chords.map(
      ({ length, slope }, i) =>
        3 * (length * at(i - 1).slope[axis] + at(i - 1).length * slope[axis]),
    )
    const y = solveTridiagonal(below, inner, above, right)
    return y[0] - (z[0] * (y[0] + corner * y[m - 1])) / (1 + z[0] + corner * z[m - 1])
  }
  return { x: along('x'), y: along('y') }
}

function solveTridiagonal(
  below: readonly number[],
  diagonal: readonly number[],
  above: readonly number[],
  right: readonly number[],
): number[] {
  const n = diagonal.length
  const factor = new Array<number>(n).fill(0)
  const x = [...right]
  for (let i = 0; i < n; i++) {
    const pivot = diagonal[i] - (i ? below[i] * factor[i - 1] : 0)
    factor[i] = above[i] / pivot
    x[i] = (x[i] - (i ? below[i] * x[i - 1] : 0)) / pivot
  }
  for (let i = n - 2; i >= 0; i--) x[i] -= factor[i] * x[i + 1]
  return x
}
