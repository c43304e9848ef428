/**
 * The symbols of the Quick Access row: a drop-down that inserts one without the panel. It shares the panel's
 * source, and so its pictures.
 */
import type { AppHost } from '../app/host.ts'
import { readSetting } from '../app/settings.ts'
import { counted, el } from '../dialogs/kit.ts'
import {
  fillSources,
  filterSymbols,
  type LazyThumbs,
  lazyThumbs,
  SYMBOL_GRID_MAX,
  symbolCell,
} from './cells.ts'
import { pickSymbol } from './pick.ts'
import { BUILTIN_SOURCE, type SourceEntry, type SymbolItem } from './source.ts'

const WIDTH = 340
/** Cells whose edges differ by less lie in one row. */
const SAME_ROW = 2

export class SymbolPalette {
  private sources: readonly SourceEntry[] = [BUILTIN_SOURCE]
  private source = BUILTIN_SOURCE
  private items: readonly SymbolItem[] = []
  /** Count listings and openings, so that what comes too late changes nothing. */
  private listings = 0
  private openings = 0
  /** Ends what the open palette listens to; null while it is closed. */
  private watching: AbortController | null = null
  private thumbs: { grid: LazyThumbs; recent: LazyThumbs } | null = null

  private readonly app: AppHost
  /** What opens it, to be placed in the row. */
  readonly el = el(
    'button',
    {
      id: 'sym-combo',
      type: 'button',
      class: 'quiet',
      title: 'Insert a symbol',
      'aria-haspopup': 'dialog',
      'aria-expanded': 'false',
      onclick: () => (this.watching ? this.close() : void this.open()),
      onkeydown: (event: KeyboardEvent) => {
        if (this.watching || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
        event.preventDefault()
        event.stopPropagation()
        void this.open()
      },
    },
    'Symbols ',
    el('span', { 'aria-hidden': 'true', text: '▾' }),
  )
  private readonly sourceList = el('select', {
    'aria-label': 'Symbol source',
    onchange: () => {
      const chosen = this.sources.find(({ id }) => id === this.sourceList.value)
      void this.showSource(chosen ?? BUILTIN_SOURCE)
    },
  })
  private readonly search = el('input', {
    type: 'text',
    placeholder: 'Search symbols',
    'aria-label': 'Search symbols by name',
    spellcheck: 'false',
    oninput: () => this.fillGrid(),
  })
  private readonly recentRow = el('div', {
    class: 'row',
    role: 'group',
    'aria-label': 'Recent symbols',
  })
  private readonly recent = el(
    'div',
    { class: 'recent', hidden: true },
    el('span', { text: 'Recent' }),
    this.recentRow,
  )
  private readonly grid = el('div', {
    class: 'symbol-grid',
    role: 'group',
    'aria-label': 'Symbols',
  })
  private readonly status = el('p', { class: 'note', role: 'status' })
  private readonly palette = el(
    'div',
    {
      id: 'sym-palette',
      class: 'pop-up',
      role: 'dialog',
      'aria-label': 'Insert a symbol',
      onkeydown: (event: KeyboardEvent) => this.keyDown(event),
    },
    el('div', { class: 'line' }, this.sourceList, this.search),
    this.recent,
    this.grid,
    this.status,
  )

  constructor(app: AppHost) {
    this.app = app
  }

  private async open(): Promise<void> {
    const { el: head, palette, grid, search } = this
    const { src } = this.app.symbolsPanel
    this.openings += 1
    const opening = this.openings
    this.thumbs ??= { grid: lazyThumbs(src, grid), recent: lazyThumbs(src, palette) }
    search.value = ''
    // Until the list is there anew, what was typed finds what it held before.
    if (this.items.length) this.fillGrid()
    this.watching = new AbortController()
    const { signal } = this.watching
    const { left, bottom } = head.getBoundingClientRect()
    palette.style.left = `${Math.max(4, Math.min(left, innerWidth - WIDTH - 4))}px`
    palette.style.top = `${bottom + 2}px`
    grid.style.maxHeight = `${Math.max(120, Math.min(360, innerHeight - bottom - 170))}px`
    head.ariaExpanded = 'true'
    document.body.append(palette)
    search.focus()
    const pressed = ({ target }: Event) => {
      if (!palette.contains(target as Node) && !head.contains(target as Node)) this.close()
    }
    addEventListener('pointerdown', pressed, { capture: true, signal })
    addEventListener('blur', () => this.close(), { signal })

    const found = await src.listSources().catch(() => [BUILTIN_SOURCE])
    if (opening !== this.openings) return
    this.sources = found
    const chosen = fillSources(this.sourceList, found, this.source.id)
    void this.showRecent(opening)
    await this.showSource(chosen)
  }

  close(refocus = false): void {
    if (!this.watching) return
    this.watching.abort()
    this.watching = null
    this.listings += 1
    this.openings += 1
    this.palette.remove()
    this.el.ariaExpanded = 'false'
    if (refocus) this.el.focus()
  }

  private async showSource(wanted: SourceEntry): Promise<void> {
    this.listings += 1
    const listing = this.listings
    this.source = wanted
    this.sourceList.value = wanted.id
    this.status.textContent = 'Loading…'
    const found = await this.itemsOf(wanted, (error) => this.app.toast(`Symbols: ${error.message}`))
    if (listing !== this.listings) return
    this.items = found
    this.fillGrid()
  }

  private async itemsOf(
    from: SourceEntry,
    failed: (error: Error) => void = () => {},
  ): Promise<readonly SymbolItem[]> {
    try {
      return (await this.app.symbolsPanel.src.listSymbols(from)).items
    } catch (error) {
      failed(error as Error)
      return []
    }
  }

  private cellFor(from: SourceEntry, item: SymbolItem): HTMLElement {
    return symbolCell(from, item, () => {
      this.close()
      void pickSymbol(this.app, this.app.symbolsPanel.src, from, item)
    })
  }

  private fillGrid(): void {
    const { items, source, grid, thumbs, search } = this
    thumbs?.grid.reset()
    const matching = filterSymbols(items, '', search.value)
    const cells = matching.slice(0, SYMBOL_GRID_MAX).map((item) => this.cellFor(source, item))
    const nothing = items.length
      ? `No symbol matches "${search.value.trim()}".`
      : 'No symbols here.'
    grid.replaceChildren(...(cells.length ? cells : [el('p', { class: 'note', text: nothing })]))
    grid.scrollTop = 0
    for (const cell of cells) thumbs?.grid.observe(cell)
    const { length } = matching
    this.status.textContent =
      length > SYMBOL_GRID_MAX
        ? `First 500 of ${length} shown, refine the search`
        : counted(length, 'symbol')
  }

  /** The latest symbols, without those whose folder or file has gone. */
  private async showRecent(opening: number): Promise<void> {
    const listed = new Map<string, Promise<readonly SymbolItem[]>>()
    const cells: HTMLElement[] = []
    for (const { sourceId, file } of await readSetting('symbols.recent')) {
      const from = this.sources.find(({ id }) => id === sourceId)
      if (!from) continue
      const found = listed.get(sourceId) ?? this.itemsOf(from)
      listed.set(sourceId, found)
      const item = (await found).find(({ key }) => key === file)
      if (item) cells.push(this.cellFor(from, item))
    }
    if (opening !== this.openings) return
    this.thumbs?.recent.reset()
    this.recentRow.replaceChildren(...cells)
    this.recent.hidden = cells.length === 0
    for (const cell of cells) this.thumbs?.recent.observe(cell)
  }

  private get cells(): HTMLElement[] {
    const shown = '.recent:not([hidden]) button, .symbol-grid button'
    return [...this.palette.querySelectorAll<HTMLElement>(shown)]
  }

  private keyDown(event: KeyboardEvent): void {
    event.stopPropagation()
    if (event.isComposing) return
    const target = event.target as HTMLElement
    const act = target === this.search ? this.searchKey(event.key) : this.cellKey(event.key, target)
    if (!act) return
    event.preventDefault()
    act()
  }

  private searchKey(key: string): (() => void) | null {
    if (key === 'Escape') return () => this.close(true)
    if (key === 'Enter') return () => this.grid.querySelector('button')?.click()
    return key === 'ArrowDown' ? () => this.cells[0]?.focus() : null
  }

  private cellKey(key: string, target: HTMLElement): (() => void) | null {
    if (key === 'Escape') return () => this.close(true)
    if (!target.matches('.symbol-cell')) return null
    if (key === 'Enter') return () => target.click()
    if (!key.startsWith('Arrow')) return null
    const above = key === 'ArrowUp' ? this.search : null
    return () => (nextCell(this.cells, target, key) ?? above)?.focus()
  }
}

/** The cell that an arrow key leads to from this one; null where there is none. */
function nextCell(
  cells: readonly HTMLElement[],
  current: HTMLElement,
  key: string,
): HTMLElement | null {
  const at = cells.indexOf(current)
  if (key === 'ArrowLeft') return cells[at - 1] ?? null
  if (key === 'ArrowRight') return cells[at + 1] ?? null
  const from = current.getBoundingClientRect()
  const middle = ({ left, right }: DOMRect) => (left + right) / 2
  const others = cells.flatMap((cell) => {
    const box = cell.getBoundingClientRect()
    const gap = key === 'ArrowDown' ? box.top - from.bottom : from.top - box.bottom
    const aside = Math.abs(middle(box) - middle(from))
    return gap > -SAME_ROW ? [{ cell, gap, aside }] : []
  })
  const nearest = Math.min(...others.map(({ gap }) => gap))
  const row = others.filter(({ gap }) => gap <= nearest + SAME_ROW)
  row.sort((a, b) => a.aside - b.aside)
  return row[0]?.cell ?? null
}
