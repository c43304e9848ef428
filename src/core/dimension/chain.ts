/** The next dimension of a chain: continued from the last one, or from a common baseline. */
import { DEG, dist, normAngle } from '../geometry/matrix.ts'
import { along, angleOf, direction, dot, leftOf, minus } from '../geometry/vectors.ts'
import type { DimensionDefinition, DimensionStyle, Point } from '../model/types.ts'
import { sectorAround } from './angular.ts'
import { dimensionScale } from './sketch.ts'
import type { Definition } from './straight.ts'
import { numberOf } from './variables.ts'

/** Starts where the last dimension ends, on the same dimension line; null for kinds without chains. */
export function continueDimension(
  prev: DimensionDefinition,
  point: Point,
): DimensionDefinition | null {
  if (prev.kind === 'linear' || prev.kind === 'aligned') {
    return nextOnLine(prev, prev.p2, point, prev.at)
  }
  if (prev.kind !== 'angular3') return null
  const { start, sweep, rays } = sectorAround(prev.vertex, prev.p1, prev.p2, prev.at)
  const radius = dist(prev.vertex, prev.at)
  return angleFrom(prev.vertex, start + sweep, rays[1].points[0], point, radius)
}

/** Starts where the last dimension starts, one line spacing further out; null for other kinds. */
export function baselineDimension(
  prev: DimensionDefinition,
  point: Point,
  style: DimensionStyle,
): DimensionDefinition | null {
  const spacing = numberOf(style, 'DIMDLI', 0) * dimensionScale(style)
  if (prev.kind === 'linear' || prev.kind === 'aligned') {
    const n = leftOf(direction(lineAngle(prev) * DEG))
    const side = dot(minus(prev.at, prev.p1), n) < 0 ? -1 : 1
    return nextOnLine(prev, prev.p1, point, along(prev.at, n, side * spacing))
  }
  if (prev.kind !== 'angular3') return null
  const { start, rays } = sectorAround(prev.vertex, prev.p1, prev.p2, prev.at)
  const radius = dist(prev.vertex, prev.at) + spacing
  return angleFrom(prev.vertex, start, rays[0].points[0], point, radius)
}

/** Files round their coordinates, so that points of one line lie a little beside it. */
const ASIDE = 1e-4

/**
 * Along a slope it measures the slope itself, also once that is made steeper: a fixed angle would then tell less.
 * A level or upright row stays in line, wherever its points are moved.
 */
function nextOnLine(
  prev: Definition<'linear' | 'aligned'>,
  p1: Point,
  p2: Point,
  at: Point,
): Definition<'linear' | 'aligned'> {
  const angle = lineAngle(prev)
  const u = direction(angle * DEG)
  const isSlope = prev.kind === 'aligned' && Math.min(Math.abs(u.x), Math.abs(u.y)) > ASIDE
  const isOnSlope = isSlope && Math.abs(dot(minus(p2, p1), leftOf(u))) < ASIDE * dist(p1, p2)
  return isOnSlope ? { kind: 'aligned', p1, p2, at } : { kind: 'linear', p1, p2, at, angle }
}

function lineAngle(def: Definition<'linear' | 'aligned'>): number {
  return def.kind === 'linear' ? (def.angle ?? 0) : angleOf(def.p1, def.p2) / DEG
}

/** The angle from `start` counter-clockwise to `p2`, its arc through the middle of the angle. */
function angleFrom(
  vertex: Point,
  start: number,
  p1: Point,
  p2: Point,
  radius: number,
): Definition<'angular3'> {
  const middle = start + normAngle(angleOf(vertex, p2) - start) / 2
  return { kind: 'angular3', vertex, p1, p2, at: along(vertex, direction(middle), radius) }
}
