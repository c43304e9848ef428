/**
 * Pairs what isn't equal: an object that shares points with another is that one changed, and one of the same
 * shape a short way off is that one moved. The likeliest pairs of all are chosen first. Of several equal objects,
 * the nearest is meant, unless many made the same longer move: the lines of a grille stay together.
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
/** For how many equal objects in all it is counted who else moved that way; each has the nearest of its own. */
const MAX_COUNTED = 500_000
/** In tolerances. What lies closer together than this needs no narrower search. */
const SHORTEST_REACH = 100
/** Where nearly everything differs, each object keeps only its best candidates. */
const MAX_CANDIDATES = 4_000_000
const FEWEST_KEPT = 16
const WORK_PER_STEP = 20_000

/** In the measure of moves, for a line of which one end stayed. */
const COST_OF_CHANGE = 4

interface Candidate {
  a: Feature
  b: Feature
  /** How unlikely it is that one became the other. */
  cost: number
  distance: number
}

interface Twin extends Candidate {
  equals: Equals
}

/** Equal objects of the later drawing, and how many could have come there by each move. */
interface Equals {
  count: number
  moves: Map<number, number>
}

const better = (a: Candidate, b: Candidate) => a.cost - b.cost || a.distance - b.distance

const best = <Any extends Candidate>(candidates: Any[], most: number) =>
  candidates.length > most ? candidates.sort(better).slice(0, most) : candidates

/** `earlier` and `later` are what is left of both drawings; `moveRadius` is how far a twin may lie. */
export function* partnersSteps(
  earlier: readonly Feature[],
  later: readonly Feature[],
  tol: number,
  moveRadius: number,
): Steps<ChangedPair[]> {
  const search = new PartnerSearch(tol, moveRadius, later.length)
  yield* phase(search.indexSteps(later), 0, 0.2)
  const candidates = yield* phase(search.candidatesSteps(earlier), 0.2, 0.8)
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
  /** Widest first, as one object far off makes the radius larger than the rest of the drawing. */
  private readonly byShape: CompareGrid<Feature>[] = []
  private readonly equals = new Map<string, Equals>()
  private work = 0

  constructor(tol: number, moveRadius: number, laterCount: number) {
    this.tol = tol
    this.moveRadius = moveRadius
    this.shapes = new Shapes(tol)
    this.byPoint = new CompareGrid(2 * tol, 4 * laterCount)
    let reach = moveRadius
    do {
      this.byShape.push(new CompareGrid(reach, laterCount))
      reach /= 4
    } while (reach > SHORTEST_REACH * tol)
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
      const equals = this.equals.get(key)
      if (equals) equals.count += 1
      else this.equals.set(key, { count: 1, moves: new Map() })
    }
  }

  *candidatesSteps(earlier: readonly Feature[]): Steps<Candidate[]> {
    const all: Candidate[] = []
    const moved: Twin[][] = []
    const kept = Math.max(FEWEST_KEPT, Math.floor(MAX_CANDIDATES / earlier.length))
    const counted = Math.max(MAX_TWINS, Math.floor(MAX_COUNTED / earlier.length))
    for (const [i, a] of earlier.entries()) {
      const met = yield* this.metBy(a)
      for (const candidate of best(yield* this.inPlace(a, met), kept)) all.push(candidate)
      const twins = best(this.twinsOf(a), counted)
      for (const twin of twins) {
        const { moves } = twin.equals
        const move = this.moveOf(twin)
        moves.set(move, (moves.get(move) ?? 0) + 1)
      }
      moved.push(twins)
      // Also the nearest, as some moved otherwise than the many.
      for (const twin of best(twins, MAX_TWINS)) all.push(twin)
      if (this.isPauseDue(64)) yield (0.8 * i) / earlier.length
    }
    for (const [i, twins] of moved.entries()) {
      for (const twin of twins) twin.cost = this.costOf(twin)
      if (twins.length > MAX_TWINS) for (const twin of best(twins, MAX_TWINS)) all.push(twin)
      if (this.isPauseDue(4 * twins.length)) yield 0.8 + (0.2 * i) / earlier.length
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
      const cost = COST_OF_CHANGE * (a.pts.length / 2 / shared - 1)
      if (shared) candidates.push({ a, b, cost, distance: anchorDistance(a, b) })
      if (this.isPauseDue(a.pts.length + b.pts.length)) yield
    }
    return candidates
  }

  /** The equal objects within the radius; where there are too many, those close by. */
  private twinsOf(a: Feature): Twin[] {
    const keys = this.shapes.nearKeysOf(a)
    let twins: Twin[] = []
    for (const grid of this.byShape) {
      twins = []
      let examined = 0
      for (const key of keys) {
        const equals = this.equals.get(key)
        if (!equals) continue
        grid.near(key, a.ax, a.ay, (b) => {
          examined += 1
          const distance = anchorDistance(a, b)
          if (distance <= this.moveRadius && within(a, b, this.tol, b.ax - a.ax, b.ay - a.ay)) {
            twins.push({ a, b, cost: 0, distance, equals })
          }
          return examined < MAX_CAND ? undefined : 'stop'
        })
        if (examined >= MAX_CAND) break
      }
      this.work += examined * a.pts.length
      if (examined < MAX_CAND) break
    }
    return twins
  }

  /**
   * The farther an equal object is, the likelier it is there by chance. A move that many made is told once for all
   * of them, however long it is; what counts is how many of the equal ones made it.
   */
  private costOf(twin: Twin): number {
    const { count, moves } = twin.equals
    const alike = moves.get(this.moveOf(twin)) ?? 1
    const together = Math.log(count / alike) + this.costOfMove(this.moveRadius) / alike
    return Math.min(this.costOfMove(twin.distance), together)
  }

  private costOfMove(distance: number): number {
    return 2 * Math.log(Math.max(1, distance / this.tol))
  }

  /**
   * Both ways in one number, which is why steps are longer where moves may be very long. Moves are round numbers:
   * a third more keeps them away from where the rounding turns.
   */
  private moveOf({ a, b }: Candidate): number {
    const step = Math.max(this.tol, this.moveRadius / 2 ** 25)
    const column = Math.round((b.ax - a.ax) / step + 1 / 3)
    const row = Math.round((b.ay - a.ay) / step + 1 / 3)
    return column * 2 ** 27 + row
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
