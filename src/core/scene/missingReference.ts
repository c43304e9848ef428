import { makeText } from '../model/entities.ts'
import type { Block, Box, InsertEntity, TextEntity } from '../model/types.ts'

const HEIGHT = 2.5
/** How high its letters are at least and at most, in pixels. */
const LEAST_PX = 8
const MOST_PX = 17
/** From corner to corner of a screen on which a page or a picture is seen as a whole. */
const SCREEN_PX = 1600

/**
 * The path that stands in the drawing for an external reference that isn't loaded, of one height whatever the
 * scale of the INSERT; null for any other block.
 */
export function missingReferenceLabel(insert: InsertEntity, block: Block): TextEntity | null {
  const { xref } = block
  if (!xref || xref.status === 'loaded') return null
  return makeText(insert.p, HEIGHT, xref.path || insert.block)
}

/** As high as it is drawn, so that it can be read and hides little; `pixel` is the size of one in drawing units. */
export function readableHeight(height: number, pixel: number): number {
  return Math.min(MOST_PX * pixel, Math.max(LEAST_PX * pixel, height))
}

/** The size of a pixel for a page or a picture that shows this much of the drawing. */
export function pixelIn({ minx, miny, maxx, maxy }: Box): number {
  return Math.hypot(maxx - minx, maxy - miny) / SCREEN_PX
}
