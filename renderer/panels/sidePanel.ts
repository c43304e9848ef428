/**
 * The column at the right edge of the window. It shows its sections beside the drawing, or shrinks to a
 * rail of icons (or to nothing) and then opens one section at a time over the drawing.
 */
import {
  isSideMode,
  SIDE_SECTIONS,
  SIDE_W_DEFAULT,
  type SideMode,
  type SideSection,
  sideModeFrom,
} from '../../src/core/settings/sidePanel.ts'
import type { AppHost } from '../app/host.ts'
import { applySetting, firstSetting, readSetting, storeSetting } from '../app/settings.ts'
import { iconSvg } from '../chrome/icons.ts'
import { el } from '../dialogs/kit.ts'
import { sideWidthClamp } from './sideSettings.ts'

const RAIL: Record<SideSection, readonly [label: string, icon: string]> = {
  layers: ['Layers', 'layers'],
  markups: ['Markups', 'mkc'],
  symbols: ['Symbols', 'rail-symbols'],
  props: ['Properties', 'rail-props'],
}

/** Asked for while the page is nearly empty: later the answer has it laid out once more during the start. */
let windowWidth = innerWidth

const column = () => document.getElementById('side') as HTMLElement
/** A section's element, wherever it stands: the symbols can leave this column. */
const panelOf = (key: SideSection) =>
  document.querySelector<HTMLElement>(`.panel[data-sec="${key}"]`)
const sections = () =>
  SIDE_SECTIONS.flatMap((key) => {
    const panel = panelOf(key)
    return panel ? [{ key, panel }] : []
  })

export class SidePanel {
  mode: SideMode
  /** The section open over the drawing. */
  fly: SideSection | null = null
  folded: SideSection[] = []
  width = SIDE_W_DEFAULT
  /** As the user chose it. A small window only cuts what is shown of it. */
  private wantedWidth = SIDE_W_DEFAULT

  private readonly app: AppHost
  private readonly toggle = el('button', {
    type: 'button',
    class: 'toggle quiet',
    onclick: () => this.setSidePanel(!this.isShown),
  })
  private readonly railButtons = sections().map(({ key }) => this.railButton(key))
  private readonly flyName = el('span', { class: 'name' })

  constructor(app: AppHost) {
    this.app = app
    this.build()
    this.bindFolding()
    this.bindFlyout()
    addEventListener('resize', () => {
      windowWidth = innerWidth
      this.setWidth(this.wantedWidth)
    })
    // The host knows these, so that the window never shows another way first.
    this.mode = sideModeFrom(firstSetting('side.mode'))
    this.setWidth(firstSetting('side.width'))
    this.readSettings()
  }

  private build(): void {
    const rail = el(
      'div',
      { class: 'rail', role: 'toolbar', 'aria-label': 'Side panel sections' },
      this.railButtons,
    )
    const grip = el('div', { class: 'grip', title: 'Drag to resize the side panel' })
    this.bindGrip(grip)
    const pin = el(
      'button',
      {
        type: 'button',
        class: 'quiet',
        title: 'Pin: keep the side panel open beside the drawing',
        'aria-label': 'Pin: keep the side panel open beside the drawing',
        onclick: () => this.setSideMode('expanded'),
      },
      iconSvg('pin', 20),
    )
    column().prepend(el('div', { class: 'edge' }, this.toggle, rail, grip))
    document
      .getElementById('side-sections')
      ?.prepend(el('div', { class: 'fly-bar' }, this.flyName, pin))
  }

  private railButton(key: SideSection): HTMLElement {
    const [label, icon] = RAIL[key]
    return el(
      'button',
      {
        type: 'button',
        class: 'quiet',
        'data-section': key,
        title: `${label}: open over the drawing`,
        'aria-label': label,
        onclick: () => (this.fly === key ? this.closeSideFly() : this.openSideFly(key)),
      },
      iconSvg(icon, 20),
    )
  }

  /** Each setting applies as it arrives; one that can't be read leaves things as they are. */
  private readSettings(): void {
    applySetting('side.width', (width) => this.setWidth(width))
    void Promise.all([readSetting('side.mode'), readSetting('side.shown')]).then(([mode, shown]) =>
      this.setSideMode(sideModeFrom(mode, shown), false),
    )
    applySetting('side.folded', (folded) => {
      this.folded = folded
      this.applySide()
    })
  }

  private setWidth(wanted: number): void {
    this.wantedWidth = wanted
    this.width = sideWidthClamp(wanted, windowWidth)
    this.applySide()
  }

  /** True while it stands beside the drawing with all its sections. */
  get isShown(): boolean {
    return this.mode === 'expanded'
  }

  /** Shows what the fields say. */
  applySide(): void {
    const { mode, fly, folded, isShown, toggle } = this
    const side = column()
    side.dataset.mode = mode
    side.classList.toggle('flying', fly !== null)
    side.style.setProperty('--side-width', `${this.width}px`)

    const names = sections().map(({ key }) => RAIL[key][0])
    const hint = isShown
      ? 'Collapse the side panel to icons (Ctrl+3)'
      : `Expand the side panel: ${names.join(', ')} (Ctrl+3)`
    toggle.textContent = isShown ? '»' : '«'
    toggle.title = hint
    toggle.ariaLabel = hint
    toggle.ariaExpanded = String(isShown)

    for (const button of this.railButtons) {
      button.ariaPressed = String(button.dataset.section === fly)
    }
    this.flyName.textContent = fly ? RAIL[fly][0] : ''
    for (const { key, panel } of sections()) {
      if (!side.contains(panel)) continue
      panel.classList.toggle('folded', folded.includes(key))
      panel.classList.toggle('fly', key === fly)
      markHead(panel)
    }
  }

  setSideMode(mode: SideMode, save = true): void {
    this.mode = isSideMode(mode) ? mode : 'expanded'
    this.fly = null
    this.applySide()
    if (save) storeSetting('side.mode', this.mode)
  }

  /** Expands it, or collapses it to its icons. */
  setSidePanel(shown: boolean, save = true): void {
    this.setSideMode(shown ? 'expanded' : 'collapsed', save)
  }

  /** Without `folded` the section becomes what it isn't. */
  foldSideSection(key: SideSection, folded = !this.folded.includes(key)): void {
    const others = this.folded.filter((other) => other !== key)
    this.folded = folded ? [...others, key] : others
    this.applySide()
    storeSetting('side.folded', this.folded)
  }

  /** Brings a section into view, over the drawing while the panel is collapsed or hidden. */
  revealSection(key: SideSection): void {
    this.openSideFly(key)
    panelOf(key)?.scrollIntoView({ block: 'nearest' })
  }

  private openSideFly(key: SideSection): void {
    const { symbolsPanel } = this.app
    if (key === 'symbols' && symbolsPanel.dock !== 'side') {
      this.closeSideFly()
      symbolsPanel.show()
      return
    }
    if (this.folded.includes(key)) this.foldSideSection(key, false)
    this.fly = this.isShown ? null : key
    this.applySide()
  }

  closeSideFly(): void {
    this.fly = null
    this.applySide()
  }

  /** A header keeps its other controls, and only folds a section that stands in this column. */
  private bindFolding(): void {
    const container = document.getElementById('side-sections') as HTMLElement
    const fold = (event: Event, target: HTMLElement): boolean => {
      const head = target.closest('header')
      const panel = head?.parentElement
      if (!head || panel?.parentElement !== container) return false
      if (target.closest('button, select, input, textarea, label')) return false
      event.stopPropagation()
      this.foldSideSection(panel.dataset.sec as SideSection)
      return true
    }
    container.addEventListener('click', (event) => fold(event, event.target as HTMLElement))
    container.addEventListener('keydown', (event) => {
      const isPress = event.key === 'Enter' || event.key === ' '
      if (isPress && fold(event, event.target as HTMLElement)) event.preventDefault()
    })
  }

  /** A press elsewhere or Escape closes the flyout, before anything else hears of it. */
  private bindFlyout(): void {
    const stays = '#side, dialog, .pop-up, .symbols-float'
    const pressed = ({ target }: Event) => {
      if (this.fly && !(target as Element).closest(stays)) this.closeSideFly()
    }
    const keyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !this.fly) return
      if (document.querySelector('dialog[open], .pop-up')) return
      event.preventDefault()
      event.stopPropagation()
      this.closeSideFly()
      this.app.vp.canvas.focus()
    }
    addEventListener('pointerdown', pressed, { capture: true })
    addEventListener('keydown', keyDown, { capture: true })
  }

  private bindGrip(grip: HTMLElement): void {
    grip.addEventListener('pointerdown', (event) => {
      if (event.button !== 0) return
      event.preventDefault()
      grip.setPointerCapture(event.pointerId)
    })
    grip.addEventListener('pointermove', ({ pointerId, clientX }) => {
      if (!grip.hasPointerCapture(pointerId)) return
      this.setWidth(sideWidthClamp(windowWidth - clientX, windowWidth))
    })
    grip.addEventListener('lostpointercapture', () => storeSetting('side.width', this.wantedWidth))
  }
}

/** Makes a section's header what folds it. */
function markHead(panel: HTMLElement): void {
  const head = panel.querySelector<HTMLElement>(':scope > header')
  if (!head) return
  head.tabIndex = 0
  head.role = 'button'
  head.ariaExpanded = String(!panel.classList.contains('folded'))
  head.title = 'Click to fold or unfold this section'
}

/** The header of a section that has left this column. */
export function unmarkHead(panel: HTMLElement): void {
  panel.classList.remove('folded', 'fly')
  const head = panel.querySelector(':scope > header')
  for (const name of ['tabindex', 'role', 'aria-expanded', 'title']) head?.removeAttribute(name)
}
