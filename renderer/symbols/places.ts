/**
 * Where the Symbols panel stands: in the side panel, in a column of its own beside the drawing, in a window that
 * floats over it, or nowhere. One and the same element moves between them, so all that it shows goes with it.
 */
import {
  DOCK_LABELS,
  type FloatRect,
  floatRectClamp,
  SYM_DOCK_W,
  SYMBOL_DOCKS,
  type SymbolDock,
  type SymbolView,
  symbolDockFrom,
  symDockWidthClamp,
} from '../../src/core/settings/symbolsPanel.ts'
import type { AppHost } from '../app/host.ts'
import { firstSetting, readSetting, storeSetting } from '../app/settings.ts'
import { iconSvg } from '../chrome/icons.ts'
import { choosing, el, followDrag } from '../dialogs/kit.ts'
import { leaveFields } from '../panels/panels.ts'
import { unmarkHead } from '../panels/sidePanel.ts'
import { menuButton } from './menuButton.ts'

const VIEWS: readonly (readonly [view: SymbolView, label: string, title: string])[] = [
  ['grid', 'Grid', 'Show symbols as a grid'],
  ['list', 'List', 'Show symbols as a list (fits a narrow panel)'],
  ['float', 'Floating window', 'Float the symbols in their own window'],
]

const HOME = {
  side: 'in the side panel',
  left: 'on the left',
  right: 'on the right',
}
type Home = keyof typeof HOME
const isHome = (dock: SymbolDock): dock is Home => dock in HOME

const STORE_DELAY = 300
const MENU_WIDTH = 170

const element = (id: string) => document.getElementById(id) as HTMLElement

export class SymbolPlaces {
  dock: SymbolDock = 'side'
  /** The view while the panel doesn't float, and there too. */
  private view: 'grid' | 'list' = 'grid'
  /** Where closing the floating window leads. */
  private lastDock: Home = 'side'
  /** Where the panel comes back from hiding. */
  private lastShown: SymbolDock = 'side'
  private isFolded = false
  /** What the user chose, however narrow the window is for a while. */
  private wantedWidth = SYM_DOCK_W
  private width = SYM_DOCK_W
  private rect: Partial<FloatRect> | null = null
  private storing: ReturnType<typeof setTimeout> | undefined

  private readonly app: AppHost
  private readonly panel: HTMLElement
  private readonly focus: () => void
  private readonly views: HTMLElement[]
  private readonly close: HTMLElement
  private readonly column: HTMLElement
  private readonly fold: HTMLElement
  private readonly window: HTMLElement

  /** Adds its controls to the panel's header; `focus` goes to where the user types. */
  constructor(app: AppHost, panel: HTMLElement, header: HTMLElement, focus: () => void) {
    this.app = app
    this.panel = panel
    this.focus = focus
    this.views = VIEWS.map(([view, label, title]) => {
      const onclick = () => this.setView(view)
      return el(
        'button',
        {
          type: 'button',
          class: 'quiet view',
          'data-view': view,
          'aria-label': label,
          title,
          onclick,
        },
        iconSvg(`view-${view}`, 16),
      )
    })
    const menu = menuButton(
      {
        title: 'Where the Symbols panel goes: side panel, left, right, floating or hidden',
        label: 'Symbols panel position',
        width: MENU_WIDTH,
      },
      () => SYMBOL_DOCKS.map((dock) => this.menuItem(dock)),
    )
    this.close = el('button', {
      type: 'button',
      class: 'quiet',
      text: '×',
      onclick: () => this.setDock(this.dock === 'float' ? this.lastDock : 'hidden'),
    })
    header.append(...this.views, menu, this.close)

    this.fold = el('button', {
      type: 'button',
      class: 'quiet fold',
      onclick: () => this.setFolded(),
    })
    const grip = el('div', { class: 'grip', title: 'Drag to resize the Symbols panel' })
    const name = el('span', { class: 'strip', text: 'Symbols', 'aria-hidden': 'true' })
    this.column = el(
      'aside',
      { class: 'symbols-column', 'aria-label': 'Symbols', hidden: true },
      this.fold,
      name,
      grip,
    )
    this.window = el('div', {
      class: 'symbols-float',
      role: 'dialog',
      'aria-label': 'Symbols',
      hidden: true,
    })
    document.body.append(this.window)
    leaveFields(app, this.window)
    element('drawing').before(this.column)
    this.bindGrip(grip)
    this.bindWindow(header)
    addEventListener('resize', () => {
      this.applyWidth()
      if (this.dock !== 'float') return
      this.placeWindow()
      this.storeRect()
    })
    // The host knows these, so that the panel never shows in another place first.
    this.restore(
      firstSetting('symbols.float'),
      firstSetting('symbols.view'),
      firstSetting('symbols.dock'),
      firstSetting('symbols.dockWidth'),
      firstSetting('symbols.dockFolded'),
    )
    void Promise.all([
      readSetting('symbols.float'),
      readSetting('symbols.view'),
      readSetting('symbols.dock'),
      readSetting('symbols.dockWidth'),
      readSetting('symbols.dockFolded'),
    ]).then((stored) => this.restore(...stored))
  }

  /** In one go, so that the panel moves once. */
  private restore(
    rect: Partial<FloatRect> | null,
    view: SymbolView,
    dock: SymbolDock | null,
    width: number,
    isFolded: boolean,
  ): void {
    this.rect = rect
    this.wantedWidth = width
    this.isFolded = isFolded
    this.applyWidth()
    this.setView(view === 'float' ? 'grid' : view, false)
    this.setDock(symbolDockFrom(dock, view), false)
  }

  setView(view: SymbolView, save = true): void {
    if (view === 'float') {
      this.setDock('float', save)
      return
    }
    this.view = view
    this.panel.classList.toggle('as-list', view === 'list')
    this.showControls()
    if (save) storeSetting('symbols.view', view)
  }

  setDock(wanted: SymbolDock, save = true): void {
    const { app, panel, column, dock: before } = this
    const dock = symbolDockFrom(wanted)
    this.dock = dock
    if (isHome(dock)) this.lastDock = dock
    if (dock !== 'hidden') this.lastShown = dock
    if (dock !== 'side') {
      if (before === 'side' && app.sidePanel.folded.includes('symbols')) {
        app.sidePanel.foldSideSection('symbols', false)
      }
      if (app.sidePanel.fly === 'symbols') app.sidePanel.closeSideFly()
      unmarkHead(panel)
    }

    const isColumn = dock === 'left' || dock === 'right'
    this.window.hidden = dock !== 'float'
    column.hidden = !isColumn
    element('work').dataset.symbols = isColumn ? dock : ''
    this.moveTo(dock)
    if (dock === 'float') this.placeWindow()

    this.showControls()
    if (before === 'side' || dock === 'side') app.sidePanel.applySide()
    if (!save) return
    storeSetting('symbols.dock', dock)
    if ((dock === 'float') !== (before === 'float')) {
      storeSetting('symbols.view', dock === 'float' ? 'float' : this.view)
    }
  }

  private moveTo(dock: SymbolDock): void {
    const { panel, column, app } = this
    const drawing = element('drawing')
    const hadFocus = panel.contains(document.activeElement)
    if (dock === 'right' && drawing.nextElementSibling !== column) drawing.after(column)
    if (dock === 'left' && drawing.previousElementSibling !== column) drawing.before(column)
    if (dock === 'side') {
      if (!element('side').contains(panel)) element('props').before(panel)
    } else {
      const home = dock === 'float' ? this.window : column
      if (panel.parentElement !== home) home.append(panel)
    }
    // The keyboard must not stay with what has gone from its place.
    if (hadFocus && !panel.contains(document.activeElement)) app.vp.canvas.focus()
  }

  /** Brings the panel back, ready to search. */
  show(): void {
    if (this.dock === 'hidden') this.setDock(this.lastShown)
    if (this.isFolded && (this.dock === 'left' || this.dock === 'right')) this.setFolded(false)
    if (this.dock === 'side') this.app.sidePanel.revealSection('symbols')
    this.focus()
  }

  private showControls(): void {
    const { dock, view, lastDock, isFolded, close, fold } = this
    const shown = dock === 'float' ? 'float' : view
    for (const button of this.views) {
      button.ariaPressed = String(button.dataset.view === shown)
    }
    close.hidden = dock === 'side' || dock === 'hidden'
    close.title =
      dock === 'float'
        ? `Close: dock the symbols back ${HOME[lastDock]}`
        : 'Close the Symbols panel (SYMBOLS opens it again)'
    close.ariaLabel = close.title
    this.column.classList.toggle('folded', isFolded)
    fold.textContent = isFolded === (dock === 'left') ? '»' : '«'
    fold.title = isFolded ? 'Expand the Symbols panel' : 'Collapse the Symbols panel to a strip'
    fold.ariaLabel = fold.title
    fold.ariaExpanded = String(!isFolded)
  }

  private menuItem(dock: SymbolDock): HTMLElement {
    const isHere = dock === this.dock
    const choose = choosing(() => {
      this.setDock(dock)
      if (dock !== 'hidden') this.show()
    })
    return el(
      'button',
      { type: 'button', role: 'menuitemradio', 'aria-checked': String(isHere), onclick: choose },
      el('span', { class: 'tick', 'aria-hidden': 'true', text: isHere ? '✓' : '' }),
      DOCK_LABELS[dock],
    )
  }

  // The column

  private setFolded(isFolded = !this.isFolded): void {
    this.isFolded = isFolded
    this.showControls()
    storeSetting('symbols.dockFolded', isFolded)
  }

  private applyWidth(): void {
    this.width = symDockWidthClamp(this.wantedWidth, innerWidth)
    this.column.style.setProperty('--symbols-width', `${this.width}px`)
  }

  private bindGrip(grip: HTMLElement): void {
    grip.addEventListener('pointerdown', (press) => {
      if (press.button !== 0) return
      press.preventDefault()
      followDrag(press, grip, {
        moved: ({ clientX }) => {
          const { left, right } = this.column.getBoundingClientRect()
          const wanted = this.dock === 'left' ? clientX - left : right - clientX
          this.wantedWidth = symDockWidthClamp(wanted, innerWidth)
          this.applyWidth()
        },
        ended: () => storeSetting('symbols.dockWidth', this.width),
      })
    })
  }

  // The floating window

  private placeWindow(): void {
    const { style } = this.window
    const rect = floatRectClamp(this.rect, innerWidth, innerHeight)
    this.rect = rect
    style.left = `${rect.x}px`
    style.top = `${rect.y}px`
    style.width = `${rect.w}px`
    style.height = `${rect.h}px`
  }

  private storeRect(): void {
    clearTimeout(this.storing)
    this.storing = setTimeout(() => storeSetting('symbols.float', this.rect), STORE_DELAY)
  }

  private bindWindow(header: HTMLElement): void {
    header.addEventListener('pointerdown', (press) => {
      const isOnControl = (press.target as Element).closest('button, select, input')
      if (this.dock !== 'float' || press.button !== 0 || isOnControl) return
      press.preventDefault()
      const { left, top } = this.window.getBoundingClientRect()
      const [dx, dy] = [press.clientX - left, press.clientY - top]
      followDrag(press, header, {
        moved: ({ clientX, clientY }) => {
          this.rect = { ...this.rect, x: clientX - dx, y: clientY - dy }
          this.placeWindow()
        },
        ended: () => this.storeRect(),
      })
    })
    // Its corner is the browser's to drag.
    new ResizeObserver(() => {
      if (this.dock !== 'float') return
      const { offsetWidth: w, offsetHeight: h } = this.window
      if (!w || (w === this.rect?.w && h === this.rect?.h)) return
      this.rect = { ...this.rect, w, h }
      this.storeRect()
    }).observe(this.window)
  }
}
