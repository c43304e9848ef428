/** What a symbol looks like: its lines without texts, and a small picture of them. */
import { type ContentVisitor, visitContent } from '../geometry/drawnContent.ts'
import { IDENTITY } from '../geometry/matrix.ts'
import { placedOutline } from '../geometry/tessellate.ts'
import { newDocument } from '../model/document.ts'
import type { Point } from '../model/types.ts'
import type { DrawingContext } from '../scene/draw/drawingContext.ts'
import type { LibrarySymbol } from './symbol.ts'
import { SymbolWalker } from './symbolWalker.ts'

/** The lines in the symbol's own coordinates; an entity too damaged to be drawn is left out. */
export function symbolPolylines({ entities, blocks, source }: LibrarySymbol, tol = 0): Point[][] {
  const outlines: Point[][] = []
  const visitor: ContentVisitor = {
    doc: { ...(source ?? newDocument()), blocks },
    walker: new SymbolWalker(),
    cells: 'all',
    visit(entity, matrix) {
      try {
        for (const outline of placedOutline(entity, matrix, visitor, tol)) outlines.push(outline)
      } catch {
        // The rest still shows what the symbol is.
      }
    },
  }
  for (const entity of entities) {
    if (entity.invisible) continue
    try {
      visitContent(entity, IDENTITY, visitor)
    } catch {
      // So does the rest here.
    }
  }
  return outlines
}

type ThumbContext = Pick<
  DrawingContext,
  'strokeStyle' | 'lineWidth' | 'beginPath' | 'moveTo' | 'lineTo' | 'stroke'
> & { clearRect(x: number, y: number, width: number, height: number): void }

/** Kept free on every side, in pixels. */
const MARGIN = 4
/** Points closer together than this look like one. */
const SEEN = 0.2

/** Draws the symbol into a w by h area; false when nothing of it can be drawn. */
export function drawSymbolThumb(
  ctx: ThumbContext,
  symbol: LibrarySymbol,
  w: number,
  h: number,
  ink = '#000',
): boolean {
  return strokeFitted(ctx, symbolPolylines(symbol), w, h, ink)
}

/** Strokes lines so large that they just fit; false when there are none. */
export function strokeFitted(
  ctx: ThumbContext,
  outlines: readonly (readonly Point[])[],
  w: number,
  h: number,
  ink: string,
  margin = MARGIN,
): boolean {
  ctx.clearRect(0, 0, w, h)
  let [minx, miny, maxx, maxy] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const outline of outlines) {
    for (const { x, y } of outline) {
      minx = Math.min(minx, x)
      miny = Math.min(miny, y)
      maxx = Math.max(maxx, x)
      maxy = Math.max(maxy, y)
    }
  }
  // A point alone leaves no mark.
  const isBlank = outlines.every(({ length }) => length < 2)
  if (isBlank || !Number.isFinite(maxx - minx + maxy - miny)) return false
  const width = Math.max(maxx - minx, 1e-9)
  const height = Math.max(maxy - miny, 1e-9)
  const k = Math.min((w - 2 * margin) / width, (h - 2 * margin) / height)
  const left = (w - (maxx - minx) * k) / 2
  const bottom = (h - (maxy - miny) * k) / 2
  ctx.strokeStyle = ink
  ctx.lineWidth = 1
  ctx.beginPath()
  for (const outline of outlines) {
    let [lastX, lastY] = [Infinity, Infinity]
    for (const [at, { x, y }] of outline.entries()) {
      const px = left + (x - minx) * k
      const py = h - (bottom + (y - miny) * k)
      const isSeen = Math.abs(px - lastX) + Math.abs(py - lastY) > SEEN
      if (at && !isSeen && at < outline.length - 1) continue
      if (at) ctx.lineTo(px, py)
      else ctx.moveTo(px, py)
      lastX = px
      lastY = py
    }
  }
  ctx.stroke()
  return true
}
