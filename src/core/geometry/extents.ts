/** The extents of a drawing, however much its blocks hold. */
import { ShownContent } from '../model/shownContent.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { Block, Box, Document, Entity, InsertEntity, Point } from '../model/types.ts'
import { BlockWalker, InsertCells, MAX_PIECES } from './blockWalker.ts'
import { bboxOf, boxOrNull } from './bounds.ts'
import { finiteOrNull, isSomewhere, NOWHERE } from './boxes.ts'
import { CLOSELY } from './chords.ts'
import { clipOn } from './clip/clipPolygon.ts'
import { type ContentVisitor, visitContent } from './drawnContent.ts'
import { apply, boxOfPoints, cornersOf, IDENTITY, unionBox } from './matrix.ts'
import { placedOutline } from './tessellate.ts'

/** What lies in blocks is measured one by one within a few seconds; sound drawings hold less. */
const MOST_MEASURED = 10 * MAX_PIECES
/** Blocks nested so that they show each of their objects more often than this are measured block by block. */
const OFTEN = 10

/**
 * The box of everything that shows. Pauses after every entity, not every few: a single INSERT
 * can bring a block of any size.
 */
export function* docExtentsSteps(doc: Document): Steps<Box | null> {
  let extents: Box | null = null
  let left = MOST_MEASURED
  let stored = 0
  for (const block of doc.blocks.values()) stored += block.entities.length
  const most = Math.max(MAX_PIECES, OFTEN * stored)
  const shown = new ShownContent(doc)
  const hulls = new ContentHulls(shown.doc)
  for (const given of doc.entities) {
    if (!shown.shows(given)) continue
    const entity = shown.seen(given)
    const pieces = Math.min(left, most)
    let box: Box | null
    if (entity.type === 'INSERT' && !clipOn(entity) && hulls.piecesOf(entity) > pieces) {
      box = yield* hulls.boxSteps(entity)
    } else {
      const walker = new BlockWalker({ pieces })
      box = bboxOf(entity, shown.doc, walker)
      left -= walker.visited
    }
    if (box && isSomewhere(box)) extents = unionBox(extents, box)
    yield
  }
  return extents
}

export function docExtents(doc: Document): Box | null {
  return drain(docExtentsSteps(doc))
}

const MAX_DEPTH = 64
/** Points gathered before those within are left out. */
const MANY_POINTS = 256
const ENTITIES_PER_STEP = 64

/**
 * The box of an INSERT that holds more than can be walked through: a whole site, or a block nested very many times.
 * Each block is reduced once to the corners of the polygon around it, and only these are placed. The box is exact
 * for straight lines, however the blocks are turned, and follows curves closely.
 */
class ContentHulls {
  private readonly doc: Document
  private readonly hulls = new Map<Block, Point[]>()
  private readonly pieces = new Map<Block, number>()
  private readonly walker = new BlockWalker({ pieces: MAX_PIECES })

  constructor(doc: Document) {
    this.doc = doc
  }

  /** How many block entities are visited to measure the INSERT one by one. */
  piecesOf(insert: InsertEntity, depth = 0): number {
    const block = this.doc.blocks.get(insert.block)
    if (!block || depth >= MAX_DEPTH) return 0
    let pieces = this.pieces.get(block)
    if (pieces === undefined) {
      this.pieces.set(block, 0)
      pieces = block.entities.length
      for (const e of block.entities) if (e.type === 'INSERT') pieces += this.piecesOf(e, depth + 1)
      this.pieces.set(block, pieces)
    }
    return pieces * new InsertCells(insert, block.base).corners().length
  }

  *boxSteps(insert: InsertEntity): Steps<Box | null> {
    return finiteOrNull(boxOfPoints(yield* this.cornersSteps(insert, 0)))
  }

  private *cornersSteps(insert: InsertEntity, depth: number): Steps<Point[]> {
    const block = this.doc.blocks.get(insert.block)
    if (!block || depth >= MAX_DEPTH) return []
    const hull = this.hulls.get(block) ?? (yield* this.hullSteps(block, depth))
    const cells = new InsertCells(insert, block.base)
    return cells.corners().flatMap((cell) => {
      const matrix = cells.matrix(cell)
      return hull.map((p) => apply(matrix, p))
    })
  }

  private *hullSteps(block: Block, depth: number): Steps<Point[]> {
    // A block adds nothing to itself.
    this.hulls.set(block, [])
    let points: Point[] = []
    let hull: Point[] = []
    let most = MANY_POINTS
    for (const [i, entity] of block.entities.entries()) {
      if (i % ENTITIES_PER_STEP === 0) yield
      const isNested = entity.type === 'INSERT' && !clipOn(entity)
      const added = isNested
        ? yield* this.cornersSteps(entity, depth + 1)
        : this.outlineBeyond(hull, entity)
      for (const p of added) if (Math.max(Math.abs(p.x), Math.abs(p.y)) < NOWHERE) points.push(p)
      if (points.length < most) continue
      hull = hullOf(points)
      points = [...hull]
      most = Math.max(MANY_POINTS, 2 * points.length)
    }
    hull = hullOf(points)
    this.hulls.set(block, hull)
    return hull
  }

  /** Nothing for an entity within the polygon, as nearly all are. */
  private outlineBeyond(hull: readonly Point[], e: Entity): Point[] {
    const box = boxOrNull(e, this.doc, this.walker)
    if (!box || cornersOf(box).every((corner) => isWithin(hull, corner))) return []
    const lines: Point[][] = []
    const visitor: ContentVisitor = {
      doc: this.doc,
      walker: this.walker,
      cells: 'corners',
      visit: (entity, matrix) => {
        for (const line of placedOutline(entity, matrix, visitor, CLOSELY)) lines.push(line)
      },
    }
    visitContent(e, IDENTITY, visitor)
    return lines.flat()
  }
}

/** The corners of the smallest convex polygon around the points. */
function hullOf(points: readonly Point[]): Point[] {
  const sorted = points.toSorted((a, b) => a.x - b.x || a.y - b.y)
  return [...chainOf(sorted), ...chainOf(sorted.reverse())]
}

/** Whether a point lies in a convex polygon. */
function isWithin(hull: readonly Point[], p: Point): boolean {
  for (let i = 1; i < hull.length; i++) if (turnsLeft(p, hull[i], hull[i - 1])) return false
  return hull.length > 0
}

/** One side of the polygon, from the first point to the last. */
function chainOf(sorted: readonly Point[]): Point[] {
  const chain: Point[] = []
  for (const p of sorted) {
    while (chain.length > 1 && !turnsLeft(chain[chain.length - 2], chain[chain.length - 1], p)) {
      chain.pop()
    }
    chain.push(p)
  }
  return chain
}

function turnsLeft(a: Point, b: Point, c: Point): boolean {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x) > 0
}
