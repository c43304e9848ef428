/**
 * A drawing as one sees it: its blocks without what is invisible or on a hidden layer. Nobody means to
 * pick or snap to what can't be seen, and a block with variants holds far more than it shows.
 */
import { vpFrozen } from '../layouts/frozenLayers.ts'
import { getLayer } from '../model/document.ts'
import { documentView } from '../model/documentView.ts'
import type { Block, Document, Entity } from '../model/types.ts'

type HiddenTest = (e: Entity) => boolean

/** Content on layer "0" shows with the INSERT that brings it. */
function hiddenInBlocks(doc: Document, frozen: readonly string[]): HiddenTest {
  return (e) => {
    if (e.invisible) return true
    if (!e.layer || e.layer === '0') return false
    const layer = getLayer(doc, e.layer)
    if (layer && (layer.frozen || layer.visible === false)) return true
    return frozen.length > 0 && vpFrozen({ frozen }, e.layer)
  }
}

/** True until a layer is shown or hidden, or a block changes. `frozen` are layers hidden only here. */
export class ShownContent {
  readonly doc: Document
  private readonly whole: Document
  private readonly isHidden: HiddenTest
  private readonly partly = new Map<string, boolean>()

  constructor(doc: Document, frozen: readonly string[] = []) {
    this.whole = doc
    this.isHidden = hiddenInBlocks(doc, frozen)
    const blocks = new ShownBlocks(doc, this.isHidden)
    this.doc = documentView(doc, { entities: doc.entities, blocks })
  }

  /** An INSERT without the attributes that don't show. */
  withoutHidden(e: Entity): Entity {
    if (e.type !== 'INSERT' || !e.attribs) return e
    return { ...e, attribs: e.attribs.filter((attribute) => !this.isHidden(attribute)) }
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
  private readonly isHidden: HiddenTest
  private readonly shown = new WeakMap<Block, Block>()

  constructor(whole: Document, isHidden: HiddenTest) {
    super()
    this.whole = whole
    this.isHidden = isHidden
  }

  override has(name: string): boolean {
    return this.whole.blocks.has(name)
  }

  override get(name: string): Block | undefined {
    const block = this.whole.blocks.get(name)
    if (!block) return undefined
    let shown = this.shown.get(block)
    if (!shown) {
      const entities = block.entities.filter((e) => !this.isHidden(e))
      shown = entities.length < block.entities.length ? { ...block, entities } : block
      this.shown.set(block, shown)
    }
    return shown
  }
}
