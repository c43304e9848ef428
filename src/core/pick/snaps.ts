/**
 * The object snap under the pointer: the point of the most important kind that is switched on, then the
 * nearest. The search is bounded, since zoomed out everything is near: only the nearest entities are
 * looked at, and what measures outlines stops when its time is up.
 */
import { around, boxDist, INF_BOX } from '../geometry/boxes.ts'
import { contentHits } from '../geometry/contentHits.ts'
import type { CurveAdaptor } from '../geometry/curves/nurbsCurve.ts'
import { curveCurveHits } from '../geometry/curves/nurbsHits.ts'
import { isComposite } from '../geometry/drawnContent.ts'
import {
  curveHits,
  exactCurve,
  intersections,
  mayFill,
  nearestOnPrimitive,
  nearestPoint,
  runAlong,
} from '../geometry/intersect.ts'
import { dist } from '../geometry/matrix.ts'
import { plSegs, segPoint } from '../geometry/polylineParams.ts'
import { type Primitive, primsIntersections } from '../geometry/primitives.ts'
import { type SnapPoint, snapPoints } from '../geometry/snapPoints.ts'
import { along, minus, unit } from '../geometry/vectors.ts'
import { makeLine } from '../model/entities.ts'
import type { Box, Document, Entity, InsertEntity, Point } from '../model/types.ts'
import { pointCount } from '../symbols/symbolWalker.ts'
import { outlineOf, type Part, partsNear, pointsOf } from './insertParts.ts'
import { sizeOf } from './largeBlocks.ts'
import {
  asVertex,
  isLong,
  lineOf,
  type PointedEntity,
  segmentEnds,
  segmentsNear,
} from './longLines.ts'
import { Kept, nearestOnPieces, piecesNear, type Tick } from './outlines.ts'
import { SNAP_KINDS, type SnapKind } from './snapModes.ts'
import type { SpatialIndex } from './spatialIndex.ts'
import { geometricCenter, parallelPoint, perpendicularFeet, tangentPoints } from './specialSnaps.ts'
import type { ExtensionPath } from './tracking.ts'

const SNAP_CANDIDATES = 150
const SNAP_BUDGET_MS = 8
/** Crossings are sought among so many of the nearest entities, and of the nearest pieces of a large INSERT. */
const INT_CANDIDATES = 40
/** An INSERT that shows more isn't taken apart: only what it has near the pointer is looked at. */
const MOST_TAKEN_APART = 500
/** What a large INSERT shows near the pointer is looked at up to so many points, however late it is. */
const SURE_POINTS = 2000

/** A snapped point; the fields after `from` are tracking's. */
export interface SnapResult extends Point {
  kind: SnapKind
  /** The entity it belongs to, for a crossing the first of the two. */
  id?: number
  /** Where the parallel, tracking or extension line starts. */
  from?: Point
  dist?: number
  /** Degrees. */
  angle?: number
  /** The line that a typed distance is measured along. */
  track?: { from: Point; dir: Point }
  /** The tracking line's angle in degrees, 0 up to 180. */
  deg?: number
  path?: ExtensionPath
  /** The two tracking lines that cross. */
  lines?: [TrackingLine, TrackingLine]
}

export interface TrackingLine {
  from: Point
  deg: number
}

export interface SnapOptions {
  /** Every kind when absent. */
  kinds?: ReadonlySet<SnapKind>
  /** The last point entered. */
  from?: Point | null
  /** A direction acquired for parallel lines. */
  parallel?: Point | null
  exclude?: ReadonlySet<number>
  now?: () => number
  budgetMs?: number
  maxCandidates?: number
}

const RANK: ReadonlyMap<SnapKind, number> = new Map(SNAP_KINDS.map((kind, rank) => [kind, rank]))

/** An entity whose outline is near the pointer. */
interface NearEntity {
  e: Entity
  /** Of a large INSERT. */
  parts?: readonly Part[]
  pieces: readonly Primitive[]
  /** The curve of an ellipse or a spline, made when first crossed. */
  curve?: CurveAdaptor | null
  nearest: Point
  distance: number
}

/** The best object snap at most `tol` from `p`. */
export function findSnap(
  index: SpatialIndex,
  p: Point,
  tol: number,
  options: SnapOptions = {},
): SnapResult | null {
  const { kinds, from, parallel, now = () => performance.now() } = options
  const { budgetMs = SNAP_BUDGET_MS, maxCandidates = SNAP_CANDIDATES } = options
  const best = new BestSnap(p, tol, kinds)
  const hole = new BestSnap(p, tol, kinds)
  /** The radius of that hole. */
  let rim = 0

  const candidates = nearestCandidates(index, p, tol, maxCandidates, options.exclude)
  const large = candidates.inQueryOrder.map(({ e }) => e).filter((e) => isLarge(index, e))
  // Not before: a large block is boxed when it is first met, which may take longer than all that follows.
  const started = now()
  const tick = (): void => {
    if (now() - started > budgetMs) throw SPENT
  }
  // The other half of the time is for outlines.
  const partsOf = partsAround(index, large, best, () => now() - started > budgetMs / 2)
  for (const { e } of candidates.inQueryOrder) {
    if (isLong(e)) offerPoints(e, best)
    else {
      for (const point of entitySnapPoints(index, e, partsOf.get(e))) {
        best.offer(point, point.kind, e.id)
        if (point.r && hole.offer(point, point.kind, e.id)) rim = point.r
      }
    }
    if (best.takes('gcen')) best.offer(geometricCenter(e), 'gcen', e.id)
  }
  try {
    offerFromOutlines(index, candidates.nearestFirst, partsOf, best, from, tick)
  } catch (error) {
    if (error !== SPENT) throw error
  }
  if (from && parallel) best.offer(parallelPoint(from, p, parallel, tol), 'par')
  // Who points at the centre of a hole means it, though its centre mark may end nearer. Its rim stays in reach.
  const isMeant = hole.distance < best.distance || hole.distance <= Math.min(tol / 4, rim / 2)
  const { found } = isMeant ? hole : best
  return found?.kind === 'par' && from ? { ...found, from: { x: from.x, y: from.y } } : found
}

/** What large INSERTs show around the pointer. Once one part ends close by, those farther away don't matter. */
function partsAround(
  index: SpatialIndex,
  large: readonly InsertEntity[],
  best: BestSnap,
  isLate: () => boolean,
): Map<Entity, readonly Part[]> {
  const { p, tol } = best
  const near = around(p, tol)
  let reach = tol
  let points = 0
  const isEnough = (part: Part | null): boolean => {
    const snaps = part && best.takes('end') ? pointsOf(part) : []
    const ends = snaps.filter(({ kind }) => kind === 'end')
    // The centre of a hole that is pointed at counts beside any end.
    const closest = Math.max(tol / 4, Math.min(...ends.map((end) => dist(end, p))))
    if (closest < reach) {
      reach = closest
      Object.assign(near, around(p, reach))
    }
    // A click has to take the corner that was marked before it, even when the computer is busy for a moment. Counted in
    // points, since a few hundred long splines would hold up the pointer.
    points += part ? pointCount(part.shape) : 1
    return points > SURE_POINTS && isLate()
  }
  return new Map(large.map((e) => [e, partsNear(index, e, near, isEnough)]))
}

function isLarge(index: SpatialIndex, e: Entity): e is InsertEntity {
  return e.type === 'INSERT' && sizeOf(index, e) > MOST_TAKEN_APART
}

/** Thrown when the time for outlines is up. */
const SPENT = new Error('The time for snapping is up.')

/** Offers what lies on outlines: crossings, feet, touching points and the nearest ones. */
function offerFromOutlines(
  index: SpatialIndex,
  candidates: readonly Candidate[],
  partsOf: ReadonlyMap<Entity, readonly Part[]>,
  best: BestSnap,
  from: Point | null | undefined,
  tick: Tick,
): void {
  if (!(['int', 'per', 'tan', 'near'] as const).some((kind) => best.takes(kind))) return
  const near: NearEntity[] = []
  for (const { e } of candidates) {
    tick()
    const found = nearEntity(index, e, partsOf.get(e), best, tick)
    if (found && found.distance <= best.tol) near.push(found)
  }
  near.sort((a, b) => a.distance - b.distance)
  if (best.takes('int')) offerCrossings(index, near, best, tick)
  if (from) {
    tick()
    for (const { e } of near) {
      if (best.takes('per')) for (const q of perpendicularFeet(e, from)) best.offer(q, 'per', e.id)
      if (best.takes('tan')) for (const q of tangentPoints(e, from)) best.offer(q, 'tan', e.id)
    }
  }
  if (!best.takes('near')) return
  for (const found of near) {
    tick()
    if (best.offer(onCurve(index, found, best), 'near', found.e.id)) return
  }
}

/**
 * Splines and blocks are followed in chords. A line that ends on a chord may not reach the curve, and TRIM finds no
 * crossing there.
 */
function onCurve(index: SpatialIndex, found: NearEntity, { p, tol }: BestSnap): Point {
  const { e, nearest } = found
  const u = e.type === 'SPLINE' || isComposite(e) ? unit(minus(nearest, p)) : null
  if (!u) return nearest
  const across = makeLine(along(nearest, u, -tol), along(nearest, u, tol))
  return exactCrossing(index, [{ e: across }, found], nearest, tol)
}

class BestSnap {
  found: SnapResult | null = null
  readonly p: Point
  readonly tol: number
  distance = Infinity
  private readonly kinds: ReadonlySet<SnapKind> | undefined
  private rank = Infinity

  constructor(p: Point, tol: number, kinds: ReadonlySet<SnapKind> | undefined) {
    this.p = p
    this.tol = tol
    this.kinds = kinds
  }

  /** Whether a point of this kind can still be the best. */
  takes(kind: SnapKind): boolean {
    return RANK.get(kind)! <= this.rank && (!this.kinds || this.kinds.has(kind))
  }

  /** Where a point of this kind has to lie to be the best. */
  reach(kind: SnapKind): Box {
    return around(this.p, RANK.get(kind) === this.rank ? this.distance : this.tol)
  }

  /** Whether it is the best so far. */
  offer(q: Point | null, kind: SnapKind, id?: number): boolean {
    if (!q) return false
    const dx = q.x - this.p.x
    const dy = q.y - this.p.y
    const distance = Math.sqrt(dx * dx + dy * dy)
    if (!(distance <= this.tol) || !this.takes(kind)) return false
    const rank = RANK.get(kind)!
    if (rank === this.rank && distance >= this.distance) return false
    this.rank = rank
    this.distance = distance
    this.found = { x: q.x, y: q.y, kind }
    if (id !== undefined) this.found.id = id
    return true
  }
}

interface Candidate {
  e: Entity
  /** Its place in the query order. */
  number: number
  distance: number
}

interface Candidates {
  inQueryOrder: Candidate[]
  nearestFirst: Candidate[]
}

/** How many cells around the pointer are searched at first. */
const FIRST_CELLS = 8

/**
 * The entities nearest to `p` by their boxes. The square that is searched grows until it surely holds
 * enough of them, so that a pointer over a whole drawing costs no more than one over a room.
 */
function nearestCandidates(
  index: SpatialIndex,
  p: Point,
  tol: number,
  most: number,
  exclude: ReadonlySet<number> | undefined,
): Candidates {
  for (
    let reach = Math.min(tol, FIRST_CELLS * index.cellSize);
    ;
    reach = Math.min(tol, 2 * reach)
  ) {
    const candidates: Candidate[] = []
    let sure = 0
    for (const entry of index._query(around(p, reach))) {
      const e = index.entityAt(entry)
      if (exclude?.has(e.id)) continue
      const distance = index.reachDistance(entry, p)
      if (distance <= reach) sure++
      candidates.push({ e, number: candidates.length, distance })
    }
    if (sure < most && reach < tol) continue
    const nearestFirst = [...candidates].sort((a, b) => {
      return a.distance - b.distance || a.number - b.number
    })
    if (nearestFirst.length <= most) return { inQueryOrder: candidates, nearestFirst }
    nearestFirst.length = most
    const inQueryOrder = [...nearestFirst].sort((a, b) => a.number - b.number)
    return { inQueryOrder, nearestFirst }
  }
}

function nearEntity(
  index: SpatialIndex,
  e: Entity,
  parts: readonly Part[] | undefined,
  { p, tol }: BestSnap,
  tick: Tick,
): NearEntity | null {
  try {
    const near = around(p, tol)
    const pieces = parts
      ? nearestPieces(index, parts, p, near, tick)
      : piecesNear(index, e, near, tick)
    const nearest =
      e.type === 'ELLIPSE' ? nearestPoint(e, p, index.doc) : nearestOnPieces(pieces, p, tick)
    return nearest && { e, parts, pieces, nearest, distance: dist(nearest, p) }
  } catch (error) {
    if (error === SPENT) throw error
    return null
  }
}

/** Of a large INSERT, what is nearest: two that lie over each other cross in more places than there is time for. */
function nearestPieces(
  index: SpatialIndex,
  parts: readonly Part[],
  p: Point,
  near: Box,
  tick: Tick,
): Primitive[] {
  const pieces = parts.flatMap((part) => {
    tick()
    return outlineOf(index, part, near)
  })
  if (pieces.length <= INT_CANDIDATES) return pieces
  return pieces
    .map((piece) => ({ piece, distance: dist(nearestOnPrimitive(piece, p), p) }))
    .sort((a, b) => a.distance - b.distance)
    .slice(0, INT_CANDIDATES)
    .map(({ piece }) => piece)
}

/** Offers where the nearest entities cross. */
function offerCrossings(
  index: SpatialIndex,
  near: readonly NearEntity[],
  best: BestSnap,
  tick: Tick,
): void {
  const count = Math.min(near.length, INT_CANDIDATES)
  const before = best.found
  let crossed: readonly [NearEntity, NearEntity] | null = null
  for (let i = 0; i < count; i++) {
    for (let j = i + 1; j < count; j++) {
      tick()
      const [a, b] = [near[i], near[j]]
      const isFill = mayFill(a.e, b.e)
      for (const q of crossings(a, b, tick)) {
        if (boxDist(best.reach('int'), q) > 0) continue
        if (isFill && runAlong(a.pieces, b.pieces, q)) continue
        const { found } = best
        best.offer(q, 'int', a.e.id)
        if (best.found !== found) crossed = [a, b]
      }
    }
  }
  const { found } = best
  if (found && found !== before && crossed?.some(({ e }) => isComposite(e))) {
    Object.assign(found, exactCrossing(index, crossed, found, best.tol))
  }
}

/** So many pairs of shapes are crossed anew for one snap. */
const MOST_PAIRS = 400

/** None for what is damaged. */
function crossingsOrNone(a: Entity, b: Entity, doc: Document): readonly Point[] {
  try {
    return intersections(a, b, doc)
  } catch {
    return []
  }
}

/** Blocks are crossed on their chords; the curves themselves cross a little beside that. */
function exactCrossing(
  index: SpatialIndex,
  crossed: readonly Pick<NearEntity, 'e' | 'parts'>[],
  { x, y }: Point,
  tol: number,
): Point {
  const q = { x, y }
  const { shown } = index
  const { doc } = shown
  const [first, second] = crossed.map(({ e: entity, parts }) => {
    if (parts) return parts.map(({ shape }) => shape)
    const e = shown.seen(entity)
    if (!isComposite(e)) return [e]
    const shapes: Entity[] = []
    contentHits(e, doc, around(q, tol), (shape) => {
      shapes.push(shape)
      return []
    })
    return shapes
  })
  // Zoomed out so far, nobody sees the difference.
  if (first.length * second.length > MOST_PAIRS) return q
  let exact = q
  let least = tol
  for (const a of first) {
    for (const b of second) {
      for (const hit of crossingsOrNone(a, b, doc)) {
        const away = dist(hit, q)
        if (away < least) [exact, least] = [{ x: hit.x, y: hit.y }, away]
      }
    }
  }
  return exact
}

/** So many pairs of pieces are compared between two looks at the clock. */
const PAIRS = 100_000

/** Where two entities cross near the pointer: only the pieces there are tested. */
function crossings(a: NearEntity, b: NearEntity, tick: Tick): readonly Point[] {
  try {
    const [A, B] = [a, b].map((near) => {
      if (near.curve === undefined) near.curve = exactCurve(near.e)
      return near.curve
    })
    if (A && B) return curveCurveHits(A, B)
    const [curve, other] = A ? [A, b] : [B, a]
    if (curve && !isComposite(other.e)) {
      return other.pieces.flatMap((piece) => {
        tick()
        return curveHits(curve, piece)
      })
    }
    const found: Point[] = []
    const atOnce = Math.ceil(PAIRS / (b.pieces.length + 1))
    for (let i = 0; i < a.pieces.length; i += atOnce) {
      if (i) tick()
      found.push(...primsIntersections(a.pieces.slice(i, i + atOnce), b.pieces))
    }
    return found
  } catch (error) {
    if (error === SPENT) throw error
    return []
  }
}

const keptPoints = new Kept<readonly SnapPoint[]>()

/** Offers the ends and middles of a long line, looking only where one can still be the best. */
function offerPoints(e: PointedEntity, best: BestSnap): void {
  const line = lineOf(e)
  if (best.takes('end')) {
    for (const i of segmentsNear(line, best.reach('end'))) {
      for (const end of segmentEnds(line, i)) best.offer(end, 'end', e.id)
    }
  }
  if (e.type === 'LEADER' || !best.takes('mid')) return
  for (const i of segmentsNear(line, best.reach('mid'))) {
    const vertices = segmentEnds(line, i).map(asVertex)
    const [segment] = plSegs({ vertices, closed: false })
    // A bulge between equal vertices has no arc, and so no middle.
    if (segment.arc || Math.abs(segment.bulge) < 1e-12)
      best.offer(segPoint(segment, 0.5), 'mid', e.id)
  }
}

/** What an entity offers by itself; an INSERT also offers the points of its parts, a large one of those `near`. */
function entitySnapPoints(
  index: SpatialIndex,
  e: Entity,
  near?: readonly Part[],
): readonly SnapPoint[] {
  if (e.type !== 'INSERT') return ownSnapPoints(index, e)
  const withParts = (parts: readonly Part[]) => [
    ...ownSnapPoints(index, e),
    ...parts.flatMap(pointsOf),
  ]
  if (near) return withParts(near)
  return keptPoints.get(index, e, () => withParts(partsNear(index, e, INF_BOX, () => false)))
}

function ownSnapPoints(index: SpatialIndex, e: Entity): readonly SnapPoint[] {
  try {
    return snapPoints(e, index.doc)
  } catch {
    return []
  }
}
