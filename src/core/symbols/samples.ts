/** What stands on a symbol schedule are samples: they neither count nor follow their blocks. */
import { DEG } from '../geometry/matrix.ts'
import { nameKey } from '../model/names.ts'
import type { Entity, Point } from '../model/types.ts'

export const SCHEDULE_LAYER = 'SYMBOL-SCHEDULE'
/** How far the number stands from the description at least, in text heights. */
export const DESCRIPTION_WIDTH = 12
/** How far a picture lies from its description at most, in text heights. */
const REACH = 8

/**
 * Whether the entity at a place of its list is one. Somebody may have moved the schedule to another layer: a picture
 * is known by the row that it was drawn after. A copy beside it is a symbol like others.
 */
export function isSample(entity: Entity, place: number, entities: readonly Entity[]): boolean {
  if (nameKey(entity.layer || '0') === SCHEDULE_LAYER) return true
  const [description, number] = [entities[place - 2], entities[place - 1]]
  if (entity.type !== 'INSERT' || description?.type !== 'TEXT' || number?.type !== 'TEXT')
    return false
  const { p, rot, height } = description
  const [cos, sin] = [Math.cos(rot * DEG), Math.sin(rot * DEG)]
  /** In text heights, along the line of the description and across it. */
  const fromIt = ({ x, y }: Point) => ({
    x: ((x - p.x) * cos + (y - p.y) * sin) / height,
    y: ((y - p.y) * cos - (x - p.x) * sin) / height,
  })
  const [picture, quantity] = [fromIt(entity.p), fromIt(number.p)]
  return (
    /^\d+$/.test(number.text) &&
    Math.abs(quantity.y) < 0.01 &&
    quantity.x > DESCRIPTION_WIDTH - 0.01 &&
    picture.x < 0 &&
    Math.hypot(picture.x, picture.y) < REACH
  )
}
