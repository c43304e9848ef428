/**
 * Menus and small panels at the pointer. One shows at a time, inside the window; a press anywhere else,
 * Escape, or the window losing the focus takes it away.
 */
import { type Child, el } from './element.ts'

type Place = Pick<MouseEvent, 'clientX' | 'clientY'>

/** Menus keep this far from every edge of the window. */
export const EDGE = 4

let closeOpen = (_returnFocus: boolean) => {}

/**
 * Shows `content` with its corner at the pointer, or under the focused control for a key. Its first button
 * takes the focus, which goes back where it was when Escape or a choice ends it.
 */
export function popUp(event: Place, ...content: Child[]): HTMLElement {
  closePopUp()
  const focusBefore = document.activeElement as HTMLElement | null
  const oncontextmenu = (again: Event) => again.preventDefault()
  const panel = el('div', { class: 'pop-up drop', role: 'menu', oncontextmenu }, content)
  document.body.append(panel)
  place(panel, event, focusBefore)

  const listening = new AbortController()
  const { signal } = listening
  closeOpen = (returnFocus) => {
    closeOpen = () => {}
    listening.abort()
    panel.remove()
    if (returnFocus && focusBefore?.isConnected) focusBefore.focus()
  }
  const pressed = ({ target }: Event) => {
    if (!panel.contains(target as Node)) closePopUp()
  }
  const left = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget && !panel.contains(relatedTarget as Node)) closePopUp()
  }
  panel.addEventListener('keydown', (key) => keyDown(panel, key))
  addEventListener('blur', closePopUp, { signal })
  addEventListener('resize', closePopUp, { signal })
  // On the next turn, so that the press that opened it doesn't close it.
  setTimeout(() => {
    if (signal.aborted) return
    addEventListener('pointerdown', pressed, { capture: true, signal })
    panel.addEventListener('focusout', left, { signal })
  })
  enabled(panel)[0]?.focus()
  return panel
}

export function closePopUp(): void {
  closeOpen(false)
}

/** Runs `action` once the pop-up is gone and the focus is back. */
export function choosing(action: () => void): () => void {
  return () => {
    closeOpen(true)
    action()
  }
}

export function popMenu(
  event: Place,
  items: readonly (readonly [label: string, action: () => void, isDisabled?: boolean])[],
): HTMLElement {
  return popUp(
    event,
    items.map(([text, action, disabled = false]) =>
      el('button', { type: 'button', role: 'menuitem', text, disabled, onclick: choosing(action) }),
    ),
  )
}

const enabled = (panel: HTMLElement) => [
  ...panel.querySelectorAll<HTMLElement>(':is(button, input[type="range"]):enabled'),
]

/** Opens upwards where there is no room below. */
function place(panel: HTMLElement, event: Place, focused: HTMLElement | null): void {
  let { clientX: x, clientY: y } = event
  let above = y
  if (!x && !y && focused) {
    const { left, top, bottom } = focused.getBoundingClientRect()
    x = left
    y = bottom
    above = top
  }
  const { width, height } = panel.getBoundingClientRect()
  if (y + height > innerHeight - EDGE) y = above - height
  panel.style.left = `${Math.max(EDGE, Math.min(x, innerWidth - width - EDGE))}px`
  panel.style.top = `${Math.max(EDGE, y)}px`
}

function keyDown(panel: HTMLElement, event: KeyboardEvent): void {
  const entries = enabled(panel)
  const at = entries.indexOf(document.activeElement as HTMLElement)
  const moves: Record<string, number> = {
    ArrowDown: (at + 1) % entries.length,
    ArrowUp: (Math.max(at, 0) || entries.length) - 1,
    Home: 0,
    End: entries.length - 1,
  }
  // Typing goes on to where it went before the menu opened.
  if (/^(\S|F\d+)$/.test(event.key)) {
    closeOpen(true)
    return
  }
  event.stopPropagation()
  if (event.key === 'Escape' || event.key === 'Tab') closeOpen(true)
  else if (Object.hasOwn(moves, event.key)) entries[moves[event.key]]?.focus()
  // Enter and Space press the button.
  else return
  event.preventDefault()
}
