/** The elements of the tool panel: a group is a header that folds it, and a body of tool buttons. */
import { toolTitle } from '../../../src/core/toolPanel/commands.ts'
import type { PanelGroup } from '../../../src/core/toolPanel/toolLayout.ts'
import { type Child, el } from '../../dialogs/kit.ts'
import { iconSvg } from '../icons.ts'

interface GroupActions {
  choose(tool: string): void
  fold(group: string, folded: boolean): void
  /** What a group holds besides its tools. */
  extras(group: string): Child
}

/** Whether an element has a place on the screen. */
export const isShown = (element: Element) => element.getClientRects().length > 0

/** An icon with its label; the panel hides the labels while they are off. */
export function iconButton(
  icon: string,
  label: string,
  attributes: Record<string, unknown>,
): HTMLButtonElement {
  return el(
    'button',
    { type: 'button', 'aria-label': label, ...attributes },
    iconSvg(icon),
    el('span', { class: 'label', text: label }),
  )
}

/** What stands for a group in the band above the drawing when there is no room for the group. */
function moreButton(label: string): HTMLButtonElement {
  return el('button', {
    type: 'button',
    class: 'gmore',
    text: `${label} ▾`,
    title: `${label} tools`,
    'aria-label': `${label} tools`,
    'aria-haspopup': 'true',
    'aria-expanded': 'false',
  })
}

export function buildToolPanel(
  groups: readonly PanelGroup[],
  { choose, fold, extras }: GroupActions,
): HTMLElement[] {
  return groups.map(({ key, label, tools }) => {
    const buttons = tools.map(([id, name, alias]) =>
      iconButton(id, name, {
        class: 'tool',
        'data-tool': id,
        title: toolTitle(name, alias),
        onclick: () => choose(id),
      }),
    )
    const header = el('button', {
      type: 'button',
      class: 'head',
      'data-head': key,
      text: label,
      'aria-expanded': 'true',
      title: 'Click to fold or unfold this group',
      onclick: () => {
        const isFolded = group.classList.toggle('folded')
        header.ariaExpanded = String(!isFolded)
        fold(key, isFolded)
      },
    })
    const group = toolGroup(key, label, header, [buttons, extras(key)])
    group.dataset.group = key
    return group
  })
}

/** A group of the panel, in the colour of `hue`. */
export function toolGroup(hue: string, label: string, header: Child, content: Child): HTMLElement {
  return el(
    'section',
    { class: 'tgroup', 'data-hue': hue },
    header,
    el('div', { class: 'body', role: 'group', 'aria-label': label }, content),
    moreButton(label),
  )
}

/** Folds these groups and unfolds the others. */
export function applyCollapsed(groups: Iterable<HTMLElement>, keys: readonly string[]): void {
  for (const group of groups) {
    const isFolded = keys.includes(group.dataset.group as string)
    group.classList.toggle('folded', isFolded)
    const header = group.querySelector('.head')
    if (header) header.ariaExpanded = String(!isFolded)
  }
}
