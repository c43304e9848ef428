/**
 * Finds the entities of an edit in a long list. Where each was last seen is only a hint: edits replace
 * entities in their place and shift the others a little. What can't be explained by that has the whole
 * list looked through, once.
 */
import type { Entity } from '../model/types.ts'
import { IdIndex } from './idIndex.ts'

type EntityList = readonly (Entity | undefined)[]

/** How far around its last place an entity is looked for. */
const NEARBY = 64

export class EntityFinder {
  private readonly places = new IdIndex()
  /** How long the list was when it was last looked at. */
  length = 0

  note(id: number, place: number): void {
    this.places.set(id, place)
    this.length = place + 1
  }

  /** The entity with this id if it still stands where it was last seen: all that is needed for nearly every one. */
  at(list: EntityList, id: number): Entity | null {
    const entity = list[this.places.get(id) ?? -1]
    return entity?.id === id ? entity : null
  }

  /** Where the entity with this id was last seen: exactly, if it has just been found. */
  placeOf(id: number): number {
    return this.places.get(id) ?? -1
  }

  /** The entities that are in the list, by their ids. */
  find(list: EntityList, ids: Iterable<number>): Map<number, Entity> {
    const found = new Map<number, Entity>()
    const added = new Set<number>()
    let lost = 0
    const wanted = new Set(ids)
    // To look around for more of those that are gone takes longer than to look through the list.
    const most = list.length / (2 * NEARBY)
    for (const id of wanted) {
      if (lost > most) break
      const place = this.places.get(id)
      const entity = place === undefined ? null : this.lookAround(list, id, place)
      if (entity) found.set(id, entity)
      else if (place === undefined) added.add(id)
      else lost++
    }
    const appended = this.lookAtEnd(list, added, found)
    // With as many entities fewer as are missing here, those were erased.
    const isExplained =
      lost <= most &&
      appended === added.size &&
      (!lost || list.length === this.length + appended - lost)
    if (!isExplained) this.lookThrough(list, wanted, found)
    this.length = list.length
    return found
  }

  private lookAround(list: EntityList, id: number, place: number): Entity | null {
    if (list[place]?.id === id) return list[place]
    for (let away = 1; away <= NEARBY; away++) {
      for (const at of [place - away, place + away]) {
        if (list[at]?.id !== id) continue
        this.places.set(id, at)
        return list[at]
      }
    }
    return null
  }

  private lookAtEnd(
    list: EntityList,
    added: ReadonlySet<number>,
    found: Map<number, Entity>,
  ): number {
    let seen = 0
    const until = Math.max(0, list.length - added.size - NEARBY)
    for (let at = list.length - 1; at >= until && seen < added.size; at--) {
      const entity = list[at]
      if (!entity || !added.has(entity.id)) continue
      this.places.set(entity.id, at)
      found.set(entity.id, entity)
      seen++
    }
    return seen
  }

  private lookThrough(
    list: EntityList,
    wanted: ReadonlySet<number>,
    found: Map<number, Entity>,
  ): void {
    this.places.clear()
    for (let at = 0; at < list.length; at++) {
      const entity = list[at]
      if (!entity) continue
      this.places.set(entity.id, at)
      if (wanted.has(entity.id)) found.set(entity.id, entity)
    }
  }
}
