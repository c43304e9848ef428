/**
 * Any entity as plain polylines that follow its outline within a chord tolerance. The tolerance is in
 * drawing units; 0 stands for a fixed share of the radius, good for boxes and hit tests.
 */
import type {
  Box,
  Document,
  Entity,
  HatchEdge,
  HatchLoop,
  InsertEntity,
  LeaderEntity,
  Matrix,
  Point,
  PolylineEntity,
  SolidEntity,
  Vertex,
} from '../model/types.ts'
import { BlockWalker } from './blockWalker.ts'
import { arcSteps, FINEST } from './chords.ts'
import { clipPolyline } from './clip/clipOutlines.ts'
import { worldClip } from './clip/clipPolygon.ts'
import { nurbsOf, type SplineShape } from './curves/nurbs.ts'
import { samplePoints } from './curves/nurbsCurve.ts'
import { splineFromFit } from './curves/splineFromFit.ts'
import {
  type CompositeEntity,
  type ContentVisitor,
  isComposite,
  visitBlock,
  visitCells,
  visitContent,
} from './drawnContent.ts'
import {
  apply,
  arcToBulge,
  bulgeToArc,
  ccwSweep,
  DEG,
  dist,
  type EllipseShape,
  EPS,
  ellipsePoint,
  IDENTITY,
  roundOff,
  STRAIGHT_BULGE,
  TAU,
} from './matrix.ts'
import { mleaderParts } from './parts/mleaders.ts'
import { mlineParts } from './parts/mlines.ts'
import { imageCorners, wipeoutRing } from './parts/rasters.ts'
import { polar } from './vectors.ts'

function arcPoints(c: Point, r: number, a0: number, sweep: number, tol = 0): Point[] {
  const steps = arcSteps(r, sweep, tol)
  const points = new Array<Point>(steps + 1)
  for (let i = 0; i <= steps; i++) {
    const angle = a0 + (sweep * i) / steps
    points[i] = { x: c.x + r * Math.cos(angle), y: c.y + r * Math.sin(angle) }
  }
  return points
}

/** The parameters an ellipse runs over, counter-clockwise; missing ones make it whole. */
export function ellipseRange(e: Pick<EllipseShape, 'a0' | 'a1'>): { a0: number; sweep: number } {
  const a0 = e.a0 ?? 0
  const a1 = e.a1 ?? TAU
  return { a0, sweep: Math.abs(a1 - a0) >= TAU - 1e-9 ? TAU : ccwSweep(a0, a1) }
}

function ellipsePoints(e: EllipseShape, tol = 0): Point[] {
  const { a0, sweep } = ellipseRange(e)
  const steps = arcSteps(Math.hypot(e.major.x, e.major.y), sweep, tol)
  const points = new Array<Point>(steps + 1)
  for (let i = 0; i <= steps; i++) points[i] = ellipsePoint(e, a0 + (sweep * i) / steps)
  return points
}

const copied = (p: Point): Point => ({ x: p.x, y: p.y })

function splinePoints(e: SplineShape, tol = 0): Point[] {
  const count = e.ctrl?.length ?? 0
  const curve = nurbsOf(e)
  // Without a usable curve the control polygon still shows where the spline is.
  if (!curve) return count >= 2 ? e.ctrl.map(copied) : []
  const refinement = 1 / Math.max(tol > 0 ? tol / 0.01 : 1, 0.25)
  if (count >= 2) {
    const steps = Math.min(2000, Math.max(24, count * 16 * Math.max(1, Math.round(refinement))))
    return samplePoints(curve, curve.U[curve.p], curve.U[count], steps)
  }
  // Every fit point is a knot, so sampling span by span makes each of them a vertex.
  const steps = Math.min(64, Math.max(8, Math.round(16 * refinement)))
  const points: Point[] = [copied(curve.P[0])]
  for (let k = 3; k < curve.P.length; k++) {
    if (!(curve.U[k + 1] > curve.U[k])) continue
    const span = samplePoints(curve, curve.U[k], curve.U[k + 1], steps)
    for (let i = 1; i <= steps; i++) points.push(span[i])
  }
  return points
}

/** A closed polyline ends with a copy of its first vertex. */
export function polylinePoints(e: Pick<PolylineEntity, 'vertices' | 'closed'>, tol = 0): Point[] {
  const { vertices, closed } = e
  const n = vertices.length
  if (!n) return []
  const points: Point[] = [copied(vertices[0])]
  const segments = closed ? n : n - 1
  for (let i = 0; i < segments; i++) {
    const from = vertices[i]
    const to = vertices[i + 1 === n ? 0 : i + 1]
    const { bulge } = from
    if (Math.abs(bulge) > STRAIGHT_BULGE && dist(from, to) > EPS) {
      const { c, r, a0, sweep } = bulgeToArc(from, to, bulge)
      const steps = arcSteps(r, sweep, tol)
      for (let k = 1; k < steps; k++) {
        const angle = a0 + (sweep * k) / steps
        points.push({ x: c.x + r * Math.cos(angle), y: c.y + r * Math.sin(angle) })
      }
    }
    points.push(copied(to))
  }
  return points
}

export function hatchLoopPoints(loop: HatchLoop, tol = 0): Point[] {
  if (loop.segs === undefined) {
    return polylinePoints({ vertices: loop.pts, closed: loop.closed !== false }, tol)
  }
  const points: Point[] = []
  for (const edge of loop.segs) {
    for (const p of edgePoints(edge, tol)) {
      const before = points[points.length - 1]
      if (before && dist(before, p) <= 1e-9 + roundOff(p)) continue
      points.push(p)
    }
  }
  return points
}

function edgePoints(edge: HatchEdge, tol: number): Point[] {
  switch (edge.type) {
    case 'line':
      return [copied(edge.p1), copied(edge.p2)]
    case 'arc': {
      const clockwise = edge.ccw === false
      const a0 = (clockwise ? -edge.a1 : edge.a0) * DEG
      const a1 = (clockwise ? -edge.a0 : edge.a1) * DEG
      const points = arcPoints(edge.c, edge.r, a0, ccwSweep(a0, a1), tol)
      return clockwise ? points.reverse() : points
    }
    case 'ellipse': {
      if (edge.ccw !== false) return ellipsePoints(edge, tol)
      return ellipsePoints({ ...edge, a0: -edge.a1, a1: -edge.a0 }, tol).reverse()
    }
    case 'spline':
      return splinePoints(edge, tol)
    default:
      return edge satisfies never
  }
}

/** A loop as a polyline: exact along lines and arcs, close enough to measure along other curves. */
export function hatchLoopVertices(loop: HatchLoop): Vertex[] {
  if (loop.segs === undefined) return loop.pts
  return loop.segs.flatMap((edge) => {
    if (edge.type !== 'arc') return edgePoints(edge, FINEST).map((p) => ({ ...p, bulge: 0 }))
    const turn = edge.ccw === false ? -DEG : DEG
    const half = (Math.sign(turn) * ccwSweep(edge.a0 * DEG, edge.a1 * DEG)) / 2
    // In two halves, because a bulge can't hold a whole circle.
    return [0, 1, 2].map((i) => ({
      ...polar(edge.c, edge.r, edge.a0 * turn + i * half),
      bulge: i < 2 ? arcToBulge(half) : 0,
    }))
  })
}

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
        for (const outline of placedOutline(entity, matrix, inner, tol)) {
          for (const piece of clipPolyline(outline, boundary)) kept.push(piece)
        }
      },
    }
    visitBlock(block, cell, inner)
  })
  return kept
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

/** The line of a leader from the tip of its arrow; a straight one's are its own points. */
export function leaderPoints({ pts, curved }: LeaderEntity, tol = 0): readonly Point[] {
  const curve = curved && pts.length > 2 ? splineFromFit(pts) : null
  return curve ? splinePoints({ ...curve, weights: null }, tol) : pts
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
