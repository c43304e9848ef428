/**
 * Walking into blocks without being led astray. A small file can hold a block that contains itself, or
 * an array of a billion cells; whoever expands INSERTs therefore asks a `BlockWalker` at every level,
 * which counts the pieces before they are made:
 *
 *     const walker = new BlockWalker()
 *
 *     function expand(insert: InsertEntity, outer: Matrix) {
 *       const block = doc.blocks.get(insert.block)
 *       if (!block) return
 *       const cells = new InsertCells(insert, block.base)
 *       const allowed = walker.enter(block, cells.count)
 *       if (!allowed) return
 *       for (let cell = 0; cell < allowed; cell++) {
 *         const matrix = compose(outer, cells.matrix(cell))
 *         for (const entity of block.entities) ... // an INSERT among them: expand(entity, matrix)
 *       }
 *       walker.leave()
 *     }
 *
 * Afterwards `walker.cut` tells whether anything was left out. One walker serves one piece of work: a
 * whole scene, or one entity that is boxed. DIMENSIONs hold a block too and enter it the same way.
 */
import type { Block, Document, InsertEntity, Matrix, Point } from '../model/types.ts'
import { DEG } from './matrix.ts'

export interface WalkLimits {
  /** How many blocks may lie inside one another. */
  depth?: number
  /** How many block entities may be visited in all. */
  pieces?: number
  /** How often something may be compared with an edge of a clip boundary. */
  comparisons?: number
}

const DEFAULT_DEPTH = 64
/** How deep blocks are looked into to see that they are hollow. */
const HOLLOW_DEPTH = 1000
/** More than any sound drawing holds, and still made within seconds. */
export const MAX_PIECES = 2_000_000
/** Made within half a second. */
const MAX_COMPARISONS = 50_000_000

export class BlockWalker {
  /** True once something was left out: a block inside itself, one too deep, or more than a budget allows. */
  cut = false
  private readonly path: Block[] = []
  /** For blocks that start with an INSERT: whether nothing is in them but other such blocks. */
  private hollow: Map<Block, boolean> | null = null
  private readonly maxDepth: number
  /** How many block entities were counted so far. */
  visited = 0
  private budget: number
  private comparisons: number

  constructor(limits: WalkLimits = {}) {
    this.maxDepth = limits.depth ?? DEFAULT_DEPTH
    this.budget = limits.pieces ?? MAX_PIECES
    this.comparisons = limits.comparisons ?? MAX_COMPARISONS
  }

  /** How many blocks the walk is inside of. */
  get depth(): number {
    return this.path.length
  }

  /** No budget is left for any further block. */
  get isExhausted(): boolean {
    return this.budget <= 0
  }

  /** Clips have taken all the work that they may: what they would still have to cut is left out. */
  get isClippingSpent(): boolean {
    return this.comparisons < 0
  }

  /** Counts comparisons with clip boundaries; false once there are too many. */
  compare(count: number): boolean {
    this.comparisons -= count
    if (this.comparisons >= 0) return true
    this.cut = true
    return false
  }

  /**
   * Goes into a block that stands `cells` times. Tells how many of them, from the first, may be
   * expanded; after 0 there is nothing to `leave`. One cell always fits while any budget is left, so
   * that a block larger than the whole budget still shows when it is used once.
   */
  enter(block: Block, cells = 1): number {
    if (this.budget <= 0 || this.path.length >= this.maxDepth || this.path.includes(block)) {
      this.cut = true
      return 0
    }
    const piecesPerCell = Math.max(1, block.entities.length)
    const allowed = Math.min(cells, Math.max(1, Math.floor(this.budget / piecesPerCell)))
    if (allowed < cells) this.cut = true
    this.budget -= allowed * piecesPerCell
    this.visited += allowed * piecesPerCell
    this.path.push(block)
    return allowed
  }

  leave(): void {
    this.path.pop()
  }

  /**
   * Whether an INSERT shows nothing at all. Forty blocks that each hold the next one twice, and the last one
   * nothing, would take forever to walk, and no budget of pieces notices: there are none.
   */
  isHollow({ block: name, attribs, clip }: InsertEntity, doc: Document, depth = 0): boolean {
    const block = doc.blocks.get(name)
    if (!block || block.xref || clip || attribs?.length || depth > HOLLOW_DEPTH) return false
    const { entities } = block
    if (!entities.length) return true
    // Nearly every block ends here.
    if (entities[0].type !== 'INSERT') return false
    this.hollow ??= new Map()
    let isHollow = this.hollow.get(block)
    if (isHollow === undefined) {
      // What a block inside itself shows is for the walk to find out.
      this.hollow.set(block, false)
      isHollow = entities.every((e) => e.type === 'INSERT' && this.isHollow(e, doc, depth + 1))
      this.hollow.set(block, isHollow)
    }
    return isHollow
  }
}

/**
 * Where an INSERT places its block: one matrix for each cell of its array, row by row. The spacing turns
 * with the INSERT and is not scaled.
 */
export class InsertCells {
  readonly columns: number
  readonly rows: number
  private readonly insert: InsertEntity
  private readonly cos: number
  private readonly sin: number
  private readonly sx: number
  private readonly sy: number
  private readonly base: Point

  constructor(insert: InsertEntity, base: Point) {
    this.insert = insert
    this.base = base
    this.columns = cellCount(insert.cols)
    this.rows = cellCount(insert.rows)
    const angle = (insert.rot || 0) * DEG
    this.cos = Math.cos(angle)
    this.sin = Math.sin(angle)
    this.sx = insert.sx ?? 1
    this.sy = insert.sy ?? 1
  }

  get count(): number {
    return this.columns * this.rows
  }

  /** Block coordinates to those of the space that holds the INSERT, for the cell at this position. */
  matrix(cell: number): Matrix {
    const { cos, sin, sx, sy, base, insert } = this
    const row = Math.floor(cell / this.columns)
    const x = (cell - row * this.columns) * (insert.colSp || 0) - sx * base.x
    const y = row * (insert.rowSp || 0) - sy * base.y
    return [
      cos * sx,
      sin * sx,
      -sin * sy,
      cos * sy,
      insert.p.x + cos * x - sin * y,
      insert.p.y + sin * x + cos * y,
    ]
  }

  /** The cells that the box of the whole array rests on. */
  corners(): number[] {
    const last = this.count - 1
    return [...new Set([0, this.columns - 1, last - this.columns + 1, last])]
  }
}

function cellCount(stored: number | undefined): number {
  return stored !== undefined && stored > 1 ? Math.floor(stored) : 1
}
