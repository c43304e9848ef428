/** A small picture of a block definition. */
import { boxOrNull } from '../../../src/core/geometry/bounds.ts'
import { tessellate } from '../../../src/core/geometry/tessellate.ts'
import type { Block, Document, Entity, Point } from '../../../src/core/model/types.ts'
import { strokeFitted } from '../../../src/core/symbols/linework.ts'
import { ringOf } from '../ghost.ts'
import { quiet } from '../modify/kit.ts'

/** Kept free on every side, in pixels. */
const MARGIN = 5

/** Fits the block into the canvas, its lines in the colour `ink`; without a block the canvas is blank. */
export function drawThumb(
  canvas: HTMLCanvasElement,
  block: Block | null | undefined,
  doc: Document,
  ink: string,
): void {
  const ctx = canvas.getContext('2d')!
  const visible = block?.entities.filter(({ invisible }) => !invisible) ?? []
  const outlines = visible.flatMap((entity) => outlinesOf(entity, doc))
  strokeFitted(ctx, outlines, canvas.width, canvas.height, ink, MARGIN)
}

/** Texts show as frames; that of an attribute holds its default. */
function outlinesOf(entity: Entity, doc: Document): Point[][] {
  if (entity.type !== 'TEXT' && entity.type !== 'MTEXT') {
    return quiet(() => tessellate(entity, doc)) ?? []
  }
  const { attdef } = entity
  const box = boxOrNull(attdef ? { ...entity, text: attdef.default } : entity, doc)
  return box ? [ringOf(box)] : []
}
