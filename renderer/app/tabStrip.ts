/** The strip of file tabs above the drawing, and the menu that closes them. */
import { choosing, el, popUp } from '../dialogs/kit.ts'
import type { DocState } from './docState.ts'
import type { AppHost } from './host.ts'
import { type TabSelection, tabsToClose } from './tabs.ts'

export function renderTabs(app: AppHost, strip: HTMLElement): void {
  const hadFocus = strip.contains(document.activeElement)
  strip.replaceChildren(...app.tabs.map((tab) => tabElement(app, tab)))
  const shown = strip.querySelector<HTMLElement>('.active')
  shown?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  if (hadFocus) shown?.focus()
}

function tabElement(app: AppHost, tab: DocState): HTMLElement {
  const { file, session } = tab
  const isShown = tab === app.active
  const marks = ['tab', isShown && 'active', session.dirty && 'dirty'].filter(Boolean)
  const show = () => {
    if (tab !== app.active) app.switchTo(tab)
  }
  const close = (event: Event) => {
    event.stopPropagation()
    void app.closeTab(tab)
  }
  return el(
    'div',
    {
      class: marks.join(' '),
      role: 'tab',
      'aria-selected': String(isShown),
      tabindex: isShown ? 0 : -1,
      title: file.path ?? file.name,
      'data-id': tab.id,
      onclick: show,
      // The middle button would start scrolling.
      onmousedown: (event: MouseEvent) => event.button === 1 && event.preventDefault(),
      onauxclick: (event: MouseEvent) => event.button === 1 && close(event),
      oncontextmenu: (event: MouseEvent) => openTabMenu(app, tab, event),
      onkeydown: (event: KeyboardEvent) => {
        const opensMenu = event.key === 'ContextMenu' || (event.shiftKey && event.key === 'F10')
        if (opensMenu) openTabMenu(app, tab, event)
      },
    },
    el('span', {
      class: 'dot',
      text: session.dirty ? '●' : '',
      title: session.dirty ? 'Unsaved changes' : null,
    }),
    el('span', { class: 'name', text: file.name }),
    el('button', {
      type: 'button',
      class: 'close',
      tabindex: -1,
      text: '×',
      title: 'Close (Ctrl+W)',
      'aria-label': `Close ${file.name}`,
      onclick: close,
    }),
  )
}

const ENTRIES: readonly (readonly [label: string, shortcut: string, which: TabSelection] | '-')[] =
  [
    ['Close', 'Ctrl+W', 'this'],
    ['Close other tabs', '', 'others'],
    ['Close tabs to the left', '', 'left'],
    ['Close tabs to the right', '', 'right'],
    '-',
    ['Close all tabs', '', 'all'],
  ]

/** Opens the close menu of a tab at the pointer, or under the tab for a key. */
export function openTabMenu(app: AppHost, tab: DocState, event: MouseEvent | KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
  const ids = app.tabs.map(({ id }) => id)
  const entries = ENTRIES.map((entry) => {
    if (entry === '-') return el('hr')
    const [label, shortcut, which] = entry
    const closing = tabsToClose(ids, tab.id, which)
    const close = () => {
      const tabs = app.tabs.filter(({ id }) => closing.includes(id))
      void closeTabs(app, tabs)
    }
    return el(
      'button',
      { type: 'button', role: 'menuitem', disabled: !closing.length, onclick: choosing(close) },
      label,
      shortcut && el('kbd', { text: shortcut }),
    )
  })
  popUp(event as MouseEvent, entries).ariaLabel = 'Tab'
}

/** Closes tabs one after another; false when one of them stays open. */
export async function closeTabs(app: AppHost, tabs: readonly DocState[]): Promise<boolean> {
  for (const tab of tabs) {
    if (!app.tabs.includes(tab)) continue
    if (!(await app.closeTab(tab)) && app.tabs.includes(tab)) return false
  }
  return true
}
