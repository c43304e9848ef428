/** The same curve, run through from its end. */
import type { SplineEntity } from '../../model/types.ts'

type Course = Pick<SplineEntity, 'ctrl' | 'fit' | 'knots' | 'weights'>

export function reversedCurve({ ctrl, fit, knots, weights }: Course): Course {
  // Each knot is mirrored within the same range, and reversing restores rising order: 0, 0, 1, 3,
  // 3 becomes 0, 0, 2, 3, 3.
  const ends = knots[0] + knots[knots.length - 1]
  return {
    ctrl: ctrl.toReversed(),
    fit: fit.toReversed(),
    knots: ctrl.length ? knots.map((knot) => ends - knot).reverse() : knots,
    weights: weights?.toReversed() ?? null,
  }
}
