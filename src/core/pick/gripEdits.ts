/**
 * Reshaping an object by its grips. Several grips of one object move at once: each point that defines the
 * object is worked out once, from the object as it was.
 */
import { DEG, dist, LEAST_RATIO, mid } from '../geometry/matrix.ts'
import { along, minus, plus, unit } from '../geometry/vectors.ts'
import { copyEntity } from '../model/document.ts'
import type {
  ArcEntity,
  DimensionDefinition,
  DimensionEntity,
  EllipseEntity,
  Entity,
  Point,
  PolylineEntity,
  Vertex,
  XlineEntity,
} from '../model/types.ts'
import { definitionPoints, gripAt, gripsOf, textHold } from './grips.ts'

const SAME = 1e-12

/** Where the grips with these numbers are to lie. */
type Targets = ReadonlyMap<number, Point>

/** A copy with grip `i` dragged to `p`; null when the object can't take that shape. */
export function applyGrip(e: Entity, i: number, p: Point): Entity | null {
  return gripAt(e, i) ? reshaped(e, new Map([[i, p]])) : null
}

/** A copy with several grips moved by `d`; null when the object can't take that shape. */
export function stretched(e: Entity, grips: Iterable<number>, d: Point): Entity | null {
  const targets = new Map<number, Point>()
  for (const i of grips) {
    const grip = gripAt(e, i)
    if (!grip) return null
    targets.set(i, plus(grip, d))
  }
  return reshaped(e, targets)
}

function reshaped(e: Entity, to: Targets): Entity | null {
  if (e.type === 'LWPOLYLINE') return bent(e, to)
  if (e.type === 'LEADER') {
    const pts = [...e.pts]
    for (const [i, p] of to) pts[i] = p
    return { ...copyEntity({ ...e, pts: [] }, 'parent'), pts }
  }
  const copy = copyEntity(e, 'parent')
  switch (copy.type) {
    case 'XLINE':
    case 'RAY':
      return turned(copy, to)
    case 'LINE': {
      const middle = to.get(2)
      const d = middle && minus(middle, mid(copy.p1, copy.p2))
      copy.p1 = to.get(0) ?? (d ? plus(copy.p1, d) : copy.p1)
      copy.p2 = to.get(1) ?? (d ? plus(copy.p2, d) : copy.p2)
      return copy
    }
    case 'CIRCLE': {
      const centre = to.get(0)
      if (centre) copy.c = centre
      else for (const p of [...to.values()].slice(0, 1)) copy.r = dist(copy.c, p)
      return copy.r < SAME ? null : copy
    }
    case 'ARC':
      return sprung(copy, to)
    case 'ELLIPSE':
      return pulled(copy, to)
    case 'TEXT':
    case 'MTEXT':
    case 'INSERT':
    case 'POINT': {
      copy.p = to.get(0) ?? copy.p
      const second = to.get(1)
      if (second && 'p2' in copy) copy.p2 = second
      return copy
    }
    case 'DIMENSION':
      return redefined(copy, to)
    case 'SPLINE':
    case 'SOLID':
    case '3DFACE':
    case 'HATCH':
    case 'MLEADER':
    case 'MLINE':
    case 'IMAGE':
    case 'WIPEOUT':
    case 'OLE2FRAME':
    case 'VIEWPORT':
    case 'PROXY':
      return null
    default:
      return copy satisfies never
  }
}

/** Direction grips turn the line about its base; the base, or both directions, take all of it along. */
function turned(e: XlineEntity, to: Targets): XlineEntity | null {
  const base = to.get(0)
  const ahead = to.get(1)
  const behind = to.get(2)
  if (base) e.p = base
  else if (ahead && behind) e.p = mid(ahead, behind)
  else {
    const v = ahead ? minus(ahead, e.p) : minus(e.p, behind!)
    const length = Math.hypot(v.x, v.y)
    if (length < SAME) return null
    e.dir = { x: v.x / length, y: v.y / length }
  }
  return e
}

/** The vertices that stay are those of `e`: a polyline may have millions, and none is ever changed in place. */
function bent(e: PolylineEntity, to: Targets): PolylineEntity | null {
  const vertices = [...e.vertices]
  const moved = new Map<number, Point>()
  for (const [i, p] of to) if (i < vertices.length) moved.set(i, p)
  const arcs: [from: number, next: number, through: Point][] = []
  for (const [i, p] of to) {
    const from = i - vertices.length
    if (from < 0) continue
    const next = (from + 1) % vertices.length
    if (vertices[from].bulge) {
      arcs.push([from, next, p])
      continue
    }
    const d = minus(p, gripAt(e, i)!)
    for (const end of [from, next]) {
      if (!moved.has(end)) moved.set(end, plus(vertices[end], d))
    }
  }
  for (const [i, { x, y }] of moved) vertices[i] = { ...vertices[i], x, y }
  for (const [from, next, through] of arcs) {
    // An arc whose ends move along keeps its shape.
    if (moved.has(from) && moved.has(next)) continue
    const bulge = bulgeThrough(vertices[from], vertices[next], through)
    if (bulge === null) return null
    vertices[from] = { ...vertices[from], bulge }
  }
  return { ...copyEntity({ ...e, vertices: [] }, 'parent'), vertices }
}

function sprung(e: ArcEntity, to: Targets): ArcEntity | null {
  const centre = to.get(3)
  if (centre) {
    e.c = centre
    return e
  }
  const [start, end, middle] = gripsOf(e)
  const arc = arcThrough(to.get(0) ?? start, to.get(2) ?? middle, to.get(1) ?? end)
  return arc && Object.assign(e, arc)
}

function pulled(e: EllipseEntity, to: Targets): EllipseEntity | null {
  const { c, major } = e
  const centre = to.get(0)
  if (centre) {
    e.c = centre
    return e
  }
  const length = Math.hypot(major.x, major.y)
  const ahead = to.get(1)
  const behind = to.get(2)
  if (ahead) e.major = minus(ahead, c)
  else if (behind) e.major = minus(c, behind)
  const side = to.get(3) ?? to.get(4)
  const minor = side ? dist(c, side) : length * e.ratio
  const newLength = Math.hypot(e.major.x, e.major.y)
  if (newLength < SAME) return null
  e.ratio = minor / newLength
  return e.ratio > 1 || e.ratio < LEAST_RATIO ? null : e
}

function redefined(e: DimensionEntity, to: Targets): DimensionEntity | null {
  const { def } = e
  if (!def) return null
  if (def.kind === 'radius' || def.kind === 'diameter') return turnedRadius(e, def, to)
  const points = definitionPoints(def)
  const textTarget = to.get(points.length)
  // The text goes with the dimension line, and the line with the text.
  const line = textHold(def)
  if (textTarget) {
    if (!line || !e.p) return null
    const isMoved = points.some((point, i) => point === line && to.has(i))
    if (!isMoved) Object.assign(line, plus(line, minus(textTarget, e.p)))
  }
  for (const [i, point] of points.entries()) {
    const p = to.get(i)
    if (p) Object.assign(point, { x: p.x, y: p.y })
  }
  return e
}

/** It measures its circle wherever the line points, and goes where the centre goes. */
function turnedRadius(
  e: DimensionEntity,
  def: DimensionDefinition & { kind: 'radius' | 'diameter' },
  to: Targets,
): DimensionEntity | null {
  const { center, p } = def
  const [newCenter, target] = [to.get(0), to.get(1)]
  if (newCenter) {
    def.p = plus(p, minus(newCenter, center))
    def.center = newCenter
  } else if (target) {
    const towards = unit(minus(target, center))
    if (!towards) return null
    def.p = along(center, towards, dist(center, p))
  }
  return e
}

/** The counter-clockwise arc with ends `a` and `b` that passes `m`; null when they lie on one line. */
function arcThrough(
  a: Point,
  m: Point,
  b: Point,
): { c: Point; r: number; a0: number; a1: number } | null {
  // Relative to `a`: far from the origin the squares would lose the arc.
  const p = minus(m, a)
  const q = minus(b, a)
  const cross = p.x * q.y - p.y * q.x
  if (Math.abs(2 * cross) < SAME) return null
  const pp = p.x * p.x + p.y * p.y
  const qq = q.x * q.x + q.y * q.y
  const toCentre = {
    x: (q.y * pp - p.y * qq) / (2 * cross),
    y: (p.x * qq - q.x * pp) / (2 * cross),
  }
  const angle = (from: Point): number => Math.atan2(from.y - toCentre.y, from.x - toCentre.x) / DEG
  const atStart = angle({ x: 0, y: 0 })
  const atEnd = angle(q)
  const [a0, a1] = cross > 0 ? [atStart, atEnd] : [atEnd, atStart]
  return { c: plus(a, toCentre), r: Math.hypot(toCentre.x, toCentre.y), a0, a1 }
}

/** The bulge of the arc from `a` to `b` that passes `p`; null when it would have to be endless. */
function bulgeThrough(
  a: Pick<Vertex, 'x' | 'y'>,
  b: Pick<Vertex, 'x' | 'y'>,
  p: Point,
): number | null {
  const u = minus(a, p)
  const v = minus(b, p)
  const lengths = Math.hypot(u.x, u.y) * Math.hypot(v.x, v.y) || 1
  const cosine = (u.x * v.x + u.y * v.y) / lengths
  const inscribed = Math.acos(Math.max(-1, Math.min(1, cosine)))
  const sweep = 2 * (Math.PI - inscribed)
  if (sweep >= 2 * Math.PI - 1e-9) return null
  const isRight = (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x) < 0
  return Math.tan(sweep / 4) * (isRight ? 1 : -1)
}
