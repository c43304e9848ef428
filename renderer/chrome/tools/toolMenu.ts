/** The menu at the pointer of the tool panel and the Quick Access row. */
import { quickCommand } from '../../../src/core/toolPanel/commands.ts'
import {
  canHide,
  inQuick,
  quickAdd,
  quickRemove,
  setHidden,
} from '../../../src/core/toolPanel/toolLayout.ts'
import type { App } from '../../app/app.ts'
import { choosing, el, popUp } from '../../dialogs/kit.ts'
import { renderMenu } from '../menuItems.ts'
import { commandOf } from './quickAccess.ts'
import { toolbarMenuItems } from './toolbarItems.ts'
import { isShown } from './toolGroups.ts'
import type { ToolPanel } from './toolPanel.ts'

export function initToolContextMenu(app: App, panel: ToolPanel): void {
  const isField = (target: Element) => target.closest('input, select, textarea') !== null
  for (const bar of [panel.box, panel.quickAccess]) {
    bar.addEventListener('contextmenu', (event) => {
      const target = event.target as Element
      if (isField(target)) return
      event.preventDefault()
      openMenu(app, panel, target, event)
    })
    // Before the window's shortcuts, of which F10 is one.
    bar.addEventListener('keydown', (event) => {
      const target = event.target as Element
      const isAsked = event.key === 'ContextMenu' || (event.shiftKey && event.key === 'F10')
      if (!isAsked || isField(target)) return
      event.preventDefault()
      event.stopPropagation()
      const { left, bottom } = target.getBoundingClientRect()
      openMenu(app, panel, target, { clientX: left + 10, clientY: bottom })
    })
  }
}

type Place = Pick<MouseEvent, 'clientX' | 'clientY'>

function openMenu(app: App, panel: ToolPanel, target: Element, at: Place): void {
  const button = target.closest<HTMLElement>('[data-tool], [data-cmd]')
  const id = button ? commandOf(button) : undefined
  const isTool = button !== null && panel.box.contains(button)
  const own = id ? (isTool ? toolItems(panel, app, id) : [quickItem(panel, app, id)]) : []

  const close = choosing(() => {})
  const { nodes, refresh } = renderMenu(toolbarMenuItems(app), { close })
  refresh()
  const menu = popUp(at, own, own.length > 0 && el('hr'), nodes)
  menu.ariaLabel = menuName(panel, target, isTool && id ? id : null)
}

function menuName(panel: ToolPanel, target: Element, tool: string | null): string {
  if (tool) return quickCommand(tool)?.[0] ?? tool
  if (panel.quickAccess.contains(target)) return 'Quick Access'
  return target.closest('.head') ? 'Tool panel' : 'Toolbars'
}

function item(label: string, action: () => void, isOff = false): HTMLElement {
  return el(
    'button',
    { type: 'button', role: 'menuitem', disabled: isOff, onclick: choosing(action) },
    el('span', { class: 'label', text: label }),
  )
}

function toolItems(panel: ToolPanel, app: App, id: string): HTMLElement[] {
  const [label] = quickCommand(id) ?? [id]
  const hide = () =>
    removing(panel.box, id, app, () => panel.setToolLayout(setHidden(panel.toolLayout, id, true)))
  const quick = inQuick(panel.toolLayout, id)
    ? item('Remove from Quick Access', () => panel.setToolLayout(quickRemove(panel.toolLayout, id)))
    : item('Add to Quick Access', () => panel.setToolLayout(quickAdd(panel.toolLayout, id)))
  return [item(`Hide ${label}`, hide, !canHide(id)), quick]
}

function quickItem(panel: ToolPanel, app: App, id: string): HTMLElement {
  return item('Remove from Quick Access', () =>
    removing(panel.quickAccess, id, app, () =>
      panel.setToolLayout(quickRemove(panel.toolLayout, id)),
    ),
  )
}

/** Takes a button away and focuses the nearest one that is left: after it, before it, or the drawing. */
function removing(bar: HTMLElement, id: string, app: App, remove: () => void): void {
  const shown = () =>
    [...bar.querySelectorAll<HTMLElement>('[data-tool], [data-cmd]')].filter(isShown)
  const ids = shown().map(commandOf)
  const at = ids.indexOf(id)
  remove()
  const left = new Map(shown().map((button) => [commandOf(button), button]))
  const next = [...ids.slice(at + 1), ...ids.slice(0, Math.max(at, 0)).reverse()]
  const target = next.map((other) => left.get(other)).find((button) => button)
  ;(target ?? app.vp.canvas).focus()
}
