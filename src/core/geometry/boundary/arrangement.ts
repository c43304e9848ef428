/**
 * Outlines cut into edges wherever they meet, and the faces between those edges. Every edge is walked
 * both ways: half-edge 2k runs along edge k, 2k + 1 back, each with its face on the left.
 */
import type { Box, Point, Vertex } from '../../model/types.ts'
import { arcToBulge, type CircularArc, dist, mid, normAngle, roundOff, TAU } from '../matrix.ts'
import type { ArcPrimitive, Primitive, SegmentPrimitive } from '../primitives.ts'
import { polar } from '../vectors.ts'
import type { Chord, Outline } from './boundaryOutlines.ts'
import { type Effort, SHAPES } from './effort.ts'

export interface Tolerances {
  /** The finest difference that counts, for the size of the whole. */
  size: number
  /** Ends this close are one point. */
  merge: number
}

/** Where the endless lines and whole circles of two outlines meet; a near touch is one point. */
function crossPoints(p: Primitive, q: Primitive, tolerance: number): Point[] {
  if (p.k === 'seg' && q.k === 'seg') return lineCrossing(p, q)
  if (p.k === 'arc' && q.k === 'arc') return circleCrossings(p, q, tolerance)
  return p.k === 'seg'
    ? lineCircleCrossings(p, q as ArcPrimitive, tolerance)
    : lineCircleCrossings(q as SegmentPrimitive, p, tolerance)
}

function lineCrossing(p: SegmentPrimitive, q: SegmentPrimitive): Point[] {
  const [rx, ry] = [p.b.x - p.a.x, p.b.y - p.a.y]
  const [sx, sy] = [q.b.x - q.a.x, q.b.y - q.a.y]
  const cross = rx * sy - ry * sx
  if (Math.abs(cross) <= 1e-12 * Math.hypot(rx, ry) * Math.hypot(sx, sy)) return []
  const t = ((q.a.x - p.a.x) * sy - (q.a.y - p.a.y) * sx) / cross
  return [{ x: p.a.x + t * rx, y: p.a.y + t * ry }]
}

function lineCircleCrossings(
  { a, b }: SegmentPrimitive,
  { c, r }: CircularArc,
  tolerance: number,
): Point[] {
  const length = dist(a, b)
  const u = { x: (b.x - a.x) / length, y: (b.y - a.y) / length }
  const along = (c.x - a.x) * u.x + (c.y - a.y) * u.y
  const foot = { x: a.x + along * u.x, y: a.y + along * u.y }
  const height = dist(foot, c)
  if (height > r + tolerance) return []
  const half = height >= r - tolerance ? 0 : Math.sqrt((r - height) * (r + height))
  if (half <= tolerance) return [foot]
  return [
    { x: foot.x - half * u.x, y: foot.y - half * u.y },
    { x: foot.x + half * u.x, y: foot.y + half * u.y },
  ]
}

function circleCrossings(p: CircularArc, q: CircularArc, tolerance: number): Point[] {
  const d = dist(p.c, q.c)
  const [widest, least] = [p.r + q.r, Math.abs(p.r - q.r)]
  if (d <= tolerance || d > widest + tolerance || d < least - tolerance) return []
  const along = ((p.r - q.r) * (p.r + q.r) + d * d) / (2 * d)
  const touching = d >= widest - tolerance || d <= least + tolerance
  const half = touching ? 0 : Math.sqrt(Math.max(0, (p.r - along) * (p.r + along)))
  const u = { x: (q.c.x - p.c.x) / d, y: (q.c.y - p.c.y) / d }
  const middle = { x: p.c.x + along * u.x, y: p.c.y + along * u.y }
  if (half <= tolerance) return [middle]
  return [
    { x: middle.x - half * u.y, y: middle.y + half * u.x },
    { x: middle.x + half * u.y, y: middle.y - half * u.x },
  ]
}

/** The place of a point on an outline, or -1 when it isn't on it. */
function paramOn({ prim, length }: Outline, p: Point, tolerance: number): number {
  if (prim.k === 'seg') {
    const { a, b } = prim
    const [dx, dy] = [(b.x - a.x) / length, (b.y - a.y) / length]
    const along = (p.x - a.x) * dx + (p.y - a.y) * dy
    if (along < -tolerance || along > length + tolerance) return -1
    const at = Math.min(length, Math.max(0, along))
    return Math.hypot(a.x + at * dx - p.x, a.y + at * dy - p.y) <= tolerance ? at : -1
  }
  const { c, r, a0, sweep } = prim
  if (Math.abs(dist(c, p) - r) > tolerance) return -1
  let angle = normAngle(Math.atan2(p.y - c.y, p.x - c.x) - a0)
  if (angle > sweep + tolerance / r) {
    if (angle < TAU - tolerance / r) return -1
    angle = 0
  }
  return Math.min(angle, sweep) * r
}

/** Whether an outline passes through a point, and doesn't end there. */
export function goesOnAt(outline: Outline, p: Point, tolerance: number): boolean {
  const at = paramOn(outline, p, tolerance)
  return at > tolerance && at < outline.length - tolerance
}

function endsOf(prim: Primitive): [Point, Point] {
  if (prim.k === 'seg') return [prim.a, prim.b]
  return [polar(prim.c, prim.r, prim.a0), polar(prim.c, prim.r, prim.a0 + prim.sweep)]
}

export function doTouch(a: Outline, b: Outline, tolerance: number): boolean {
  const isOn = (outline: Outline) => (p: Point) => paramOn(outline, p, tolerance) >= 0
  return (
    crossPoints(a.prim, b.prim, tolerance).some((p) => isOn(a)(p) && isOn(b)(p)) ||
    endsOf(a.prim).some(isOn(b)) ||
    endsOf(b.prim).some(isOn(a))
  )
}

const ALONG_X = { from: 'minx', to: 'maxx', bottom: 'miny', top: 'maxy' } as const
const ALONG_Y = { from: 'miny', to: 'maxy', bottom: 'minx', top: 'maxx' } as const

/** The direction in which fewer outlines lie side by side: rows of long lines are told apart from below. */
function sweepAlong(outlines: readonly Outline[]): typeof ALONG_X | typeof ALONG_Y {
  let [width, height] = [0, 0]
  for (const { box } of outlines) {
    width += box.maxx - box.minx
    height += box.maxy - box.miny
  }
  const all = boxOfOutlines(outlines)
  return width * (all.maxy - all.miny) > height * (all.maxx - all.minx) ? ALONG_Y : ALONG_X
}

/** For each outline the places where it meets another; none for most of those that stand alone. */
export type Meetings = readonly (readonly number[] | undefined)[]

export function findMeetings(
  outlines: readonly Outline[],
  tolerance: number,
  effort: Effort,
): Meetings {
  const found: (number[] | undefined)[] = Array(outlines.length).fill(undefined)
  const note = (i: number, at: number): void => {
    const places = found[i]
    if (places) places.push(at)
    else found[i] = [at]
  }
  const { from, to, bottom: low, top: high } = sweepAlong(outlines)
  const order = outlines.map((_outline, i) => i)
  order.sort((i, j) => outlines[i].box[from] - outlines[j].box[from] || i - j)
  const ends = outlines.map(({ prim }) => endsOf(prim))
  // In this order and side by side: most of the time goes into looking at boxes that don't touch.
  const left = Float64Array.from(order, (i) => outlines[i].box[from])
  const bottom = Float64Array.from(order, (i) => outlines[i].box[low])
  const top = Float64Array.from(order, (i) => outlines[i].box[high])

  /** Adds a point that lies on both. */
  const addCrossing = (i: number, j: number, p: Point): void => {
    const onI = paramOn(outlines[i], p, tolerance)
    const onJ = onI < 0 ? -1 : paramOn(outlines[j], p, tolerance)
    if (onJ < 0) return
    note(i, onI)
    note(j, onJ)
  }
  const addEnds = (from: number, on: number): void => {
    ends[from].forEach((end, side) => {
      const at = paramOn(outlines[on], end, tolerance)
      if (at < 0) return
      note(on, at)
      note(from, side * outlines[from].length)
    })
  }
  for (let k = 0; k < order.length; k++) {
    const i = order[k]
    const { prim, box } = outlines[i]
    const right = box[to] + tolerance
    const above = box[high] + tolerance
    const below = box[low] - tolerance
    let n = k + 1
    for (; n < order.length && left[n] <= right; n++) {
      if (bottom[n] > above || top[n] < below) continue
      effort.spend(SHAPES)
      const j = order[n]
      for (const p of crossPoints(prim, outlines[j].prim, tolerance)) addCrossing(i, j, p)
      addEnds(i, j)
      addEnds(j, i)
    }
    effort.spend(n - k)
  }
  return found
}

/** Points, each standing for all others that come close to it. */
class NodeSet {
  readonly points: Point[] = []
  private readonly cells = new Map<number, number[]>()
  private readonly tolerance: number

  constructor(tolerance: number) {
    this.tolerance = tolerance
  }

  /** The number of the node at a point, a new one when there is none. */
  at(p: Point): number {
    const side = 2 * this.tolerance
    const [right, top] = [Math.floor(p.x / side + 0.5), Math.floor(p.y / side + 0.5)]
    for (let column = right - 1; column <= right; column++) {
      for (let row = top - 1; row <= top; row++) {
        for (const node of this.cells.get(cellKey(column, row)) ?? []) {
          if (dist(this.points[node], p) <= this.tolerance) return node
        }
      }
    }
    const key = cellKey(Math.floor(p.x / side), Math.floor(p.y / side))
    const cell = this.cells.get(key)
    const node = this.points.length
    if (cell) cell.push(node)
    else this.cells.set(key, [node])
    this.points.push({ x: p.x, y: p.y })
    return node
  }
}

/** Cells may share a key: the distance decides. */
export function cellKey(column: number, row: number): number {
  return Math.imul(column, 73856093) ^ Math.imul(row, 19349663)
}

export interface Edge {
  from: number
  to: number
  /** At most half a circle. */
  arc: CircularArc | null
  /** When the edge is a whole one. */
  chord?: Chord
}

export interface Arrangement {
  nodes: readonly Point[]
  edges: readonly Edge[]
}

/** Leaves out what lies before the first meeting of an outline and after the last: it bounds nothing. */
export function buildEdges(
  outlines: readonly Outline[],
  meetings: Meetings,
  { size, merge }: Tolerances,
): Arrangement {
  const nodes = new NodeSet(merge)
  const edges: Edge[] = []
  const middles = new Map<number, Point[]>()
  const add = (a: Point, b: Point, arc: CircularArc | null, chord?: Chord): void => {
    const from = nodes.at(a)
    const to = nodes.at(b)
    if (from === to) return
    // Outlines that lie on one another give the same edge more than once.
    const key = Math.min(from, to) * 2 ** 26 + Math.max(from, to)
    const middle = arc ? polar(arc.c, arc.r, arc.a0 + arc.sweep / 2) : mid(a, b)
    const known = middles.get(key)
    if (known?.some((m) => dist(m, middle) <= 8 * merge)) return
    if (known) known.push(middle)
    else middles.set(key, [middle])
    edges.push(chord ? { from, to, arc, chord } : { from, to, arc })
  }

  outlines.forEach(({ prim, length, chord }, i) => {
    const isRing = prim.k === 'arc' && prim.sweep > Math.PI && isClosed(prim, merge)
    const places = isRing ? [0, ...(meetings[i] ?? []), length] : meetings[i]
    if (!places || places.length < 2) return
    const cuts = cutsOf(places, length, size)
    for (let k = 1; k < cuts.length; k++) {
      const [from, to] = [cuts[k - 1], cuts[k]]
      if (prim.k === 'seg') {
        const whole = from === 0 && to === length ? chord : undefined
        add(pointAlong(prim, from / length), pointAlong(prim, to / length), null, whole)
        continue
      }
      const { c, r, a0 } = prim
      const swept = (to - from) / r
      const parts = Math.max(1, Math.ceil(swept / Math.PI - 1e-9))
      const sweep = swept / parts
      for (let part = 0; part < parts; part++) {
        const start = a0 + from / r + part * sweep
        add(polar(c, r, start), polar(c, r, start + sweep), { c, r, a0: start, sweep })
      }
    }
  })
  return { nodes: nodes.points, edges }
}

/** The ends are the ends themselves, to the last digit. */
function pointAlong({ a, b }: SegmentPrimitive, t: number): Point {
  if (t === 0) return a
  return t === 1 ? b : { x: a.x + t * (b.x - a.x), y: a.y + t * (b.y - a.y) }
}

function isClosed(arc: ArcPrimitive, tolerance: number): boolean {
  const [start, end] = endsOf(arc)
  return dist(start, end) <= tolerance
}

/** Each place once, the ends exactly. */
function cutsOf(places: readonly number[], length: number, tolerance: number): number[] {
  const cuts: number[] = []
  for (const at of [...places].sort((a, b) => a - b)) {
    if (!cuts.length) cuts.push(at <= tolerance ? 0 : at)
    else if (at > cuts[cuts.length - 1] + tolerance) cuts.push(at)
  }
  if (cuts.length > 1 && length - cuts[cuts.length - 1] <= tolerance) {
    cuts[cuts.length - 1] = length
  }
  return cuts
}

/** The half-edges around each face in order, and for each half-edge the face that it bounds. */
export interface Faces {
  halfEdges: number[][]
  faceOf: Int32Array
}

/** Half-edges sorted around the node they leave: those of node n are `sorted[first[n]]` and on. */
interface Fans {
  first: Int32Array
  sorted: Int32Array
}

function sortAroundNodes({ nodes, edges }: Arrangement): Fans {
  const count = 2 * edges.length
  const angle = new Float64Array(count)
  const curvature = new Float64Array(count)
  /** What rounding may turn each angle by. */
  const tolerance = new Float64Array(count)
  const first = new Int32Array(nodes.length + 1)
  edges.forEach(({ from, to, arc }, k) => {
    const [a, b] = [nodes[from], nodes[to]]
    const there = arc ? arc.a0 + Math.PI / 2 : Math.atan2(b.y - a.y, b.x - a.x)
    const slack = 1e-9 + roundOff(a) / (arc ? arc.r : dist(a, b))
    for (const halfEdge of [2 * k, 2 * k + 1]) {
      const isBack = halfEdge & 1
      const leaving = normAngle(isBack ? there + (arc?.sweep ?? 0) + Math.PI : there)
      angle[halfEdge] = leaving > TAU - slack ? 0 : leaving
      curvature[halfEdge] = arc ? (isBack ? -1 : 1) / arc.r : 0
      tolerance[halfEdge] = slack
      first[(isBack ? to : from) + 1]++
    }
  })
  for (let node = 0; node < nodes.length; node++) first[node + 1] += first[node]
  const sorted = new Int32Array(count)
  const filled = first.slice()
  edges.forEach(({ from, to }, k) => {
    sorted[filled[from]++] = 2 * k
    sorted[filled[to]++] = 2 * k + 1
  })
  /** Counter-clockwise; of those that leave in the same direction, the one that bends right first. */
  const byDirection = (a: number, b: number): number => {
    const difference = angle[a] - angle[b]
    if (Math.abs(difference) > tolerance[a] + tolerance[b]) return difference
    return curvature[a] - curvature[b] || difference
  }
  for (let node = 0; node < nodes.length; node++) {
    if (first[node + 1] - first[node] > 1) {
      sorted.subarray(first[node], first[node + 1]).sort(byDirection)
    }
  }
  return { first, sorted }
}

export function traceFaces(arrangement: Arrangement): Faces {
  const { nodes, edges } = arrangement
  const { first, sorted } = sortAroundNodes(arrangement)
  // The half-edge after another is, where that one ends, the first to the right of the way back.
  const next = new Int32Array(2 * edges.length)
  for (let node = 0; node < nodes.length; node++) {
    for (let i = first[node]; i < first[node + 1]; i++) {
      next[sorted[i] ^ 1] = sorted[i > first[node] ? i - 1 : first[node + 1] - 1]
    }
  }
  const halfEdges: number[][] = []
  const faceOf = new Int32Array(2 * edges.length).fill(-1)
  for (const start of sorted) {
    if (faceOf[start] >= 0) continue
    const face: number[] = []
    for (let h = start; faceOf[h] < 0; h = next[h]) {
      faceOf[h] = halfEdges.length
      face.push(h)
    }
    halfEdges.push(face)
  }
  return { halfEdges, faceOf }
}

/** The outline of a face: counter-clockwise, but clockwise for the outside of connected edges. */
export function loopOf({ nodes, edges }: Arrangement, halfEdges: readonly number[]): Vertex[] {
  return halfEdges.map((halfEdge) => {
    const { from, to, arc } = edges[halfEdge >> 1]
    const isBack = halfEdge & 1
    const { x, y } = nodes[isBack ? to : from]
    return { x, y, bulge: arc ? arcToBulge(isBack ? -arc.sweep : arc.sweep) : 0 }
  })
}

export function boxOfOutlines(outlines: readonly Outline[]): Box {
  const box = { minx: Infinity, miny: Infinity, maxx: -Infinity, maxy: -Infinity }
  for (const { minx, miny, maxx, maxy } of outlines.map((outline) => outline.box)) {
    box.minx = Math.min(box.minx, minx)
    box.miny = Math.min(box.miny, miny)
    box.maxx = Math.max(box.maxx, maxx)
    box.maxy = Math.max(box.maxy, maxy)
  }
  return box
}
