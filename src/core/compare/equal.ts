/** Finds objects that are equal by one measure or another, in one go however many there are. */
import type { Steps } from '../model/steps.ts'
import type { Point } from '../model/types.ts'
import { type Feature, within } from './features.ts'
import { CompareGrid } from './grid.ts'

/** What lies as near as this share of the tolerance is the same object; the alignment leaves less. */
export const EXACT_SHARE = 1e-3
/** So many points and lengths tell shapes apart well enough to find them. */
const MAX_POINTS = 16
/** Where more than this differ by hardly more than the tolerance, the others aren't looked at. */
const MAX_LOOKED = 1000

export interface Move {
  dx: number
  dy: number
}

export interface Likeness {
  /** What must be the same to the letter. */
  keyOf: (f: Feature) => string
  /** Where it is looked for: for two that agree, not further apart than twice the tolerance. */
  placeOf?: (f: Feature) => Point
  agree?: typeof within
  /** From the earlier place to the later one, the likeliest first. */
  moves?: readonly Move[]
}

export const SAME_SHAPE: Likeness = { keyOf: ({ s }) => s }
const STAYED: readonly Move[] = [{ dx: 0, dy: 0 }]

/** Finds for each object that is still free an equal one, or null. */
export function* equalSteps(
  earlier: readonly Feature[],
  later: readonly Feature[],
  tol: number,
  likeness: Likeness,
): Steps<(Feature | null)[]> {
  const { keyOf, placeOf = middleOf, agree = within, moves = STAYED } = likeness
  const twins: (Feature | null)[] = earlier.map(() => null)
  const grids: CompareGrid<Feature>[] = []
  let work = 0
  for (const [m, { dx, dy }] of moves.entries()) {
    // First come, first served would shift whole rows of objects shorter than the tolerance onto their neighbours.
    for (const [r, reach] of [EXACT_SHARE * tol, tol].entries()) {
      const done = (m + r / 2) / moves.length
      grids[r] ??= yield* gridSteps(later, reach, keyOf, placeOf)
      for (const [i, f] of earlier.entries()) {
        if (f.isTaken) continue
        const { x, y } = placeOf(f)
        let looked = 0
        grids[r].near(keyOf(f), x + dx, y + dy, (g) => {
          looked += 1
          if (g.isTaken || !agree(f, g, reach, dx, dy)) {
            return looked < MAX_LOOKED ? undefined : 'stop'
          }
          twins[i] = g
          f.isTaken = true
          g.isTaken = true
          return 'take'
        })
        work += looked + 1
        if (work < 1024) continue
        work = 0
        yield done + i / earlier.length / 2 / moves.length
      }
    }
  }
  return twins
}

function* gridSteps(
  features: readonly Feature[],
  reach: number,
  keyOf: (f: Feature) => string,
  placeOf: (f: Feature) => Point,
): Steps<CompareGrid<Feature>> {
  const grid = new CompareGrid<Feature>(2 * reach, features.length)
  for (const [i, g] of features.entries()) {
    if (i % 1024 === 0) yield
    if (g.isTaken) continue
    const { x, y } = placeOf(g)
    grid.add(keyOf(g), x, y, g)
  }
  return grid
}

/**
 * How far the other points lie from the first on average, and how long its lengths are. Equal shapes differ in this
 * by twice the tolerance at most, others seldom by so little.
 */
export function spreadOf({ pts, sc, ax, ay }: Feature): Point {
  let [x, y, weights] = [0, 0, 0]
  for (let at = 2; at < pts.length && at < 2 * MAX_POINTS; at += 2) {
    // Else other outlines around the same middle would look alike.
    const weight = 1 / at
    x += weight * (pts[at] - ax)
    y += weight * (pts[at + 1] - ay)
    weights += weight
  }
  if (weights) {
    x /= weights
    y /= weights
  }
  const lengths = Math.min(sc.length, MAX_POINTS)
  for (let at = 0; at < lengths; at++) x += sc[at] / lengths
  return { x, y }
}

export const anchorOf = ({ ax, ay }: Feature): Point => ({ x: ax, y: ay })

/** Halfway to its other points: many objects may begin at one place. */
function middleOf(f: Feature): Point {
  const { x, y } = spreadOf(f)
  return { x: f.ax + x / 2, y: f.ay + y / 2 }
}
