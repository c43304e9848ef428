/**
 * A drawing as one sees it: its blocks without what is invisible or on a hidden layer. Nobody means to
 * pick or snap to what can't be seen, and a block with variants holds far more than it shows.
 */
import { getLayer } from '../model/document.ts'
import { documentView } from '../model/documentView.ts'
import type { Block, Document, Entity } from '../model/types.ts'

/** Content on layer "0" shows with the INSERT that brings it. */
function isHiddenInBlock(doc: Document, e: Entity): boolean {
  if (e.invisible) return true
  const layer = !e.layer || e.layer === '0' ? null : getLayer(doc, e.layer)
  return layer !== null && (layer.frozen || layer.visible === false)
}

/** True until a layer is shown or hidden, or a block changes. */
export class ShownContent {
  readonly doc: Document
  private readonly whole: Document
  private readonly partly = new Map<string, boolean>()

  constructor(doc: Document) {
    this.whole = doc
    this.doc = documentView(doc, { entities: doc.entities, blocks: new ShownBlocks(doc) })
  }

  /** An INSERT without the attributes that don't show. */
  withoutHidden(e: Entity): Entity {
    if (e.type !== 'INSERT' || !e.attribs) return e
    return {
      ...e,
      attribs: e.attribs.filter((attribute) => !isHiddenInBlock(this.whole, attribute)),
    }
  }

  /** Whether a block shows less than it holds, at any depth. */
  hidesPartOf(name: string): boolean {
    const known = this.partly.get(name)
    if (known !== undefined) return known
    // Also ends a block inside itself.
    this.partly.set(name, false)
    const block = this.doc.blocks.get(name)
    const hides =
      block !== this.whole.blocks.get(name) ||
      block?.entities.some((e) => e.type === 'INSERT' && this.hidesPartOf(e.block)) === true
    this.partly.set(name, hides)
    return hides
  }
}

/** A block of which everything shows stays the same object: what is known of it counts here too. */
class ShownBlocks extends Map<string, Block> {
  private readonly whole: Document
  private readonly shown = new WeakMap<Block, Block>()

  constructor(whole: Document) {
    super()
    this.whole = whole
  }

  override has(name: string): boolean {
    return this.whole.blocks.has(name)
  }

  override get(name: string): Block | undefined {
    const block = this.whole.blocks.get(name)
    if (!block) return undefined
    let shown = this.shown.get(block)
    if (!shown) {
      const entities = block.entities.filter((e) => !isHiddenInBlock(this.whole, e))
      shown = entities.length < block.entities.length ? { ...block, entities } : block
      this.shown.set(block, shown)
    }
    return shown
  }
}
