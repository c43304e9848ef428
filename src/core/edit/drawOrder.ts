/** What is drawn over what: a space's entity list, from the lowest to the topmost. */
import { boxOrNull } from '../geometry/bounds.ts'
import { boxesTouch, boxInside } from '../geometry/boxes.ts'
import type { Session } from '../model/session.ts'
import type { Box, Document, Entity, EntityType } from '../model/types.ts'

const TEXT_TYPES: ReadonlySet<EntityType> = new Set([
  'TEXT',
  'MTEXT',
  'DIMENSION',
  'LEADER',
  'MLEADER',
])

/** All the way, or right over the topmost and right under the lowest of some others. */
export type DrawOrderMode = 'front' | 'back' | 'above' | 'under'

/** The list in its new order; null when nothing moves or what it should go by is missing. */
function reorderList(
  list: readonly Entity[],
  ids: Iterable<number>,
  mode: DrawOrderMode,
  refIds: Iterable<number> = [],
): Entity[] | null {
  const references = new Set(refIds)
  const wanted = new Set(ids)
  const isMoving = ({ id }: Entity) => wanted.has(id) && !references.has(id)
  const moving = list.filter(isMoving)
  if (!moving.length) return null
  const rest = list.filter((e) => !isMoving(e))
  const place = placeIn(rest, mode, references)
  return place === null ? null : [...rest.slice(0, place), ...moving, ...rest.slice(place)]
}

function placeIn(
  rest: readonly Entity[],
  mode: DrawOrderMode,
  references: ReadonlySet<number>,
): number | null {
  const isReference = ({ id }: Entity) => references.has(id)
  switch (mode) {
    case 'front':
      return rest.length
    case 'back':
      return 0
    case 'above':
      return rest.findLastIndex(isReference) + 1 || null
    case 'under': {
      const lowest = rest.findIndex(isReference)
      return lowest < 0 ? null : lowest
    }
    default:
      throw new Error(`unknown draw order mode ${mode satisfies never}`)
  }
}

/** How many entities were asked to move, or 0 when the order stays. */
export function drawOrder(
  s: Session,
  ids: Iterable<number>,
  mode: DrawOrderMode,
  refIds: Iterable<number> = [],
  label = 'Draw Order',
): number {
  const references = new Set(refIds)
  const moving = new Set([...ids].filter((id) => !references.has(id)))
  const ordered = reorderList(s.doc.entities, moving, mode, references)
  return ordered && setOrder(s, ordered, label) ? moving.size : 0
}

/** False when that is the order already. */
function setOrder(s: Session, ordered: readonly Entity[], label: string): boolean {
  if (ordered.every((e, i) => e === s.doc.entities[i])) return false
  s.transact(label, (tx) => tx.order(ordered))
  return true
}

export function textToFront(s: Session): number {
  const texts = s.doc.entities.filter(({ type }) => TEXT_TYPES.has(type)).map(({ id }) => id)
  return drawOrder(s, texts, 'front', [], 'Text to Front')
}

/** Each hatch goes behind everything but the picture that it was drawn on, such as a scanned plan. */
export function hatchToBack(s: Session): number {
  const { doc } = s
  const pictures: Picture[] = []
  const places = new Map<Entity, number>()
  let count = 0
  for (const [place, e] of doc.entities.entries()) {
    if (e.type === 'IMAGE') pictures.push({ place, box: boxOrNull(e, doc) })
    if (e.type === 'HATCH') count++
    places.set(e, e.type === 'HATCH' ? groundOf(e, pictures, doc) : place)
  }
  // What has the same place stays in order: the picture, then the hatches on it.
  const ordered = doc.entities.toSorted((a, b) => (places.get(a) ?? 0) - (places.get(b) ?? 0))
  return setOrder(s, ordered, 'Hatch to Back') ? count : 0
}

interface Picture {
  place: number
  box: Box | null
}

/** The place of the topmost picture under a hatch, or one before all others. A logo within it isn't what it lies on. */
function groundOf(hatch: Entity, pictures: readonly Picture[], doc: Document): number {
  const own = pictures.length ? boxOrNull(hatch, doc) : null
  const isUnder = ({ box }: Picture) =>
    !own || !box || (boxesTouch(own, box) && !boxInside(box, own))
  return pictures.findLast(isUnder)?.place ?? -1
}
