/**
 * TRIM cuts away what lies under the pick between the nearest crossings; EXTEND moves the end nearest
 * the pick on to the first boundary. Curves stay exact: an entity is seen as a course from its start,
 * and its pieces are cut between two places on it.
 */
import { cloneEntity } from '../../model/document.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type {
  ArcEntity,
  CircleEntity,
  Document,
  EllipseEntity,
  Entity,
  LineEntity,
  Point,
  PolylineEntity,
  SplineEntity,
  XlineEntity,
} from '../../model/types.ts'
import { nurbsOf, splineEntity } from '../curves/nurbs.ts'
import { curveOfNurbs, derivsAt, domain, isClosed, slice } from '../curves/nurbsCurve.ts'
import { nearestParam } from '../curves/nurbsHits.ts'
import { crossingsWith, splineHits } from '../intersect.ts'
import { ccwSweep, DEG, dist, EPS, ellipseAxes, normAngle, roundOff, TAU } from '../matrix.ts'
import { ellipseFull, ellipseParam, plParams, plSegs, plSlice } from '../polylineParams.ts'
import { unsupported } from './unsupported.ts'

export interface TrimResult {
  /** The first piece takes the place of the entity and has its id; the others are new. */
  replace: Entity[]
}

/** An entity as a way from its start, 0, to its end, `length`, in whatever measure suits it. */
interface Course {
  length: number
  closed: boolean
  /** Where the pick lies. */
  pick: number
  crossings: number[]
  /** Places closer than this are the same. */
  slack: (at: number) => number
  piece: (from: number, to: number) => Entity
}

/** Null when nothing crosses the entity; `doc` gives block references and dimensions their outlines. */
export function trimEntity(
  e: Entity,
  edges: readonly Entity[],
  pick: Point,
  doc: Document | null = null,
): TrimResult | null {
  if (e.type === 'SPLINE') {
    const course = splineCourse(e, edges, pick, doc)
    return course && trimCourse(e, course)
  }
  const crossings = crossingsWith(e, doc)
  const hits = edges.flatMap((edge) => crossings(edge))
  if (!hits.length) return null
  switch (e.type) {
    case 'LINE':
      return trimCourse(e, lineCourse(e, hits, pick))
    case 'XLINE':
    case 'RAY':
      return trimEndless(e, hits, pick)
    case 'ARC':
      return trimCourse(e, arcCourse(e, hits, pick))
    case 'CIRCLE':
      return trimCourse(e, circleCourse(e, hits, pick))
    case 'ELLIPSE':
      return trimCourse(e, ellipseCourse(e, hits, pick))
    case 'LWPOLYLINE':
      return trimCourse(e, polylineCourse(e, hits, pick))
    default:
      throw unsupported(`trim of ${e.type}`, notPossibleWith(e.type))
  }
}

function trimCourse(e: Entity, course: Course): TrimResult | null {
  const { length, closed, pick, slack, piece } = course
  const places = distinct(
    course.crossings.flatMap((at) => {
      if (closed) return [at >= length - slack(at) ? 0 : at]
      return at > slack(at) && at < length - slack(at) ? [at] : []
    }),
    slack,
  )
  const before = places.findLast((at) => at <= pick)
  const after = places.find((at) => at > pick)
  if (closed) {
    if (places.length < 2) return null
    const from = after ?? places[0] + length
    const to = before ?? places[places.length - 1] - length
    return withIds(e, [piece(from, to + length)])
  }
  const pieces: Entity[] = []
  if (before !== undefined) pieces.push(piece(0, before))
  if (after !== undefined) pieces.push(piece(after, length))
  return withIds(e, pieces)
}

/** In order, each place once. */
function distinct(places: readonly number[], slack: (at: number) => number): number[] {
  const kept: number[] = []
  for (const at of [...places].sort((a, b) => a - b)) {
    if (!kept.length || at - kept[kept.length - 1] > slack(at)) kept.push(at)
  }
  return kept
}

function withIds(e: Entity, pieces: Entity[]): TrimResult {
  pieces.forEach((piece, i) => {
    piece.id = i === 0 ? e.id : 0
  })
  return { replace: pieces }
}

/** The least difference between places, where `speed` drawing units make one unit of the course. */
function slackAt(p: Point, speed: number): number {
  return Math.max(EPS, speed > 0 ? Math.min(roundOff(p) / speed, 1e-3) : 0)
}

function lineCourse(e: LineEntity, hits: readonly Point[], pick: Point): Course {
  const { p1, p2 } = e
  const d = { x: p2.x - p1.x, y: p2.y - p1.y }
  const along = (p: Point) => ((p.x - p1.x) * d.x + (p.y - p1.y) * d.y) / (d.x * d.x + d.y * d.y)
  const at = (t: number): Point => {
    if (t === 0 || t === 1) return t ? { ...p2 } : { ...p1 }
    return { x: p1.x + t * d.x, y: p1.y + t * d.y }
  }
  const slack = slackAt(p1, dist(p1, p2))
  return {
    length: 1,
    closed: false,
    pick: along(pick),
    crossings: hits.map(along),
    slack: () => slack,
    piece: (from, to) => ({ ...cloneEntity(e), p1: at(from), p2: at(to) }),
  }
}

/** The place of a direction on a turn that need not be whole; beyond its ends, the nearer end. */
function pickOnTurn(angle: number, start: number, sweep: number): number {
  const travelled = normAngle(angle - start)
  if (travelled <= sweep) return travelled
  return travelled - sweep < TAU - travelled ? sweep : 0
}

function arcCourse(e: ArcEntity, hits: readonly Point[], pick: Point): Course {
  const a0 = e.a0 * DEG
  const sweep = ccwSweep(a0, e.a1 * DEG)
  const angle = (p: Point) => Math.atan2(p.y - e.c.y, p.x - e.c.x)
  const slack = slackAt(e.c, e.r)
  return {
    length: sweep,
    closed: false,
    pick: pickOnTurn(angle(pick), a0, sweep),
    crossings: hits.map((p) => normAngle(angle(p) - a0)),
    slack: () => slack,
    // The end that stays is the one stored, not one computed from it.
    piece: (from, to) => ({
      ...cloneEntity(e),
      a0: from === 0 ? e.a0 : normAngle(a0 + from) / DEG,
      a1: to === sweep ? e.a1 : normAngle(a0 + to) / DEG,
    }),
  }
}

function circleCourse(e: CircleEntity, hits: readonly Point[], pick: Point): Course {
  const angle = (p: Point) => normAngle(Math.atan2(p.y - e.c.y, p.x - e.c.x))
  const slack = slackAt(e.c, e.r)
  return {
    length: TAU,
    closed: true,
    pick: angle(pick),
    crossings: hits.map(angle),
    slack: () => slack,
    piece: (from, to): ArcEntity => ({
      ...cloneEntity(e),
      type: 'ARC',
      a0: normAngle(from) / DEG,
      a1: normAngle(to) / DEG,
    }),
  }
}

function ellipseCourse(e: EllipseEntity, hits: readonly Point[], pick: Point): Course {
  const closed = ellipseFull(e)
  const start = normAngle(e.a0 ?? 0)
  const sweep = closed ? TAU : ccwSweep(start, normAngle(e.a1 ?? TAU))
  const { v } = ellipseAxes(e)
  const slack = slackAt(e.c, Math.hypot(v.x, v.y))
  return {
    length: sweep,
    closed,
    pick: pickOnTurn(ellipseParam(e, pick), start, sweep),
    crossings: hits.map((p) => normAngle(ellipseParam(e, p) - start)),
    slack: () => slack,
    piece: (from, to) => ({
      ...cloneEntity(e),
      a0: normAngle(start + from),
      a1: normAngle(start + to),
    }),
  }
}

function polylineCourse(e: PolylineEntity, hits: readonly Point[], pick: Point): Course {
  const segments = plSegs(e)
  const paramOf = plParams(segments)
  const last = segments.length - 1
  return {
    length: segments.length,
    closed: e.closed,
    pick: paramOf(pick),
    crossings: hits.map(paramOf),
    slack: (at) => {
      const segment = segments[Math.min(last, Math.floor(at))]
      return slackAt(segment.a, segment.len)
    },
    piece: (from, to) => ({
      ...cloneEntity(e),
      closed: false,
      vertices: plSlice(segments, from, to),
    }),
  }
}

function splineCourse(
  e: SplineEntity,
  edges: readonly Entity[],
  pick: Point,
  doc: Document | null,
): Course | null {
  const curve = nurbsOf(e)
  if (!curve) throw unsupported('trim of a spline without control or fit points')
  const adaptor = curveOfNurbs(curve)
  const hits = edges.flatMap((edge) => splineHits(adaptor, edge, doc))
  if (!hits.length) return null
  const [t0, t1] = domain(curve)
  return {
    length: t1 - t0,
    closed: isClosed(curve),
    pick: nearestParam(curve, pick) - t0,
    crossings: hits.map(({ t }) => t - t0),
    slack: (at) => {
      const { p, d1 } = derivsAt(curve, Math.min(t1, t0 + at))
      return slackAt(p, Math.hypot(d1.x, d1.y))
    },
    piece: (from, to) => splineEntity(e, slice(curve, t0 + from, t0 + to)),
  }
}

/** A construction line leaves rays, a ray a line and a ray. */
function trimEndless(e: XlineEntity, hits: readonly Point[], pick: Point): TrimResult {
  const length = Math.hypot(e.dir.x, e.dir.y)
  const u = { x: e.dir.x / length, y: e.dir.y / length }
  const along = (p: Point) => (p.x - e.p.x) * u.x + (p.y - e.p.y) * u.y
  const at = (t: number): Point => ({ x: e.p.x + t * u.x, y: e.p.y + t * u.y })
  const slack = slackAt(e.p, 1)
  const isRay = e.type === 'RAY'
  const places = distinct(
    hits.map(along).filter((t) => !isRay || t > slack),
    () => slack,
  )
  const picked = along(pick)
  const before = places.findLast((t) => t <= picked)
  const after = places.find((t) => t > picked)

  const { p, dir: _dir, type: _type, ...head } = cloneEntity(e)
  const ray = (from: number, sign: number): XlineEntity => ({
    ...head,
    type: 'RAY',
    p: at(from),
    dir: { x: sign * u.x, y: sign * u.y },
  })
  const pieces: Entity[] = []
  if (before !== undefined) {
    pieces.push(isRay ? { ...head, type: 'LINE', p1: p, p2: at(before) } : ray(before, -1))
  }
  if (after !== undefined) pieces.push(ray(after, 1))
  return withIds(e, pieces)
}
