/** The lines of a pattern hatch on a canvas, kept in place while the view moves and bounded in number. */
import { DEG } from '../../geometry/matrix.ts'
import type { DisplayView, PatternLine } from '../../model/types.ts'
import type { HatchItem } from '../sceneItems.ts'
import type { PathTracer } from './deepZoom.ts'
import type { DrawingContext } from './drawingContext.ts'
import { joinGaps, sum } from './strokeLook.ts'

/** More dashes than this in one family on screen, and its lines are drawn unbroken. */
export const MAX_HATCH_DASHES = 200000
const MAX_LINES = 4000
/** Lines closer together than this many pixels are drawn as one faint surface. */
const DENSE_PX = 3

/** The distance between neighbouring lines of a family, signed by the side on which the next one lies. */
function spacingOf({ angle, offset }: PatternLine): number {
  return -offset.x * Math.sin(angle * DEG) + offset.y * Math.cos(angle * DEG)
}

/** The smallest distance between the lines of any family. */
export function patternSpacing(item: HatchItem): number {
  if (item._spacing === undefined) {
    item._spacing = Math.min(...(item.lines ?? []).map((line) => Math.abs(spacingOf(line))))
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
  tracer.fillPath(item.ops)
  canvas.clip('evenodd')
  if (patternSpacing(item) * zoom < DENSE_PX) {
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
  family: PatternLine,
  zoom: number,
  cx: number,
  cy: number,
  reach: number,
): void {
  const spacing = spacingOf(family)
  const { base, offset } = family
  if (!(Math.abs(spacing) >= 1e-9)) return
  const dx = Math.cos(family.angle * DEG)
  const dy = Math.sin(family.angle * DEG)
  const across = (cy - base.y) * dx - (cx - base.x) * dy
  const k0 = Math.floor((across - reach) / spacing)
  const k1 = Math.ceil((across + reach) / spacing)
  const first = Math.min(k0, k1) - 1
  const count = Math.max(k0, k1) + 2 - first
  // Beyond 2^53 neighbouring lines have the same number: there is no pattern to draw.
  if (!(count <= MAX_LINES && Math.abs(first) <= Number.MAX_SAFE_INTEGER)) return

  // A canvas starts with a dash: a gap that comes first goes to the end, and the pattern starts behind it.
  const [part, ...others] = family.dashes
  const lead = part < 0 ? -part : 0
  const parts = joinGaps(lead ? [...others, part] : family.dashes)
  let dashes = parts.map((dash) => Math.max(0.5, Math.abs(dash) * zoom))
  if (dashes.length % 2) dashes = [...dashes, ...dashes]
  const period = sum(dashes) / zoom
  if ((count * 2 * reach) / period > MAX_HATCH_DASHES) dashes = []

  canvas.setLineDash(dashes)
  canvas.beginPath()
  for (let i = 0; i < count; i++) {
    const ox = base.x + (first + i) * offset.x
    const oy = base.y + (first + i) * offset.y
    const nearest = (cx - ox) * dx + (cy - oy) * dy
    let from = nearest - reach
    // The canvas starts its dashes at the start of a line: begin on a whole period, or they would move.
    if (dashes.length) from = Math.floor((from - lead) / period) * period + lead
    const to = nearest + reach
    canvas.moveTo(tracer.sx(ox + dx * from), tracer.sy(oy + dy * from))
    canvas.lineTo(tracer.sx(ox + dx * to), tracer.sy(oy + dy * to))
  }
  canvas.stroke()
  canvas.setLineDash([])
}
