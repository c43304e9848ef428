/** The dialog that arranges the tool panel and the Quick Access row. Nothing changes before its OK. */
import { APP_COMMANDS, quickCommand, TOOL_BUTTONS } from '../../../src/core/toolPanel/commands.ts'
import {
  canHide,
  defaultLayout,
  groupLabel,
  inQuick,
  isHidden,
  moveGroup,
  moveItem,
  moveToGroup,
  quickAdd,
  quickMove,
  quickRemove,
  SEP,
  setGroupShown,
  setHidden,
  type ToolLayout,
} from '../../../src/core/toolPanel/toolLayout.ts'
import { keyName } from '../../app/browser/keptKeys.ts'
import { el, modal, orCancel, select } from '../../dialogs/kit.ts'
import { iconSvg } from '../icons.ts'
import type { ToolPanel } from './toolPanel.ts'

const TABS = {
  panel: {
    label: 'Tool panel',
    hint: 'Untick a tool to hide its button; hidden tools still run from the command line and the menus.',
  },
  quick: {
    label: 'Quick Access',
    hint: 'Commands shown in the row under the menu bar (View > Quick Access row shows or hides it).',
  },
} as const
type Tab = keyof typeof TABS

/** Answers whether the user has chosen OK. */
export async function openCustomize(panel: ToolPanel): Promise<boolean> {
  const token = panel.focusToken()
  const editor = new LayoutEditor(panel.toolLayout)
  const answer = modal('Customize tools', editor.element, orCancel('OK'))
  editor.focusTab()
  if (!(await answer)) return false
  panel.setToolLayout(editor.layout)
  panel.restoreFocus(token)
  return true
}

class LayoutEditor {
  layout: ToolLayout
  readonly element = el('div', { class: 'customize' })
  private tab: Tab = 'panel'

  constructor(layout: ToolLayout) {
    this.layout = layout
    this.draw()
  }

  focusTab(): void {
    this.element.querySelector<HTMLElement>('[aria-selected="true"]')?.focus()
  }

  private draw(): void {
    const scrolled = this.element.querySelector('.pane')?.scrollTop ?? 0
    const { label, hint } = TABS[this.tab]
    const pane = el(
      'div',
      { class: 'pane', role: 'tabpanel', 'aria-label': label },
      this.tab === 'panel' ? this.groupSections() : this.quickRows(),
    )
    this.element.replaceChildren(this.tabList(), el('p', { class: 'note', text: hint }), pane)
    if (this.tab === 'quick') this.element.append(this.addingBar())
    pane.scrollTop = scrolled
  }

  /** Takes the edited layout and gives the focus back to the control that stands for the same thing. */
  private edit(layout: ToolLayout, control: string): void {
    this.layout = layout
    this.draw()
    const same = this.element.querySelector<HTMLElement>(`[data-control="${control}"]`)
    if (!same) this.focusTab()
    else if (!same.matches(':disabled')) same.focus()
    else {
      const row = same.closest('.row, section')
      row?.querySelector<HTMLElement>(':is(button, [type="checkbox"]):enabled')?.focus()
    }
  }

  private show(tab: Tab): void {
    this.tab = tab
    this.draw()
    const pane = this.element.querySelector('.pane')
    if (pane) pane.scrollTop = 0
    this.focusTab()
  }

  private tabList(): HTMLElement {
    const keys: Record<string, () => void> = {
      ArrowLeft: () => this.show(this.tab === 'panel' ? 'quick' : 'panel'),
      ArrowRight: () => this.show(this.tab === 'panel' ? 'quick' : 'panel'),
      Home: () => this.show('panel'),
      End: () => this.show('quick'),
    }
    const tabs = (Object.keys(TABS) as Tab[]).map((tab) =>
      el('button', {
        type: 'button',
        role: 'tab',
        text: TABS[tab].label,
        'aria-selected': String(tab === this.tab),
        tabindex: tab === this.tab ? 0 : -1,
        onclick: () => this.show(tab),
        onkeydown: (event: KeyboardEvent) => {
          if (!Object.hasOwn(keys, event.key)) return
          event.preventDefault()
          keys[event.key]()
        },
      }),
    )
    const reset = this.button('reset', 'Reset to default', '', () => defaultLayout())
    const list = el('div', { class: 'tabs', role: 'tablist', 'aria-label': 'Customize' }, tabs)
    return el('div', { class: 'top' }, list, reset)
  }

  /** A button whose click edits the layout. */
  private button(
    control: string,
    text: string,
    name: string,
    edited: () => ToolLayout,
    isOff = false,
  ): HTMLElement {
    return el('button', {
      type: 'button',
      text,
      title: name || null,
      'aria-label': name || null,
      'data-control': control,
      disabled: isOff,
      onclick: () => this.edit(edited(), control),
    })
  }

  // The tool panel

  private groupSections(): HTMLElement[] {
    const { layout } = this
    const { groupOrder } = layout
    return groupOrder.map((key, index) => {
      const label = groupLabel(key)
      const tools = layout.order[key]
      const isEmpty = tools.length === 0
      const isLast = index === groupOrder.length - 1
      const move = (by: number) => () => moveGroup(layout, key, by)
      const show = (isOn: boolean) => () => setGroupShown(layout, key, isOn)
      return el(
        'section',
        { 'data-hue': key },
        el(
          'header',
          null,
          el('h3', { text: label }),
          this.button(`group-up ${key}`, '↑', `Move group ${label} up`, move(-1), index === 0),
          this.button(`group-down ${key}`, '↓', `Move group ${label} down`, move(1), isLast),
          this.button(`all ${key}`, 'All', `Show all ${label} tools`, show(true), isEmpty),
          this.button(`none ${key}`, 'None', `Hide all ${label} tools`, show(false), isEmpty),
        ),
        isEmpty ? el('p', { class: 'note', text: 'No tools' }) : null,
        tools.map((id, place) => this.toolRow(key, id, place, tools.length)),
      )
    })
  }

  private toolRow(group: string, id: string, place: number, count: number): HTMLElement {
    const { layout } = this
    const [label] = quickCommand(id) ?? [id]
    const box = el('input', {
      type: 'checkbox',
      'data-control': `shown ${id}`,
      disabled: !canHide(id),
      onchange: () => this.edit(setHidden(layout, id, !box.checked), `shown ${id}`),
    })
    box.checked = !isHidden(layout, id)
    const groups = select(
      layout.groupOrder.map((key) => [key, groupLabel(key)]),
      group,
      (key) => this.edit(moveToGroup(layout, id, key), `group ${id}`),
    )
    groups.ariaLabel = `Group for ${label}`
    groups.dataset.control = `group ${id}`
    const move = (by: number) => () => moveItem(layout, id, by)
    return el(
      'div',
      { class: 'row' },
      el('label', { title: canHide(id) ? null : 'Select is always shown' }, box, commandName(id)),
      this.button(`up ${id}`, '↑', `Move ${label} up`, move(-1), place === 0),
      this.button(`down ${id}`, '↓', `Move ${label} down`, move(1), place === count - 1),
      groups,
    )
  }

  // The Quick Access row

  private quickRows(): HTMLElement[] {
    const { layout } = this
    const { quick } = layout
    if (!quick.length) return [el('p', { class: 'note', text: 'The Quick Access row is empty' })]
    return quick.map((id, index) => {
      const name = id === SEP ? 'separator' : (quickCommand(id)?.[0] ?? id)
      const move = (by: number) => () => quickMove(layout, index, by)
      const isLast = index === quick.length - 1
      const remove = () => quickRemove(layout, index)
      return el(
        'div',
        { class: 'row' },
        id === SEP
          ? el('span', { class: 'command note', text: 'Separator' })
          : el('span', { class: 'command' }, commandName(id)),
        this.button(`left ${index}`, '↑', `Move ${name} left`, move(-1), index === 0),
        this.button(`right ${index}`, '↓', `Move ${name} right`, move(1), isLast),
        this.button(`remove ${index}`, 'Remove', `Remove ${name} from Quick Access`, remove),
      )
    })
  }

  private addingBar(): HTMLElement {
    const { layout } = this
    const groups = [
      ...TOOL_BUTTONS.map(({ key, label }) => [label, layout.order[key]] as const),
      ['Application', Object.keys(APP_COMMANDS)] as const,
    ]
    const offered = groups.flatMap(([label, ids]) => {
      const left = ids.filter((id) => !inQuick(layout, id))
      const options = left.map((id) => el('option', { value: id, text: quickCommand(id)?.[0] }))
      return options.length ? [el('optgroup', { label }, options)] : []
    })
    const list = el(
      'select',
      { 'aria-label': 'Command to add', 'data-control': 'command' },
      offered,
    )
    const add = el('button', {
      type: 'button',
      text: 'Add',
      disabled: offered.length === 0,
      onclick: () => this.edit(quickAdd(layout, list.value), 'command'),
    })
    const addSeparator = this.button('separator', 'Add separator', '', () => quickAdd(layout, SEP))
    return el('div', { class: 'adding' }, list, add, addSeparator)
  }
}

function commandName(id: string): HTMLElement[] {
  const [label, typed] = quickCommand(id) ?? [id]
  const key = keyName(typed)
  const name = el('span', { class: 'name', text: label })
  const icon = el('span', { class: 'picture' }, iconSvg(id, 16))
  return key ? [icon, name, el('kbd', { text: key })] : [icon, name]
}
