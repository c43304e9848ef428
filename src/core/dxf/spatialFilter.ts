/**
 * The stored form of an INSERT's clip boundary: the groups of a SPATIAL_FILTER object. Two transforms
 * follow the boundary there; the first leads from its coordinates into those of the block. Drawing
 * programs store the boundary as it was drawn, in the drawing. Here it already is in the block's
 * coordinates, and is written so, with transforms that change nothing.
 *
 * The object knows no hidden areas: the boundary leads around the block, and along the area on its way. Programs
 * that do know them store the area for each other in a record beside the filter.
 */
import { longerSide, widened } from '../geometry/boxes.ts'
import { area2, clipPolygon } from '../geometry/clip/clipPolygon.ts'
import { apply, boxOfPoints, IDENTITY, unionBox } from '../geometry/matrix.ts'
import type { Box, InsertClip, Matrix, Pair, Point } from '../model/types.ts'

/** An area that is hidden instead of shown. */
export interface HiddenArea {
  outline: Point[]
  /** The boundary that leads around the area, by which a record is known to belong to it still. */
  around: Point[]
}

const OUTLINE = 'ACAD_INVERTEDCLIP_ROUNDTRIP'
const AROUND = 'ACAD_INVERTEDCLIP_ROUNDTRIP_COMPARE'

/** The groups of the object that stores a clip; `boundary` is what it says to the programs that read only that. */
export function spatialFilterTags(
  { enabled, pts }: InsertClip,
  boundary: readonly Point[] = pts,
): Pair[] {
  const tags: Pair[] = [
    [100, 'AcDbFilter'],
    [100, 'AcDbSpatialFilter'],
    [70, boundary.length],
  ]
  for (const p of boundary) tags.push([10, p.x], [20, p.y])
  tags.push([210, 0], [220, 0], [230, 1])
  tags.push([11, 0], [21, 0], [31, 0])
  tags.push([71, enabled === false ? 0 : 1], [72, 0], [73, 0])
  for (const matrix of [IDENTITY, IDENTITY]) {
    for (const value of transformRows(matrix)) tags.push([40, value])
  }
  return tags
}

/** What an inverted clip hides; `content` is the box of what its block shows, if known. */
export function hiddenArea(clip: InsertClip, content: Box | null): HiddenArea {
  const outline = clipPolygon(clip)
  return { outline, around: boundaryAround(outline, beyond(outline, content)) }
}

/** Texts may be larger than their boxes, and what a missing reference shows isn't known at all. */
function beyond(outline: readonly Point[], content: Box | null): Box {
  const all = unionBox(boxOfPoints(outline), content)!
  return widened(all, longerSide(all) * (content ? 0.1 : 100))
}

/**
 * A boundary that shows what lies within a box, but not the area of an outline in it. It leaves the outline at its
 * rightmost corner and comes back beside the way out: some programs refuse boundaries that touch themselves.
 */
export function boundaryAround(
  outline: readonly Point[],
  { minx, miny, maxx, maxy }: Box,
): Point[] {
  const size = longerSide(boxOfPoints(outline)!)
  const turn = area2(outline) > 0 ? -1 : 1
  let start = 0
  outline.forEach(({ x, y }, i) => {
    const most = outline[start]
    if (x > most.x || (x === most.x && turn * (y - most.y) > 0)) start = i
  })
  const { x, y } = outline[start]
  const [first, last] = turn > 0 ? [maxy, miny] : [miny, maxy]
  const back = y - turn * size * 1e-6
  return [
    ...outline.slice(0, start + 1),
    { x: maxx, y },
    { x: maxx, y: first },
    { x: minx, y: first },
    { x: minx, y: last },
    { x: maxx, y: last },
    { x: maxx, y: back },
    { x, y: back },
    ...outline.slice(start + 1),
  ]
}

export function hiddenAreaTags({ outline, around }: HiddenArea): Pair[] {
  const corners = (points: readonly Point[]) =>
    points.flatMap(({ x, y }): Pair[] => [
      [10, x],
      [20, y],
      [30, 0],
    ])
  return [[102, OUTLINE], ...corners(outline), [102, AROUND], ...corners(around)]
}

export function hiddenAreaFromTags(tags: Iterable<readonly [number, string]>): HiddenArea {
  const area: HiddenArea = { outline: [], around: [] }
  let list: Point[] | null = null
  let x = 0
  for (const [code, text] of tags) {
    if (code === 102) {
      if (text === OUTLINE) list = area.outline
      else list = text === AROUND ? area.around : null
    } else if (code === 10) x = numberOf(text)
    else if (code === 20) list?.push({ x, y: numberOf(text) })
  }
  return area
}

/** Whether the record still tells of this boundary, which a program that doesn't know it may have changed. */
function isAround(boundary: readonly Point[], { outline, around }: HiddenArea): boolean {
  return (
    outline.length >= 2 &&
    around.length === boundary.length &&
    around.every(({ x, y }, i) => x === boundary[i].x && y === boundary[i].y)
  )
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
  for (const [code, text] of tags) {
    if (code === 100) {
      reading = text === 'AcDbSpatialFilter'
      continue
    }
    if (!reading) continue
    const value = numberOf(text)
    if (code === 70) expected = value
    else if (code === 10) heldX = value
    else if (code === 20 && heldX !== null) {
      pts.push({ x: heldX, y: value })
      heldX = null
    } else if (code === 71) enabled = value !== 0
    else if (code === 290) inverted = value !== 0
    else if (code === 40) transforms.push(value)
  }
  if (pts.length < 2 || (expected !== 0 && expected !== pts.length)) return null
  const isHidden = hidden !== null && isAround(pts, hidden)
  if (isHidden) {
    pts = hidden.outline
    inverted = true
  }
  const moved = transformed(pts, transforms.slice(-12))
  const inBlock = transformed(moved, transforms.slice(-24, -12))
  const isMeant = inBlock === moved || isHidden || touchesBlock(inBlock) || !touchesBlock(moved)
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
