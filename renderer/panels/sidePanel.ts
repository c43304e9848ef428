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
/** As the user chose it. A small window only cuts what is shown of it. */
let wantedWidth = SIDE_W_DEFAULT

const column = () => document.getElementById('side') as HTMLElement
/** A section's element, wherever it stands: the symbols can leave this column. */
const panelOf = (key: SideSection) =>
  document.querySelector<HTMLElement>(`.panel[data-sec="${key}"]`)
const sections = () =>
  SIDE_SECTIONS.flatMap((key) => {
    const panel = panelOf(key)
    return panel ? [{ key, panel }] : []
  })

export function initSidePanel(app: AppHost): void {
  const toggle = el('button', {
    type: 'button',
    class: 'toggle quiet',
    onclick: () => app.setSidePanel(!app.sideShown),
  })
  const rail = el('div', { class: 'rail', role: 'toolbar', 'aria-label': 'Side panel sections' })
  for (const { key } of sections()) rail.append(railButton(app, key))
  const grip = el('div', { class: 'grip', title: 'Drag to resize the side panel' })
  bindGrip(app, grip)
  const pin = el(
    'button',
    {
      type: 'button',
      class: 'quiet',
      title: 'Pin: keep the side panel open beside the drawing',
      'aria-label': 'Pin: keep the side panel open beside the drawing',
      onclick: () => app.setSideMode('expanded'),
    },
    iconSvg('pin', 20),
  )
  const bar = el('div', { class: 'fly-bar' }, el('span', { class: 'name' }), pin)
  column().prepend(el('div', { class: 'edge' }, toggle, rail, grip))
  document.getElementById('side-sections')?.prepend(bar)

  bindFolding(app)
  bindFlyout(app)
  addEventListener('resize', () => {
    windowWidth = innerWidth
    setWidth(app, wantedWidth)
  })
  // The host knows these, so that the window never shows another way first.
  app.sideMode = sideModeFrom(firstSetting('side.mode'))
  setWidth(app, firstSetting('side.width'))
  readSettings(app)
}

/** Each setting applies as it arrives; one that can't be read leaves things as they are. */
function readSettings(app: AppHost): void {
  applySetting('side.width', (width) => setWidth(app, width))
  void Promise.all([readSetting('side.mode'), readSetting('side.shown')]).then(([mode, shown]) =>
    setSideMode(app, sideModeFrom(mode, shown), false),
  )
  applySetting('side.folded', (folded) => {
    app.sideFolded = folded
    applySide(app)
  })
}

function setWidth(app: AppHost, wanted: number): void {
  wantedWidth = wanted
  app.sideWidth = sideWidthClamp(wanted, windowWidth)
  applySide(app)
}

/** Shows what the window's fields of the side panel say. */
export function applySide(app: AppHost): void {
  const { sideMode, sideFly, sideFolded } = app
  const isExpanded = sideMode === 'expanded'
  app.sideShown = isExpanded
  const side = column()
  side.dataset.mode = sideMode
  side.classList.toggle('flying', sideFly !== null)
  side.style.setProperty('--side-width', `${app.sideWidth}px`)

  const names = sections().map(({ key }) => RAIL[key][0])
  const toggle = side.querySelector('.toggle') as HTMLElement
  const hint = isExpanded
    ? 'Collapse the side panel to icons (Ctrl+3)'
    : `Expand the side panel: ${names.join(', ')} (Ctrl+3)`
  toggle.textContent = isExpanded ? '»' : '«'
  toggle.title = hint
  toggle.ariaLabel = hint
  toggle.ariaExpanded = String(isExpanded)

  for (const button of side.querySelectorAll<HTMLElement>('.rail button')) {
    button.ariaPressed = String(button.dataset.section === sideFly)
  }
  const name = side.querySelector('.fly-bar .name') as HTMLElement
  name.textContent = sideFly ? RAIL[sideFly][0] : ''
  for (const { key, panel } of sections()) {
    if (!side.contains(panel)) continue
    panel.classList.toggle('folded', sideFolded.includes(key))
    panel.classList.toggle('fly', key === sideFly)
    markHead(panel)
  }
}

export function setSideMode(app: AppHost, mode: SideMode, save = true): void {
  app.sideMode = isSideMode(mode) ? mode : 'expanded'
  app.sideFly = null
  applySide(app)
  if (save) storeSetting('side.mode', app.sideMode)
}

export function foldSideSection(
  app: AppHost,
  key: SideSection,
  folded = !app.sideFolded.includes(key),
): void {
  const others = app.sideFolded.filter((other) => other !== key)
  app.sideFolded = folded ? [...others, key] : others
  applySide(app)
  storeSetting('side.folded', app.sideFolded)
}

/** Brings a section into view, over the drawing while the panel is collapsed or hidden. */
export function revealSection(app: AppHost, key: SideSection): void {
  openSideFly(app, key)
  panelOf(key)?.scrollIntoView({ block: 'nearest' })
}

function openSideFly(app: AppHost, key: SideSection): void {
  if (key === 'symbols' && app.symbolsPanel.dock !== 'side') {
    closeSideFly(app)
    app.symbolsPanel.show()
    return
  }
  if (app.sideFolded.includes(key)) foldSideSection(app, key, false)
  app.sideFly = app.sideMode === 'expanded' ? null : key
  applySide(app)
}

export function closeSideFly(app: AppHost): void {
  app.sideFly = null
  applySide(app)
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

/** A header keeps its other controls, and only folds a section that stands in this column. */
function bindFolding(app: AppHost): void {
  const container = document.getElementById('side-sections') as HTMLElement
  const fold = (event: Event, target: HTMLElement): boolean => {
    const head = target.closest('header')
    const panel = head?.parentElement
    if (!head || panel?.parentElement !== container) return false
    if (target.closest('button, select, input, textarea, label')) return false
    event.stopPropagation()
    foldSideSection(app, panel.dataset.sec as SideSection)
    return true
  }
  container.addEventListener('click', (event) => fold(event, event.target as HTMLElement))
  container.addEventListener('keydown', (event) => {
    const isPress = event.key === 'Enter' || event.key === ' '
    if (isPress && fold(event, event.target as HTMLElement)) event.preventDefault()
  })
}

function railButton(app: AppHost, key: SideSection): HTMLElement {
  const [label, icon] = RAIL[key]
  return el(
    'button',
    {
      type: 'button',
      class: 'quiet',
      'data-section': key,
      title: `${label}: open over the drawing`,
      'aria-label': label,
      onclick: () => (app.sideFly === key ? closeSideFly(app) : openSideFly(app, key)),
    },
    iconSvg(icon, 20),
  )
}

/** A press elsewhere or Escape closes the flyout, before anything else hears of it. */
function bindFlyout(app: AppHost): void {
  const stays = '#side, dialog, .pop-up, .symbols-float'
  const pressed = ({ target }: Event) => {
    if (app.sideFly && !(target as Element).closest(stays)) closeSideFly(app)
  }
  const keyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !app.sideFly) return
    if (document.querySelector('dialog[open], .pop-up')) return
    event.preventDefault()
    event.stopPropagation()
    closeSideFly(app)
    app.vp.canvas.focus()
  }
  // The drawing or the command line keeps the keyboard while the pointer works the panel.
  column().addEventListener('mousedown', (event) => {
    const isTyping = document.activeElement?.matches('#side :is(input, textarea, select)')
    if (!isTyping && (event.target as Element).closest('button, header')) event.preventDefault()
  })
  addEventListener('pointerdown', pressed, { capture: true })
  addEventListener('keydown', keyDown, { capture: true })
}

function bindGrip(app: AppHost, grip: HTMLElement): void {
  grip.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return
    event.preventDefault()
    grip.setPointerCapture(event.pointerId)
  })
  grip.addEventListener('pointermove', ({ pointerId, clientX }) => {
    if (!grip.hasPointerCapture(pointerId)) return
    setWidth(app, sideWidthClamp(windowWidth - clientX, windowWidth))
  })
  grip.addEventListener('lostpointercapture', () => storeSetting('side.width', wantedWidth))
}
