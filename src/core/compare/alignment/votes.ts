/**
 * Each pair of objects with the same signature votes for the move that would put one on the other. The move
 * that most objects agree on is found from coarse to fine, because no fine count of all votes would fit.
 */
import type { Steps } from '../../model/steps.ts'
import type { Box } from '../../model/types.ts'

/** The votes for one rotation, each at the same place of the four lists. */
export interface Votes extends VoteLists {
  /** How many objects of the earlier drawing there are. */
  n: number
  /** How many of them have a vote. */
  voters: number
}

interface VoteLists {
  vx: Float64Array
  vy: Float64Array
  vw: Float32Array
  /** Which object of the earlier drawing voted. */
  vi: Int32Array
  /** For a choice among them. */
  room: Int32Array
}

/** Lists that serve one rotation after the other: they take a hundred megabytes. */
export class VoteRoom {
  private lists = makeLists(0)

  listsFor(count: number): VoteLists {
    if (this.lists.vx.length < count) this.lists = makeLists(Math.ceil(1.3 * count))
    const { vx, vy, vw, vi, room } = this.lists
    return {
      vx: vx.subarray(0, count),
      vy: vy.subarray(0, count),
      vw: vw.subarray(0, count),
      vi: vi.subarray(0, count),
      room: room.subarray(0, count),
    }
  }
}

function makeLists(count: number): VoteLists {
  return {
    vx: new Float64Array(count),
    vy: new Float64Array(count),
    vw: new Float32Array(count),
    vi: new Int32Array(count),
    room: new Int32Array(count),
  }
}

export interface Agreement {
  dx: number
  dy: number
  /** How many objects of the earlier drawing agree. */
  votes: number
  /** Their share, from 0 to 1. */
  confidence: number
}

export const NO_AGREEMENT: Agreement = { dx: 0, dy: 0, votes: 0, confidence: 0 }

const PEAK_SEEDS = 8
const FINER = 8
const FIRST_CELLS = 64
const MAX_CELLS = 2 ** 22
const VOTES_PER_STEP = 65_536

/** What the votes within `tol` of a place agree on. */
export function* votesNearSteps(
  votes: Votes,
  place: Place,
  tol: number,
  laterCount: number,
): Steps<Agreement> {
  const near = new ChosenVotes(votes)
  yield* near.narrowSteps(place, tol)
  return near.agreement(laterCount)
}

interface Place {
  x: number
  y: number
}

interface BestCell extends Place {
  /** The weight of the votes in and around the cell. */
  score: number
}

/** The votes looked at, fewer with every step. Their long loops are functions of their own, which run far faster than in a generator. */
class ChosenVotes {
  private readonly votes: Votes
  private chosen: Int32Array
  length: number

  constructor(votes: Votes, chosen?: Int32Array) {
    this.votes = votes
    this.chosen = chosen ?? votes.room.subarray(0, votes.vx.length)
    this.length = this.chosen.length
    if (!chosen) for (let i = 0; i < this.length; i++) this.chosen[i] = i
  }

  copy(): ChosenVotes {
    return new ChosenVotes(this.votes, this.chosen.slice(0, this.length))
  }

  *narrowSteps({ x, y }: Place, reach: number): Steps<void> {
    const { length } = this
    let kept = 0
    for (let from = 0; from < length; from += VOTES_PER_STEP) {
      kept = this.narrow(from, Math.min(from + VOTES_PER_STEP, length), kept, x, y, reach)
      yield
    }
    this.length = kept
  }

  private narrow(from: number, to: number, kept: number, x: number, y: number, reach: number) {
    const { chosen } = this
    const { vx, vy } = this.votes
    for (let i = from; i < to; i++) {
      const vote = chosen[i]
      if (Math.abs(vx[vote] - x) <= reach && Math.abs(vy[vote] - y) <= reach) chosen[kept++] = vote
    }
    return kept
  }

  /** The centres of the `count` cells with the most votes in and around them, best first. */
  *bestCellsSteps(
    given: number,
    count: number,
    scoreOf = weightAround,
  ): Steps<{ cell: number; centres: BestCell[] }> {
    const { minx, miny, maxx, maxy } = this.extent()
    yield
    // A rim of empty cells around them spares the sums a look at the edges.
    let cell = given
    const cellsOver = (span: number) => Math.floor(span / cell) + 3
    while (cellsOver(maxx - minx) * cellsOver(maxy - miny) > MAX_CELLS) cell *= 2
    const rows = cellsOver(maxy - miny)
    const weights = new Float64Array(cellsOver(maxx - minx) * rows)
    for (let from = 0; from < this.length; from += VOTES_PER_STEP) {
      this.weigh(weights, rows, cell, minx, miny, from)
      yield
    }
    const best: { at: number; score: number }[] = []
    for (let at = rows + 1; at < weights.length - rows - 1; at++) {
      if (at % VOTES_PER_STEP === 0) yield
      if (!weights[at]) continue
      const score = scoreOf(weights, at, rows)
      if (best.length === count && score <= best[count - 1].score) continue
      const place = best.findIndex((other) => other.score < score)
      best.splice(place < 0 ? best.length : place, 0, { at, score })
      if (best.length > count) best.pop()
    }
    const centres = best.map(({ at, score }) => ({
      score,
      x: minx + (Math.floor(at / rows) - 0.5) * cell,
      y: miny + ((at % rows) - 0.5) * cell,
    }))
    return { cell, centres }
  }

  private extent(): Box {
    const { chosen, length } = this
    const { vx, vy } = this.votes
    let [minx, miny, maxx, maxy] = [Infinity, Infinity, -Infinity, -Infinity]
    for (let i = 0; i < length; i++) {
      const x = vx[chosen[i]]
      const y = vy[chosen[i]]
      if (x < minx) minx = x
      if (x > maxx) maxx = x
      if (y < miny) miny = y
      if (y > maxy) maxy = y
    }
    return { minx, miny, maxx, maxy }
  }

  private weigh(
    weights: Float64Array,
    rows: number,
    cell: number,
    minx: number,
    miny: number,
    from: number,
  ): void {
    const { chosen } = this
    const { vx, vy, vw } = this.votes
    const to = Math.min(from + VOTES_PER_STEP, this.length)
    for (let i = from; i < to; i++) {
      const vote = chosen[i]
      const column = Math.floor((vx[vote] - minx) / cell) + 1
      weights[column * rows + Math.floor((vy[vote] - miny) / cell) + 1] += vw[vote]
    }
  }

  agreement(laterCount: number): Agreement {
    const { votes, length } = this
    if (!length) return NO_AGREEMENT
    const chosen = this.chosen.subarray(0, length)
    const agreeing = new Uint8Array(votes.n)
    let count = 0
    for (const vote of chosen) {
      const i = votes.vi[vote]
      if (!agreeing[i]) count += 1
      agreeing[i] = 1
    }
    return {
      dx: median(votes.vx, chosen),
      dy: median(votes.vy, chosen),
      votes: count,
      confidence: Math.min(1, count / Math.max(1, Math.min(votes.n, laterCount))),
    }
  }
}

function weightAround(weights: Float64Array, at: number, rows: number): number {
  let sum = 0
  for (const column of [at - rows, at, at + rows]) {
    sum += weights[column - 1] + weights[column] + weights[column + 1]
  }
  return sum
}

const weightAt = (weights: Float64Array, at: number): number => weights[at]

/** Enough to find the middle by, and quickly sorted. */
const SAMPLES = 20_000

/** Unlike the mean it is exactly the move that most agree on, whatever others lie within the tolerance. */
function median(offsets: Float64Array, chosen: Int32Array): number {
  const step = Math.ceil(chosen.length / SAMPLES)
  const sample = new Float64Array(Math.ceil(chosen.length / step))
  for (let i = 0; i < sample.length; i++) sample[i] = offsets[chosen[i * step]]
  return sample.sort()[sample.length >> 1]
}

interface Peak {
  /** The size of both drawings together. */
  extent: number
  tol: number
  laterCount: number
  /** A peak with no more votes is of no interest. */
  toBeat: number
}

/** What most objects agree on. */
export function* peakSteps(
  votes: Votes,
  { extent, tol, laterCount, toBeat }: Peak,
): Steps<Agreement> {
  if (!votes.vx.length) return NO_AGREEMENT
  const coarse = yield* new ChosenVotes(votes).bestCellsSteps(extent / FIRST_CELLS, PEAK_SEEDS)
  let peak = NO_AGREEMENT
  for (const [seed, start] of coarse.centres.entries()) {
    yield seed / PEAK_SEEDS
    // Each vote counts at least one.
    if (start.score <= Math.max(toBeat, peak.votes)) break
    const near = new ChosenVotes(votes)
    let { cell } = coarse
    let centre: Place = start
    yield* near.narrowSteps(centre, 1.5 * cell)
    while (cell > tol && cell < Infinity && near.length) {
      const finer = yield* near.bestCellsSteps(Math.max(cell / FINER, tol), 1)
      cell = finer.cell
      centre = finer.centres[0]
      yield* near.narrowSteps(centre, 1.5 * cell)
    }
    // Other votes may draw the centre so far aside that the peak itself would be out of reach.
    const heaviest = yield* near.bestCellsSteps(tol, 1, weightAt)
    for (const place of [centre, ...heaviest.centres]) {
      const close = near.copy()
      yield* close.narrowSteps(place, tol)
      const found = close.agreement(laterCount)
      if (found.votes > peak.votes) peak = found
    }
  }
  return peak
}
