/** A ring around a control, the rest of the window dimmed, and a box that says why. One at a time. */
import type { TourStep } from '../../src/core/help/helpData.ts'
import { type Child, el } from '../dialogs/element.ts'
import { container, engine, OWN, type Spotlight } from './engine.ts'
import { fold, isHelpOpen } from './frame.ts'
import { placePop } from './placement.ts'
import { resolveTarget } from './targets.ts'

const RING = 4

/** Without a control, the box stands in the middle of the window. */
export function drawSpot(
  element: Element | null,
  caption: Child,
  step: TourStep | null = null,
): Spotlight {
  endSpot({ staysFolded: true })
  element?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  const ring = el('div', {
    class: `help-ring${step ? ' tour' : ''}`,
    'aria-hidden': 'true',
    [OWN]: '1',
  })
  const popover = el(
    'div',
    { class: 'help-popover', role: step ? 'dialog' : 'status', 'aria-live': 'polite', [OWN]: '1' },
    caption,
  )
  container().append(ring, popover)
  const spotlight: Spotlight = {
    element,
    ring,
    popover,
    step,
    frame: 0,
    timer: undefined,
    isSearching: false,
  }
  engine.spotlight = spotlight
  follow(spotlight)
  return spotlight
}

/** Keeps to the control while the window scrolls, changes its size or is rearranged. */
function follow(spotlight: Spotlight): void {
  const { element, ring, popover, step } = spotlight
  spotlight.frame = requestAnimationFrame(() => follow(spotlight))
  if (step && element && !element.isConnected) void findAgain(spotlight, step)
  const box = element?.isConnected ? element.getBoundingClientRect() : null
  ring.hidden = !box?.width
  const size = { width: popover.offsetWidth, height: popover.offsetHeight }
  const room = { width: innerWidth, height: innerHeight }
  if (!box?.width) {
    delete popover.dataset.side
    move(
      popover,
      Math.max(12, (room.width - size.width) / 2),
      Math.max(12, (room.height - size.height) / 2),
    )
    return
  }
  move(ring, box.left - RING, box.top - RING)
  ring.style.width = `${box.width + 2 * RING}px`
  ring.style.height = `${box.height + 2 * RING}px`
  const { side, x, y } = placePop(box, size, room, step?.placement)
  popover.dataset.side = side
  move(popover, x, y)
}

function move({ style }: HTMLElement, x: number, y: number): void {
  style.left = `${x}px`
  style.top = `${y}px`
}

/** The program may have made the control anew. */
async function findAgain(spotlight: Spotlight, { target }: TourStep): Promise<void> {
  if (spotlight.isSearching) return
  spotlight.isSearching = true
  const found = await resolveTarget(target)
  spotlight.isSearching = false
  if (found && engine.spotlight === spotlight) spotlight.element = found
}

export function endSpot({ staysFolded = false } = {}): void {
  const { spotlight } = engine
  if (!spotlight) return
  engine.spotlight = null
  cancelAnimationFrame(spotlight.frame)
  clearTimeout(spotlight.timer)
  spotlight.ring.remove()
  spotlight.popover.remove()
  if (!spotlight.step && !staysFolded && isHelpOpen()) fold(false)
}

/** Leaves the help window as it is, hidden. */
export function endTour(): void {
  if (!engine.tour) return
  engine.tour = null
  endSpot({ staysFolded: true })
}

/** Into the dialog that has opened, or out of the one that has closed. */
export function moveSpot(): void {
  const { spotlight } = engine
  if (!spotlight || spotlight.ring.parentNode === container()) return
  container().append(spotlight.ring, spotlight.popover)
}
