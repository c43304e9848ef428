/**
 * Very long outlines in stretches: one far from the screen is passed over without a look at each of its
 * points.
 */
import {
  OP_A,
  OP_E,
  OP_L,
  OP_M,
  OP_SIZE,
  OP_Z,
  type PathOps,
} from '../../geometry/outlines/pathOps.ts'
import type { Box } from '../../model/types.ts'

/** Numbers in an outline from which on it takes long to go through all of them in every picture. */
const MANY_NUMBERS = 30_000
const STRETCH_NUMBERS = 768

/** The commands from `from` up to `to`. */
export interface Stretch {
  from: number
  to: number
  /** The box and length of straight lines that go on from the stretch before; null for anything else. */
  lines: { box: Box; length: number } | null
}

interface LongOutline {
  stretches: readonly Stretch[]
  /** How far its straight edges go up and down, all together. */
  rise: number
}

const known = new WeakMap<PathOps, LongOutline>()

/** Null for an outline that isn't long. */
export function longOutline(ops: PathOps): LongOutline | null {
  if (ops.length <= MANY_NUMBERS) return null
  let outline = known.get(ops)
  if (!outline) {
    outline = inStretches(ops)
    known.set(ops, outline)
  }
  return outline
}

function inStretches(ops: PathOps): LongOutline {
  const stretches: Stretch[] = []
  let rise = 0
  let [x, y, startX, startY] = [0, 0, 0, 0]
  let last = -1
  for (let from = 0; from < ops.length; ) {
    // After a curve, the point that the first line starts from isn't known.
    let goesOn = last === OP_M || last === OP_L
    let [minx, miny, maxx, maxy, length] = [x, y, x, y, 0]
    let to = from
    for (; to < ops.length && to < from + STRETCH_NUMBERS; to += OP_SIZE[last]) {
      last = ops[to]
      if (last !== OP_L) goesOn = false
      if (last === OP_A || last === OP_E) continue
      const nextX = last === OP_Z ? startX : ops[to + 1]
      const nextY = last === OP_Z ? startY : ops[to + 2]
      if (last === OP_M) {
        startX = nextX
        startY = nextY
      } else {
        const dx = nextX - x
        const dy = nextY - y
        length += Math.sqrt(dx * dx + dy * dy)
        rise += Math.abs(dy)
      }
      x = nextX
      y = nextY
      if (x < minx) minx = x
      if (x > maxx) maxx = x
      if (y < miny) miny = y
      if (y > maxy) maxy = y
    }
    stretches.push({ from, to, lines: goesOn ? { box: { minx, miny, maxx, maxy }, length } : null })
    from = to
  }
  return { stretches, rise }
}
