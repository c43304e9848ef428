/** Fits the Quick Access row while it also holds the buttons of the tool groups. */
import type { ToolPanel } from './toolPanel.ts'

interface RailSeat {
  railSeparator: HTMLElement
  rail: HTMLElement
  dots: HTMLElement
}

const EDGE = 4

/**
 * Hides what the row has no room for: first runs of commands that the groups offer as well, then groups,
 * which it answers. Without the rail everything shows.
 */
export function fitQuickRow(panel: ToolPanel, seat: RailSeat | null): string[] {
  const row = panel.quickAccess
  for (const hidden of row.querySelectorAll('.no-room')) hidden.classList.remove('no-room')
  row.classList.remove('tight')
  if (!seat) return []
  const { railSeparator, rail, dots } = seat
  const overflows = () => {
    const end = dots.getBoundingClientRect().right + row.scrollLeft
    return end > row.getBoundingClientRect().right - EDGE || end > innerWidth
  }
  if (!overflows()) return []

  const runs: Element[][] = [[]]
  for (const entry of row.children) {
    if (entry === railSeparator) break
    if (entry.matches('.separator')) runs.push([])
    runs.at(-1)?.push(entry)
  }
  const isRepeat = (entry: Element) =>
    entry.matches('.separator') ||
    (entry instanceof HTMLElement && panel.toolButton(entry.dataset.cmd ?? '') !== null)
  for (const run of runs.reverse()) {
    if (!run.every(isRepeat)) continue
    for (const entry of run) entry.classList.add('no-room')
    if (!overflows()) return []
  }

  const wrapped: string[] = []
  for (const item of ([...rail.children] as HTMLElement[]).reverse()) {
    item.classList.add('no-room')
    wrapped.unshift(item.dataset.rail as string)
    if (!overflows()) return wrapped
  }
  // The list of layers is the last to give way.
  row.classList.add('tight')
  return wrapped
}
