/** Gives the objects of each tie that a save keeps their handles, under which they name each other. */
import { boxOrNull } from '../../geometry/bounds.ts'
import { around, boxDist, longerSide, NOWHERE } from '../../geometry/boxes.ts'
import type { Document, Entity, Pair, Point } from '../../model/types.ts'
import { definitionPoints } from '../../pick/grips.ts'
import type { HeldTie } from '../ties.ts'
import { hex, type Writing } from './writing.ts'

/** What an entity has to say of its ties. */
export interface TiedEntity {
  handle: number
  /** Who hears of its changes. */
  informs: number[]
  /** In a hatch or leader: what it says of those that it follows. */
  groups?: readonly Pair[]
  association?: Association
}

/** The tie of a dimension is an object, in a dictionary that the dimension has for itself. */
export interface Association {
  dimension: number
  dictionary: number
  handle: number
  groups: readonly Pair[]
}

/** To be called before any entity is written. */
export function tieEntities(writing: Writing, held: readonly HeldTie[]): void {
  const tied = (entity: Entity): TiedEntity => {
    const known = writing.tied.get(entity)
    if (known) return known
    const added: TiedEntity = { handle: writing.handle(), informs: [] }
    writing.tied.set(entity, added)
    return added
  }
  for (const { tie, entities, moved } of held) {
    const objects = entities.map(tied)
    const [follower, ...followed] = objects
    let informed = follower.handle
    const isThere = () => reaches(entities[0], moved, writing.doc)
    const groups = tie.groups.map(([code, value], i): Pair => {
      if (typeof value === 'number') return [code, hex(objects[value].handle)]
      if (code !== 10 && code !== 20) return [code, value.trim()]
      const [x, way] = code === 10 ? [i, moved.x] : [i - 1, moved.y]
      return [code, Number(value) + (way && isKnown(tie.groups, x, isThere) ? way : 0)]
    })
    if (entities[0].type === 'DIMENSION') {
      const [dictionary, handle] = [writing.handle(), writing.handle()]
      follower.association = { dimension: follower.handle, dictionary, handle, groups }
      // It hears of changes on both sides.
      informed = handle
      followed.push(follower)
    } else follower.groups = groups
    for (const { informs } of followed) informs.push(informed)
  }
}

/**
 * Whether the point that starts at `x` is known. Where it isn't, other programs write a place beyond all others, or
 * zeros, which are a place only for a follower that reaches it.
 */
function isKnown(groups: readonly Pair[], x: number, isThere: () => boolean): boolean {
  const point = [10, 20, 30].map((code, i) => {
    const group = groups[x + i]
    return group?.[0] === code ? Number(group[1]) : 0
  })
  return point.every((value) => Math.abs(value) < NOWHERE) && (point.some(Boolean) || isThere())
}

/** The picture of a dimension keeps off the points that it measures, and may lie across others. */
function reaches(entity: Entity, point: Point, doc: Document): boolean {
  const box = boxOrNull(entity, doc)
  if (!box) return false
  const def = entity.type === 'DIMENSION' && entity.def
  const boxes = def ? definitionPoints(def).map((p) => around(p, 0)) : [box]
  return boxes.some((each) => boxDist(each, point) <= longerSide(box) * 1e-6)
}
