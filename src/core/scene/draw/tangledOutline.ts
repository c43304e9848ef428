/**
 * A boundary that runs through the picture again and again, crossing itself, takes a canvas minutes to fill,
 * and nobody could tell its parts apart. What can be seen of it is its silhouette.
 */
import { OP_L, OP_M, OP_SIZE, OP_Z, type PathOps } from '../../geometry/outlines/pathOps.ts'
import type { DisplayView } from '../../model/types.ts'
import { longOutline } from './longOutline.ts'

/** Numbers in an outline; shorter ones are filled fast however they run. */
const SHORT = 3000
/** The share of the picture's pixels that an outline may cover by itself: more than that is one colour. */
const MOST_COVERED = 1
/** The share up to which one that crosses itself is filled fast enough, too. */
const MOST_CROSSING = 0.25
/** Pixels between the lines at which the silhouette is measured. */
const STEP = 4

/** The share of the edges whose change of places may be rounding. */
const FEW_CHANGES = 0.02

type Edge = (x0: number, y0: number, x1: number, y1: number) => void

const within = (height: number, y: number) => Math.min(height, Math.max(0, y))

export function isTangled(ops: PathOps, view: DisplayView): boolean {
  if (ops.length < SHORT) return false
  const { width, height, zoom } = view
  const long = longOutline(ops)
  if (long && long.rise * zoom <= MOST_CROSSING * width * height) return false
  let covered = 0
  let top = height
  let bottom = 0
  forEdges(ops, view, (_x0, y0, _x1, y1) => {
    const from = within(height, y0)
    const to = within(height, y1)
    if (from === to) return
    covered += Math.abs(to - from)
    top = Math.min(top, from, to)
    bottom = Math.max(bottom, from, to)
  })
  const share = covered / (width * height)
  if (share > MOST_COVERED) return true
  return share > MOST_CROSSING && crossesItself(ops, view, (top + bottom) / 2)
}

/** Whether edges change places on their way down from a line: those of bars side by side never do. */
function crossesItself(ops: PathOps, view: DisplayView, line: number): boolean {
  const passing: [above: number, below: number][] = []
  forEdges(ops, view, (x0, y0, x1, y1) => {
    if (Math.min(y0, y1) > line || Math.max(y0, y1) < line + STEP) return
    const slope = (x1 - x0) / (y1 - y0)
    const x = x0 + (line - y0) * slope
    passing.push([x, x + STEP * slope])
  })
  passing.sort(([a], [b]) => a - b)
  const changes = passing.filter(([, x], i) => i > 0 && x < passing[i - 1][1]).length
  return changes > FEW_CHANGES * passing.length
}

/** What the outline reaches over, as a ring in pixels: x, y, x, y. */
export function silhouetteOf(ops: PathOps, view: DisplayView): number[] {
  const { height } = view
  const lines = Math.floor(height / STEP) + 1
  const left = new Float64Array(lines).fill(Infinity)
  const right = new Float64Array(lines).fill(-Infinity)
  forEdges(ops, view, (x0, y0, x1, y1) => {
    const first = Math.ceil(within(height, Math.min(y0, y1)) / STEP)
    const last = Math.floor(within(height, Math.max(y0, y1)) / STEP)
    const slope = (x1 - x0) / (y1 - y0)
    for (let line = first; line <= last; line++) {
      const x = y0 === y1 ? x0 : x0 + (line * STEP - y0) * slope
      if (x < left[line]) left[line] = x
      if (x > right[line]) right[line] = x
    }
  })
  const down: number[] = []
  const up: number[] = []
  for (let line = 0; line < lines; line++) {
    if (left[line] > right[line]) continue
    down.push(left[line], line * STEP)
    up.unshift(right[line], line * STEP)
  }
  return [...down, ...up]
}

/** The straight edges of all rings on the screen, those that close them included. */
function forEdges(ops: PathOps, { cx, cy, zoom, width, height }: DisplayView, edge: Edge): void {
  let startX = 0
  let startY = 0
  let x = 0
  let y = 0
  for (let at = 0; at < ops.length; at += OP_SIZE[ops[at]]) {
    const code = ops[at]
    if (code !== OP_M && code !== OP_L && code !== OP_Z) continue
    const nextX = code === OP_Z ? startX : (ops[at + 1] - cx) * zoom + width / 2
    const nextY = code === OP_Z ? startY : height / 2 - (ops[at + 2] - cy) * zoom
    if (code === OP_M) {
      startX = nextX
      startY = nextY
    } else edge(x, y, nextX, nextY)
    x = nextX
    y = nextY
  }
}
