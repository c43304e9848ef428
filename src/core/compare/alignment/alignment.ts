/**
 * Finds how an earlier drawing lies on a later one: turned by one of a few angles and moved, never scaled. A
 * large block that was moved by itself gets an alignment of its own.
 */
import { IDENTITY } from '../../geometry/matrix.ts'
import { angleOf } from '../../geometry/vectors.ts'
import { drain, type Steps } from '../../model/steps.ts'
import type { Document, Entity, Matrix, Point } from '../../model/types.ts'
import { phase } from '../pace.ts'
import { expandEntities, type Piece } from '../pieces.ts'
import {
  alignFeature,
  isSanePlace,
  type Move,
  placeOf,
  rotationOf,
  SignatureIndex,
  Signatures,
  turnBy,
  wholeDegrees,
} from './signatures.ts'
import { peaksSteps, VoteRoom, type Votes } from './votes.ts'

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
  /** How far apart what agrees may lie: less than the tolerance in a drawing hardly larger than that. */
  reach: number
  /** Lengths are compared in steps of this. */
  q: number
  longLine: number
  /** Numbers what the signatures of both drawings say. */
  keys: Map<string, number>
  /** The signatures of the later drawing, and where each key stands among them. */
  fb: Signatures
  index: SignatureIndex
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

/** Of the objects at either end, this share may be strays. */
const STRAYS = 0.02
const SAMPLES = 20_000

/** The diagonal of the box around the objects, but for a few far-off ones, which would make all lengths alike. */
function* diagonalSteps(earlier: readonly Piece[], later: readonly Piece[]): Steps<number> {
  const step = Math.max(1, Math.ceil((earlier.length + later.length) / SAMPLES))
  const xs: number[] = []
  const ys: number[] = []
  for (const pieces of [earlier, later]) {
    for (let i = 0; i < pieces.length; i += step) {
      const place = placeOf(pieces[i].e)
      if (!place || !isSanePlace(place.x, place.y)) continue
      xs.push(place.x)
      ys.push(place.y)
    }
    yield
  }
  const strays = Math.floor(xs.length * STRAYS)
  const span = (places: number[]) => {
    const sorted = Float64Array.from(places).sort()
    const whole = sorted[sorted.length - 1] - sorted[0]
    return sorted[sorted.length - 1 - strays] - sorted[strays] || whole
  }
  return (xs.length && Math.hypot(span(xs), span(ys))) || 1
}

/** In a drawing as small as some thousand tolerances, objects must lie closer than that to be told apart. */
const REACH_SHARE = 1e-4
/** What was drawn anew may lie that far aside; with more, any two drawings would agree. */
const ROUGH_SHARE = 1e-3

interface Aligned {
  context: AlignContext
  transform: Transform
}

/** How the earlier drawing lies on the later one, and what else can be asked of them. */
export function* alignSteps(
  earlier: readonly Piece[],
  later: readonly Piece[],
  tol: number,
  rotations: readonly number[],
): Steps<Aligned> {
  const diag = yield* diagonalSteps(earlier, later)
  const reach = Math.min(tol, REACH_SHARE * diag)
  const context = yield* phase(contextSteps(later, { tol, reach, diag }), 0, 0.1)
  const fa = yield* phase(signaturesSteps(earlier, context), 0.1, 0.15)
  const { atVotes: _, ...transform } = yield* phase(
    bestTransformSteps(context, fa, rotations),
    0.15,
    reach < tol ? 0.5 : 1,
  )
  if (reach === tol || 2 * transform.votes >= earlier.length) return { context, transform }
  const further = Math.min(tol, ROUGH_SHARE * diag)
  const roughly = yield* phase(contextSteps(later, { tol, reach: further, diag }), 0.5, 0.6)
  const roughA = yield* phase(signaturesSteps(earlier, roughly), 0.6, 0.65)
  const seeking = bestTransformSteps(roughly, roughA, rotations, transform.m)
  const { atVotes, ...rough } = yield* phase(seeking, 0.65, 1)
  return rough.votes > atVotes ? { context: roughly, transform: rough } : { context, transform }
}

function* contextSteps(
  later: readonly Piece[],
  { tol, reach, diag }: Pick<AlignContext, 'tol' | 'reach'> & { diag: number },
): Steps<AlignContext> {
  const q = Math.max(reach, diag * 2e-5)
  const longLine = diag * 0.02
  const keys = new Map<string, number>()
  const fb = yield* signaturesSteps(later, { q, longLine, keys })
  const indexed = yield* indexedSteps(fb, reach)
  return { tol, reach, q, longLine, keys, ...indexed, room: new VoteRoom() }
}

function* indexedSteps(
  fb: Signatures,
  reach: number,
): Steps<Pick<AlignContext, 'fb' | 'byKey' | 'index'>> {
  const byKey = new Map<number, number[]>()
  for (let i = 0; i < fb.length; i++) {
    if (i % 16_384 === 0) yield
    if (!fb.w[i]) continue
    const key = fb.keyAt(i, 0)
    const known = byKey.get(key)
    if (known) known.push(i)
    else byKey.set(key, [i])
  }
  const index = new SignatureIndex(fb, reach)
  yield* index.fillSteps()
  return { fb, byKey, index }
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

/** The votes of every `step`th object of the earlier drawing turned by `degrees`, the rarest signatures first. */
function* gatherVotesSteps(
  { fb, byKey, room }: AlignContext,
  fa: Signatures,
  degrees: number,
  step: number,
): Steps<Votes> {
  const groups = new Map<number, KeyGroup>()
  for (let i = 0; i < fa.length; i += step) {
    if (i % (16_384 * step) === 0) yield
    if (!fa.w[i]) continue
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
  const votes: Votes = { ...room.listsFor(total), n: fa.length }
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

/** A move that puts so many objects on their like is no chance. */
const CLEAR_SHARE = 0.1

/** So many may agree by chance where others don't. */
const CHANCE = 8
/** What agrees exactly lies as near as this share of the reach. */
const EXACT_SHARE = 1e-3

/** So many objects tell which of two moves is better. */
const JUDGES = 20_000

/**
 * The rotation and move that puts most objects of the earlier drawing on their like in the later one. Votes only
 * propose moves: those of few objects, or of none, may still leave more unchanged. What is the best of all
 * must beat staying where `at`, or nothing, puts the drawing.
 */
function* bestTransformSteps(
  context: AlignContext,
  fa: Signatures,
  rotations: readonly number[],
  at: Matrix = IDENTITY,
): Steps<BestTransform> {
  const { reach, fb, index } = context
  const laterCount = fb.length
  const step = Math.max(1, Math.ceil(fa.length / JUDGES))
  const still = moveOf(at)
  let best = still
  let agreeing = yield* index.agreeingSteps(fa, still, { step })
  let nextBest = 0
  let strongest = 0
  for (const [i, degrees] of rotations.entries()) {
    const progress = (share: number) => (i + share) / rotations.length
    // What could still be better than a good move is seen in a part of the votes, too.
    const every = 2 * agreeing * step > fa.length ? step : 1
    const gathering = gatherVotesSteps(context, fa, degrees, every)
    const votes = yield* phase(gathering, progress(0), progress(0.4))
    const toReach = strongest / 2 / every
    const seeking = peaksSteps(votes, { tol: reach, toReach })
    for (const { dx, dy, votes: backing } of yield* phase(seeking, progress(0.4), progress(0.9))) {
      strongest = Math.max(strongest, backing * every)
      const move = { degrees, dx, dy }
      const found = yield* index.agreeingSteps(fa, move, { step })
      if (!isSameMove(move, best, 4 * reach))
        nextBest = Math.max(nextBest, Math.min(found, agreeing))
      // In rows closer than the tolerance, a move a little aside puts as many on the neighbours of their like.
      let closer = 0
      if (isSameMove(move, best, 2 * reach)) {
        const exactly = { step, reach: EXACT_SHARE * reach }
        closer = yield* index.agreeingSteps(fa, move, exactly)
        closer -= yield* index.agreeingSteps(fa, best, exactly)
      }
      if (found + closer <= agreeing) continue
      best = move
      agreeing = found
    }
  }
  // Any two drawings have something that agrees by chance, as well in one place as in another.
  const smaller = Math.min(fa.length, laterCount)
  if (agreeing * step < CLEAR_SHARE * smaller && agreeing < 2 * nextBest + CHANCE) best = still
  const atVotes = yield* index.agreeingSteps(fa, still)
  const votes = best === still ? atVotes : yield* index.agreeingSteps(fa, best)
  const confidence = Math.min(1, votes / Math.max(1, Math.min(fa.length, laterCount)))
  const { degrees } = best
  const isStill =
    degrees % 360 === 0 && Math.max(Math.abs(best.dx), Math.abs(best.dy)) <= NO_MOVE * reach
  const [dx, dy] = isStill ? [0, 0] : [best.dx, best.dy]
  const [cos, sin] = turnBy(degrees)
  const m: Matrix = [cos, sin, 0 - sin, cos, dx, dy]
  return { m, rot: wholeDegrees(degrees), dx, dy, votes, confidence, atVotes }
}

const moveOf = (m: Matrix): Move => ({ degrees: rotationOf(m), dx: m[4], dy: m[5] })

const isSameMove = (a: Move, b: Move, reach: number): boolean =>
  isSameRotation(a.degrees, b.degrees) && Math.hypot(a.dx - b.dx, a.dy - b.dy) <= reach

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
  const groups: AlignedGroup[] = []
  const met = new Uint8Array(context.fb.length)
  for (const [insert, pieces] of [...large, [null, others] as const]) {
    const fa = yield* signaturesSteps(pieces, context)
    const inPlace = yield* context.index.agreeingSteps(fa, moveOf(global), { met })
    groups.push({ insert, pieces, fa, inPlace })
  }
  // What others stayed on is no place to move to: it would leave those without their like.
  const free = { ...context, ...(yield* indexedSteps(context.fb.without(met), context.reach)) }
  const left: string[] = []
  let tried = 0
  for (const { insert, pieces, fa, inPlace } of groups) {
    const from = tried / earlier.length
    tried += pieces.length
    const name = insert?.type === 'INSERT' ? insert.block : MODEL_GROUP
    const fewestVotes = Math.max(MIN_REALIGN_VOTES, 2 * inPlace)
    const own =
      fa.length < fewestVotes
        ? null
        : yield* phase(
            bestTransformSteps(free, fa, rotations, global),
            from,
            tried / earlier.length,
          )
    if (!own || own.votes < fewestVotes || !isElsewhere(own.m, global, context.tol)) {
      if (insert) left.push(name)
      continue
    }
    const { atVotes: _, ...transform } = own
    result.realigned.push(insert ? { name, ...transform } : { name, ...transform, ref: left })
    for (const { top } of pieces) result.topM.set(top, own.m)
  }
  return result
}

/** What may have an alignment of its own: a large block, or all that lies in none. */
interface AlignedGroup {
  insert: Entity | null
  pieces: readonly Piece[]
  fa: Signatures
  /** How many of its objects are where the whole drawing puts them. */
  inPlace: number
}

const isElsewhere = (m: Matrix, global: Matrix, tol: number): boolean =>
  Math.hypot(m[4] - global[4], m[5] - global[5]) > 2 * tol ||
  !isSameRotation(rotationOf(m), rotationOf(global))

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
  return drain(alignSteps(earlier, expandEntities(b), Math.max(tol, 1e-9), rotations)).transform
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
