/**
 * TRIM cuts away what lies under the pick between the nearest crossings. Curves stay exact: an entity is seen
 * as a course from its start, and its pieces are cut between two places on it.
 */
import { nurbsOf } from '../../geometry/curves/nurbs.ts'
import { curveOfNurbs, domain } from '../../geometry/curves/nurbsCurve.ts'
import { crossingsWith, splineHits } from '../../geometry/intersect.ts'
import { cloneEntity } from '../../model/document.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type { Document, Entity, Point, SplineEntity, XlineEntity } from '../../model/types.ts'
import {
  arcCourse,
  type Course,
  circleCourse,
  ellipseCourse,
  lineCourse,
  polylineCourse,
  slackAt,
  splineCourse,
} from './courses.ts'
import { unsupported } from './unsupported.ts'

export interface TrimResult {
  /** The first piece takes the place of the entity and has its id; the others are new. */
  replace: Entity[]
}

/** Null when nothing crosses the entity; `doc` gives block references and dimensions their outlines. */
export function trimEntity(
  e: Entity,
  edges: readonly Entity[],
  pick: Point,
  doc: Document | null = null,
): TrimResult | null {
  if (e.type === 'SPLINE') return trimSpline(e, edges, pick, doc)
  const crossings = crossingsWith(e, doc)
  const hits = edges.flatMap((edge) => crossings(edge))
  if (!hits.length) return null
  const along = (course: Course) =>
    trimCourse(e, course, course.placeOf(pick), hits.map(course.placeOf))
  switch (e.type) {
    case 'LINE':
      return along(lineCourse(e))
    case 'XLINE':
    case 'RAY':
      return trimEndless(e, hits, pick)
    case 'ARC':
      return along(arcCourse(e))
    case 'CIRCLE':
      return along(circleCourse(e))
    case 'ELLIPSE':
      return along(ellipseCourse(e))
    case 'LWPOLYLINE':
      return along(polylineCourse(e))
    default:
      throw unsupported(`trim of ${e.type}`, notPossibleWith(e.type))
  }
}

/** The places of crossings on a spline are known: where it crosses itself, a point alone has two. */
function trimSpline(
  e: SplineEntity,
  edges: readonly Entity[],
  pick: Point,
  doc: Document | null,
): TrimResult | null {
  const curve = nurbsOf(e)
  if (!curve) throw unsupported('trim of a spline without control or fit points')
  const adaptor = curveOfNurbs(curve)
  const hits = edges.flatMap((edge) => splineHits(adaptor, edge, doc))
  if (!hits.length) return null
  const course = splineCourse(e, curve)
  const [start] = domain(curve)
  const crossings = hits.map(({ t }) => t - start)
  return trimCourse(e, course, course.placeOf(pick), crossings)
}

function trimCourse(
  e: Entity,
  { length, closed, slack, piece }: Course,
  pick: number,
  crossings: readonly number[],
): TrimResult | null {
  const places = distinct(
    crossings.flatMap((at) => {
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
