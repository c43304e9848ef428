/** A small picture of a block definition. */
import { boxOrNull } from '../../../src/core/geometry/bounds.ts'
import { tessellate } from '../../../src/core/geometry/tessellate.ts'
import type { Block, Document, Entity, Point, TextEntity } from '../../../src/core/model/types.ts'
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
  ctx.clearRect(0, 0, canvas.width, canvas.height)
  const outlines = block?.entities.flatMap((entity) => outlinesOf(entity, doc)) ?? []
  let [minx, miny, maxx, maxy] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const outline of outlines) {
    for (const { x, y } of outline) {
      minx = Math.min(minx, x)
      miny = Math.min(miny, y)
      maxx = Math.max(maxx, x)
      maxy = Math.max(maxy, y)
    }
  }
  const w = Math.max(maxx - minx, 1e-9)
  const h = Math.max(maxy - miny, 1e-9)
  if (!Number.isFinite(w) || !Number.isFinite(h)) return
  const scale = Math.min((canvas.width - 2 * MARGIN) / w, (canvas.height - 2 * MARGIN) / h)
  const middle = { x: minx + (maxx - minx) / 2, y: miny + (maxy - miny) / 2 }
  ctx.strokeStyle = ink
  ctx.lineWidth = 1
  ctx.beginPath()
  for (const outline of outlines) {
    for (const [position, { x, y }] of outline.entries()) {
      const sx = canvas.width / 2 + (x - middle.x) * scale
      const sy = canvas.height / 2 - (y - middle.y) * scale
      if (position) ctx.lineTo(sx, sy)
      else ctx.moveTo(sx, sy)
    }
  }
  ctx.stroke()
}

/** Texts show as frames; that of an attribute holds its default. */
function outlinesOf(entity: Entity, doc: Document): Point[][] {
  if (entity.type !== 'TEXT' && entity.type !== 'MTEXT') {
    return quiet(() => tessellate(entity, doc)) ?? []
  }
  const { attdef } = entity as TextEntity
  const box = boxOrNull(attdef ? { ...entity, text: attdef.default } : entity, doc)
  return box ? [ringOf(box)] : []
}
