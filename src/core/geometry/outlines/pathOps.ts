/** Outlines as flat lists of numbers, in world coordinates: the lines and arcs of whatever is drawn. */
import type { Point } from '../../model/types.ts'

/** Start a new subpath: x, y. */
export const OP_M = 0
/** Straight to x, y. */
export const OP_L = 1
/** Circular arc: cx, cy, r, start angle, signed sweep. The outline runs straight to its start. */
export const OP_A = 2
/** Elliptical arc: cx, cy, rx, ry, rotation, start parameter, signed sweep. */
export const OP_E = 3
/** Close the current subpath; no operands. */
export const OP_Z = 4

/** How many numbers each command takes, its code included. */
export const OP_SIZE: readonly number[] = [3, 3, 6, 8, 1]

/** An outline: each command's code followed by its operands. */
export type PathOps = number[]

/** An elliptical arc by its parameter; `sweep` is positive counter-clockwise. */
export interface ArcShape {
  cx: number
  cy: number
  rx: number
  ry: number
  rot: number
  t0: number
  sweep: number
}

/** The arc that an outline has at a position. */
export function arcAt(ops: PathOps, i: number): ArcShape {
  const cx = ops[i + 1]
  const cy = ops[i + 2]
  const rx = ops[i + 3]
  if (ops[i] === OP_A) return { cx, cy, rx, ry: rx, rot: 0, t0: ops[i + 4], sweep: ops[i + 5] }
  return { cx, cy, rx, ry: ops[i + 4], rot: ops[i + 5], t0: ops[i + 6], sweep: ops[i + 7] }
}

export function arcPoint({ cx, cy, rx, ry, rot }: ArcShape, t: number): Point {
  const x = rx * Math.cos(t)
  const y = ry * Math.sin(t)
  const cos = Math.cos(rot)
  const sin = Math.sin(rot)
  return { x: cx + x * cos - y * sin, y: cy + x * sin + y * cos }
}
