/**
 * Shows one group of the tool panel beside its button on the rail. It borrows the group's own buttons and
 * gives them back when it closes.
 */
import { groupLabel } from '../../../src/core/toolPanel/toolLayout.ts'
import { el } from '../../dialogs/kit.ts'
import { EDGE } from '../../dialogs/popMenu.ts'
import { iconSvg } from '../icons.ts'
import { isShown } from './toolGroups.ts'
import type { ToolModes } from './toolModes.ts'

const GAP = 2

interface Lent {
  body: HTMLElement
  home: HTMLElement
}

export class ToolFlyout {
  /** The group that is open. */
  group: string | null = null
  readonly element: HTMLElement
  private readonly label = el('span', { class: 'name' })
  private readonly pin: HTMLButtonElement
  private readonly modes: ToolModes
  private lent: Lent[] = []
  private opener: HTMLElement | null = null
  private listening = new AbortController()

  constructor(modes: ToolModes) {
    this.modes = modes
    this.pin = el(
      'button',
      {
        type: 'button',
        class: 'pin quiet',
        onclick: () => {
          if (this.group) modes.togglePin(this.group)
          this.showPin()
        },
      },
      iconSvg('pin', 14),
    )
    const head = el('div', { class: 'fly-head' }, this.label, this.pin)
    this.element = el('div', { class: 'flyout', hidden: true }, head)
    this.element.addEventListener('click', ({ target }) => this.chosen(target as Element))
  }

  /** The group that a button of the panel belongs to, also while it is lent. */
  homeOf(button: HTMLElement): HTMLElement | null {
    const lent = this.lent.find(({ body }) => body.contains(button))
    return lent?.home ?? button.closest<HTMLElement>('.tgroup')
  }

  private get isPinned(): boolean {
    return this.group !== null && this.modes.pins.includes(this.group)
  }

  open(key: string, anchor: HTMLElement, takesFocus: boolean): void {
    this.close()
    const { panel } = this.modes
    const { groups, hatchGroup } = panel
    const home = groups.find(({ dataset }) => dataset.group === key)
    if (!home) return
    const hatchTool = panel.toolButton('hatch')
    const hatchHome =
      (hatchTool && this.homeOf(hatchTool)) ??
      groups.find(({ dataset }) => dataset.group === 'draw') ??
      groups[0]
    this.group = key
    this.opener = anchor
    this.lend(home)
    if (home === hatchHome) this.lend(hatchGroup)

    this.label.textContent = groupLabel(key)
    this.element.dataset.hue = key
    this.element.hidden = false
    this.showPin()
    this.showArrow(true)
    this.place(anchor)
    this.watch()
    if (takesFocus) {
      const controls = this.element.querySelectorAll<HTMLElement>(
        '.body :is(button, select, input)',
      )
      ;[...controls].find(isShown)?.focus()
    }
  }

  close(refocus = false): void {
    if (this.group === null) return
    this.listening.abort()
    this.showArrow(false)
    for (const { body, home } of this.lent) home.querySelector('.gmore')?.before(body)
    this.lent = []
    this.group = null
    this.element.hidden = true
    if (refocus && this.opener?.isConnected) this.opener.focus()
  }

  private lend(home: HTMLElement): void {
    const body = home.querySelector<HTMLElement>('.body')
    if (!body) return
    this.lent.push({ body, home })
    this.element.append(body)
  }

  private showPin(): void {
    const { pin, isPinned } = this
    pin.ariaPressed = String(isPinned)
    pin.title = isPinned
      ? 'Unpin: close this group after choosing a tool'
      : 'Pin: keep this group open after choosing a tool'
    pin.ariaLabel = pin.title
  }

  private showArrow(isOpen: boolean): void {
    const arrow = this.modes.rail.querySelector(`[data-rail="${this.group}"] .arrow`)
    if (arrow) arrow.ariaExpanded = String(isOpen)
  }

  /** Under the Quick Access row, or beside the panel on the side of the drawing. */
  private place(anchor: HTMLElement): void {
    const { element } = this
    const { panel, isInRow, mode } = this.modes
    const at = anchor.getBoundingClientRect()
    element.style.maxHeight = `${innerHeight - 2 * EDGE}px`
    let left: number
    let top: number
    if (isInRow) {
      const { bottom } = panel.quickAccess.getBoundingClientRect()
      element.style.maxHeight = `${innerHeight - bottom - 2 * EDGE}px`
      left = Math.max(EDGE, Math.min(at.left, innerWidth - EDGE - element.offsetWidth))
      top = bottom + GAP
    } else {
      const box = panel.box.getBoundingClientRect()
      const width = element.offsetWidth
      const isTight = box.right + GAP + width > innerWidth - EDGE
      const isLeft = mode === 'float' ? isTight : panel.toolPlacement === 'right'
      left = isLeft ? Math.max(EDGE, box.left - GAP - width) : box.right + GAP
      top = Math.max(EDGE, Math.min(at.top, innerHeight - EDGE - element.offsetHeight))
    }
    element.style.left = `${left}px`
    element.style.top = `${top}px`
  }

  /** Escape closes it and no more; a press elsewhere still means what it means there. */
  private watch(): void {
    this.listening = new AbortController()
    const { signal } = this.listening
    const keyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || document.querySelector('dialog[open], .pop-up')) return
      const isInside = this.element.contains(document.activeElement)
      if (this.isPinned && !isInside) return
      event.preventDefault()
      event.stopPropagation()
      this.close(isInside)
    }
    const pressed = ({ target }: Event) => {
      const isOwn = [this.element, this.modes.rail].some((own) => own.contains(target as Node))
      if (!isOwn && !this.isPinned && !(target as Element).closest('.pop-up')) this.close()
    }
    addEventListener('keydown', keyDown, { capture: true, signal })
    addEventListener('pointerdown', pressed, { capture: true, signal })
  }

  /** The button's own click has started its tool by now. */
  private chosen(target: Element): void {
    const button = target.closest<HTMLElement>('button')
    const { group } = this
    if (!button || button === this.pin || !group) return
    const stays = this.isPinned
    const { tool } = button.dataset
    if (tool) this.modes.remember(group, tool)
    if (!stays) this.close()
  }
}
