/**
 * A dimension is shown by a block of its own. Some programs write none: the dimension is then drawn from
 * the points that it measures. A table without its block gets one from its saved picture.
 */
import { anonBlockName, retireBlockNames } from '../../../dimension/blockNames.ts'
import { applyBuild } from '../../../dimension/dimension.ts'
import { resolveDimStyle } from '../../../model/dimensionStyles.ts'
import { nameKey } from '../../../model/names.ts'
import { type PairRange, Rec, recordEnd } from '../../records.ts'
import type { TokenStream } from '../../tokens.ts'
import type { ReadContext } from '../readContext.ts'
import { common } from './commonProperties.ts'
import { readDimension } from './dimensions.ts'
import { tableFromPicture } from './inserts.ts'
import { DIMENSIONS } from './movedPictures.ts'

/** Learns which blocks the file defines, before the first of them is read. */
export function noteBlockNames(
  tk: TokenStream,
  parts: readonly PairRange[],
  { definedBlocks, emptyBlocks }: ReadContext,
): void {
  for (const { from, to } of parts) {
    for (let i = from; i < to; i++) {
      if (tk.codes[i] !== 0 || !tk.is(i, 'BLOCK')) continue
      const end = recordEnd(tk, i, to)
      const name = new Rec(tk, i, end).str(2)
      definedBlocks.set(name, name)
      if (end === to || tk.is(end, 'ENDBLK')) emptyBlocks.add(name)
      const upper = nameKey(name)
      if (!definedBlocks.has(upper)) definedBlocks.set(upper, name)
    }
  }
}

/**
 * Draws the dimensions and tables without a picture: those in blocks, which have been read, and those of the given
 * parts, which are still to come. Whoever shows the drawing while it is read needs all blocks first.
 */
export function drawMissingPictures(
  tk: TokenStream,
  parts: readonly PairRange[],
  context: ReadContext,
): void {
  const { doc, dimensionsAhead, tablesAhead, withoutPicture } = context
  for (const { from, to } of parts) {
    for (let i = from; i < to; i++) {
      if (tk.codes[i] !== 0) continue
      const isTable = tk.is(i, 'ACAD_TABLE')
      if (!isTable && !DIMENSIONS.some((type) => tk.is(i, type))) continue
      const rec = new Rec(tk, i, recordEnd(tk, i, to))
      if (isTable) {
        const table = tableFromPicture(rec, common(rec, context), context)
        if (table) tablesAhead.set(i, table)
        continue
      }
      if (context.blockAsDefined(rec.str(2)) !== undefined) continue
      dimensionsAhead.set(i, readDimension(rec, common(rec, context), context))
    }
  }
  if (!withoutPicture.size) return

  // A dimension that can't be drawn must not get the picture of another one.
  const missing = Array.from(withoutPicture.keys(), ({ block }) => block)
  retireBlockNames(doc, [...context.definedBlocks.values(), ...missing])
  for (const [dimension, isOnSheet] of withoutPicture) {
    const { block, raw, p } = dimension
    dimension.block = anonBlockName(doc)
    try {
      applyBuild(doc, dimension, resolveDimStyle(doc, dimension.style), isOnSheet)
    } catch {
      // Parallel lines have no angle, for one.
      dimension.block = block
      continue
    }
    // What the file says of it stays, as with any dimension that nobody touched.
    if (raw) Object.assign(dimension, { raw, p })
  }
}
