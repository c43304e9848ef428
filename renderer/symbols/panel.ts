/** The Symbols panel: the symbols of one source at a time, to be picked and placed. */
import { DOCK_LABELS, SYMBOL_DOCKS, type SymbolDock } from '../../src/core/settings/symbolsPanel.ts'
import { type LibrarySymbol, symbolScale } from '../../src/core/symbols/symbol.ts'
import type { AppHost } from '../app/host.ts'
import { applySetting, storeSetting } from '../app/settings.ts'
import { shownUnits } from '../app/units.ts'
import { api } from '../bridge.ts'
import { choosing, counted, el, num, numberField } from '../dialogs/kit.ts'
import { fillSources, filterSymbols, lazyThumbs, SYMBOL_GRID_MAX, symbolCell } from './cells.ts'
import { menuButton } from './menuButton.ts'
import { pickSymbol } from './pick.ts'
import { SymbolPlaces } from './places.ts'
import {
  BUILTIN_SOURCE,
  createSymbolSource,
  type SourceEntry,
  type SymbolItems,
  type SymbolSource,
} from './source.ts'

/** What the rest of the window may ask of the panel. */
export interface SymbolsPanel {
  readonly src: SymbolSource
  /** N of a sheet at 1:N. */
  readonly drawingScale: number
  readonly dock: SymbolDock
  readonly floating: boolean
  /** The scale at which a symbol comes into the drawing shown. */
  scaleOf(symbol: LibrarySymbol): number
  setDock(dock: SymbolDock, save?: boolean): void
  show(): void
  focus(): void
}

/** Values of the category list that are no folder: a path never begins with a slash. */
const ALL = '/all'
const TOP = '/top'

export function initSymbolsPanel(app: AppHost): SymbolsPanel {
  const src = createSymbolSource(api)
  let sources: readonly SourceEntry[] = [BUILTIN_SOURCE]
  let source = BUILTIN_SOURCE
  let listed: SymbolItems = { items: [], truncated: false }
  let listings = 0
  const scales = { 'symbols.scale': 1, 'symbols.drawingScale': 1 }
  const say = (error: unknown) => app.toast(`Symbols: ${(error as Error).message}`)

  const sourceList = el('select', {
    id: 'sym-source',
    'aria-label': 'Symbol source',
    onchange: () => {
      const chosen = sources.find(({ id }) => id === sourceList.value)
      if (chosen) void showSource(chosen)
    },
  })
  const folders = menuButton({ title: 'Symbol folders: add or remove', width: 160 }, () => [
    el('button', {
      type: 'button',
      role: 'menuitem',
      text: 'Add folder…',
      title: 'Add a folder of DXF/DWG symbols',
      onclick: choosing(() => void addFolder()),
    }),
    el('button', {
      type: 'button',
      role: 'menuitem',
      text: 'Remove folder',
      title: 'Remove this folder from the list (the files stay)',
      disabled: source.kind === 'builtin',
      onclick: choosing(() => void removeFolder()),
    }),
  ])
  const categories = el('select', { id: 'sym-cat', 'aria-label': 'Category', onchange: fillGrid })
  const search = el('input', {
    id: 'sym-search',
    type: 'text',
    placeholder: 'Search symbols',
    'aria-label': 'Search symbols by name',
    spellcheck: 'false',
    oninput: fillGrid,
    onkeydown: (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !search.value) return
      event.stopPropagation()
      search.value = ''
      fillGrid()
    },
  })
  const grid = el('div', {
    id: 'sym-grid',
    class: 'symbol-grid',
    role: 'group',
    'aria-label': 'Symbols',
  })
  const status = el('p', { class: 'note', role: 'status' })
  const count = el('button', {
    id: 'sym-count',
    type: 'button',
    text: 'Count…',
    title: 'Count the symbols in the selection or the current space (SYMCOUNT)',
    onclick: () => app.commands.run('symcount'),
  })
  const header = el('header', null, el('h2', { text: 'Symbols' }))
  const panel = document.getElementById('sym-panel') as HTMLElement
  panel.append(
    header,
    el(
      'div',
      { class: 'content' },
      el('div', { class: 'line' }, sourceList, folders),
      el('div', { class: 'line' }, categories, search),
      grid,
      el(
        'div',
        { class: 'line scales' },
        scaleBox('symbols.scale', 'Symbol scale', 'Overall scale applied to every inserted symbol'),
        scaleBox(
          'symbols.drawingScale',
          'Drawing scale 1:',
          'Paper-size symbols (devices) are enlarged by N so they print at their size on a 1:N sheet',
        ),
        count,
      ),
      status,
    ),
  )
  const thumbs = lazyThumbs(src, grid)

  function scaleBox(key: keyof typeof scales, label: string, title: string): HTMLElement {
    const show = () => {
      box.value = String(scales[key])
    }
    const box = numberField({
      title,
      onchange: () => {
        const scale = num(box.value)
        if (scale !== null && scale > 0) {
          scales[key] = scale
          storeSetting(key, scale)
        } else app.toast('Symbols: the scale must be a number above 0.')
        show()
        app.vp.requestRender()
      },
    })
    show()
    applySetting(key, (scale) => {
      scales[key] = scale
      show()
    })
    return el('label', { title }, label, box)
  }

  async function loadSources(id: string): Promise<void> {
    sources = await src.listSources().catch(() => [BUILTIN_SOURCE])
    await showSource(fillSources(sourceList, sources, id))
  }

  async function showSource(wanted: SourceEntry): Promise<void> {
    listings += 1
    const listing = listings
    source = wanted
    status.textContent = 'Loading…'
    const answer = await src.listSymbols(wanted).catch((error) => {
      say(error)
      return { items: [], truncated: false }
    })
    // The user may have chosen another one meanwhile.
    if (listing !== listings) return
    listed = answer
    fillCategories()
    fillGrid()
  }

  async function addFolder(): Promise<void> {
    try {
      const added = await src.addFolder()
      if (added) await loadSources(added.id)
    } catch (error) {
      say(error)
    }
  }

  async function removeFolder(): Promise<void> {
    await src.removeFolder(source).catch(say)
    await loadSources(BUILTIN_SOURCE.id)
  }

  function fillCategories(): void {
    const before = categories.value
    const names = [...new Set(listed.items.map(({ category }) => category))]
    names.sort((a, b) => a.localeCompare(b))
    const options = names.map((name) =>
      name ? [name, name.replaceAll('/', ' › ')] : [TOP, '(top level)'],
    )
    categories.replaceChildren(
      ...[[ALL, 'All categories'], ...options].map(([value, text]) =>
        el('option', { value, text }),
      ),
    )
    categories.value = options.some(([value]) => value === before) ? before : ALL
  }

  function fillGrid(): void {
    thumbs.reset()
    const { items, truncated } = listed
    const { value } = categories
    const offered = value === TOP ? items.filter(({ category }) => !category) : items
    const isFolder = value !== ALL && value !== TOP
    const matching = filterSymbols(offered, isFolder ? value : '', search.value)
    const from = source
    const cells = matching
      .slice(0, SYMBOL_GRID_MAX)
      .map((item) => symbolCell(from, item, () => void pickSymbol(app, src, from, item)))
    grid.replaceChildren(...cells)
    grid.scrollTop = 0
    for (const cell of cells) thumbs.observe(cell)
    status.textContent = [
      countText(matching.length, items.length),
      matching.length > SYMBOL_GRID_MAX && 'first 500 shown, refine the search',
      truncated && 'folder listing truncated (too many files)',
    ]
      .filter(Boolean)
      .join(' — ')
  }

  const focus = () => search.focus()
  const places = new SymbolPlaces(app, panel, header, focus)
  // At once, so that nothing below it moves when the folders are known.
  void showSource(fillSources(sourceList, sources, source.id))
  void src.listSources().then(
    (found) => {
      sources = found
      fillSources(sourceList, sources, source.id)
    },
    () => {},
  )

  const handle: SymbolsPanel = {
    src,
    get drawingScale() {
      return scales['symbols.drawingScale']
    },
    get dock() {
      return places.dock
    },
    get floating() {
      return places.dock === 'float'
    },
    scaleOf(symbol) {
      const { vp } = app
      const scale = scales['symbols.scale']
      // The sheet itself is at 1:1.
      const drawingScale = vp.layout && !vp.mspace ? 1 : scales['symbols.drawingScale']
      return symbolScale(symbol, shownUnits(app), { scale, drawingScale })
    },
    setDock: (dock, save) => places.setDock(dock, save),
    show: () => places.show(),
    focus,
  }
  app.commands.add(
    {
      id: 'symbols',
      names: ['symbols'],
      run: () => {
        if (places.dock !== 'side') {
          places.show()
          return
        }
        app.sidePanel.revealSection('symbols')
        grid.scrollIntoView({ block: 'nearest' })
        focus()
      },
    },
    ...SYMBOL_DOCKS.map((dock) => ({
      id: `symbols-${dock}`,
      label: `Symbols panel: ${DOCK_LABELS[dock]}`,
      run: () => places.setDock(dock),
      isOn: () => places.dock === dock,
    })),
  )
  return handle
}

function countText(matching: number, all: number): string {
  if (matching < all) return `${matching} of ${all} symbols`
  return counted(all, 'symbol')
}
