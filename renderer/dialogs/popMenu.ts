/** Menus and small panels at the pointer. One shows at a time; a press anywhere else takes it away. */
import { type Child, el } from './element.ts'

type Place = Pick<MouseEvent, 'clientX' | 'clientY'>

let closeOpen = () => {}

/** Shows `content` with its corner at the pointer, until a press outside or `closePopUp`. */
export function popUp(event: Place, ...content: Child[]): HTMLElement {
  closePopUp()
  const place = `left: ${event.clientX}px; top: ${event.clientY}px`
  const panel = el('div', { class: 'pop-up', style: place }, content)
  document.body.append(panel)

  const pressed = (press: Event) => {
    if (!panel.contains(press.target as Node)) closePopUp()
  }
  // On the next turn, so that the press that opened it doesn't close it.
  const arming = setTimeout(() => addEventListener('pointerdown', pressed, { capture: true }), 0)
  closeOpen = () => {
    clearTimeout(arming)
    removeEventListener('pointerdown', pressed, { capture: true })
    panel.remove()
    closeOpen = () => {}
  }
  return panel
}

export function closePopUp(): void {
  closeOpen()
}

export function popMenu(
  event: Place,
  items: readonly (readonly [label: string, action: () => void])[],
): HTMLElement {
  return popUp(
    event,
    items.map(([label, action]) =>
      el('button', {
        type: 'button',
        text: label,
        onclick: () => {
          closePopUp()
          action()
        },
      }),
    ),
  )
}
