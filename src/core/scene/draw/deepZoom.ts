/**
 * Outlines become canvas paths here. A canvas keeps path points in single precision, so whatever reaches
 * far beyond the screen is first cut, in double precision, to a band around it: strokes segment by
 * segment with their dashes in phase, fills ring by ring, huge arcs as the chords of what can be seen.
 */
import { TAU } from '../../geometry/matrix.ts'
import {
  OP_A,
  OP_E,
  OP_L,
  OP_M,
  OP_SIZE,
  OP_Z,
  type PathOps,
} from '../../geometry/outlines/pathOps.ts'
import type { Box, DisplayView } from '../../model/types.ts'
import type { DrawingContext } from './drawingContext.ts'
import { longOutline } from './longOutline.ts'
import { isTangled, silhouetteOf } from './tangledOutline.ts'

export const GUARD_PX = 2048
/** Above this radius in pixels an arc is drawn as chords. */
const ARC_MAX_PX = 1e5
const ARC_MIN_PX = 0.01
const MAX_CHORDS = 200000
/** Points nearer than this to the one before can't be told from it. */
const NEAR_PX = 0.25
/** Farther away a canvas would place a dash visibly wrong. */
const MAX_BACK_PX = 1e5

/** The part [t0, t1] of the segment p + t (dx, dy), t in 0..1, that lies in the box; null when none does. */
export function clipSegment(
  px: number,
  py: number,
  dx: number,
  dy: number,
  x0: number,
  y0: number,
  x1: number,
  y1: number,
): [number, number] | null {
  const range: [number, number] = [0, 1]
  const isLost =
    !narrow(range, -dx, px - x0) ||
    !narrow(range, dx, x1 - px) ||
    !narrow(range, -dy, py - y0) ||
    !narrow(range, dy, y1 - py)
  return isLost ? null : range
}

function narrow(range: [number, number], p: number, q: number): boolean {
  if (p === 0) return q >= 0
  const r = q / p
  if (p < 0) {
    if (r > range[1]) return false
    if (r > range[0]) range[0] = r
  } else {
    if (r < range[0]) return false
    if (r < range[1]) range[1] = r
  }
  return true
}

/** Cuts a closed ring, flat as x, y, x, y, to a box, and hands on what keeps three points or more. */
export function clipRing(
  ring: readonly number[],
  x0: number,
  y0: number,
  x1: number,
  y1: number,
  out: (ring: readonly number[]) => void,
): void {
  let kept = cutRing(ring, 0, x0, 1)
  if (kept.length) kept = cutRing(kept, 0, x1, -1)
  if (kept.length) kept = cutRing(kept, 1, y0, 1)
  if (kept.length) kept = cutRing(kept, 1, y1, -1)
  if (kept.length >= 6) out(kept)
}

/** Keeps the side of one line across the x (0) or y (1) axis; `side` is 1 for what lies above it. */
function cutRing(ring: readonly number[], axis: 0 | 1, limit: number, side: 1 | -1): number[] {
  const kept: number[] = []
  const across = axis === 0 ? 1 : 0
  for (let at = 0; at < ring.length; at += 2) {
    const next = at + 2 < ring.length ? at + 2 : 0
    const a = (ring[at + axis] - limit) * side
    const b = (ring[next + axis] - limit) * side
    if (a >= 0) kept.push(ring[at], ring[at + 1])
    if (a >= 0 === b >= 0) continue
    const crossing = ring[at + across] + ((ring[next + across] - ring[at + across]) * a) / (a - b)
    if (axis === 0) kept.push(limit, crossing)
    else kept.push(crossing, limit)
  }
  return kept
}

/** The angles under which the view, grown by `pad` pixels, is seen from a point; null from inside it. */
export function arcWindow(
  cx: number,
  cy: number,
  view: DisplayView,
  pad: number,
): [number, number] | null {
  const hw = (view.width / 2 + pad) / view.zoom
  const hh = (view.height / 2 + pad) / view.zoom
  const ox = view.cx - cx
  const oy = view.cy - cy
  if (Math.abs(ox) <= hw && Math.abs(oy) <= hh) return null
  const middle = Math.atan2(oy, ox)
  let lo = Infinity
  let hi = -Infinity
  for (let corner = 0; corner < 4; corner++) {
    const x = ox + (corner & 1 ? hw : -hw)
    const y = oy + (corner & 2 ? hh : -hh)
    let angle = Math.atan2(y, x) - middle
    angle -= Math.round(angle / TAU) * TAU
    lo = Math.min(lo, angle)
    hi = Math.max(hi, angle)
  }
  return [middle + lo, middle + hi]
}

/** An arc or elliptical arc as it stands in an outline. */
interface Curve {
  cx: number
  cy: number
  rx: number
  ry: number
  rot: number
  start: number
  sweep: number
}

function curveAt(ops: PathOps, at: number): Curve {
  if (ops[at] === OP_A) {
    const r = ops[at + 3]
    return {
      cx: ops[at + 1],
      cy: ops[at + 2],
      rx: r,
      ry: r,
      rot: 0,
      start: ops[at + 4],
      sweep: ops[at + 5],
    }
  }
  return {
    cx: ops[at + 1],
    cy: ops[at + 2],
    rx: ops[at + 3],
    ry: ops[at + 4],
    rot: ops[at + 5],
    start: ops[at + 6],
    sweep: ops[at + 7],
  }
}

/** Adds outlines to the canvas's current path, for one upright view; never strokes or fills. */
export class PathTracer {
  private readonly canvas: DrawingContext
  private readonly view: DisplayView
  private readonly zoom: number
  private readonly right: number
  private readonly bottom: number

  // The state of the stroke being cut, in screen pixels.
  private x = 0
  private y = 0
  private startX = 0
  private startY = 0
  private isDown = false
  /** How far along the dash pattern the stroke is. */
  private drawn = 0
  private period = 0

  constructor(canvas: DrawingContext, upright: DisplayView) {
    this.canvas = canvas
    this.view = upright
    this.zoom = upright.zoom
    this.right = upright.width + GUARD_PX
    this.bottom = upright.height + GUARD_PX
  }

  sx(x: number): number {
    return (x - this.view.cx) * this.zoom + this.view.width / 2
  }

  sy(y: number): number {
    return this.view.height / 2 - (y - this.view.cy) * this.zoom
  }

  private isNear(x: number, y: number): boolean {
    return x >= -GUARD_PX && x <= this.right && y >= -GUARD_PX && y <= this.bottom
  }

  private isBoxNear({ minx, miny, maxx, maxy }: Box): boolean {
    return (
      this.sx(maxx) >= -GUARD_PX &&
      this.sx(minx) <= this.right &&
      this.sy(miny) >= -GUARD_PX &&
      this.sy(maxy) <= this.bottom
    )
  }

  /** Adds the whole outline as it is. */
  tracePath(ops: PathOps): void {
    const { canvas, zoom } = this
    let startX = 0
    let startY = 0
    for (let at = 0; at < ops.length; at += OP_SIZE[ops[at]]) {
      switch (ops[at]) {
        case OP_M:
          startX = this.sx(ops[at + 1])
          startY = this.sy(ops[at + 2])
          canvas.moveTo(startX, startY)
          break
        case OP_L:
          canvas.lineTo(this.sx(ops[at + 1]), this.sy(ops[at + 2]))
          break
        case OP_A:
        case OP_E:
          if (ops[at + 3] * zoom >= ARC_MIN_PX) this.traceCurve(curveAt(ops, at))
          break
        case OP_Z:
          // Not `closePath`: browsers measure the whole path there, and a path holds thousands of
          // outlines. Ends and joints are both round, so that the corner looks the same.
          canvas.lineTo(startX, startY)
          break
        default:
          return
      }
    }
  }

  private traceCurve({ cx, cy, rx, ry, rot, start, sweep }: Curve): void {
    const x = this.sx(cx)
    const y = this.sy(cy)
    const end = -(start + sweep)
    if (rx === ry) {
      this.canvas.arc(x, y, rx * this.zoom, -(start + rot), end - rot, sweep > 0)
      return
    }
    const minor = Math.max(ry * this.zoom, ARC_MIN_PX)
    this.canvas.ellipse(x, y, rx * this.zoom, minor, -rot, -start, end, sweep > 0)
  }

  /** Whether any of the outline leaves the band around the screen. */
  far(ops: PathOps): boolean {
    for (let at = 0; at < ops.length; at += OP_SIZE[ops[at]]) {
      switch (ops[at]) {
        case OP_M:
        case OP_L:
          if (!this.isNear(this.sx(ops[at + 1]), this.sy(ops[at + 2]))) return true
          break
        case OP_A:
        case OP_E: {
          const x = this.sx(ops[at + 1])
          const y = this.sy(ops[at + 2])
          const larger = ops[at] === OP_E ? Math.max(ops[at + 3], ops[at + 4]) : ops[at + 3]
          const r = larger * this.zoom
          if (!this.isNear(x - r, y - r) || !this.isNear(x + r, y + r)) return true
          break
        }
        case OP_Z:
          break
        default:
          return false
      }
    }
    return false
  }

  /**
   * Adds an outline to be stroked with a dash pattern of this length in pixels, 0 for a solid line. Of a very
   * long one, points nearer than `least` to the one before are left out.
   */
  strokePath(ops: PathOps, period = 0, least = NEAR_PX): void {
    const stretches = longOutline(ops)?.stretches
    if (!stretches && !this.far(ops)) {
      this.tracePath(ops)
      return
    }
    this.period = period
    this.drawn = 0
    this.isDown = false
    if (!stretches) {
      this.strokePart(ops, 0, ops.length, 0)
      return
    }
    for (const { from, to, lines } of stretches) {
      const before = this.drawn
      if (lines && !this.isBoxNear(lines.box)) {
        this.isDown = false
        this.x = this.sx(ops[to - 2])
        this.y = this.sy(ops[to - 1])
      } else {
        this.strokePart(ops, from, to, least)
      }
      if (lines) this.drawn = before + lines.length * this.zoom
    }
  }

  /** Leaves out what lies nearer than `least` to the point before; the last point of each line stays. */
  private strokePart(ops: PathOps, from: number, to: number, least: number): void {
    for (let at = from; at < to; at += OP_SIZE[ops[at]]) {
      switch (ops[at]) {
        case OP_M:
          this.startX = this.sx(ops[at + 1])
          this.startY = this.sy(ops[at + 2])
          this.strokeMove(this.startX, this.startY)
          break
        case OP_L: {
          const x = this.sx(ops[at + 1])
          const y = this.sy(ops[at + 2])
          const isNear = Math.abs(x - this.x) < least && Math.abs(y - this.y) < least
          if (!isNear || ops[at + 3] !== OP_L) this.strokeLine(x, y)
          break
        }
        case OP_Z:
          this.strokeLine(this.startX, this.startY)
          break
        case OP_A:
        case OP_E:
          this.strokeCurve(curveAt(ops, at))
          break
        default:
          return
      }
    }
  }

  private strokeMove(x: number, y: number): void {
    this.x = x
    this.y = y
    this.drawn = 0
    this.isDown = this.isNear(x, y)
    if (this.isDown) this.canvas.moveTo(x, y)
  }

  private strokeLine(x: number, y: number): void {
    const { canvas, period } = this
    const dx = x - this.x
    const dy = y - this.y
    const length = period > 0 ? Math.hypot(dx, dy) : 0
    if (this.isDown && this.isNear(x, y)) {
      canvas.lineTo(x, y)
    } else {
      const part = clipSegment(
        this.x,
        this.y,
        dx,
        dy,
        -GUARD_PX,
        -GUARD_PX,
        this.right,
        this.bottom,
      )
      if (part) {
        const [t0, t1] = part
        if (!this.isDown || t0 > 0) {
          // A canvas starts its dashes anew at every move: step back to where the period began. From
          // the edge of the band that leads away from the screen, from a point inside it might not.
          let back = 0
          if (t0 > 0 && length > 0) {
            const into = (this.drawn + t0 * length) % period
            if (into <= MAX_BACK_PX) back = into / length
          }
          canvas.moveTo(this.x + dx * (t0 - back), this.y + dy * (t0 - back))
        }
        canvas.lineTo(this.x + dx * t1, this.y + dy * t1)
        this.isDown = t1 === 1
      } else {
        this.isDown = false
      }
    }
    this.drawn += length
    this.x = x
    this.y = y
  }

  private strokeCurve(curve: Curve): void {
    const { canvas, zoom } = this
    const { rx, ry, start, sweep } = curve
    const x = this.sx(curve.cx)
    const y = this.sy(curve.cy)
    const r = Math.max(rx, ry) * zoom
    const before = this.drawn
    const isOut =
      x + r < -GUARD_PX || x - r > this.right || y + r < -GUARD_PX || y - r > this.bottom
    if (isOut) {
      this.isDown = false
    } else if (rx * zoom < ARC_MIN_PX) {
      // Too small to be told from the point where it is.
    } else {
      const whole = this.isDown ? curve : this.fromPeriod(curve, r)
      if (whole && r <= ARC_MAX_PX) {
        if (!this.isDown) {
          canvas.moveTo(this.curveX(whole, whole.start), this.curveY(whole, whole.start))
        }
        this.traceCurve(whole)
        this.isDown = true
      } else {
        this.strokeChords(curve, r)
      }
    }
    this.drawn = before + Math.abs(sweep) * r
    this.x = this.curveX(curve, start + sweep)
    this.y = this.curveY(curve, start + sweep)
  }

  /**
   * An arc that the stroke comes back to off the screen, begun as much earlier as its dashes ask for; null
   * when that could be seen.
   */
  private fromPeriod(curve: Curve, r: number): Curve | null {
    const into = this.period > 0 ? this.drawn % this.period : 0
    if (!into) return curve
    const back = (Math.sign(curve.sweep) * into) / r
    const sweep = curve.sweep + back
    const isHidden = into <= GUARD_PX && Math.abs(sweep) < TAU && curve.rx === curve.ry
    return isHidden ? { ...curve, start: curve.start - back, sweep } : null
  }

  private curveX({ cx, rx, ry, rot }: Curve, t: number): number {
    return this.sx(cx + rx * Math.cos(t) * Math.cos(rot) - ry * Math.sin(t) * Math.sin(rot))
  }

  private curveY({ cy, rx, ry, rot }: Curve, t: number): number {
    return this.sy(cy + rx * Math.cos(t) * Math.sin(rot) + ry * Math.sin(t) * Math.cos(rot))
  }

  /** Draws what can be seen of a huge arc, as chords within a tenth of a pixel of the curve. */
  private strokeChords(curve: Curve, r: number): void {
    const { start, sweep } = curve
    const before = this.drawn
    const step = 2 * Math.sqrt(0.2 / r)
    let end = start
    for (const [from, to] of this.visiblePieces(curve)) {
      const chords = Math.max(1, Math.ceil(Math.abs(to - from) / step))
      if (!(chords <= MAX_CHORDS)) continue
      if (from !== end) this.isDown = false
      end = to
      this.x = this.curveX(curve, from)
      this.y = this.curveY(curve, from)
      this.drawn = before + Math.abs(from - start) * r
      for (let i = 1; i <= chords; i++) {
        const angle = from + ((to - from) * i) / chords
        this.strokeLine(this.curveX(curve, angle), this.curveY(curve, angle))
      }
    }
    if (end !== start + sweep) this.isDown = false
  }

  /** The angles of an arc that can reach the screen, in the direction in which the arc runs. */
  private visiblePieces({ cx, cy, rx, ry, start, sweep }: Curve): [number, number][] {
    const window = rx === ry ? arcWindow(cx, cy, this.view, GUARD_PX) : null
    if (!window) return [[start, start + sweep]]
    const lo = Math.min(start, start + sweep)
    const hi = Math.max(start, start + sweep)
    const first = Math.floor((lo - window[1]) / TAU)
    const turns = Math.min(4, Math.ceil((hi - window[0]) / TAU) - first + 1)
    const pieces: [number, number][] = []
    for (let turn = 0; turn < turns; turn++) {
      const shift = (first + turn) * TAU
      const from = Math.max(lo, window[0] + shift)
      const to = Math.min(hi, window[1] + shift)
      if (from < to) pieces.push([from, to])
    }
    if (sweep > 0) return pieces
    return pieces.reverse().map(([from, to]) => [to, from])
  }

  /** Adds the silhouette of an outline too tangled to be shown as it is; false for any other. */
  traceIfTangled(ops: PathOps): boolean {
    if (!this.isTangled(ops)) return false
    this.traceClipped(silhouetteOf(ops, this.view))
    return true
  }

  isTangled(ops: PathOps): boolean {
    return isTangled(ops, this.view)
  }

  /**
   * Adds an outline to be filled; exact within the band around the screen. False when only its silhouette
   * can be shown, which is best filled faintly.
   */
  fillPath(given: PathOps): boolean {
    if (this.traceIfTangled(given)) return false
    const ops = this.thinned(given)
    if (!this.far(ops)) {
      this.tracePath(ops)
      return true
    }
    let from = 0
    while (from < ops.length) {
      let to = from
      let hasCurve = false
      do {
        hasCurve ||= ops[to] === OP_A || ops[to] === OP_E
        to += OP_SIZE[ops[to]]
      } while (to < ops.length && ops[to] !== OP_M)
      const ring = ops.slice(from, to)
      if (hasCurve) this.tracePath(ring)
      else this.traceClipped(this.screenRing(ring))
      from = to
    }
    return true
  }

  /**
   * A very long outline to be filled, without the points that can't be told from the one before. What lies beyond
   * one side of the band around the screen may take a short cut there.
   */
  private thinned(ops: PathOps): PathOps {
    const long = longOutline(ops)
    if (!long) return ops
    const apart = NEAR_PX / this.zoom
    const kept: PathOps = []
    let x = Number.NaN
    let y = Number.NaN
    const isNear = (at: number) =>
      ops[at] === OP_L && Math.abs(ops[at + 1] - x) < apart && Math.abs(ops[at + 2] - y) < apart
    for (const { from, to, lines } of long.stretches) {
      const isSeen = !lines || this.isBoxNear(lines.box)
      for (let at = isSeen ? from : to - 3; at < to; at += OP_SIZE[ops[at]]) {
        // Where a long edge starts its point stays: two that run to and fro on one line would enclose an area.
        if (isNear(at) && isNear(at + 3)) continue
        for (let i = at; i < at + OP_SIZE[ops[at]]; i++) kept.push(ops[i])
        const isPoint = ops[at] === OP_L || ops[at] === OP_M
        x = isPoint ? ops[at + 1] : Number.NaN
        y = isPoint ? ops[at + 2] : Number.NaN
      }
    }
    return kept
  }

  /** Adds the one ring of an outline so that it runs the same way round as every other added like this. */
  traceLoopCcw(ops: PathOps): void {
    const ring = this.isTangled(ops) ? silhouetteOf(ops, this.view) : this.screenRing(ops)
    if (ringArea(ring) > 0) reverseRing(ring)
    this.traceClipped(ring)
  }

  private screenRing(ops: PathOps): number[] {
    const ring: number[] = []
    for (let at = 0; at < ops.length; at += OP_SIZE[ops[at]]) {
      if (ops[at] > OP_L) continue
      ring.push(this.sx(ops[at + 1]), this.sy(ops[at + 2]))
    }
    return ring
  }

  private traceClipped(ring: readonly number[]): void {
    clipRing(ring, -GUARD_PX, -GUARD_PX, this.right, this.bottom, (kept) => {
      this.canvas.moveTo(kept[0], kept[1])
      for (let at = 2; at < kept.length; at += 2) this.canvas.lineTo(kept[at], kept[at + 1])
    })
  }
}

/** Twice the signed area, relative to the first point. */
function ringArea(ring: readonly number[]): number {
  let area = 0
  for (let at = 2; at + 3 < ring.length; at += 2) {
    area +=
      (ring[at] - ring[0]) * (ring[at + 3] - ring[1]) -
      (ring[at + 2] - ring[0]) * (ring[at + 1] - ring[1])
  }
  return area
}

function reverseRing(ring: number[]): void {
  for (let i = 0, j = ring.length - 2; i < j; i += 2, j -= 2) {
    ;[ring[i], ring[j]] = [ring[j], ring[i]]
    ;[ring[i + 1], ring[j + 1]] = [ring[j + 1], ring[i + 1]]
  }
}
