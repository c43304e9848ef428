/**
 * Where entities made of others show text. Their outline holds none, but people click on what they read:
 * the number of a dimension, the tag of a room.
 */
import { blockContentView } from '../blocks/attributes.ts'
import { BlockWalker, InsertCells } from '../geometry/blockWalker.ts'
import { finiteOrNull } from '../geometry/boxes.ts'
import { clipOn } from '../geometry/clip/clipPolygon.ts'
import { isComposite, visitContent } from '../geometry/drawnContent.ts'
import { apply, boxOfPoints, cornersOf, IDENTITY, unionBox } from '../geometry/matrix.ts'
import { mleaderParts } from '../geometry/parts/mleaders.ts'
import { makeInsert } from '../model/entities.ts'
import type { Block, Box, Document, Entity, InsertEntity, Matrix, Point } from '../model/types.ts'
import { missingReferenceLabel } from '../scene/missingReference.ts'
import { mtextCorners } from '../scene/textItems.ts'
import { textCorners, textFrame } from '../text/metrics.ts'
import { mtextPlain } from '../text/mtext.ts'
import { nearCentreOf } from './centres.ts'

const ATT_INVISIBLE = 1

export function holdsText(e: Entity): boolean {
  return isComposite(e) || e.type === 'MLEADER'
}

/**
 * The corners of each text that such an entity shows, the attributes of an INSERT among them, and the path that
 * stands for a reference that isn't loaded.
 */
export function textFramesOf(e: Entity, doc: Document, walker = new BlockWalker()): Point[][] {
  const frames: Point[][] = []
  const add = (text: Entity, matrix: Matrix): void => {
    const corners = cornersOfText(text, doc)
    if (corners) frames.push(corners.map((p) => apply(matrix, p)))
  }
  for (const attribute of (e.type === 'INSERT' && e.attribs) || []) {
    if (!((attribute.attrib?.flags ?? 0) & ATT_INVISIBLE)) add(attribute, IDENTITY)
  }
  const block = e.type === 'INSERT' && doc.blocks.get(e.block)
  const label = block && missingReferenceLabel(e, block)
  if (label) {
    add(label, IDENTITY)
    return frames
  }
  visitContent(e, IDENTITY, {
    doc,
    walker,
    cells: 'all',
    visit(entity, matrix) {
      const parts = entity.type === 'MLEADER' ? mleaderParts(entity) : [entity]
      for (const part of parts) add(part, matrix)
    },
  })
  return frames
}

function cornersOfText(e: Entity, doc: Document): readonly Point[] | null {
  const shown = blockContentView(e)
  if (shown?.type === 'MTEXT')
    return mtextPlain(shown.text).trim() ? mtextCorners(shown, doc) : null
  return shown?.type === 'TEXT' ? textCorners(textFrame(shown, doc)) : null
}

/** Block entities looked at for one block: a larger one shows lines around its texts. */
const MOST_PIECES = 2000

/**
 * The box around all the texts of an entity and the centres of arcs in its block, also of those that a layer hides for
 * now: an index keeps its boxes when layers change. A block is looked through once, however often it is inserted.
 */
export class TextBounds {
  private readonly doc: Document
  private readonly ofBlocks = new Map<string, Box | null>()

  constructor(doc: Document) {
    this.doc = doc
  }

  of(e: Entity): Box | null {
    if (!holdsText(e)) return null
    try {
      return finiteOrNull(this.measured(e))
    } catch {
      return null
    }
  }

  private measured(e: Entity): Box | null {
    const block = e.type === 'INSERT' && !clipOn(e) && this.doc.blocks.get(e.block)
    if (!block || missingReferenceLabel(e, block)) return this.around(e)
    let box = e.attribs?.length ? this.around({ ...e, block: '' }) : null
    const content = this.ofBlock(block)
    if (!content) return box
    const cells = new InsertCells(e, block.base)
    for (const cell of cells.corners()) {
      const matrix = cells.matrix(cell)
      box = unionBox(box, boxOfPoints(cornersOf(content).map((p) => apply(matrix, p))))
    }
    return box
  }

  /** In the block's own coordinates. */
  private ofBlock({ name, base }: Block): Box | null {
    let box = this.ofBlocks.get(name)
    if (box === undefined) {
      const insert = makeInsert(name, base)
      box = unionBox(this.around(insert), boxOfPoints(this.centresIn(insert)))
      this.ofBlocks.set(name, box)
    }
    return box
  }

  private centresIn(insert: InsertEntity): Point[] {
    const centres: Point[] = []
    visitContent(insert, IDENTITY, {
      doc: this.doc,
      walker: new BlockWalker({ pieces: MOST_PIECES }),
      cells: 'corners',
      visit(entity, matrix) {
        const centre = nearCentreOf(entity)
        if (centre) centres.push(apply(matrix, centre))
      },
    })
    return centres
  }

  private around(e: Entity): Box | null {
    const walker = new BlockWalker({ pieces: MOST_PIECES })
    return boxOfPoints(textFramesOf(e, this.doc, walker).flat())
  }
}
