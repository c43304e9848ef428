/**
 * Cuts convex holes out of what rings fill by the even-odd rule. No two of the rings that come of it share an
 * edge: in print a hair of colour would be left there.
 */
import type { Box, Point } from '../../model/types.ts'
import { boxesTouch } from '../boxes.ts'
import { pointInPoly } from '../intersect.ts'
import { boxOfPoints, dist, mid } from '../matrix.ts'
import { area2 } from './clipPolygon.ts'

/** How far inside the hole its edge is looked at, as a part of the way to its middle. */
const INWARD = 1e-6

/** Where a ring crosses the edge of the hole. */
interface Crossing {
  p: Point
  /** The number of the side it lies on, and how far along the whole edge that is. */
  side: number
  way: number
  /** What of the ring lies outside, from here to where it meets the hole again. */
  run: Point[]
  end: Crossing | null
}

interface Ring {
  points: Point[]
  box: Box
}

const ringOf = (points: Point[]): Ring => ({ points, box: boxOfPoints(points)! })

/** What of the filled ground lies outside all the holes. */
export function cutOut(filling: readonly Point[][], holes: readonly Point[][]): Point[][] {
  if (!holes.length) return [...filling]
  let rings = filling.map(ringOf)
  for (const hole of holes) rings = without(hole, rings)
  return rings.map(({ points }) => points)
}

function without(hole: readonly Point[], rings: Ring[]): Ring[] {
  const sides = hole.filter((p, i) => dist(p, hole[(i + 1) % hole.length]) > 0)
  const corners = area2(sides) < 0 ? sides.toReversed() : sides
  if (corners.length < 3) return rings
  const box = boxOfPoints(corners)!
  const left: Ring[] = []
  /** Around the hole or across its edge: these tell what is filled there. */
  const near: Ring[] = []
  const crossings: Crossing[] = []
  for (const ring of rings) {
    if (!boxesTouch(ring.box, box)) {
      left.push(ring)
      continue
    }
    const found = crossingsOf(ring.points, corners)
    if (!found.length && isInside(ring.points[0], corners)) continue
    near.push(ring)
    if (!found.length) left.push(ring)
    for (const crossing of found) crossings.push(crossing)
  }
  const middle = mid({ x: box.minx, y: box.miny }, { x: box.maxx, y: box.maxy })
  const isFilledAt = (edge: Point) => {
    const p = between(edge, middle, INWARD)
    return near.filter(({ points }) => pointInPoly(p, points)).length % 2 === 1
  }
  if (crossings.length) left.push(...closed(crossings, corners, isFilledAt).map(ringOf))
  else if (isFilledAt(mid(corners[0], corners[1]))) left.push({ points: corners, box })
  return left
}

const between = (a: Point, b: Point, t: number): Point => ({
  x: a.x + (b.x - a.x) * t,
  y: a.y + (b.y - a.y) * t,
})

/** Positive to the left of a side: inside. */
function leftOfSide(p: Point, corners: readonly Point[], side: number): number {
  const a = corners[side]
  const b = corners[(side + 1) % corners.length]
  return (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x)
}

function isInside(p: Point, corners: readonly Point[]): boolean {
  return corners.every((_, side) => leftOfSide(p, corners, side) > 0)
}

/** The crossings of a ring, each with the one at the other end of its run. */
function crossingsOf(ring: readonly Point[], corners: readonly Point[]): Crossing[] {
  const crossings: Crossing[] = []
  /** The ring with its crossings, and where in it they stand. */
  const path: Point[] = []
  const places: number[] = []
  let a = ring[ring.length - 1]
  const startsInside = isInside(a, corners)
  for (const b of ring) {
    for (const crossing of crossingsBetween(a, b, corners)) {
      places.push(path.push(crossing.p) - 1)
      crossings.push(crossing)
    }
    path.push(b)
    a = b
  }
  const count = crossings.length
  for (let i = startsInside ? 0 : 1; i < count; i += 2) {
    const [leaving, back] = [crossings[i], crossings[(i + 1) % count]]
    const [from, to] = [places[i], places[(i + 1) % count]]
    const run =
      from < to ? path.slice(from, to + 1) : [...path.slice(from), ...path.slice(0, to + 1)]
    Object.assign(leaving, { run, end: back })
    Object.assign(back, { run: run.toReversed(), end: leaving })
  }
  return crossings
}

/** Up to two: where a segment goes into the hole, and where out of it. */
function crossingsBetween(a: Point, b: Point, corners: readonly Point[]): Crossing[] {
  let [into, out] = [0, 1]
  let [first, last] = [-1, -1]
  for (let side = 0; side < corners.length; side++) {
    const from = leftOfSide(a, corners, side)
    const to = leftOfSide(b, corners, side)
    if (from <= 0 && to <= 0) return []
    if (from > 0 && to > 0) continue
    const t = from / (from - to)
    if (to > 0) {
      if (first < 0 || t > into) [into, first] = [t, side]
    } else if (last < 0 || t < out) [out, last] = [t, side]
  }
  if (first >= 0 && last >= 0 && into >= out) return []
  const at = (t: number, side: number): Crossing => {
    const p = between(a, b, t)
    let way = dist(corners[side], p)
    for (let i = 0; i < side; i++) way += dist(corners[i], corners[i + 1])
    return { p, side, way, run: [], end: null }
  }
  const met = first < 0 ? [] : [at(into, first)]
  return last < 0 ? met : [...met, at(out, last)]
}

/**
 * Joins what lies outside along the edge of the hole, where that runs through filled ground: every other stretch
 * between two crossings.
 */
function closed(
  crossings: Crossing[],
  corners: readonly Point[],
  isFilledAt: (edge: Point) => boolean,
): Point[][] {
  const count = crossings.length
  crossings.sort((a, b) => a.way - b.way || a.side - b.side)
  const stretches = crossings.map((from, i) => {
    const to = crossings[(i + 1) % count]
    const path = [from.p]
    const last = i + 1 < count ? to.side : to.side + corners.length
    for (let side = from.side + 1; side <= last; side++) path.push(corners[side % corners.length])
    path.push(to.p)
    return { from, to, path }
  })
  // Told where it is plainest, at the longest straight piece.
  let [longest, isEvenFilled] = [-1, false]
  let middle = corners[0]
  for (const [i, { path }] of stretches.entries()) {
    for (let k = 1; k < path.length; k++) {
      const length = dist(path[k - 1], path[k])
      if (length <= longest) continue
      longest = length
      middle = mid(path[k - 1], path[k])
      isEvenFilled = i % 2 === 0
    }
  }
  if (!isFilledAt(middle)) isEvenFilled = !isEvenFilled
  const next = new Map<Crossing, { to: Crossing; between: Point[] }>()
  for (let i = isEvenFilled ? 0 : 1; i < count; i += 2) {
    const { from, to, path } = stretches[i]
    const between = path.slice(1, -1)
    next.set(from, { to, between })
    next.set(to, { to: from, between: between.toReversed() })
  }
  const rings: Point[][] = []
  const left = new Set(crossings)
  for (const start of left) {
    const parts: Point[][] = []
    let at = start
    while (left.delete(at)) {
      const end = at.end!
      left.delete(end)
      const { to, between } = next.get(end)!
      parts.push(at.run, between)
      at = to
    }
    rings.push(parts.flat())
  }
  return rings
}
