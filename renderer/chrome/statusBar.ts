/**
 * The status bar: where the cursor is, the drafting and display switches, and facts about the drawing. Its
 * switches are the fields of the viewport's settings, by the same names.
 */
import { unitLabel } from '../../src/core/geometry/measure.ts'
import type { Point } from '../../src/core/model/types.ts'
import type { App } from '../app/app.ts'
import type { Command } from '../app/commands/registry.ts'
import type { DocState } from '../app/docState.ts'
import { conversionSummary } from '../app/opening/conversion.ts'
import { storeSetting } from '../app/settings.ts'
import { UNIT_NAMES } from '../app/units.ts'
import { counted } from '../dialogs/counted.ts'
import { el } from '../dialogs/kit.ts'
import { draftingSettings } from '../tools/draftingSettings.ts'
import { keepViewportSettings } from '../viewport/storedSettings.ts'
import type { ViewportSettings } from '../viewport/types.ts'

export type Theme = 'light' | 'dark'

/** A switch of the drawing area. */
export type SettingSwitch = {
  [Key in keyof ViewportSettings]: ViewportSettings[Key] extends boolean ? Key : never
}[keyof ViewportSettings]

/** One that has its button here; the dark drawing area is switched in a menu. */
export type BarSwitch = Exclude<SettingSwitch, 'dark'>

interface Toggle {
  label: string
  title: string
  shortcut?: string
  hasSettings?: boolean
}

/** In their order in the bar. */
const TOGGLES: Readonly<Record<BarSwitch, Toggle>> = {
  snap: {
    label: 'SNAP',
    title: 'Object snap (F3); right-click: snap settings',
    shortcut: 'F3',
    hasSettings: true,
  },
  ortho: { label: 'ORTHO', title: 'Ortho (F8)', shortcut: 'F8' },
  polar: {
    label: 'POLAR',
    title: 'Polar tracking (F10); right-click: settings',
    shortcut: 'F10',
    hasSettings: true,
  },
  otrack: { label: 'OTRACK', title: 'Object snap tracking (F11)', shortcut: 'F11' },
  grid: {
    label: 'GRID',
    title: 'Drawing grid (F7); settings: GRID command',
    shortcut: 'F7',
  },
  gridSnap: {
    label: 'GSNAP',
    title: 'Snap to grid (F9); settings: SNAP command',
    shortcut: 'F9',
  },
  lineweights: { label: 'LWT', title: 'Show lineweights' },
  transparency: { label: 'TPY', title: 'Show transparency' },
}
const BAR_SWITCHES = Object.keys(TOGGLES) as BarSwitch[]

export function toggle(app: App, key: SettingSwitch): void {
  const { settings } = app.vp
  const isOn = !settings[key]
  if (key === 'dark') {
    app.setCanvasDark(isOn)
    storeSetting('canvas.background', isOn ? 'dark' : 'light')
    return
  }
  settings[key] = isOn
  keepViewportSettings(settings, key)
  if (key === 'gridSnap' && !isOn) app.vp.gridMarker = null
  // Both would hold the cursor to directions of their own.
  if (key === 'ortho' && isOn) settings.polar = false
  if (key === 'polar' && isOn) settings.ortho = false
  app.refreshStatus()
  app.vp.renewPointer()
  app.vp.requestRender()
}

/** The colours of the window; the drawing area has its own. */
export function showTheme(theme: Theme): void {
  if (theme === 'dark') document.documentElement.dataset.theme = 'dark'
  else delete document.documentElement.dataset.theme
}

export function storeTheme(theme: Theme): void {
  storeSetting('theme', theme)
}

export function initStatusBar(app: App, bar: HTMLElement): void {
  const cursor = el('span', { class: 'cursor' })
  const toggles = BAR_SWITCHES.map((key) => [key, toggleButton(app, key)] as const)
  const conversion = el('button', {
    type: 'button',
    id: 'conv',
    onclick: () => app.converterLog(),
  })
  const selection = el('span', { class: 'count' })
  const units = el('button', {
    type: 'button',
    id: 'units',
    title: 'Drawing units (Format > Units…)',
    onclick: () => app.unitsDialog(),
  })
  const theme = el('button', {
    type: 'button',
    id: 'theme-btn',
    class: 'toggle',
    text: 'DARK',
    title: 'Dark theme (View menu)',
    onclick: () => app.setTheme(app.theme === 'dark' ? 'light' : 'dark'),
  })
  bar.append(
    cursor,
    ...toggles.map(([, button]) => button),
    el('span', { class: 'spacer' }),
    conversion,
    selection,
    units,
    theme,
  )

  const light = (button: HTMLElement, isOn: boolean) =>
    button.setAttribute('aria-pressed', String(isOn))
  app.vp.on('cursor', (point) => {
    cursor.textContent = cursorText(point)
  })
  app.statusItems.add(() => {
    const { settings, selection: selected } = app.vp
    for (const [key, button] of toggles) {
      light(button, settings[key])
      if (key === 'polar') {
        button.title = `Polar tracking ${settings.polarStep}° (F10); right-click: settings`
      }
    }
    light(theme, app.theme === 'dark')

    const { length } = app.doc.entities
    selection.textContent = selected.size
      ? `${selected.size} selected`
      : counted(length, 'object', length.toLocaleString())
    const isEmpty = length === 0 && !app.vp.layout
    document.getElementById('stage')?.classList.toggle('empty', isEmpty)
    units.textContent = unitsText(app.active)

    const converted = app.active.conversion
    conversion.hidden = !converted
    if (converted) {
      const { text, title } = conversionSummary(converted)
      conversion.textContent = text
      conversion.title = title
    }
  })
  app.commands.add(...toggleCommands(app))
}

/** What the menus call those switches that have an entry there, and whether it shows a tick. */
const MENU_LABELS: Partial<Record<SettingSwitch, readonly [label: string, ticks: boolean]>> = {
  grid: ['Grid', true],
  gridSnap: ['Snap to grid', true],
  lineweights: ['Show lineweights', false],
  dark: ['Model space background: dark', true],
}

function toggleCommands(app: App): readonly Command[] {
  return [...BAR_SWITCHES, 'dark' as const].map((key) => {
    const [label, ticks] = MENU_LABELS[key] ?? []
    const shortcut = key === 'dark' ? undefined : TOGGLES[key].shortcut
    return {
      id: `toggle-${key}`,
      label,
      keys: shortcut ? [shortcut] : [],
      run: () => app.toggle(key),
      isOn: ticks ? () => app.vp.settings[key] : undefined,
    }
  })
}

function toggleButton(app: App, key: BarSwitch): HTMLElement {
  const { label, title, hasSettings } = TOGGLES[key]
  const openSettings = (event: Event) => {
    event.preventDefault()
    void draftingSettings(app)
  }
  return el('button', {
    type: 'button',
    class: 'toggle',
    'data-key': key,
    text: label,
    title,
    onclick: () => app.toggle(key),
    oncontextmenu: hasSettings && openSettings,
  })
}

function cursorText(point: Point | null): string {
  return point ? `X ${point.x.toFixed(3)}   Y ${point.y.toFixed(3)}` : ''
}

/** The units of a whole drawing, and how it measures angles when that is unusual. */
function unitsText({ doc, assumedUnits }: Pick<DocState, 'doc' | 'assumedUnits'>): string {
  const { units, header } = doc
  const name = UNIT_NAMES[units] || unitLabel(units) || String(units)
  const taken = !units && assumedUnits ? ` (taken as ${unitLabel(assumedUnits)})` : ''
  const base = header.angbase ?? 0
  const isClockwise = header.angdir === 1
  if (!base && !isClockwise) return `Units: ${name}${taken}`
  const degrees = Number(((base * 180) / Math.PI).toFixed(4))
  return `Units: ${name}${taken}, angle base ${degrees}°${isClockwise ? ', clockwise' : ''}`
}
