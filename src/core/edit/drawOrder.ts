/** What is drawn over what: a space's entity list, from the lowest to the topmost. */
import type { Session } from '../model/session.ts'
import type { Entity, EntityType } from '../model/types.ts'

const TEXT_TYPES: ReadonlySet<EntityType> = new Set([
  'TEXT',
  'MTEXT',
  'DIMENSION',
  'LEADER',
  'MLEADER',
])

/** All the way, or right over the topmost and right under the lowest of some others. */
export type DrawOrderMode = 'front' | 'back' | 'above' | 'under'

/** The list in its new order; null when it would stay the same. */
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
  if (place === null) return null
  const ordered = [...rest.slice(0, place), ...moving, ...rest.slice(place)]
  return ordered.every((e, i) => e === list[i]) ? null : ordered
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
  if (!ordered) return 0
  s.transact(label, (tx) => tx.order(ordered))
  return moving.size
}

const idsOf = (s: Session, isWanted: (type: EntityType) => boolean): number[] =>
  s.doc.entities.filter(({ type }) => isWanted(type)).map(({ id }) => id)

export function textToFront(s: Session): number {
  return drawOrder(
    s,
    idsOf(s, (type) => TEXT_TYPES.has(type)),
    'front',
    [],
    'Text to Front',
  )
}

/** A picture that all else was drawn on, such as a scanned plan, stays below: it would hide them. */
export function hatchToBack(s: Session): number {
  const { entities } = s.doc
  const drawn = entities.findIndex(({ type }) => type !== 'IMAGE' && type !== 'HATCH')
  const ground = entities.slice(0, drawn < 0 ? undefined : drawn)
  const pictures = ground.filter(({ type }) => type === 'IMAGE').map(({ id }) => id)
  return drawOrder(
    s,
    idsOf(s, (type) => type === 'HATCH'),
    pictures.length ? 'above' : 'back',
    pictures,
    'Hatch to Back',
  )
}
