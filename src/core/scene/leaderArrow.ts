/** The arrowhead of a LEADER: its dimension style says how it looks, and what the leader sets for itself. */
import { arrowEntities } from '../dimension/arrows.ts'
import { blockNamed } from '../dimension/blockNames.ts'
import { arrowLength } from '../dimension/drawnStyle.ts'
import { textOf } from '../dimension/variables.ts'
import { leaderPoints } from '../geometry/curvePoints.ts'
import { dist } from '../geometry/matrix.ts'
import { BY_OBJECT } from '../geometry/parts/byObject.ts'
import { minus, unit } from '../geometry/vectors.ts'
import { ownDimStyle } from '../model/dimensionStyles.ts'
import type { Document, Entity, LeaderEntity } from '../model/types.ts'

/** None when it would be longer than the segment it sits on. */
export function leaderArrow(leader: LeaderEntity, doc: Document): Entity[] {
  const { pts, arrow, curved } = leader
  if (arrow === false || pts.length < 2) return []
  const style = ownDimStyle(doc, leader)
  const size = arrowLength(doc, leader)
  const [tip] = pts
  const [next] = (curved ? leaderPoints(leader) : [pts[1]]).filter((p) => dist(p, tip) >= size)
  const direction = size > 0 && next && unit(minus(tip, next))
  if (!direction) return []
  const kind = textOf(style, 'DIMLDRBLK') ?? ''
  return arrowEntities(kind, tip, direction, size, BY_OBJECT, (name) => blockNamed(doc, name))
}
