/**
 * What a click or a dragged box means: the one entity under a point, or those that a window holds or a
 * crossing box touches. On a twisted view the box is turned with the screen.
 */
import { around, boxesTouch, boxInside, INF_BOX, normBox, widened } from '../geometry/boxes.ts'
import { CLOSELY } from '../geometry/chords.ts'
import { hatchLoopPoints } from '../geometry/curvePoints.ts'
import { isComposite } from '../geometry/drawnContent.ts'
import { fillsWithin } from '../geometry/hatch/filledPlaces.ts'
import { distanceToEntity, distToSegment, pointInPoly } from '../geometry/intersect.ts'
import { boxOfPoints, cornersOf, dist, matScale } from '../geometry/matrix.ts'
import { onArc, segmentPrim } from '../geometry/primitives.ts'
import { AREAS, clipInfinite, tessellate } from '../geometry/tessellate.ts'
import { polar } from '../geometry/vectors.ts'
import type { ShownContent } from '../model/shownContent.ts'
import type {
  Box,
  Entity,
  HatchEntity,
  InsertEntity,
  Matrix,
  Point,
  PolylineEntity,
  XlineEntity,
} from '../model/types.ts'
import { hatchLines } from '../scene/hatchItems.ts'
import { bandCorners, bandReach } from '../scene/outlines.ts'
import { mtextCorners } from '../scene/textItems.ts'
import { holdsAt, isLargeInsert, showNear } from './largeBlocks.ts'
import { lineOf, longLinesOf, segmentEnds, segmentsNear, surrounds } from './longLines.ts'
import { nearestOnPieces, piecesNear, textsNear } from './outlines.ts'
import { isOnFamily } from './patternPick.ts'
import { isLocked, type SpatialIndex } from './spatialIndex.ts'

export interface PickOptions {
  /** Ids that are never picked. */
  exclude?: ReadonlySet<number>
  skipLocked?: boolean
  /** For work that needs lines: a click on a colour means nothing, one on what lies over a line means the line. */
  onlyByLines?: boolean
  /** For choosing objects: where nothing else is, a line of a hatch pattern means the hatch. */
  byPattern?: boolean
}

/** What work on lines can take: all else may lie over it, and would only be refused. */
const LINES: ReadonlySet<Entity['type']> = new Set([
  'LINE',
  'XLINE',
  'RAY',
  'CIRCLE',
  'ARC',
  'ELLIPSE',
  'LWPOLYLINE',
  'SPLINE',
])

/**
 * Distances that differ by less than this part of the tolerance count as equal: nobody sees the difference.
 * A hatch follows the curves around it only closely, and coordinates far from 0 are rounded.
 */
const EQUAL = 1 / 20

/** The entity whose outline lies nearest to `p`, at most `tol` away; of equally near ones the topmost. */
export function pickEntity(
  index: SpatialIndex,
  p: Point,
  tol: number,
  { exclude, skipLocked, onlyByLines = false, byPattern = false }: PickOptions = {},
): Entity | null {
  const isLeftOut = (entity: Entity) =>
    !!exclude?.has(entity.id) || (!!skipLocked && isLocked(index.doc, entity))
  if (!onlyByLines) {
    const found = pickAmong(index, p, tol, isLeftOut, false)
    return found ?? (byPattern ? patternAt(index, p, tol, isLeftOut) : null)
  }
  const pickFrom = (areLines: boolean) =>
    pickAmong(index, p, tol, (e) => LINES.has(e.type) !== areLines || isLeftOut(e), true)
  return pickFrom(true) ?? pickFrom(false)
}

function pickAmong(
  index: SpatialIndex,
  p: Point,
  tol: number,
  isLeftOut: (entity: Entity) => boolean,
  onlyByLines: boolean,
): Entity | null {
  const entries = index._query(around(p, tol))
  const equal = tol * EQUAL
  /** Among what is drawn over the entry `under`, if there is one. */
  const nearest = (reach: number, under = -1): [entry: number, distance: number] => {
    const near: [entry: number, distance: number][] = []
    let least = Infinity
    for (const entry of entries) {
      if (index.reachDistance(entry, p) > least + equal) continue
      if (under >= 0 && index.orderOf(entry) <= index.orderOf(under)) continue
      const entity = index.entityAt(entry)
      if (isLeftOut(entity)) continue
      const distance = distanceNear(index, entity, p, tol, onlyByLines)
      if (!(distance <= Math.min(reach, least + equal))) continue
      near.push([entry, distance])
      least = Math.min(least, distance)
    }
    let picked: [entry: number, distance: number] = [-1, Infinity]
    for (const found of near) {
      if (found[1] > least + equal) continue
      if (picked[0] < 0 || index.orderOf(found[0]) >= index.orderOf(picked[0])) picked = found
    }
    return picked
  }
  const [picked, distance] = nearest(tol)
  let topmost = picked
  const area = distance === 0 ? index.entityAt(picked) : null
  if (area && isFilled(area)) {
    // Within an area, a line on it would have to be hit exactly.
    const reach = Math.min(tol, distanceToOutline(index, area, p, around(p, tol)))
    const [over] = nearest(reach, picked)
    if (over >= 0) topmost = over
  }
  const entity = topmost < 0 ? null : index.entityAt(topmost)
  if (onlyByLines) return entity
  // The colour there may be that of a block, which hides what it lies over.
  const above = entries
    .filter((entry) => topmost < 0 || index.orderOf(entry) > index.orderOf(topmost))
    .sort((a, b) => index.orderOf(b) - index.orderOf(a))
    .map((entry) => index.entityAt(entry))
  return above.find((each) => !isLeftOut(each) && colours(index, each, p)) ?? entity
}

/** The topmost hatch, or block with one, that has a line of a pattern there. All that has an outline there comes first. */
function patternAt(
  index: SpatialIndex,
  p: Point,
  tol: number,
  isLeftOut: (entity: Entity) => boolean,
): Entity | null {
  const isOnLine = (e: Entity, at: Point, reach: number): boolean =>
    e.type === 'HATCH' &&
    fillsAt(e, at) &&
    hatchLines(e).some((family) => isOnFamily(family, at, reach))
  const isWithin = (e: Entity, at: Point, matrix: Matrix) => isOnLine(e, at, tol / matScale(matrix))
  const shows = (e: Entity) =>
    !isLeftOut(e) && (e.type === 'INSERT' ? holdsAt(index, e, p, isWithin) : isOnLine(e, p, tol))
  const [topmost = -1] = index
    ._query(around(p, tol))
    .filter((entry) => shows(index.entityAt(entry)))
    .sort((a, b) => index.orderOf(b) - index.orderOf(a))
  return topmost < 0 ? null : index.entityAt(topmost)
}

/** Whether an INSERT fills the place at `p`. */
function colours(index: SpatialIndex, e: Entity, p: Point): boolean {
  return e.type === 'INSERT' && holdsAt(index, e, p, isInArea)
}

/** Whether an area fills the place at `p`, which a hole in it doesn't. */
function isInArea(e: Entity, p: Point): boolean {
  if (isWide(e)) return bandsDistance(e, p, around(p, 0)) === 0
  if (e.type === 'HATCH') return e.solid && fillsAt(e, p)
  return e.type === 'SOLID' && tessellate(e).some((ring) => pointInPoly(p, ring))
}

function fillsAt(e: HatchEntity, p: Point): boolean {
  return fillsWithin(e, (loop) => pointInPoly(p, hatchLoopPoints(e.loops[loop], CLOSELY)))
}

function isFilled(e: Entity): boolean {
  return isFill(e) || isWide(e)
}

/** Whether it is a colour and no line. */
function isFill(e: Entity): boolean {
  return e.type === 'SOLID' || (e.type === 'HATCH' && e.solid)
}

type WidePolyline = PolylineEntity & { width: number }

function isWide(e: Entity): e is WidePolyline {
  return e.type === 'LWPOLYLINE' && e.width !== undefined && e.width > 0
}

/** The distance to an entity, as long as it is no more than `tol`; else that or anything larger. */
function distanceNear(
  index: SpatialIndex,
  e: Entity,
  p: Point,
  tol: number,
  onlyByLines: boolean,
): number {
  try {
    if (e.type === 'MTEXT') return frameDistance(mtextCorners(e, index.doc), p)
    const near = around(p, tol)
    if (onlyByLines && isFill(e)) return distanceToOutline(index, e, p, near)
    if (isLargeInsert(index, e)) return distanceToContent(index, e, p, tol)
    const texts = textsNear(index, e, near).map((frame) => frameDistance(frame, p))
    return Math.min(outlineDistance(index, e, p, near), ...texts)
  } catch {
    return Infinity
  }
}

function distanceToContent(index: SpatialIndex, e: InsertEntity, p: Point, tol: number): number {
  let least = Infinity
  const isHit = (distance: number) => {
    least = Math.min(least, distance)
    return least <= tol * EQUAL
  }
  showNear(index, e, around(p, tol), {
    line: (points) => isHit(distanceToLine(points, p)),
    text: (corners) => isHit(frameDistance(corners, p)),
  })
  return least
}

function distanceToLine(points: readonly Point[], p: Point): number {
  return points.reduce(
    (least, b, i) => Math.min(least, distToSegment(p, points[Math.max(0, i - 1)], b)),
    Infinity,
  )
}

function outlineDistance(index: SpatialIndex, e: Entity, p: Point, near: Box): number {
  if (isWide(e)) return bandsDistance(e, p, near)
  const lines = longLinesOf(e)
  const isKept = isComposite(e) || e.type === 'SPLINE'
  if (!lines && !isKept) return distanceToEntity(e, p, index.doc)
  if (lines && e.type === 'HATCH' && e.solid) {
    if (fillsWithin(e, (loop) => surrounds(lines[loop], p))) return 0
  }
  return distanceToOutline(index, e, p, near)
}

/** To the lines of the entity alone; that of a wide polyline runs along its middle. */
function distanceToOutline(index: SpatialIndex, e: Entity, p: Point, near: Box): number {
  const nearest = nearestOnPieces(piecesNear(index, e, near), p)
  return nearest ? dist(nearest, p) : Infinity
}

/** To a wide polyline as it is drawn; 0 inside. */
function bandsDistance(e: WidePolyline, p: Point, near: Box): number {
  const segments = segmentsNear(lineOf(e), widened(near, bandReach(e.width)))
  return segments.reduce(
    (least, i) => Math.min(least, bandDistance(e, i, e.width / 2, p)),
    Infinity,
  )
}

/** To one of its segments. */
function bandDistance(e: PolylineEntity, segment: number, half: number, p: Point): number {
  const [a, b] = segmentEnds(lineOf(e), segment)
  if (a.x === b.x && a.y === b.y) return dist(a, p)
  const prim = segmentPrim(a, b)
  if (prim.k === 'seg') return frameDistance(bandCorners(e, segment, half), p)
  const { c, r, a0, sweep } = prim
  const inner = Math.max(0, r - half)
  if (onArc(prim, p)) return Math.max(0, inner - dist(c, p), dist(c, p) - r - half)
  const ends = [a0, a0 + sweep].map((angle) =>
    distToSegment(p, polar(c, inner, angle), polar(c, r + half, angle)),
  )
  return Math.min(...ends)
}

/** 0 inside the frame, too. */
function frameDistance(frame: readonly Point[], p: Point): number {
  if (pointInPoly(p, frame)) return 0
  return Math.min(...frame.map((a, i) => distToSegment(p, a, frame[(i + 1) % frame.length])))
}

/** The ids of the entities within the box, or also of those it touches. */
export function selectInBox(
  index: SpatialIndex,
  given: Box,
  crossing: boolean,
  { skipLocked }: PickOptions = {},
): number[] {
  const box = normBox(given)
  const selected: number[] = []
  for (const entry of index._query(box)) {
    const entity = index.entityAt(entry)
    if (skipLocked && isLocked(index.doc, entity)) continue
    const isWithin = index.isInside(entry, box) || (!crossing && showsOnlyIn(index, entity, box))
    if (!isWithin && !crossing) continue
    const isTaken = isWithin || touchesBox(index, entry, box)
    if (isTaken) selected.push(entity.id)
  }
  return selected
}

/** Whether anything at all is to be seen in the box. */
export function showsAnythingIn(index: SpatialIndex, given: Box): boolean {
  const box = normBox(given)
  return index
    ._query(box)
    .some(
      (entry) =>
        index.isInside(entry, box) ||
        (AREAS.has(index.entityAt(entry).type) && index.touches(entry, box)) ||
        touchesBox(index, entry, box),
    )
}

function touchesBox(index: SpatialIndex, entry: number, box: Box): boolean {
  const entity = index.entityAt(entry)
  if (isLargeInsert(index, entity)) return contentTouchesBox(index, entity, box)
  return (
    (index.touches(entry, box) && geometryTouchesBox(entity, box, index.shown)) ||
    textsNear(index, entity, box).some((frame) => frameTouchesBox(frame, box))
  )
}

/** The box of an INSERT also holds what its block hides. */
function showsOnlyIn({ shown }: SpatialIndex, e: Entity, box: Box): boolean {
  if (e.type !== 'INSERT' || !shown.hidesPartOf(shown.seen(e).block)) return false
  const lines = outlinesOf(e, shown)
  return lines.length > 0 && lines.every((line) => line.every(({ x, y }) => holds(box, x, y)))
}

/** The box may be given in a turned frame: `near` is around it in the drawing's own. */
function contentTouchesBox(
  index: SpatialIndex,
  e: InsertEntity,
  box: Box,
  near = box,
  turned = (p: Point) => p,
): boolean {
  let touches = false
  showNear(index, e, near, {
    line: (points) => (touches ||= lineTouchesBox(points.map(turned), box)),
    text: (corners) => (touches ||= frameTouchesBox(corners.map(turned), box)),
  })
  return touches
}

function geometryTouchesBox(e: Entity, box: Box, shown: ShownContent): boolean {
  switch (e.type) {
    case 'TEXT':
    case 'MTEXT':
      return true
    case 'XLINE':
    case 'RAY':
      return passesThrough(e, box)
    default:
      return outlinesOf(e, shown).some((line) => lineTouchesBox(line, box))
  }
}

function passesThrough(
  { p, dir, type }: Pick<XlineEntity, 'p' | 'dir' | 'type'>,
  box: Box,
): boolean {
  return clipInfinite(p, dir, type === 'RAY', box) !== null
}

function outlinesOf(e: Entity, shown: ShownContent): Point[][] {
  try {
    return tessellate(shown.seen(e), shown.doc, CLOSELY).filter((line) => line.length)
  } catch {
    return []
  }
}

function lineTouchesBox(line: readonly Point[], box: Box): boolean {
  if (line.length === 1) return segmentHitsBox(line[0], line[0], box)
  for (let i = 1; i < line.length; i++) if (segmentHitsBox(line[i - 1], line[i], box)) return true
  return false
}

function frameTouchesBox(frame: readonly Point[], box: Box): boolean {
  const isAround = pointInPoly({ x: box.minx, y: box.miny }, frame)
  return isAround || lineTouchesBox([...frame, frame[0]], box)
}

/** Whether a part of the segment lies within the box. */
function segmentHitsBox(a: Point, b: Point, box: Box): boolean {
  const dx = b.x - a.x
  const dy = b.y - a.y
  let from = 0
  let to = 1
  const cut = (k: number, q: number): boolean => {
    if (k === 0) return q >= 0
    const t = q / k
    if (k < 0) from = Math.max(from, t)
    else to = Math.min(to, t)
    return from <= to
  }
  return (
    cut(-dx, a.x - box.minx) &&
    cut(dx, box.maxx - a.x) &&
    cut(-dy, a.y - box.miny) &&
    cut(dy, box.maxy - a.y)
  )
}

/** As `selectInBox`, for a box given in the frame that is turned by `rot`, the twist of the view. */
export function selectInTurnedBox(
  index: SpatialIndex,
  given: Box,
  rot: number,
  crossing: boolean,
  options: PickOptions = {},
): number[] {
  if (!rot) return selectInBox(index, given, crossing, options)
  const box = normBox(given)
  const cos = Math.cos(rot)
  const sin = Math.sin(rot)
  const turned = (p: Point): Point => ({ x: p.x * cos - p.y * sin, y: p.x * sin + p.y * cos })
  const back = (p: Point): Point => ({ x: p.x * cos + p.y * sin, y: p.y * cos - p.x * sin })
  const worldBox = boxOfPoints(cornersOf(box).map(back))!
  const selected: number[] = []
  for (const entry of index._query(worldBox)) {
    const entity = index.entityAt(entry)
    if (options.skipLocked && isLocked(index.doc, entity)) continue
    if (isLargeInsert(index, entity)) {
      if (crossing) {
        if (contentTouchesBox(index, entity, box, worldBox, turned)) selected.push(entity.id)
        continue
      }
      const { shown } = index
      if (!index.isInside(entry, worldBox) && !shown.hidesPartOf(shown.seen(entity).block)) continue
    }
    const showsText = (): boolean =>
      textsNear(index, entity, worldBox).some((frame) => frameTouchesBox(frame.map(turned), box))
    const isSelected =
      (index.touches(entry, worldBox) && isTaken(entity, index, box, turned, crossing)) ||
      (crossing && showsText())
    if (isSelected) selected.push(entity.id)
  }
  return selected
}

function isTaken(
  e: Entity,
  index: SpatialIndex,
  box: Box,
  turned: (p: Point) => Point,
  crossing: boolean,
): boolean {
  if (e.type === 'XLINE' || e.type === 'RAY') {
    const { p, dir, type } = e
    return crossing && passesThrough({ type, p: turned(p), dir: turned(dir) }, box)
  }
  const own = index.bboxOf(e)
  if (!own || own === INF_BOX) return false
  const corners = cornersOf(own).map(turned)
  const seen = boxOfPoints(corners)!
  if (boxInside(seen, box)) return true
  if (!boxesTouch(seen, box)) return false
  const isText = e.type === 'TEXT' || e.type === 'MTEXT'
  let lines = isText ? [] : outlinesOf(e, index.shown).map((line) => line.map(turned))
  if (!lines.length) lines = [[...corners, corners[0]]]
  const isWithin = lines.every((line) => line.every(({ x, y }) => holds(box, x, y)))
  return isWithin || (crossing && lines.some((line) => lineTouchesBox(line, box)))
}

function holds(box: Box, x: number, y: number): boolean {
  return x >= box.minx && x <= box.maxx && y >= box.miny && y <= box.maxy
}
