import { markupData } from '../../src/core/markups/metadata.ts'
import type { Document } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'

/**
 * The result of a compare shows the markups of both drawings, which would not learn of an answer or a number
 * given there: whoever begins with one is told where it belongs.
 */
export function belongsElsewhere(app: AppHost, uid: string): boolean {
  const compare = app.active?.compare
  if (!compare) return false
  const holds = ({ entities }: Document) => entities.some((part) => markupData(part)?.uid === uid)
  const { a, b, nameA, nameB } = compare
  const home = holds(b) ? nameB : holds(a) ? nameA : null
  if (home === null) return false
  app.toast(
    `This is the result of a compare. The markup belongs to ${home}: please change it there.`,
  )
  return true
}
