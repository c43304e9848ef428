/**
 * Each pair of objects with the same signature votes for the move that would put one on the other. Votes are
 * counted by cells as small as the tolerance, however far apart they lie: in larger ones the votes of many
 * chance pairs outweigh those that agree.
 */
import type { Steps } from '../../model/steps.ts'
import type { Box } from '../../model/types.ts'

/** The votes for one rotation, each at the same place of the four lists. */
export interface Votes extends VoteLists {
  /** How many objects of the earlier drawing there are. */
  n: number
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
}

const NO_AGREEMENT: Agreement = { dx: 0, dy: 0, votes: 0 }

/** How many cells are looked into. */
const PEAK_SEEDS = 8
const MAX_CELLS = 2 ** 22
const VOTES_PER_STEP = 65_536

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

  agreement(): Agreement {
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

interface Peaks {
  tol: number
  /** Moves that fewer objects agree on are of no interest. */
  toReach: number
}

/** The moves that most objects agree on, in no order. */
export function* peaksSteps(votes: Votes, { tol, toReach }: Peaks): Steps<Agreement[]> {
  const peaks: Agreement[] = []
  let most = toReach
  for (const [seed, start] of (yield* heaviestCellsSteps(votes, 2 * tol)).entries()) {
    yield seed / PEAK_SEEDS
    // What agrees may lie where four cells meet.
    if (4 * start.score < most) break
    const near = new ChosenVotes(votes)
    yield* near.narrowSteps(start, 3 * tol)
    const around = yield* near.bestCellsSteps(tol, 1)
    // Other votes may draw the centre so far aside that the peak itself would be out of reach.
    const heaviest = yield* near.bestCellsSteps(tol, 1, weightAt)
    let peak = NO_AGREEMENT
    for (const place of [...around.centres, ...heaviest.centres]) {
      const close = near.copy()
      yield* close.narrowSteps(place, tol)
      const found = close.agreement()
      if (found.votes > peak.votes) peak = found
    }
    most = Math.max(most, peak.votes / 2)
    if (peak.votes >= most) peaks.push(peak)
  }
  return peaks
}

/**
 * The cells with the most votes, best first. Cells share counters by chance, which at worst brings in one that
 * isn't among the best.
 */
function* heaviestCellsSteps(votes: Votes, cell: number): Steps<BestCell[]> {
  const { vx, vy, vw } = votes
  const { length } = vx
  const weights = new Float32Array(Math.min(2 ** Math.ceil(Math.log2(2 * length + 2)), MAX_CELLS))
  for (let from = 0; from < length; from += VOTES_PER_STEP) {
    weigh(weights, votes, cell, from, Math.min(from + VOTES_PER_STEP, length))
    yield
  }
  const heaviest: { counter: number; score: number }[] = []
  for (let counter = 0; counter < weights.length; counter++) {
    if (counter % (4 * VOTES_PER_STEP) === 0) yield
    const score = weights[counter]
    if (!score || (heaviest.length === PEAK_SEEDS && score <= heaviest[PEAK_SEEDS - 1].score))
      continue
    const place = heaviest.findIndex((other) => other.score < score)
    heaviest.splice(place < 0 ? heaviest.length : place, 0, { counter, score })
    if (heaviest.length > PEAK_SEEDS) heaviest.pop()
  }
  const least = heaviest.at(-1)?.score ?? 0
  const cells = new Map<string, BestCell>()
  for (let i = 0; i < length; i++) {
    if (i % VOTES_PER_STEP === 0) yield
    const column = cellAt(vx[i], cell)
    const row = cellAt(vy[i], cell)
    const counter = counterOf(column, row, weights.length)
    if (weights[counter] < least || !heaviest.some((one) => one.counter === counter)) continue
    const key = `${column},${row}`
    const known = cells.get(key)
    if (known) known.score += vw[i]
    else cells.set(key, { score: vw[i], x: centreOf(column, cell), y: centreOf(row, cell) })
  }
  return [...cells.values()].sort((a, b) => b.score - a.score).slice(0, PEAK_SEEDS)
}

function weigh(
  weights: Float32Array,
  { vx, vy, vw }: Votes,
  cell: number,
  from: number,
  to: number,
): void {
  for (let i = from; i < to; i++) {
    weights[counterOf(cellAt(vx[i], cell), cellAt(vy[i], cell), weights.length)] += vw[i]
  }
}

/**
 * Moves are often round numbers, with the rounding of a turn. With the edges of cells there, too, votes that agree
 * would fall on either side, and those for the neighbour in a regular array could outweigh them.
 */
const OFF_ROUND = 0.381966

const cellAt = (offset: number, cell: number): number => Math.floor(offset / cell + OFF_ROUND)
const centreOf = (at: number, cell: number): number => (at + 0.5 - OFF_ROUND) * cell

function counterOf(column: number, row: number, counters: number): number {
  let hash = Math.imul(column | 0, 0x9e3779b1) ^ Math.imul(row | 0, 0x85ebca6b)
  hash ^= hash >>> 15
  return (Math.imul(hash, 0x27d4eb2f) >>> 8) & (counters - 1)
}
