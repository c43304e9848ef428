/**
 * What an INSERT shows near a point, without taking all of it apart: a block can hold ten of the next one twelve
 * times over. The content of each block is boxed once, in its own coordinates, and only what comes near is looked at.
 */
import { BlockWalker, InsertCells } from '../geometry/blockWalker.ts'
import { boxOrNull } from '../geometry/bounds.ts'
import { around, boxesTouch, finiteBox, INF_BOX } from '../geometry/boxes.ts'
import { CLOSELY } from '../geometry/chords.ts'
import { clipOn, keepsPoint, worldClip } from '../geometry/clip/clipPolygon.ts'
import { type ContentVisitor, visitContent } from '../geometry/drawnContent.ts'
import {
  apply,
  boxOfPoints,
  compose,
  cornersOf,
  DEG,
  IDENTITY,
  invert,
  rotation,
  unionBox,
} from '../geometry/matrix.ts'
import { placedOutline } from '../geometry/tessellate.ts'
import type { ShownContent } from '../model/shownContent.ts'
import type { Block, Box, Document, Entity, InsertEntity, Matrix, Point } from '../model/types.ts'
import { Outline } from './outlines.ts'
import { textFramesOf } from './shownTexts.ts'
import { reachOf, type SpatialIndex } from './spatialIndex.ts'

/** Smaller ones are taken apart whole, which is quicker from the second time on. */
const LARGE = 20_000

export function isLargeInsert(index: SpatialIndex, e: Entity): e is InsertEntity {
  if (e.type !== 'INSERT' || clipOn(e)) return false
  return index._leafCount(e.block) * new InsertCells(e, e.p).count > LARGE
}

/** Each answers true once it has seen enough. */
export interface NearContent {
  line(points: readonly Point[]): boolean
  text(corners: readonly Point[]): boolean
}

/** Shows the lines and texts of a large INSERT near `near`; of very many there, the first. */
export function showNear(index: SpatialIndex, e: InsertEntity, near: Box, show: NearContent): void {
  const { shown } = index
  const seen = shown.seen(e)
  if (textFramesOf({ ...seen, block: '' }, shown.doc).some((corners) => show.text(corners))) return
  const boxes = boxesOf(shown)
  const search = new Search(boxes, near, (entity, matrix) => {
    return showPlaced(entity, matrix, boxes.doc, show)
  })
  search.enter(seen, IDENTITY, near)
}

/** Looks at what an INSERT holds near `near`, each placed by its matrix, until `look` answers true: that is enough. */
export function lookNear(
  { shown }: SpatialIndex,
  e: InsertEntity,
  near: Box,
  look: (entity: Entity, matrix: Matrix) => boolean,
): void {
  new Search(boxesOf(shown), near, look).enter(shown.seen(e), IDENTITY, near)
}

/**
 * Whether one of the entities in an INSERT `covers` a point of the drawing, given in the entity's own coordinates, which
 * `matrix` places.
 */
export function holdsAt(
  { shown }: SpatialIndex,
  e: InsertEntity,
  p: Point,
  covers: (entity: Entity, p: Point, matrix: Matrix) => boolean,
): boolean {
  const near = around(p, 0)
  let found = false
  const search = new Search(boxesOf(shown), near, (entity, matrix) => {
    const own = pointWithin(matrix, p)
    found = own !== null && covers(entity, own, matrix)
    return found
  })
  search.enter(shown.seen(e), IDENTITY, near)
  return found
}

/** In the coordinates of what `matrix` places; null when it is squeezed to a line. */
function pointWithin(matrix: Matrix, p: Point): Point | null {
  try {
    return apply(invert(matrix), p)
  } catch {
    return null
  }
}

function boxesOf(shown: ShownContent): BlockBoxes {
  let boxes = known.get(shown)
  if (!boxes) {
    boxes = new BlockBoxes(shown.doc)
    known.set(shown, boxes)
  }
  return boxes
}

const known = new WeakMap<ShownContent, BlockBoxes>()

interface BoxedBlock {
  /** Around all of it. */
  box: Box
  entities: readonly Entity[]
  /** One for each of the entities. */
  boxes: Outline
}

const EMPTY: Readonly<Box> = { minx: Infinity, miny: Infinity, maxx: -Infinity, maxy: -Infinity }

class BlockBoxes {
  readonly doc: Document
  private readonly known = new Map<Block, BoxedBlock | null>()

  constructor(doc: Document) {
    this.doc = doc
  }

  /** Null inside itself: how far that reaches is not known yet. */
  of(block: Block): BoxedBlock | null {
    const before = this.known.get(block)
    if (before !== undefined) return before
    this.known.set(block, null)
    const entities: Entity[] = []
    const spans: number[] = []
    let around: Box | null = null
    for (const entity of block.entities) {
      const box = this.boxOf(entity)
      if (!box) continue
      entities.push(entity)
      spans.push(box.minx, box.miny, box.maxx, box.maxy)
      around = unionBox(around, box)
    }
    const boxed = { box: around ?? EMPTY, entities, boxes: new Outline(Float64Array.from(spans)) }
    this.known.set(block, boxed)
    return boxed
  }

  private boxOf(e: Entity): Box | null {
    if (e.type !== 'INSERT') {
      const box = unionBox(boxOrNull(e, this.doc), textBox(e, this.doc))
      return box && reachOf(e, box)
    }
    const block = this.doc.blocks.get(e.block)
    if (!block) return null
    const content = this.of(block)
    if (!content) return INF_BOX
    if (content.box === EMPTY) return null
    const cells = new InsertCells(e, block.base)
    return cells
      .corners()
      .map((cell) => placedBox(content.box, cells.matrix(cell)))
      .reduce<Box | null>(unionBox, null)
  }
}

const WITH_TEXT: readonly Entity['type'][] = ['TEXT', 'MTEXT', 'DIMENSION', 'MLEADER', 'PROXY']

function textBox(e: Entity, doc: Document): Box | null {
  return WITH_TEXT.includes(e.type) ? boxOfPoints(textFramesOf(e, doc).flat()) : null
}

function placedBox(box: Box, matrix: Matrix): Box {
  const placed = boxOfPoints(cornersOf(box).map((corner) => apply(matrix, corner)))
  return finiteBox(placed) ? placed : INF_BOX
}

/** The cells of an array that can come near, and perhaps their neighbours; `content` is the box of its block. */
function* cellsNear(
  { rot, colSp, rowSp }: InsertEntity,
  cells: InsertCells,
  content: Box,
  near: Box,
): Generator<number, void, void> {
  if (cells.count === 1) {
    yield 0
    return
  }
  const upright = rotation(-(rot || 0) * DEG)
  const first = placedBox(content, compose(upright, cells.matrix(0)))
  const wanted = placedBox(near, upright)
  const [c0, c1] = stepsBetween(wanted.minx - first.maxx, wanted.maxx - first.minx, colSp)
  const [r0, r1] = stepsBetween(wanted.miny - first.maxy, wanted.maxy - first.miny, rowSp)
  for (let row = Math.max(0, r0); row <= Math.min(r1, cells.rows - 1); row++) {
    for (let column = Math.max(0, c0); column <= Math.min(c1, cells.columns - 1); column++) {
      yield row * cells.columns + column
    }
  }
}

/** The steps of this length that lead from one distance to another. */
function stepsBetween(from: number, to: number, step = 0): [first: number, last: number] {
  const ends = [from / step, to / step]
  if (ends.some(Number.isNaN) || !step) return [0, Infinity]
  return [Math.floor(Math.min(...ends)), Math.ceil(Math.max(...ends))]
}

/** Cells looked at, where to show an entity counts as so many: both take a moment at most. */
const MOST_WORK = 500_000
const SHOWING = 50
const MAX_DEPTH = 64

class Search {
  private readonly boxes: BlockBoxes
  private readonly near: Box
  /** A clip shows what is there or hides it; elsewhere, it has to be cut out. */
  private readonly isPoint: boolean
  /** Looks at an entity, placed by the matrix, and answers whether that is enough. */
  private readonly look: (e: Entity, matrix: Matrix) => boolean
  private readonly path: Block[] = []
  private left = MOST_WORK

  constructor(boxes: BlockBoxes, near: Box, look: Search['look']) {
    this.boxes = boxes
    this.near = near
    this.isPoint = near.minx === near.maxx && near.miny === near.maxy
    this.look = look
  }

  /** `near` in the coordinates of what holds the INSERT, which `outer` places. */
  enter(insert: InsertEntity, outer: Matrix, near: Box): void {
    const { boxes, path } = this
    const block = boxes.doc.blocks.get(insert.block)
    const content = block && boxes.of(block)
    if (!content || path.length >= MAX_DEPTH || path.includes(block)) return
    path.push(block)
    const cells = new InsertCells(insert, block.base)
    for (const cell of cellsNear(insert, cells, content.box, near)) {
      if (this.left <= 0) break
      this.left -= 1
      const matrix = compose(outer, cells.matrix(cell))
      const nearCell = this.nearWithin(matrix)
      const isHidden = this.isPoint && !showsAt(insert, { x: nearCell.minx, y: nearCell.miny })
      if (!isHidden && boxesTouch(content.box, nearCell)) this.showCell(content, matrix, nearCell)
    }
    path.pop()
  }

  private showCell({ entities, boxes }: BoxedBlock, matrix: Matrix, near: Box): void {
    for (const i of boxes.near(near)) {
      if (this.left <= 0) return
      const entity = entities[i]
      const isOpen = entity.type === 'INSERT' && (this.isPoint || !clipOn(entity))
      if (isOpen) this.enter(entity, matrix, near)
      else if (this.look(entity, matrix)) this.left = 0
      else this.left -= SHOWING
    }
  }

  /** What is near, in the coordinates of a block placed by `matrix`. */
  private nearWithin(matrix: Matrix): Box {
    try {
      return placedBox(this.near, invert(matrix))
    } catch {
      // Squeezed to a line, or very small.
      return INF_BOX
    }
  }
}

/** Whether the clip of an INSERT, if it has one, shows a point of its block. */
function showsAt({ clip }: InsertEntity, { x, y }: Point): boolean {
  if (!clip || !clipOn({ clip })) return true
  return keepsPoint(
    worldClip(clip, (p) => p),
    x,
    y,
  )
}

/** Answers true once `show` has seen enough. */
function showPlaced(e: Entity, matrix: Matrix, doc: Document, show: NearContent): boolean {
  let isEnough = false
  const visitor: ContentVisitor = {
    doc,
    walker: new BlockWalker(),
    cells: 'all',
    visit(entity, placed) {
      isEnough ||= placedOutline(entity, placed, visitor, CLOSELY).some((line) => show.line(line))
    },
  }
  visitContent(e, matrix, visitor)
  if (isEnough || !(WITH_TEXT.includes(e.type) || e.type === 'INSERT')) return isEnough
  return textFramesOf(e, doc).some((frame) => show.text(frame.map((p) => apply(matrix, p))))
}
