/**
 * Other programs tie a hatch to its boundary, a dimension to what it measures and a leader to its text, and change
 * them together. Here nothing follows by itself, so a tie holds only while all of its objects lie to each other
 * as they did in the file: they are measured when they are read, and again before a save.
 */
import { ellipseRange } from '../geometry/curvePoints.ts'
import { ccwSweep, DEG, TAU } from '../geometry/matrix.ts'
import type { Steps } from '../model/steps.ts'
import type { Entity, Point, Tie, TiedObject } from '../model/types.ts'

/** What may follow others, and isn't followed itself: two in a damaged file might follow each other for ever. */
export const FOLLOWERS: ReadonlySet<Entity['type']> = new Set(['HATCH', 'DIMENSION', 'LEADER'])

/** A move may bring an angle into another turn, and round it. */
const direction = (radians: number): number[] => [Math.cos(radians), Math.sin(radians)]

/** Where on its curve an arc lies; all that is whole is alike. */
const course = (a0: number, sweep: number): number[] =>
  sweep < TAU ? [sweep, ...direction(a0)] : [TAU]

/** What a tie depends on; nothing for the types whose ties aren't kept. */
function shapeOf(entity: Entity): unknown {
  switch (entity.type) {
    case 'LINE':
      return [entity.p1, entity.p2]
    case 'CIRCLE':
      return [entity.c, entity.r]
    case 'ARC': {
      const [a0, a1] = [entity.a0 * DEG, entity.a1 * DEG]
      return [entity.c, entity.r, course(a0, ccwSweep(a0, a1))]
    }
    case 'ELLIPSE': {
      const { c, major, ratio } = entity
      const { a0, sweep } = ellipseRange(entity)
      return [c, { major }, ratio, course(a0, sweep)]
    }
    case 'LWPOLYLINE':
      return [entity.vertices, entity.closed]
    case 'SPLINE': {
      const { ctrl, fit, knots, weights, closed } = entity
      return [ctrl, fit, knots, weights, closed]
    }
    case 'MTEXT':
      return [entity.p, entity.rot, entity.attach]
    case 'HATCH':
      return entity.loops
    case 'DIMENSION': {
      const { def } = entity
      if (def?.kind !== 'linear') return def && { ...def, text: '' }
      return [def.p1, def.p2, def.at, direction((def.angle ?? 0) * DEG)]
    }
    case 'LEADER':
      return entity.pts
    case 'VIEWPORT': {
      const { c, width, height, viewCenter, viewHeight, target, twist } = entity
      return [c, width, height, viewCenter, viewHeight, target, twist]
    }
    default:
      return undefined
  }
}

/** What a hatch leaves free around a text. All others meet the text where it stands, whatever it says. */
function roomOf(entity: Entity): unknown {
  if (entity.type !== 'MTEXT') return undefined
  const { text, height, width, style, lineSpacing, evenLines } = entity
  return [text, height, width, style, lineSpacing, evenLines]
}

/** The sum of all numbers of a shape, each with a weight of its own; points count from the first one on. */
export class Measure {
  readonly entity: Entity
  start: Point | undefined
  private sum = 0
  private readonly sumWithoutRoom: number
  private count = 0
  /** Of all coordinates; small drawings may have been far away and back. */
  private largest = 1e7

  constructor(entity: Entity) {
    this.entity = entity
    this.add(entity.type)
    this.add(shapeOf(entity))
    this.sumWithoutRoom = this.sum
    this.add(roomOf(entity))
  }

  /** The sum of what counts for such a follower. */
  sumFor(follower: Entity['type']): number {
    return follower === 'HATCH' ? this.sum : this.sumWithoutRoom
  }

  /** What moving everything may change by rounding, also there and back. */
  get tolerance(): number {
    return this.count * this.largest * Number.EPSILON * 4
  }

  private number(value: number): void {
    const weight = ++this.count * 0.618033988749895
    this.sum += value * (1 + weight - Math.floor(weight))
  }

  private add(value: unknown): void {
    if (typeof value === 'number') this.number(value)
    else if (typeof value === 'string') {
      for (let i = 0; i < value.length; i++) this.number(value.charCodeAt(i))
    } else if (Array.isArray(value)) for (const each of value) this.add(each)
    else if (typeof value !== 'object' || value === null) this.number(Number(value ?? 0))
    else this.addFields(value as Record<string, unknown>)
  }

  private addFields(fields: Record<string, unknown>): void {
    for (const key in fields) {
      const value = fields[key]
      // An axis is no place.
      if (key === 'major') this.add(Object.values(value as Point))
      else if ((key === 'x' || key === 'y') && typeof value === 'number') {
        this.start ??= { x: Number(fields.x), y: Number(fields.y) }
        this.largest = Math.max(this.largest, Math.abs(value))
        this.number(value - this.start[key])
      } else this.add(value)
    }
  }
}

/** An entity as the tie of such a follower remembers it; null when its ties aren't kept. */
export function tiedObject(measure: Measure, follower: Entity['type']): TiedObject | null {
  const { entity, start } = measure
  const sum = measure.sumFor(follower)
  return start && Number.isFinite(sum) ? { id: entity.id, ...start, sum } : null
}

/** A tie with its objects as they are now. */
export interface HeldTie {
  tie: Tie
  entities: Entity[]
  /** How far they were moved together since they were read. */
  moved: Point
}

/** A tie as it holds among the objects found; null when they don't lie to each other as they did. */
function heldTie(tie: Tie, found: ReadonlyMap<number, Measure>): HeldTie | null {
  const entities: Entity[] = []
  let moved: Point | null = null
  for (const { id, x, y, sum } of tie.objects) {
    const now = found.get(id)
    if (!now?.start) return null
    entities.push(now.entity)
    const way = { x: now.start.x - x, y: now.start.y - y }
    moved ??= way
    const isAlike = (difference: number) => Math.abs(difference) <= now.tolerance
    if (!isAlike(now.sumFor(entities[0].type) - sum)) return null
    if (!isAlike(way.x - moved.x) || !isAlike(way.y - moved.y)) return null
  }
  return moved && { tie, entities, moved }
}

export interface TieCheck {
  held: HeldTie[]
  /** How many objects no longer follow what they did. */
  lost: number
}

const LOOKED_PER_STEP = 1 << 14

/**
 * Looks which ties hold. Each block is a place of its own; all spaces are one, since dimensions on a sheet may
 * follow the model through a window.
 */
export function* tieCheckSteps(
  ties: readonly Tie[],
  places: readonly (readonly Entity[][])[],
  isKept: (entity: Entity) => boolean,
): Steps<TieCheck> {
  /** By the one that follows; null for what is only followed. */
  const tieOf = new Map<number, Tie | null>()
  for (const tie of ties) {
    for (const { id } of tie.objects) if (!tieOf.has(id)) tieOf.set(id, null)
    tieOf.set(tie.objects[0].id, tie)
  }
  const checked = new Map<number, HeldTie | null>()
  let looked = 0
  for (const lists of ties.length ? places : []) {
    const found = new Map<number, Measure>()
    const followers: Tie[] = []
    for (const list of lists) {
      for (const entity of list) {
        if (++looked % LOOKED_PER_STEP === 0) yield
        const tie = tieOf.get(entity.id)
        if (tie === undefined) continue
        if (isKept(entity)) found.set(entity.id, new Measure(entity))
        // The ids in a block that was pasted may be those of others here.
        if (tie && FOLLOWERS.has(entity.type)) followers.push(tie)
      }
    }
    for (const tie of followers) {
      const [{ id }] = tie.objects
      // A copied block may have the same objects.
      if (!checked.get(id)) checked.set(id, heldTie(tie, found))
    }
  }
  const held = [...checked.values()].filter((each) => each !== null)
  return { held, lost: checked.size - held.length }
}
