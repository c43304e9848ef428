/** The parallel lines of a hatch pattern, found around a place: where each begins and ends, in drawing units. */
import { DEG } from '../../geometry/matrix.ts'
import type { PatternLine, Point } from '../../model/types.ts'
import { onAndOff } from './dashes.ts'

/** More lines than this across one area aren't drawn one by one. */
const MAX_HATCH_LINES = 4000
/** Lines that lie closer together than this fill nothing. */
const NO_SPACING = 1e-12

/** One family of parallel lines. */
export interface HatchFamily {
  /** The unit direction of the lines. */
  dx: number
  dy: number
  base: Point
  /** From one line to the next. */
  offset: Point
  /** The distance between neighbouring lines, signed by the side on which the next one lies. */
  spacing: number
  /** Empty for unbroken lines. */
  dashes: number[]
  /** How far from the start of the pattern its first dash begins. */
  lead: number
}

/** What a part of the plane sees of a family: this many lines, from the one with this number on. */
export interface LineRun {
  first: number
  count: number
}

/** The distance between neighbouring lines, signed by the side on which the next one lies. */
export function lineSpacing({ angle, offset }: PatternLine): number {
  return -offset.x * Math.sin(angle * DEG) + offset.y * Math.cos(angle * DEG)
}

/** Null for lines that all lie on each other. */
export function hatchFamily(line: PatternLine): HatchFamily | null {
  const spacing = lineSpacing(line)
  if (!(Math.abs(spacing) >= NO_SPACING)) return null
  const { angle, base, offset, dashes } = line
  return {
    dx: Math.cos(angle * DEG),
    dy: Math.sin(angle * DEG),
    base,
    offset,
    spacing,
    ...onAndOff(dashes),
  }
}

/** The lines that come within `reach` of a point; null when they are too many to be drawn one by one. */
export function linesNear(
  { dx, dy, base, spacing }: HatchFamily,
  cx: number,
  cy: number,
  reach: number,
): LineRun | null {
  const across = (cy - base.y) * dx - (cx - base.x) * dy
  const k0 = Math.floor((across - reach) / spacing)
  const k1 = Math.ceil((across + reach) / spacing)
  const first = Math.min(k0, k1) - 1
  const steps = Math.max(k0, k1) + 1 - first
  // Beyond 2^53 neighbouring lines have the same number: there is no pattern to draw.
  const isCountable = steps <= MAX_HATCH_LINES && Math.abs(first) <= Number.MAX_SAFE_INTEGER
  return isCountable ? { first, count: steps + 1 } : null
}

/**
 * Tells the ends of each line of a run. An output starts its dashes where a line starts: with a `period`
 * above 0 that is where a first dash begins, so that the pattern stays in place.
 */
export function traceLines(
  { dx, dy, base, offset, lead }: HatchFamily,
  { first, count }: LineRun,
  cx: number,
  cy: number,
  reach: number,
  period: number,
  line: (x0: number, y0: number, x1: number, y1: number) => void,
): void {
  for (let i = 0; i < count; i++) {
    const ox = base.x + (first + i) * offset.x
    const oy = base.y + (first + i) * offset.y
    const nearest = (cx - ox) * dx + (cy - oy) * dy
    let from = nearest - reach
    if (period > 0) from = Math.floor((from - lead) / period) * period + lead
    const to = nearest + reach
    line(ox + dx * from, oy + dy * from, ox + dx * to, oy + dy * to)
  }
}
