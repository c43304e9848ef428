/** Gives the objects of each tie that a save keeps their handles, under which they name each other. */
import type { Entity, Pair } from '../../model/types.ts'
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
    const groups = tie.groups.map(([code, value]): Pair => {
      if (typeof value === 'number') return [code, hex(objects[value].handle)]
      if (code === 10) return [code, Number(value) + moved.x]
      return [code, code === 20 ? Number(value) + moved.y : value.trim()]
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
