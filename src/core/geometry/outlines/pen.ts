/**
 * How a placement carries points, lengths and arcs over into the world, and the pen that writes an outline
 * together with its box.
 */
import type { Box, Matrix, Point } from '../../model/types.ts'
import { IDENTITY, linearAngle, matScale, onSweep, TAU } from '../matrix.ts'
import { OP_A, OP_E, OP_L, OP_M, OP_Z, type PathOps } from './pathOps.ts'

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
    const cos = Math.cos(rot)
    const sin = Math.sin(rot)
    const growAt = (t: number): void => {
      const along = rx * Math.cos(t)
      const across = ry * Math.sin(t)
      this.grow(cx + along * cos - across * sin, cy + along * sin + across * cos)
    }
    growAt(t0)
    growAt(t0 + sweep)
    // Where it turns back in x, and in y.
    const lo = Math.min(t0, t0 + sweep)
    for (const turn of [Math.atan2(-ry * sin, rx * cos), Math.atan2(ry * cos, rx * sin)]) {
      for (const t of [turn, turn + Math.PI]) if (onSweep(t, lo, Math.abs(sweep))) growAt(t)
    }
  }
}

/** The one pen: an outline is written and copied out within a single call. */
export const pen = new Pen()
