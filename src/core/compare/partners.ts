/**
 * Pairs what isn't equal: an object that lies where another was is that one changed, one of the same shape where
 * others moved to as well is that one moved (the lines of a grille stay together), and so is one that shares points
 * with another, or lies a short way off. The first two are found in one go; only what is left is held against all
 * that is near, and the best pairs are chosen first.
 */
import type { Steps } from '../model/steps.ts'
import {
  anchorOf,
  EXACT_SHARE,
  equalSteps,
  type Likeness,
  type Move,
  SAME_SHAPE,
  spreadOf,
} from './equal.ts'
import { type ChangedPair, changedPair, type Feature, within } from './features.ts'
import { CompareGrid } from './grid.ts'
import { phase, sortSteps } from './pace.ts'

/** How many points of an object are looked at to find partners. */
const MAX_PTS = 16
const MAX_CAND = 256
const MAX_TWINS = 4
/** In tolerances: where there are enough equal objects as close as this, none further off is looked at. */
const CLOSE_BY = 100
/** Where much has changed, some objects stand for all when moves are counted, each by its nearest equals. */
const MAX_VOTERS = 4000
const MAX_COUNTED = 200_000
/** How many of the moves that most objects made are followed before those of the rest are counted anew. */
const MAX_MOVES = 8
const MAX_ROUNDS = 4
/** They are counted anew only while this share of the objects was found by them. */
const WORTH_ANOTHER = 0.05
/** Where nearly everything differs, each object keeps only its best candidates. */
const MAX_CANDIDATES = 1_000_000
const FEWEST_KEPT = 4
const WORK_PER_STEP = 20_000

interface Candidate {
  a: Feature
  b: Feature
  /** How many points they share, 0 for a moved twin. */
  shared: number
  distance: number
}

const better = (a: Candidate, b: Candidate) => b.shared - a.shared || a.distance - b.distance

/** Whatever has its points there, such as another text: where that ends depends on its words, so its start tells. */
const samePoints = (tol: number): Likeness => ({
  keyOf: ({ e, pts }) => `${e.type} ${pts.length}`,
  placeOf: anchorOf,
  agree: ({ pts }, g, reach) =>
    pts.every((value, i) => Math.abs(value - g.pts[i]) <= (i < 2 ? reach : tol)),
})

/** `earlier` and `later` are what is left of both drawings; `moveRadius` is how far a twin may lie. */
export function* partnersSteps(
  earlier: readonly Feature[],
  later: readonly Feature[],
  tol: number,
  moveRadius: number,
): Steps<ChangedPair[]> {
  const pairs: ChangedPair[] = []
  let [leftA, leftB] = [earlier, later]
  function* pairEqualSteps(likeness: Likeness): Steps<void> {
    const twins = yield* equalSteps(leftA, leftB, tol, likeness)
    for (const [i, twin] of twins.entries()) {
      if (i % 256 === 0) yield
      if (twin) pairs.push(changedPair(leftA[i], twin, tol))
    }
    ;[leftA, leftB] = [leftA, leftB].map((left) => left.filter(({ isTaken }) => !isTaken))
  }
  yield* phase(pairEqualSteps(SAME_SHAPE), 0, 0.1)
  yield* phase(pairEqualSteps(samePoints(tol)), 0.1, 0.2)
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const from = 0.2 + 0.05 * round
    const before = pairs.length
    const counting = commonMovesSteps(leftA, leftB, tol, moveRadius)
    const moves = yield* phase(counting, from, from + 0.02)
    if (!moves.length) break
    yield* phase(pairEqualSteps({ ...SAME_SHAPE, moves }), from + 0.02, from + 0.05)
    if (pairs.length - before <= WORTH_ANOTHER * leftA.length) break
  }
  const search = new PartnerSearch(tol, moveRadius, leftB.length)
  yield* phase(search.indexSteps(leftB), 0.4, 0.5)
  const candidates = yield* phase(search.candidatesSteps(leftA), 0.5, 0.9)
  for (const [i, { a, b }] of (yield* sortSteps(candidates, better)).entries()) {
    if (i % 4096 === 0) yield 0.9
    if (a.isTaken || b.isTaken) continue
    a.isTaken = true
    b.isTaken = true
    pairs.push(changedPair(a, b, tol))
  }
  return pairs
}

interface CountedMove extends Move {
  /** How many objects may have made exactly this move. */
  exact: number
  /** How many with those that differ from it by less than the tolerance. */
  count: number
}

/** The moves that most objects may have made, the commonest first: that of a MOVE is exactly the same for all. */
function* commonMovesSteps(
  earlier: readonly Feature[],
  later: readonly Feature[],
  tol: number,
  moveRadius: number,
): Steps<Move[]> {
  const twins = new Twins(tol, moveRadius, later.length)
  yield* phase(twins.indexSteps(later), 0, 0.5)
  const exact = new Map<number, CountedMove>()
  const voters = Math.min(earlier.length, MAX_VOTERS)
  const counted = Math.floor(MAX_COUNTED / voters)
  // In longer steps where moves may be very long, so that both ways fit into one number.
  const shortest = moveRadius / 2 ** 25
  for (let voter = 0; voter < voters; voter++) {
    if (voter % 32 === 0) yield 0.5 + (0.4 * voter) / voters
    const a = earlier[Math.floor((voter * earlier.length) / voters)]
    for (const { b } of twins.of(a, counted)) {
      const move = { dx: b.ax - a.ax, dy: b.ay - a.ay, exact: 0, count: 0 }
      countedAs(exact, Math.max(EXACT_SHARE * tol, shortest), move).exact += 1
    }
  }
  // Those that differ by less than the tolerance count as the commonest of them.
  const moves = new Map<number, CountedMove>()
  const sorted = yield* sortSteps([...exact.values()], (a, b) => b.exact - a.exact)
  for (const [i, move] of sorted.entries()) {
    if (i % 4096 === 0) yield 0.9
    countedAs(moves, Math.max(tol, shortest), move).count += move.exact
  }
  const repeated = [...moves.values()].filter(({ count }) => count > 1)
  const length = ({ dx, dy }: Move) => Math.hypot(dx, dy)
  const common = yield* sortSteps(
    repeated,
    (a, b) => b.exact - a.exact || b.count - a.count || length(a) - length(b),
  )
  return common.slice(0, MAX_MOVES)
}

/**
 * The first of `moves` that is the same but for `step`, or this one, now among them. Most moves are round numbers: a
 * third more keeps them away from where rounding turns from one to the next.
 */
function countedAs(moves: Map<number, CountedMove>, step: number, move: CountedMove): CountedMove {
  const key = Math.round(move.dx / step + 1 / 3) * 2 ** 27 + Math.round(move.dy / step + 1 / 3)
  const known = moves.get(key) ?? move
  if (known === move) moves.set(key, move)
  return known
}

/** The cells that half a cell around a place touches, its own first. */
function touched(place: number): [own: number, next: number] {
  const own = Math.floor(place)
  return [own, place - own < 0.5 ? own - 1 : own + 1]
}

/** Finds objects of the same shape near another. */
class Twins {
  private readonly tol: number
  private readonly moveRadius: number
  /** Close by, and within the radius for where that is too little. */
  private readonly grids: readonly CompareGrid<Feature>[]

  constructor(tol: number, moveRadius: number, laterCount: number) {
    this.tol = tol
    this.moveRadius = moveRadius
    const reaches = new Set([Math.min(CLOSE_BY * tol, moveRadius), moveRadius])
    this.grids = [...reaches].map((reach) => new CompareGrid(reach, laterCount))
  }

  *indexSteps(later: readonly Feature[]): Steps<void> {
    for (const [i, feature] of later.entries()) {
      if (i % 512 === 0) yield i / later.length
      const [key] = this.keysOf(feature)
      for (const grid of this.grids) grid.add(key, feature.ax, feature.ay, feature)
    }
  }

  /** The nearest ones, in order. */
  of(a: Feature, most: number): Candidate[] {
    const twins: Candidate[] = []
    const keys = [...this.keysOf(a)]
    for (const grid of this.grids) {
      const known = new Set(twins.map(({ b }) => b))
      let examined = 0
      for (const key of keys) {
        grid.near(key, a.ax, a.ay, (b) => {
          examined += 1
          const distance = anchorDistance(a, b)
          let place = twins.length
          while (place > 0 && twins[place - 1].distance > distance) place -= 1
          if (place < most && distance <= this.moveRadius && !known.has(b)) {
            const isTwin = within(a, b, this.tol, b.ax - a.ax, b.ay - a.ay)
            if (isTwin) twins.splice(place, 0, { a, b, shared: 0, distance })
            if (twins.length > most) twins.pop()
          }
          return examined < MAX_CAND ? undefined : 'stop'
        })
        if (examined >= MAX_CAND) break
      }
      if (twins.length >= most) break
    }
    return twins
  }

  /** Its own place among shapes, then those beyond the nearest borders, where equal ones may be, too. */
  private *keysOf(feature: Feature): Generator<string> {
    const { x, y } = spreadOf(feature)
    const [columns, rows] = [x, y].map((spread) => touched(spread / (4 * this.tol)))
    for (const row of rows) for (const column of columns) yield `${column} ${row} ${feature.s}`
  }
}

/** Looks for partners among all that shares points or lies near. */
class PartnerSearch {
  private readonly tol: number
  private readonly twins: Twins
  private readonly byPoint: CompareGrid<Feature>
  private work = 0

  constructor(tol: number, moveRadius: number, laterCount: number) {
    this.tol = tol
    this.twins = new Twins(tol, moveRadius, laterCount)
    this.byPoint = new CompareGrid(tol, 4 * laterCount)
  }

  *indexSteps(later: readonly Feature[]): Steps<void> {
    yield* phase(this.twins.indexSteps(later), 0, 0.5)
    for (const [i, feature] of later.entries()) {
      if (i % 512 === 0) yield 0.5 + (0.5 * i) / later.length
      const { pts, e } = feature
      for (let at = 0; at < pts.length && at < 2 * MAX_PTS; at += 2) {
        this.byPoint.add(e.type, pts[at], pts[at + 1], feature)
      }
    }
  }

  *candidatesSteps(earlier: readonly Feature[]): Steps<Candidate[]> {
    const all: Candidate[] = []
    const kept = Math.max(FEWEST_KEPT, Math.floor(MAX_CANDIDATES / earlier.length))
    for (const [i, a] of earlier.entries()) {
      const met = yield* this.metBy(a)
      const own = yield* this.inPlace(a, met)
      if (own.length > kept) {
        own.sort(better)
        own.length = kept
      }
      for (const candidate of own) all.push(candidate)
      for (const twin of this.twins.of(a, MAX_TWINS)) all.push(twin)
      if (this.isPauseDue(512)) yield i / earlier.length
    }
    return all
  }

  private isPauseDue(done: number): boolean {
    this.work += done
    if (this.work < WORK_PER_STEP) return false
    this.work = 0
    return true
  }

  /** The objects of its type that have a point where `a` has one of its first. */
  private *metBy({ pts, e }: Feature): Steps<Set<Feature>> {
    const met = new Set<Feature>()
    for (let at = 0; at < pts.length && at < 2 * MAX_PTS && met.size < MAX_CAND; at += 2) {
      let looked = 0
      this.byPoint.near(e.type, pts[at], pts[at + 1], (b) => {
        looked += 1
        met.add(b)
        return met.size < MAX_CAND ? undefined : 'stop'
      })
      if (this.isPauseDue(looked)) yield
    }
    return met
  }

  private *inPlace(a: Feature, met: ReadonlySet<Feature>): Steps<Candidate[]> {
    const candidates: Candidate[] = []
    if (!met.size) return candidates
    const points = new SortedPoints(a.pts)
    for (const b of met) {
      const shared = points.sharedPoints(b.pts, this.tol)
      if (shared) candidates.push({ a, b, shared, distance: anchorDistance(a, b) })
      if (this.isPauseDue(a.pts.length + b.pts.length)) yield
    }
    return candidates
  }
}

const anchorDistance = (a: Feature, b: Feature) => Math.hypot(b.ax - a.ax, b.ay - a.ay)

/** Points from left to right: two outlines of thousands are held against each other without trying all pairs. */
class SortedPoints {
  private readonly order: number[] = []
  private readonly pts: readonly number[]

  constructor(pts: readonly number[]) {
    this.pts = pts
    for (let at = 0; at < pts.length; at += 2) this.order.push(at)
    this.order.sort((a, b) => pts[a] - pts[b] || pts[a + 1] - pts[b + 1])
  }

  /** How many of them coincide with one of the others. */
  sharedPoints(others: readonly number[], tol: number): number {
    const { order, pts } = this
    const shared = new Set<number>()
    for (let other = 0; other < others.length; other += 2) {
      const x = others[other]
      const y = others[other + 1]
      for (let i = this.firstFrom(x - tol); i < order.length; i++) {
        const at = order[i]
        if (pts[at] > x + tol) break
        if (Math.abs(pts[at] - x) <= tol && Math.abs(pts[at + 1] - y) <= tol) shared.add(at)
      }
    }
    return shared.size
  }

  /** The first place in the order whose x isn't less. */
  private firstFrom(x: number): number {
    let low = 0
    let high = this.order.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.pts[this.order[middle]] < x) low = middle + 1
      else high = middle
    }
    return low
  }
}
