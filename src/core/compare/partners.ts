/**
 * Pairs what isn't equal: an object that shares points with another is that one changed, and one of the same
 * shape a short way off is that one moved. The best pairs of all are chosen first. Of several equal objects, the
 * one is meant that lies where others moved to as well: the lines of a grille stay together.
 */
import type { Steps } from '../model/steps.ts'
import { type ChangedPair, changedPair, type Feature, within } from './features.ts'
import { CompareGrid } from './grid.ts'
import { phase, sortSteps } from './pace.ts'

/** How many points and lengths of an object are looked at to find partners. */
const MAX_PTS = 16
const MAX_CAND = 256
const MAX_NEAR_COMPONENTS = 5
const MAX_TWINS = 4
/** In tolerances. Where too many equal objects lie within the radius, those as close as this are looked at, too. */
const CLOSE_BY = 100
/** How many moves are counted: where much has changed, each object has those to its nearest equals counted. */
const MAX_COUNTED = 100_000
/** How many of the moves that most objects made are tried for every object. */
const MAX_MOVES = 8
/** Where nearly everything differs, each object keeps only its best candidates. */
const MAX_CANDIDATES = 4_000_000
const FEWEST_KEPT = 16
const WORK_PER_STEP = 20_000

/** What is chosen first: one with all its points in place, one that moved as others did, any other. */
type Rank = 0 | 1 | 2

interface Candidate {
  a: Feature
  b: Feature
  rank: Rank
  /** How many points they share, or how many objects moved as `a` did; 0 for one that moved by itself. */
  support: number
  distance: number
}

interface Move {
  dx: number
  dy: number
  /** How many objects have an equal one there. */
  count: number
}

const better = (a: Candidate, b: Candidate) =>
  a.rank - b.rank || b.support - a.support || a.distance - b.distance

/** `earlier` and `later` are what is left of both drawings; `moveRadius` is how far a twin may lie. */
export function* partnersSteps(
  earlier: readonly Feature[],
  later: readonly Feature[],
  tol: number,
  moveRadius: number,
): Steps<ChangedPair[]> {
  const search = new PartnerSearch(tol, moveRadius, later.length)
  yield* phase(search.indexSteps(later), 0, 0.2)
  const single = yield* phase(search.candidatesSteps(earlier), 0.2, 0.7)
  const candidates = single.concat(yield* phase(search.movedTogetherSteps(earlier), 0.7, 0.8))
  const pairs: ChangedPair[] = []
  for (const [i, { a, b }] of (yield* sortSteps(candidates, better)).entries()) {
    if (i % 4096 === 0) yield 0.9
    if (a.isTaken || b.isTaken) continue
    a.isTaken = true
    b.isTaken = true
    pairs.push(changedPair(a, b, tol))
  }
  return pairs
}

class PartnerSearch {
  private readonly tol: number
  private readonly moveRadius: number
  private readonly shapes: Shapes
  private readonly byPoint: CompareGrid<Feature>
  /** Within the radius, and close by for where that holds too many. */
  private readonly byShape: readonly CompareGrid<Feature>[]
  private readonly moves = new Map<number, Move>()
  /** Those that more than one object may have made. */
  private readonly repeated: Move[] = []
  private work = 0

  constructor(tol: number, moveRadius: number, laterCount: number) {
    this.tol = tol
    this.moveRadius = moveRadius
    this.shapes = new Shapes(tol)
    this.byPoint = new CompareGrid(2 * tol, 4 * laterCount)
    const reaches = [moveRadius, Math.min(CLOSE_BY * tol, moveRadius)]
    this.byShape = reaches.map((reach) => new CompareGrid(reach, laterCount))
  }

  *indexSteps(later: readonly Feature[]): Steps<void> {
    for (const [i, feature] of later.entries()) {
      if (i % 512 === 0) yield i / later.length
      const { pts, e } = feature
      for (let at = 0; at < pts.length && at < 2 * MAX_PTS; at += 2) {
        this.byPoint.add(e.type, pts[at], pts[at + 1], feature)
      }
      const key = this.shapes.keyOf(feature)
      for (const grid of this.byShape) grid.add(key, feature.ax, feature.ay, feature)
    }
  }

  *candidatesSteps(earlier: readonly Feature[]): Steps<Candidate[]> {
    const all: Candidate[] = []
    const kept = Math.max(FEWEST_KEPT, Math.floor(MAX_CANDIDATES / earlier.length))
    const counted = Math.max(MAX_TWINS, Math.floor(MAX_COUNTED / earlier.length))
    for (const [i, a] of earlier.entries()) {
      const met = yield* this.metBy(a)
      const own = yield* this.inPlace(a, met)
      if (own.length > kept) {
        own.sort(better)
        own.length = kept
      }
      for (const candidate of own) all.push(candidate)
      const twins = this.twinsOf(a)
      for (const twin of twins.slice(0, counted)) this.countMove(twin)
      for (const twin of twins.slice(0, MAX_TWINS)) all.push(twin)
      if (this.isPauseDue(64)) yield i / earlier.length
    }
    return all
  }

  /** Those that lie where others moved to; the moves are known once all candidates were looked for. */
  *movedTogetherSteps(earlier: readonly Feature[]): Steps<Candidate[]> {
    const moves = yield* sortSteps(this.repeated, (a, b) => b.count - a.count)
    const common = moves.slice(0, MAX_MOVES)
    const together: Candidate[] = []
    for (const [i, a] of earlier.entries()) {
      for (const { dx, dy, count } of common) {
        this.byPoint.near(a.e.type, a.ax + dx, a.ay + dy, (b) => {
          if (a.s === b.s && within(a, b, this.tol, dx, dy)) {
            // Lines closer than the tolerance would otherwise all be taken for their neighbours.
            const beside = Math.hypot(b.ax - a.ax - dx, b.ay - a.ay - dy)
            const distance = Math.hypot(dx, dy) + beside
            together.push({ a, b, rank: 1, support: count, distance })
          }
          return undefined
        })
      }
      if (this.isPauseDue(16 * common.length)) yield i / earlier.length
    }
    return together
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
      const rank = 2 * shared === a.pts.length ? 0 : 2
      if (shared) candidates.push({ a, b, rank, support: shared, distance: anchorDistance(a, b) })
      if (this.isPauseDue(a.pts.length + b.pts.length)) yield
    }
    return candidates
  }

  private twinsOf(a: Feature): Candidate[] {
    const keys = this.shapes.nearKeysOf(a)
    const met = new Set<Feature>()
    for (const grid of this.byShape) {
      let examined = 0
      for (const key of keys) {
        grid.near(key, a.ax, a.ay, (b) => {
          examined += 1
          met.add(b)
          return examined < MAX_CAND ? undefined : 'stop'
        })
        if (examined >= MAX_CAND) break
      }
      this.work += examined * a.pts.length
      if (examined < MAX_CAND) break
    }
    const twins: Candidate[] = []
    for (const b of met) {
      const distance = anchorDistance(a, b)
      if (distance <= this.moveRadius && within(a, b, this.tol, b.ax - a.ax, b.ay - a.ay)) {
        twins.push({ a, b, rank: 2, support: 0, distance })
      }
    }
    return twins.sort(better)
  }

  private countMove({ a, b }: Candidate): void {
    const [dx, dy] = [b.ax - a.ax, b.ay - a.ay]
    // Both ways fit into one number, in longer steps where moves may be very long. Most moves are round numbers:
    // a third more keeps them away from where rounding turns from one to the next.
    const step = Math.max(this.tol, this.moveRadius / 2 ** 25)
    const key = Math.round(dx / step + 1 / 3) * 2 ** 27 + Math.round(dy / step + 1 / 3)
    const move = this.moves.get(key)
    if (!move) {
      this.moves.set(key, { dx, dy, count: 1 })
      return
    }
    move.count += 1
    if (move.count === 2) this.repeated.push(move)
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

/** Keys that equal shapes share wherever they lie, rounded so that nearly equal ones mostly do, too. */
class Shapes {
  private readonly bin: number
  private readonly identities = new Map<string, number>()

  constructor(tol: number) {
    this.bin = 4 * tol
  }

  keyOf(feature: Feature): string {
    let identity = this.identities.get(feature.s)
    if (identity === undefined) {
      identity = this.identities.size
      this.identities.set(feature.s, identity)
    }
    return keyFrom(identity, this.componentsOf(feature).map(Math.round))
  }

  /** Its own key first, then those on the other side of the roundings that were closest. */
  nearKeysOf(feature: Feature): string[] {
    const identity = this.identities.get(feature.s)
    if (identity === undefined) return []
    const values = this.componentsOf(feature)
    const bins = values.map(Math.round)
    const places = Math.min(feature.pts.length - 2, 2 * (MAX_PTS - 1))
    const edges = values
      .map((value, at) => ({ at, edge: 0.5 - Math.abs(value - bins[at]) }))
      // A point may be off by the tolerance at both of its ends, a length only once.
      .filter(({ at, edge }) => edge <= (at < places ? 0.5 : 0.25))
      .sort((a, b) => a.edge - b.edge)
      .slice(0, MAX_NEAR_COMPONENTS)
    const keys: string[] = []
    for (let chosen = 0; chosen < 2 ** edges.length; chosen++) {
      const moved = [...bins]
      for (const [bit, { at }] of edges.entries()) {
        if (chosen & (1 << bit)) moved[at] += values[at] >= bins[at] ? 1 : -1
      }
      keys.push(keyFrom(identity, moved))
    }
    return keys
  }

  /** Points after the first, relative to it, and lengths, in bins. */
  private componentsOf({ pts, sc, ax, ay }: Feature): number[] {
    const values: number[] = []
    for (let at = 2; at < pts.length && at < 2 * MAX_PTS; at += 2) {
      values.push((pts[at] - ax) / this.bin, (pts[at + 1] - ay) / this.bin)
    }
    for (let at = 0; at < sc.length && at < MAX_PTS; at++) values.push(sc[at] / this.bin)
    return values
  }
}

/** Adding 0 makes one zero of both. */
const keyFrom = (identity: number, bins: readonly number[]) =>
  `${identity}|${bins.map((bin) => bin + 0).join()}`
