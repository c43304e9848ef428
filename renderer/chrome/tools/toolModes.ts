/**
 * The forms of the tool panel: the full panel, a compact rail with a button for each group, or either of
 * them floating over the drawing. Every tool keeps its one button, which a flyout borrows from the panel.
 */
import { quickCommand, TOOL_BUTTONS } from '../../../src/core/toolPanel/commands.ts'
import {
  type FloatLayout,
  floatLayoutFrom,
  layoutOf,
  modeAllows,
  modeFrom,
  opacityFrom,
  type PanelLayout,
  type ToolMode,
} from '../../../src/core/toolPanel/placement.ts'
import type { App } from '../../app/app.ts'
import { storeSetting } from '../../app/settings.ts'
import { el } from '../../dialogs/kit.ts'
import { iconSvg } from '../icons.ts'
import { FloatingPanel } from './floatingPanel.ts'
import { openLayoutMenu } from './layoutMenu.ts'
import { separator } from './quickAccess.ts'
import { fitQuickRow } from './quickRowFit.ts'
import { ToolFlyout } from './toolFlyout.ts'
import type { ToolPanel } from './toolPanel.ts'
import type { ToolSettings } from './toolSettings.ts'

const DOTS_TITLE = 'Tool panel layout: Full, Compact rail, Floating or Floating compact'

export class ToolModes {
  mode: ToolMode = 'full'
  floatLayout: FloatLayout = 'full'
  /** Whole percent, of what lies over the drawing. */
  opacity = 100
  opHover = true
  /** Groups whose flyouts stay open after a choice. */
  pins: string[] = []
  /** Groups whose buttons the Quick Access row has no room for. */
  wrapped: string[] = []
  /** The button that opens the menu of the forms. */
  readonly dots: HTMLButtonElement
  readonly rail = el('div', { class: 'rail', role: 'toolbar', 'aria-label': 'Tool groups' })
  readonly panel: ToolPanel
  readonly app: App
  private readonly railSeparator = separator()
  private readonly flyout: ToolFlyout
  private readonly floating: FloatingPanel
  /** The tool last chosen from each group's flyout. */
  private readonly last = new Map<string, string>()
  private lastDocked: ToolMode = 'full'

  constructor(app: App, panel: ToolPanel) {
    this.app = app
    this.panel = panel
    this.dots = el(
      'button',
      {
        type: 'button',
        class: 'dots quiet',
        title: DOTS_TITLE,
        'aria-label': 'Tool panel layout',
        'aria-haspopup': 'menu',
        onclick: () => openLayoutMenu(this),
      },
      iconSvg('dots', 14),
    )
    this.flyout = new ToolFlyout(this)
    this.floating = new FloatingPanel(this)
    panel.box.prepend(this.floating.strip, this.rail)
    panel.box.append(this.dots, this.flyout.element)
    addEventListener('resize', () => {
      if (this.mode === 'float') this.floating.stay()
      this.fitRow()
    })
  }

  /** The form as the user chooses it. */
  get layoutChoice(): PanelLayout {
    return layoutOf(this.mode, this.floatLayout)
  }

  /** Whether the buttons of the groups are in the Quick Access row. */
  get isInRow(): boolean {
    return this.mode === 'rail' && this.panel.toolPlacement === 'top'
  }

  restore(stored: ToolSettings): void {
    this.setOpacity(stored['tools.floatOpacity'], stored['tools.floatOpaqueHover'], false)
    this.floatLayout = stored['tools.floatLayout']
    this.pins = stored['tools.railPins']
    this.floating.pos = stored['tools.floatPos']
    this.setMode(stored['tools.mode'], false)
  }

  setMode(wanted: ToolMode, persist = true): void {
    this.close()
    this.mode = modeFrom(wanted)
    if (this.mode !== 'float') this.lastDocked = this.mode
    const { panel } = this
    if (!modeAllows(this.mode, panel.toolPlacement)) panel.setToolPlacement('left', persist)
    panel.box.dataset.layout = this.layoutChoice
    this.refresh()
    if (this.mode === 'float') this.floating.stay()
    else this.floating.leave()
    panel.fitBand()
    if (persist) storeSetting('tools.mode', this.mode)
  }

  setFloatLayout(layout: FloatLayout, persist = true): void {
    this.floatLayout = floatLayoutFrom(layout)
    if (persist) storeSetting('tools.floatLayout', this.floatLayout)
    if (this.mode === 'float') this.setMode('float', false)
  }

  setLayout(layout: PanelLayout, persist = true): void {
    if (layout === 'full' || layout === 'rail') {
      this.setMode(layout, persist)
      return
    }
    this.setFloatLayout(layout === 'float-rail' ? 'rail' : 'full', persist)
    if (this.mode !== 'float') this.setMode('float', persist)
  }

  /** Stands the floating panel at a side of the drawing. */
  dock(side: string, mode?: ToolMode): void {
    const place = side === 'right' ? 'right' : 'left'
    const { panel } = this
    const docked = this.floatLayout === 'rail' ? 'rail' : (mode ?? this.lastDocked)
    if (panel.toolPlacement !== place) panel.setToolPlacement(place)
    this.setMode(docked)
  }

  setOpacity(percent: number, opaqueHover = this.opHover, persist = true): void {
    this.opacity = opacityFrom(percent)
    this.opHover = opaqueHover
    const { box } = this.panel
    box.style.setProperty('--opacity', String(this.opacity / 100))
    box.classList.toggle('opaque-hover', opaqueHover)
    if (!persist) return
    storeSetting('tools.floatOpacity', this.opacity)
    storeSetting('tools.floatOpaqueHover', opaqueHover)
  }

  close(refocus = false): void {
    this.flyout.close(refocus)
  }

  /** Opens or closes a group's flyout beside a control. */
  toggleFlyout(group: string, anchor: HTMLElement, byKeyboard: boolean): void {
    if (this.flyout.group === group) this.close(byKeyboard)
    else this.flyout.open(group, anchor, byKeyboard)
  }

  togglePin(group: string): void {
    const others = this.pins.filter((key) => key !== group)
    this.pins = this.pins.includes(group) ? others : [...others, group]
    storeSetting('tools.railPins', this.pins)
  }

  /** From now on the group's button starts this tool again. */
  remember(group: string, tool: string): void {
    this.last.set(group, tool)
    this.refresh()
  }

  /** Builds the rail anew from the groups of the panel. */
  refresh(): void {
    const items = this.panel.groups.map((group) => this.railItem(group))
    this.rail.replaceChildren(...items)
    this.rail.ariaOrientation = this.isInRow ? 'horizontal' : 'vertical'
    this.mark()
    this.seat()
  }

  /** The icon that stands for a group. */
  railIcon(key: string): string {
    const usual = TOOL_BUTTONS.find((group) => group.key === key)?.icon
    return this.last.get(key) ?? usual ?? 'select'
  }

  private railItem(group: HTMLElement): HTMLElement {
    const key = group.dataset.group as string
    const label = group.querySelector('.head')?.textContent ?? key
    const before = this.last.get(key)
    const again = before ? this.toolOf(key, before) : null
    if (!again) this.last.delete(key)
    const open = (event: MouseEvent) =>
      this.toggleFlyout(key, event.currentTarget as HTMLElement, !event.detail)
    const repeat = () => this.app.setTool(before as string)
    const name = again ? (quickCommand(before as string)?.[0] ?? label) : `${label} tools`
    const button = el(
      'button',
      {
        type: 'button',
        class: 'group quiet',
        title: again ? `${again.title}: click to repeat; the arrow opens ${label}` : label,
        'aria-label': name,
        onclick: again ? repeat : open,
      },
      iconSvg(this.railIcon(key), 18),
    )
    const arrow = el(
      'button',
      {
        type: 'button',
        class: 'arrow quiet',
        title: `${label} tools`,
        'aria-label': `${label} tools`,
        'aria-haspopup': 'true',
        'aria-expanded': String(this.flyout.group === key),
        onclick: open,
      },
      iconSvg('chevron', 12),
    )
    return el('span', { class: 'item', 'data-rail': key, 'data-hue': key }, button, arrow)
  }

  private toolOf(group: string, tool: string): HTMLElement | null {
    const button = this.panel.toolButton(tool)
    return button && this.flyout.homeOf(button)?.dataset.group === group ? button : null
  }

  /** Presses the button of the group that the current tool belongs to. */
  mark(): void {
    const { toolId } = this.app
    const button = toolId ? this.panel.toolButton(toolId) : null
    const current = button && this.flyout.homeOf(button)?.dataset.group
    for (const item of this.rail.children as Iterable<HTMLElement>) {
      const group = item.querySelector('.group')
      if (group) group.ariaPressed = String(item.dataset.rail === current)
    }
  }

  /** Puts the rail and the button of the forms where mode and placement want them. */
  seat(): void {
    const { rail, dots, railSeparator, panel, floating, flyout } = this
    const row = panel.quickAccess
    if (this.isInRow) {
      if (row.lastElementChild !== dots) row.append(railSeparator, rail, dots)
    } else {
      railSeparator.remove()
      if (floating.strip.nextElementSibling !== rail) floating.strip.after(rail)
      if (this.mode === 'float') floating.strip.append(dots)
      else flyout.element.before(dots)
    }
    row.classList.toggle('with-rail', this.isInRow)
    this.fitRow()
  }

  private fitRow(): void {
    const { panel, rail, dots, railSeparator } = this
    this.wrapped = fitQuickRow(panel, this.isInRow ? { rail, dots, railSeparator } : null)
    dots.title = this.wrapped.length
      ? `More tool groups (${this.wrapped.length}) and the tool panel layout`
      : DOTS_TITLE
  }
}
