/**
 * One builder for each entity type: the record's groups become the entity's fields. A builder gives
 * null when the record can't make an entity.
 *
 * The types that fill large drawings are made as one literal each, so that all entities of a type
 * share one hidden class; rarer ones come from the factories.
 */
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
import { ownVariables } from './dimensions.ts'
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

export function buildEllipse(rec: Rec, o: CommonProperties): EllipseEntity | null {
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
  return leader
}
