/** The blocks that the objects of a compare drawing need, made to follow the colour and layer of who draws them. */
import { addBlock, addEntity, copyEntity } from '../../model/document.ts'
import { freeNames, nameKey } from '../../model/names.ts'
import { ShownContent } from '../../model/shownContent.ts'
import type { Block, Document, Entity } from '../../model/types.ts'
import { partsOf } from '../../objects/entityNames.ts'

const ENTITIES_PER_STEP = 512

export class BlockCopies {
  private readonly target: Document
  private readonly source: Document
  /** The keys of the names in the other drawing; empty where those of this one are kept. */
  private readonly taken: ReadonlySet<string>
  private readonly freeName: (wanted: string) => string
  private readonly names = new Map<string, string>()
  /** Blocks by their names here, and whether they belong to a reference. */
  private readonly waiting: [here: string, block: Block, isReferred: boolean][] = []
  /** A reference is one object, and drawn whole: the layers that are hidden in it have to be left out here. */
  private readonly seen: Document

  constructor(target: Document, source: Document, other: Document | null) {
    this.target = target
    this.source = source
    this.seen = new ShownContent(source).doc
    this.taken = new Set(Array.from(other?.blocks.keys() ?? [], nameKey))
    this.freeName = freeNames([...this.taken, ...source.blocks.keys()])
  }

  /** Names the block that an entity draws as it is called here; it is copied with the next steps. */
  adopt(e: Entity, isReferred = false): void {
    if ('block' in e) e.block = this.nameOf(e.block, isReferred)
    for (const part of partsOf(e)) followHolder(part)
    leaveOutColours(e)
  }

  private nameOf(name: string, isReferred: boolean): string {
    const known = this.names.get(name)
    if (known !== undefined) return known
    const block = this.source.blocks.get(name)
    // A block that shows only in part has a name that no file may have.
    const isTaken = this.taken.has(nameKey(name)) || (isReferred && !block)
    const here = isTaken ? this.freeName(`${name.replace('\0', '|')}|A`) : name
    this.names.set(name, here)
    const isInReference = isReferred || !!block?.xref
    const content = isInReference ? this.seen.blocks.get(name) : block
    if (content) this.waiting.push([here, content, isInReference])
    return here
  }

  /** Copies what was named, and what that needs in turn. */
  *copySteps(): Generator<number | undefined, void, void> {
    let copied = 0
    for (let next = this.waiting.pop(); next; next = this.waiting.pop()) {
      const [here, block, isReferred] = next
      const copy = addBlock(this.target, here, block.base)
      for (const entity of block.entities) {
        const own = copyEntity(entity, 'parent')
        own.id = 0
        own.layer = '0'
        own.color = 0
        this.adopt(own, isReferred)
        addEntity(this.target, own, copy.entities)
        if (++copied % ENTITIES_PER_STEP === 0) yield
      }
    }
  }
}

/** Attributes and the parts of an object keep no look of their own: a red one would read as removed. */
function followHolder(part: Entity): void {
  leaveOutColours(part)
  part.layer = '0'
  part.color = 0
  part.linetype = 'BYBLOCK'
  part.lineweight = -2
}

/** A colour code, or any other one to be passed over. */
const CODE = /\\(?:([Cc])\s*[+-]?[\d.]*;?|.)/gs

/** Words and lines that an object colours by itself would tell of a change just as well. */
function leaveOutColours(e: Entity): void {
  if (e.type !== 'MTEXT' && e.type !== 'MLEADER') return
  e.text = e.text.replace(CODE, (code, colour) => (colour ? '' : code))
  if (e.type !== 'MLEADER') return
  delete e.textColor
  delete e.lineColor
  delete e.lineLineweight
}
