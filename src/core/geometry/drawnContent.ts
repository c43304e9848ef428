/**
 * What an entity that holds others is drawn from: every entity inside it, down through nested blocks,
 * with the matrix that places it. The entities themselves are neither copied nor transformed.
 */
import type {
  Block,
  DimensionEntity,
  Document,
  Entity,
  InsertEntity,
  Matrix,
} from '../model/types.ts'
import { type BlockWalker, InsertCells } from './blockWalker.ts'
import { clipOn } from './clip/clipPolygon.ts'
import { dimensionContent } from './dimensionContent.ts'
import { compose, translation } from './matrix.ts'

export interface ContentVisitor {
  doc: Document | null
  walker: BlockWalker
  /** A box rests on the corner cells of an array; everything else needs them all. */
  cells: 'all' | 'corners'
  /** Gets single entities, and INSERTs with a clip that is on: those are cut before they are placed. */
  visit(entity: Entity, matrix: Matrix): void
}

export type CompositeEntity = Extract<Entity, { type: 'INSERT' | 'DIMENSION' | 'PROXY' }>

export function isComposite(e: Entity): e is CompositeEntity {
  return e.type === 'INSERT' || e.type === 'DIMENSION' || e.type === 'PROXY'
}

export function visitContent(e: Entity, matrix: Matrix, visitor: ContentVisitor): void {
  switch (e.type) {
    case 'PROXY':
      for (const part of e.parts) visitContent(part, matrix, visitor)
      return
    case 'DIMENSION':
      visitDimension(e, matrix, visitor)
      return
    case 'INSERT':
      if (clipOn(e)) visitor.visit(e, matrix)
      else
        visitCells(e, visitor, (block, cell) => visitBlock(block, compose(matrix, cell), visitor))
      return
    default:
      visitor.visit(e, matrix)
  }
}

/** Calls `place` for each cell of an INSERT that may be expanded, from inside its block. */
export function visitCells(
  insert: InsertEntity,
  { doc, walker, cells }: ContentVisitor,
  place: (block: Block, cell: Matrix) => void,
): void {
  const block = doc?.blocks.get(insert.block)
  if (!doc || !block || walker.isHollow(insert, doc)) return
  const array = new InsertCells(insert, block.base)
  const corners = cells === 'corners' ? array.corners() : null
  const allowed = walker.enter(block, corners?.length ?? array.count)
  if (!allowed) return
  for (let i = 0; i < allowed; i++) place(block, array.matrix(corners ? corners[i] : i))
  walker.leave()
}

/** Without what never shows, such as the other looks of a dynamic block. */
export function visitBlock(
  { entities }: Pick<Block, 'entities'>,
  matrix: Matrix,
  visitor: ContentVisitor,
): void {
  for (const entity of entities) if (!entity.invisible) visitContent(entity, matrix, visitor)
}

function visitDimension(e: DimensionEntity, matrix: Matrix, visitor: ContentVisitor): void {
  const { doc, walker } = visitor
  const block = doc?.blocks.get(e.block)
  if (!doc || !block || !walker.enter(block)) return
  const { entities, regenerated } = dimensionContent(e, doc)
  const { base } = block
  const placed =
    regenerated || (!base.x && !base.y) ? matrix : compose(matrix, translation(-base.x, -base.y))
  visitBlock({ entities }, placed, visitor)
  walker.leave()
}
