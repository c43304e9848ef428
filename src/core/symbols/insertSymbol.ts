/** Puts a symbol into a drawing: as a block, defined once, and one INSERT of it. */
import { type AttributeValues, instantiate } from '../blocks/attributes.ts'
import { blocksLeadingTo } from '../blocks/nesting.ts'
import { addMissingTables, adoptMlineStyle, Needs } from '../edit/neededNames.ts'
import { cloneEntity, newDocument } from '../model/document.ts'
import type { HeadOptions } from '../model/entities.ts'
import { nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import type { Block, Entity, InsertEntity, Point } from '../model/types.ts'
import { blockShownBy, type NewNames, rename } from '../objects/entityNames.ts'
import type { LibrarySymbol } from './symbol.ts'

export interface InsertSymbolOptions extends HeadOptions {
  /** Degrees. */
  rot?: number
  scale?: number
  values?: AttributeValues
}

/** Inserts the symbol with its base at `p`, as one undo step. */
export function insertSymbol(
  s: Session,
  symbol: LibrarySymbol,
  p: Point,
  { rot = 0, scale = 1, values, ...properties }: InsertSymbolOptions = {},
): { insert: InsertEntity; block: string } {
  return s.transact('Insert symbol', (tx) => {
    const block = new SymbolBlocks(tx, symbol).define()
    const options = { ...properties, sx: scale, sy: scale, rot, values }
    return { insert: tx.add(instantiate(block, p, options)), block: block.name }
  })
}

/** A name that a block may have, as near to this one as can be. */
function safeName(name: string): string {
  const allowed = name.replace(/[<>/\\:;?*|,="`]/g, '-')
  return allowed.slice(0, 200).trim() || 'Symbol'
}

/** The definitions that a symbol needs in a drawing. One that the drawing has already is used again. */
class SymbolBlocks {
  private readonly tx: Tx
  private readonly symbol: LibrarySymbol
  /** The drawing's block names by their keys. */
  private readonly taken: Map<string, string>
  /** Blocks that show the one being edited: none of them can go into it. */
  private readonly closed: ReadonlySet<string>
  private readonly layerNames: ReadonlyMap<string, string>
  private readonly nested: ReadonlyMap<string, Block>
  /** By the key of the name in the symbol. */
  private readonly chosen = new Map<string, string>()
  /** What the names of the symbol are in the drawing. */
  private readonly names: NewNames = {
    layer: (name) => this.layerNames.get(name) ?? name,
    mlineStyle: (handle) => {
      const { source } = this.symbol
      return source ? adoptMlineStyle(this.tx, source, handle) : handle
    },
    block: (name) => this.chosen.get(nameKey(name)) ?? name,
  }

  constructor(tx: Tx, symbol: LibrarySymbol) {
    const { doc } = tx
    this.tx = tx
    this.symbol = symbol
    this.taken = new Map([...doc.blocks.keys()].map((name) => [nameKey(name), name]))
    this.closed = doc.blockEdit ? blocksLeadingTo(doc, doc.blockEdit.name) : new Set()
    this.nested = new Map(
      [...symbol.blocks].map(([name, block]) => [nameKey(name), { ...block, name }]),
    )
    this.layerNames = this.addTables()
  }

  define(): Block {
    const { name, base, entities } = this.symbol
    this.defineShownBy(entities)
    return this.put(name, { name, base, entities })
  }

  /** Layers and styles come along, so that the symbol looks as it does in its file. */
  private addTables(): ReadonlyMap<string, string> {
    const { source, blocks, entities } = this.symbol
    if (!source) return new Map()
    const needs = new Needs({ ...source, blocks })
    needs.visit(entities)
    const tables = newDocument()
    needs.copyTables(tables)
    return addMissingTables(this.tx, tables)
  }

  /** Children first: each definition names those that it shows as they are called here. */
  private defineShownBy(
    entities: readonly Entity[],
    within: ReadonlySet<string> = new Set(),
  ): void {
    for (const entity of entities) {
      const folded = nameKey(blockShownBy(entity) ?? '')
      const block = this.nested.get(folded)
      if (!block || this.chosen.has(folded) || within.has(folded)) continue
      this.defineShownBy(block.entities, new Set(within).add(folded))
      this.chosen.set(folded, this.put(block.name, block).name)
    }
  }

  private put(wanted: string, { base, entities, ...rest }: Block): Block {
    const copies = entities.map((entity) => rename(cloneEntity(entity), this.names))
    const block = { ...rest, base: { x: base.x || 0, y: base.y || 0 }, entities: copies }
    const safe = safeName(wanted)
    for (let number = 1; ; number++) {
      const name = number > 1 ? `${safe} (${number})` : safe
      const folded = nameKey(name)
      const existing = this.taken.get(folded)
      if (existing === undefined) {
        const added = { ...block, name }
        this.taken.set(folded, name)
        this.tx.block(name, added)
        return added
      }
      const known = this.tx.doc.blocks.get(existing)
      const isSame = isEqual([known?.base, known?.entities], [block.base, copies])
      if (known && isSame && !this.closed.has(folded)) return { ...known, name: existing }
    }
  }
}

/** Whether two pieces of drawing data say the same. Their ids and the order of their fields say nothing. */
function isEqual(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  const fields = (value: object) => value as Record<string, unknown>
  for (const key of new Set([...Object.keys(one), ...Object.keys(other)])) {
    if (key !== 'id' && !isEqual(fields(one)[key], fields(other)[key])) return false
  }
  return true
}
