/**
 * Where an entity stands in its list. Ids are handed out in sequence and new entities go to the end, so
 * that nearly every list is in order and halving finds the place. Where one is not, a single question is
 * answered by looking through the list; once many have been asked, a table of places is kept and each
 * answer is checked against the list, which may have changed since.
 */
import type { Entity } from './types.ts'

interface Places {
  byId: Map<number, number>
  /** Entities looked at since the table was made. */
  looked: number
}

const known = new WeakMap<readonly Entity[], Places>()

/** A table costs about as much as this many passes over the list. */
const PASSES_PER_TABLE = 8

/**
 * The place found by halving. Where there is none, or the list is out of order on the way to it, -1 less the place
 * where it should be.
 */
function placeByHalving(list: readonly Entity[], id: number): number {
  let from = 0
  let to = list.length - 1
  while (from <= to) {
    const middle = (from + to) >> 1
    const found = list[middle]?.id
    if (found === id) return middle
    if (found < id) from = middle + 1
    else to = middle - 1
  }
  return -1 - from
}

/** Looks through the list from `start` on, and then through what stands before it. */
function placeFrom(start: number, list: readonly Entity[], id: number): number {
  for (let i = start; i < list.length; i++) if (list[i].id === id) return i
  for (let i = 0; i < start; i++) if (list[i].id === id) return i
  return -1
}

/** The index of the entity with this id, or -1. */
export function placeOf(list: readonly Entity[], id: number): number {
  const inOrder = placeByHalving(list, id)
  if (inOrder >= 0) return inOrder
  let places = known.get(list)
  const hint = places?.byId.get(id)
  if (hint !== undefined && list[hint]?.id === id) return hint
  // What took the place of others has newer ids: what stood behind those isn't far.
  const start = -1 - inOrder
  const place = placeFrom(start, list, id)
  if (!places) {
    places = { byId: new Map(), looked: 0 }
    known.set(list, places)
  }
  places.looked += place < start ? list.length : place - start + 1
  if (places.looked > PASSES_PER_TABLE * list.length) {
    places.byId.clear()
    for (let i = list.length - 1; i >= 0; i--) places.byId.set(list[i].id, i)
    places.looked = 0
  }
  return place
}

/** The same ids from the first drawn to the last. */
export function inDrawOrder(list: readonly Entity[], ids: readonly number[]): number[] {
  if (ids.length < 2) return [...ids]
  // For half a million, a byte for each id takes a tenth of the time that a set does.
  const isWanted = new Uint8Array(ids.reduce((last, id) => Math.max(last, id)) + 1)
  for (const id of ids) isWanted[id] = 1
  return list.filter(({ id }) => isWanted[id]).map(({ id }) => id)
}
