/** The window of the help at the right edge: its head, and its body folded away while a control is shown. */
import { shortcutKey } from '../../src/core/commandLine/shortcutKey.ts'
import { el } from '../dialogs/element.ts'
import { container, engine, OWN } from './engine.ts'

export interface Frame {
  readonly root: HTMLElement
  readonly back: HTMLButtonElement
  readonly forward: HTMLButtonElement
  readonly contents: HTMLButtonElement
  readonly search: HTMLInputElement
  readonly close: HTMLButtonElement
  readonly body: HTMLElement
  readonly tab: HTMLButtonElement
}

/** None before the help has started. */
export let frame: Frame | null = null

/** How far the page is scrolled; a dialog that closes takes this from what lies in it. */
let scrolledTo = 0

const headButton = (text: string, name: string, title = name) =>
  el('button', { type: 'button', class: 'quiet', text, title, 'aria-label': name })

export function buildFrame(): Frame {
  const back = headButton('‹', 'Back')
  const forward = headButton('›', 'Forward')
  const contents = headButton('☰', 'Contents')
  const search = el('input', {
    type: 'search',
    placeholder: 'Search help',
    'aria-label': 'Search help',
    spellcheck: 'false',
  })
  const close = headButton('×', 'Close help', 'Close help (Esc)')
  const body = el('div', {
    class: 'help-body',
    tabindex: -1,
    onscroll: () => {
      scrolledTo = body.scrollTop
    },
  })
  const tab = el('button', {
    type: 'button',
    class: 'help-tab',
    text: 'Help',
    title: 'Back to help',
    'aria-label': 'Back to help',
    hidden: true,
  })
  const root = el(
    'aside',
    {
      id: 'help-window',
      role: 'dialog',
      'aria-label': `${engine.adapter?.appName ?? ''} help`.trim(),
      [OWN]: '1',
      hidden: true,
      onkeydown: keepKey,
    },
    el('div', { class: 'help-head' }, back, forward, contents, search, close),
    body,
    tab,
  )
  frame = { root, back, forward, contents, search, close, body, tab }
  return frame
}

/** With Ctrl these belong to the text being edited, as in any field. */
const EDITING = /^([acvxyz]|Arrow.*|Home|End|Backspace|Delete)$/i

/**
 * No key pressed in the help reaches the drawing. The program's own shortcuts go on, because a page may just
 * have told the reader to press one.
 */
function keepKey(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey } = event
  const isShortcut =
    /^F\d+$/.test(key) || ((ctrlKey || metaKey) && !EDITING.test(shortcutKey(event)))
  if (!isShortcut) event.stopPropagation()
}

/** False as well once the dialog that it lay in has closed. */
export const isHelpOpen = (): boolean => frame?.root.checkVisibility() ?? false

export const hasFocus = (): boolean => frame?.root.contains(document.activeElement) ?? false

export function fold(isFolded: boolean): void {
  if (!frame || frame.root.classList.contains('folded') === isFolded) return
  const { root, body, tab } = frame
  const hadFocus = hasFocus()
  root.classList.toggle('folded', isFolded)
  tab.hidden = !isFolded
  // What had the focus is hidden now, and the keys would go to the drawing.
  if (hadFocus) (isFolded ? tab : body).focus({ preventScroll: true })
}

export function hideFrame(): void {
  if (!frame) return
  fold(false)
  frame.root.hidden = true
}

/** Into the dialog that has opened, or out of the one that has closed. */
export function moveFrame(): void {
  if (!frame || frame.root.parentNode === container()) return
  const { root, body } = frame
  const place = scrolledTo
  container().append(root)
  body.scrollTop = place
}

/** Whether the help, once it is unfolded, lies over this place of the window. */
export function wouldCover({ clientX, clientY }: MouseEvent): boolean {
  if (!frame) return false
  const { root } = frame
  const isFolded = root.classList.contains('folded')
  root.classList.remove('folded')
  const { left, top } = root.getBoundingClientRect()
  root.classList.toggle('folded', isFolded)
  return clientX >= left && clientY >= top
}
