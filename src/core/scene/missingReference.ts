import { makeText } from '../model/entities.ts'
import type { Block, InsertEntity, TextEntity } from '../model/types.ts'

const HEIGHT = 2.5

/**
 * The path that stands in the drawing for an external reference that isn't loaded, of one height whatever the
 * scale of the INSERT; null for any other block.
 */
export function missingReferenceLabel(insert: InsertEntity, block: Block): TextEntity | null {
  const { xref } = block
  if (!xref || xref.status === 'loaded') return null
  return makeText(insert.p, HEIGHT, xref.path || insert.block)
}
