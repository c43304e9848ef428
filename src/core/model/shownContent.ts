/**
 * A drawing as one sees it. A layer that is off hides what lies on it; a frozen one also hides all that INSERTs on
 * it bring. Content of a block on layer "0" lies on the layer of its INSERT, through any number of blocks.
 *
 * Nobody means to pick or snap to what can't be seen, and a block with variants holds far more than it shows.
 */
import { getLayer } from './document.ts'
import { documentView } from './documentView.ts'
import type { AttributeText, Block, Document, Entity, InsertEntity, Layer } from './types.ts'

/** Whether what lies on the layer is hidden. */
export function hidesOwn(layer: Layer | null | undefined): boolean {
  return !!layer && (layer.frozen || layer.visible === false)
}

/** How much a layer shows. */
type Showing = 'all' | 'inserted' | 'nothing'

/** Follows the name of a block where it stands for what shows of it although its INSERT's layer is off. */
const INSERTED_OFF = '\0off'

const ATT_INVISIBLE = 1
const ATT_CONSTANT = 2

/** True until a layer is shown or hidden, or a block changes. */
export class ShownContent {
  /** The drawing with blocks that hold what they show; INSERTs in it are as `seen` has them. */
  readonly doc: Document
  private readonly whole: Document
  private readonly isFrozenHere: (layer: string) => boolean
  private readonly partly = new Map<string, boolean>()
  /** Blocks, and whether they show anything where their INSERT's layer is off. */
  private readonly others = new Map<string, boolean>()

  /** `isFrozenHere` tells the layers that are hidden only here. */
  constructor(doc: Document, isFrozenHere: (layer: string) => boolean = () => false) {
    this.whole = doc
    this.isFrozenHere = isFrozenHere
    this.doc = documentView(doc, { entities: doc.entities, blocks: new ShownBlocks(doc, this) })
  }

  /** Whether anything of an entity of the model or a sheet can be seen. */
  shows(e: Entity): boolean {
    return this.showsOn(e, this.showing(e.layer))
  }

  /** Whether anything of an attribute or of an entity in the block can be seen, after the INSERTs that lead there. */
  showsIn(insert: InsertEntity, ...path: readonly Entity[]): boolean {
    let around = this.showing(insert.layer)
    return path.every((e) => {
      const outside = around
      around = this.within(e, outside)
      return this.showsWithin(e, outside)
    })
  }

  /** An INSERT without the attributes that don't show, and with the block that does. */
  seen(e: InsertEntity): InsertEntity
  seen<Seen extends Entity>(e: Seen): Seen | InsertEntity
  seen(e: Entity): Entity {
    return e.type === 'INSERT' ? this.seenOn(e, this.showing(e.layer)) : e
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

  /** Whether an INSERT on a layer that is off brings anything that lies on others. */
  bringsOthers(insert: InsertEntity): boolean {
    return this.hasOthers(insert.attribs) || this.holdsOthers(insert.block)
  }

  private hasOthers(attributes: readonly AttributeText[] = []): boolean {
    return attributes.some((e) => !((e.attrib?.flags ?? 0) & ATT_INVISIBLE) && this.isOther(e))
  }

  /** Whether an entity brought by an INSERT lies on a layer of its own that shows. */
  private isOther(e: Entity): boolean {
    return !e.invisible && !isPrompt(e) && this.within(e, 'inserted') === 'all'
  }

  private holdsOthers(name: string): boolean {
    const reached = new Set([name])
    let holds = false
    // The set grows while it is gone through: by the blocks of INSERTs that are off, too.
    for (const block of reached) {
      const content = this.whole.blocks.get(block)?.entities
      holds =
        this.others.get(block) ??
        content?.some((e) => {
          if (this.isOther(e)) return true
          const isOff = !e.invisible && this.within(e, 'inserted') === 'inserted'
          if (!isOff || e.type !== 'INSERT') return false
          reached.add(e.block)
          return this.hasOthers(e.attribs)
        }) ??
        false
      if (holds) break
    }
    for (const block of holds ? [name] : reached) this.others.set(block, holds)
    return holds
  }

  /** What is left of a block's entities under an INSERT whose layer shows so much. */
  contentOf({ entities }: Block, around: Showing): Entity[] {
    let isWhole = true
    const left: Entity[] = []
    for (const e of entities) {
      const shown = this.showsWithin(e, around)
      const seen = shown && e.type === 'INSERT' ? this.seenOn(e, this.within(e, around)) : e
      if (shown) left.push(seen)
      if (!shown || seen !== e) isWhole = false
    }
    return isWhole ? entities : left
  }

  private showing(name: string): Showing {
    const layer = getLayer(this.whole, name)
    if (layer?.frozen || this.isFrozenHere(name)) return 'nothing'
    return layer?.visible === false ? 'inserted' : 'all'
  }

  private within({ layer }: Entity, around: Showing): Showing {
    return !layer || layer === '0' ? around : this.showing(layer)
  }

  private showsWithin(e: Entity, around: Showing): boolean {
    return this.showsOn(e, this.within(e, around))
  }

  private showsOn(e: Entity, layer: Showing): boolean {
    if (e.invisible || layer === 'nothing') return false
    return layer === 'all' || (e.type === 'INSERT' && this.bringsOthers(e))
  }

  private seenOn(e: InsertEntity, layer: Showing): InsertEntity {
    const isOff = layer === 'inserted'
    const attribs = e.attribs?.filter((attribute) => this.showsWithin(attribute, layer))
    if (!isOff && attribs?.length === e.attribs?.length) return e
    return { ...e, attribs, block: isOff ? e.block + INSERTED_OFF : e.block }
  }
}

/** The definition of an attribute stands for what each INSERT says there. */
const isPrompt = (e: Entity): boolean =>
  'attdef' in e && !!e.attdef && !(e.attdef.flags & ATT_CONSTANT)

/** A block of which everything shows stays the same object: what is known of it counts here too. */
class ShownBlocks extends Map<string, Block> {
  private readonly whole: Document
  private readonly shown: ShownContent
  private readonly known = {
    all: new WeakMap<Block, Block>(),
    inserted: new WeakMap<Block, Block>(),
  }

  constructor(whole: Document, shown: ShownContent) {
    super()
    this.whole = whole
    this.shown = shown
  }

  override has(name: string): boolean {
    return this.whole.blocks.has(ownName(name))
  }

  override get(name: string): Block | undefined {
    const block = this.whole.blocks.get(ownName(name))
    if (!block) return undefined
    const around = name.endsWith(INSERTED_OFF) ? 'inserted' : 'all'
    const known = this.known[around]
    let shown = known.get(block)
    if (!shown) {
      const entities = this.shown.contentOf(block, around)
      shown = entities === block.entities ? block : { ...block, entities }
      known.set(block, shown)
    }
    return shown
  }
}

function ownName(name: string): string {
  return name.endsWith(INSERTED_OFF) ? name.slice(0, -INSERTED_OFF.length) : name
}
