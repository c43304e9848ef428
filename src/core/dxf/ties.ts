/**
 * Other programs tie a hatch to its boundary, a dimension to what it measures and a leader to its text, and change
 * them together. Here nothing follows by itself, so a tie holds only while all of its objects lie to each other
 * as they did in the file: they are measured when they are read, and again before a save.
 */
import type { Steps } from '../model/steps.ts'
import type { Entity, Point, Tie, TiedObject } from '../model/types.ts'

/** What a tie depends on; nothing for the types whose ties aren't kept. */
function shapeOf(entity: Entity): unknown {
  switch (entity.type) {
    case 'LINE':
      return [entity.p1, entity.p2]
    case 'CIRCLE':
      return [entity.c, entity.r]
    case 'ARC':
      return [entity.c, entity.r, entity.a0, entity.a1]
    case 'ELLIPSE': {
      const { c, major, ratio, a0, a1 } = entity
      return [c, { major }, ratio, a0, a1]
    }
    case 'LWPOLYLINE':
      return [entity.vertices, entity.closed]
    case 'SPLINE': {
      const { ctrl, fit, knots, weights, closed } = entity
      return [ctrl, fit, knots, weights, closed]
    }
    case 'MTEXT': {
      const { p, text, height, width, rot, attach } = entity
      return [p, text, height, width, rot, attach]
    }
    case 'HATCH':
      return entity.loops
    case 'DIMENSION':
      return entity.def && { ...entity.def, text: '' }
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

/** The sum of all numbers of a shape, each with a weight of its own; points count from the first one on. */
class Measure {
  sum = 0
  start: Point | undefined
  private count = 0
  private largest = 0

  constructor(entity: Entity) {
    this.add(entity.type)
    this.add(shapeOf(entity))
  }

  /** What the sum may differ by after everything was moved. */
  get tolerance(): number {
    return this.count * this.largest * Number.EPSILON * 4
  }

  private number(value: number): void {
    this.sum += value * (1 + ((++this.count * 0.618033988749895) % 1))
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

/** An entity as a tie remembers it; null when its ties aren't kept. */
export function tiedObject(entity: Entity): TiedObject | null {
  const { start, sum } = new Measure(entity)
  return start && Number.isFinite(sum) ? { id: entity.id, ...start, sum } : null
}

/** How far the objects of a tie were moved together since they were read; null when anything else became of them. */
function movedTogether({ objects }: Tie, now: readonly Measure[]): Point | null {
  let together: Point | null = null
  for (const [i, { x, y, sum }] of objects.entries()) {
    const { start, sum: sumNow, tolerance } = now[i]
    if (!start) return null
    const way = { x: start.x - x, y: start.y - y }
    together ??= way
    const most = way.x || way.y ? tolerance : 0
    const differences = [sumNow - sum, way.x - together.x, way.y - together.y]
    if (!differences.every((each) => Math.abs(each) <= most)) return null
  }
  return together
}

/** A tie with its objects as they are now. */
export interface HeldTie {
  tie: Tie
  entities: Entity[]
  moved: Point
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
  const held = new Map<Tie, HeldTie>()
  const lost = new Set<Tie>()
  const tieOf = new Map(ties.map((tie) => [tie.objects[0].id, tie]))
  const tied = new Set(ties.flatMap(({ objects }) => objects.map(({ id }) => id)))
  let looked = 0
  for (const lists of ties.length ? places : []) {
    const found = new Map<number, { entity: Entity; measure: Measure | null }>()
    for (const list of lists) {
      for (const entity of list) {
        if (tied.has(entity.id)) {
          found.set(entity.id, { entity, measure: isKept(entity) ? new Measure(entity) : null })
        }
        if (++looked % LOOKED_PER_STEP === 0) yield
      }
    }
    for (const id of found.keys()) {
      const tie = tieOf.get(id)
      // A copied block may have the same objects.
      if (!tie || held.has(tie)) continue
      const objects = tie.objects.flatMap((each) => found.get(each.id) ?? [])
      const measures = objects.flatMap(({ measure }) => measure ?? [])
      const moved = measures.length === tie.objects.length ? movedTogether(tie, measures) : null
      if (moved) held.set(tie, { tie, entities: objects.map(({ entity }) => entity), moved })
      else lost.add(tie)
    }
  }
  for (const tie of held.keys()) lost.delete(tie)
  return { held: [...held.values()], lost: lost.size }
}
