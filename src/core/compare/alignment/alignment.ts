/**
 * Finds how an earlier drawing lies on a later one: turned by one of a few angles and moved, never scaled. A
 * large block that was moved by itself gets an alignment of its own.
 */
import { angleOf } from '../../geometry/vectors.ts'
import { drain, type Steps } from '../../model/steps.ts'
import type { Document, Entity, Matrix, Point } from '../../model/types.ts'
import { phase } from '../pace.ts'
import { expandEntities, type Piece } from '../pieces.ts'
import {
  alignFeature,
  isSanePlace,
  rotationOf,
  Signatures,
  turnBy,
  wholeDegrees,
} from './signatures.ts'
import { NO_AGREEMENT, peakSteps, VoteRoom, type Votes, votesNearSteps } from './votes.ts'

/** A signature that more pairs share says nothing. */
const MAX_KEY_PAIRS = 8192
const MAX_VOTES = 4_000_000
const MIN_GROUP = 200
const GROUP_SHARE = 0.02
const MIN_REALIGN_VOTES = 20
/** A move so much smaller than the tolerance is the rounding of none. */
const NO_MOVE = 1e-3

export const QUARTER_TURNS: readonly number[] = [0, 90, 180, 270]
/** Names the group of all that lies in no large block. */
export const MODEL_GROUP = '*Model_Space'

/** What is known of both drawings before any rotation is tried. */
export interface AlignContext {
  tol: number
  diag: number
  /** Lengths are compared in steps of this. */
  q: number
  longLine: number
  /** Numbers what the signatures of both drawings say. */
  keys: Map<string, number>
  /** The signatures of the later drawing, and where each key stands among them. */
  fb: Signatures
  byKey: Map<number, number[]>
  room: VoteRoom
}

export interface Transform {
  m: Matrix
  /** Whole degrees. */
  rot: number
  dx: number
  dy: number
  votes: number
  confidence: number
}

export interface RealignedGroup extends Transform {
  /** A block, or the model itself for all other objects. */
  name: string
  /** For all other objects: the large blocks that stayed. */
  ref?: string[]
}

export interface Realignment {
  realigned: RealignedGroup[]
  /** The matrix of each entity of the model whose group has one of its own. */
  topM: Map<Entity, Matrix>
}

function firstPoint(e: Entity): Point | undefined {
  if ('p1' in e) return e.p1
  if ('c' in e) return e.c
  if ('p' in e && e.p) return e.p
  return 'vertices' in e ? e.vertices[0] : undefined
}

export function* alignContextSteps(
  earlier: readonly Piece[],
  later: readonly Piece[],
  tol: number,
): Steps<AlignContext> {
  let [minx, miny, maxx, maxy] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const pieces of [earlier, later]) {
    for (const [i, { e }] of pieces.entries()) {
      if (i % 16_384 === 0) yield
      const p = firstPoint(e)
      if (!p || !isSanePlace(p.x, p.y)) continue
      minx = Math.min(minx, p.x)
      maxx = Math.max(maxx, p.x)
      miny = Math.min(miny, p.y)
      maxy = Math.max(maxy, p.y)
    }
  }
  const diag = (maxx > -Infinity && Math.hypot(maxx - minx, maxy - miny)) || 1
  const q = Math.max(tol, diag * 2e-5)
  const longLine = diag * 0.02
  const keys = new Map<string, number>()
  const fb = yield* signaturesSteps(later, { q, longLine, keys })
  const byKey = new Map<number, number[]>()
  for (let i = 0; i < fb.length; i++) {
    if (i % 16_384 === 0) yield
    const key = fb.keyAt(i, 0)
    const known = byKey.get(key)
    if (known) known.push(i)
    else byKey.set(key, [i])
  }
  return { tol, diag, q, longLine, keys, fb, byKey, room: new VoteRoom() }
}

function* signaturesSteps(
  pieces: readonly Piece[],
  { q, longLine, keys }: Pick<AlignContext, 'q' | 'longLine' | 'keys'>,
): Steps<Signatures> {
  const signatures = new Signatures(pieces.length)
  for (const [i, { e }] of pieces.entries()) {
    if (i % 2048 === 0) yield i / pieces.length
    const signature = alignFeature(e, q, longLine)
    if (signature) signatures.add(signature, keys)
  }
  return signatures
}

/** Where a key stands among the signatures of the earlier and of the later drawing. */
interface KeyGroup {
  own: number[]
  others: readonly number[]
}

/** The votes of the earlier drawing turned by `degrees`, the rarest signatures first. */
function* gatherVotesSteps(
  { fb, byKey, room }: AlignContext,
  fa: Signatures,
  degrees: number,
): Steps<Votes> {
  const groups = new Map<number, KeyGroup>()
  for (let i = 0; i < fa.length; i++) {
    if (i % 16_384 === 0) yield
    const key = fa.keyAt(i, degrees)
    const group = groups.get(key)
    if (group) group.own.push(i)
    else {
      const others = byKey.get(key)
      if (others) groups.set(key, { own: [i], others })
    }
  }
  const byPairs: KeyGroup[][] = []
  for (const group of groups.values()) {
    const pairs = group.own.length * group.others.length
    if (pairs > MAX_KEY_PAIRS) continue
    byPairs[pairs] ??= []
    byPairs[pairs].push(group)
  }
  const voting: KeyGroup[] = []
  let total = 0
  for (const [pairs, sharing] of byPairs.entries()) {
    for (const group of sharing ?? []) {
      if (total + pairs > MAX_VOTES) break
      total += pairs
      voting.push(group)
    }
    if (total + pairs > MAX_VOTES) break
  }
  yield 0.3
  const votes: Votes = {
    ...room.listsFor(total),
    n: fa.length,
    voters: voting.reduce((sum, { own }) => sum + own.length, 0),
  }
  const turn = turnBy(degrees)
  let vote = 0
  let paused = 0
  for (const group of voting) {
    vote = castVotes(votes, vote, fa, fb, group, turn)
    if (vote - paused > 65_536) {
      paused = vote
      yield 0.3 + (0.7 * vote) / total
    }
  }
  return votes
}

/** Every pair of the group votes; answers how many votes there are then. */
function castVotes(
  { vx, vy, vw, vi }: Votes,
  count: number,
  fa: Signatures,
  fb: Signatures,
  { own, others }: KeyGroup,
  [cos, sin]: readonly [cos: number, sin: number],
): number {
  for (const i of own) {
    const x = cos * fa.x[i] - sin * fa.y[i]
    const y = sin * fa.x[i] + cos * fa.y[i]
    for (const j of others) {
      vx[count] = fb.x[j] - x
      vy[count] = fb.y[j] - y
      vw[count] = Math.min(fa.w[i], fb.w[j])
      vi[count] = i
      count += 1
    }
  }
  return count
}

interface BestTransform extends Transform {
  /** How many objects agree with the matrix asked about. */
  atVotes: number
}

/** The rotation and move that most objects of the earlier drawing agree on. */
export function* bestTransformSteps(
  context: AlignContext,
  earlier: readonly Piece[],
  rotations: readonly number[],
  at: Matrix | null = null,
): Steps<BestTransform> {
  const { tol, diag, fb } = context
  const laterCount = fb.length
  const fa = yield* phase(signaturesSteps(earlier, context), 0, 0.1)
  let best = { ...NO_AGREEMENT, degrees: 0 }
  let atVotes = 0
  for (const [i, degrees] of rotations.entries()) {
    const progress = (share: number) => 0.1 + (0.9 * (i + share)) / rotations.length
    const gathering = gatherVotesSteps(context, fa, degrees)
    const votes = yield* phase(gathering, progress(0), progress(0.4))
    if (at && isSameRotation(degrees, rotationOf(at))) {
      atVotes = (yield* votesNearSteps(votes, { x: at[4], y: at[5] }, tol, laterCount)).votes
    }
    // Nobody could outvote what was found before.
    if (votes.voters <= best.votes) continue
    const seeking = peakSteps(votes, { extent: diag, tol, laterCount, toBeat: best.votes })
    const peak = yield* phase(seeking, progress(0.4), progress(0.9))
    if (peak.votes > best.votes) best = { ...peak, degrees }
  }
  const { votes, confidence, degrees } = best
  const [cos, sin] = turnBy(degrees)
  const isStill =
    degrees % 360 === 0 && Math.max(Math.abs(best.dx), Math.abs(best.dy)) <= NO_MOVE * tol
  const [dx, dy] = isStill ? [0, 0] : [best.dx, best.dy]
  const m: Matrix = [cos, sin, 0 - sin, cos, dx, dy]
  return { m, rot: wholeDegrees(degrees), dx, dy, votes, confidence, atVotes }
}

function isSameRotation(a: number, b: number): boolean {
  const apart = Math.abs(a - b) % 360
  return Math.min(apart, 360 - apart) <= 1e-6
}

/** Aligns each large block, and all the rest, on its own where that fits clearly better than `global`. */
export function* realignSteps(
  context: AlignContext,
  earlier: readonly Piece[],
  global: Matrix,
  rotations: readonly number[],
): Steps<Realignment> {
  const result: Realignment = { realigned: [], topM: new Map() }
  const byInsert = new Map<Entity, Piece[]>()
  for (const [i, piece] of earlier.entries()) {
    if (i % 16_384 === 0) yield
    if (piece.top.type !== 'INSERT' || piece.e === piece.top) continue
    const known = byInsert.get(piece.top)
    if (known) known.push(piece)
    else byInsert.set(piece.top, [piece])
  }
  const fewest = Math.max(MIN_GROUP, GROUP_SHARE * earlier.length)
  const large = [...byInsert].filter(([, pieces]) => pieces.length >= fewest)
  if (!large.length) return result

  const isLarge = new Set(large.map(([insert]) => insert))
  const others = earlier.filter(({ top }) => !isLarge.has(top))
  const left: string[] = []
  let tried = 0
  for (const [insert, pieces] of [...large, [null, others] as const]) {
    const from = tried / earlier.length
    tried += pieces.length
    const trying = bestTransformSteps(context, pieces, rotations, global)
    const own = yield* phase(trying, from, tried / earlier.length)
    const { atVotes, ...transform } = own
    const name = insert?.type === 'INSERT' ? insert.block : MODEL_GROUP
    if (!isOwnAlignment(own, global, context.tol)) {
      if (insert) left.push(name)
      continue
    }
    result.realigned.push(insert ? { name, ...transform } : { name, ...transform, ref: left })
    for (const { top } of pieces) result.topM.set(top, own.m)
  }
  return result
}

function isOwnAlignment({ m, votes, atVotes }: BestTransform, global: Matrix, tol: number) {
  const isElsewhere = Math.hypot(m[4] - global[4], m[5] - global[5]) > 2 * tol
  if (!isElsewhere && isSameRotation(rotationOf(m), rotationOf(global))) return false
  return votes >= Math.max(MIN_REALIGN_VOTES, 2 * atVotes)
}

/**
 * The matrix that puts `a1` on `b1` and, with second points, turns the one direction onto the other. Their
 * distances don't matter: nothing is scaled.
 */
export function transformFromPoints(
  a1: Point,
  a2: Point | null | undefined,
  b1: Point,
  b2: Point | null | undefined,
): Matrix {
  if (!a2 || !b2) return [1, 0, 0, 1, b1.x - a1.x, b1.y - a1.y]
  const turn = angleOf(b1, b2) - angleOf(a1, a2)
  const cos = Math.cos(turn)
  const sin = Math.sin(turn)
  const x = b1.x - (cos * a1.x - sin * a1.y)
  const y = b1.y - (sin * a1.x + cos * a1.y)
  return [cos, sin, -sin, cos, x, y]
}

interface EstimateOptions {
  tol?: number
  rotations?: readonly number[]
}

/** How the model of `a` lies on that of `b`, layers hidden or not. */
export function estimateTransform(
  a: Document,
  b: Document,
  { tol = 1, rotations = QUARTER_TURNS }: EstimateOptions = {},
): Transform {
  const earlier = expandEntities(a)
  const context = drain(alignContextSteps(earlier, expandEntities(b), Math.max(tol, 1e-9)))
  const { atVotes: _, ...transform } = drain(bestTransformSteps(context, earlier, rotations))
  return transform
}

/** As `estimateTransform`, for drawings that weren't turned. */
export function estimateOffset(
  a: Document,
  b: Document,
  { tol }: Pick<EstimateOptions, 'tol'> = {},
): Pick<Transform, 'dx' | 'dy' | 'votes' | 'confidence'> {
  const { dx, dy, votes, confidence } = estimateTransform(a, b, { tol, rotations: [0] })
  return { dx, dy, votes, confidence }
}
