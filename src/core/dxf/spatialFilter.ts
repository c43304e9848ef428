/**
 * The stored form of an INSERT's clip boundary: the groups of a SPATIAL_FILTER object. Two transforms
 * follow the boundary there; the first leads from its coordinates into those of the block. Drawing
 * programs store the boundary as it was drawn, in the drawing. Here it already is in the block's
 * coordinates, and is written so, with transforms that change nothing.
 *
 * The object knows no hidden areas: a boundary is led around the block, and along the area on its way. Extended
 * data tells where the way around begins, so that the area is found again.
 */

import { longerSide, widened } from '../geometry/boxes.ts'
import { clipPolygon } from '../geometry/clip/clipPolygon.ts'
import { apply, boxOfPoints, dist, IDENTITY, unionBox } from '../geometry/matrix.ts'
import { signedLoopArea } from '../geometry/measure.ts'
import type { Box, InsertClip, InsertEntity, Matrix, Pair, Point } from '../model/types.ts'

/** The application whose extended data tells of a hidden area. */
export const HIDDEN_AREA = 'QUILLMERE_HIDDEN_AREA'

/** The groups of the object that stores the clip of `insert`; `content` is the box of what its block shows. */
export function spatialFilterTags(
  { clip }: Pick<InsertEntity, 'clip'>,
  content: Box | null = null,
): Pair[] {
  if (!clip) return []
  const way = clip.inverted ? wayAround(clipPolygon(clip), content) : null
  const pts = way?.boundary ?? clip.pts
  const tags: Pair[] = [
    [100, 'AcDbFilter'],
    [100, 'AcDbSpatialFilter'],
    [70, pts.length],
  ]
  for (const p of pts) tags.push([10, p.x], [20, p.y])
  tags.push([210, 0], [220, 0], [230, 1])
  tags.push([11, 0], [21, 0], [31, 0])
  tags.push([71, clip.enabled === false ? 0 : 1], [72, 0], [73, 0])
  for (const matrix of [IDENTITY, IDENTITY]) {
    for (const value of transformRows(matrix)) tags.push([40, value])
  }
  if (way) tags.push([1001, HIDDEN_AREA], [1071, way.start], [1070, clip.pts.length === 2 ? 1 : 0])
  return tags
}

/** The corners on the way around, back to where it left the area's outline. */
const WAY_CORNERS = 7

/**
 * Leaves the outline at its rightmost corner and comes back beside the way out: some programs refuse boundaries
 * that touch themselves.
 */
function wayAround(outline: readonly Point[], content: Box | null) {
  const area = boxOfPoints(outline)!
  const size = longerSide(area)
  const all = unionBox(area, content)!
  // Texts may be larger than their boxes, and what a missing reference shows isn't known at all.
  const { minx, miny, maxx, maxy } = widened(all, content ? longerSide(all) / 10 : 100 * size)
  const turn = signedLoopArea(outline.map((p) => ({ ...p, bulge: 0 }))) > 0 ? -1 : 1
  let start = 0
  outline.forEach(({ x, y }, i) => {
    const most = outline[start]
    if (x > most.x || (x === most.x && turn * (y - most.y) > 0)) start = i
  })
  const { x, y } = outline[start]
  const [first, last] = turn > 0 ? [maxy, miny] : [miny, maxy]
  const back = y - turn * size * 1e-6
  const way = [
    { x: maxx, y },
    { x: maxx, y: first },
    { x: minx, y: first },
    { x: minx, y: last },
    { x: maxx, y: last },
    { x: maxx, y: back },
    { x, y: back },
  ]
  return { start, boundary: [...outline.slice(0, start + 1), ...way, ...outline.slice(start + 1)] }
}

/** The outline that a boundary left at `start`; null when another program has drawn it anew. */
function withoutWay(pts: readonly Point[], start: number, isRectangle: boolean): Point[] | null {
  const end = start + WAY_CORNERS
  if (!pts[end] || pts[end].x !== pts[start].x) return null
  const outline = [...pts.slice(0, start + 1), ...pts.slice(end + 1)]
  return isRectangle ? [outline[0], outline[2]] : outline
}

/** An area that is hidden instead of shown, as newer programs store it for each other. */
export interface HiddenArea {
  outline: Point[]
  /** The boundary that leads around the area, for programs that know no hidden areas. */
  around: Point[]
}

export function hiddenAreaFromTags(tags: Iterable<readonly [number, string]>): HiddenArea {
  const area: HiddenArea = { outline: [], around: [] }
  let list: Point[] | null = null
  let x = 0
  for (const [code, text] of tags) {
    if (code === 102) {
      if (text === 'ACAD_INVERTEDCLIP_ROUNDTRIP') list = area.outline
      else list = text === 'ACAD_INVERTEDCLIP_ROUNDTRIP_COMPARE' ? area.around : null
    } else if (code === 10) x = numberOf(text)
    else if (code === 20) list?.push({ x, y: numberOf(text) })
  }
  return area
}

/**
 * The corners that a boundary around a hidden area lacks. It should go around the block, then along the
 * area's outline; round some outlines it is stored without that second half, and would hide nothing.
 */
function missingCorners(pts: readonly Point[], { outline, around }: HiddenArea): Point[] {
  const isCurrent =
    around.length === pts.length && around.every(({ x, y }, i) => x === pts[i].x && y === pts[i].y)
  if (!isCurrent || outline.length < 3) return []
  const end = pts[pts.length - 1]
  const isLacking = dist(end, outline[0]) < dist(end, outline[outline.length - 1])
  return isLacking ? outline.slice(1) : []
}

/**
 * The clip that a SPATIAL_FILTER object stores, or null when its boundary can't be used. Some programs
 * store a boundary in block coordinates beside a first transform that isn't meant for it: the boundary is
 * left as it stands when only so it lies where the block has something to clip.
 */
export function clipFromSpatialFilter(
  tags: Iterable<readonly [code: number, value: string | number]>,
  touchesBlock: (boundary: readonly Point[]) => boolean = () => true,
  hidden: HiddenArea | null = null,
): InsertClip | null {
  let pts: Point[] = []
  const transforms: number[] = []
  let reading = false
  let expected = 0
  let heldX: number | null = null
  let enabled = true
  let inverted = false
  let application: string | number = ''
  let wayStart = -1
  let isRectangle = false
  for (const [code, text] of tags) {
    if (code === 100) {
      reading = text === 'AcDbSpatialFilter'
      continue
    }
    if (!reading) continue
    if (code === 1001) application = text
    const value = numberOf(text)
    if (code === 70) expected = value
    else if (code === 10) heldX = value
    else if (code === 20 && heldX !== null) {
      pts.push({ x: heldX, y: value })
      heldX = null
    } else if (code === 71) enabled = value !== 0
    else if (code === 290) inverted = value !== 0
    else if (code === 40) transforms.push(value)
    else if (application === HIDDEN_AREA && code === 1071) wayStart = value
    else if (application === HIDDEN_AREA && code === 1070) isRectangle = value !== 0
  }
  if (pts.length < 2 || (expected !== 0 && expected !== pts.length)) return null
  if (hidden) pts.push(...missingCorners(pts, hidden))
  const outline = wayStart < 0 ? null : withoutWay(pts, wayStart, isRectangle)
  if (outline) {
    pts = outline
    inverted = true
  }
  const moved = transformed(pts, transforms.slice(-12))
  const inBlock = transformed(moved, transforms.slice(-24, -12))
  const isMeant = inBlock === moved || touchesBlock(inBlock) || !touchesBlock(moved)
  return { pts: isMeant ? inBlock : moved, enabled, inverted, showFrame: true }
}

/** The boundary mapped by a stored transform; the same list when that changes nothing. */
function transformed(pts: Point[], rows: readonly number[]): Point[] {
  if (rows.length < 12) return pts
  const matrix: Matrix = [rows[0], rows[4], rows[1], rows[5], rows[3], rows[7]]
  const difference = matrix.reduce((sum, value, i) => sum + Math.abs(value - IDENTITY[i]), 0)
  if (difference < 1e-12) return pts
  // Two points are a rectangle's corners, which say too little once it is turned.
  const isTurned = Math.abs(matrix[1]) + Math.abs(matrix[2]) > 1e-12
  const corners = isTurned ? clipPolygon({ pts }) : pts
  return corners.map((p) => apply(matrix, p))
}

function transformRows([a, b, c, d, e, f]: Matrix): number[] {
  return [a, c, 0, e, b, d, 0, f, 0, 0, 1, 0]
}

function numberOf(value: string | number): number {
  const number = typeof value === 'number' ? value : Number.parseFloat(value)
  return Number.isFinite(number) ? number : 0
}
