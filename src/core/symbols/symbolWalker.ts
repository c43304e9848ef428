/** Walks the blocks of a symbol, of which a hostile file could make a picture that takes minutes. */
import { BlockWalker } from '../geometry/blockWalker.ts'
import type { Block, Entity } from '../model/types.ts'

/** About how many points may come from blocks that are shown more than once. */
const MAX_WEIGHT = 100_000

export class SymbolWalker extends BlockWalker {
  /** Something was left out because there is too much of it. */
  isSpent = false
  private left = MAX_WEIGHT
  private readonly weights = new Map<Block, number>()

  constructor() {
    super({ pieces: Infinity })
  }

  override enter(block: Block, cells = 1): number {
    const weight = this.weightOf(block)
    const affordable = this.left > 0 ? Math.max(1, Math.floor(this.left / weight)) : 0
    if (affordable < cells) {
      this.isSpent = true
      this.cut = true
    }
    const allowed = affordable && super.enter(block, Math.min(cells, affordable))
    this.left -= allowed * weight
    return allowed
  }

  private weightOf(block: Block): number {
    let weight = this.weights.get(block)
    if (weight === undefined) {
      weight = block.entities.reduce((sum, entity) => sum + pointCount(entity), 1)
      this.weights.set(block, weight)
    }
    return weight
  }
}

/** About how many points an entity is drawn with. */
export function pointCount(entity: Entity): number {
  switch (entity.type) {
    case 'LWPOLYLINE':
      return entity.vertices.length
    case 'SPLINE':
      return 16 * (entity.ctrl.length + entity.fit.length)
    case 'HATCH':
      return entity.loops.reduce((sum, loop) => sum + (loop.pts ?? loop.segs).length, 1)
    case 'MLINE':
      return 2 * entity.verts.length
    default:
      return 4
  }
}
