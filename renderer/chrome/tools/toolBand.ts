/**
 * The tool panel above the drawing is one band that never wraps. Groups without room give way to a button
 * that opens them as a drop-down.
 */
import { EDGE } from '../../dialogs/popMenu.ts'
import { isShown } from './toolGroups.ts'

let closeOpen = (_refocus: boolean) => {}

/** Closes the group that is open as a drop-down. */
function closeGroupMenu(refocus = false): void {
  closeOpen(refocus)
}

export function fitToolBand(box: HTMLElement, isBand: boolean): void {
  closeGroupMenu()
  const groups = [...box.querySelectorAll('.tgroup')]
  for (const group of groups) group.classList.remove('pushed')
  if (!isBand) return
  for (const group of groups.reverse()) {
    if (box.scrollWidth <= box.clientWidth) return
    group.classList.add('pushed')
  }
}

export function initToolBand(box: HTMLElement, isBand: () => boolean): void {
  box.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('.gmore')
    if (!button) return
    if (button.ariaExpanded === 'true') closeGroupMenu()
    else openGroupMenu(button)
  })
  let width = -1
  new ResizeObserver(() => {
    if (box.clientWidth === width) return
    width = box.clientWidth
    fitToolBand(box, isBand())
  }).observe(box)
}

function openGroupMenu(button: HTMLElement): void {
  closeGroupMenu()
  const body = button.parentElement?.querySelector<HTMLElement>('.body')
  if (!body) return
  body.classList.add('dropped')
  button.ariaExpanded = 'true'
  const { left, bottom } = button.getBoundingClientRect()
  body.style.maxHeight = `${innerHeight - bottom - 8}px`
  body.style.top = `${bottom + 2}px`
  body.style.left = `${Math.max(EDGE, Math.min(left, innerWidth - body.offsetWidth - EDGE))}px`

  const listening = new AbortController()
  const { signal } = listening
  closeOpen = (refocus) => {
    closeOpen = () => {}
    listening.abort()
    body.classList.remove('dropped')
    body.removeAttribute('style')
    button.ariaExpanded = 'false'
    if (refocus && button.isConnected) button.focus()
  }
  const controls = () =>
    [...body.querySelectorAll<HTMLElement>(':is(button, select, input):enabled')].filter(isShown)
  const keyDown = (event: KeyboardEvent) => {
    const { key } = event
    if (document.querySelector('dialog[open], .pop-up')) return
    const all = controls()
    const at = all.indexOf(document.activeElement as HTMLElement)
    if (key === 'Escape') closeGroupMenu(true)
    else if (at < 0) return
    else if (key === 'Tab') {
      closeGroupMenu(true)
      return
    } else if (all[at].matches('select, input')) return
    else if (key === 'ArrowDown') all[(at + 1) % all.length].focus()
    else if (key === 'ArrowUp') all[(at || all.length) - 1].focus()
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  const pressed = ({ target }: Event) => {
    if (body.contains(target as Node) || button.contains(target as Node)) return
    // Its own menu works on the button it was opened on.
    if (!(target as Element).closest('.pop-up')) closeGroupMenu()
  }
  const clicked = ({ target }: Event) => {
    if ((target as Element).closest('button')) closeGroupMenu()
  }
  addEventListener('keydown', keyDown, { capture: true, signal })
  addEventListener('pointerdown', pressed, { capture: true, signal })
  addEventListener('blur', () => closeGroupMenu(), { signal })
  body.addEventListener('click', clicked, { signal })
  controls()[0]?.focus()
}
