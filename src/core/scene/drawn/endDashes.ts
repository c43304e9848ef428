/** The last dashes of lines that would end in a gap, and look too short. */
import { integral } from '../../geometry/curves/integral.ts'
import {
  arcAt,
  arcPoint,
  OP_A,
  OP_E,
  OP_L,
  OP_M,
  OP_SIZE,
  OP_Z,
  type PathOps,
} from '../../geometry/outlines/pathOps.ts'
import type { Point } from '../../model/types.ts'
import type { PathItem } from '../sceneItems.ts'
import { sum } from './dashes.ts'

/** A line is closed when a smaller share of its length lies between its ends. */
const MEETING = 1e-6
/** A line with a smaller share of its last pattern ends with the gap before it. */
const LEAST_BEGUN = 1e-3
/** Elliptical arcs are measured in so many parts. */
const ARC_PARTS = 4

/**
 * A stroke back from each end that lies in a gap. Every stroke begins with a dash, so that one lies at the end.
 * `zoom` is how many units of the dashes a drawing unit takes. Where an endless line was cut is no end.
 */
export function endDashes(
  { ops, inf }: Pick<PathItem, 'ops' | 'inf'>,
  dashes: readonly number[],
  zoom = 1,
): PathOps {
  const strokes: PathOps = []
  if (inf) return strokes
  for (let from = 0, to = 0; from < ops.length; from = to) {
    const start = endOf(ops, from)
    let end = start
    let length = 0
    let isClosed = false
    for (
      to = from + OP_SIZE[ops[from]];
      to < ops.length && ops[to] !== OP_M;
      to += OP_SIZE[ops[to]]
    ) {
      if (ops[to] === OP_Z) isClosed = true
      if (isClosed) continue
      length += lengthOf(ops, to, end)
      end = endOf(ops, to)
    }
    if (isClosed || Math.hypot(end.x - start.x, end.y - start.y) <= MEETING * length) continue
    const reach = reachBack(length * zoom, dashes) / zoom
    if (reach) strokeBack(ops, lastCommands(ops, from, to, length - reach), reach, strokes)
  }
  return strokes
}

/** How far the stroke goes: over all of a little gap, half of a larger one. 0 for an end in a dash. */
function reachBack(length: number, dashes: readonly number[]): number {
  const period = sum(dashes)
  let rest = (length - period * LEAST_BEGUN) % period
  for (let i = 0; i < dashes.length; i += 2) {
    const gap = dashes[i + 1]
    rest -= dashes[i]
    if (rest <= 0) return 0
    if (rest <= gap) return rest < gap / 2 ? rest : rest / 2
    rest -= gap
  }
  return 0
}

/** Where the commands are that reach beyond this length, and the one before them. */
function lastCommands(ops: PathOps, from: number, to: number, length: number): number[] {
  const commands = [from]
  let end = endOf(ops, from)
  let left = length
  for (let at = from + OP_SIZE[ops[from]]; at < to; at += OP_SIZE[ops[at]]) {
    left -= lengthOf(ops, at, end)
    end = endOf(ops, at)
    if (left > 0) commands[0] = at
    else commands.push(at)
  }
  return commands
}

function strokeBack(
  ops: PathOps,
  commands: readonly number[],
  reach: number,
  strokes: PathOps,
): void {
  let end = endOf(ops, commands[commands.length - 1])
  strokes.push(OP_M, end.x, end.y)
  for (let i = commands.length - 1; i > 0 && reach > 0; i--) {
    const at = commands[i]
    const start = endOf(ops, commands[i - 1])
    const length = lengthOf(ops, at, start)
    const share = Math.min(1, reach / length)
    if (ops[at] === OP_L) {
      strokes.push(OP_L, end.x + (start.x - end.x) * share, end.y + (start.y - end.y) * share)
    } else {
      const { cx, cy, rx, ry, rot, t0, sweep } = arcAt(ops, at)
      strokes.push(OP_E, cx, cy, rx, ry, rot, t0 + sweep, -sweep * share)
    }
    reach -= length
    end = start
  }
}

function endOf(ops: PathOps, at: number): Point {
  if (ops[at] === OP_M || ops[at] === OP_L) return { x: ops[at + 1], y: ops[at + 2] }
  const arc = arcAt(ops, at)
  return arcPoint(arc, arc.t0 + arc.sweep)
}

function lengthOf(ops: PathOps, at: number, start: Point): number {
  if (ops[at] === OP_L) {
    const dx = ops[at + 1] - start.x
    const dy = ops[at + 2] - start.y
    return Math.sqrt(dx * dx + dy * dy)
  }
  const { rx, ry, t0, sweep } = arcAt(ops, at)
  if (ops[at] === OP_A) return rx * Math.abs(sweep)
  const speed = (t: number) => Math.hypot(rx * Math.sin(t), ry * Math.cos(t))
  const part = sweep / ARC_PARTS
  let length = 0
  for (let i = 0; i < ARC_PARTS; i++) length += integral(speed, t0 + i * part, t0 + (i + 1) * part)
  return Math.abs(length)
}
