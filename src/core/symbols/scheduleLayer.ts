/** The layer of symbol schedules. What stands there are samples: they neither count nor follow their blocks. */
import { nameKey } from '../model/names.ts'
import type { Entity } from '../model/types.ts'

export const SCHEDULE_LAYER = 'SYMBOL-SCHEDULE'

export function isOnSchedule({ layer }: Entity): boolean {
  return layer !== undefined && nameKey(layer) === SCHEDULE_LAYER
}
