import type { Block, InsertEntity, Matrix } from '../model/types.ts'
import { compose, DEG, rotation, scaling, translation } from './matrix.ts'

/**
 * The matrix that places a block's content for an INSERT, from block to drawing coordinates. Of an
 * array it is the first cell's. A missing block counts as one based at the origin.
 */
export function insertMatrix(
  insert: Pick<InsertEntity, 'p' | 'rot' | 'sx' | 'sy'>,
  block?: Pick<Block, 'base'> | null,
): Matrix {
  const base = block?.base ?? { x: 0, y: 0 }
  const turned = compose(
    rotation((insert.rot ?? 0) * DEG),
    compose(scaling(insert.sx ?? 1, insert.sy ?? 1), translation(-base.x, -base.y)),
  )
  return compose(translation(insert.p.x, insert.p.y), turned)
}
