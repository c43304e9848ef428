/** EXTEND: straight ends run on along their line, curved ones along their circle or ellipse. */
import { nurbsOf, splineEntity } from '../../geometry/curves/nurbs.ts'
import {
  derivsAt,
  domain,
  isClosed,
  joinCurves,
  lineNurbs,
  subCurve,
} from '../../geometry/curves/nurbsCurve.ts'
import { crossingsWith } from '../../geometry/intersect.ts'
import {
  arcToBulge,
  ccwSweep,
  DEG,
  dist,
  EPS,
  ellipseAxes,
  ellipsePoint,
  normAngle,
  roundOff,
  TAU,
} from '../../geometry/matrix.ts'
import { ellipseFull, ellipseParam, plSegs } from '../../geometry/polylineParams.ts'
import { polar } from '../../geometry/vectors.ts'
import { cloneEntity } from '../../model/document.ts'
import { makeCircle, makeLine } from '../../model/entities.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type {
  ArcEntity,
  Document,
  EllipseEntity,
  Entity,
  LineEntity,
  Point,
  PolylineEntity,
  SplineEntity,
} from '../../model/types.ts'
import { unsupported } from './unsupported.ts'

/** How far a straight end looks for a boundary. */
const REACH = 1e7

type Crossings = (probe: Entity) => Point[]

/**
 * The entity with the end nearest `pick` moved on to the first boundary, or null when it reaches none.
 * `doc` gives block references and dimensions among the boundaries their outlines.
 */
export function extendEntity(
  e: Entity,
  boundaries: readonly Entity[],
  pick: Point,
  doc: Document | null = null,
): Entity | null {
  const crossings: Crossings = (probe) => {
    const crossingsOfProbe = crossingsWith(probe, doc)
    return boundaries.flatMap((boundary) => crossingsOfProbe(boundary))
  }
  const extended = extend(e, pick, crossings)
  if (extended) extended.id = e.id
  return extended
}

export function isWithoutEnds(e: Entity): boolean {
  if (e.type === 'LWPOLYLINE' || e.type === 'SPLINE') return e.closed
  return e.type === 'CIRCLE' || (e.type === 'ELLIPSE' && ellipseFull(e))
}

function extend(e: Entity, pick: Point, crossings: Crossings): Entity | null {
  switch (e.type) {
    case 'LINE':
      return extendLine(e, pick, crossings)
    case 'ARC':
      return extendArc(e, pick, crossings)
    case 'LWPOLYLINE':
      return extendPolyline(e, pick, crossings)
    case 'ELLIPSE':
      return extendEllipse(e, pick, crossings)
    case 'SPLINE':
      return extendSpline(e, pick, crossings)
    default:
      throw unsupported(`extend of ${e.type}`, notPossibleWith(e.type))
  }
}

/** The first boundary ahead of `from` in a direction of any length. */
function ahead(from: Point, direction: Point, crossings: Crossings): Point | null {
  const length = Math.hypot(direction.x, direction.y)
  if (!(length >= EPS)) return null
  const u = { x: direction.x / length, y: direction.y / length }
  const probe = makeLine(from, { x: from.x + REACH * u.x, y: from.y + REACH * u.y })
  let hit: Point | null = null
  // On so long a line the crossings reach back behind its start.
  let least = Infinity
  const nearest = EPS + roundOff(from)
  for (const p of crossings(probe)) {
    const distance = (p.x - from.x) * u.x + (p.y - from.y) * u.y
    if (distance > nearest && distance < least) [hit, least] = [p, distance]
  }
  // Exactly on the line, so that the extended end doesn't turn it.
  return hit && { x: from.x + least * u.x, y: from.y + least * u.y }
}

interface Growth {
  p: Point
  by: number
}

/** Of the crossings of a whole turn, the one reached first; the end may not come round to the other. */
function leastGrowth(
  points: readonly Point[],
  growthTo: (p: Point) => number,
  sweep: number,
  radius: number,
): Growth | null {
  let least: Growth | null = null
  for (const p of points) {
    const by = growthTo(p)
    const slack = EPS + (radius > 0 ? roundOff(p) / radius : 0)
    if (by > slack && by < TAU - sweep - slack && (!least || by < least.by)) least = { p, by }
  }
  return least
}

const isNearer = (pick: Point, a: Point, b: Point): boolean => dist(pick, a) < dist(pick, b)

function extendLine(e: LineEntity, pick: Point, crossings: Crossings): Entity | null {
  const atStart = isNearer(pick, e.p1, e.p2)
  const [end, other] = atStart ? [e.p1, e.p2] : [e.p2, e.p1]
  const hit = ahead(end, { x: end.x - other.x, y: end.y - other.y }, crossings)
  return hit && { ...cloneEntity(e), ...(atStart ? { p1: hit } : { p2: hit }) }
}

function extendArc(e: ArcEntity, pick: Point, crossings: Crossings): Entity | null {
  const { c, r } = e
  const a0 = e.a0 * DEG
  const sweep = ccwSweep(a0, e.a1 * DEG)
  const atStart = isNearer(pick, polar(c, r, a0), polar(c, r, a0 + sweep))
  const angle = (p: Point) => Math.atan2(p.y - c.y, p.x - c.x)
  const growth = leastGrowth(
    crossings(makeCircle(c, r)),
    (p) => normAngle(atStart ? a0 - angle(p) : angle(p) - (a0 + sweep)),
    sweep,
    r,
  )
  if (!growth) return null
  const moved = normAngle(angle(growth.p)) / DEG
  return { ...cloneEntity(e), ...(atStart ? { a0: moved } : { a1: moved }) }
}

function extendPolyline(e: PolylineEntity, pick: Point, crossings: Crossings): Entity | null {
  const segments = e.closed ? [] : plSegs(e)
  if (!segments.length) return null
  const last = e.vertices.length - 1
  const atStart = isNearer(pick, e.vertices[0], e.vertices[last])
  const { a, b, arc } = segments[atStart ? 0 : segments.length - 1]
  const [end, other] = atStart ? [a, b] : [b, a]

  let hit: Point | null
  let bulge: number | null = null
  if (arc) {
    const { c, r, a0, sweep } = arc
    const turn = Math.sign(sweep)
    const angle = (p: Point) => Math.atan2(p.y - c.y, p.x - c.x)
    const growth = leastGrowth(
      crossings(makeCircle(c, r)),
      (p) => normAngle(turn * (atStart ? a0 - angle(p) : angle(p) - (a0 + sweep))),
      Math.abs(sweep),
      r,
    )
    hit = growth?.p ?? null
    if (growth) bulge = arcToBulge(sweep + turn * growth.by)
  } else {
    hit = ahead(end, { x: end.x - other.x, y: end.y - other.y }, crossings)
  }
  if (!hit) return null
  const copy = cloneEntity(e)
  Object.assign(copy.vertices[atStart ? 0 : last], { x: hit.x, y: hit.y })
  if (bulge !== null) copy.vertices[atStart ? 0 : last - 1].bulge = bulge
  return copy
}

function extendEllipse(e: EllipseEntity, pick: Point, crossings: Crossings): Entity | null {
  if (ellipseFull(e)) return null
  const a0 = normAngle(e.a0 ?? 0)
  const sweep = ccwSweep(a0, normAngle(e.a1 ?? TAU))
  const atStart = isNearer(pick, ellipsePoint(e, a0), ellipsePoint(e, a0 + sweep))
  const { v } = ellipseAxes(e)
  const growth = leastGrowth(
    crossings({ ...e, a0: 0, a1: TAU }),
    (p) => normAngle(atStart ? a0 - ellipseParam(e, p) : ellipseParam(e, p) - (a0 + sweep)),
    sweep,
    Math.hypot(v.x, v.y),
  )
  if (!growth) return null
  const moved = normAngle(ellipseParam(e, growth.p))
  return { ...cloneEntity(e), ...(atStart ? { a0: moved } : { a1: moved }) }
}

/** The curve stays as it is; a straight piece along the end's tangent carries it on. */
function extendSpline(e: SplineEntity, pick: Point, crossings: Crossings): Entity | null {
  const whole = nurbsOf(e)
  if (!whole || isClosed(whole)) return null
  const [t0, t1] = domain(whole)
  const curve = subCurve(whole, t0, t1)
  const start = derivsAt(curve, t0)
  const end = derivsAt(curve, t1, true)
  const atStart = isNearer(pick, start.p, end.p)
  const { p, d1 } = atStart ? start : end
  const speed = Math.hypot(d1.x, d1.y)
  if (!(speed > 0)) return null
  const sign = atStart ? -1 : 1
  const hit = ahead(p, { x: (sign * d1.x) / speed, y: (sign * d1.y) / speed }, crossings)
  if (!hit) return null
  const duration = dist(p, hit) / speed
  const joined = atStart
    ? joinCurves(lineNurbs(hit, p, curve.p, t0 - duration, duration), curve)
    : joinCurves(curve, lineNurbs(p, hit, curve.p, t1, duration))
  return splineEntity(e, joined)
}
