/**
 * A dimension names the block that shows it, and may say how far from there it is shown: programs before R13
 * moved and copied a dimension without drawing it again. Each place gets a picture of its own, so that
 * nobody else needs to know.
 */
import { anonBlockName, retireBlockNames } from '../../../dimension/blockNames.ts'
import { translation } from '../../../geometry/matrix.ts'
import { transformEntity } from '../../../geometry/transform.ts'
import { addBlock, addEntity } from '../../../model/document.ts'
import { nameKey } from '../../../model/names.ts'
import { type PairRange, Rec, recordEnd } from '../../records.ts'
import type { TokenStream } from '../../tokens.ts'
import type { ReadContext } from '../readContext.ts'
import { pointAt } from './points.ts'

export const DIMENSIONS = ['DIMENSION', 'ARC_DIMENSION', 'LARGE_RADIAL_DIMENSION']

/** A small file could otherwise ask for a large picture in very many places. */
const MOST_PIECES = 1_000_000

/** The groups of the way from the block to the dimension. */
export const WAY_CODES: ReadonlySet<number> = new Set([12, 22, 32])

/** Names the pictures to be made, before the first dimension is read. */
export function noteMovedPictures(
  tk: TokenStream,
  parts: readonly PairRange[],
  { doc, definedBlocks, movedPictures }: ReadContext,
): void {
  for (const { from, to } of parts) {
    for (let i = from; i < to; i++) {
      if (tk.codes[i] !== 0 || !DIMENSIONS.some((type) => tk.is(i, type))) continue
      const rec = new Rec(tk, i, recordEnd(tk, i, to))
      const source = definedBlocks.get(nameKey(rec.str(2)))
      const way = pointAt(rec, 12)
      if (source === undefined || (!way.x && !way.y)) continue
      const key = pictureKey(rec)
      if (movedPictures.has(key)) continue
      if (!movedPictures.size) retireBlockNames(doc, definedBlocks.values())
      movedPictures.set(key, { name: anonBlockName(doc), source, way })
    }
  }
}

export function pictureKey(rec: Rec): string {
  const { x, y } = pointAt(rec, 12)
  return `${x} ${y} ${nameKey(rec.str(2))}`
}

/** Makes them from the blocks, which have been read. */
export function drawMovedPictures(context: ReadContext): void {
  const { doc, movedPictures } = context
  let piecesLeft = MOST_PIECES
  for (const { name, source, way } of movedPictures.values()) {
    const block = doc.blocks.get(source)
    if (!block) continue
    piecesLeft -= block.entities.length
    if (piecesLeft < 0) {
      context.skip('DIMENSION (picture left out)')
      continue
    }
    const copy = addBlock(doc, name, block.base)
    const matrix = translation(way.x, way.y)
    for (const entity of block.entities) {
      addEntity(doc, { ...transformEntity(entity, matrix), id: 0 }, copy.entities)
    }
  }
}
