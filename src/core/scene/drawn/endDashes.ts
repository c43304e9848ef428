/** The last dashes of lines that would end in a gap, and look too short. */
import {
  type ArcShape,
  arcAt,
  arcPoint,
  OP_L,
  OP_M,
  OP_SIZE,
  OP_Z,
  type PathOps,
} from '../../geometry/outlines/pathOps.ts'
import type { Point } from '../../model/types.ts'
import type { PathItem } from '../sceneItems.ts'
import { sum } from './dashes.ts'

/** A dash at the end with a smaller share of its pattern hardly shows. */
const LEAST_DASH = 0.05
/** The ends of a closed outline lie nearer to each other than this share of the stroke that one would get. */
const MEETING = 0.01
/** Elliptical arcs are measured in so many parts. */
const ARC_PARTS = 32

/** The commands of the line in hand: where they stand, and their lengths. Kept, as there may be very many. */
const places: number[] = []
const lengths: number[] = []

/**
 * A stroke back from each end that lies in a gap: as every stroke begins with a dash, the line then ends with one.
 * `unit` is that of the dashes, in drawing units.
 */
export function endDashes(
  { ops, inf }: Pick<PathItem, 'ops' | 'inf'>,
  dashes: readonly number[],
  unit = 1,
): PathOps {
  const strokes: PathOps = []
  // Where an endless line was cut is no end.
  if (inf) return strokes
  for (let at = 0; at < ops.length; ) {
    let last = 0
    let length = 0
    let x = ops[at + 1]
    let y = ops[at + 2]
    places[0] = at
    for (at += OP_SIZE[OP_M]; at < ops.length && ops[at] !== OP_M; at += OP_SIZE[ops[at]]) {
      if (ops[at] === OP_Z) {
        // It ends where it starts.
        last = 0
        continue
      }
      places[++last] = at
      if (ops[at] === OP_L) {
        const dx = ops[at + 1] - x
        const dy = ops[at + 2] - y
        lengths[last] = Math.sqrt(dx * dx + dy * dy)
        x = ops[at + 1]
        y = ops[at + 2]
      } else {
        const arc = arcAt(ops, at)
        lengths[last] = arcLength(arc)
        ;({ x, y } = arcPoint(arc, arc.t0 + arc.sweep))
      }
      length += lengths[last]
    }
    let reach = missingDash(length / unit, dashes) * unit
    if (!(reach > 0)) continue
    const start = endOf(ops, places[0])
    const end = endOf(ops, places[last])
    if (Math.hypot(end.x - start.x, end.y - start.y) <= reach * MEETING) continue
    strokes.push(OP_M, end.x, end.y)
    for (; reach > 0 && last > 0; last--) {
      strokeBack(ops, places[last], places[last - 1], Math.min(1, reach / lengths[last]), strokes)
      reach -= lengths[last]
    }
  }
  return strokes
}

/** The dash that a line of this length lacks at its end: all of a little gap, half of a larger one. */
function missingDash(length: number, dashes: readonly number[]): number {
  const period = sum(dashes)
  const least = period * LEAST_DASH
  let rest = (length - least) % period
  for (let i = 0; i < dashes.length; i += 2) {
    const gap = dashes[i + 1]
    rest -= dashes[i] - least
    if (rest <= gap + least) return rest < gap / 2 ? rest : rest / 2
    rest -= gap + least
  }
  return 0
}

/** Goes back over a share of a command. */
function strokeBack(
  ops: PathOps,
  at: number,
  before: number,
  share: number,
  strokes: PathOps,
): void {
  if (ops[at] === OP_L) {
    const start = endOf(ops, before)
    const [x, y] = [ops[at + 1], ops[at + 2]]
    strokes.push(OP_L, x + (start.x - x) * share, y + (start.y - y) * share)
    return
  }
  // Both kinds of arc end with their start angle and their sweep.
  const angles = at + OP_SIZE[ops[at]] - 2
  const sweep = ops[angles + 1]
  strokes.push(...ops.slice(at, angles), ops[angles] + sweep, -sweep * share)
}

function endOf(ops: PathOps, at: number): Point {
  if (ops[at] === OP_M || ops[at] === OP_L) return { x: ops[at + 1], y: ops[at + 2] }
  const arc = arcAt(ops, at)
  return arcPoint(arc, arc.t0 + arc.sweep)
}

function arcLength({ rx, ry, t0, sweep }: ArcShape): number {
  if (rx === ry) return rx * Math.abs(sweep)
  const part = sweep / ARC_PARTS
  let length = 0
  for (let t = t0 + part / 2, i = 0; i < ARC_PARTS; t += part, i++) {
    length += Math.hypot(rx * Math.sin(t), ry * Math.cos(t))
  }
  return length * Math.abs(part)
}
