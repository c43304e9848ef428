/** LENGTHEN: a line or arc grows or shrinks at the end nearest to the pick. */
import { ccwSweep, DEG, dist, normAngle, TAU } from '../../geometry/matrix.ts'
import { along, angleOf, dot, minus, polar } from '../../geometry/vectors.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type { ArcEntity, Entity, LineEntity, Point } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import {
  clone,
  emptySet,
  geometryError,
  heading,
  NO_LENGTH,
  storedAngle,
  unsupportedError,
} from './editSets.ts'

export interface LengthenOptions {
  /** By a difference, to a share in percent, to a length, or up to `point`. */
  mode?: 'delta' | 'percent' | 'total' | 'dynamic'
  value?: number
  /** For an arc: `value` is degrees of its angle instead of length. */
  angle?: boolean
  point?: Point
}

export function lengthen(e: Entity, pick: Point, options: LengthenOptions = {}): EditSet {
  switch (e.type) {
    case 'LINE':
      return { ...emptySet(), change: [lengthenLine(e, pick, options)] }
    case 'ARC':
      return { ...emptySet(), change: [lengthenArc(e, pick, options)] }
    default:
      throw unsupportedError(`lengthen of ${e.type}`, notPossibleWith(e.type))
  }
}

/** The new size, `perUnit` turning the value given into its unit. */
function grown(
  size: number,
  { mode = 'delta', value = 0 }: LengthenOptions,
  perUnit: number,
  upToPoint: () => number,
): number {
  switch (mode) {
    case 'delta':
      return size + value * perUnit
    case 'percent':
      return (size * value) / 100
    case 'total':
      return value * perUnit
    case 'dynamic':
      return upToPoint()
  }
}

function lengthenLine(e: LineEntity, pick: Point, options: LengthenOptions): LineEntity {
  const movesStart = dist(pick, e.p1) < dist(pick, e.p2)
  const [moving, fixed] = movesStart ? [e.p1, e.p2] : [e.p2, e.p1]
  const d = heading(minus(moving, fixed))
  const length = grown(dist(moving, fixed), options, 1, () =>
    dot(minus(options.point ?? moving, fixed), d),
  )
  if (!(length > NO_LENGTH)) throw geometryError('the new length must be positive')
  const end = along(fixed, d, length)
  return { ...clone(e), ...(movesStart ? { p1: end } : { p2: end }) }
}

function lengthenArc(e: ArcEntity, pick: Point, options: LengthenOptions): ArcEntity {
  const start = e.a0 * DEG
  const sweep = ccwSweep(start, e.a1 * DEG)
  const end = start + sweep
  const [first, last] = [polar(e.c, e.r, start), polar(e.c, e.r, end)]
  const movesStart = dist(pick, first) < dist(pick, last)
  const newSweep = grown(sweep, options, options.angle ? DEG : 1 / e.r, () => {
    const at = angleOf(e.c, options.point ?? (movesStart ? first : last))
    return normAngle(movesStart ? end - at : at - start)
  })
  if (!(newSweep > 1e-9 && newSweep < TAU - 1e-9)) {
    throw geometryError('the new arc angle must be between 0 and 360 degrees')
  }
  const angles = movesStart
    ? { a0: storedAngle(end - newSweep) }
    : { a1: storedAngle(start + newSweep) }
  return { ...clone(e), ...angles }
}
