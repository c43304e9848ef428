/** The lines of a pattern hatch, long enough to cover it; an output clips them to its boundary. */
import { sum } from '../scene/drawn/dashes.ts'
import {
  type HatchFamily,
  hatchFamily,
  type LineRun,
  linesNear,
  traceLines,
} from '../scene/drawn/hatchLines.ts'
import type { HatchItem } from '../scene/sceneItems.ts'

export type Segment = readonly [x0: number, y0: number, x1: number, y1: number]

export interface HatchLineFamily {
  segs: Segment[]
  /** Dashes and gaps in turn; null for unbroken lines. */
  dashes: number[] | null
}

/** A file can hold any number of families, each just below what one may have. */
const MOST_LINES = 100_000

/** Null when the lines are too many to be drawn one by one. */
export function hatchFamilies({
  bbox,
  lines,
}: Pick<HatchItem, 'bbox' | 'lines'>): HatchLineFamily[] | null {
  if (!bbox || !lines?.length) return []
  const cx = (bbox.minx + bbox.maxx) / 2
  const cy = (bbox.miny + bbox.maxy) / 2
  const reach = Math.hypot(bbox.maxx - bbox.minx, bbox.maxy - bbox.miny) / 2 + 1e-9
  const runs: [HatchFamily, LineRun][] = []
  let total = 0
  for (const line of lines) {
    const family = hatchFamily(line)
    if (!family) continue
    const run = linesNear(family, cx, cy, reach)
    total += run?.count ?? 0
    if (!run || total > MOST_LINES) return null
    runs.push([family, run])
  }
  return runs.map(([family, run]) => {
    const segs: Segment[] = []
    const period = sum(family.dashes)
    traceLines(family, run, cx, cy, reach, period, (...segment) => segs.push(segment))
    return { segs, dashes: period > 0 ? family.dashes : null }
  })
}

export function finiteSeg(segment: Segment): boolean {
  return segment.every(Number.isFinite)
}
