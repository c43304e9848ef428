/** The Symbols panel: the symbols of one source at a time, to be picked and placed. */
import { DOCK_LABELS, SYMBOL_DOCKS, type SymbolDock } from '../../src/core/settings/symbolsPanel.ts'
import { type LibrarySymbol, symbolScale } from '../../src/core/symbols/symbol.ts'
import type { Command } from '../app/commands/registry.ts'
import type { AppHost } from '../app/host.ts'
import { applySetting, storeSetting } from '../app/settings.ts'
import { shownUnits } from '../app/units.ts'
import { api } from '../bridge.ts'
import { choosing, counted, el, num, numberField } from '../dialogs/kit.ts'
import { fillSources, filterSymbols, lazyThumbs, SYMBOL_GRID_MAX, symbolCell } from './cells.ts'
import { menuButton } from './menuButton.ts'
import { pickSymbol } from './pick.ts'
import { SymbolPlaces } from './places.ts'
import { BUILTIN_SOURCE, createSymbolSource, type SourceEntry, type SymbolItems } from './source.ts'

/** Values of the category list that are no folder: a path never begins with a slash. */
const ALL = '/all'
const TOP = '/top'

/** The scales at which symbols are placed, by their settings. */
type ScaleKey = 'symbols.scale' | 'symbols.drawingScale'

export class SymbolsPanel {
  readonly src = createSymbolSource(api)
  private sources: readonly SourceEntry[] = [BUILTIN_SOURCE]
  private source = BUILTIN_SOURCE
  private listed: SymbolItems = { items: [], truncated: false }
  /** Counts listings, so that what comes too late changes nothing. */
  private listings = 0
  private readonly scales: Record<ScaleKey, number> = {
    'symbols.scale': 1,
    'symbols.drawingScale': 1,
  }

  private readonly app: AppHost
  private readonly places: SymbolPlaces
  private readonly sourceList = el('select', {
    id: 'sym-source',
    'aria-label': 'Symbol source',
    onchange: () => {
      const chosen = this.sources.find(({ id }) => id === this.sourceList.value)
      if (chosen) void this.showSource(chosen)
    },
  })
  private readonly categories = el('select', {
    id: 'sym-cat',
    'aria-label': 'Category',
    onchange: () => this.fillGrid(),
  })
  private readonly search = el('input', {
    id: 'sym-search',
    type: 'text',
    placeholder: 'Search symbols',
    'aria-label': 'Search symbols by name',
    spellcheck: 'false',
    oninput: () => this.fillGrid(),
    onkeydown: (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !this.search.value) return
      event.stopPropagation()
      this.search.value = ''
      this.fillGrid()
    },
  })
  private readonly grid = el('div', {
    id: 'sym-grid',
    class: 'symbol-grid',
    role: 'group',
    'aria-label': 'Symbols',
  })
  private readonly thumbs = lazyThumbs(this.src, this.grid)
  private readonly status = el('p', { class: 'note', role: 'status' })

  constructor(app: AppHost) {
    this.app = app
    const panel = document.getElementById('sym-panel') as HTMLElement
    const header = el('header', null, el('h2', { text: 'Symbols' }))
    panel.append(header, this.content())
    this.places = new SymbolPlaces(app, panel, header, () => this.focus())
    // At once, so that nothing below it moves when the folders are known.
    void this.showSource(fillSources(this.sourceList, this.sources, this.source.id))
    void this.src.listSources().then(
      (found) => {
        this.sources = found
        fillSources(this.sourceList, found, this.source.id)
      },
      () => {},
    )
  }

  /** N of a sheet at 1:N. */
  get drawingScale(): number {
    return this.scales['symbols.drawingScale']
  }

  get dock(): SymbolDock {
    return this.places.dock
  }

  get floating(): boolean {
    return this.dock === 'float'
  }

  /** The scale at which a symbol comes into the drawing shown. */
  scaleOf(symbol: LibrarySymbol): number {
    const { vp } = this.app
    const scale = this.scales['symbols.scale']
    // The sheet itself is at 1:1.
    const drawingScale = vp.layout && !vp.mspace ? 1 : this.drawingScale
    return symbolScale(symbol, shownUnits(this.app), { scale, drawingScale })
  }

  setDock(dock: SymbolDock, save?: boolean): void {
    this.places.setDock(dock, save)
  }

  show(): void {
    this.places.show()
  }

  focus(): void {
    this.search.focus()
  }

  /** Shows it with its symbols in view, wherever it stands. */
  reveal(): void {
    if (this.dock !== 'side') {
      this.show()
      return
    }
    this.app.sidePanel.revealSection('symbols')
    this.grid.scrollIntoView({ block: 'nearest' })
    this.focus()
  }

  private content(): HTMLElement {
    const folders = menuButton({ title: 'Symbol folders: add or remove', width: 160 }, () =>
      this.folderMenu(),
    )
    const count = el('button', {
      id: 'sym-count',
      type: 'button',
      text: 'Count…',
      title: 'Count the symbols in the selection or the current space (SYMCOUNT)',
      onclick: () => this.app.commands.run('symcount'),
    })
    return el(
      'div',
      { class: 'content' },
      el('div', { class: 'line' }, this.sourceList, folders),
      el('div', { class: 'line' }, this.categories, this.search),
      this.grid,
      el(
        'div',
        { class: 'line scales' },
        this.scaleBox(
          'symbols.scale',
          'Symbol scale',
          'Overall scale applied to every inserted symbol',
        ),
        this.scaleBox(
          'symbols.drawingScale',
          'Drawing scale 1:',
          'Paper-size symbols (devices) are enlarged by N so they print at their size on a 1:N sheet',
        ),
        count,
      ),
      this.status,
    )
  }

  private scaleBox(key: ScaleKey, label: string, title: string): HTMLElement {
    const { app, scales } = this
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

  // The sources

  private folderMenu(): HTMLElement[] {
    return [
      el('button', {
        type: 'button',
        role: 'menuitem',
        text: 'Add folder…',
        title: 'Add a folder of DXF/DWG symbols',
        onclick: choosing(() => void this.addFolder()),
      }),
      el('button', {
        type: 'button',
        role: 'menuitem',
        text: 'Remove folder',
        title: 'Remove this folder from the list (the files stay)',
        disabled: this.source.kind === 'builtin',
        onclick: choosing(() => void this.removeFolder()),
      }),
    ]
  }

  private async addFolder(): Promise<void> {
    try {
      const added = await this.src.addFolder()
      if (added) await this.loadSources(added.id)
    } catch (error) {
      this.say(error)
    }
  }

  private async removeFolder(): Promise<void> {
    await this.src.removeFolder(this.source).catch((error) => this.say(error))
    await this.loadSources(BUILTIN_SOURCE.id)
  }

  private async loadSources(id: string): Promise<void> {
    this.sources = await this.src.listSources().catch(() => [BUILTIN_SOURCE])
    await this.showSource(fillSources(this.sourceList, this.sources, id))
  }

  private async showSource(wanted: SourceEntry): Promise<void> {
    this.listings += 1
    const listing = this.listings
    this.source = wanted
    this.status.textContent = 'Loading…'
    const answer = await this.src.listSymbols(wanted).catch((error) => {
      this.say(error)
      return { items: [], truncated: false }
    })
    // The user may have chosen another one meanwhile.
    if (listing !== this.listings) return
    this.listed = answer
    this.fillCategories()
    this.fillGrid()
  }

  private say(error: unknown): void {
    this.app.toast(`Symbols: ${(error as Error).message}`)
  }

  // The symbols of the one shown

  private fillCategories(): void {
    const { categories, listed } = this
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

  private fillGrid(): void {
    const { app, src, source, grid, thumbs } = this
    thumbs.reset()
    const { items, truncated } = this.listed
    const { value } = this.categories
    const offered = value === TOP ? items.filter(({ category }) => !category) : items
    const isFolder = value !== ALL && value !== TOP
    const matching = filterSymbols(offered, isFolder ? value : '', this.search.value)
    const cells = matching
      .slice(0, SYMBOL_GRID_MAX)
      .map((item) => symbolCell(source, item, () => void pickSymbol(app, src, source, item)))
    grid.replaceChildren(...cells)
    grid.scrollTop = 0
    for (const cell of cells) thumbs.observe(cell)
    this.status.textContent = [
      countText(matching.length, items.length),
      matching.length > SYMBOL_GRID_MAX && 'first 500 shown, refine the search',
      truncated && 'folder listing truncated (too many files)',
    ]
      .filter(Boolean)
      .join(' — ')
  }
}

export function symbolsPanelCommands({ symbolsPanel }: AppHost): readonly Command[] {
  return [
    { id: 'symbols', names: ['symbols'], run: () => symbolsPanel.reveal() },
    ...SYMBOL_DOCKS.map((dock) => ({
      id: `symbols-${dock}`,
      label: `Symbols panel: ${DOCK_LABELS[dock]}`,
      run: () => symbolsPanel.setDock(dock),
      isOn: () => symbolsPanel.dock === dock,
    })),
  ]
}

function countText(matching: number, all: number): string {
  if (matching < all) return `${matching} of ${all} symbols`
  return counted(all, 'symbol')
}
