/**
 * Where entities cross, how far a point is from one, and its nearest point. Lines, arcs and polylines
 * are exact; ellipses and splines are crossed on the curve itself, everything else on its outline.
 */
import type { Box, Document, EllipseEntity, Entity, Point, Vertex } from '../model/types.ts'
import { bboxOf } from './bounds.ts'
import { around, boxBetween, boxDist, INF_BOX, longerSide } from './boxes.ts'
import { contentHits } from './contentHits.ts'
import { ellipseRange, hatchLoopPoints } from './curvePoints.ts'
import { nurbsOf } from './curves/nurbs.ts'
import { type CurveAdaptor, curveOfNurbs } from './curves/nurbsCurve.ts'
import { curveCurveHits, mayReach } from './curves/nurbsHits.ts'
import { isComposite } from './drawnContent.ts'
import { fillsWithin } from './hatch/filledPlaces.ts'
import {
  boxOfPoints,
  dist,
  EPS,
  ellipseAxes,
  ellipsePoint,
  normAngle,
  roundOff,
  TAU,
} from './matrix.ts'
import {
  addDistinct,
  onArc,
  type Primitive,
  primNear,
  primsIntersections,
  primsWhere,
  type SegmentPrimitive,
  toPrims,
  vectorOf,
  withinSegment,
} from './primitives.ts'
import { tessellate } from './tessellate.ts'
import { cross, dot, minus, polar } from './vectors.ts'

export interface CurvePoint extends Point {
  /** The parameter on the curve. */
  t: number
}

/**
 * The curves of the last splines: beside one, every move of the pointer asks for it. An edit replaces the entity. Those
 * of a whole map would fill the memory with their samples.
 */
const splineCurves = new Map<Entity, CurveAdaptor | null>()
const MOST_KEPT = 64

/** The curve of an ELLIPSE or a SPLINE with its derivative; null for all else. */
export function exactCurve(e: Entity): CurveAdaptor | null {
  if (e.type === 'SPLINE') {
    const known = splineCurves.get(e)
    if (known !== undefined) return known
    const nurbs = nurbsOf(e)
    const curve = nurbs && curveOfNurbs(nurbs)
    splineCurves.set(e, curve)
    const [oldest] = splineCurves.keys()
    if (splineCurves.size > MOST_KEPT) splineCurves.delete(oldest)
    return curve
  }
  if (e.type !== 'ELLIPSE') return null
  const { a0, sweep } = ellipseRange(e)
  const t0 = sweep >= TAU ? 0 : normAngle(a0)
  const { c } = e
  const { u, v } = ellipseAxes(e)
  const corner = (i: number, j: number) => ({
    x: c.x + i * u.x + j * v.x,
    y: c.y + i * u.y + j * v.y,
  })
  return {
    at: (t) => ellipsePoint(e, t),
    d1: (t) => ({
      x: v.x * Math.cos(t) - u.x * Math.sin(t),
      y: v.y * Math.cos(t) - u.y * Math.sin(t),
    }),
    t0,
    t1: t0 + sweep,
    n: Math.max(16, Math.ceil((256 * sweep) / TAU)),
    hull: [corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)],
  }
}

/** A root of `g` between `a` and `b`, where its values `fa` and `fb` differ in sign (Illinois method). */
function rootIllinois(
  g: (t: number) => number,
  a: number,
  b: number,
  fa: number,
  fb: number,
): number {
  let c = a
  let replaced = 0
  for (let i = 0; i < 200; i++) {
    c = (a * fb - b * fa) / (fb - fa)
    const fc = g(c)
    if (fc === 0 || Math.abs(b - a) <= 1e-15 * (1 + Math.abs(c))) return c
    if (fc * fb > 0) {
      b = c
      fb = fc
      if (replaced === 1) fa /= 2
      replaced = 1
    } else {
      a = c
      fa = fc
      if (replaced === -1) fb /= 2
      replaced = -1
    }
  }
  return c
}

/** The sample points of a curve, which is crossed with one primitive after another. */
const samples = new WeakMap<CurveAdaptor, Point[]>()

function samplesOf(curve: CurveAdaptor): Point[] {
  let points = samples.get(curve)
  if (!points) {
    points = []
    for (let i = 0; i <= curve.n; i++) points.push(curve.at(parameterOf(curve, i)))
    samples.set(curve, points)
  }
  return points
}

const parameterOf = ({ t0, t1, n }: CurveAdaptor, i: number): number =>
  i === n ? t1 : t0 + ((t1 - t0) * i) / n

/** The signed distance from a primitive's endless line or whole circle. */
function sideOf(prim: Primitive): (p: Point) => number {
  if (prim.k === 'arc') return (p) => Math.hypot(p.x - prim.c.x, p.y - prim.c.y) - prim.r
  const { a } = prim
  const direction = vectorOf(prim)
  const length = Math.hypot(direction.x, direction.y) || 1
  const dx = direction.x / length
  const dy = direction.y / length
  return (p) => dx * (p.y - a.y) - dy * (p.x - a.x)
}

function onPrimitive(prim: Primitive, p: Point): boolean {
  if (prim.k === 'arc') return onArc(prim, p)
  const t = footOn(prim, p)
  return t !== null && withinSegment(t, prim)
}

/** The parameter of the foot of the perpendicular on a segment's line; null for one without length. */
function footOn(prim: SegmentPrimitive, p: Point): number | null {
  const { a } = prim
  const { x, y } = vectorOf(prim)
  const square = x * x + y * y
  return square > 0 ? ((p.x - a.x) * x + (p.y - a.y) * y) / square : null
}

/** Whether a curve may meet a primitive at all. */
function mayMeet(curve: CurveAdaptor, prim: Primitive, full: boolean): boolean {
  if (prim.k === 'arc') return mayReach(curve, around(prim.c, prim.r))
  const { a, b, ext } = prim
  if (!full && !ext && !mayReach(curve, boxBetween(a, b))) return false
  const { hull } = curve
  if (!hull) return true
  const side = sideOf(prim)
  const margin = 1e-6 + 10 * Math.max(roundOff(a), roundOff(hull[0]))
  return !(hull.every((p) => side(p) > margin) || hull.every((p) => side(p) < -margin))
}

/**
 * The crossings of a curve with a primitive (with all of its line or circle when `full`), in the curve's
 * order. A touch between two samples changes no sign and is not found.
 */
export function curveHits(curve: CurveAdaptor, prim: Primitive, full = false): CurvePoint[] {
  const hits: CurvePoint[] = []
  if (!mayMeet(curve, prim, full)) return hits
  const points = samplesOf(curve)
  const side = sideOf(prim)
  const add = (t: number, p: Point): void => {
    if (full || onPrimitive(prim, p)) addDistinct(hits, { x: p.x, y: p.y, t }, 1e-9 + roundOff(p))
  }
  /** A curve that ends on the primitive meets it, whatever rounding says. */
  const atEnd = (i: number): number => {
    const value = side(points[i])
    return Math.abs(value) <= roundOff(points[i]) ? 0 : value
  }
  let before = atEnd(0)
  for (let i = 1; i <= curve.n; i++) {
    const value = i === curve.n ? atEnd(i) : side(points[i])
    const from = parameterOf(curve, i - 1)
    if (before === 0) add(from, points[i - 1])
    else if (before * value < 0) {
      const t = rootIllinois((s) => side(curve.at(s)), from, parameterOf(curve, i), before, value)
      add(t, curve.at(t))
    }
    before = value
  }
  if (before === 0) add(curve.t1, points[curve.n])
  return hits
}

/** Where two entities really cross. Nothing is extended but rays and construction lines. */
export function intersections(e1: Entity, e2: Entity, doc: Document | null = null): Point[] {
  return crossingsWith(e1, doc)(e2)
}

/** Answers where an entity crosses others; what a long one needs for that is made once. */
export function crossingsWith(e1: Entity, doc: Document | null = null): (e2: Entity) => Point[] {
  const curve = exactCurve(e1)
  let outline: Primitive[] | undefined
  let reach: Box | undefined
  const meetings = (e2: Entity): Point[] => {
    const other = exactCurve(e2)
    if (curve && other) return curveCurveHits(curve, other).map(({ x, y }) => ({ x, y }))
    if (curve) return outlineHits(curve, toPrims(e2, doc))
    outline ??= toPrims(e1, doc)
    return other ? outlineHits(other, outline) : primsIntersections(outline, toPrims(e2, doc))
  }
  const crossings = (e2: Entity): Point[] => {
    if (isComposite(e2)) {
      reach ??= bboxOf(e1, doc) ?? INF_BOX
      const found: Point[] = []
      for (const p of contentHits(e2, doc, reach, crossings)) addDistinct(found, p)
      return found
    }
    const found = meetings(e2)
    if (!found.length || !mayFill(e1, e2)) return found
    const [own, other] = [outline ?? toPrims(e1, doc), toPrims(e2, doc)]
    return found.filter((p) => !runAlong(own, other, p))
  }
  return crossings
}

const STRAIGHT: ReadonlySet<Entity['type']> = new Set(['LINE', 'XLINE', 'RAY'])

/**
 * Whether one may be a hatch that lies along the curve it fills, the other. Its chords cross that everywhere, and
 * nobody means such crossings.
 */
export function mayFill({ type: a }: Entity, { type: b }: Entity): boolean {
  return (a === 'HATCH' || b === 'HATCH') && !STRAIGHT.has(a) && !STRAIGHT.has(b)
}

/** Whether two outlines run along each other at `p`, where they meet: at a corner, on both sides of it. */
export function runAlong(A: readonly Primitive[], B: readonly Primitive[], p: Point): boolean {
  const [a, b] = [waysAt(A, p), waysAt(B, p)]
  return areAmong(a, b) && areAmong(b, a)
}

/** The sine of the angle up to which two outlines run along each other: from chord to chord, a curve turns by less. */
const ALONG = 0.15

function areAmong(ways: readonly Point[], others: readonly Point[]): boolean {
  return ways.every((a) =>
    others.some((b) => cross(a, b) ** 2 <= ALONG ** 2 * dot(a, a) * dot(b, b)),
  )
}

/** Which ways the pieces run that come nearest to `p`: two where it is a corner of them. */
function waysAt(pieces: readonly Primitive[], p: Point): Point[] {
  const near = (pieces.length > FEW ? piecesAround(p, pieces) : pieces).map((piece) => {
    const q = nearestOnPrimitive(piece, p)
    const way = piece.k === 'seg' ? vectorOf(piece) : { x: piece.c.y - q.y, y: q.x - piece.c.x }
    return { way, distance: dist(q, p) }
  })
  const least = near.reduce((nearest, { distance }) => Math.min(nearest, distance), Infinity)
  return near
    .filter(({ way, distance }) => distance <= least + ROUNDED * Math.hypot(way.x, way.y))
    .map(({ way }) => way)
}

/** Up to so many pieces, measuring each is quicker than asking their boxes. */
const FEW = 64

/** Those that come nearest to `p`, and some others. */
function piecesAround(p: Point, pieces: readonly Primitive[]): Primitive[] {
  const reach = dist(nearestOnPrimitive(primNear(pieces, p), p), p)
  return primsWhere(pieces, (box) => boxDist(box, p) <= reach + ROUNDED * longerSide(box))
}

/** Of the length of a piece: files that give few digits place it no better. */
const ROUNDED = 1e-6

function outlineHits(curve: CurveAdaptor, outline: readonly Primitive[]): Point[] {
  const found: Point[] = []
  for (const prim of primsWhere(outline, (box) => mayReach(curve, box))) {
    for (const { x, y } of curveHits(curve, prim)) addDistinct(found, { x, y })
  }
  return found
}

/** The crossings of a spline's curve with an entity, with the spline's parameter. */
export function splineHits(
  A: CurveAdaptor,
  other: Entity,
  doc: Document | null = null,
): CurvePoint[] {
  const hitsOn = (shape: Entity): CurvePoint[] => {
    const B = exactCurve(shape)
    if (B) return curveCurveHits(A, B)
    const pieces = toPrims(shape, doc)
    const found = pieces.flatMap((prim) => curveHits(A, prim))
    if (shape.type !== 'HATCH') return found
    return found.filter((hit) => !areAmong(waysAt(pieces, hit), [A.d1!(hit.t)]))
  }
  const hits = isComposite(other)
    ? contentHits(other, doc, (A.hull && boxOfPoints(A.hull)) ?? INF_BOX, hitsOn)
    : hitsOn(other)
  const found: CurvePoint[] = []
  for (const { x, y, t } of hits) {
    if (found.some((known) => Math.abs(known.t - t) <= 1e-12 * (1 + Math.abs(t)))) continue
    addDistinct(found, { x, y, t }, 1e-9 + roundOff({ x, y }))
  }
  return found
}

export function distToSegment(p: Point, a: Point, b: Point): number {
  const dx = b.x - a.x
  const dy = b.y - a.y
  const square = dx * dx + dy * dy
  let t = 0
  if (square > 0) {
    t = ((p.x - a.x) * dx + (p.y - a.y) * dy) / square
    t = t > 0 ? Math.min(t, 1) : 0
  }
  return Math.hypot(a.x + t * dx - p.x, a.y + t * dy - p.y)
}

/** Whether a point lies inside a polygon, by the even-odd rule. */
export function pointInPoly(p: Point, polygon: readonly Point[]): boolean {
  let inside = false
  let b = polygon[polygon.length - 1]
  for (const a of polygon) {
    if (crossesBeside(a, b, p)) inside = !inside
    b = a
  }
  return inside
}

/** Whether a point lies inside a closed polyline, by the even-odd rule, with the arcs as they are. */
export function pointInLoop(p: Point, loop: readonly Vertex[]): boolean {
  let inside = false
  for (let i = 0; i < loop.length; i++) {
    const a = loop[i]
    const b = loop[i + 1 === loop.length ? 0 : i + 1]
    const dy = b.y - a.y
    // A point on the chord counts as a trace to its right, else above it: once for the polygon of the
    // chords and once for the piece between chord and arc, so that both agree.
    const isLeft = ((b.x - a.x) * (p.y - a.y) - dy * (p.x - a.x) || -dy || b.x - a.x) > 0
    if (a.y > p.y !== b.y > p.y && isLeft === dy > 0) inside = !inside
    if (a.bulge && isLeft === a.bulge < 0 && isBeforeArc(p, a, b)) inside = !inside
  }
  return inside
}

/** Whether a point beside the chord sees its ends at a wider angle than the arc does, which sees them all at one. */
function isBeforeArc(p: Point, a: Vertex, b: Point): boolean {
  const [toA, toB] = [minus(a, p), minus(b, p)]
  const angle = Math.atan2(Math.abs(cross(toA, toB)), dot(toA, toB))
  return angle > Math.PI - 2 * Math.atan(Math.abs(a.bulge))
}

/** Whether the edge from `a` to `b` crosses the ray from `p` to the right. */
export function crossesBeside(a: Point, b: Point, p: Point): boolean {
  return a.y > p.y !== b.y > p.y && p.x < ((b.x - a.x) * (p.y - a.y)) / (b.y - a.y) + a.x
}

/** From a point to an entity's outline; 0 inside texts and fills, Infinity without an outline. */
export function distanceToEntity(e: Entity, p: Point, doc: Document | null = null): number {
  switch (e.type) {
    case 'LINE':
      return distToSegment(p, e.p1, e.p2)
    case 'TEXT':
    case 'MTEXT': {
      const box = bboxOf(e, doc)
      if (!box) return Infinity
      const dx = Math.max(box.minx - p.x, 0, p.x - box.maxx)
      const dy = Math.max(box.miny - p.y, 0, p.y - box.maxy)
      return Math.hypot(dx, dy)
    }
    // On the curve itself: the chords of a large arc miss it by more than a pick may.
    case 'XLINE':
    case 'RAY':
    case 'CIRCLE':
    case 'ARC':
    case 'LWPOLYLINE':
    case 'ELLIPSE': {
      const nearest = nearestPoint(e, p, doc)
      return nearest ? dist(nearest, p) : Infinity
    }
    case 'HATCH': {
      const rings = e.loops.map((loop) => hatchLoopPoints(loop))
      const isFilled = e.solid && fillsWithin(e, (loop) => pointInPoly(p, rings[loop]))
      return isFilled ? 0 : distanceToLines(rings, p)
    }
    default: {
      const outlines = tessellate(e, doc)
      const isFilled = e.type === 'SOLID' && outlines.some((outline) => pointInPoly(p, outline))
      return isFilled ? 0 : distanceToLines(outlines, p)
    }
  }
}

function distanceToLines(lines: readonly (readonly Point[])[], p: Point): number {
  let least = Infinity
  for (const line of lines) {
    if (line.length === 1) least = Math.min(least, dist(line[0], p))
    for (let i = 1; i < line.length; i++) {
      least = Math.min(least, distToSegment(p, line[i - 1], line[i]))
    }
  }
  return least
}

/** The point of an entity's outline nearest to `p`; the first of equally near ones. */
export function nearestPoint(e: Entity, p: Point, doc: Document | null = null): Point | null {
  if (e.type === 'ELLIPSE') return nearestOnEllipse(e, p)
  let nearest: Point | null = null
  let least = Infinity
  for (const prim of toPrims(e, doc)) {
    const point = nearestOnPrimitive(prim, p)
    const distance = dist(point, p)
    if (distance >= least) continue
    least = distance
    nearest = point
  }
  return nearest
}

export function nearestOnPrimitive(prim: Primitive, p: Point): Point {
  if (prim.k === 'seg') {
    const { a, ext } = prim
    let t = footOn(prim, p) ?? 0
    if (ext !== 2) t = Math.max(0, ext === 1 ? t : Math.min(1, t))
    const { x, y } = vectorOf(prim)
    return { x: a.x + t * x, y: a.y + t * y }
  }
  const { c, r, a0, sweep } = prim
  if (onArc(prim, p)) return polar(c, r, Math.atan2(p.y - c.y, p.x - c.x))
  const start = polar(c, r, a0)
  const end = polar(c, r, a0 + sweep)
  return dist(start, p) < dist(end, p) ? start : end
}

const ELLIPSE_CHORDS = 32

/** By halving steps around the foot on the nearest of a few chords. */
function nearestOnEllipse(e: EllipseEntity, p: Point): Point | null {
  const { a0, sweep } = ellipseRange(e)
  const whole = sweep >= TAU
  // Seen from its centre: the distances of far-away points would be too coarse to compare.
  const shape = { c: { x: 0, y: 0 }, major: e.major, ratio: e.ratio }
  const q = { x: p.x - e.c.x, y: p.y - e.c.y }
  const width = sweep / ELLIPSE_CHORDS
  let best = a0
  let least = Infinity
  let a = ellipsePoint(shape, a0)
  for (let i = 0; i < ELLIPSE_CHORDS; i++) {
    const b = ellipsePoint(shape, a0 + (i + 1) * width)
    const t = Math.min(1, Math.max(0, footOn({ k: 'seg', a, b }, q) ?? 0))
    const distance = Math.hypot(a.x + t * (b.x - a.x) - q.x, a.y + t * (b.y - a.y) - q.y)
    if (distance < least) [best, least] = [a0 + (i + t) * width, distance]
    a = b
  }
  if (least === Infinity) return null
  least = dist(ellipsePoint(shape, best), q)
  const consider = (t: number): boolean => {
    const distance = dist(ellipsePoint(shape, t), q)
    if (!(distance < least)) return false
    least = distance
    best = t
    return true
  }
  for (let step = width; step > EPS; ) {
    const up = whole ? best + step : Math.min(best + step, a0 + sweep)
    const down = whole ? best - step : Math.max(best - step, a0)
    if (!consider(up) && !consider(down)) step /= 2
  }
  return ellipsePoint(e, best)
}
