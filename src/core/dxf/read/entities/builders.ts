/**
 * One builder for each entity type: the record's groups become the entity's fields. A builder gives
 * null when the record can't make an entity.
 *
 * The types that fill large drawings are made as one literal each, so that all entities of a type
 * share one hidden class; rarer ones come from the factories.
 */
import { arrowLength } from '../../../dimension/drawnStyle.ts'
import { DEG } from '../../../geometry/matrix.ts'
import { along, dot, minus, unit } from '../../../geometry/vectors.ts'
import {
  entityHead,
  makeEllipse,
  makeLeader,
  makeSolid,
  makeXline,
} from '../../../model/entities.ts'
import { nameKey } from '../../../model/names.ts'
import type {
  ArcEntity,
  CircleEntity,
  EllipseEntity,
  FaceEntity,
  LeaderEntity,
  LineEntity,
  Point,
  PointEntity,
  SolidEntity,
  XlineEntity,
} from '../../../model/types.ts'
import type { Rec } from '../../records.ts'
import type { ReadContext } from '../readContext.ts'
import type { CommonProperties } from './commonProperties.ts'
import { isOnSheet, ownVariables } from './dimensions.ts'
import { ellipseToPlan } from './planProjection.ts'
import { pointAt, pointsAt } from './points.ts'

export function buildLine(rec: Rec, o: CommonProperties): LineEntity {
  return {
    id: 0,
    type: 'LINE',
    layer: o.layer,
    color: o.color,
    linetype: o.linetype,
    lineweight: o.lineweight,
    ltscale: o.ltscale,
    p1: pointAt(rec, 10),
    p2: pointAt(rec, 11),
  }
}

export function buildCircle(rec: Rec, o: CommonProperties): CircleEntity {
  return {
    id: 0,
    type: 'CIRCLE',
    layer: o.layer,
    color: o.color,
    linetype: o.linetype,
    lineweight: o.lineweight,
    ltscale: o.ltscale,
    c: pointAt(rec, 10),
    r: rec.num(40),
  }
}

export function buildArc(rec: Rec, o: CommonProperties): ArcEntity {
  return {
    id: 0,
    type: 'ARC',
    layer: o.layer,
    color: o.color,
    linetype: o.linetype,
    lineweight: o.lineweight,
    ltscale: o.ltscale,
    c: pointAt(rec, 10),
    r: rec.num(40),
    a0: rec.num(50),
    a1: rec.num(51),
  }
}

export function buildPoint(rec: Rec, o: CommonProperties): PointEntity {
  return {
    id: 0,
    type: 'POINT',
    layer: o.layer,
    color: o.color,
    linetype: o.linetype,
    lineweight: o.lineweight,
    ltscale: o.ltscale,
    p: pointAt(rec, 10),
  }
}

export function buildXline(rec: Rec, o: CommonProperties): XlineEntity | null {
  return makeXline(rec.type === 'RAY' ? 'RAY' : 'XLINE', pointAt(rec, 10), pointAt(rec, 11), o)
}

export function buildEllipse(rec: Rec, o: CommonProperties): EllipseEntity | LineEntity | null {
  const ends = [rec.num(41), rec.num(42, 2 * Math.PI)] as const
  const ellipse = makeEllipse(pointAt(rec, 10), pointAt(rec, 11), rec.num(40, 1), ...ends, o)
  return ellipseToPlan(rec, ellipse)
}

function corners(rec: Rec): Point[] {
  const last = rec.has(13) ? 13 : 12
  return [pointAt(rec, 10), pointAt(rec, 11), pointAt(rec, 12), pointAt(rec, last)]
}

export function buildSolid(rec: Rec, o: CommonProperties): SolidEntity {
  return makeSolid(corners(rec), o)
}

export function buildFace(rec: Rec, o: CommonProperties): FaceEntity {
  return Object.assign(entityHead('3DFACE', o), { pts: corners(rec), inv: rec.int(70) & 15 })
}

/** What a leader leads to. */
const [TOLERANCE, NO_TEXT] = [1, 3]

export function buildLeader(
  rec: Rec,
  o: CommonProperties,
  context: ReadContext,
): LeaderEntity | null {
  const points = pointsAt(rec, 10)
  if (points.length < 2) return null
  const leader = makeLeader(points, { ...o, arrow: rec.int(71, 1) !== 0 })
  if (rec.int(72) === 1) leader.curved = true
  const style = rec.name(3, 'Standard')
  if (nameKey(style) !== 'STANDARD') leader.style = style
  const overrides = ownVariables(rec, context)
  if (overrides) leader.dimOverrides = overrides
  if (rec.int(75) === 1 && rec.int(73, NO_TEXT) <= TOLERANCE)
    addHookLine(leader.pts, rec, arrowLength(context.doc, leader, isOnSheet(rec)))
  return leader
}

/** A last piece that runs nearer to the direction of the text than this is a hook line itself. */
const HOOK_ANGLE = 15 * DEG

/** A hook line is the short last piece, along the text. Some converters tell of it, but leave out where it begins. */
function addHookLine(points: Point[], rec: Rec, length: number): void {
  const [before, end] = points.slice(-2)
  const level = unit({ x: rec.num(211, 1), y: rec.num(221) }) ?? { x: 1, y: 0 }
  const arriving = unit(minus(end, before))
  if (!arriving || Math.abs(dot(arriving, level)) > Math.cos(HOOK_ANGLE)) return
  points.splice(-1, 0, along(end, level, rec.int(74, 1) ? length : -length))
}
