/** The box of an INSERT whose block is so large that it is boxed a part at a time. */
import { MAX_PIECES } from '../geometry/blockWalker.ts'
import { bboxOf } from '../geometry/bounds.ts'
import { clipOn } from '../geometry/clip/clipPolygon.ts'
import { unionBox } from '../geometry/matrix.ts'
import type { Steps } from '../model/steps.ts'
import type { Block, Box, Document, Entity, InsertEntity } from '../model/types.ts'

/** Block entities boxed between two pauses. */
export const BOX_CHUNK = 2000
const MAX_DEPTH = 64

/** How much of large blocks is boxed for all INSERTs together: a few kilobytes can hold thousands of them. */
export class BoxAllowance {
  /** As much as a drawing shows of its blocks. */
  pieces = 2 * MAX_PIECES
}

/** The blocks of a drawing, some of them reduced to the part that is being boxed. */
class PartialBlocks extends Map<string, Block> {
  private readonly whole: ReadonlyMap<string, Block>

  constructor(whole: ReadonlyMap<string, Block>) {
    super()
    this.whole = whole
  }

  isPartial(name: string): boolean {
    return super.has(name)
  }

  override get(name: string): Block | undefined {
    return super.get(name) ?? this.whole.get(name)
  }

  override has(name: string): boolean {
    return super.has(name) || this.whole.has(name)
  }
}

/**
 * The same box as `bboxOf` gives, with pauses. Each part is the INSERT itself with a block that holds only
 * some of its entities; a nested block that is large is taken apart the same way. Without any allowance left it
 * is the box of the first part.
 */
export function* insertBoxSteps(
  insert: InsertEntity,
  doc: Document,
  leafCount: (block: string) => number,
  allowance = new BoxAllowance(),
): Steps<Box | null> {
  const blocks = new PartialBlocks(doc.blocks)
  const view: Document = { ...doc, blocks }
  let box: Box | null = null
  let budget = MAX_PIECES
  let isBegun = false

  function addPart(block: Block, name: string, entities: Entity[]): void {
    if (!entities.length) return
    isBegun = true
    blocks.set(name, { ...block, entities })
    box = unionBox(box, bboxOf(insert, view))
    blocks.delete(name)
  }

  function spend(work: number): void {
    budget -= work
    allowance.pieces -= work
  }

  function* walk(name: string, depth: number): Steps<void> {
    const block = doc.blocks.get(name)
    if (!block || depth > MAX_DEPTH || blocks.isPartial(name)) return
    let part: Entity[] = []
    let work = 0
    for (const entity of block.entities) {
      if (budget <= 0 || (isBegun && allowance.pieces <= 0)) return
      const isNested = entity.type === 'INSERT' && !clipOn(entity)
      const leaves = isNested ? leafCount(entity.block) : 1
      if (isNested && leaves > BOX_CHUNK) {
        blocks.set(name, { ...block, entities: [entity] })
        yield* walk(entity.block, depth + 1)
        blocks.delete(name)
        continue
      }
      part.push(entity)
      work += Math.max(1, leaves)
      if (work < BOX_CHUNK) continue
      addPart(block, name, part)
      spend(work)
      part = []
      work = 0
      yield
    }
    addPart(block, name, part)
    spend(work)
  }

  yield* walk(insert.block, 0)
  return box
}
