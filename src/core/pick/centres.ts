/** The centre that an arc turns around: the arc is found there too, wherever that lies. */
import { boxOrNull } from '../geometry/bounds.ts'
import { boxDist, longerSide } from '../geometry/boxes.ts'
import type { Entity, Point } from '../model/types.ts'

export function centreOf(e: Entity): Point | null {
  return e.type === 'ARC' || e.type === 'ELLIPSE' ? e.c : null
}

/** In sizes of the arc. A bend of a pipe turns around a nearer one, a bend of a road may not. */
const FARTHEST = 4

/** The centre, if a block that holds the arc reaches up to there. */
export function nearCentreOf(e: Entity): Point | null {
  const centre = centreOf(e)
  const box = centre && boxOrNull(e)
  return box && boxDist(box, centre) <= FARTHEST * longerSide(box) ? centre : null
}
