/** Puts a symbol into a drawing: as a block, defined once, and one INSERT of it. */
import { type AttributeValues, instantiate } from '../blocks/attributes.ts'
import { filesIn, freeBlockName, moveFile, pictureIn, unitScale } from '../edit/fragments.ts'
import { KnownBlocks } from '../edit/knownBlocks.ts'
import { addMissingTables, adoptMlineStyle, Needs } from '../edit/neededNames.ts'
import { keepLook, withUsedStyles } from '../edit/pastedDimensions.ts'
import { cloneEntity, newDocument, rootOf } from '../model/document.ts'
import type { HeadOptions } from '../model/entities.ts'
import { isSameName, nameKey } from '../model/names.ts'
import type { Session, Tx } from '../model/session.ts'
import { drain } from '../model/steps.ts'
import type { Block, InsertEntity, Point } from '../model/types.ts'
import { blockShownBy, type NewNames, rename } from '../objects/entityNames.ts'
import type { LibrarySymbol } from './symbol.ts'

export interface InsertSymbolOptions extends HeadOptions {
  /** Degrees. */
  rot?: number
  scale?: number
  values?: AttributeValues
  /** The file of the drawing, from whose folder its pictures count. */
  drawing?: string | null
}

export interface InsertedSymbol {
  insert: InsertEntity
  block: string
  /** The drawing has a different block of the symbol's name. */
  isRenamed: boolean
}

/** Inserts the symbol with its base at `p`, as one undo step. */
export function insertSymbol(
  s: Session,
  symbol: LibrarySymbol,
  p: Point,
  { rot = 0, scale = 1, values, drawing = null, ...properties }: InsertSymbolOptions = {},
): InsertedSymbol {
  return s.transact('Insert symbol', (tx) => {
    const { base, entities } = symbol
    const name = safeName(symbol.name)
    const block = new SymbolBlocks(tx, symbol, drawing).define({ name, base, entities })
    const options = { ...properties, sx: scale, sy: scale, rot, values }
    const isRenamed = !isSameName(block.name, name)
    return { insert: tx.add(instantiate(block, p, options)), block: block.name, isRenamed }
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
  private readonly drawing: string | null
  private readonly known: KnownBlocks
  /** The keys of the drawing's block names. */
  private readonly taken: Set<string>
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

  constructor(tx: Tx, symbol: LibrarySymbol, drawing: string | null) {
    const { doc } = tx
    this.tx = tx
    this.symbol = symbol
    this.drawing = drawing
    const source = { ...(symbol.source ?? newDocument()), blocks: symbol.blocks }
    this.known = new KnownBlocks(source, doc, { ...filesIn(doc, drawing), block: safeName })
    this.taken = new Set([...doc.blocks.keys()].map(nameKey))
    this.nested = new Map(
      [...symbol.blocks].map(([name, block]) => [nameKey(name), { ...block, name }]),
    )
    this.layerNames = this.addTables()
  }

  /** Layers and styles come along, so that the symbol looks as it does in its file. */
  private addTables(): ReadonlyMap<string, string> {
    const { source, blocks, entities } = this.symbol
    if (!source) return new Map()
    const needs = new Needs({ ...source, blocks })
    needs.visit(entities)
    const tables = newDocument()
    needs.copyTables(tables)
    const scale = unitScale(this.symbol.units, rootOf(this.tx.doc).units ?? 0)
    return addMissingTables(this.tx, withUsedStyles({ ...tables, blocks, entities }, scale))
  }

  /** The drawing's definition of a block of the symbol, or of the symbol itself, which is added when there is none. */
  define(
    { name: wanted, base, entities, ...rest }: Block,
    within: ReadonlySet<string> = new Set(),
  ): Block {
    const block = { ...rest, name: safeName(wanted), base: { x: base.x || 0, y: base.y || 0 } }
    const known = drain(this.known.find(wanted, { ...block, entities }))
    if (known !== null) return { ...this.tx.doc.blocks.get(known)!, name: known }
    // Children first: each definition names those that it shows as they are called here.
    for (const entity of entities) {
      const folded = nameKey(blockShownBy(entity) ?? '')
      const inner = this.nested.get(folded)
      if (!inner || this.chosen.has(folded) || within.has(folded)) continue
      this.chosen.set(folded, this.define(inner, new Set(within).add(folded)).name)
    }
    // Nobody named it, such as the picture of a dimension: it stays out of the lists of blocks.
    if (wanted.startsWith('*')) block.name = freeBlockName(this.tx.doc, wanted, this.taken)
    const stem = block.name
    for (let number = 2; this.taken.has(nameKey(block.name)); number++) {
      block.name = `${stem} (${number})`
    }
    const { source } = this.symbol
    const copies = entities.map((entity) => rename(cloneEntity(entity), this.names))
    for (const copy of copies) {
      moveFile(copy, (path) => pictureIn(this.tx.doc, this.drawing, path))
      if (source) keepLook(this.tx.doc, source, copy)
    }
    const added: Block = { ...block, entities: copies }
    this.taken.add(nameKey(added.name))
    this.tx.block(added.name, added)
    return added
  }
}
