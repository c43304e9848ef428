/**
 * Menus as lists of items, and what turns them into page elements. The menu bar and the menus at the
 * pointer share it, so that the same list looks and behaves the same in both.
 */
import { el } from '../dialogs/kit.ts'
import { EDGE } from '../dialogs/popMenu.ts'

export type MenuItem = '-' | Submenu | MenuEntry

export interface Submenu {
  sub: string
  items: readonly MenuItem[]
}

/**
 * The shortcut is text only: keys and commands are bound elsewhere. An entry with `checked` shows a tick
 * while it holds. Operations are asked again each time the menu opens.
 */
export type MenuEntry = readonly [
  label: string | (() => string),
  shortcut: string,
  action: () => unknown,
  checked?: (() => boolean) | null,
  visible?: () => boolean,
]

export interface RenderedMenu {
  /** The elements of one level, for the caller's own drop-down, which has the class "drop". */
  nodes: HTMLElement[]
  /** Brings labels, ticks and visibility up to date. */
  refresh(): void
}

interface MenuOptions {
  /** Closes the whole menu; an entry's action runs after it. */
  close(): void
}

/** The pointer rests this long before a submenu opens or closes. */
const HOVER_MS = 200

/** Opens the submenu of each wrapper. */
const openers = new WeakMap<Element, () => void>()

const isDisplayed = (element: Element) => element.getClientRects().length > 0

export function renderMenu(items: readonly MenuItem[], { close }: MenuOptions): RenderedMenu {
  const refreshers: (() => void)[] = []
  let waiting: ReturnType<typeof setTimeout> | undefined
  /** What the pointer asks for, unless it moves on or the menu closes first. */
  const afterRest = (element: Element, act: () => void) => {
    clearTimeout(waiting)
    waiting = setTimeout(() => {
      if (isDisplayed(element)) act()
    }, HOVER_MS)
  }

  const nodes = items.map((item): HTMLElement => {
    if (item === '-') return el('hr')
    if ('sub' in item) return submenuElement(item)
    return entryElement(item)
  })

  function closeSiblings(except?: Element): void {
    for (const node of nodes) if (node !== except) closeSubmenu(node)
  }

  function entryElement([label, shortcut, action, checked, visible]: MenuEntry): HTMLElement {
    const tick = checked && el('span', { class: 'tick', 'aria-hidden': true })
    const name = el('span', { class: 'label', text: typeof label === 'string' ? label : label() })
    const button = el(
      'button',
      {
        type: 'button',
        role: checked ? 'menuitemcheckbox' : 'menuitem',
        onclick: (event: Event) => {
          event.stopPropagation()
          close()
          action()
        },
        onpointerenter: () => afterRest(button, () => closeSiblings()),
      },
      tick,
      name,
      shortcut && el('kbd', { text: shortcut }),
    )
    refreshers.push(() => {
      if (typeof label !== 'string') name.textContent = label()
      if (visible) button.hidden = !visible()
      if (!tick) return
      const isOn = checked()
      tick.textContent = isOn ? '✓' : ''
      button.setAttribute('aria-checked', String(isOn))
    })
    return button
  }

  function submenuElement({ sub, items: inner }: Submenu): HTMLElement {
    const rendered = renderMenu(inner, { close })
    refreshers.push(rendered.refresh)
    const dropDown = el('div', { class: 'drop', role: 'menu', 'aria-label': sub }, rendered.nodes)
    const open = () => {
      if (wrapper.classList.contains('open')) return
      closeSiblings()
      rendered.refresh()
      wrapper.classList.add('open')
      button.setAttribute('aria-expanded', 'true')
      place(wrapper, dropDown)
    }
    const button = el(
      'button',
      {
        type: 'button',
        role: 'menuitem',
        'aria-haspopup': 'menu',
        'aria-expanded': 'false',
        onclick: (event: MouseEvent) => {
          // The page closes all menus on a click.
          event.stopPropagation()
          clearTimeout(waiting)
          if (wrapper.classList.contains('open')) {
            closeSubmenu(wrapper)
            return
          }
          open()
          if (!event.detail) shownButtons(dropDown)[0]?.focus()
        },
      },
      el('span', { class: 'tick', 'aria-hidden': true }),
      el('span', { class: 'label', text: sub }),
      el('kbd', { text: '▸', 'aria-hidden': true }),
    )
    const onpointerenter = () => afterRest(wrapper, open)
    const wrapper = el('div', { class: 'submenu', onpointerenter }, button, dropDown)
    openers.set(wrapper, open)
    return wrapper
  }

  return {
    nodes,
    refresh() {
      for (const refresh of refreshers) refresh()
      showRulesBetween(nodes)
    },
  }
}

/** A rule shows only between entries that show, and once. */
function showRulesBetween(nodes: readonly HTMLElement[]): void {
  let hasEntry = false
  let rule: HTMLElement | null = null
  for (const node of nodes) {
    if (node.tagName === 'HR') {
      node.hidden = true
      if (hasEntry) rule ??= node
    } else if (!node.hidden) {
      if (rule) rule.hidden = false
      hasEntry = true
      rule = null
    }
  }
}

/** Beside its button to the right, or to the left where the window ends, and moved up to fit. */
function place(wrapper: HTMLElement, dropDown: HTMLElement): void {
  dropDown.style.marginTop = ''
  wrapper.classList.remove('left')
  const { right, top, bottom } = dropDown.getBoundingClientRect()
  wrapper.classList.toggle('left', right > innerWidth - EDGE)
  const over = bottom - (innerHeight - EDGE)
  const up = Math.min(over, Math.max(0, top - EDGE))
  if (up > 0) dropDown.style.marginTop = `${-up}px`
}

function closeSubmenu(wrapper: Element): void {
  if (!wrapper.matches('.submenu.open')) return
  closeSubmenus(wrapper)
  wrapper.classList.remove('open', 'left')
  wrapper.querySelector(':scope > button')?.setAttribute('aria-expanded', 'false')
}

/** Closes every open submenu inside `root`, the deepest first. */
export function closeSubmenus(root: Element): void {
  for (const wrapper of [...root.querySelectorAll('.submenu.open')].reverse()) closeSubmenu(wrapper)
}

/** The buttons of one level that can be seen, without those of its submenus. */
export function shownButtons(level: Element): HTMLButtonElement[] {
  const all = level.querySelectorAll<HTMLButtonElement>(
    ':scope > button, :scope > .submenu > button',
  )
  return [...all].filter(isDisplayed)
}

/** Moves the focus inside the open menu `top`; false for a key that means nothing there. */
export function menuKey(event: KeyboardEvent, top: Element, closeTop: () => void): boolean {
  const focused = document.activeElement
  const level = focused?.closest('.drop')
  if (!focused || !level || !top.contains(level)) return false
  const buttons = shownButtons(level)
  const at = buttons.indexOf(focused as HTMLButtonElement)
  const own = focused.parentElement
  const submenu = own?.matches('.submenu') ? own : null
  const parent = level.parentElement?.matches('.submenu') ? level.parentElement : null

  const leave = () => {
    if (!parent) return
    closeSubmenu(parent)
    parent.querySelector<HTMLElement>(':scope > button')?.focus()
  }
  const moves: Record<string, (() => void) | null> = {
    ArrowDown: () => buttons[(at + 1) % buttons.length]?.focus(),
    ArrowUp: () => buttons[(Math.max(at, 0) || buttons.length) - 1]?.focus(),
    Home: () => buttons[0]?.focus(),
    End: () => buttons.at(-1)?.focus(),
    ArrowRight: submenu && (() => enter(submenu)),
    ArrowLeft: parent && leave,
    Escape: parent ? leave : closeTop,
  }
  const move = Object.hasOwn(moves, event.key) ? moves[event.key] : null
  if (!move) return false
  event.preventDefault()
  event.stopPropagation()
  move()
  return true
}

function enter(submenu: Element): void {
  openers.get(submenu)?.()
  const dropDown = submenu.querySelector(':scope > .drop')
  if (dropDown) shownButtons(dropDown)[0]?.focus()
}
