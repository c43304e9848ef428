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

export interface SymbolPalette {
  readonly el: HTMLElement
  close(refocus?: boolean): void
}

export function initSymbolPalette(app: AppHost): SymbolPalette {
  let sources: readonly SourceEntry[] = [BUILTIN_SOURCE]
  let source = BUILTIN_SOURCE
  let items: readonly SymbolItem[] = []
  /** Count listings and openings, so that what comes too late changes nothing. */
  let listings = 0
  let openings = 0
  let watching: AbortController | null = null
  let thumbs: { grid: LazyThumbs; recent: LazyThumbs } | null = null

  const head = el(
    'button',
    {
      id: 'sym-combo',
      type: 'button',
      class: 'quiet',
      title: 'Insert a symbol',
      'aria-haspopup': 'dialog',
      'aria-expanded': 'false',
      onclick: () => (watching ? close() : void open()),
      onkeydown: (event: KeyboardEvent) => {
        if (watching || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
        event.preventDefault()
        event.stopPropagation()
        void open()
      },
    },
    'Symbols ',
    el('span', { 'aria-hidden': 'true', text: '▾' }),
  )
  const sourceList = el('select', {
    'aria-label': 'Symbol source',
    onchange: () =>
      void showSource(sources.find(({ id }) => id === sourceList.value) ?? BUILTIN_SOURCE),
  })
  const search = el('input', {
    type: 'text',
    placeholder: 'Search symbols',
    'aria-label': 'Search symbols by name',
    spellcheck: 'false',
    oninput: fillGrid,
  })
  const recentRow = el('div', { class: 'row', role: 'group', 'aria-label': 'Recent symbols' })
  const recent = el(
    'div',
    { class: 'recent', hidden: true },
    el('span', { text: 'Recent' }),
    recentRow,
  )
  const grid = el('div', { class: 'symbol-grid', role: 'group', 'aria-label': 'Symbols' })
  const status = el('p', { class: 'note', role: 'status' })
  const palette = el(
    'div',
    {
      id: 'sym-palette',
      class: 'pop-up',
      role: 'dialog',
      'aria-label': 'Insert a symbol',
      onkeydown: keyDown,
    },
    el('div', { class: 'line' }, sourceList, search),
    recent,
    grid,
    status,
  )

  async function open(): Promise<void> {
    const { src } = app.symbolsPanel
    openings += 1
    const opening = openings
    thumbs ??= { grid: lazyThumbs(src, grid), recent: lazyThumbs(src, palette) }
    search.value = ''
    // Until the list is there anew, what was typed finds what it held before.
    if (items.length) fillGrid()
    watching = new AbortController()
    const { signal } = watching
    const { left, bottom } = head.getBoundingClientRect()
    palette.style.left = `${Math.max(4, Math.min(left, innerWidth - WIDTH - 4))}px`
    palette.style.top = `${bottom + 2}px`
    grid.style.maxHeight = `${Math.max(120, Math.min(360, innerHeight - bottom - 170))}px`
    head.ariaExpanded = 'true'
    document.body.append(palette)
    search.focus()
    const pressed = ({ target }: Event) => {
      if (!palette.contains(target as Node) && !head.contains(target as Node)) close()
    }
    addEventListener('pointerdown', pressed, { capture: true, signal })
    addEventListener('blur', () => close(), { signal })

    const found = await src.listSources().catch(() => [BUILTIN_SOURCE])
    if (opening !== openings) return
    sources = found
    const chosen = fillSources(sourceList, sources, source.id)
    void showRecent(opening)
    await showSource(chosen)
  }

  function close(refocus = false): void {
    if (!watching) return
    watching.abort()
    watching = null
    listings += 1
    openings += 1
    palette.remove()
    head.ariaExpanded = 'false'
    if (refocus) head.focus()
  }

  async function showSource(wanted: SourceEntry): Promise<void> {
    listings += 1
    const listing = listings
    source = wanted
    sourceList.value = wanted.id
    status.textContent = 'Loading…'
    const found = await itemsOf(wanted, (error) => app.toast(`Symbols: ${error.message}`))
    if (listing !== listings) return
    items = found
    fillGrid()
  }

  async function itemsOf(
    from: SourceEntry,
    failed: (error: Error) => void = () => {},
  ): Promise<readonly SymbolItem[]> {
    try {
      return (await app.symbolsPanel.src.listSymbols(from)).items
    } catch (error) {
      failed(error as Error)
      return []
    }
  }

  function cellFor(from: SourceEntry, item: SymbolItem): HTMLElement {
    return symbolCell(from, item, () => {
      close()
      void pickSymbol(app, app.symbolsPanel.src, from, item)
    })
  }

  function fillGrid(): void {
    thumbs?.grid.reset()
    const matching = filterSymbols(items, '', search.value)
    const cells = matching.slice(0, SYMBOL_GRID_MAX).map((item) => cellFor(source, item))
    const nothing = items.length
      ? `No symbol matches "${search.value.trim()}".`
      : 'No symbols here.'
    grid.replaceChildren(...(cells.length ? cells : [el('p', { class: 'note', text: nothing })]))
    grid.scrollTop = 0
    for (const cell of cells) thumbs?.grid.observe(cell)
    const { length } = matching
    status.textContent =
      length > SYMBOL_GRID_MAX
        ? `First 500 of ${length} shown, refine the search`
        : counted(length, 'symbol')
  }

  /** The latest symbols, without those whose folder or file has gone. */
  async function showRecent(opening: number): Promise<void> {
    const listed = new Map<string, Promise<readonly SymbolItem[]>>()
    const cells: HTMLElement[] = []
    for (const { sourceId, file } of await readSetting('symbols.recent')) {
      const from = sources.find(({ id }) => id === sourceId)
      if (!from) continue
      const found = listed.get(sourceId) ?? itemsOf(from)
      listed.set(sourceId, found)
      const item = (await found).find(({ key }) => key === file)
      if (item) cells.push(cellFor(from, item))
    }
    if (opening !== openings) return
    thumbs?.recent.reset()
    recentRow.replaceChildren(...cells)
    recent.hidden = cells.length === 0
    for (const cell of cells) thumbs?.recent.observe(cell)
  }

  const cells = () => [
    ...palette.querySelectorAll<HTMLElement>('.recent:not([hidden]) button, .symbol-grid button'),
  ]

  function keyDown(event: KeyboardEvent): void {
    event.stopPropagation()
    if (event.isComposing) return
    const target = event.target as HTMLElement
    const act = target === search ? searchKey(event.key) : cellKey(event.key, target)
    if (!act) return
    event.preventDefault()
    act()
  }

  function searchKey(key: string): (() => void) | null {
    if (key === 'Escape') return () => close(true)
    if (key === 'Enter') return () => grid.querySelector('button')?.click()
    return key === 'ArrowDown' ? () => cells()[0]?.focus() : null
  }

  function cellKey(key: string, target: HTMLElement): (() => void) | null {
    if (key === 'Escape') return () => close(true)
    if (!target.matches('.symbol-cell')) return null
    if (key === 'Enter') return () => target.click()
    if (!key.startsWith('Arrow')) return null
    return () => (nextCell(cells(), target, key) ?? (key === 'ArrowUp' ? search : null))?.focus()
  }

  return { el: head, close }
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
