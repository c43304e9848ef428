/**
 * The sheet of a file without layouts, as all were before R2000: the header says how far it reaches, in
 * inches or millimetres.
 */
import type { Box, Layout, PageSetup, Point } from '../../model/types.ts'
import type { PairRange } from '../records.ts'
import type { TokenStream } from '../tokens.ts'

/** No sheet in inches is as long, and none in millimetres as short. */
const LONGEST_IN_INCHES = 100

/** Limits that nobody set hold little of what is drawn. */
const OUTSIDE = 0.05

type OldSheet = Pick<Layout, 'limMin' | 'limMax'> & {
  plot: Pick<PageSetup, 'paperW' | 'paperH' | 'units' | 'margins'>
}

/** What the header says of the sheet; null when there is nothing to go by. */
export function oldSheet(tk: TokenStream, header: readonly PairRange[]): OldSheet | null {
  const limits = boxNamed(tk, header, '$PLIMMIN', '$PLIMMAX')
  // The printable area begins at the origin.
  if (!limits || limits.minx > 0 || limits.miny > 0) return null
  const { minx, miny, maxx, maxy } = limits
  const [width, height] = [maxx - minx, maxy - miny]
  const drawn = boxNamed(tk, header, '$PEXTMIN', '$PEXTMAX')
  const free = OUTSIDE * Math.max(width, height)
  if (drawn) {
    const isWithin =
      drawn.minx >= minx - free &&
      drawn.miny >= miny - free &&
      drawn.maxx <= maxx + free &&
      drawn.maxy <= maxy + free
    if (!isWithin) return null
  }
  const isInches = Math.max(width, height) < LONGEST_IN_INCHES
  const mm = isInches ? 25.4 : 1
  const [l, b] = [-minx * mm, -miny * mm]
  return {
    limMin: { x: minx, y: miny },
    limMax: { x: maxx, y: maxy },
    plot: {
      paperW: width * mm,
      paperH: height * mm,
      units: isInches ? 0 : 1,
      margins: { l, b, r: l, t: b },
    },
  }
}

/** Between two points of the header; null when one is missing or there is nothing between them. */
function boxNamed(
  tk: TokenStream,
  header: readonly PairRange[],
  low: string,
  high: string,
): Box | null {
  const min = pointNamed(tk, header, low)
  const max = pointNamed(tk, header, high)
  if (!min || !max || !(max.x > min.x && max.y > min.y)) return null
  return { minx: min.x, miny: min.y, maxx: max.x, maxy: max.y }
}

function pointNamed(tk: TokenStream, header: readonly PairRange[], name: string): Point | null {
  for (const { from, to } of header) {
    for (let i = from; i + 2 < to; i++) {
      if (tk.codes[i] !== 9 || !tk.is(i, name)) continue
      const point = { x: tk.num(i + 1), y: tk.num(i + 2) }
      return Number.isFinite(point.x) && Number.isFinite(point.y) ? point : null
    }
  }
  return null
}
