/**
 * What a drawing draws, object by object: every INSERT and DIMENSION is replaced by what its block shows, so
 * that a block and the same lines drawn by hand compare as equal.
 */
import { BlockWalker, InsertCells } from '../geometry/blockWalker.ts'
import { clipOn, clipPolygon } from '../geometry/clip/clipPolygon.ts'
import { explodeSteps } from '../geometry/explode.ts'
import { apply, dist } from '../geometry/matrix.ts'
import { BYBLOCK, BYLAYER } from '../model/document.ts'
import { makePolyline } from '../model/entities.ts'
import { CodedError, codeOf } from '../model/errors.ts'
import { hidesOwn } from '../model/shownContent.ts'
import { drain, type Steps } from '../model/steps.ts'
import type { DimensionEntity, Document, Entity, InsertEntity } from '../model/types.ts'
import { layerOf } from './layers.ts'

export interface Piece {
  /** What is drawn: the model's own entity, or a copy made from a block, placed and with what it inherits. */
  e: Entity
  /** The entity of the model that it comes from, `e` itself when that was not expanded. */
  top: Entity
  /** The layers of the INSERTs and DIMENSIONs around it, outermost first. */
  outer: readonly string[]
  /** Its own drawing hides it, the other doesn't. */
  isHidden: boolean
  /** For what was moved with a group that has a place of its own: which one, and the object as it was. */
  group: number
  still: Entity | null
  /** The boundary of a clipped INSERT: compared like the rest, though the drawing needn't show it. */
  isClip: boolean
  isInTable: boolean
}

const NOTHING_AROUND: readonly string[] = []

export function makePiece(e: Entity, top = e, outer = NOTHING_AROUND): Piece {
  return { e, top, outer, isHidden: false, group: -1, still: null, isClip: false, isInTable: false }
}

/** How many INSERTs may lie in one another; the next one is a piece as it is. */
const MAX_DEPTH = 16

/** How many pieces are compared at most: those of two drawings, and what is known of them, fill 2 GB. */
export const MAX_PIECES = 2_000_000

const UNITS_PER_STEP = 1024

/** The pieces of these entities in drawing order. Throws "TOO_LARGE" beyond what fits. */
export function* expandSteps(
  doc: Document,
  entities: readonly Entity[] = doc.entities,
  most = MAX_PIECES,
): Steps<Piece[]> {
  const expansion = new Expansion(doc, most)
  for (const [done, top] of entities.entries()) {
    if (isExpandable(top)) yield* expansion.expand(top, top, NOTHING_AROUND)
    else expansion.add(makePiece(top))
    if (expansion.isPauseDue()) yield done / entities.length
  }
  return expansion.pieces
}

export function expandEntities(doc: Document, entities?: readonly Entity[]): Piece[] {
  return drain(expandSteps(doc, entities))
}

/** The block of a table has no name of its own, and another prefix once it was saved as a plain block. */
const TABLE_BLOCK = /^\*[TU]\d/i

/** Moving leaves so much of a point. */
const ROUNDING = 1e-9

/** Tables hold a hidden line without length. */
const isPointless = (e: Entity): boolean =>
  e.type === 'LINE' && dist(e.p1, e.p2) <= ROUNDING * (1 + Math.abs(e.p1.x) + Math.abs(e.p1.y))

type Expandable = InsertEntity | DimensionEntity

const isExpandable = (e: Entity): e is Expandable => e.type === 'INSERT' || e.type === 'DIMENSION'

class Expansion {
  readonly pieces: Piece[] = []
  private readonly doc: Document
  private readonly most: number
  private readonly walker: BlockWalker
  private work = 0

  constructor(doc: Document, most: number) {
    this.doc = doc
    this.most = most
    this.walker = new BlockWalker({ depth: MAX_DEPTH, pieces: most })
  }

  add(piece: Piece): void {
    if (this.pieces.length >= this.most) throw tooMany()
    this.pieces.push(piece)
    this.work += 1
  }

  isPauseDue(): boolean {
    if (this.work < UNITS_PER_STEP) return false
    this.work = 0
    return true
  }

  *expand(e: Expandable, top: Entity, around: readonly string[]): Steps<void> {
    if (e.type === 'INSERT' && this.walker.isHollow(e, this.doc)) return
    const children = yield* this.childrenOf(e)
    if (!children) {
      this.add(makePiece(e, top, around))
      return
    }
    const outer = [...around, e.layer]
    const isInTable = e.type === 'INSERT' && TABLE_BLOCK.test(e.block)
    for (const child of children) {
      if (child.invisible && isPointless(child)) continue
      // Other programs keep the points that it measures among what a dimension draws.
      if (child.type === 'POINT' && e.type === 'DIMENSION') continue
      inherit(child, e, this.doc)
      if (isExpandable(child)) yield* this.expand(child, top, outer)
      else
        this.add(
          isInTable ? { ...makePiece(child, top, outer), isInTable } : makePiece(child, top, outer),
        )
      if (this.isPauseDue()) yield
    }
    if (e.type === 'INSERT' && clipOn(e))
      this.add({ ...makePiece(clipOf(e, this.doc), top, outer), isClip: true })
    this.walker.leave()
  }

  /** Null for what stays a piece; the walker is inside the block otherwise. */
  private *childrenOf(e: Expandable): Steps<Entity[] | null> {
    const { doc, walker } = this
    const block = doc.blocks.get(e.block)
    if (!block || block.xref) return null
    const cells = e.type === 'INSERT' ? new InsertCells(e, block.base).count : 1
    const allowed = walker.enter(block, cells)
    if (allowed < cells && (allowed || walker.isExhausted)) throw tooMany()
    if (!allowed) return null
    let children: Entity[] = []
    try {
      children = yield* explodeSteps(e, doc)
    } catch (error) {
      // Turned and scaled unevenly at once, it can only be compared as a whole.
      if (codeOf(error) !== 'SHEAR') throw error
      walker.leave()
      return null
    }
    this.work += children.length
    if (children.length || e.type === 'INSERT') return children
    walker.leave()
    return null
  }
}

/** The boundary around the first cell, from the other end when it hides what is inside. */
function clipOf(e: InsertEntity, doc: Document): Entity {
  const matrix = new InsertCells(e, doc.blocks.get(e.block)?.base ?? { x: 0, y: 0 }).matrix(0)
  const corners = e.clip ? clipPolygon(e.clip).map((p) => apply(matrix, p)) : []
  if (e.clip?.inverted) corners.reverse()
  return makePolyline(corners, true, { layer: e.layer })
}

function tooMany(): CodedError {
  return new CodedError(
    'The drawings hold too many objects to compare in the memory of the window.',
    'TOO_LARGE',
  )
}

/** Gives a fresh copy what it takes from the INSERT or DIMENSION that draws it, and unties it from that. */
function inherit(e: Entity, parent: Expandable, doc: Document): void {
  delete e.parent
  if (!e.layer || e.layer === '0') e.layer = parent.layer
  const layer = layerOf(doc, parent.layer)
  if (e.color === BYBLOCK) e.color = parent.color === BYLAYER ? (layer?.color ?? 7) : parent.color
  if (/^byblock$/i.test(e.linetype)) {
    const isByLayer = !parent.linetype || /^bylayer$/i.test(parent.linetype)
    e.linetype = isByLayer ? (layer?.linetype ?? 'CONTINUOUS') : parent.linetype
  }
  if (e.lineweight === -2) {
    e.lineweight = parent.lineweight === -1 ? (layer?.lineweight ?? -3) : parent.lineweight
  }
  // Older releases have no transparency to say "by block" with.
  if (e.alpha === -2) e.alpha = parent.alpha
}

/** Whether the layers of `doc`, which may be the other drawing, hide the piece. */
export function hiddenIn(doc: Document, { e, outer }: Piece): boolean {
  if (hidesOwn(layerOf(doc, e.layer))) return true
  // Off hides only what lies on the layer itself.
  return outer.some((name) => layerOf(doc, name)?.frozen)
}
