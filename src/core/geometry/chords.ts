/** How many chords stand for an arc. */
import { DEG } from './matrix.ts'

const MIN_CHORD_ANGLE = 0.5 * DEG
const MAX_CHORD_ANGLE = 30 * DEG

/**
 * As a tolerance: a five-thousandth of a flat arc's length, so that what is filled, picked or cut meets the curve
 * that is drawn. Without a tolerance the radius decides, which puts the chords of a flat arc far beside it.
 */
export const CLOSELY = -2e-4

/** The most that a flat arc gets for it. Round ones have that many anyway: more would only take time. */
const CLOSE_CHORDS = 16

/** The finest tolerance that there is: angles between chords have a least size. */
export const FINEST = 1e-300

/** How many chords follow an arc, at least 2. */
export function arcSteps(r: number, sweep: number, tol = 0): number {
  if (!(r > 0)) return 1
  const steps = stepsWithin(tol > 0 ? Math.min(tol / r, 1) : 0.002, sweep)
  if (tol >= 0 || steps >= CLOSE_CHORDS) return steps
  return Math.max(steps, Math.min(CLOSE_CHORDS, stepsWithin(-tol * Math.abs(sweep), sweep)))
}

/** `height` is how far the chords may lie beside the arc, as a share of its radius. */
function stepsWithin(height: number, sweep: number): number {
  const angle = 2 * Math.acos(1 - height)
  const chord = Math.min(MAX_CHORD_ANGLE, Math.max(MIN_CHORD_ANGLE, angle))
  return Math.max(2, Math.ceil(Math.abs(sweep) / chord))
}
