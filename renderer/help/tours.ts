/** Shows where controls are: one on a link's behalf, or one after the other on a tour. */
import type { Tour, TourStep } from '../../src/core/help/helpData.ts'
import { type Child, el } from '../dialogs/element.ts'
import { engine, findTour } from './engine.ts'
import { fold, hideFrame } from './frame.ts'
import { notice } from './pages.ts'
import { drawSpot, endSpot, endTour } from './spotlight.ts'
import { resolveTarget } from './targets.ts'

const SHOWN_MS = 6000
const AFTER_CLICK_MS = 150
const AFTER_EVENT_MS = 120

/** True when the control could be shown. */
export async function showMe(target: string): Promise<boolean> {
  // A ring left by an earlier link isn't removed here; `drawSpot` does that before it draws the
  // next.
  endTour()
  const element = await resolveTarget(target)
  // A tour may have started while the control was being looked up, and it takes precedence over
  // the link.
  if (engine.tour) return false
  if (!element) {
    notice(
      'That control is not visible right now. Open a document or widen the window, then try again.',
    )
    return false
  }
  fold(true)
  const label = labelOf(element)
  const spotlight = drawSpot(element, [el('strong', { text: 'Here' }), label && `: ${label}`])
  // The timer calls `endSpot` without arguments, so a help window that is still open unfolds again
  // afterwards. `endSpot` also clears this timer, so it can't end a later spotlight.
  spotlight.timer = setTimeout(endSpot, SHOWN_MS)
  return true
}

function labelOf(element: Element): string {
  // `||` rather than `??`, so that an empty label falls through to the title and then to the first
  // 40 characters of the text.
  const name = element.getAttribute('aria-label') || element.getAttribute('title')
  return (name || (element.textContent ?? '').trim().slice(0, 40)).replace(/\s+/g, ' ').trim()
}

/** False when there is no such tour. */
export function startTour(id: string): boolean {
  const tour = findTour(id)
  // Comes before anything is closed, so an unknown or empty tour leaves the help and any spotlight
  // as they were.
  if (!tour?.steps.length) return false
  endTour()
  endSpot({ staysFolded: true })
  hideFrame()
  // Each start makes a new object. Later code compares it by identity to tell this run from one
  // that has ended or been restarted.
  engine.tour = { tour, step: 0 }
  void showStep()
  return true
}

async function showStep(): Promise<void> {
  const running = engine.tour
  if (!running) return
  const { tour, step: index } = running
  const current = tour.steps[index]
  const element = await resolveTarget(current.target)
  // While the control was looked up, the tour may have ended, started anew or gone to another
  // step. Without this check, a slow lookup for step 2 could draw its box over step 3.
  if (engine.tour !== running || running.step !== index) return
  const next = el('button', {
    type: 'button',
    class: 'primary',
    text: index === tour.steps.length - 1 ? 'Done' : 'Next',
    onclick: () => step(1),
  })
  // Passing the step marks the spotlight as the tour's, so presses elsewhere don't end it and the
  // control is looked for again if the program replaces it.
  drawSpot(element, stepBox(tour, index, element !== null, next), current)
  // The button can only take the focus once `drawSpot` has put it in the page.
  next.focus({ preventScroll: true })
}

function stepBox(tour: Tour, index: number, isFound: boolean, next: HTMLElement): Child {
  const { title, text, advanceOn } = tour.steps[index]
  const button = (label: string, onclick: () => void) =>
    el('button', { type: 'button', text: label, onclick })
  return [
    el('p', { class: 'help-count', text: `${tour.title} · ${index + 1} / ${tour.steps.length}` }),
    el('h2', { text: title }),
    el('p', { text }),
    !isFound && el('p', { text: '(This control is not visible right now.)' }),
    waitingFor(advanceOn),
    el(
      'div',
      { class: 'help-steps' },
      button('Skip tour', endTour),
      index > 0 && button('Back', () => step(-1)),
      next,
    ),
  ]
}

function waitingFor(advanceOn: TourStep['advanceOn']): Child {
  if (advanceOn === 'click') {
    return el('p', { class: 'help-hint', text: 'Click the highlighted control to continue.' })
  }
  // Other values, and none at all, give no hint; Next still works.
  if (!advanceOn?.startsWith('event:')) return null
  return el('p', { class: 'help-hint', text: 'Do this step to continue, or press Next.' })
}

function step(delta: 1 | -1): void {
  const { tour: running } = engine
  if (!running || running.step + delta < 0) return
  // "Done" takes this way: in a tour of five steps, index 4 + 1 reaches 5 and the tour ends.
  if (running.step + delta >= running.tour.steps.length) {
    endTour()
    return
  }
  // Changes the running object in place, so a pending `showStep` or `advanceFrom` for the old
  // index sees that it is out of date.
  running.step += delta
  void showStep()
}

/** An advance belongs to its step: a double click moves on by one. */
function advanceFrom(index: number | undefined, delay: number): void {
  const running = engine.tour
  setTimeout(() => {
    // Two clicks on step 2 start two timers, both holding index 2. The first moves to 3, and the
    // second finds 3 and does nothing.
    if (running && engine.tour === running && running.step === index) step(1)
  }, delay)
}

/**
 * Undefined without a tour, which equals neither "click" nor an event's name.
 */
const awaited = () => engine.tour?.tour.steps[engine.tour.step].advanceOn

/** The program reports that something has happened. */
export function helpEvent(name: string): void {
  if (awaited() === `event:${name}`) advanceFrom(engine.tour?.step, AFTER_EVENT_MS)
}

export function tourClick({ target }: MouseEvent): void {
  // A click on something inside the control, such as its icon, counts too. The click isn't
  // stopped, so the control still acts, and the delay gives it time before the next step is looked
  // up.
  const isOnControl = engine.spotlight?.element?.contains(target as Node)
  if (isOnControl && awaited() === 'click') advanceFrom(engine.tour?.step, AFTER_CLICK_MS)
}
