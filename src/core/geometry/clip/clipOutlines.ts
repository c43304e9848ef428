/**
 * Cuts outlines at a clip boundary. Lines and arcs are cut exactly where they cross it, and arcs stay
 * arcs; fills become polygons that are filled by the even-odd rule.
 */
import type { Box, Point } from '../../model/types.ts'
import { arcSteps, CLOSELY } from '../chords.ts'
import { TAU } from '../matrix.ts'
import {
  type ArcShape,
  arcAt,
  arcPoint,
  OP_A,
  OP_E,
  OP_L,
  OP_M,
  OP_SIZE,
  OP_Z,
  type PathOps,
} from '../outlines/pathOps.ts'
import { Pen } from '../outlines/pen.ts'
import { clipRingConvex, keepsPoint, partsOf, type WorldClip } from './clipPolygon.ts'

/** The smallest part of a line or arc that is cut off by itself. */
const LEAST = 1e-9
const PARALLEL = 1e-12
/** What it takes to keep a piece that was cut off, and to draw it, as a number of comparisons. */
const PIECE_WORK = 400

/** Where a segment crosses the boundary, as fractions of its length, in rising order. */
function segmentCuts(clip: WorldClip, ax: number, ay: number, bx: number, by: number): number[] {
  const { poly, box, tol } = clip
  const cuts: number[] = []
  const minx = Math.min(ax, bx)
  const miny = Math.min(ay, by)
  const maxx = Math.max(ax, bx)
  const maxy = Math.max(ay, by)
  if (
    maxx < box.minx - tol ||
    minx > box.maxx + tol ||
    maxy < box.miny - tol ||
    miny > box.maxy + tol
  ) {
    return cuts
  }
  const dx = bx - ax
  const dy = by - ay
  const length = Math.hypot(dx, dy)
  for (const i of clip.edges.within(minx, miny, maxx, maxy)) {
    const p = poly[i ? i - 1 : poly.length - 1]
    const ex = poly[i].x - p.x
    const ey = poly[i].y - p.y
    const den = dx * ey - dy * ex
    if (Math.abs(den) <= PARALLEL * length * Math.hypot(ex, ey)) continue
    const u = ((p.x - ax) * ey - (p.y - ay) * ex) / den
    const v = ((p.x - ax) * dy - (p.y - ay) * dx) / den
    if (u > LEAST && u < 1 - LEAST && v >= -LEAST && v <= 1 + LEAST) cuts.push(u)
  }
  return cuts.sort((a, b) => a - b)
}

/** Where an elliptical arc crosses the boundary, as fractions of its sweep: both seen from its unit circle. */
function arcCuts(clip: WorldClip, arc: ArcShape): number[] {
  const { cx, cy, rx, ry, rot, t0, sweep } = arc
  const { poly, edges } = clip
  const cos = Math.cos(rot)
  const sin = Math.sin(rot)
  const mapped = (p: Point): Point => {
    const x = p.x - cx
    const y = p.y - cy
    return { x: (x * cos + y * sin) / rx, y: (y * cos - x * sin) / ry }
  }
  const cuts: number[] = []
  const r = Math.max(rx, ry)
  for (const i of edges.within(cx - r, cy - r, cx + r, cy + r)) {
    const p = mapped(poly[i ? i - 1 : poly.length - 1])
    const q = mapped(poly[i])
    const dx = q.x - p.x
    const dy = q.y - p.y
    const a = dx * dx + dy * dy
    if (!(a > 0)) continue
    // From the point of the edge's line nearest to the centre, so that a far edge costs no precision.
    const nearest = -(p.x * dx + p.y * dy) / a
    const distance = (p.x * dy - p.y * dx) / Math.sqrt(a)
    const half = 1 - distance * distance
    if (half < 0) continue
    const reach = Math.sqrt(half / a)
    for (const s of [nearest - reach, nearest + reach]) {
      if (s < -LEAST || s > 1 + LEAST) continue
      const angle = Math.atan2(p.y + s * dy, p.x + s * dx)
      const turned = ((angle - t0) * Math.sign(sweep)) % TAU
      const u = (turned < 0 ? turned + TAU : turned) / Math.abs(sweep)
      if (u > LEAST && u < 1 - LEAST) cuts.push(u)
    }
  }
  return cuts.sort((a, b) => a - b)
}

/** The point after a share of the sweep. */
const pointOn = (arc: ArcShape, u: number): Point => arcPoint(arc, arc.t0 + arc.sweep * u)

/** Collects the kept parts of an outline and notes whether anything was cut or left out. */
class KeptOutline {
  readonly ops: PathOps = []
  changed = false
  private readonly clip: WorldClip
  private readonly near: number
  private end: Point | null = null

  constructor(clip: WorldClip) {
    this.clip = clip
    this.near = Math.max(LEAST, clip.tol)
  }

  line(ax: number, ay: number, bx: number, by: number): void {
    const at = (u: number): Point => {
      if (u === 1) return { x: bx, y: by }
      return { x: ax + (bx - ax) * u, y: ay + (by - ay) * u }
    }
    this.parts(segmentCuts(this.clip, ax, ay, bx, by), at, (_from, _to, end) => {
      this.ops.push(OP_L, end.x, end.y)
    })
  }

  arc(code: number, shape: ArcShape): void {
    const { cx, cy, rx, ry, rot, t0, sweep } = shape
    this.parts(
      arcCuts(this.clip, shape),
      (u) => pointOn(shape, u),
      (from, to) => {
        const start = t0 + sweep * from
        const part = sweep * (to - from)
        if (code === OP_A) this.ops.push(OP_A, cx, cy, rx, start, part)
        else this.ops.push(OP_E, cx, cy, rx, ry, rot, start, part)
      },
    )
  }

  private parts(
    cuts: number[],
    at: (u: number) => Point,
    write: (from: number, to: number, end: Point) => void,
  ): void {
    if (cuts.length) {
      this.changed = true
      this.clip.walker.compare(PIECE_WORK * cuts.length)
    }
    cuts.push(1)
    let from = 0
    for (const to of cuts) {
      if (to - from < LEAST) continue
      const middle = at((from + to) / 2)
      if (keepsPoint(this.clip, middle.x, middle.y)) {
        const start = at(from)
        const end = at(to)
        if (!this.isEnd(start)) this.ops.push(OP_M, start.x, start.y)
        write(from, to, end)
        this.end = end
      } else this.changed = true
      from = to
    }
  }

  private isEnd({ x, y }: Point): boolean {
    const { end, near } = this
    return end !== null && Math.abs(end.x - x) <= near && Math.abs(end.y - y) <= near
  }
}

/** The part of an outline that the clip keeps. With `cut` false it is the outline given, unchanged. */
export function clipPathOps(ops: PathOps, clip: WorldClip): { ops: PathOps; cut: boolean } {
  const kept = new KeptOutline(clip)
  let x = 0
  let y = 0
  let startX = 0
  let startY = 0
  for (let i = 0; i < ops.length; i += OP_SIZE[ops[i]]) {
    const code = ops[i]
    if (code === OP_M) {
      x = startX = ops[i + 1]
      y = startY = ops[i + 2]
    } else if (code === OP_L) {
      kept.line(x, y, ops[i + 1], ops[i + 2])
      x = ops[i + 1]
      y = ops[i + 2]
    } else if (code === OP_Z) {
      kept.line(x, y, startX, startY)
      x = startX
      y = startY
    } else if (code === OP_A || code === OP_E) {
      const shape = arcAt(ops, i)
      if (!(shape.rx > 0 && shape.ry > 0) || !shape.sweep) continue
      kept.arc(code, shape)
      ;({ x, y } = pointOn(shape, 1))
    } else break
  }
  return kept.changed ? { ops: kept.ops, cut: true } : { ops, cut: false }
}

/** The parts of a polyline that the clip keeps; a single point stands for itself. */
export function clipPolyline(line: Point[], clip: WorldClip): Point[][] {
  if (line.length === 1) return keepsPoint(clip, line[0].x, line[0].y) ? [line] : []
  const kept = new KeptOutline(clip)
  for (let i = 1; i < line.length; i++) {
    kept.line(line[i - 1].x, line[i - 1].y, line[i].x, line[i].y)
  }
  return kept.changed ? polylinesOf(kept.ops) : [line]
}

function polylinesOf(ops: PathOps): Point[][] {
  const lines: Point[][] = []
  for (let i = 0; i < ops.length; i += 3) {
    const p = { x: ops[i + 1], y: ops[i + 2] }
    if (ops[i] === OP_M) lines.push([p])
    else lines[lines.length - 1].push(p)
  }
  return lines
}

/** The least for a whole circle. */
const CIRCLE_CHORDS = 64

/** The rings of a fill, arcs followed by chords. */
function ringsOf(ops: PathOps): Point[][] {
  const rings: Point[][] = []
  let ring: Point[] = []
  const finish = (): void => {
    if (ring.length >= 3) rings.push(ring)
    ring = []
  }
  for (let i = 0; i < ops.length; i += OP_SIZE[ops[i]]) {
    const code = ops[i]
    if (code === OP_M) finish()
    if (code === OP_M || code === OP_L) ring.push({ x: ops[i + 1], y: ops[i + 2] })
    else if (code === OP_A || code === OP_E) {
      const shape = arcAt(ops, i)
      const sweep = Math.min(TAU, Math.abs(shape.sweep))
      const close = arcSteps(Math.max(shape.rx, shape.ry), sweep, CLOSELY)
      const chords = Math.max(close, Math.ceil((sweep / TAU) * CIRCLE_CHORDS))
      for (let k = 1; k <= chords; k++) ring.push(pointOn(shape, k / chords))
    } else finish()
  }
  finish()
  return rings
}

/** The part of a fill that the clip keeps, to be filled by the even-odd rule. */
export function clipFillOps(ops: PathOps, clip: WorldClip): PathOps {
  const rings = ringsOf(ops)
  const inside: Point[][] = []
  for (const part of partsOf(clip)) {
    for (const ring of rings) {
      if (!clip.walker.compare(part.length * ring.length)) return []
      const piece = clipRingConvex(ring, part)
      if (piece.length) inside.push(piece)
    }
  }
  // Filled once more, the inside pieces leave a hole.
  return opsOfRings(clip.inverted ? [...rings, ...inside] : inside)
}

function opsOfRings(rings: readonly Point[][]): PathOps {
  const ops: PathOps = []
  for (const ring of rings) {
    ring.forEach((p, i) => {
      ops.push(i ? OP_L : OP_M, p.x, p.y)
    })
    ops.push(OP_Z)
  }
  return ops
}

const boxPen = new Pen()

/** The box of an outline. An arc counts for what it passes, so the far centre of a flat one does not. */
export function opsBox(ops: PathOps): Box {
  boxPen.begin()
  for (let i = 0; i < ops.length; i += OP_SIZE[ops[i]]) {
    const code = ops[i]
    if (code === OP_M || code === OP_L) boxPen.grow(ops[i + 1], ops[i + 2])
    else if (code === OP_A) boxPen.arc(ops[i + 1], ops[i + 2], ops[i + 3], ops[i + 4], ops[i + 5])
    else if (code === OP_E) {
      const { cx, cy, rx, ry, rot, t0, sweep } = arcAt(ops, i)
      boxPen.ellipse(cx, cy, rx, ry, rot, t0, sweep)
    }
  }
  return boxPen.box
}
