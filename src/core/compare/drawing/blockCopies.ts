/** The blocks that the objects of a compare drawing need, made to follow the colour and layer of who draws them. */
import { addBlock, addEntity, copyEntity } from '../../model/document.ts'
import { nameKey } from '../../model/names.ts'
import { ShownContent } from '../../model/shownContent.ts'
import type { Block, Document, Entity } from '../../model/types.ts'
import { partsOf } from '../../objects/entityNames.ts'

const ENTITIES_PER_STEP = 512

export class BlockCopies {
  private readonly target: Document
  /** What is drawn whole lies on one layer here, so that what others hide of it is left out. */
  private readonly shown: ReadonlyMap<string, Block>
  private readonly renamed: (name: string) => string
  private readonly taken: Set<string>
  private readonly names = new Map<string, string>()
  private readonly waiting: string[] = []

  /** Blocks keep their names but for those `taken`, and where a name comes a second time. */
  constructor(
    target: Document,
    source: Document,
    renamed: (name: string) => string,
    taken: Iterable<string> = [],
  ) {
    this.target = target
    this.shown = new ShownContent(source).doc.blocks
    this.renamed = renamed
    this.taken = new Set(Array.from(taken, nameKey))
  }

  /** Names the block that an entity draws as it is called here; it is copied with the next steps. */
  adopt(e: Entity): void {
    if ('block' in e) e.block = this.nameOf(e.block)
    for (const part of partsOf(e)) followHolder(part)
    leaveOutColours(e)
  }

  private nameOf(name: string): string {
    const known = this.names.get(name)
    if (known !== undefined) return known
    // Where less of a block shows, it is another one of its name.
    const own = this.shown.get(name)?.name ?? name
    const here = this.taken.has(nameKey(own)) ? this.renamed(own) : own
    this.taken.add(nameKey(own))
    this.names.set(name, here)
    this.waiting.push(name)
    return here
  }

  /** Copies what was named, and what that needs in turn. */
  *copySteps(): Generator<number | undefined, void, void> {
    let copied = 0
    for (let name = this.waiting.pop(); name !== undefined; name = this.waiting.pop()) {
      const block = this.shown.get(name)
      if (!block) continue
      const copy = addBlock(this.target, this.nameOf(name), block.base)
      for (const entity of block.entities) {
        const own = copyEntity(entity, 'parent')
        own.id = 0
        own.layer = '0'
        own.color = 0
        this.adopt(own)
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
