/** Symbols out of drawing files, which may hold anything. */
import { ATT_INVISIBLE } from '../blocks/attributes.ts'
import { definitionsOf } from '../blocks/placedAttributes.ts'
import { blockNamed } from '../dimension/blockNames.ts'
import { parseDxfSteps, readDxfSteps } from '../dxf/read/readDxf.ts'
import { unwritable } from '../dxf/write/unwritable.ts'
import { explodedPieces, ownPiece } from '../edit/editCommands.ts'
import { moveFile } from '../edit/fragments.ts'
import { BlockWalker } from '../geometry/blockWalker.ts'
import { boxOrNull } from '../geometry/bounds.ts'
import { unionBox } from '../geometry/matrix.ts'
import { cloneEntity, newDocument } from '../model/document.ts'
import { CodedError } from '../model/errors.ts'
import { isSameName, nameKey } from '../model/names.ts'
import { drain, type Steps } from '../model/steps.ts'
import type {
  AttributeText,
  Block,
  Box,
  Document,
  Entity,
  InsertEntity,
  Point,
} from '../model/types.ts'
import { blockShownBy } from '../objects/entityNames.ts'
import { folderOf, joinRel } from '../xref/paths.ts'
import {
  cleanSymbolName,
  type LibrarySymbol,
  MAX_LIBRARY_SYMBOLS,
  MAX_SYMBOL_BYTES,
  MAX_SYMBOL_ENTITIES,
} from './symbol.ts'
import { SymbolWalker } from './symbolWalker.ts'

const refusal = (reason: string) => new CodedError(reason, 'BAD_SYMBOL')

/** Where a symbol is held: where its file says, at an origin that it is drawn around, or in its middle. */
function symbolBase(doc: Document, entities: readonly Entity[]): Point {
  const { insbase } = doc.header
  if (insbase) return { x: insbase.x, y: insbase.y }
  const walker = new SymbolWalker()
  let box: Box | null = null
  for (const entity of entities) box = unionBox(box, boxOrNull(entity, doc, walker))
  // The middle of half a symbol would be nowhere in particular.
  if (!box || walker.isSpent || walker.isClippingSpent) return { x: 0, y: 0 }
  const { minx, miny, maxx, maxy } = box
  if (minx <= 0 && miny <= 0 && maxx >= 0 && maxy >= 0) return { x: 0, y: 0 }
  return { x: minx + (maxx - minx) / 2, y: miny + (maxy - miny) / 2 }
}

/**
 * Without objects that no save can write, such as solids: a drawing that took them would be told to lose them. What
 * they show is taken as lines.
 */
function writable(doc: Document): Document {
  const kept = (entities: readonly Entity[]) =>
    entities.flatMap((e) => (e.type === 'PROXY' && unwritable(e, doc) !== null ? e.parts : e))
  const blocks = Array.from(doc.blocks, ([name, block]): [string, Block] => [
    name,
    { ...block, entities: kept(block.entities) },
  ])
  return { ...doc, entities: kept(doc.entities), blocks: new Map(blocks) }
}

/** The symbols of a drawing: what its model space shows, or each block of a library that has none. */
export function symbolsFromDoc(drawing: Document, file = 'Symbol.dxf'): LibrarySymbol[] {
  const doc = writable(drawing)
  const units = doc.units || 0
  const entities = doc.entities.filter(({ type }) => type !== 'VIEWPORT')
  if (entities.length > MAX_SYMBOL_ENTITIES) throw refusal('more than 20000 objects')
  const walker = new BlockWalker()
  const holdsAnything = (content: readonly Entity[]) =>
    content.some((e) => e.type !== 'INSERT' || !walker.isHollow(e, doc))
  const isDrawn = holdsAnything(entities)
  const name = cleanSymbolName(file)
  // Dimensions that it takes out of a block get blocks of their own.
  const own = isDrawn ? placedBlock(doc, entities, name) : null
  const blocks = new BlockSource(doc)
  const source = tablesOf(doc)
  const symbol = (name: string, base: Point, content: readonly Entity[]): LibrarySymbol => ({
    name,
    base,
    units,
    entities: content.map((entity) => cloneEntity(entity)),
    blocks: blocks.neededBy(content),
    paper: false,
    source,
  })
  if (own) return [symbol(own.name, own.base, own.entities)]
  if (isDrawn) return [symbol(name, symbolBase(doc, entities), entities)]
  return blocks
    .topLevel()
    .slice(0, MAX_LIBRARY_SYMBOLS)
    .filter((block) => holdsAnything(block.entities))
    .map((block) => symbol(block.name, baseOf(block), block.entities))
}

/**
 * Who makes a block of a symbol and saves it has a drawing of one INSERT. That means the block: one around it would be
 * another symbol of its name, and nobody could fill in its attributes.
 */
function placedBlock(doc: Document, entities: readonly Entity[], name: string): Block | null {
  const [only] = entities
  if (entities.length > 1 || only.type !== 'INSERT') return null
  const { p, sx, sy, rot, cols, rows, clip, attribs = [] } = only
  const own = blockNamed(doc, only.block)
  if (!own || own.xref || clip || cols > 1 || rows > 1) return null
  const { insbase = p } = doc.header
  const definitions = definitionsOf(attribs, own)
  const isAsDrawn = sx === 1 && sy === 1 && !rot && definitions.size === attribs.length
  if (isAsDrawn && isSameName(cleanSymbolName(own.name), name)) {
    const { x, y } = baseOf(own)
    return { ...own, base: { x: x + insbase.x - p.x, y: y + insbase.y - p.y } }
  }
  if (!attribs.length) return null
  // Otherwise it stays what the file shows, and asks for its texts again: those there are proposed.
  const asked = attribs.map((attribute): AttributeText => {
    const { attrib = { tag: '', flags: 0 }, ...text } = attribute
    const { prompt, flags } = definitions.get(attribute) ?? { prompt: '', flags: attrib.flags }
    // Each is hidden or shown by itself.
    const shown = (flags & ~ATT_INVISIBLE) | (attrib.flags & ATT_INVISIBLE)
    const attdef = { tag: attrib.tag, prompt, default: text.text, flags: shown }
    return { ...text, text: attrib.tag, attdef }
  })
  const parts = partsOf({ ...only, block: own.name, attribs: asked }, doc)
  return { name, base: insbase, entities: parts }
}

function partsOf(insert: InsertEntity, doc: Document): Entity[] {
  try {
    return explodedPieces(insert, doc)
  } catch {
    // It is stretched, and a part of it would lean.
    const { attribs = [], ...rest } = insert
    return [rest, ...attribs.map((text) => ownPiece(text, insert))]
  }
}

/** The symbols of a DXF file; at least one, or an error that says why there is none. */
export function symbolsFromDxf(src: string | Uint8Array, file?: string): LibrarySymbol[] {
  return drain(symbolsFromDxfSteps(src, file))
}

export function* symbolsFromDxfSteps(
  src: string | Uint8Array,
  file = 'Symbol.dxf',
): Steps<LibrarySymbol[]> {
  if (!src.length) throw refusal('empty file')
  if (src.length > MAX_SYMBOL_BYTES) throw refusal('file too large for a symbol')
  let doc: Document
  try {
    // A file says which code page its texts are in.
    doc = yield* typeof src === 'string' ? parseDxfSteps(src) : readDxfSteps(src)
  } catch (error) {
    throw refusal(`unreadable DXF (${error instanceof Error ? error.message : error})`)
  }
  if (doc.header.incomplete?.section) throw refusal('incomplete file')
  // The drawings that take them lie elsewhere.
  for (const { entities } of [doc, ...doc.blocks.values()]) {
    for (const entity of entities) moveFile(entity, (path) => joinRel(folderOf(file), path))
  }
  const symbols = symbolsFromDoc(doc, file)
  if (!symbols.length) throw refusal('no objects in the file')
  return symbols
}

const baseOf = ({ base }: Block): Point => ({ x: base?.x || 0, y: base?.y || 0 })

function tablesOf(doc: Document): Document {
  const { layers, linetypes, textStyles, dimStyles, mlineStyles } = doc
  return { ...newDocument(), layers, linetypes, textStyles, dimStyles, mlineStyles }
}

/** The blocks of a drawing, each copied once however many symbols need it. */
class BlockSource {
  private readonly doc: Document
  private readonly byName = new Map<string, [name: string, block: Block]>()
  private readonly references = new Map<Block, readonly string[]>()
  private readonly copies = new Map<Block, Block>()

  constructor(doc: Document) {
    this.doc = doc
    for (const entry of doc.blocks) {
      const folded = nameKey(entry[0])
      if (!this.byName.has(folded)) this.byName.set(folded, entry)
    }
  }

  /** The blocks that a person made and that no other one shows. */
  topLevel(): Block[] {
    const own = [...this.doc.blocks].filter(([name, { xref }]) => !/^[*$]/.test(name) && !xref)
    const nested = new Set(own.flatMap(([, block]) => this.shownBy(block)))
    // A set grows while it is walked through.
    for (const name of nested) {
      const found = this.byName.get(name)
      if (found) for (const inner of this.shownBy(found[1])) nested.add(inner)
    }
    return own.flatMap(([name, block]) => (nested.has(nameKey(name)) ? [] : [{ ...block, name }]))
  }

  /** Copies of all blocks that the entities show, those inside others after them. */
  neededBy(entities: readonly Entity[]): Map<string, Block> {
    const needed = new Map<string, Block>()
    const open = [...shownBlocks(entities)].reverse()
    for (let wanted = open.pop(); wanted !== undefined; wanted = open.pop()) {
      const found = this.byName.get(wanted)
      if (!found || found[1].xref || needed.has(found[0])) continue
      const [name, block] = found
      if (needed.size >= MAX_LIBRARY_SYMBOLS) throw refusal('too many nested blocks')
      needed.set(name, this.copyOf(block))
      for (const inner of [...this.shownBy(block)].reverse()) open.push(inner)
    }
    return needed
  }

  private shownBy(block: Block): readonly string[] {
    let names = this.references.get(block)
    if (!names) {
      names = [...shownBlocks(block.entities)]
      this.references.set(block, names)
    }
    return names
  }

  private copyOf(block: Block): Block {
    let copy = this.copies.get(block)
    if (!copy) {
      const entities = block.entities.map((entity) => cloneEntity(entity))
      copy = { ...block, base: baseOf(block), entities }
      this.copies.set(block, copy)
    }
    return copy
  }
}

/** By their keys. The picture of a dimension is a block, too. */
function shownBlocks(entities: readonly Entity[]): Set<string> {
  return new Set(entities.flatMap((entity) => blockShownBy(entity) ?? []).map(nameKey))
}
