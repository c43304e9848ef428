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
  /** Blocks, and whether they show anything; under other names, where their INSERT's layer is off. */
  private readonly filled = new Map<string, boolean>()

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
    return this.brings(insert, 'inserted')
  }

  /** Whether anything that an INSERT brings can be seen while its own layer shows so much. */
  private brings({ attribs, block }: InsertEntity, layer: Showing): boolean {
    return this.hasSeen(attribs, layer) || this.isFilled(nameUnder(block, layer))
  }

  private hasSeen(attributes: readonly AttributeText[] = [], around: Showing): boolean {
    return attributes.some(
      (e) => e.text && !((e.attrib?.flags ?? 0) & ATT_INVISIBLE) && this.isSeen(e, around),
    )
  }

  private isSeen(e: Entity, around: Showing): boolean {
    return !e.invisible && !isPrompt(e) && this.within(e, around) === 'all'
  }

  private isFilled(name: string): boolean {
    // Asked of every INSERT.
    const known = this.filled.get(name)
    if (known !== undefined) return known
    const reached = new Set([name])
    let isFilled = false
    // The set grows while it is gone through.
    for (const block of reached) {
      isFilled = this.filled.get(block) ?? this.showsSome(block, reached)
      if (isFilled) break
    }
    for (const block of isFilled ? [name] : reached) this.filled.set(block, isFilled)
    return isFilled
  }

  /** Whether a block shows anything but for the blocks in it, which join those `reached`. */
  private showsSome(name: string, reached: Set<string>): boolean {
    const around = name.endsWith(INSERTED_OFF) ? 'inserted' : 'all'
    const content = this.whole.blocks.get(ownName(name))?.entities ?? []
    // No layer hides one that is empty, such as a reference that is missing.
    if (around === 'all' && content.every(isPrompt)) return true
    return content.some((e) => {
      if (e.type !== 'INSERT') return this.isSeen(e, around)
      const layer = this.within(e, around)
      if (e.invisible || layer === 'nothing') return false
      reached.add(nameUnder(e.block, layer))
      return this.hasSeen(e.attribs, layer)
    })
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
    return e.type === 'INSERT' ? this.brings(e, layer) : layer === 'all'
  }

  private seenOn(e: InsertEntity, layer: Showing): InsertEntity {
    const isOff = layer === 'inserted'
    const attribs = e.attribs?.filter((attribute) => this.showsWithin(attribute, layer))
    if (!isOff && attribs?.length === e.attribs?.length) return e
    return { ...e, attribs, block: nameUnder(e.block, layer) }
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

function nameUnder(block: string, layer: Showing): string {
  return layer === 'inserted' ? block + INSERTED_OFF : block
}

function ownName(name: string): string {
  return name.endsWith(INSERTED_OFF) ? name.slice(0, -INSERTED_OFF.length) : name
}
