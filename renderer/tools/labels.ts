/** What a tool measures, as labels at the cursor show it. */
import { DEG, inTurn } from '../../src/core/geometry/matrix.ts'
import { toPlaces } from '../../src/core/geometry/rounding.ts'
import { angleOf } from '../../src/core/geometry/vectors.ts'
import type { Point } from '../../src/core/model/types.ts'

/** A measured number as a short text for a label at the cursor. */
export function fmt(value: number): string {
  const size = Math.abs(value)
  if (size >= 1000) return String(Number(toPlaces(value, 1)))
  return String(Number(size >= 1 ? toPlaces(value, 3) : value.toPrecision(4)))
}

/** How far `b` is turned about `a`, counter-clockwise from the right, in degrees from 0 up to 360. */
export function turnOf(a: Point, b: Point): number {
  return inTurn(angleOf(a, b) / DEG)
}
