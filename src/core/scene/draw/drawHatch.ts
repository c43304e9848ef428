/** The lines of a pattern hatch on a canvas, kept in place while the view moves and bounded in number. */
import type { DisplayView, PatternLine } from '../../model/types.ts'
import { sum } from '../drawn/dashes.ts'
import { hatchFamily, lineSpacing, linesNear, traceLines } from '../drawn/hatchLines.ts'
import type { HatchItem } from '../sceneItems.ts'
import type { PathTracer } from './deepZoom.ts'
import type { DrawingContext } from './drawingContext.ts'

/** More dashes than this in one family on screen, and its lines are drawn unbroken. */
export const MAX_HATCH_DASHES = 200000
/** Lines closer together than this many pixels are drawn as one faint surface. */
const DENSE_PX = 3

/** The smallest distance between the lines of any family. */
export function patternSpacing(item: HatchItem): number {
  if (item._spacing === undefined) {
    item._spacing = Math.min(...(item.lines ?? []).map((line) => Math.abs(lineSpacing(line))))
  }
  return item._spacing
}

/** Draws the pattern inside its boundary; `view` is upright, colours are set by the caller. */
export function drawPatternHatch(
  canvas: DrawingContext,
  tracer: PathTracer,
  view: DisplayView,
  item: HatchItem,
  opacity: number,
  denseOpacity: number,
): void {
  const { zoom } = view
  const { bbox, lines } = item
  if (!bbox || !lines) return
  const hw = view.width / (2 * zoom)
  const hh = view.height / (2 * zoom)
  const minx = Math.max(bbox.minx, view.cx - hw)
  const miny = Math.max(bbox.miny, view.cy - hh)
  const maxx = Math.min(bbox.maxx, view.cx + hw)
  const maxy = Math.min(bbox.maxy, view.cy + hh)
  if (!(minx <= maxx && miny <= maxy)) return

  canvas.save()
  canvas.beginPath()
  const isExact = tracer.fillPath(item.ops)
  canvas.clip('evenodd')
  if (!isExact || patternSpacing(item) * zoom < DENSE_PX) {
    canvas.globalAlpha = denseOpacity
    canvas.fillRect(0, 0, view.width, view.height)
  } else {
    canvas.globalAlpha = opacity
    canvas.lineWidth = 1
    const reach = Math.hypot(maxx - minx, maxy - miny) / 2 + 1e-9
    for (const line of lines) {
      strokeFamily(canvas, tracer, line, zoom, (minx + maxx) / 2, (miny + maxy) / 2, reach)
    }
  }
  canvas.restore()
}

/** Strokes the lines of one family that come within `reach` of a point. */
function strokeFamily(
  canvas: DrawingContext,
  tracer: PathTracer,
  line: PatternLine,
  zoom: number,
  cx: number,
  cy: number,
  reach: number,
): void {
  const family = hatchFamily(line)
  const run = family && linesNear(family, cx, cy, reach)
  if (!run) return
  let dashes = family.dashes.map((dash) => Math.max(0.5, dash * zoom))
  const period = sum(dashes) / zoom
  if ((run.count * 2 * reach) / period > MAX_HATCH_DASHES) dashes = []

  canvas.setLineDash(dashes)
  canvas.beginPath()
  traceLines(family, run, cx, cy, reach, dashes.length ? period : 0, (x0, y0, x1, y1) => {
    canvas.moveTo(tracer.sx(x0), tracer.sy(y0))
    canvas.lineTo(tracer.sx(x1), tracer.sy(y1))
  })
  canvas.stroke()
  canvas.setLineDash([])
}
