/** Entities as outlines in world coordinates: the plain shapes that the pen draws. */
import {
  bulgeToArc,
  ccwSweep,
  DEG,
  EPS,
  normAngle,
  STRAIGHT_BULGE,
  TAU,
} from '../geometry/matrix.ts'
import { type Placement, pen } from '../geometry/outlines/pen.ts'
import { cross, plus, scaled } from '../geometry/vectors.ts'
import type {
  ArcEntity,
  CircleEntity,
  EllipseEntity,
  LineEntity,
  Point,
  PolylineEntity,
  Vertex,
} from '../model/types.ts'
import { type FillItem, type PathItem, pathItem, type ResolvedStyle } from './sceneItems.ts'

/** What is drawn as one path that follows the entity itself. */
export type OutlinedEntity = LineEntity | CircleEntity | ArcEntity | EllipseEntity | PolylineEntity

export function writeOutline(e: OutlinedEntity, place: Placement): void {
  pen.begin()
  switch (e.type) {
    case 'LINE':
      pen.move(place.x(e.p1.x, e.p1.y), place.y(e.p1.x, e.p1.y))
      pen.line(place.x(e.p2.x, e.p2.y), place.y(e.p2.x, e.p2.y))
      return
    case 'CIRCLE': {
      const cx = place.x(e.c.x, e.c.y)
      const cy = place.y(e.c.x, e.c.y)
      const r = e.r * place.scale
      pen.move(cx + r, cy)
      pen.arc(cx, cy, r, 0, TAU)
      return
    }
    case 'ARC':
      writeArc(e, place)
      return
    case 'ELLIPSE':
      writeEllipse(e, place)
      return
    case 'LWPOLYLINE':
      writePolyline(e, place)
      return
    default:
      e satisfies never
  }
}

function writeArc(e: ArcEntity, place: Placement): void {
  const start = normAngle(e.a0 * DEG)
  const sweep = ccwSweep(start, e.a1 * DEG)
  const cx = place.x(e.c.x, e.c.y)
  const cy = place.y(e.c.x, e.c.y)
  const r = e.r * place.scale
  const a0 = place.startAngle(start)
  pen.move(cx + r * Math.cos(a0), cy + r * Math.sin(a0))
  pen.arc(cx, cy, r, a0, place.sweep(sweep))
}

function writeEllipse(e: EllipseEntity, place: Placement): void {
  const from = e.a0 ?? 0
  const to = e.a1 ?? TAU
  const sweep = Math.abs(to - from) >= TAU - 1e-9 ? TAU : ccwSweep(from, to)
  const c = place.point(e.c)
  const major = place.vector(e.major)
  const rx = Math.hypot(major.x, major.y)
  const start = normAngle(from)
  const t0 = place.mirrored ? -start : start
  const along = Math.cos(t0)
  const across = Math.sin(t0) * e.ratio
  pen.move(c.x + major.x * along - major.y * across, c.y + major.y * along + major.x * across)
  const rot = Math.atan2(major.y, major.x)
  pen.ellipse(c.x, c.y, rx, rx * e.ratio, rot, t0, place.sweep(sweep))
}

/** An open or closed path through points that are already sampled. */
export function pointsPath(
  points: readonly Point[],
  closed: boolean,
  place: Placement,
  style: ResolvedStyle,
): PathItem {
  pen.begin()
  points.forEach((p, i) => {
    const x = place.x(p.x, p.y)
    const y = place.y(p.x, p.y)
    if (i) pen.line(x, y)
    else pen.move(x, y)
  })
  if (closed) pen.close()
  return pathItem(pen.ops, style, pen.box)
}

function isArcSegment(from: Vertex, to: Vertex): boolean {
  return Math.abs(from.bulge) > STRAIGHT_BULGE && Math.hypot(to.x - from.x, to.y - from.y) > EPS
}

function writePolyline(e: PolylineEntity, place: Placement): void {
  const { vertices, closed } = e
  const first = vertices[0]
  pen.move(place.x(first.x, first.y), place.y(first.x, first.y))
  const segments = closed ? vertices.length : vertices.length - 1
  for (let i = 0; i < segments; i++) {
    const from = vertices[i]
    const to = vertices[i + 1 === vertices.length ? 0 : i + 1]
    if (isArcSegment(from, to)) {
      const { c, r, a0, sweep } = bulgeToArc(from, to, from.bulge)
      pen.arc(
        place.x(c.x, c.y),
        place.y(c.x, c.y),
        r * place.scale,
        place.startAngle(a0),
        place.sweep(sweep),
      )
    } else {
      pen.line(place.x(to.x, to.y), place.y(to.x, to.y))
    }
  }
  if (closed) pen.close()
}

/**
 * A polyline with a width: one band for each segment, so that bands overlapping at a joint never cancel
 * out under the even-odd rule.
 */
export function* wideSegments(
  e: PolylineEntity,
  width: number,
  place: Placement,
  style: ResolvedStyle,
): Generator<FillItem, void> {
  const { vertices, closed } = e
  const half = width / 2
  const segments = closed ? vertices.length : vertices.length - 1
  for (let i = 0; i < segments; i++) {
    const from = vertices[i]
    const to = vertices[i + 1 === vertices.length ? 0 : i + 1]
    if (Math.hypot(to.x - from.x, to.y - from.y) === 0) continue
    pen.begin()
    if (isArcSegment(from, to)) {
      arcBand(bulgeToArc(from, to, from.bulge), half, place)
    } else {
      pen.ring(bandCorners(e, i, half), place)
    }
    const w = width * place.scale
    yield { kind: 'fill', ops: pen.ops, style, bbox: pen.box, id: 0, pos: 0, wide: true, w }
  }
}

/** The corners of the band along a straight segment that has a length. */
export function bandCorners(e: PolylineEntity, segment: number, half: number): Point[] {
  const { vertices } = e
  const from = vertices[segment]
  const to = vertices[segment + 1 === vertices.length ? 0 : segment + 1]
  const start = bandEnd(e, segment, -1, half)
  const end = bandEnd(e, segment, 1, half)
  return [plus(from, start.left), plus(to, end.left), plus(to, end.right), plus(from, start.right)]
}

/** The cosine of the sharpest turn between two chords of a curve. */
const CHORD_TURN = Math.cos(30 * DEG)
/** And of the sharpest turn whose corner is filled to its point; a sharper one would be a long thorn. */
const SHARPEST = Math.cos(135 * DEG)

/** How far a band of this width can reach from its polyline: the point of such a corner. */
export function bandReach(width: number): number {
  return (width / 2) * Math.sqrt(2 / (1 + SHARPEST))
}

/** From a straight segment's end to the two corners of its band. */
interface BandEnd {
  left: Point
  right: Point
}

/**
 * Bands that meet are drawn up to each other: cut off square they would leave notches in the corners of a frame,
 * and make a ring of chords look like a cogwheel. At a corner they overlap, so that no seam shows.
 */
function bandEnd(e: PolylineEntity, segment: number, step: 1 | -1, half: number): BandEnd {
  const n = normalOf(e, segment)!
  const other = normalOf(e, segment + step) ?? beyondDouble(e, segment, step)
  const square = { left: scaled(n, half), right: scaled(n, -half) }
  const turn = other ? n.x * other.x + n.y * other.y : -1
  if (!other || turn < SHARPEST) return square
  const reach = half / (1 + turn)
  const left = scaled(plus(n, other), reach)
  const right = scaled(left, -1)
  if (turn >= CHORD_TURN) return { left, right }
  const turnsLeft = step * cross(n, other) > 0
  return turnsLeft ? { left: square.left, right } : { left, right: square.right }
}

/** The normal of the segment after one without length: a vertex may stand there twice. */
function beyondDouble(e: PolylineEntity, segment: number, step: 1 | -1): Point | null {
  const { vertices, closed } = e
  const at = (i: number) => vertices[(i + vertices.length) % vertices.length]
  const next = segment + step
  if (!closed && (next < 0 || next >= vertices.length - 1)) return null
  const isDouble = at(next).x === at(next + 1).x && at(next).y === at(next + 1).y
  return isDouble ? normalOf(e, next + step) : null
}

/** The unit normal of a straight segment; null for an arc, a segment without length and none at all. */
function normalOf({ vertices, closed }: PolylineEntity, segment: number): Point | null {
  const count = vertices.length
  if (!closed && (segment < 0 || segment >= count - 1)) return null
  const from = vertices[(segment + count) % count]
  const to = vertices[(segment + 1 + count) % count]
  const length = Math.hypot(to.x - from.x, to.y - from.y)
  if (length === 0 || isArcSegment(from, to)) return null
  return { x: -(to.y - from.y) / length, y: (to.x - from.x) / length }
}

/** A ring sector; a wedge when the band is wider than its arc's radius. */
function arcBand(
  arc: { c: Point; r: number; a0: number; sweep: number },
  half: number,
  place: Placement,
): void {
  const cx = place.x(arc.c.x, arc.c.y)
  const cy = place.y(arc.c.x, arc.c.y)
  const outer = (arc.r + half) * place.scale
  const inner = Math.max(0, arc.r - half) * place.scale
  const a0 = place.startAngle(arc.a0)
  const sweep = place.sweep(arc.sweep)
  const a1 = a0 + sweep
  pen.move(cx + outer * Math.cos(a0), cy + outer * Math.sin(a0))
  pen.arc(cx, cy, outer, a0, sweep)
  pen.line(cx + inner * Math.cos(a1), cy + inner * Math.sin(a1))
  pen.arc(cx, cy, inner, a1, -sweep)
  pen.close()
}
