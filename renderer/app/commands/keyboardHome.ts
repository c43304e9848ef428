/**
 * The keyboard belongs to the drawing, to the line begun on the command line, or to the text being written there. A
 * control used with the pointer has it no longer than that takes: a button doesn't get it, and what is typed on any
 * other goes home. A control reached with keys is worked with them, and whoever takes text keeps the keyboard.
 */
import { OWN } from '../../help/engine.ts'

const FIELDS =
  'input:not([type=checkbox], [type=radio], [type=range], [type=color], [type=button]), textarea, [contenteditable]'
const BUTTONS = 'button, [role=button], [role=tab]'
/** These have the keyboard to themselves while they show. */
const OPEN = `dialog, .pop-up, [${OWN}]`

/** A tick box or a slider may have the focus, but nothing is typed into it. */
export const takesText = (element: Element) => element.matches(FIELDS)

const focusedElement = () => document.activeElement ?? document.body

/** A button pressed with the pointer doesn't get the keyboard. */
function keepsOut(target: EventTarget | null): boolean {
  const button = (target as Element).closest(BUTTONS)
  return button !== null && !button.closest(OPEN)
}

export function bringKeyboardHome(canvas: HTMLElement, box: HTMLElement): void {
  let home = canvas
  /** The focus is where the pointer brought it. */
  let isPointing = false
  /** The key that is down may lead to another control. */
  let isMoving = false

  const isHome = (element: Element) =>
    element === canvas || element === box || element.matches('[contenteditable]')

  const goHome = () => home.focus({ preventScroll: true })

  /** Once a click or a choice has done all it does, which may lead on to another control. */
  const settle = () => {
    if (isHome(focusedElement())) isPointing = false
  }
  document.addEventListener('focusin', ({ target }) => {
    const focused = target as HTMLElement
    if (isHome(focused)) {
      home = focused
      setTimeout(settle)
    } else if (isMoving && !focused.closest(OPEN)) isPointing = false
  })
  const pressed = ({ target }: Event) => {
    isPointing = true
    isMoving = false
    const focused = focusedElement()
    const hasKeyboard = takesText(focused) || focused.closest(OPEN) !== null
    // What was typed into a field is taken in when the focus leaves it: before the button does its work.
    if (keepsOut(target) && hasKeyboard && !isHome(focused)) goHome()
  }
  const released = () => {
    isPointing = true
    setTimeout(settle)
  }
  addEventListener('pointerdown', pressed, { capture: true })
  addEventListener('pointerup', released, { capture: true })
  document.addEventListener('mousedown', (event) => {
    if (keepsOut(event.target)) event.preventDefault()
  })

  const keyDown = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey } = event
    const focused = focusedElement()
    isMoving = !ctrlKey && !metaKey && /^(Tab|Arrow|Home|End|Page)/.test(key)
    const isControl = focused !== canvas && !takesText(focused)
    const isLeft = focused === document.body || (isPointing && isControl)
    if (!isLeft || !isForHome(event, focused) || event.isComposing) return
    if (focused.closest(OPEN) || document.querySelector('dialog[open]')) return
    event.stopImmediatePropagation()
    goHome()
    const isTaken = !home.dispatchEvent(new KeyboardEvent(event.type, event))
    // A character arrives where the focus is by then, but a list would still answer its arrows.
    if (isTaken || isMoving) event.preventDefault()
  }
  addEventListener('keydown', keyDown, { capture: true })
}

/**
 * A closed list answers nearly every key with another choice; Tab may come with Shift. An accent waits for its letter
 * where it was typed.
 */
function isForHome({ key, ctrlKey, metaKey }: KeyboardEvent, focused: Element): boolean {
  if (focused.matches('select')) return !/^(Tab|Shift|Control|Alt|AltGraph|Meta|Dead)$/.test(key)
  return !ctrlKey && !metaKey && /^(.|Enter|Delete|Backspace)$/u.test(key)
}
