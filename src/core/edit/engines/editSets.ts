/**
 * What the modify engines share. An engine takes entities, points and options and answers an edit set:
 * what to change, remove and add. It never changes what it is given, so a preview may ask it again and
 * again; what has no solution is a coded error.
 */
import { transformInDrawing } from '../../dimension/dimension.ts'
import { ccwSweep, DEG, dist, normAngle } from '../../geometry/matrix.ts'
import { transformEntity } from '../../geometry/transform.ts'
import { angleOf, cross, dot, leftOf, minus, plus, scaled, unit } from '../../geometry/vectors.ts'
import { copyEntity, deepCopy } from '../../model/document.ts'
import { entityHead, headOptions } from '../../model/entities.ts'
import { CodedError } from '../../model/errors.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type {
  ArcEntity,
  CircleEntity,
  Document,
  Entity,
  EntityHead,
  LineEntity,
  Matrix,
  Point,
} from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'

/** An edit set being made. */
export interface EditDraft extends EditSet {
  change: Entity[]
  remove: number[]
  add: Entity[]
  dimensions?: Map<Entity, (doc: Document) => Entity>
}

export function emptySet(): EditDraft {
  return { change: [], remove: [], add: [] }
}

/** A copy of `e` placed by the matrix, for `set` to change or add. */
export function placed(set: EditDraft, e: Entity, matrix: Matrix): Entity {
  const copy = transformEntity(e, matrix)
  if (e.type === 'DIMENSION') standIn(set, copy, (doc) => transformInDrawing(doc, e, matrix))
  return copy
}

/** Lets `picture` stand for a dimension until the set is applied. */
export function standIn(set: EditDraft, picture: Entity, make: (doc: Document) => Entity): void {
  set.dimensions ??= new Map()
  set.dimensions.set(picture, make)
}

/** The input has no solution. */
export const geometryError = (message: string) => new CodedError(message, 'GEOMETRY')
/** This kind of entity isn't handled. */
export const unsupportedError = (message: string, words: string | null = null) =>
  new CodedError(message, 'UNSUPPORTED', words)

/** Lengths and radii at or below it are zero, in drawing units. */
export const NO_LENGTH = 1e-9
/** Two unit directions are parallel when their cross product is smaller, a sweep below it is empty. */
export const NO_ANGLE = 1e-12

/** The unit vector of one that must have a direction. */
export function heading(v: Point): Point {
  const dir = unit(v)
  if (!dir) throw geometryError('zero-length line')
  return dir
}

/** The direction in which a circle runs counter-clockwise at an angle. */
export const ccwTan = (a: number): Point => ({ x: -Math.sin(a), y: Math.cos(a) })

/** An angle as an ARC stores it. */
export const storedAngle = (radians: number): number => normAngle(radians) / DEG

// Entities

type OfType<Type extends Entity['type']> = Extract<Entity, { type: Type }>

/** A new entity that looks like `src`, but has nothing else of it. */
export function like<Type extends Entity['type']>(
  src: Entity,
  type: Type,
  geometry: Omit<OfType<Type>, keyof EntityHead | 'type'>,
): OfType<Type> {
  const head = entityHead(type, deepCopy(headOptions(src)))
  return Object.assign(head, geometry) as unknown as OfType<Type>
}

/** A deep copy that keeps its id, without the way back to the block that it was taken from. */
export function clone<E extends Entity>(e: E): E {
  return copyEntity(e, 'parent')
}

// Carriers

/** The endless line through a LINE; `d` is a unit direction. */
export interface LineCarrier {
  k: 'line'
  e?: LineEntity
  p: Point
  d: Point
}

/** The whole circle of an ARC or CIRCLE. */
export interface CircleCarrier {
  k: 'arc'
  e?: ArcEntity | CircleEntity
  c: Point
  r: number
}

export type Carrier = LineCarrier | CircleCarrier
/** A carrier that was taken from an entity. */
export type EntityCarrier = Carrier & { e: LineEntity | ArcEntity | CircleEntity }

/** How FILLET and CHAMFER take polylines. */
export const POLYLINE_OPTION = 'polylines only with the Polyline option'

export function carrierOf(e: Entity): EntityCarrier {
  if (e.type === 'LINE') {
    if (dist(e.p1, e.p2) <= NO_LENGTH) throw geometryError('zero-length line')
    return { k: 'line', e, p: e.p1, d: heading(minus(e.p2, e.p1)) }
  }
  if (e.type === 'ARC' || e.type === 'CIRCLE') return { k: 'arc', e, c: e.c, r: e.r }
  const words = e.type === 'LWPOLYLINE' ? POLYLINE_OPTION : notPossibleWith(e.type)
  throw unsupportedError(`fillet/chamfer of ${e.type}`, words)
}

/** The carrier moved to its left, or a circle grown, by `s`; null when the circle vanishes. */
export function offsetCurve(carrier: Carrier, s: number): Carrier | null {
  if (carrier.k === 'line') {
    const { p, d } = carrier
    return { k: 'line', p: plus(p, scaled(leftOf(d), s)), d }
  }
  const r = carrier.r + s
  return r > NO_LENGTH ? { k: 'arc', c: carrier.c, r } : null
}

export function meet(a: Carrier, b: Carrier): Point[] {
  if (a.k === 'line') return b.k === 'line' ? lineLine(a, b) : lineCircle(a, b)
  return b.k === 'line' ? lineCircle(b, a) : circleCircle(a, b)
}

export function lineLine(a: LineCarrier, b: LineCarrier): Point[] {
  const sine = cross(a.d, b.d)
  if (Math.abs(sine) < NO_ANGLE) return []
  return [plus(a.p, scaled(a.d, cross(minus(b.p, a.p), b.d) / sine))]
}

function lineCircle({ p, d }: LineCarrier, { c, r }: CircleCarrier): Point[] {
  const f = minus(p, c)
  const b = dot(f, d)
  const square = b * b - (dot(f, f) - r * r)
  if (square < -1e-9 * r * r) return []
  if (square <= 1e-12 * r * r) return [plus(p, scaled(d, -b))]
  const half = Math.sqrt(square)
  return [plus(p, scaled(d, -b - half)), plus(p, scaled(d, -b + half))]
}

function circleCircle(a: CircleCarrier, b: CircleCarrier): Point[] {
  const between = minus(b.c, a.c)
  const D = Math.hypot(between.x, between.y)
  const tolerance = 1e-9 * Math.max(a.r, b.r, 1)
  if (D < 1e-9 || D > a.r + b.r + tolerance || D < Math.abs(a.r - b.r) - tolerance) return []
  const along = ((a.r - b.r) * (a.r + b.r) + D * D) / (2 * D)
  const height = Math.sqrt(Math.max(0, a.r * a.r - along * along))
  const u = scaled(between, 1 / D)
  const middle = plus(a.c, scaled(u, along))
  if (height < 1e-12) return [middle]
  const n = leftOf(u)
  return [plus(middle, scaled(n, height)), plus(middle, scaled(n, -height))]
}

/** The point of the carrier nearest to `q`. */
export function foot(carrier: Carrier, q: Point): Point {
  if (carrier.k === 'line') {
    const { p, d } = carrier
    return plus(p, scaled(d, dot(minus(q, p), d)))
  }
  return plus(carrier.c, scaled(unit(minus(q, carrier.c)) ?? { x: 1, y: 0 }, carrier.r))
}

// Trimming

export interface TrimToResult {
  /** The changed copy; null for a CIRCLE, which is never cut. */
  ent: LineEntity | ArcEntity | null
  /** The unit direction from the trim point into the part that remains. */
  k: Point
}

/** Makes `T` an end of the entity, shortening or lengthening it; the side of `pick` remains. */
export function trimTo(carrier: EntityCarrier, T: Point, pick: Point): TrimToResult {
  const { e } = carrier
  if (carrier.k === 'line') {
    const { p, d } = carrier
    const copy = clone(e as LineEntity)
    const isAhead = dot(minus(pick, p), d) >= dot(minus(T, p), d)
    if (isAhead) copy.p1 = { ...T }
    else copy.p2 = { ...T }
    return { ent: copy, k: isAhead ? d : scaled(d, -1) }
  }
  const { c } = carrier
  const angle = angleOf(c, T)
  const picked = angleOf(c, pick)
  if (e.type !== 'ARC') {
    const isAhead = normAngle(picked - angle) < Math.PI
    return { ent: null, k: scaled(ccwTan(angle), isAhead ? 1 : -1) }
  }
  const a0 = e.a0 * DEG
  const a1 = e.a1 * DEG
  const travelled = normAngle(angle - a0)
  const isOnArc = travelled <= ccwSweep(a0, a1) + 1e-9
  const keepsEnd = isOnArc
    ? normAngle(picked - a0) >= travelled
    : ccwSweep(angle, a1) < ccwSweep(a0, angle)
  const copy = clone(e)
  if (keepsEnd) copy.a0 = storedAngle(angle)
  else copy.a1 = storedAngle(angle)
  return { ent: copy, k: scaled(ccwTan(angle), keepsEnd ? 1 : -1) }
}

/** A line without length or an arc without sweep. */
function degenerate(e: Entity): boolean {
  if (e.type === 'LINE') return dist(e.p1, e.p2) < NO_LENGTH
  if (e.type !== 'ARC') return false
  const sweep = normAngle((e.a1 - e.a0) * DEG)
  return sweep < NO_ANGLE || sweep > 2 * Math.PI - NO_ANGLE
}

/** Records a trimmed entity; one that has nothing left is removed. */
export function pushTrim(set: EditDraft, { ent }: Pick<TrimToResult, 'ent'>): void {
  if (!ent) return
  if (degenerate(ent)) set.remove.push(ent.id)
  else set.change.push(ent)
}

/** The arc about `C` from `T1` to `T2` that leaves `T1` in the direction `dir1`. */
export function tangentArc(src: Entity, C: Point, T1: Point, T2: Point, dir1: Point): ArcEntity {
  const from = minus(T1, C)
  const first = storedAngle(angleOf(C, T1))
  const second = storedAngle(angleOf(C, T2))
  const [a0, a1] = cross(from, dir1) > 0 ? [first, second] : [second, first]
  return like(src, 'ARC', { c: { ...C }, r: Math.hypot(from.x, from.y), a0, a1 })
}
