/** Reads an outline for an output that can't take numbers that aren't finite, and counts what it had to skip. */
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
} from '../geometry/outlines/pathOps.ts'
import type { Point } from '../model/types.ts'

export interface PathSink {
  moveTo(x: number, y: number): void
  lineTo(x: number, y: number): void
  close(): void
  /** From `p0`, where the path already is, to `p1`. */
  arc(arc: ArcShape, p0: Point, p1: Point): void
}

/** Hands on every command whose numbers are finite; answers how many others there were. */
export function walkOps(ops: PathOps, sink: PathSink): number {
  let current: Point | null = null
  let start: Point | null = null
  let skipped = 0
  const begin = (p: Point): void => {
    sink.moveTo(p.x, p.y)
    start = p
  }
  for (let at = 0; at < ops.length; at += OP_SIZE[ops[at]]) {
    const code = ops[at]
    if (!(code in OP_SIZE)) throw new Error(`bad path op ${code}`)
    if (!areFinite(ops, at + 1, at + OP_SIZE[code])) {
      skipped++
      current = null
      continue
    }
    if (code === OP_Z) {
      if (!current) continue
      sink.close()
      current = start
    } else if (code === OP_M || code === OP_L) {
      const p = { x: ops[at + 1], y: ops[at + 2] }
      if (code === OP_M || !current) begin(p)
      else sink.lineTo(p.x, p.y)
      current = p
    } else if (code === OP_A || code === OP_E) {
      const arc = arcAt(ops, at)
      const p0 = arcPoint(arc, arc.t0)
      const p1 = arcPoint(arc, arc.t0 + arc.sweep)
      if (!current) begin(p0)
      else if (isApart(current, p0)) sink.lineTo(p0.x, p0.y)
      if (arc.rx > 0 && arc.ry > 0 && arc.sweep !== 0) sink.arc(arc, p0, p1)
      else if (p0.x !== p1.x || p0.y !== p1.y) sink.lineTo(p1.x, p1.y)
      current = p1
    }
  }
  return skipped
}

function areFinite(ops: PathOps, from: number, to: number): boolean {
  for (let at = from; at < to; at++) if (!Number.isFinite(ops[at])) return false
  return true
}

function isApart(a: Point, b: Point): boolean {
  return Math.hypot(a.x - b.x, a.y - b.y) > 1e-9 * (1 + Math.abs(b.x) + Math.abs(b.y))
}
