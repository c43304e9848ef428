/**
 * The region around a picked point: the smallest closed shape that surrounding lines and curves form
 * there, and the separate shapes lying inside it. Lines and arcs keep their exact shape.
 */
import type { Box, Document, Entity, Point, PolylineLoop, Vertex } from '../../model/types.ts'
import { around, boxesTouch, boxInside, INF_BOX, widened } from '../boxes.ts'
import { keepsPoint, type WorldClip } from '../clip/clipPolygon.ts'
import { pointInLoop } from '../intersect.ts'
import { dist, growBox } from '../matrix.ts'
import { signedLoopArea } from '../measure.ts'
import {
  type Arrangement,
  boxOfOutlines,
  buildEdges,
  type Faces,
  findMeetings,
  goesOnAt,
  loopOf,
  type Tolerances,
  traceFaces,
} from './arrangement.ts'
import { collect, isOnEdge, type Outline } from './boundaryOutlines.ts'
import { Effort } from './effort.ts'
import { followCurves } from './followCurves.ts'
import { type EntityIndex, OutlinesNearby } from './outlinesNearby.ts'

export interface BoundaryOptions {
  /** Only what touches this box bounds a region. */
  view?: Box | null
  /** Ends this close are joined. */
  gapTol?: number
  /** The entities searched; those of the document when absent. */
  entities?: readonly Entity[]
  /** What the search may spend. */
  effort?: Effort
}

/**
 * The region's outline, counter-clockwise, then its islands, clockwise; null outside all closed shapes.
 * Throws "TOO_MANY" when too much lies there to be searched.
 */
export function findBoundary(
  doc: Document,
  p: Point,
  { view = null, gapTol = 0, entities = doc.entities, effort = new Effort() }: BoundaryOptions = {},
): PolylineLoop[] | null {
  const outlines = collect(doc, entities, view, effort)
  const tolerances = tolerancesFor(boxOfOutlines(outlines), gapTol)
  return tolerances && regionAround(outlines, p, tolerances, effort)
}

/** So many outlines around a point are searched for a region before it is asked what can surround it. */
const MANY_OUTLINES = 2000

/** Finds what `findBoundary` finds in a view, by looking only at what lies around the point. */
export function findBoundaryNearby(
  index: EntityIndex,
  p: Point,
  view: Box,
  { gapTol, effort = new Effort() }: Pick<BoundaryOptions, 'gapTol' | 'effort'> = {},
): PolylineLoop[] | null {
  const bounds = index.extentAround(view)
  const tolerances = bounds && tolerancesFor(bounds, gapTol)
  if (!tolerances) return null
  const nearby = new OutlinesNearby(index, view, effort)
  const regionIn = (outlines: readonly Outline[]) => regionAround(outlines, p, tolerances, effort)
  let found: PolylineLoop[] | null = null
  for (let reach = 4 * index.cellSize; !found; reach *= 2) {
    const box = around(p, reach)
    const outlines = nearby.in(box)
    if (boxInside(bounds, box)) return regionIn(outlines)
    if (outlines.length > MANY_OUTLINES) break
    found = regionIn(outlines)
  }
  found ??= regionIn(nearby.around(p, tolerances.merge))
  // What lies within was not all looked at yet: islands, and smaller regions around the point.
  return found && regionIn(nearby.in(widened(boxOfLoop(found[0].pts), tolerances.merge)))
}

/** For outlines within a box; null when they are too large to be told apart. */
function tolerancesFor(bounds: Box, gapTol = 0): Tolerances | null {
  const diagonal = Math.hypot(bounds.maxx - bounds.minx, bounds.maxy - bounds.miny)
  const farthest = Math.max(...Object.values(bounds).map(Math.abs))
  const size = Math.max(diagonal * 1e-9, farthest * 1e-14, 1e-12)
  return Number.isFinite(size) ? { size, merge: Math.max(size, gapTol) } : null
}

/**
 * The region that these outlines form around a point, with its islands. What clips hide bounds nothing, but a room
 * that they cut open around the point is closed by its hidden walls.
 */
function regionAround(
  outlines: readonly Outline[],
  p: Point,
  tolerances: Tolerances,
  effort: Effort,
): PolylineLoop[] | null {
  const seen = outlines.filter(({ hiddenBy }) => !hiddenBy)
  const region = regionWithin(seen, p, tolerances, effort)
  if (seen.length === outlines.length) return region
  const reach = region ? boxOfLoop(region[0].pts) : INF_BOX
  const near = outlines.filter(({ box }) => boxesTouch(box, reach))
  const clipped = new Set(near.map(({ hiddenBy }) => hiddenBy))
  const showsPoint = (clip: WorldClip) => keepsPoint(clip, p.x, p.y)
  const showing = new Set([...clipped].filter((clips) => clips?.every(showsPoint)))
  if (!showing.size) return region
  const walls = near.filter(({ hiddenBy }) => !hiddenBy || showing.has(hiddenBy))
  const room = regionWithin(walls, p, tolerances, effort)
  const edges = [...showing].flatMap((clips = []) => clips)
  /** Where a wall is cut, unless another was drawn over it: that one closes the room itself. */
  const isOpenEnd = (corner: Point) =>
    edges.some((clip) => isOnEdge(clip, corner)) &&
    !seen.some((outline) => goesOnAt(outline, corner, tolerances.merge))
  return room?.[0].pts.some(isOpenEnd) ? room : region
}

function regionWithin(
  outlines: readonly Outline[],
  p: Point,
  tolerances: Tolerances,
  effort: Effort,
): PolylineLoop[] | null {
  const { size, merge } = tolerances
  const leastArea = size * size * 1e6
  const { arrangement, faces } = withoutBridges(
    buildEdges(outlines, findMeetings(outlines, merge, effort), tolerances),
  )
  const groupOf = connectedNodes(arrangement)
  const regions = faces.halfEdges.map((face) => regionOf(face, arrangement, groupOf))

  let region: Region | null = null
  for (const candidate of regions) {
    if (candidate.area <= leastArea || (region && candidate.area >= region.area)) continue
    if (surrounds(candidate, p)) region = candidate
  }
  if (!region) return null
  const islands = islandsIn(region, regions, leastArea).filter((island) => !surrounds(island, p))
  effort.spend(islands.length ** 2)
  return [region, ...outermost(islands)].map(({ loop, halfEdges }) => ({
    pts: followCurves(loop, halfEdges, arrangement),
    closed: true,
  }))
}

/** Leaves out the edges that have the same face on both sides: they end blindly or link two shapes. */
function withoutBridges(all: Arrangement): { arrangement: Arrangement; faces: Faces } {
  const faces = traceFaces(all)
  const edges = all.edges.filter((_edge, k) => faces.faceOf[2 * k] !== faces.faceOf[2 * k + 1])
  if (edges.length === all.edges.length) return { arrangement: all, faces }
  const arrangement = { nodes: all.nodes, edges }
  return { arrangement, faces: traceFaces(arrangement) }
}

/** For each node a number that all nodes connected with it share. */
function connectedNodes({ nodes, edges }: Arrangement): (node: number) => number {
  const parent = Int32Array.from(nodes, (_node, i) => i)
  const find = (node: number): number => {
    let root = node
    while (parent[root] !== root) {
      parent[root] = parent[parent[root]]
      root = parent[root]
    }
    return root
  }
  for (const { from, to } of edges) parent[find(from)] = find(to)
  return find
}

interface Region {
  halfEdges: readonly number[]
  loop: Vertex[]
  box: Box
  /** Negative for the outside of a connected shape. */
  area: number
  group: number
}

function regionOf(
  halfEdges: readonly number[],
  arrangement: Arrangement,
  groupOf: (node: number) => number,
): Region {
  const loop = loopOf(arrangement, halfEdges)
  const group = groupOf(arrangement.edges[halfEdges[0] >> 1].from)
  return { halfEdges, loop, box: boxOfLoop(loop), area: signedLoopArea(loop), group }
}

/** Large enough for arcs of up to half a circle. */
export function boxOfLoop(loop: readonly Vertex[]): Box {
  let box: Box | null = null
  loop.forEach((v, i) => {
    const reach = v.bulge ? dist(v, loop[(i + 1) % loop.length]) : 0
    box = growBox(box, { x: v.x - reach, y: v.y - reach })
    box = growBox(box, { x: v.x + reach, y: v.y + reach })
  })
  return box!
}

function surrounds({ loop, box }: Region, p: Point): boolean {
  if (p.x < box.minx || p.x > box.maxx || p.y < box.miny || p.y > box.maxy) return false
  return pointInLoop(p, loop)
}

/** The outsides of the separate shapes within a region. */
function islandsIn(region: Region, regions: readonly Region[], leastArea: number): Region[] {
  return regions.filter(
    (island) =>
      island.area < -leastArea &&
      island.group !== region.group &&
      -island.area < region.area &&
      surrounds(region, island.loop[0]),
  )
}

function outermost(islands: readonly Region[]): Region[] {
  return islands.filter(
    (island) =>
      !islands.some((other) => other.area < island.area && surrounds(other, island.loop[0])),
  )
}
