import type { Matrix, Point } from '../model/types.ts'
import { compose, dist, rotation, scaling, translation } from './matrix.ts'
import { angleOf } from './vectors.ts'

/** Takes `s1` to `d1` and turns `s2` towards `d2`, onto which it comes when scaling. */
export function alignTransform(
  s1: Point,
  d1: Point,
  s2: Point | null = null,
  d2: Point | null = null,
  scale = false,
): Matrix {
  const move = translation(d1.x - s1.x, d1.y - s1.y)
  if (!s2 || !d2) return move
  const source = dist(s1, s2)
  const destination = dist(d1, d2)
  if (!(source >= 1e-12)) throw new Error('ALIGN: the source points coincide')
  if (!(destination >= 1e-12)) throw new Error('ALIGN: the destination points coincide')
  const factor = scale ? destination / source : 1
  const turn = rotation(angleOf(d1, d2) - angleOf(s1, s2), d1.x, d1.y)
  return compose(turn, compose(scaling(factor, factor, d1.x, d1.y), move))
}
