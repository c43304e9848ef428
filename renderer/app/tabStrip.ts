/** The strip of file tabs above the drawing, and the menu that closes them. */
import { toolTitle } from '../../src/core/toolPanel/commands.ts'
import { choosing, el, popUp, scrollByWheel } from '../dialogs/kit.ts'
import { keyName } from './browser/keptKeys.ts'
import type { DocState } from './docState.ts'
import type { AppHost } from './host.ts'
import { hasChanges } from './place.ts'
import { type TabSelection, tabsToClose } from './tabs.ts'

interface TabElement {
  root: HTMLElement
  /** Shows the tab's name and state as they are now. */
  refresh(tab: DocState): void
}

/** They stay the same while a press of the pointer may be on its way: it also ends what is being typed. */
const elements = new WeakMap<DocState, TabElement>()

let inView: HTMLElement | null = null

const showTab = () => inView?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
/** A narrower window would leave the shown tab out of sight. */
const narrowing = new ResizeObserver(showTab)

export function renderTabs(app: AppHost, strip: HTMLElement): void {
  const hadFocus = strip.contains(document.activeElement)
  const roots = app.tabs.map((tab) => {
    const element = elements.get(tab) ?? tabElement(app, tab.id)
    elements.set(tab, element)
    element.refresh(tab)
    return element.root
  })
  const { children } = strip
  if (children.length !== roots.length || roots.some((root, at) => root !== children[at])) {
    strip.replaceChildren(...roots)
  }
  const shown = strip.querySelector<HTMLElement>('.active')
  // Only for another tab: it has the page laid out, and this runs after every edit.
  if (shown !== inView) {
    if (!inView) {
      narrowing.observe(strip)
      scrollByWheel(strip)
    }
    inView = shown
    showTab()
  }
  if (hadFocus) shown?.focus()
}

/**
 * Knows its tab by the id alone: the browser keeps an element that was taken away until it lays out the window anew,
 * which may be long after, and would keep the closed drawing with it.
 */
function tabElement(app: AppHost, id: number): TabElement {
  const withTab = (act: (tab: DocState) => unknown) => {
    const tab = app.tabs.find((open) => open.id === id)
    if (tab) act(tab)
  }
  const close = (event: Event) => {
    event.stopPropagation()
    withTab((tab) => app.closeTab(tab))
  }
  const dot = el('span', { class: 'dot' })
  const name = el('span', { class: 'name' })
  const closeButton = el('button', {
    type: 'button',
    class: 'close',
    tabindex: -1,
    text: '×',
    title: toolTitle('Close', keyName('Ctrl+W')),
    onclick: close,
  })
  const root = el(
    'div',
    {
      role: 'tab',
      'data-id': id,
      onclick: () => withTab((tab) => tab !== app.active && app.switchTo(tab)),
      // The middle button would start scrolling.
      onmousedown: (event: MouseEvent) => event.button === 1 && event.preventDefault(),
      onauxclick: (event: MouseEvent) => event.button === 1 && close(event),
      oncontextmenu: (event: MouseEvent) => openTabMenu(app, id, event),
      onkeydown: (event: KeyboardEvent) => {
        const opensMenu = event.key === 'ContextMenu' || (event.shiftKey && event.key === 'F10')
        if (opensMenu) openTabMenu(app, id, event)
      },
    },
    dot,
    name,
    closeButton,
  )
  const refresh = (tab: DocState) => {
    const { file } = tab
    const isDirty = hasChanges(tab)
    const isShown = tab === app.active
    root.className = ['tab', isShown && 'active', isDirty && 'dirty'].filter(Boolean).join(' ')
    root.ariaSelected = String(isShown)
    root.tabIndex = isShown ? 0 : -1
    root.title = file.path ?? file.name
    dot.textContent = isDirty ? '●' : ''
    dot.title = isDirty ? 'Unsaved changes' : ''
    name.textContent = file.name
    closeButton.ariaLabel = `Close ${file.name}`
  }
  return { root, refresh }
}

const ENTRIES: readonly (readonly [label: string, shortcut: string, which: TabSelection] | '-')[] =
  [
    ['Close', keyName('Ctrl+W'), 'this'],
    ['Close other tabs', '', 'others'],
    ['Close tabs to the left', '', 'left'],
    ['Close tabs to the right', '', 'right'],
    '-',
    ['Close all tabs', '', 'all'],
  ]

/** Opens the close menu of a tab at the pointer, or under the tab for a key. */
function openTabMenu(app: AppHost, id: number, event: MouseEvent | KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
  const ids = app.tabs.map((tab) => tab.id)
  const entries = ENTRIES.map((entry) => {
    if (entry === '-') return el('hr')
    const [label, shortcut, which] = entry
    const closing = tabsToClose(ids, id, which)
    const close = () => {
      const tabs = app.tabs.filter((tab) => closing.includes(tab.id))
      void closeTabs(app, tabs)
    }
    return el(
      'button',
      { type: 'button', role: 'menuitem', disabled: !closing.length, onclick: choosing(close) },
      label,
      shortcut && el('kbd', { text: shortcut }),
    )
  })
  popUp(event instanceof MouseEvent ? event : underTab(event), entries).ariaLabel = 'Tab'
}

function underTab({ currentTarget }: Event) {
  const { left, bottom } = (currentTarget as HTMLElement).getBoundingClientRect()
  return { clientX: left + 10, clientY: bottom }
}

/** Closes tabs one after another; false when one of them stays open. */
async function closeTabs(app: AppHost, tabs: readonly DocState[]): Promise<boolean> {
  for (const tab of tabs) {
    if (!app.tabs.includes(tab)) continue
    if (!(await app.closeTab(tab)) && app.tabs.includes(tab)) return false
  }
  return true
}
