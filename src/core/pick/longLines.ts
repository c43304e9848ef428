/**
 * Lines that may have millions of points, looked at only near a place: runs of neighbours share a box, made in
 * one pass over the points.
 */
import { boxesTouch } from '../geometry/boxes.ts'
import { CLOSELY } from '../geometry/chords.ts'
import { polylinePoints } from '../geometry/curvePoints.ts'
import { crossesBeside } from '../geometry/intersect.ts'
import { dist } from '../geometry/matrix.ts'
import type { Box, Entity, LeaderEntity, Point, PolylineEntity, Vertex } from '../model/types.ts'

/** Points that share one box. */
const RUN = 64

type LinePoint = Point & { bulge?: number }

/** The points are those of the entity itself. */
export interface Line {
  points: readonly LinePoint[]
  closed: boolean
}

/** What has its points for grips and snaps. */
export type PointedEntity = PolylineEntity | LeaderEntity

export function lineOf(e: PointedEntity): Line {
  return e.type === 'LEADER'
    ? { points: e.pts, closed: false }
    : { points: e.vertices, closed: e.closed }
}

/** With fewer points it is as quick to look at all of them. */
export function isLong(e: Entity): e is PointedEntity {
  return (
    (e.type === 'LWPOLYLINE' && e.vertices.length > RUN) ||
    (e.type === 'LEADER' && e.pts.length > RUN)
  )
}

/** The lines that an entity consists of when one of them is long; null for any other. */
export function longLinesOf(e: Entity): Line[] | null {
  if (isLong(e)) return e.type === 'LEADER' && e.curved ? null : [lineOf(e)]
  if (e.type !== 'HATCH') return null
  const lines: Line[] = []
  for (const loop of e.loops) {
    if (loop.segs) return null
    lines.push({ points: loop.pts, closed: loop.closed !== false })
  }
  return lines.some(({ points }) => points.length > RUN) ? lines : null
}

export function segmentCount({ points, closed }: Line): number {
  return closed ? points.length : Math.max(0, points.length - 1)
}

export function segmentEnds({ points }: Line, i: number): [LinePoint, LinePoint] {
  return [points[i], points[i + 1 === points.length ? 0 : i + 1]]
}

export const asVertex = (p: LinePoint): Vertex => ({ bulge: 0, ...p })

/** The points from `from` up to `to`. */
export interface PointRun {
  from: number
  to: number
  /** Around the points and the segments that start at them. */
  box: Box
}

/** By the list of points: an edit makes a new one. */
const known = new WeakMap<readonly LinePoint[], readonly PointRun[]>()

export function pointRuns(line: Line): readonly PointRun[] {
  const { points } = line
  let runs = known.get(points)
  if (!runs) {
    runs = Array.from({ length: Math.ceil(points.length / RUN) }, (_, i) => {
      const from = i * RUN
      const to = Math.min(from + RUN, points.length)
      return { from, to, box: boxOfRun(points, from, to) }
    })
    known.set(points, runs)
  }
  return runs
}

/** Up to the next point, whether or not the line is closed. */
function boxOfRun(points: readonly LinePoint[], from: number, to: number): Box {
  const box = { minx: Infinity, miny: Infinity, maxx: -Infinity, maxy: -Infinity }
  for (let i = from; i < to; i++) {
    const a = points[i]
    const b = points[i + 1 === points.length ? 0 : i + 1]
    const beyond = a.bulge ? arcReach(a, b, a.bulge) : 0
    box.minx = Math.min(box.minx, a.x - beyond, b.x - beyond)
    box.miny = Math.min(box.miny, a.y - beyond, b.y - beyond)
    box.maxx = Math.max(box.maxx, a.x + beyond, b.x + beyond)
    box.maxy = Math.max(box.maxy, a.y + beyond, b.y + beyond)
  }
  return box
}

/** How far an arc may leave the box of its ends: it lies in a circle around their middle that holds its top. */
function arcReach(a: Point, b: Point, bulge: number): number {
  return (dist(a, b) / 2) * Math.max(Math.abs(bulge), 1)
}

/** The segments near `box`, each by the number of its first point. */
export function segmentsNear(line: Line, box: Box): number[] {
  const segments = segmentCount(line)
  const { points } = line
  const found: number[] = []
  for (const run of pointRuns(line)) {
    if (!boxesTouch(run.box, box)) continue
    const end = Math.min(run.to, segments)
    for (let i = run.from; i < end; i++) {
      if (boxesTouch(boxOfRun(points, i, i + 1), box)) found.push(i)
    }
  }
  return found
}

/** Whether `p` lies within a closed line, by the even-odd rule: only what lies beside it is looked at. */
export function surrounds(line: Line, p: Point): boolean {
  const beside = { minx: p.x, miny: p.y, maxx: Infinity, maxy: p.y }
  let isInside = false
  for (const i of segmentsNear({ ...line, closed: true }, beside)) {
    const vertices = segmentEnds(line, i).map(asVertex)
    const chords = polylinePoints({ vertices, closed: false }, CLOSELY)
    for (let k = 1; k < chords.length; k++)
      if (crossesBeside(chords[k - 1], chords[k], p)) isInside = !isInside
  }
  return isInside
}
