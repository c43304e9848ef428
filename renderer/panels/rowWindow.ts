/**
 * A scrolled list of rows of one height. Only the rows in view and a few beyond them exist, so a list of
 * thousands opens and scrolls like a short one.
 */
import { el } from '../dialogs/kit.ts'

/** Rows built beyond the visible ones on each side. */
const OVERSCAN = 6

interface RowKind<Item> {
  height: number
  build(item: Item, index: number): HTMLElement
  /** What a row shows, as a text: a row stays for as long as it is the same. */
  stateOf(item: Item, index: number): string
}

interface BuiltRow {
  element: HTMLElement
  state: string
}

export class RowWindow<Item> {
  items: readonly Item[] = []
  readonly box: HTMLElement
  private readonly kind: RowKind<Item>
  private readonly inner = el('div', { class: 'rows', role: 'presentation' })
  private readonly noteShown = el('p', { class: 'note' })
  private readonly built = new Map<number, BuiltRow>()

  constructor(box: HTMLElement, kind: RowKind<Item>) {
    this.box = box
    this.kind = kind
    box.append(this.noteShown, this.inner)
    box.addEventListener('scroll', () => this.fill())
    // It has no height while it is hidden.
    new ResizeObserver(() => this.fill()).observe(box)
  }

  /** Brings the rows in view up to date. Without items `note` shows in their place. */
  show(items: readonly Item[], note: string): void {
    this.items = items
    const { inner, built, kind } = this
    inner.style.height = items.length ? `${items.length * kind.height}px` : ''
    for (const [index, { element, state }] of built) {
      const item = items[index]
      if (item !== undefined && state === kind.stateOf(item, index)) continue
      built.delete(index)
      element.remove()
    }
    this.noteShown.textContent = items.length ? '' : note
    this.fill()
  }

  /** The row of an item, built when it is out of view; null when there is none. */
  row(index: number): HTMLElement | null {
    const item = this.items[index]
    if (item === undefined) return null
    const known = this.built.get(index)
    if (known) return known.element
    const element = this.kind.build(item, index)
    element.style.top = `${index * this.kind.height}px`
    // In the order of the list, in which the Tab key goes through them.
    const next = Math.min(...[...this.built.keys()].filter((other) => other > index))
    this.inner.insertBefore(element, this.built.get(next)?.element ?? null)
    this.built.set(index, { element, state: this.kind.stateOf(item, index) })
    return element
  }

  /** Scrolls just enough to show a row whole. */
  reveal(index: number): void {
    const { box, kind } = this
    const top = index * kind.height
    const bottom = top + kind.height - box.clientHeight
    if (top < box.scrollTop) box.scrollTop = top
    else if (bottom > box.scrollTop) box.scrollTop = bottom
    this.fill()
  }

  /** How many whole rows are in view, at least one. */
  get page(): number {
    return Math.max(1, Math.floor(this.box.clientHeight / this.kind.height) - 1)
  }

  private fill(): void {
    const { box, kind, built, items } = this
    const first = Math.max(0, Math.floor(box.scrollTop / kind.height) - OVERSCAN)
    const end = Math.ceil((box.scrollTop + box.clientHeight) / kind.height) + OVERSCAN
    const last = Math.min(items.length, end)
    for (const [index, { element }] of built) {
      // The row being worked in stays, however far it is scrolled away.
      if ((index >= first && index < last) || element.contains(document.activeElement)) continue
      built.delete(index)
      element.remove()
    }
    for (let index = first; index < last; index++) this.row(index)
  }
}
