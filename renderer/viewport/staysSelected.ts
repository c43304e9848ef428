/**
 * What stays selected. Whoever selects objects means them for one thing, and nothing else may take them along unseen:
 *
 * - Chosen for a command, they are not for another begun in its midst. If it is left without one, they are still
 *   selected, as if they had been clicked before.
 * - Clicked while no command ran, they are for the next one that works on objects. Commands that only look leave them,
 *   and so does one begun by mistake, which was given nothing and has done nothing.
 * - Where something is drawn, nothing stays selected.
 * - What a search or a list has shown is only to be seen: the next click chooses anew.
 * - Enter repeats a command on what was chosen since, not on what was shown, copied, or changed by a panel or a grip.
 * - What a double click has opened is for nothing else (`app/doubleClick.ts`).
 *
 * Each tool says what it does with the objects that are selected when it begins (`withSelected`).
 */
import type { ChangeInfo } from '../../src/core/model/session.ts'
import type { ToolContract } from '../app/host.ts'
import type { Viewport } from './viewport.ts'

/** For when a tool begins. `wasMeant`: the one before wasn't begun by mistake. */
export function passOn(
  vp: Viewport,
  before: ToolContract | null,
  { withSelected }: ToolContract,
  wasMeant: boolean,
): void {
  const isForBefore = before?.withSelected === 'takes' && wasMeant
  const stays = withSelected === 'leaves' || (withSelected === 'takes' && !isForBefore)
  if (!stays && vp.selection.size) vp.setSelection([])
}

/** What was selected when it was copied, or when a panel or a grip changed some of it. */
const used = new WeakSet<ReadonlySet<number>>()

/** For when something has been done with what is selected, and leaves it so. */
export function markUsed({ selection }: Viewport): void {
  used.add(selection)
}

/**
 * For when the drawing has changed. A list or a search may have selected something in the midst of a command that
 * draws: the next click would add to it, and Delete take it along. A panel may go on changing it.
 */
export function followChange(vp: Viewport, { kind, ids }: ChangeInfo): void {
  const { tool, selection } = vp
  if (kind !== 'do' || !selection.size) return
  if (ids.some((id) => selection.has(id))) markUsed(vp)
  const isDrawing = tool?.withSelected === 'drops' && tool.markedAt === null
  if (isDrawing && ids.some((id) => !selection.has(id))) vp.setSelection([])
}

/** What was selected only to show it. */
const shown = new WeakSet<ReadonlySet<number>>()

/** For what a search or a list led to: it may be out of sight by the next click. */
export function selectToShow(vp: Viewport, ids: Iterable<number>): void {
  vp.selectWithinReach(ids)
  shown.add(vp.selection)
}

/** What another click adds to. */
export function addedTo({ selection }: Viewport): ReadonlySet<number> {
  return shown.has(selection) ? new Set() : selection
}

/** For when Enter is about to begin the last tool again. ERASE would take away unasked what has served already. */
export function passToRepeated(vp: Viewport, { withSelected }: ToolContract): void {
  const hasServed = shown.has(vp.selection) || used.has(vp.selection)
  if (hasServed && withSelected === 'takes') vp.setSelection([])
}

/** For when a tab or a command gives back what was selected before: it is that still. */
export function givenBack(before: Iterable<number>, now: ReadonlySet<number>): void {
  if (!(before instanceof Set)) return
  for (const known of [shown, used]) if (known.has(before)) known.add(now)
}
