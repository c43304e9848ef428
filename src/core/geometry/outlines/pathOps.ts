/** Outlines as flat lists of numbers, in world coordinates: the lines and arcs of whatever is drawn. */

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
