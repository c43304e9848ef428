/**
 * A boundary that runs through the picture again and again, crossing itself, takes a canvas minutes to fill,
 * and nobody could tell its parts apart. What can be seen of it is its silhouette.
 */
import { OP_L, OP_M, OP_SIZE, OP_Z, type PathOps } from '../../geometry/outlines/pathOps.ts'
import type { DisplayView } from '../../model/types.ts'

/** Numbers in an outline; shorter ones are filled fast however they run. */
const SHORT = 3000
/** The share of the picture's pixels that an outline may cover by itself. */
const MOST_COVERED = 0.25
/** Pixels between the lines at which the silhouette is measured. */
const STEP = 4

type Edge = (x0: number, y0: number, x1: number, y1: number) => void

const within = (height: number, y: number) => Math.min(height, Math.max(0, y))

export function isTangled(ops: PathOps, view: DisplayView): boolean {
  if (ops.length < SHORT) return false
  const { width, height } = view
  let covered = 0
  forEdges(ops, view, (_x0, y0, _x1, y1) => {
    covered += Math.abs(within(height, y1) - within(height, y0))
  })
  return covered > MOST_COVERED * width * height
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
