/**
 * How often each symbol, that is each block, stands in a drawing. Blocks inside blocks count as often as
 * what holds them; each definition is looked at once, however many ways lead to it.
 */
import { NameFinder } from '../edit/neededNames.ts'
import { rootOf } from '../model/document.ts'
import { nameKey } from '../model/names.ts'
import { ShownContent } from '../model/shownContent.ts'
import type { Block, Document, Entity, InsertEntity } from '../model/types.ts'
import { csvText } from '../tables/csv.ts'
import type { Worksheet } from '../tables/xlsx.ts'

export interface CountRow {
  name: string
  count: number
  layers: string[]
  /** The definition that shows the symbol. */
  block: string
}

export interface SymbolCount {
  rows: CountRow[]
  total: number
  /** Blocks contain themselves in so many ways that not all were followed. */
  cut?: boolean
}

export interface CountOptions {
  /** What is counted; a whole space when absent. */
  entities?: readonly Entity[] | null
  /** Also counts the symbols inside other symbols. */
  nested?: boolean
  /** "Model" or the name of a layout. */
  space?: string
}

/** One INSERT that counts, and what it adds to: nothing itself, when it only holds others together. */
interface Placed {
  tally: Tally | null
  cells: number
  /** What is counted inside it. */
  inner: Block | null
}

interface Tally {
  name: string
  count: number
  layers: Set<string>
  block: string
  hasPicture: boolean
}

/** Ways through blocks that contain themselves; there can be more than anyone could wait for. */
const MOST_WAYS = 200_000

export function countSymbols(doc: Document, options: CountOptions = {}): SymbolCount {
  const { nested = false, space } = options
  const entities = options.entities ?? spaceEntities(doc, space)
  const count = new Count(rootOf(doc), nested)
  count.add(count.placed(entities))

  const byName = new Intl.Collator(undefined, { numeric: true })
  const rows = [...count.tallies.values()]
    .map(({ name, count, layers, block }) => {
      const sorted = [...layers].sort((a, b) => a.localeCompare(b))
      return { name, count, layers: sorted, block }
    })
    .sort((a, b) => byName.compare(a.name, b.name))
  const total = rows.reduce((sum, row) => sum + row.count, 0)
  return { rows, total, ...(count.cut ? { cut: true } : {}) }
}

/** How many of them nobody sees, since their layers are off or frozen. */
export function countHiddenSymbols(
  doc: Document,
  entities: readonly Entity[],
  nested = false,
): number {
  const shown = new ShownContent(rootOf(doc))
  const hidden = entities.filter((entity) => entity.type === 'INSERT' && !shown.shows(entity))
  return hidden.length ? countSymbols(doc, { entities: hidden, nested }).total : 0
}

/** The model, or the layout of this name in any letter case; nothing when there is none. */
export function spaceEntities(doc: Document, space = 'model'): readonly Entity[] {
  const root = rootOf(doc)
  const wanted = nameKey(space)
  if (wanted === 'MODEL') return root.entities
  return root.layouts?.find(({ name }) => nameKey(name) === wanted)?.entities ?? []
}

class Count {
  readonly tallies = new Map<string, Tally>()
  cut = false
  private readonly blocks: NameFinder<Block>
  private readonly contents = new Map<Block, Placed[]>()
  private readonly nested: boolean

  constructor(doc: Document, nested: boolean) {
    this.blocks = new NameFinder(doc.blocks)
    this.nested = nested
  }

  /** The symbols among the entities; their rows are there from now on, still without a count. */
  placed(entities: readonly Entity[]): Placed[] {
    return entities.flatMap((entity) => {
      const symbol = entity.type === 'INSERT' ? this.symbolOf(entity) : null
      if (!symbol || entity.type !== 'INSERT') return []
      const { name, picture, inner } = symbol
      const tally = name ? this.tally(name, picture) : null
      tally?.layers.add(entity.layer || '0')
      const isSeenThrough = this.nested || !tally
      const times = cells(entity.cols) * cells(entity.rows)
      return [{ tally, cells: times, inner: isSeenThrough ? inner : null }]
    })
  }

  private symbolOf({ block: written }: InsertEntity) {
    if (!written) return null
    const [name, inner] = this.blocks.find(written) ?? [written, null]
    if (inner?.xref || inner?.xrefDep !== undefined) return null
    if (!name.startsWith('*')) return { name, picture: name, inner }
    // Anonymous: it only counts as an instance of a dynamic block, but the items of an array stand in one, too.
    if (!inner?.effectiveName) return /^\*U/i.test(name) ? { name: '', picture: '', inner } : null
    const dynamic = this.blocks.key(inner.effectiveName)
    return { name: dynamic ?? inner.effectiveName, picture: dynamic ?? name, inner }
  }

  private tally(name: string, block: string): Tally {
    const key = nameKey(name)
    const hasPicture = this.blocks.key(block) !== null
    const known = this.tallies.get(key)
    if (!known) {
      const tally = { name, count: 0, layers: new Set<string>(), block, hasPicture }
      this.tallies.set(key, tally)
      return tally
    }
    if (hasPicture && !known.hasPicture) Object.assign(known, { block, hasPicture })
    return known
  }

  /** Counts these and what is counted inside them. */
  add(top: readonly Placed[]): void {
    this.readContents(top)
    const order = this.withoutCycles()
    const times = new Map(order.map((block) => [block, 0]))
    this.follow(top, times)
    // Whatever holds a definition comes before it, so each is complete when its turn comes.
    for (const block of order.reverse()) {
      const outer = times.get(block) as number
      for (const { tally, cells, inner } of this.contents.get(block) as Placed[]) {
        if (tally) tally.count += cells * outer
        if (inner) times.set(inner, (times.get(inner) as number) + cells * outer)
      }
    }
  }

  /** Reads each definition once, in the order in which a walk through all of them meets it. */
  private readContents(top: readonly Placed[]): void {
    const waiting = [...top].reverse()
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { inner } = next
      if (!inner || this.contents.has(inner)) continue
      // The other looks of a dynamic block are in its definition, too.
      const placed = this.placed(inner.entities.filter(({ invisible }) => !invisible))
      this.contents.set(inner, placed)
      for (let i = placed.length - 1; i >= 0; i--) waiting.push(placed[i])
    }
  }

  /** The definitions that lead to no cycle, each after all that it holds. */
  private withoutCycles(): Block[] {
    const holders = new Map<Block, Block[]>()
    const missing = new Map<Block, number>()
    for (const [block, placed] of this.contents) {
      const held = new Set(placed.flatMap(({ inner }) => inner ?? []))
      missing.set(block, held.size)
      for (const inner of held) {
        const known = holders.get(inner)
        if (known) known.push(block)
        else holders.set(inner, [block])
      }
    }
    // The list grows while it is walked through.
    const order = [...missing].flatMap(([block, count]) => (count ? [] : [block]))
    for (const block of order) {
      for (const holder of holders.get(block) ?? []) {
        const left = (missing.get(holder) as number) - 1
        missing.set(holder, left)
        if (!left) order.push(holder)
      }
    }
    return order
  }

  /**
   * Goes every way through definitions that lead to a cycle, none twice along one way, and notes in
   * `times` how often the others stand there.
   */
  private follow(top: readonly Placed[], times: Map<Block, number>): void {
    const way = [{ placed: top, next: 0, outer: 1, name: '' }]
    const names = new Set<string>()
    let steps = 0
    for (let level = way.at(-1); level; level = way.at(-1)) {
      if (level.next === level.placed.length) {
        way.pop()
        names.delete(level.name)
        continue
      }
      const { tally, cells, inner } = level.placed[level.next++]
      const count = cells * level.outer
      if (tally) tally.count += count
      if (!inner) continue
      const known = times.get(inner)
      const name = nameKey(inner.name)
      if (known !== undefined) times.set(inner, known + count)
      else if (names.has(name)) continue
      else if (++steps > MOST_WAYS) this.cut = true
      else {
        names.add(name)
        way.push({ placed: this.contents.get(inner) ?? [], next: 0, outer: count, name })
      }
    }
  }
}

function cells(stored: number | undefined): number {
  return Math.max(1, Math.trunc(Number(stored)) || 1)
}

const HEADER = ['Symbol', 'Count', 'Layers']
const values = ({ name, count, layers }: CountRow) => [name, count, layers.join('; ')]

export function symcountCsv(rows: readonly CountRow[]): string {
  return csvText(HEADER, rows.map(values))
}

export function symcountSheet(rows: readonly CountRow[], total: number, title: string): Worksheet {
  return {
    name: 'Symbol count',
    colWidths: [36, 10, 36],
    boldRows: [0, 1],
    rows: [[title], HEADER, ...rows.map(values), ['Total', total]],
  }
}
