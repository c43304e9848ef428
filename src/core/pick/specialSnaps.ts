/** Snaps that need more than the entity itself: where a line from the last point meets or leaves it, and centres of area. */
import {
  bulgeToArc,
  ccwSweep,
  DEG,
  dist,
  normAngle,
  STRAIGHT_BULGE,
  TAU,
} from '../geometry/matrix.ts'
import { minus, polar, unit } from '../geometry/vectors.ts'
import type { ArcEntity, CircleEntity, Entity, Point, PolylineEntity } from '../model/types.ts'

/** Whether the direction `angle` from the centre meets the circle on its drawn part. */
function isDrawn(e: CircleEntity | ArcEntity, angle: number): boolean {
  if (e.type === 'CIRCLE') return true
  const a0 = e.a0 * DEG
  const travelled = normAngle(angle - a0)
  return travelled <= ccwSweep(a0, e.a1 * DEG) + 1e-12 || travelled >= TAU - 1e-12
}

function drawnPoints(e: CircleEntity | ArcEntity, angles: readonly number[]): Point[] {
  return angles.filter((angle) => isDrawn(e, angle)).map((angle) => polar(e.c, e.r, angle))
}

/** Where a line from `from` touches a CIRCLE or ARC. */
export function tangentPoints(e: Entity, from: Point): Point[] {
  if (e.type !== 'CIRCLE' && e.type !== 'ARC') return []
  const d = dist(e.c, from)
  if (!(d > e.r)) return []
  const towards = Math.atan2(from.y - e.c.y, from.x - e.c.x)
  const half = Math.acos(e.r / d)
  return drawnPoints(e, [towards + half, towards - half])
}

/** Where a line from `from` meets a straight line, CIRCLE or ARC at a right angle. */
export function perpendicularFeet(e: Entity, from: Point): Point[] {
  switch (e.type) {
    case 'XLINE':
    case 'RAY': {
      const t = (from.x - e.p.x) * e.dir.x + (from.y - e.p.y) * e.dir.y
      if (e.type === 'RAY' && t < 0) return []
      return [{ x: e.p.x + t * e.dir.x, y: e.p.y + t * e.dir.y }]
    }
    case 'LINE': {
      const dx = e.p2.x - e.p1.x
      const dy = e.p2.y - e.p1.y
      const t = ((from.x - e.p1.x) * dx + (from.y - e.p1.y) * dy) / (dx * dx + dy * dy)
      return t >= 0 && t <= 1 ? [{ x: e.p1.x + t * dx, y: e.p1.y + t * dy }] : []
    }
    case 'CIRCLE':
    case 'ARC': {
      if (from.x === e.c.x && from.y === e.c.y) return []
      const towards = Math.atan2(from.y - e.c.y, from.x - e.c.x)
      return drawnPoints(e, [towards, towards + Math.PI])
    }
    default:
      return []
  }
}

/** `p` moved onto the line through `from` along `dir`, when that is at most `tol` away. */
export function parallelPoint(from: Point, p: Point, dir: Point, tol: number): Point | null {
  const u = unit(dir)
  if (!u) return null
  const t = (p.x - from.x) * u.x + (p.y - from.y) * u.y
  const q = { x: from.x + t * u.x, y: from.y + t * u.y }
  return t !== 0 && dist(q, p) <= tol ? q : null
}

/** The direction of the straight piece of `e` nearest to `p`. */
export function directionAt(e: Entity, p: Point): Point | null {
  switch (e.type) {
    case 'LINE':
      return unit(minus(e.p2, e.p1))
    case 'XLINE':
    case 'RAY':
      return unit(e.dir)
    case 'LWPOLYLINE': {
      const { vertices, closed } = e
      const count = closed ? vertices.length : vertices.length - 1
      let nearest = -1
      let least = Infinity
      for (let i = 0; i < count; i++) {
        const distance = distToChord(p, vertices[i], vertices[(i + 1) % vertices.length])
        if (distance >= least) continue
        least = distance
        nearest = i
      }
      if (nearest < 0 || Math.abs(vertices[nearest].bulge) > STRAIGHT_BULGE) return null
      const a = vertices[nearest]
      const b = vertices[(nearest + 1) % vertices.length]
      return unit(minus(b, a))
    }
    default:
      return null
  }
}

function distToChord(p: Point, a: Point, b: Point): number {
  const dx = b.x - a.x
  const dy = b.y - a.y
  const along = (p.x - a.x) * dx + (p.y - a.y) * dy
  const t = along > 0 ? Math.min(1, along / (dx * dx + dy * dy)) : 0
  return Math.hypot(a.x + t * dx - p.x, a.y + t * dy - p.y)
}

/** Rings of more vertices are taken not to cross themselves. */
const SELF_X_MAX = 500

const centres = new WeakMap<Entity, Point | null>()

/** The centre of area of a closed polyline; none when it crosses itself or encloses nothing. */
export function geometricCenter(e: Entity): Point | null {
  if (e.type !== 'LWPOLYLINE' || !e.closed || e.vertices.length < 2) return null
  let centre = centres.get(e)
  if (centre === undefined) {
    centre = crossesItself(e) ? null : centreOfArea(e)
    centres.set(e, centre)
  }
  return centre
}

function crossesItself({ vertices }: PolylineEntity): boolean {
  const n = vertices.length
  if (n < 4 || n > SELF_X_MAX) return false
  const side = (a: Point, b: Point, p: Point): number =>
    Math.sign((b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x))
  for (let i = 0; i < n - 2; i++) {
    const a = vertices[i]
    const b = vertices[i + 1]
    for (let j = i + 2; j < n; j++) {
      if (i === 0 && j === n - 1) continue
      const c = vertices[j]
      const d = vertices[(j + 1) % n]
      if (side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0) return true
    }
  }
  return false
}

/** By integrals along the boundary, measured from the first vertex: far from the origin they would cancel out. */
function centreOfArea({ vertices }: PolylineEntity): Point | null {
  const origin = vertices[0]
  const ring = vertices.map(({ x, y, bulge }) => ({ x: x - origin.x, y: y - origin.y, bulge }))
  let area = 0
  let momentX = 0
  let momentY = 0
  let reach = 0
  ring.forEach((p, i) => {
    const q = ring[(i + 1) % ring.length]
    reach = Math.max(reach, Math.abs(p.x), Math.abs(p.y))
    if (Math.abs(p.bulge) > STRAIGHT_BULGE && (p.x !== q.x || p.y !== q.y)) {
      const { c, r, a0, sweep } = bulgeToArc(p, q, p.bulge)
      const a1 = a0 + sweep
      const sin0 = Math.sin(a0)
      const sin1 = Math.sin(a1)
      const cos0 = Math.cos(a0)
      const cos1 = Math.cos(a1)
      const twice = (Math.sin(2 * a1) - Math.sin(2 * a0)) / 4
      area += c.x * r * (sin1 - sin0) + r * r * (sweep / 2 + twice)
      momentX +=
        c.x * c.x * r * (sin1 - sin0) +
        2 * c.x * r * r * (sweep / 2 + twice) +
        r ** 3 * (sin1 - sin1 ** 3 / 3 - (sin0 - sin0 ** 3 / 3))
      momentY -=
        c.y * c.y * r * (cos0 - cos1) +
        2 * c.y * r * r * (sweep / 2 - twice) +
        r ** 3 * (cos1 ** 3 / 3 - cos1 - (cos0 ** 3 / 3 - cos0))
      return
    }
    area += ((p.x + q.x) / 2) * (q.y - p.y)
    momentX += ((q.y - p.y) * (p.x * p.x + p.x * q.x + q.x * q.x)) / 3
    momentY += ((q.x - p.x) * (p.y * p.y + p.y * q.y + q.y * q.y)) / 3
  })
  if (!(Math.abs(area) > 1e-12 * reach * reach)) return null
  return { x: origin.x + momentX / (2 * area), y: origin.y - momentY / (2 * area) }
}
