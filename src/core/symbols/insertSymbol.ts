/** Puts a symbol into a drawing: as a block, defined once, and one INSERT of it. */
import { type AttributeValues, instantiate } from '../blocks/attributes.ts'
import { blocksLeadingTo } from '../blocks/nesting.ts'
import { fragmentDxf, readFragment } from '../edit/fragments.ts'
import { addMissingTables, adoptMlineStyle, Needs } from '../edit/neededNames.ts'
import { cloneEntity, newDocument, rootOf } from '../model/document.ts'
import { type HeadOptions, makeInsert } from '../model/entities.ts'
import { isEqual } from '../model/isEqual.ts'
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
    const others: Block[] = []
    let name = safe
    for (let number = 2; this.taken.has(nameKey(name)); number++) {
      const existing = this.taken.get(nameKey(name))!
      const known = this.tx.doc.blocks.get(existing)
      if (known && !known.xref && !this.closed.has(nameKey(name))) {
        others.push({ ...known, name: existing })
      }
      name = `${safe} (${number})`
    }
    const known =
      others.find((other) => isSame(other, block)) ??
      others.find((other) => this.isSameSaved(other, block))
    if (known) return known
    const added = { ...block, name }
    this.taken.set(nameKey(name), name)
    this.tx.block(name, added)
    return added
  }

  /** What a save changed about the one that is there makes no other symbol of it. */
  private isSameSaved(known: Block, block: Block): boolean {
    if (known.entities.length !== block.entities.length) return false
    const root = rootOf(this.tx.doc)
    const names = [known.name, '$NEW']
    const blocks = new Map(root.blocks).set('$NEW', { ...block, name: '$NEW' })
    const entities = names.map((name, id) => ({ ...makeInsert(name, block.base), id }))
    const saved = readFragment(fragmentDxf({ ...root, blocks, entities }, [0, 1]))
    const [before, now] = names.map((name) => saved?.blocks.get(name))
    return before !== undefined && now !== undefined && isSame(before, now)
  }
}

const isSame = (one: Block, other: Block): boolean =>
  isEqual([one.base, one.entities], [other.base, other.entities])
