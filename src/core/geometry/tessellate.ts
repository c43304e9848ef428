/** Any entity as plain polylines that follow its outline within the chord tolerance of `curvePoints.ts`. */
import type {
  Box,
  Document,
  Entity,
  InsertEntity,
  Matrix,
  Point,
  SolidEntity,
} from '../model/types.ts'
import { BlockWalker } from './blockWalker.ts'
import { boxesTouch } from './boxes.ts'
import { clipPolyline } from './clip/clipOutlines.ts'
import { type WorldClip, worldClip } from './clip/clipPolygon.ts'
import {
  arcPoints,
  copied,
  ellipsePoints,
  hatchLoopPoints,
  leaderPoints,
  polylinePoints,
  splinePoints,
} from './curvePoints.ts'
import {
  type CompositeEntity,
  type ContentVisitor,
  isComposite,
  visitBlock,
  visitCells,
  visitContent,
} from './drawnContent.ts'
import { apply, boxOfPoints, ccwSweep, DEG, IDENTITY, TAU } from './matrix.ts'
import { mleaderParts } from './parts/mleaders.ts'
import { mlineParts } from './parts/mlines.ts'
import { imageCorners, wipeoutRing } from './parts/rasters.ts'
import { cross, dot, minus } from './vectors.ts'

/** The ends of the part of an endless line (or ray) inside a box, or null when it misses the box. */
export function clipInfinite(p: Point, dir: Point, ray: boolean, box: Box): [Point, Point] | null {
  let from = ray ? 0 : -Infinity
  let to = Infinity
  for (const [start, step, low, high] of [
    [p.x, dir.x, box.minx, box.maxx],
    [p.y, dir.y, box.miny, box.maxy],
  ]) {
    if (step === 0) {
      if (start < low || start > high) return null
      continue
    }
    const a = (low - start) / step
    const b = (high - start) / step
    from = Math.max(from, Math.min(a, b))
    to = Math.min(to, Math.max(a, b))
  }
  if (!(from <= to && from > -Infinity && to < Infinity)) return null
  return [
    { x: p.x + from * dir.x, y: p.y + from * dir.y },
    { x: p.x + to * dir.x, y: p.y + to * dir.y },
  ]
}

/** The outline of an entity as lists of fresh points; closed outlines end with a copy of their first. */
export function tessellate(e: Entity, doc: Document | null = null, tol = 0): Point[][] {
  return isComposite(e) ? contentOutline(e, doc, tol) : ownOutline(e, doc, tol)
}

/** The outline of what an INSERT, DIMENSION or PROXY draws. */
function contentOutline(e: CompositeEntity, doc: Document | null, tol: number): Point[][] {
  const outlines: Point[][] = []
  const visitor: ContentVisitor = {
    doc,
    walker: new BlockWalker(),
    cells: 'all',
    visit(entity, matrix) {
      for (const outline of placedOutline(entity, matrix, visitor, tol)) outlines.push(outline)
    },
  }
  visitContent(e, IDENTITY, visitor)
  return outlines
}

/** The outline of an entity that a visitor met, mapped to where it is drawn. */
export function placedOutline(
  e: Entity,
  matrix: Matrix,
  visitor: ContentVisitor,
  tol = 0,
): Point[][] {
  const scale = Math.max(Math.hypot(matrix[0], matrix[1]), Math.hypot(matrix[2], matrix[3]))
  const ownTolerance = scale > 0 && tol > 0 ? tol / scale : tol
  const outlines =
    e.type === 'INSERT'
      ? clippedOutline(e, visitor, ownTolerance)
      : ownOutline(e, visitor.doc, ownTolerance)
  if (matrix === IDENTITY) return outlines
  const [a, b, c, d, x0, y0] = matrix
  for (const outline of outlines) {
    for (const p of outline) {
      const { x, y } = p
      p.x = a * x + c * y + x0
      p.y = b * x + d * y + y0
    }
  }
  return outlines
}

/** What is seen between its outlines, too. */
export const AREAS: ReadonlySet<Entity['type']> = new Set(['HATCH', 'SOLID', 'IMAGE', 'OLE2FRAME'])

/** An INSERT cut to its clip boundary, in the coordinates of the space that holds it. */
function clippedOutline(insert: InsertEntity, outer: ContentVisitor, tol: number): Point[][] {
  const kept: Point[][] = []
  const { clip } = insert
  if (!clip) return kept
  const { walker } = outer
  visitCells(insert, outer, (block, cell) => {
    if (walker.isClippingSpent) return
    const boundary = worldClip(clip, (p) => apply(cell, p), walker)
    const inner: ContentVisitor = {
      ...outer,
      // The boundary may cut off the corner cells of an array inside it.
      cells: 'all',
      visit(entity, matrix) {
        const outlines = placedOutline(entity, matrix, inner, tol)
        let isCut = false
        for (const outline of outlines) {
          const pieces = clipPolyline(outline, boundary)
          if (pieces[0] !== outline) isCut = true
          for (const piece of pieces) kept.push(piece)
        }
        if (!isCut || !AREAS.has(entity.type)) return
        for (const edge of clipEdgesWithin(outlines, boundary)) kept.push(edge)
      },
    }
    visitBlock(block, cell, inner)
  })
  return kept
}

/** Where a clip cuts an area: one that is cut on all sides would have no outline else. */
function clipEdgesWithin(outlines: readonly Point[][], { poly, box, edges }: WorldClip): Point[][] {
  const reach = boxOfPoints(outlines.flat())
  if (!reach || !boxesTouch(reach, box)) return []
  const near = edges.within(reach.minx, reach.miny, reach.maxx, reach.maxy)
  return [...near].flatMap((i) => partsWithin(outlines, poly[i ? i - 1 : poly.length - 1], poly[i]))
}

/** The parts of a line between closed outlines, by the even-odd rule. */
function partsWithin(outlines: readonly Point[][], a: Point, b: Point): Point[][] {
  const d = minus(b, a)
  const crossings: number[] = []
  for (const outline of outlines) {
    for (let i = 1; i < outline.length; i++) {
      const p = minus(outline[i - 1], a)
      const q = minus(outline[i], a)
      const [sideP, sideQ] = [cross(d, p), cross(d, q)]
      if (sideP > 0 === sideQ > 0) continue
      const [alongP, alongQ] = [dot(d, p), dot(d, q)]
      const along = alongP + ((alongQ - alongP) * sideP) / (sideP - sideQ)
      crossings.push(along / dot(d, d))
    }
  }
  crossings.sort((s, t) => s - t)
  const at = (t: number): Point => ({ x: a.x + t * d.x, y: a.y + t * d.y })
  const parts: Point[][] = []
  for (let i = 1; i < crossings.length; i += 2) {
    const from = Math.max(0, crossings[i - 1])
    const to = Math.min(1, crossings[i])
    if (from < to) parts.push([at(from), at(to)])
  }
  return parts
}

/** The outline of an entity that holds no others. */
function ownOutline(e: Entity, doc: Document | null, tol: number): Point[][] {
  switch (e.type) {
    case 'LINE':
      return [[copied(e.p1), copied(e.p2)]]
    case 'LWPOLYLINE':
      return [polylinePoints(e, tol)]
    case 'CIRCLE':
      return [arcPoints(e.c, e.r, 0, TAU, tol)]
    case 'ARC': {
      const a0 = e.a0 * DEG
      return [arcPoints(e.c, e.r, a0, ccwSweep(a0, e.a1 * DEG), tol)]
    }
    case 'ELLIPSE':
      return [ellipsePoints(e, tol)]
    case 'SPLINE': {
      const points = splinePoints(e, tol)
      return points.length ? [points] : []
    }
    case 'POINT':
      return [[copied(e.p)]]
    case 'SOLID':
      return solidOutline(e)
    case '3DFACE':
      return faceEdges(e.pts, e.inv)
    case 'LEADER':
      return e.pts.length >= 2 ? [leaderPoints(e, tol).map(copied)] : []
    case 'HATCH':
      return e.loops.map((loop) => hatchLoopPoints(loop, tol)).filter((loop) => loop.length >= 2)
    case 'IMAGE':
      return [ring(imageCorners(e))]
    case 'WIPEOUT':
      return [ring(wipeoutRing(e))]
    case 'VIEWPORT': {
      const { c, width, height } = e
      return [rectangle(c.x - width / 2, c.y - height / 2, c.x + width / 2, c.y + height / 2)]
    }
    case 'OLE2FRAME':
      return [rectangle(e.p1.x, e.p1.y, e.p2.x, e.p2.y)]
    case 'MLINE':
      return mlineParts(e, doc?.mlineStyles?.get(e.styleH)).flatMap((part) =>
        ownOutline(part, doc, tol),
      )
    case 'MLEADER':
      return mleaderParts(e).flatMap((part) =>
        part.type === 'MTEXT' ? [[copied(part.p)]] : ownOutline(part, doc, tol),
      )
    case 'XLINE':
    case 'RAY':
    case 'TEXT':
    case 'MTEXT':
    case 'INSERT':
    case 'DIMENSION':
    case 'PROXY':
      // XLINE and RAY have no ends, texts no outline; what holds others is expanded before.
      return []
    default:
      return e satisfies never
  }
}

function ring(points: readonly Point[]): Point[] {
  const closed = points.map(copied)
  if (points.length) closed.push(copied(points[0]))
  return closed
}

function rectangle(x1: number, y1: number, x2: number, y2: number): Point[] {
  return [
    { x: x1, y: y1 },
    { x: x2, y: y1 },
    { x: x2, y: y2 },
    { x: x1, y: y2 },
    { x: x1, y: y1 },
  ]
}

/** The corners of a SOLID are stored crosswise: its outline visits them as 1, 2, 4, 3. */
function solidOutline({ pts }: Pick<SolidEntity, 'pts'>): Point[][] {
  if (pts.length < 3) return []
  return [ring(pts.length === 4 ? [pts[0], pts[1], pts[3], pts[2]] : pts)]
}

function faceEdges(pts: readonly Point[], hidden: number): Point[][] {
  const edges: Point[][] = []
  if (pts.length < 3) return edges
  for (let i = 0; i < 4; i++) {
    const a = pts[i] ?? pts[pts.length - 1]
    const b = pts[(i + 1) % 4] ?? pts[pts.length - 1]
    if (hidden & (1 << i) || (a.x === b.x && a.y === b.y)) continue
    edges.push([copied(a), copied(b)])
  }
  return edges
}
