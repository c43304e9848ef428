/**
 * Polygons that hide things: which points they keep, and the convex parts that fills are cut with. A
 * boundary is drawn in block coordinates and prepared here for one placement of its block.
 */
import type { Box, InsertClip, InsertEntity, Point } from '../../model/types.ts'
import { BlockWalker } from '../blockWalker.ts'
import { longerSide } from '../boxes.ts'
import { boxOfPoints, roundOff } from '../matrix.ts'
import { ClipEdges } from './clipEdges.ts'

/** A clip boundary in world coordinates. */
export interface WorldClip {
  poly: Point[]
  /** Hides what is inside instead of what is outside. */
  inverted: boolean
  convex: boolean
  /** How near to the outline a point lies on it. */
  tol: number
  box: Box
  edges: ClipEdges
  /** Has the budget for what is cut. */
  walker: BlockWalker
  /** The convex parts, made when first asked for. */
  parts: Point[][] | null
  /** Where the corners of `parts` come from, shared by all placements of one boundary. */
  source: InsertClip | null
}

/** Sine of the smallest turn that counts as a corner. */
const FLAT = 1e-9

/** More corners than any drawn boundary has; fills follow a longer one through every second, third, ... corner. */
const MAX_CORNERS = 4096

/** What it takes to prepare a corner, as a number of comparisons. */
const CORNER_WORK = 100

/** Whether the INSERT's clip hides anything. */
export function clipOn(e: Pick<InsertEntity, 'clip'>): boolean {
  return e.clip !== undefined && e.clip.enabled !== false && e.clip.pts.length >= 2
}

/** The boundary in block coordinates; two points are the corners of a rectangle. */
export function clipPolygon({ pts }: Pick<InsertClip, 'pts'>): Point[] {
  if (pts.length !== 2) return pts.map(({ x, y }) => ({ x, y }))
  const [a, b] = pts
  return [
    { x: a.x, y: a.y },
    { x: b.x, y: a.y },
    { x: b.x, y: b.y },
    { x: a.x, y: b.y },
  ]
}

/** Prepares a boundary for one placement of its block. */
export function worldClip(
  clip: InsertClip,
  toWorld: (p: Point) => Point,
  walker = new BlockWalker(),
): WorldClip {
  const poly = clipPolygon(clip).map(toWorld)
  const box = boxOfPoints(poly) ?? { minx: 0, miny: 0, maxx: 0, maxy: 0 }
  const size = Math.max(longerSide(box), 1e-300)
  const tol = Math.max(1e-9 * size, poly.length ? roundOff(poly[0]) : 0)
  walker.compare(CORNER_WORK * poly.length)
  return {
    poly,
    inverted: Boolean(clip.inverted),
    convex: isConvex(poly),
    tol,
    box,
    edges: new ClipEdges(poly, box, 2 * tol, walker),
    walker,
    parts: null,
    source: clip,
  }
}

/** Whether the clip shows what is at this point. The outline itself is always kept. */
export function keepsPoint(clip: WorldClip, x: number, y: number): boolean {
  const { box, tol, inverted, walker } = clip
  if (walker.isClippingSpent) return false
  if (x < box.minx - tol || x > box.maxx + tol || y < box.miny - tol || y > box.maxy + tol) {
    return inverted
  }
  const near = clip.edges.at(x, y)
  return onOutline(clip, near, x, y) || isInside(clip, near, x, y) !== inverted
}

export function isWithin(clip: WorldClip, x: number, y: number): boolean {
  const near = clip.edges.at(x, y)
  return isInside(clip, near, x, y) || onOutline(clip, near, x, y)
}

/** Even-odd test along the strip of edges that the point lies in. */
function isInside({ poly, edges }: WorldClip, near: Int32Array, x: number, y: number): boolean {
  let inside = false
  for (const i of near) {
    const a = poly[i]
    const b = poly[i ? i - 1 : poly.length - 1]
    const isCrossed = edges.isAlongX
      ? a.x > x !== b.x > x && y < a.y + ((x - a.x) / (b.x - a.x)) * (b.y - a.y)
      : a.y > y !== b.y > y && x < a.x + ((y - a.y) / (b.y - a.y)) * (b.x - a.x)
    if (isCrossed) inside = !inside
  }
  return inside
}

/** Even-odd test. */
export function insidePoly(x: number, y: number, poly: readonly Point[]): boolean {
  let isInside = false
  for (let i = 0, j = poly.length - 1; i < poly.length; j = i++) {
    const a = poly[i]
    const b = poly[j]
    if (a.y > y !== b.y > y && x < a.x + ((y - a.y) / (b.y - a.y)) * (b.x - a.x)) {
      isInside = !isInside
    }
  }
  return isInside
}

function onOutline({ poly, tol }: WorldClip, near: Int32Array, x: number, y: number): boolean {
  for (const i of near) {
    const a = poly[i ? i - 1 : poly.length - 1]
    const dx = poly[i].x - a.x
    const dy = poly[i].y - a.y
    const along = (x - a.x) * dx + (y - a.y) * dy
    const t = along > 0 ? Math.min(1, along / (dx * dx + dy * dy)) : 0
    const offX = a.x + t * dx - x
    const offY = a.y + t * dy - y
    if (Math.abs(offX) <= tol && Math.abs(offY) <= tol && Math.hypot(offX, offY) <= tol) return true
  }
  return false
}

/** The sine of the turn at `b`, positive to the left. */
function turn(a: Point, b: Point, c: Point): number {
  const x1 = b.x - a.x
  const y1 = b.y - a.y
  const x2 = c.x - b.x
  const y2 = c.y - b.y
  const lengths = Math.hypot(x1, y1) * Math.hypot(x2, y2)
  return lengths > 0 ? (x1 * y2 - y1 * x2) / lengths : 0
}

function isConvex(poly: readonly Point[]): boolean {
  const n = poly.length
  let direction = 0
  for (let i = 0; i < n; i++) {
    const side = turn(poly[i], poly[(i + 1) % n], poly[(i + 2) % n])
    if (Math.abs(side) < FLAT) continue
    if (side * direction < 0) return false
    direction = side
  }
  return true
}

/** Twice the area, positive counter-clockwise; measured from the first point, near which the others lie. */
export function area2(poly: readonly Point[]): number {
  let area = 0
  for (let i = 2; i < poly.length; i++) {
    const o = poly[0]
    const a = poly[i - 1]
    const b = poly[i]
    area += (a.x - o.x) * (b.y - o.y) - (a.y - o.y) * (b.x - o.x)
  }
  return area
}

/** Cuts a polygon into triangles. What can't be cut, because it touches itself, comes last as it is. */
export function triangulate(poly: readonly Point[]): Point[][] {
  return triangleCorners(poly).map((corners) => corners.map((i) => poly[i]))
}

/** The triangles as positions in `poly`. */
function triangleCorners(poly: readonly Point[]): number[][] {
  const left = poly.map((_, i) => i)
  if (area2(poly) < 0) left.reverse()
  const triangles: number[][] = []
  let at = 0
  let passedOver = 0
  while (left.length > 3 && passedOver < left.length) {
    const n = left.length
    at %= n
    const corners = [left[(at + n - 1) % n], left[at], left[(at + 1) % n]]
    if (isEar(poly, left, corners)) {
      triangles.push(corners)
      left.splice(at, 1)
      passedOver = 0
    } else {
      at++
      passedOver++
    }
  }
  if (left.length >= 3) triangles.push(left)
  return triangles
}

function isEar(poly: readonly Point[], left: readonly number[], corners: number[]): boolean {
  const [a, b, c] = corners.map((i) => poly[i])
  if (turn(a, b, c) <= FLAT) return false
  const side = (p: Point, q: Point, x: Point): number =>
    (q.x - p.x) * (x.y - p.y) - (q.y - p.y) * (x.x - p.x)
  for (const i of left) {
    const p = poly[i]
    if (corners.includes(i) || isSame(p, a) || isSame(p, b) || isSame(p, c)) continue
    // A vertex on the new edge is no obstacle; one on the two old edges is.
    if (side(a, b, p) >= 0 && side(b, c, p) >= 0 && side(c, a, p) > 0) return false
  }
  return true
}

function isSame(a: Point, b: Point): boolean {
  return a.x === b.x && a.y === b.y
}

const cornersOf = new WeakMap<InsertClip, number[][]>()

/** The convex parts of a boundary. Its triangles are found once, whatever the number of placements. */
export function partsOf(clip: WorldClip): Point[][] {
  if (clip.parts) return clip.parts
  const { poly, source } = clip
  if (clip.convex) {
    clip.parts = [poly]
    return clip.parts
  }
  let corners = source ? cornersOf.get(source) : undefined
  if (!corners) {
    const step = Math.ceil(poly.length / MAX_CORNERS)
    const followed = poly.filter((_, i) => i % step === 0)
    corners = triangleCorners(followed).map((triangle) => triangle.map((i) => i * step))
    if (source) cornersOf.set(source, corners)
  }
  clip.parts = corners.map((triangle) => triangle.map((i) => poly[i]))
  return clip.parts
}

/** The part of a ring inside a convex polygon of either winding; empty when there is none. */
export function clipRingConvex(ring: readonly Point[], convex: readonly Point[]): Point[] {
  const sign = area2(convex) >= 0 ? 1 : -1
  let kept: Point[] = [...ring]
  for (let i = 0; i < convex.length && kept.length; i++) {
    const a = convex[i]
    const b = convex[(i + 1) % convex.length]
    const dx = b.x - a.x
    const dy = b.y - a.y
    const next: Point[] = []
    let p = kept[kept.length - 1]
    let sideP = sign * (dx * (p.y - a.y) - dy * (p.x - a.x))
    for (const q of kept) {
      const sideQ = sign * (dx * (q.y - a.y) - dy * (q.x - a.x))
      if (sideP >= 0 !== sideQ >= 0) {
        const t = sideP / (sideP - sideQ)
        next.push({ x: p.x + (q.x - p.x) * t, y: p.y + (q.y - p.y) * t })
      }
      if (sideQ >= 0) next.push(q)
      p = q
      sideP = sideQ
    }
    kept = next
  }
  return kept.length >= 3 ? kept : []
}
