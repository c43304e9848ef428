/** Questions about boxes. Touching counts everywhere. */
import type { Box, Point } from '../model/types.ts'

/** The box of an endless line. */
export const INF_BOX: Readonly<Box> = Object.freeze({
  minx: -Infinity,
  miny: -Infinity,
  maxx: Infinity,
  maxy: Infinity,
})

export function boxesTouch(a: Box, b: Box): boolean {
  return a.minx <= b.maxx && a.maxx >= b.minx && a.miny <= b.maxy && a.maxy >= b.miny
}

/** What two boxes have in common; null where they lie apart. */
export function overlap(a: Box, b: Box): Box | null {
  if (!boxesTouch(a, b)) return null
  return {
    minx: Math.max(a.minx, b.minx),
    miny: Math.max(a.miny, b.miny),
    maxx: Math.min(a.maxx, b.maxx),
    maxy: Math.min(a.maxy, b.maxy),
  }
}

/** Whether `a` lies within `b`. */
export function boxInside(a: Box, b: Box): boolean {
  return a.minx >= b.minx && a.maxx <= b.maxx && a.miny >= b.miny && a.maxy <= b.maxy
}

/** The same box when its corners were given in another order. */
export function normBox(b: Box): Box {
  return {
    minx: Math.min(b.minx, b.maxx),
    miny: Math.min(b.miny, b.maxy),
    maxx: Math.max(b.minx, b.maxx),
    maxy: Math.max(b.miny, b.maxy),
  }
}

/** The box with two points at opposite corners, whichever these are. */
export function boxBetween(a: Point, b: Point): Box {
  return normBox({ minx: a.x, miny: a.y, maxx: b.x, maxy: b.y })
}

export function around(p: Point, tol: number): Box {
  return { minx: p.x - tol, miny: p.y - tol, maxx: p.x + tol, maxy: p.y + tol }
}

export function widened({ minx, miny, maxx, maxy }: Box, by: number): Box {
  return { minx: minx - by, miny: miny - by, maxx: maxx + by, maxy: maxy + by }
}

export function longerSide({ minx, miny, maxx, maxy }: Box): number {
  return Math.max(maxx - minx, maxy - miny)
}

export function diagonal({ minx, miny, maxx, maxy }: Box): number {
  return Math.hypot(maxx - minx, maxy - miny)
}

/** Whether there is something to fit into a view: a point, or what is no larger, gives no scale. */
export function givesScale(box: Box): boolean {
  return longerSide(box) > 1e-6
}

export function boxDist(b: Box, p: Point): number {
  const dx = Math.max(b.minx - p.x, 0, p.x - b.maxx)
  const dy = Math.max(b.miny - p.y, 0, p.y - b.maxy)
  return Math.sqrt(dx * dx + dy * dy)
}

/** Bounds and size are finite: 1e308 on either side makes a box that can't be worked with. */
export function finiteBox(b: Box | null | undefined): b is Box {
  return !!b && b.maxx - b.minx < Infinity && b.maxy - b.miny < Infinity && isOrdered(b)
}

/** For boxes that may be turned round: two huge coordinates can be infinitely far apart. */
export function hasFiniteSize(box: Box | null): box is Box {
  return !!box && Number.isFinite(box.maxx - box.minx) && Number.isFinite(box.maxy - box.miny)
}

/** What DXF has for a place that isn't there. */
export const NOWHERE = 1e20

/** False for damaged coordinates: beside them, all that is sound would be a single point. */
export function isSomewhere({ minx, miny, maxx, maxy }: Box): boolean {
  return Math.max(-minx, -miny, maxx, maxy) < NOWHERE
}

export function finiteOrNull(box: Box | null): Box | null {
  return finiteBox(box) ? box : null
}

function isOrdered(b: Box): boolean {
  return b.minx <= b.maxx && b.miny <= b.maxy && b.minx > -Infinity && b.miny > -Infinity
}
