/**
 * Entities as outlines in world coordinates: how a placement carries points, lengths and arcs over, the
 * pen that writes an outline and its box, and the plain shapes drawn with it.
 */
import {
  bulgeToArc,
  ccwSweep,
  DEG,
  EPS,
  IDENTITY,
  linearAngle,
  matScale,
  normAngle,
  TAU,
} from '../geometry/matrix.ts'
import type {
  ArcEntity,
  Box,
  CircleEntity,
  EllipseEntity,
  LineEntity,
  Matrix,
  Point,
  PolylineEntity,
  Vertex,
} from '../model/types.ts'
import {
  type FillItem,
  OP_A,
  OP_E,
  OP_L,
  OP_M,
  OP_Z,
  type PathItem,
  type PathOps,
  pathItem,
  type ResolvedStyle,
} from './sceneItems.ts'

/** A rotation with one uniform scale, mirrored or not: what keeps a circle a circle. */
export class Placement {
  readonly matrix: Matrix
  readonly scale: number
  readonly angle: number
  readonly mirrored: boolean

  constructor(matrix: Matrix) {
    this.matrix = matrix
    this.scale = matScale(matrix)
    this.angle = linearAngle(matrix)
    this.mirrored = matrix[0] * matrix[3] - matrix[1] * matrix[2] < 0
  }

  x(x: number, y: number): number {
    const m = this.matrix
    return m[0] * x + m[2] * y + m[4]
  }

  y(x: number, y: number): number {
    const m = this.matrix
    return m[1] * x + m[3] * y + m[5]
  }

  point(p: Point): Point {
    return { x: this.x(p.x, p.y), y: this.y(p.x, p.y) }
  }

  vector(v: Point): Point {
    const m = this.matrix
    return { x: m[0] * v.x + m[2] * v.y, y: m[1] * v.x + m[3] * v.y }
  }

  startAngle(a: number): number {
    return this.mirrored ? this.angle - a : this.angle + a
  }

  sweep(sweep: number): number {
    return this.mirrored ? -sweep : sweep
  }
}

/** For what already is in world coordinates. */
export const IN_PLACE = new Placement(IDENTITY)

const HALF_PI = Math.PI / 2

/** Writes one outline after another; `ops` and `box` hand out copies of the last one. */
export class Pen {
  private readonly written: number[] = [0.5]
  private length = 0
  /** The box of the outline: minx, miny, maxx, maxy. */
  readonly reach = new Float64Array(4)

  begin(): this {
    this.length = 0
    this.reach[0] = this.reach[1] = Infinity
    this.reach[2] = this.reach[3] = -Infinity
    return this
  }

  get ops(): PathOps {
    return this.written.slice(0, this.length)
  }

  get box(): Box {
    const { reach } = this
    return { minx: reach[0], miny: reach[1], maxx: reach[2], maxy: reach[3] }
  }

  /** Widens the box. A coordinate that isn't a number spoils it on purpose: such an item is not shown. */
  grow(x: number, y: number): void {
    const { reach } = this
    reach[0] = Math.min(reach[0], x)
    reach[1] = Math.min(reach[1], y)
    reach[2] = Math.max(reach[2], x)
    reach[3] = Math.max(reach[3], y)
  }

  /** Widens the box by what has an outline of another kind, such as text. */
  reachOver(points: readonly Point[]): this {
    for (const { x, y } of points) this.grow(x, y)
    return this
  }

  move(x: number, y: number): void {
    this.put(OP_M, x, y)
  }

  line(x: number, y: number): void {
    this.put(OP_L, x, y)
  }

  private put(code: number, x: number, y: number): void {
    const { written } = this
    written[this.length++] = code
    written[this.length++] = x
    written[this.length++] = y
    this.grow(x, y)
  }

  close(): void {
    this.written[this.length++] = OP_Z
  }

  /** A closed ring through the points. */
  ring(points: readonly Point[], placement: Placement = IN_PLACE): void {
    points.forEach((p, i) => {
      this.put(i ? OP_L : OP_M, placement.x(p.x, p.y), placement.y(p.x, p.y))
    })
    this.close()
  }

  arc(cx: number, cy: number, r: number, a0: number, sweep: number): void {
    const { written } = this
    written[this.length++] = OP_A
    written[this.length++] = cx
    written[this.length++] = cy
    written[this.length++] = r
    written[this.length++] = a0
    written[this.length++] = sweep
    const lo = Math.min(a0, a0 + sweep)
    const hi = Math.max(a0, a0 + sweep)
    if (hi - lo >= TAU) {
      this.grow(cx - r, cy - r)
      this.grow(cx + r, cy + r)
      return
    }
    this.grow(cx + r * Math.cos(lo), cy + r * Math.sin(lo))
    this.grow(cx + r * Math.cos(hi), cy + r * Math.sin(hi))
    const first = Math.ceil(lo / HALF_PI)
    const count = Math.min(4, Math.ceil(hi / HALF_PI) - first)
    for (let i = 0; i < count; i++) {
      const quarter = (((first + i) % 4) + 4) % 4
      this.grow(
        cx + (quarter === 0 ? r : quarter === 2 ? -r : 0),
        cy + (quarter === 1 ? r : quarter === 3 ? -r : 0),
      )
    }
  }

  ellipse(
    cx: number,
    cy: number,
    rx: number,
    ry: number,
    rot: number,
    t0: number,
    sweep: number,
  ): void {
    const { written } = this
    written[this.length++] = OP_E
    written[this.length++] = cx
    written[this.length++] = cy
    written[this.length++] = rx
    written[this.length++] = ry
    written[this.length++] = rot
    written[this.length++] = t0
    written[this.length++] = sweep
    this.grow(cx - rx, cy - rx)
    this.grow(cx + rx, cy + rx)
  }
}

/** The one pen: an outline is written and copied out within a single call. */
export const pen = new Pen()

/** What is drawn as one path that follows the entity itself. */
export type OutlinedEntity = LineEntity | CircleEntity | ArcEntity | EllipseEntity | PolylineEntity

/** Writes the entity's outline with the pen. */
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

export function isArcSegment(from: Vertex, to: Vertex): boolean {
  return Math.abs(from.bulge) > 1e-12 && Math.hypot(to.x - from.x, to.y - from.y) > EPS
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
      const start = bandEdge(e, i, i - 1, half)
      const end = bandEdge(e, i, i + 1, half)
      pen.ring(
        [
          { x: from.x + start.x, y: from.y + start.y },
          { x: to.x + end.x, y: to.y + end.y },
          { x: to.x - end.x, y: to.y - end.y },
          { x: from.x - start.x, y: from.y - start.y },
        ],
        place,
      )
    }
    const w = width * place.scale
    yield { kind: 'fill', ops: pen.ops, style, bbox: pen.box, id: 0, pos: 0, wide: true, w }
  }
}

/** The cosine of the sharpest turn between two chords of a curve. */
const CHORD_TURN = Math.cos(30 * DEG)

/**
 * From a straight segment's end to the edge of its band. Chords, which curves become where they are
 * stretched, meet there; cut off square they would make a ring look like a cogwheel.
 */
function bandEdge(e: PolylineEntity, segment: number, neighbour: number, half: number): Point {
  const n = normalOf(e, segment)!
  const other = normalOf(e, neighbour)
  const turn = other ? n.x * other.x + n.y * other.y : 0
  if (!other || turn < CHORD_TURN) return { x: n.x * half, y: n.y * half }
  const reach = half / (1 + turn)
  return { x: (n.x + other.x) * reach, y: (n.y + other.y) * reach }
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
