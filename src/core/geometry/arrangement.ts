/**
 * Outlines cut into edges wherever they meet, and the faces between those edges. Every edge is walked
 * both ways: half-edge 2k runs along edge k, 2k + 1 back, each with its face on the left.
 */
import type { Box, Point, Vertex } from '../model/types.ts'
import type { Outline } from './boundaryOutlines.ts'
import type { ArcPrimitive, Primitive, SegmentPrimitive } from './intersect.ts'
import { arcToBulge, type CircularArc, dist, mid, normAngle, roundOff, TAU } from './matrix.ts'
import { polar } from './polylineParams.ts'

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

function endsOf(prim: Primitive): [Point, Point] {
  if (prim.k === 'seg') return [prim.a, prim.b]
  return [polar(prim.c, prim.r, prim.a0), polar(prim.c, prim.r, prim.a0 + prim.sweep)]
}

/** For each outline the places where it starts, ends or meets another. */
export function splitParams(outlines: readonly Outline[], tolerance: number): number[][] {
  const params = outlines.map(({ length }) => [0, length])
  const order = outlines.map((_outline, i) => i)
  order.sort((i, j) => outlines[i].box.minx - outlines[j].box.minx || i - j)
  const ends = outlines.map(({ prim }) => endsOf(prim))

  /** Adds a point that lies on both. */
  const addCrossing = (i: number, j: number, p: Point): void => {
    const onI = paramOn(outlines[i], p, tolerance)
    const onJ = onI < 0 ? -1 : paramOn(outlines[j], p, tolerance)
    if (onJ < 0) return
    params[i].push(onI)
    params[j].push(onJ)
  }
  const addEnds = (from: number, on: number): void => {
    for (const end of ends[from]) {
      const at = paramOn(outlines[on], end, tolerance)
      if (at >= 0) params[on].push(at)
    }
  }
  for (let k = 0; k < order.length; k++) {
    const i = order[k]
    const { prim, box } = outlines[i]
    for (let n = k + 1; n < order.length; n++) {
      const j = order[n]
      const other = outlines[j].box
      if (other.minx > box.maxx + tolerance) break
      if (other.miny > box.maxy + tolerance || other.maxy < box.miny - tolerance) continue
      for (const p of crossPoints(prim, outlines[j].prim, tolerance)) addCrossing(i, j, p)
      addEnds(i, j)
      addEnds(j, i)
    }
  }
  return params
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
    const column = Math.floor(p.x / side)
    const row = Math.floor(p.y / side)
    for (let dx = -1; dx <= 1; dx++) {
      for (let dy = -1; dy <= 1; dy++) {
        for (const node of this.cells.get(cellKey(column + dx, row + dy)) ?? []) {
          if (dist(this.points[node], p) <= this.tolerance) return node
        }
      }
    }
    const key = cellKey(column, row)
    const cell = this.cells.get(key)
    const node = this.points.length
    if (cell) cell.push(node)
    else this.cells.set(key, [node])
    this.points.push({ x: p.x, y: p.y })
    return node
  }
}

/** Cells may share a key: the distance decides. */
function cellKey(column: number, row: number): number {
  return Math.imul(column, 73856093) ^ Math.imul(row, 19349663)
}

export interface Edge {
  from: number
  to: number
  /** At most half a circle. */
  arc: CircularArc | null
}

export interface Arrangement {
  nodes: readonly Point[]
  edges: readonly Edge[]
}

export function buildEdges(
  outlines: readonly Outline[],
  params: readonly number[][],
  { size, merge }: Tolerances,
): Arrangement {
  const nodes = new NodeSet(merge)
  const edges: Edge[] = []
  const middles = new Map<number, Point[]>()
  const add = (a: Point, b: Point, arc: CircularArc | null): void => {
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
    edges.push({ from, to, arc })
  }

  outlines.forEach(({ prim, length }, i) => {
    const cuts = cutsOf(params[i], length, size)
    for (let k = 1; k < cuts.length; k++) {
      const [from, to] = [cuts[k - 1], cuts[k]]
      if (prim.k === 'seg') {
        add(pointAlong(prim, from / length), pointAlong(prim, to / length), null)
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

function cutsOf(params: readonly number[], length: number, tolerance: number): number[] {
  const cuts: number[] = []
  for (const at of [...params].sort((a, b) => a - b)) {
    if (!cuts.length || at > cuts[cuts.length - 1] + tolerance) cuts.push(at)
  }
  if (cuts.length > 1 && length - cuts[cuts.length - 1] <= tolerance) {
    cuts[cuts.length - 1] = length
  } else cuts.push(length)
  return cuts
}

export interface Face {
  halfEdges: number[]
  /** The outline, counter-clockwise for a face, clockwise for the outside of connected edges. */
  loop: Vertex[]
}

/** How a half-edge leaves its node. */
interface Leaving {
  halfEdge: number
  angle: number
  curvature: number
  /** What rounding may turn the angle by. */
  tolerance: number
}

function leavingOf({ nodes, edges }: Arrangement, halfEdge: number): Leaving {
  const { from, to, arc } = edges[halfEdge >> 1]
  const back = halfEdge & 1
  const [a, b] = back ? [nodes[to], nodes[from]] : [nodes[from], nodes[to]]
  let angle: number
  let curvature = 0
  if (arc) {
    const tangent = back ? arc.a0 + arc.sweep - Math.PI / 2 : arc.a0 + Math.PI / 2
    angle = normAngle(tangent)
    curvature = (back ? -1 : 1) / arc.r
  } else angle = normAngle(Math.atan2(b.y - a.y, b.x - a.x))
  const tolerance = 1e-9 + roundOff(a) / (arc ? arc.r : dist(a, b))
  return { halfEdge, angle: angle > TAU - tolerance ? 0 : angle, curvature, tolerance }
}

/** Counter-clockwise; of those that leave in the same direction, the one that bends right first. */
function byDirection(a: Leaving, b: Leaving): number {
  const difference = a.angle - b.angle
  if (Math.abs(difference) > a.tolerance + b.tolerance) return difference
  return a.curvature - b.curvature || difference
}

/** The faces, and for each half-edge which one it bounds. */
export function traceFaces(arrangement: Arrangement): { faces: Face[]; faceOf: Int32Array } {
  const { nodes, edges } = arrangement
  const leaving = new Map<number, Leaving[]>()
  edges.forEach(({ from, to }, k) => {
    for (const [node, halfEdge] of [
      [from, 2 * k],
      [to, 2 * k + 1],
    ]) {
      const list = leaving.get(node)
      const entry = leavingOf(arrangement, halfEdge)
      if (list) list.push(entry)
      else leaving.set(node, [entry])
    }
  })
  // The half-edge after another is, where that one ends, the first to the right of the way back.
  const next = new Int32Array(2 * edges.length)
  for (const list of leaving.values()) {
    list.sort(byDirection)
    list.forEach(({ halfEdge }, i) => {
      next[halfEdge ^ 1] = list[(i + list.length - 1) % list.length].halfEdge
    })
  }

  const faces: Face[] = []
  const faceOf = new Int32Array(2 * edges.length).fill(-1)
  for (const list of leaving.values()) {
    for (const { halfEdge: start } of list) {
      if (faceOf[start] >= 0) continue
      const halfEdges: number[] = []
      for (let h = start; faceOf[h] < 0; h = next[h]) {
        faceOf[h] = faces.length
        halfEdges.push(h)
      }
      faces.push({ halfEdges, loop: halfEdges.map((h) => vertexOf(nodes, edges, h)) })
    }
  }
  return { faces, faceOf }
}

function vertexOf(nodes: readonly Point[], edges: readonly Edge[], halfEdge: number): Vertex {
  const { from, to, arc } = edges[halfEdge >> 1]
  const back = halfEdge & 1
  const { x, y } = nodes[back ? to : from]
  return { x, y, bulge: arc ? arcToBulge(back ? -arc.sweep : arc.sweep) : 0 }
}

export function boxAround(outlines: readonly Outline[]): Box {
  const box = { minx: Infinity, miny: Infinity, maxx: -Infinity, maxy: -Infinity }
  for (const { minx, miny, maxx, maxy } of outlines.map((outline) => outline.box)) {
    box.minx = Math.min(box.minx, minx)
    box.miny = Math.min(box.miny, miny)
    box.maxx = Math.max(box.maxx, maxx)
    box.maxy = Math.max(box.maxy, maxy)
  }
  return box
}
