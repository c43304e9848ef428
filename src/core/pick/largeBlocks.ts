/**
 * What an INSERT shows near a point, without taking all of it apart: a block can hold ten of the next one twelve
 * times over. The content of each block is boxed once, in its own coordinates, and only what comes near is looked at.
 */
import { BlockWalker, InsertCells } from '../geometry/blockWalker.ts'
import { boxOrNull } from '../geometry/bounds.ts'
import { around, boxDist, boxesTouch, finiteBox, INF_BOX } from '../geometry/boxes.ts'
import { CLOSELY } from '../geometry/chords.ts'
import { clipOn, keepsPoint, type WorldClip, worldClip } from '../geometry/clip/clipPolygon.ts'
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
import type {
  Block,
  Box,
  Document,
  Entity,
  InsertClip,
  InsertEntity,
  Matrix,
  Point,
} from '../model/types.ts'
import { centreOf, nearCentreOf } from './centres.ts'
import { isLong, lineOf } from './longLines.ts'
import { Outline } from './outlines.ts'
import { textFramesOf } from './shownTexts.ts'
import { type SpatialIndex, writeBox } from './spatialIndex.ts'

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
  const look: Look = (entity, matrix) => showPlaced(entity, matrix, boxes.doc, show)
  // What a clip cuts is shown by the INSERT that has it.
  new Search(boxes, near, look, (insert) => !clipOn(insert)).enter(seen, IDENTITY, near)
}

/**
 * Looks at what an INSERT shows near `near`, however deep in it, until `look` answers true: that is enough. `look` may
 * also make `near` smaller.
 */
export function lookNear({ shown }: SpatialIndex, e: InsertEntity, near: Box, look: Look): void {
  new Search(boxesOf(shown), near, look).enter(shown.seen(e), IDENTITY, near)
}

/** How much an INSERT shows, in entities; a long line counts as many. */
export function sizeOf({ shown }: SpatialIndex, e: InsertEntity): number {
  return boxesOf(shown).sizeOf(shown.seen(e))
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
  const search = new Search(boxesOf(shown), near, (entity, matrix, _near, clips) => {
    const own = pointWithin(matrix, p)
    const isShown = clips.every((clip) => keepsPoint(clip, p.x, p.y))
    found = own !== null && isShown && covers(entity, own, matrix)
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
  /** One for each of the entities; an arc is there once more, with its centre. */
  boxes: Outline
  /** In entities, nested ones included. */
  size: number
}

/** A line of more points counts as more than one entity. */
const POINTS_OF_ONE = 64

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
    // Twice as quick as a list that grows.
    const spans = new Float64Array(2 * 4 * block.entities.length)
    const list = (entity: Entity, box: Box): void => {
      writeBox(spans, entities.length, box)
      entities.push(entity)
    }
    let whole: Box | null = null
    let size = 0
    for (const entity of block.entities) {
      size += this.sizeOf(entity)
      const box = this.boxOf(entity)
      if (!box) continue
      list(entity, box)
      whole = unionBox(whole, box)
      const centre = centreOf(entity)
      if (!centre || boxDist(box, centre) === 0) continue
      list(entity, around(centre, 0))
      if (nearCentreOf(entity)) whole = unionBox(whole, around(centre, 0))
    }
    const boxes = new Outline(spans.slice(0, 4 * entities.length))
    const boxed = { box: whole ?? EMPTY, entities, boxes, size }
    this.known.set(block, boxed)
    return boxed
  }

  sizeOf(e: Entity): number {
    if (e.type !== 'INSERT') return isLong(e) ? lineOf(e).points.length / POINTS_OF_ONE : 1
    const block = this.doc.blocks.get(e.block)
    return ((block && this.of(block)?.size) ?? 0) * new InsertCells(e, e.p).count
  }

  private boxOf(e: Entity): Box | null {
    if (e.type === 'XLINE' || e.type === 'RAY') return around(e.p, 0)
    if (e.type !== 'INSERT') return unionBox(boxOrNull(e, this.doc), textBox(e, this.doc))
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

/**
 * Looks at an entity, placed by the matrix and cut by the clips around it, and answers whether that is enough. What is
 * near is given in the entity's own coordinates.
 */
type Look = (e: Entity, matrix: Matrix, near: Box, clips: readonly WorldClip[]) => boolean

class Search {
  private readonly boxes: BlockBoxes
  private readonly near: Box
  private readonly look: Look
  /** Whether an INSERT is looked into; else it is looked at. */
  private readonly isOpen: (insert: InsertEntity) => boolean
  private readonly path: Block[] = []
  private readonly clips: WorldClip[] = []
  private left = MOST_WORK

  constructor(boxes: BlockBoxes, near: Box, look: Look, isOpen: Search['isOpen'] = () => true) {
    this.boxes = boxes
    this.near = near
    this.look = look
    this.isOpen = isOpen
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
      if (!boxesTouch(content.box, nearCell)) continue
      if (insert.clip && clipOn(insert)) this.showClipped(insert.clip, content, matrix, nearCell)
      else this.showCell(content, matrix, nearCell)
    }
    path.pop()
  }

  private showClipped(boundary: InsertClip, content: BoxedBlock, matrix: Matrix, near: Box): void {
    const clip = worldClip(boundary, (p) => apply(matrix, p))
    if (!clip.inverted && !boxesTouch(clip.box, this.near)) return
    this.clips.push(clip)
    this.showCell(content, matrix, near)
    this.clips.pop()
  }

  private showCell({ entities, boxes }: BoxedBlock, matrix: Matrix, near: Box): void {
    let before: Entity | null = null
    let { maxx } = this.near
    let within = near
    for (const i of boxes.near(near)) {
      if (this.left <= 0) return
      // `look` has made it smaller.
      if (this.near.maxx < maxx) {
        maxx = this.near.maxx
        within = this.nearWithin(matrix)
      }
      if (!boxes.isNear(i, within)) continue
      const entity = entities[i]
      // Both an arc and its centre are near.
      if (entity === before) continue
      before = entity
      if (entity.type === 'INSERT' && this.isOpen(entity)) this.enter(entity, matrix, within)
      else if (this.look(entity, matrix, within, this.clips)) this.left = 0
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
