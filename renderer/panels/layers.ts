/**
 * The Layers panel: every layer of the drawing with its switches, filtered by name. Each change is one undo
 * step; choosing the current layer is none.
 */
import {
  addCurrentLayer,
  deleteLayer,
  layerNameError,
  setLayerProps,
} from '../../src/core/layers/editing.ts'
import type { Layer } from '../../src/core/model/types.ts'
import type { AppHost } from '../app/host.ts'
import { storeSetting } from '../app/settings.ts'
import { el, popMenu, promptDialog } from '../dialogs/kit.ts'
import { layerCss, layerMatches, layerOps, sortedLayers } from '../dialogs/properties.ts'
import { frozenInWindow, layerVpButton } from '../layouts/vpFreeze.ts'
import { FLAGS, flagButton, PLOT_FLAG } from './layerFlags.ts'
import { colorMenu, layerPropsDialog } from './layerProps.ts'
import { startRename } from './layerRename.ts'
import {
  layerLinetypeText,
  layerTransparency,
  layerTransparencyText,
  lineweightText,
} from './layerTexts.ts'
import { RowWindow } from './rowWindow.ts'

const ROW_HEIGHT = 24

interface LayersView {
  rows: RowWindow<Layer>
  filter: HTMLInputElement
  clear: HTMLElement
  columns: HTMLElement
}

let view: LayersView | null = null
/** The text that filters the list, for all drawings. */
let layerFilter = ''
/** Whether the further columns show. */
let layerCols = false
/** The row that the keyboard last was in. */
let activeName = ''
/** How many objects of the space shown each layer has; counted when first asked for. */
let counts: Map<string, number> | null = null

export function renderLayers(app: AppHost): void {
  view ??= buildPanel(app)
  const { rows, columns } = view
  counts = null
  const filter = layerFilterUi(app)
  const layers = sortedLayers(app.fileDoc)
  const shown = filter ? layers.filter((layer) => layerMatches(layer, filter)) : layers
  columns.ariaPressed = String(layerCols)
  rows.box.classList.toggle('columns', layerCols)

  const place = focusedPlace(rows.box)
  rows.show(shown, `No layer matches "${filter}".`)
  if (place) focusPlace(place.name, place.control)
  markTabStop(app)
}

/** Shows or hides the further columns. */
export function setLayerCols(app: AppHost, shown: boolean, save = true): void {
  layerCols = shown
  if (app.active) renderLayers(app)
  if (save) storeSetting('layers.columns', shown)
}

/** Shows the filter, which all drawings share, and answers it without blanks around it. */
function layerFilterUi(app: AppHost): string {
  view ??= buildPanel(app)
  const { filter, clear } = view
  if (filter.value !== layerFilter) filter.value = layerFilter
  clear.hidden = !layerFilter
  return layerFilter.trim()
}

function buildPanel(app: AppHost): LayersView {
  const setFilter = (text: string) => {
    layerFilter = text
    renderLayers(app)
  }
  const clearFilter = () => {
    setFilter('')
    filter.focus()
  }
  const filter = el('input', {
    id: 'layer-filter',
    type: 'text',
    placeholder: 'Filter layers',
    'aria-label': 'Filter layers by name',
    oninput: () => setFilter(filter.value),
    onkeydown: (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !filter.value) return
      event.stopPropagation()
      clearFilter()
    },
  })
  const clear = button('×', 'Clear the filter', clearFilter)
  const columns = button(
    'Columns',
    'Show or hide the Linetype, Lineweight and Transparency columns',
    () => setLayerCols(app, !layerCols),
  )
  const box = el('div', { class: 'layer-list', role: 'group', 'aria-label': 'Layers' })
  const rows = new RowWindow<Layer>(box, {
    height: ROW_HEIGHT,
    build: (layer) => layerRow(app, layer),
    stateOf: (layer) =>
      JSON.stringify([
        app.active?.id,
        layer,
        layer.name === app.state.layer,
        layerCols,
        frozenInWindow(app, layer),
      ]),
  })
  box.addEventListener('keydown', (event) => listKey(app, event))
  box.addEventListener('focusin', ({ target }) => {
    activeName = rowOf(target as Element)?.dataset.layer ?? activeName
    markTabStop(app)
  })
  box.addEventListener('scroll', () => markTabStop(app))
  const states = button(
    'States…',
    "Layer states: save and restore the layers' settings (LAYERSTATE)",
    () => void app.commands.run('layerstate'),
  )
  states.id = 'layer-states'
  const newLayer = button('+', 'New layer', () => void addLayer(app))
  newLayer.id = 'layer-add'
  document.getElementById('layers')?.append(
    el(
      'header',
      null,
      el('h2', { text: 'Layers' }),
      columns,
      states,
      newLayer,
      button('−', 'Delete current layer (must be empty)', () => removeCurrentLayer(app)),
    ),
    el('div', { class: 'content' }, el('div', { class: 'filter' }, filter, clear), box),
  )
  return { rows, filter, clear, columns }
}

function button(text: string, title: string, onclick: () => void): HTMLButtonElement {
  return el('button', { type: 'button', class: 'quiet', text, title, 'aria-label': title, onclick })
}

function layerRow(app: AppHost, layer: Layer): HTMLElement {
  const { name } = layer
  const isCurrent = name === app.state.layer
  const properties = () => void layerPropsDialog(app, layer)
  const cell = (text: string, title: string) =>
    el('button', { type: 'button', class: 'cell', tabindex: -1, text, title, onclick: properties })
  const linetype = layerLinetypeText(layer)
  const weight = lineweightText(layer.lineweight)
  const percent = layerTransparency(layer.alpha)

  const label = el('span', {
    class: 'name',
    text: name,
    ondblclick: () => startRename(app, row, layer),
    onpointerenter: () => {
      const values = [
        `Linetype ${linetype}`,
        `Lineweight ${weight}`,
        `Transparency ${percent} %`,
        `${objectCount(app, name)} object(s)`,
      ].join(' · ')
      label.title = `${name}\n${values}\nDouble-click or F2 to rename; right-click for more`
    },
  })
  const swatch = el('button', {
    type: 'button',
    class: 'swatch',
    tabindex: -1,
    title: 'Layer colour (click to change)',
    'aria-label': 'Layer colour (click to change)',
    style: `--swatch: ${layerCss(layer)}`,
    onclick: (event: MouseEvent) =>
      colorMenu(event, (color) => setLayerProps(app.session, name, { color })),
  })
  const current = isCurrent
    ? el('span', { class: 'current', text: '●', title: 'Current layer' })
    : el('button', {
        type: 'button',
        class: 'current',
        tabindex: -1,
        text: '○',
        title: 'Make current',
        'aria-label': 'Make current',
        onclick: () => layerOps.makeCurrent(app, name),
      })
  const [on, freeze, lock] = FLAGS
  const row = el(
    'div',
    {
      class: isCurrent ? 'row is-current' : 'row',
      role: 'group',
      'aria-label': name,
      'aria-current': isCurrent ? 'true' : null,
      tabindex: -1,
      'data-layer': name,
      oncontextmenu: (event: MouseEvent) => {
        event.preventDefault()
        row.focus({ preventScroll: true })
        popMenu(event, [
          ['Rename', () => startRename(app, rowNamed(name) ?? row, layer)],
          ['Make current', () => layerOps.makeCurrent(app, name)],
          ['Linetype / lineweight…', properties],
        ])
      },
    },
    flagButton(app, on, layer),
    flagButton(app, freeze, layer),
    layerVpButton(app, layer),
    flagButton(app, lock, layer),
    flagButton(app, PLOT_FLAG, layer),
    swatch,
    label,
    layerCols && [
      cell(linetype, 'Linetype (click to change)'),
      cell(weight, 'Lineweight (click to change)'),
      cell(layerTransparencyText(layer.alpha), 'Transparency (click to change)'),
    ],
    el('button', {
      type: 'button',
      class: 'more',
      tabindex: -1,
      text: '≡',
      title: `Linetype ${linetype}, lineweight ${weight}, transparency ${percent} % (click to change)`,
      'aria-label': 'Linetype, lineweight and transparency',
      onclick: properties,
    }),
    current,
  )
  return row
}

function objectCount(app: AppHost, name: string): number {
  if (!counts) {
    counts = new Map()
    for (const { layer } of app.doc.entities) counts.set(layer, (counts.get(layer) ?? 0) + 1)
  }
  return counts.get(name) ?? 0
}

async function addLayer(app: AppHost): Promise<void> {
  const { session } = app
  const name = (await promptDialog('New layer name'))?.trim()
  if (!name) return
  if (app.fileDoc.layers.has(name)) {
    app.toast('A layer with that name already exists.')
    return
  }
  // Other programs refuse a file with such a name.
  const error = layerNameError(app.fileDoc.layers.keys(), name)
  if (error) {
    app.toast(error)
    return
  }
  addCurrentLayer(session, name, app.state)
  app.refreshPanels()
  showLayer(name)
}

function removeCurrentLayer(app: AppHost): void {
  if (app.commands.isRefused('deletelayer')) return
  const name = app.state.layer
  if (deleteLayer(app.session, name)) layerOps.makeCurrent(app, '0')
  else if (name === '0') app.toast('Layer 0 cannot be deleted.')
  else app.toast('Only empty layers can be deleted.')
}

// The keyboard: the list is one stop, the arrows go from row to row and from control to control.

const rowOf = (element: Element | null) => element?.closest<HTMLElement>('.row') ?? null
const controlsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('button')]
const indexOf = (name: string) => view?.rows.items.findIndex((layer) => layer.name === name) ?? -1
const rowNamed = (name: string) => view?.rows.row(indexOf(name)) ?? null

function showLayer(name: string): void {
  const index = indexOf(name)
  if (index >= 0) view?.rows.reveal(index)
}

/** Where the focus is in the list; control -1 is the row itself. */
function focusedPlace(box: HTMLElement): { name: string; control: number } | null {
  const focused = document.activeElement as HTMLElement | null
  const row = box.contains(focused) ? rowOf(focused) : null
  if (!row || focused?.matches('input')) return null
  return { name: row.dataset.layer ?? '', control: controlsOf(row).indexOf(focused as HTMLElement) }
}

function focusPlace(name: string, control: number): void {
  const row = rowNamed(name)
  const target = (row && controlsOf(row)[control]) ?? row
  target?.focus({ preventScroll: true })
}

/** Leaves one row to the Tab key: the one last worked in, else the current layer's, else the first in view. */
function markTabStop(app: AppHost): void {
  const built = [...(view?.rows.box.querySelectorAll<HTMLElement>('.row') ?? [])]
  const named = (name: string) => built.find((row) => row.dataset.layer === name)
  const stop = named(activeName) ?? named(app.state.layer) ?? built[0]
  for (const row of built) {
    const tabIndex = row === stop ? 0 : -1
    if (row.tabIndex === tabIndex) continue
    row.tabIndex = tabIndex
    for (const control of controlsOf(row)) control.tabIndex = tabIndex
  }
}

function listKey(app: AppHost, event: KeyboardEvent): void {
  const target = event.target as HTMLElement
  const row = rowOf(target)
  if (!row || !view) return
  const { rows } = view
  const { key } = event
  const index = indexOf(row.dataset.layer ?? '')
  const controls = controlsOf(row)
  const at = controls.indexOf(target)
  const goTo = (wanted: number) => {
    const next = Math.min(Math.max(wanted, 0), rows.items.length - 1)
    rows.reveal(next)
    focusPlace(rows.items[next].name, at)
  }
  const keys: Record<string, () => void> = {
    ArrowUp: () => goTo(index - 1),
    ArrowDown: () => goTo(index + 1),
    PageUp: () => goTo(index - rows.page),
    PageDown: () => goTo(index + rows.page),
    Home: () => goTo(0),
    End: () => goTo(rows.items.length - 1),
    ArrowRight: () => controls[at + 1]?.focus(),
    ArrowLeft: () => (controls[at - 1] ?? row).focus(),
    // Not meant for the objects selected in the drawing.
    Delete: () => {},
  }
  if (key === 'F2' && target === row) startRename(app, row, rows.items[index])
  else if (key === 'F10' && event.shiftKey) openRowMenu(row)
  else if (Object.hasOwn(keys, key)) keys[key]()
  else return
  event.preventDefault()
  event.stopPropagation()
}

function openRowMenu(row: HTMLElement): void {
  row.dispatchEvent(new MouseEvent('contextmenu', { cancelable: true }))
}
