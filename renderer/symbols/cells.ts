/** The cells that show symbols in the panel and in the palette, and their pictures. */
import { el } from '../dialogs/kit.ts'
import type { SourceEntry, SymbolItem, SymbolSource } from './source.ts'

/** A list never shows more cells; a search finds the others. */
export const SYMBOL_GRID_MAX = 500
/** Pictures are made for cells this near to the visible part of their list, in pixels. */
const NEAR = 120
/** Pictures asked for at once. */
const AT_ONCE = 4

const shown = new WeakMap<Element, { source: SourceEntry; item: SymbolItem }>()

/** Items of a category, whose name holds the text searched for. Each is left out of account when empty. */
export function filterSymbols(
  items: readonly SymbolItem[],
  category: string,
  query: string,
): SymbolItem[] {
  const wanted = query.trim().toLowerCase()
  return items.filter(
    (item) => (!category || item.category === category) && item.name.toLowerCase().includes(wanted),
  )
}

export function symbolCell(
  source: SourceEntry,
  item: SymbolItem,
  onclick: () => void,
): HTMLButtonElement {
  const cell = el(
    'button',
    { type: 'button', class: 'symbol-cell loading', title: item.file ?? item.name, onclick },
    el('span', { class: 'picture', 'aria-hidden': 'true' }),
    el('span', { class: 'name', text: item.name }),
  )
  shown.set(cell, { source, item })
  return cell
}

export type LazyThumbs = ReturnType<typeof lazyThumbs>

/** Gives the cells inside `root` their pictures once they come near to being seen. */
export function lazyThumbs(src: SymbolSource, root: HTMLElement) {
  /** Cells that are near and have no picture yet. */
  const wanted = new Set<Element>()
  let generation = 0
  /** Of this generation: slow files that nobody looks at any more keep no other list waiting. */
  let asked = 0

  const observer = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        // What was only scrolled past doesn't keep the others waiting.
        if (isIntersecting) wanted.add(target)
        else wanted.delete(target)
      }
      askNext()
    },
    { root, rootMargin: `${NEAR}px` },
  )

  function askNext(): void {
    for (const cell of wanted) {
      if (asked >= AT_ONCE) return
      wanted.delete(cell)
      observer.unobserve(cell)
      asked++
      const asking = generation
      void show(cell, asking).finally(() => {
        if (asking !== generation) return
        asked--
        askNext()
      })
    }
  }

  async function show(cell: Element, asking: number): Promise<void> {
    const entry = shown.get(cell)
    const address = entry ? await src.thumbnail(entry.source, entry.item) : null
    if (asking !== generation) return
    const settle = (isReady: boolean) => {
      cell.classList.remove('loading')
      cell.classList.toggle('blank', !isReady)
    }
    if (!address) {
      settle(false)
      return
    }
    const picture = el('img', {
      alt: '',
      draggable: 'false',
      onload: () => settle(true),
      onerror: () => settle(false),
    })
    picture.src = address
    cell.querySelector('.picture')?.replaceChildren(picture)
  }

  return {
    observe(cell: Element): void {
      observer.observe(cell)
    },
    /** The cells are gone: what still comes for them means nothing. */
    reset(): void {
      observer.disconnect()
      wanted.clear()
      generation++
      asked = 0
    },
  }
}

/** Fills the list of sources and chooses the one with this id, else the first; answers it. */
export function fillSources(
  list: HTMLSelectElement,
  sources: readonly SourceEntry[],
  id: string,
): SourceEntry {
  list.replaceChildren(
    ...sources.map(({ id: value, kind, name }) =>
      el('option', { value, text: kind === 'builtin' ? 'Built-in' : `Folder: ${name}` }),
    ),
  )
  const chosen = sources.find((source) => source.id === id) ?? sources[0]
  list.value = chosen.id
  return chosen
}
