/** The menu bar: one menu is open at a time, worked with the pointer or with the keyboard alone. */
import { el } from '../dialogs/kit.ts'
import { closeSubmenus, type MenuItem, menuKey, renderMenu, shownButtons } from './menuItems.ts'

export type Menu = readonly [label: string, items: readonly MenuItem[]]

interface OpenMenu {
  root: HTMLElement
  button: HTMLElement
  dropDown: HTMLElement
}

/** Puts the menus into `bar`, before what is at its end. */
export function buildMenuBar(bar: HTMLElement, menus: readonly Menu[]): void {
  let open: OpenMenu | null = null
  const close = () => {
    if (!open) return
    closeSubmenus(open.root)
    open.root.classList.remove('open')
    open.button.setAttribute('aria-expanded', 'false')
    open = null
  }

  const roots = menus.map(([label, items]) => {
    const { nodes, refresh } = renderMenu(items, { close })
    const dropDown = el('div', { class: 'drop', role: 'menu', 'aria-label': label }, nodes)
    const toggle = () => {
      const wasOpen = open?.dropDown === dropDown
      close()
      if (wasOpen) return
      refresh()
      root.classList.add('open')
      button.setAttribute('aria-expanded', 'true')
      open = { root, button, dropDown }
    }
    const button = el('button', {
      type: 'button',
      role: 'menuitem',
      'aria-haspopup': 'menu',
      'aria-expanded': 'false',
      'data-menu': label,
      text: label,
      onpointerdown: (event: PointerEvent) => event.button === 0 && toggle(),
      onclick: (event: MouseEvent) => {
        event.stopPropagation()
        // The press of a pointer has toggled it already.
        if (!event.detail) toggle()
      },
    })
    const root = el('div', { class: 'menu' }, button, dropDown)
    return root
  })
  bar.setAttribute('role', 'menubar')
  bar.prepend(...roots)

  bar.addEventListener('focusout', ({ relatedTarget }) => {
    if (relatedTarget && !bar.contains(relatedTarget as Node)) close()
  })
  document.addEventListener('click', close)
  const pressed = ({ target }: Event) => {
    if (!roots.some((root) => root.contains(target as Node))) close()
  }
  document.addEventListener('pointerdown', pressed, { capture: true })
  // Before the focused element and the window's shortcuts.
  document.addEventListener('keydown', (event) => open && keyDown(event, open), { capture: true })

  function keyDown(event: KeyboardEvent, { button, dropDown }: OpenMenu): void {
    const isEscape = event.key === 'Escape'
    if (!bar.contains(document.activeElement)) {
      // Opened with the pointer: the keys are for the command line, but Escape only for the menu. It would cancel the
      // command under way, or drop the selection.
      if (!isEscape) return
      close()
      event.preventDefault()
      event.stopPropagation()
      return
    }
    const leave = () => {
      close()
      button.focus()
    }
    if (menuKey(event, dropDown, leave)) return
    const entries = shownButtons(dropDown)
    if (event.key === 'ArrowDown') entries[0]?.focus()
    else if (event.key === 'ArrowUp') entries.at(-1)?.focus()
    else if (isEscape) leave()
    else return
    event.preventDefault()
    event.stopPropagation()
  }
}
