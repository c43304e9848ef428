/** A "⋯" that opens a small menu under itself, and closes it again. */
import { type Child, el, popUp } from '../dialogs/kit.ts'

interface MenuButton {
  title: string
  label?: string
  /** The least width of the menu, whose right edge is that of the button. */
  width: number
}

export function menuButton(
  { title, label = title, width }: MenuButton,
  items: () => Child,
): HTMLButtonElement {
  let menu: HTMLElement | null = null
  let wasOpen = false
  // The press on the button has closed the menu by the time it becomes a click.
  addEventListener(
    'pointerdown',
    () => {
      wasOpen = menu?.isConnected === true
    },
    { capture: true },
  )
  const button = el('button', {
    type: 'button',
    class: 'quiet',
    text: '⋯',
    title,
    'aria-label': label,
    'aria-haspopup': 'menu',
    onclick: ({ detail }: MouseEvent) => {
      if (wasOpen && detail) return
      const { right, bottom } = button.getBoundingClientRect()
      // A press with the pointer leaves the keyboard where it was; Escape is to bring it here.
      button.focus()
      menu = popUp({ clientX: Math.max(0, right - width), clientY: bottom + 2 }, items())
      menu.style.minWidth = `${width}px`
    },
  })
  return button
}
