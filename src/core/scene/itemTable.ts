/**
 * The items of a scene by their place in the drawing order, and beside them, in columns of plain
 * numbers, what a frame looks at first: what an item is, its box and its style. A frame of everything
 * so reads through a million items in a few milliseconds and touches only the records of those it draws.
 * Most outlines and texts of a large drawing are never drawn one by one: a `Leaf` stands for each until
 * somebody asks for the item.
 */
import { isSomewhere, NOWHERE } from '../geometry/boxes.ts'
import type { Placement } from '../geometry/outlines/pen.ts'
import type { Steps } from '../model/steps.ts'
import type { Box, Entity } from '../model/types.ts'
import type { ResolvedStyle, SceneItem } from './sceneItems.ts'

/** What an item is to the drawer; finer than its kind where that spares a look at the item itself. */
export const Row = {
  none: 0,
  path: 1,
  strokeText: 2,
  endless: 3,
  fill: 4,
  pattern: 5,
  point: 6,
  image: 7,
  text: 8,
  wipeout: 9,
  clipFrame: 10,
  label: 11,
} as const

/** Whether what is drawn before it can't be seen there. */
export function hides(row: number): boolean {
  return row === Row.fill || row === Row.image || row === Row.wipeout
}

function rowOf(item: SceneItem): number {
  switch (item.kind) {
    case 'path':
      if (item.inf) return Row.endless
      if (item.strokeText) return Row.strokeText
      return Row.path
    case 'hatch':
      return !item.solid && item.lines?.length ? Row.pattern : Row.fill
    case 'text':
      return item.names ? Row.label : Row.text
    default:
      return Row[item.kind]
  }
}

export const PAGE_BITS = 12
export const PAGE_SIZE = 1 << PAGE_BITS
export const PAGE_MASK = PAGE_SIZE - 1

const SAMPLED = 10_000

/** Pages, because a column that has to grow would stop the window while it is copied. */
class Page {
  readonly rows = new Uint8Array(PAGE_SIZE)
  /** minx, miny, maxx, maxy; endless where an item has no box. */
  readonly boxes = new Float64Array(4 * PAGE_SIZE)
  readonly styles = new Uint32Array(PAGE_SIZE)
}

/**
 * What an outline or a text is made from once it is wanted, in the style that the table has for it. An
 * entity of the drawing itself stands in the table as it is, in the place of each of its items.
 */
export class Leaf {
  readonly entity: Entity
  readonly placement: Placement
  readonly id: number

  constructor(entity: Entity, placement: Placement, id: number) {
    this.entity = entity
    this.placement = placement
    this.id = id
  }
}

type Entry = SceneItem | Leaf | Entity

/** Its type is left to the compiler, which so notices when an entity has such a property, too. */
const isMade = (entry: Entry) => 'bbox' in entry

const LISTED_PER_STEP = 1 << 16

export interface ItemMaker {
  itemOf(leaf: Leaf, style: ResolvedStyle): SceneItem
  /** All items of an entity of the drawing. */
  itemsOf(entity: Entity): readonly SceneItem[]
}

export class ItemTable {
  /** How many items were made from their leaves so far: makes long work pause in time. */
  made = 0
  /** Null where an item was erased. */
  private readonly entries: (Entry | null)[]
  private readonly maker: ItemMaker
  readonly pages: Page[] = []
  readonly styles: ResolvedStyle[] = []
  private readonly styleNumbers = new Map<ResolvedStyle, number>()
  private lastStyle: ResolvedStyle | null = null
  private lastNumber = 0
  private every: Uint32Array | null = null

  /** Takes over a list that may still grow: each new item is then `set` in its place. */
  constructor(items: SceneItem[], maker: ItemMaker) {
    this.entries = items
    this.maker = maker
  }

  /** How many places there are, those of erased items included. */
  get length(): number {
    return this.entries.length
  }

  /** Null where an item was erased, or was too small to outlast the rounding after a move. */
  itemAt(place: number): SceneItem | null {
    const entry = this.entries[place]
    if (!entry) return entry
    if (isMade(entry)) {
      entry.pos = place
      return entry
    }
    if (entry instanceof Leaf)
      return this.keep(place, this.maker.itemOf(entry, this.styleAt(place)))
    let first = place
    while (this.entries[first - 1] === entry) first--
    const items = this.maker.itemsOf(entry)
    for (let at = first; this.entries[at] === entry; at++) {
      const item = items[at - first]
      if (item) this.keep(at, item)
      else this.clear(at)
    }
    return this.entries[place] as SceneItem | null
  }

  private keep(place: number, item: SceneItem): SceneItem {
    item.pos = place
    item.style = this.styleAt(place)
    this.entries[place] = item
    this.made++
    return item
  }

  private styleAt(place: number): ResolvedStyle {
    return this.styles[this.pages[place >> PAGE_BITS].styles[place & PAGE_MASK]]
  }

  /** The items at these places as they are now, for long work beside which the drawing may change. */
  *list(places: Uint32Array): Steps<ItemList> {
    const entries = new Array<Entry | null>(places.length)
    const numbers = new Uint32Array(places.length)
    const styles = new Uint32Array(places.length)
    for (let i = 0; i < places.length; i++) {
      if (i % LISTED_PER_STEP === LISTED_PER_STEP - 1) yield
      const place = places[i]
      const entry = this.entries[place]
      entries[i] = entry
      styles[i] = this.pages[place >> PAGE_BITS].styles[place & PAGE_MASK]
      // Only an entity stands in several places. Asking a million entries what they are would hold the window.
      while (entry && this.entries[place - numbers[i] - 1] === entry) numbers[i]++
    }
    return new ItemList(entries, numbers, (i) => this.styles[styles[i]], this.maker)
  }

  /** The top-level entity that the item comes from. */
  idAt(place: number): number | undefined {
    return this.entries[place]?.id
  }

  /** Takes a leaf in, at the end, for an item with this box: minx, miny, maxx, maxy. */
  putOff(leaf: Leaf | Entity, row: number, style: ResolvedStyle, box: Float64Array): void {
    const place = this.entries.push(leaf) - 1
    const page = this.pageOf(place)
    const at = place & PAGE_MASK
    if (page.rows[at] === Row.none) this.every = null
    page.rows[at] = row
    page.styles[at] = this.numberOf(style)
    for (let side = 0; side < 4; side++) page.boxes[4 * at + side] = box[side]
  }

  /** Fills the columns for an item that is in the list already; null for one that was put off. */
  enter(place: number): SceneItem | null {
    const entry = this.entries[place]
    if (!entry || !isMade(entry)) return null
    this.set(place, entry)
    return entry
  }

  private pageOf(place: number): Page {
    const number = place >> PAGE_BITS
    while (this.pages.length <= number) this.pages.push(new Page())
    return this.pages[number]
  }

  /** Whether an item touches or crosses an edge of the box. */
  reachesEdge(place: number, { minx, miny, maxx, maxy }: Box): boolean {
    const { boxes } = this.pages[place >> PAGE_BITS]
    const side = 4 * (place & PAGE_MASK)
    return (
      boxes[side] <= minx ||
      boxes[side + 1] <= miny ||
      boxes[side + 2] >= maxx ||
      boxes[side + 3] >= maxy
    )
  }

  /** True on what stands in for something that can't be shown. */
  isPlaceholder(place: number): boolean {
    const entry = this.entries[place]
    return !!entry && isMade(entry) && !!entry.ui
  }

  set(place: number, item: SceneItem): void {
    item.pos = place
    this.entries[place] = item
    const page = this.pageOf(place)
    const at = place & PAGE_MASK
    if (page.rows[at] === Row.none) this.every = null
    page.rows[at] = rowOf(item)
    page.styles[at] = this.numberOf(item.style)
    const { bbox } = item
    page.boxes[4 * at] = bbox ? bbox.minx : -Infinity
    page.boxes[4 * at + 1] = bbox ? bbox.miny : -Infinity
    page.boxes[4 * at + 2] = bbox ? bbox.maxx : Infinity
    page.boxes[4 * at + 3] = bbox ? bbox.maxy : Infinity
  }

  private numberOf(style: ResolvedStyle): number {
    if (style === this.lastStyle) return this.lastNumber
    let number = this.styleNumbers.get(style)
    if (number === undefined) {
      number = this.styles.length
      this.styles.push(style)
      this.styleNumbers.set(style, number)
    }
    this.lastStyle = style
    this.lastNumber = number
    return number
  }

  /** The longer side of an item's box, on average over a sample of those that have one. */
  meanSize(): number {
    let sum = 0
    let count = 0
    const step = Math.ceil(this.length / SAMPLED) || 1
    for (let place = 0; place < this.length; place += step) {
      const { boxes } = this.pages[place >> PAGE_BITS]
      const side = 4 * (place & PAGE_MASK)
      const size = Math.max(boxes[side + 2] - boxes[side], boxes[side + 3] - boxes[side + 1])
      // Neither endless nor damaged.
      if (!(size < NOWHERE)) continue
      sum += size
      count++
    }
    return Number.isFinite(sum) ? sum / Math.max(1, count) : 0
  }

  rowAt(place: number): number {
    return this.pages[place >> PAGE_BITS].rows[place & PAGE_MASK]
  }

  /** Puts a moved entity in the place of its items, from `first` on, and answers where they end. */
  move(first: number, entity: Entity, dx: number, dy: number): number {
    let place = first
    for (; this.entries[place]?.id === entity.id; place++) {
      this.entries[place] = entity
      const { boxes } = this.pages[place >> PAGE_BITS]
      const side = 4 * (place & PAGE_MASK)
      boxes[side] += dx
      boxes[side + 1] += dy
      boxes[side + 2] += dx
      boxes[side + 3] += dy
    }
    return place
  }

  clear(place: number): void {
    this.entries[place] = null
    this.every = null
    this.pages[place >> PAGE_BITS].rows[place & PAGE_MASK] = Row.none
  }

  /**
   * Keeps the items at the first `length` of these places, in their order; `order` has room for all. Answers where each
   * item went.
   */
  arrange(order: Uint32Array, length: number): Uint32Array {
    const { entries, pages } = this
    const spare = entries.length
    const places = new Uint32Array(spare).fill(spare)
    for (let to = 0; to < length; to++) places[order[to]] = to
    for (let from = 0, to = length; from < spare; from++) {
      if (places[from] < spare) continue
      order[to++] = from
      // Whoever still looks for it is led to the first item, and sees that this lies elsewhere.
      places[from] = 0
    }
    // In place, round in circles: for new pages to a million items the browser would clear up all its memory.
    for (let first = 0; first < spare; first++) {
      if (order[first] === first) continue
      this.copy(first, spare)
      let to = first
      for (let from = order[to]; from !== first; from = order[to]) {
        this.copy(from, to)
        order[to] = to
        to = from
      }
      this.copy(spare, to)
      order[to] = to
    }
    entries.length = length
    pages.length = Math.ceil(length / PAGE_SIZE)
    pages.at(-1)?.rows.fill(Row.none, ((length - 1) & PAGE_MASK) + 1)
    this.every = null
    return places
  }

  private copy(from: number, to: number): void {
    this.entries[to] = this.entries[from]
    const source = this.pages[from >> PAGE_BITS]
    const page = this.pageOf(to)
    const place = from & PAGE_MASK
    const at = to & PAGE_MASK
    page.rows[at] = source.rows[place]
    page.styles[at] = source.styles[place]
    for (let side = 0; side < 4; side++) page.boxes[4 * at + side] = source.boxes[4 * place + side]
  }

  /**
   * The box of all that has one, but for what is damaged and for the places that are left out; of some pages where
   * they are given.
   */
  extents(isLeftOut?: (place: number) => boolean, first = 0, end = this.pages.length): Box | null {
    let minx = Infinity
    let miny = Infinity
    let maxx = -Infinity
    let maxy = -Infinity
    for (let number = first; number < end; number++) {
      const { rows, boxes } = this.pages[number]
      for (let at = 0; at < PAGE_SIZE; at++) {
        if (rows[at] === Row.none || rows[at] === Row.endless) continue
        if (isLeftOut?.((number << PAGE_BITS) + at)) continue
        if (boxes[4 * at] < minx) minx = boxes[4 * at]
        if (boxes[4 * at + 1] < miny) miny = boxes[4 * at + 1]
        if (boxes[4 * at + 2] > maxx) maxx = boxes[4 * at + 2]
        if (boxes[4 * at + 3] > maxy) maxy = boxes[4 * at + 3]
      }
    }
    if (minx > maxx) return null
    const box = { minx, miny, maxx, maxy }
    if (isSomewhere(box)) return box
    return this.extents((place) => isLeftOut?.(place) || !this.isSomewhere(place), first, end)
  }

  private isSomewhere(place: number): boolean {
    const { boxes } = this.pages[place >> PAGE_BITS]
    const side = 4 * (place & PAGE_MASK)
    return isSomewhere({
      minx: boxes[side],
      miny: boxes[side + 1],
      maxx: boxes[side + 2],
      maxy: boxes[side + 3],
    })
  }

  /** The places of all items. Only to be read: kept until an item comes or goes. */
  *all(): Steps<Uint32Array> {
    if (this.every) return this.every
    const places = new Uint32Array(this.entries.length)
    let found = 0
    for (let number = 0; number < this.pages.length; number++) {
      found = listRows(this.pages[number].rows, number << PAGE_BITS, places, found)
      yield
    }
    this.every = places.subarray(0, found)
    return this.every
  }

  /** The places whose items touch the box, in drawing order. */
  *within({ minx, miny, maxx, maxy }: Box): Steps<Uint32Array> {
    const places = new Uint32Array(this.entries.length)
    let found = 0
    for (let number = 0; number < this.pages.length; number++) {
      const { rows, boxes } = this.pages[number]
      const first = number << PAGE_BITS
      for (let at = 0; at < PAGE_SIZE; at++) {
        const side = 4 * at
        if (
          rows[at] !== Row.none &&
          boxes[side] <= maxx &&
          boxes[side + 2] >= minx &&
          boxes[side + 1] <= maxy &&
          boxes[side + 3] >= miny
        ) {
          places[found++] = first + at
        }
      }
      yield
    }
    return places.subarray(0, found)
  }
}

/** A function of its own: called for page after page, it soon runs compiled. */
function listRows(rows: Uint8Array, first: number, places: Uint32Array, from: number): number {
  let found = from
  for (let at = 0; at < rows.length; at++) {
    if (rows[at] !== Row.none) places[found++] = first + at
  }
  return found
}

/**
 * Items in drawing order for a reader who goes through all of them once, such as an export. What no frame
 * ever needed is made when its turn comes and then forgotten: all of a large drawing would fill the memory.
 */
export class ItemList {
  readonly length: number
  private readonly entries: readonly (Entry | null)[]
  /** Which of its entity's items each one is. */
  private readonly numbers: Uint32Array
  private readonly styleOf: (i: number) => ResolvedStyle
  private readonly maker: ItemMaker
  private last: { entity: Entity; items: readonly SceneItem[] } | null = null

  constructor(
    entries: readonly (Entry | null)[],
    numbers: Uint32Array,
    styleOf: (i: number) => ResolvedStyle,
    maker: ItemMaker,
  ) {
    this.length = entries.length
    this.entries = entries
    this.numbers = numbers
    this.styleOf = styleOf
    this.maker = maker
  }

  /** Null for an item that turns out to show nothing. */
  at(i: number): SceneItem | null {
    const entry = this.entries[i]
    if (!entry || isMade(entry)) return entry
    const style = this.styleOf(i)
    if (entry instanceof Leaf) return this.maker.itemOf(entry, style)
    if (this.last?.entity !== entry) {
      this.last = { entity: entry, items: this.maker.itemsOf(entry) }
    }
    const item = this.last.items[this.numbers[i]]
    return item ? Object.assign(item, { style }) : null
  }
}
