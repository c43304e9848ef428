/**
 * Blocks and dimensions that were moved as they are. Part by part, each of several equal lines in one would be
 * taken for the nearest of the others, and said to have moved another way than the block did.
 */
import type { Steps } from '../model/steps.ts'
import type { Entity } from '../model/types.ts'
import { type ChangedPair, changedPair, type Feature, within } from './features.ts'
import { CompareGrid } from './grid.ts'
import type { Piece } from './pieces.ts'

/** The parts of one, in the order of its block. */
type Whole = readonly Feature[]

interface Move {
  a: Whole
  b: Whole
  dx: number
  dy: number
  distance: number
}

/** How many equal ones are looked at for each, the nearest of many first. */
const MAX_CANDIDATES = 64
const WORK_PER_STEP = 20_000

export function* movedWholesSteps(
  [piecesA, earlier]: readonly [readonly Piece[], readonly Feature[]],
  [piecesB, later]: readonly [readonly Piece[], readonly Feature[]],
  tol: number,
  moveRadius: number,
): Steps<ChangedPair[]> {
  const wholesB = wholesOf(piecesB, later)
  const grids: CompareGrid<Whole>[] = []
  // One object far off makes the radius larger than the rest of the drawing.
  for (let reach = moveRadius; wholesB.length && reach >= tol; reach /= 4) {
    const grid = new CompareGrid<Whole>(reach, wholesB.length)
    for (const whole of wholesB) grid.add(keyOf(whole), whole[0].ax, whole[0].ay, whole)
    grids.unshift(grid)
    yield
  }
  const moves: Move[] = []
  let work = 0
  for (const a of wholesOf(piecesA, earlier)) {
    const seen = new Set<Whole>()
    let isInPlace = false
    for (const grid of grids) {
      grid.near(keyOf(a), a[0].ax, a[0].ay, (b) => {
        if (seen.has(b)) return undefined
        seen.add(b)
        const move = moveOf(a, b, tol)
        if (move && move.distance <= moveRadius) moves.push(move)
        isInPlace = move !== null && move.distance <= tol
        return isInPlace || seen.size >= MAX_CANDIDATES ? 'stop' : undefined
      })
      if (isInPlace || seen.size >= MAX_CANDIDATES) break
    }
    work += seen.size * a.length
    if (work < WORK_PER_STEP) continue
    work = 0
    yield
  }
  const moved = new Set<Whole>()
  const pairs: ChangedPair[] = []
  for (const { a, b, dx, dy } of moves.sort((one, other) => one.distance - other.distance)) {
    if (moved.has(a) || moved.has(b)) continue
    moved.add(a).add(b)
    for (const i of a.keys()) {
      if (!isFree(a[i]) || !isFree(b[i]) || !isAlike(a[i], b[i], tol, dx, dy)) continue
      a[i].isTaken = true
      b[i].isTaken = true
      pairs.push(changedPair(a[i], b[i], tol))
    }
  }
  return pairs
}

const isFree = ({ isTaken, hid }: Feature): boolean => !isTaken && !hid

const isAlike: typeof within = (f, g, ...move) => f.s === g.s && within(f, g, ...move)

const keyOf = (whole: Whole): string => `${whole.length}|${whole[0].s}|${whole[whole.length - 1].s}`

/** Those of several parts most of which lie elsewhere now: only its number may have changed in one that stayed. */
function wholesOf(pieces: readonly Piece[], features: readonly Feature[]): Whole[] {
  const wholes = new Map<Entity, Feature[]>()
  for (const [i, { e, top }] of pieces.entries()) {
    if (e === top) continue
    const parts = wholes.get(top)
    if (parts) parts.push(features[i])
    else wholes.set(top, [features[i]])
  }
  return [...wholes.values()].filter(
    (parts) => parts.length > 1 && 2 * parts.filter(isFree).length > parts.length,
  )
}

/** Null unless most parts moved alike. */
function moveOf(a: Whole, b: Whole, tol: number): Move | null {
  const first = a.findIndex((part, i) => isFree(part) && isFree(b[i]))
  if (first < 0) return null
  const [dx, dy] = [b[first].ax - a[first].ax, b[first].ay - a[first].ay]
  let others = 0
  for (const [i, part] of a.entries()) {
    if (!isAlike(part, b[i], tol, dx, dy) && 2 * ++others >= a.length) return null
  }
  return { a, b, dx, dy, distance: Math.hypot(dx, dy) }
}
