/** Regular polygons and donuts, as the vertices of the polylines that draw them. */
import type { Point, PolylineEntity } from '../model/types.ts'
import { TAU } from './matrix.ts'
import { polar } from './vectors.ts'

const DOWN = -Math.PI / 2

/**
 * The corners counter-clockwise, the middle of the first edge lying in the direction `mid`. `r` reaches
 * to the corners when inscribed, else to the middles of the edges.
 */
function polygonVertices(c: Point, n: number, r: number, inscribed: boolean, mid = DOWN): Point[] {
  const radius = inscribed ? r : r / Math.cos(Math.PI / n)
  return Array.from({ length: n }, (_, i) => polar(c, radius, mid - Math.PI / n + (i * TAU) / n))
}

/** `to` is a radius, or the point on which a corner (inscribed) or the middle of an edge comes to lie. */
export function polygonFromRadius(
  c: Point,
  n: number,
  inscribed: boolean,
  to: Point | number,
): Point[] {
  if (typeof to === 'number') return polygonVertices(c, n, to, inscribed)
  const direction = Math.atan2(to.y - c.y, to.x - c.x)
  const mid = inscribed ? direction + Math.PI / n : direction
  return polygonVertices(c, n, Math.hypot(to.x - c.x, to.y - c.y), inscribed, mid)
}

/** The polygon on the left of its first edge from `a` to `b`. */
export function polygonFromEdge(a: Point, b: Point, n: number): Point[] {
  const corners = [{ ...a }]
  const length = Math.hypot(b.x - a.x, b.y - a.y)
  const direction = Math.atan2(b.y - a.y, b.x - a.x)
  for (let i = 1; i < n; i++) {
    corners.push(
      i === 1 ? { ...b } : polar(corners[i - 1], length, direction + ((i - 1) * TAU) / n),
    )
  }
  return corners
}

export type DonutShape = Required<Pick<PolylineEntity, 'vertices' | 'closed' | 'width'>>

/** Two half circles as wide as the ring between the two diameters. */
export function donutPolyline(c: Point, inside: number, outside: number): DonutShape {
  const r = (inside + outside) / 4
  const vertices = [c.x - r, c.x + r].map((x) => ({ x, y: c.y, bulge: 1 }))
  return { vertices, closed: true, width: (outside - inside) / 2 }
}
