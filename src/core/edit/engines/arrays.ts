/**
 * Arrays: copies of objects in a grid, around a centre or along a path. Each item is a copy of all the
 * objects; a clipped viewport finds its boundary among the copies of its own item.
 */
import { boxAround } from '../../geometry/bounds.ts'
import { boxDist, diagonal } from '../../geometry/boxes.ts'
import { type CurveByLength, polylineByLength } from '../../geometry/curves/arcLength.ts'
import {
  apply,
  compose,
  cornersOf,
  DEG,
  dist,
  rotation,
  translation,
} from '../../geometry/matrix.ts'
import { tessellate } from '../../geometry/tessellate.ts'
import type { Box, Document, Entity, InsertEntity, Matrix, Point } from '../../model/types.ts'
import { textFramesOf } from '../../pick/shownTexts.ts'
import type { EditSet } from '../editCommands.ts'
import { emptySet, geometryError, NO_LENGTH, placed, unsupportedError } from './editSets.ts'
import { curveOf, type DivisibleCurve } from './stations.ts'

export interface RectangularArray {
  rows?: number
  cols?: number
  rowSpacing: number
  colSpacing: number
  /** Degrees by which the grid is turned; the copies are not. */
  angle?: number
}

export interface PolarArray {
  center: Point
  /** With the originals. */
  count: number
  /** Degrees from the first item to the last, or a whole turn; positive counter-clockwise. */
  fillAngle?: number
  rotate?: boolean
  /** The point that travels around the centre when the copies aren't turned. */
  basePoint?: Point | null
  doc?: Document | null
}

/** A count, a spacing, or both. */
export interface PathSpacing {
  count?: number | null
  spacing?: number | null
}

export interface PathArray extends PathSpacing {
  /** Whether the copies turn with the path. */
  align?: boolean
  /** The point that comes to lie on the path. */
  basePoint?: Point | null
  doc?: Document | null
}

type ArraySet = EditSet & Required<Pick<EditSet, 'copies'>>

function copiesBy(entities: readonly Entity[], items: readonly Matrix[]): ArraySet {
  const set = emptySet()
  const copies = items.map((matrix) =>
    entities.map((e) => [e, Object.assign(placed(set, e, matrix), { id: 0 })] as const),
  )
  return { ...set, add: copies.flatMap((item) => item.map(([, copy]) => copy)), copies }
}

/** The originals are the first item and stay. */
export function arrayRect(entities: readonly Entity[], options: RectangularArray): ArraySet {
  const { rows = 1, cols = 1, rowSpacing, colSpacing, angle = 0 } = options
  const turn = rotation(angle * DEG)
  const items: Matrix[] = []
  for (let i = 0; i < rows; i++) {
    for (let j = 0; j < cols; j++) {
      if (!i && !j) continue
      const { x, y } = apply(turn, { x: j * colSpacing, y: i * rowSpacing })
      items.push(translation(x, y))
    }
  }
  return copiesBy(entities, items)
}

/** The originals are the first item and stay. */
export function arrayPolar(entities: readonly Entity[], options: PolarArray): ArraySet {
  const { center, count, fillAngle = 360, rotate = true } = options
  if (!(count >= 2)) throw geometryError('a polar array needs at least 2 items')
  const isWholeTurn = Math.abs(fillAngle) >= 360 - 1e-9
  const step = fillAngle / (isWholeTurn ? count : count - 1)
  const turns: Matrix[] = []
  for (let k = 1; k < count; k++) turns.push(rotation(k * step * DEG, center.x, center.y))
  if (rotate) return copiesBy(entities, turns)

  const base = options.basePoint ?? circlingPoint(entities, center, options.doc)
  const moves = turns.map((turn) => {
    const { x, y } = apply(turn, base)
    return translation(x - base.x, y - base.y)
  })
  return copiesBy(entities, moves)
}

/**
 * The point that follows the path or circle. A symbol alone lies there as it was placed: with a handle or a label,
 * its middle lies elsewhere. Of a centred text, only the middle is known exactly.
 */
function travelPoint(entities: readonly Entity[], doc: Document | null = null): Point {
  const box = boxAround(entities, doc)
  const [first, ...others] = entities
  const isPlaced = first?.type === 'INSERT' || (first?.type === 'MTEXT' && first.attach === 5)
  if (isPlaced && !others.length && !(box && isFarOff(first.p, box))) return first.p
  return middleOf(box)
}

const middleOf = (box: Box | null): Point =>
  box ? { x: (box.minx + box.maxx) / 2, y: (box.miny + box.maxy) / 2 } : { x: 0, y: 0 }

/** Many a block was made with its base point at 0,0, far from what it shows: its copies would land as far away. */
const isFarOff = (p: Point, box: Box): boolean => boxDist(box, p) > diagonal(box)

/**
 * As on a path, but a symbol goes by its middle when it was placed by a corner, from outside or on the centre: by such
 * a point, its copies would lie off the circle or on each other.
 */
function circlingPoint(
  entities: readonly Entity[],
  center: Point,
  doc: Document | null = null,
): Point {
  const [first, ...others] = entities
  const isAstray = first?.type === 'INSERT' && !others.length && goesAstray(first, center, doc)
  return isAstray ? middleOf(boxAround(entities, doc)) : travelPoint(entities, doc)
}

function goesAstray(symbol: InsertEntity, center: Point, doc: Document | null): boolean {
  // Upright: the box around a turned symbol has other corners.
  const box = boxAround([{ ...symbol, rot: 0 }], doc)
  if (!doc || !box) return false
  const { p } = symbol
  const near = 0.05 * diagonal(box)
  // The middle of a narrow end is no corner.
  const nearCorner = Math.min(near, (box.maxx - box.minx) / 4, (box.maxy - box.miny) / 4)
  return (
    // The box leaves out texts, and a number over a line is placed by the number.
    (boxDist(box, p) > near && !textFramesOf(symbol, doc).length) ||
    cornersOf(box).some((corner) => dist(corner, p) < nearCorner) ||
    dist(center, p) < near
  )
}

/** The originals go; all items are copies. */
export function arrayPath(entities: readonly Entity[], path: Entity, options: PathArray): ArraySet {
  const { align = true, doc = null } = options
  const { curve, count, spacing } = layOut(path, options, doc)
  const base = options.basePoint ?? travelPoint(entities, doc)
  const first = headingAt(curve, 0)
  const items: Matrix[] = []
  for (let k = 0; k < count; k++) {
    const s = Math.min(k * spacing, curve.len)
    const { p } = curve.at(s)
    const move = translation(p.x - base.x, p.y - base.y)
    const turn = rotation(headingAt(curve, s) - first, p.x, p.y)
    items.push(align ? compose(turn, move) : move)
  }
  return { ...copiesBy(entities, items), remove: entities.map(({ id }) => id) }
}

function headingAt(curve: CurveByLength, s: number): number {
  const { d } = curve.at(s)
  return Math.atan2(d.y, d.x)
}

/** How many items `arrayPath` would make, refusing what it refuses. */
export function pathItemCount(
  path: Entity,
  spacing: PathSpacing,
  doc: Document | null = null,
): number {
  return layOut(path, spacing, doc).count
}

/** A rounded spacing misses the end of the path by less than this share of itself. */
const ROUNDED = 0.1

interface PathLayout {
  curve: DivisibleCurve
  count: number
  spacing: number
}

function layOut(path: Entity, given: PathSpacing, doc: Document | null): PathLayout {
  const curve = pathCurve(path, doc)
  if (!(curve.len > NO_LENGTH)) throw geometryError('the path has no length')
  const spacing = given.spacing ?? null
  const count = given.count ?? null
  if (spacing !== null && !(spacing > NO_LENGTH)) throw geometryError('spacing must be > 0')
  if (count === null ? spacing === null : !(count >= 1)) {
    throw geometryError('give a count or a spacing')
  }
  if (spacing !== null) {
    const fitting = fittingCount(curve, spacing, count === null ? 1e-9 : ROUNDED)
    return { curve, spacing, count: Math.min(count ?? fitting, fitting) }
  }
  const items = count ?? 1
  const gaps = curve.closed ? items : items - 1
  return { curve, count: items, spacing: items > 1 ? curve.len / gaps : 0 }
}

/** `slack` is how much of a spacing the last item may lie past an open end, where it then stays. */
function fittingCount({ len, closed }: DivisibleCurve, spacing: number, slack: number): number {
  const gaps = len / spacing
  // Where a closed path ends, its first item lies already.
  return closed ? Math.max(1, Math.ceil(gaps - ROUNDED)) : Math.floor(gaps + slack) + 1
}

function pathCurve(path: Entity, doc: Document | null): DivisibleCurve {
  switch (path.type) {
    case 'LINE':
    case 'ARC':
    case 'CIRCLE':
    case 'ELLIPSE':
    case 'LWPOLYLINE':
    case 'SPLINE':
      return curveOf(path)
    default: {
      const [points = [], ...others] = outlinesOf(path, doc)
      // Of a block or reference, nobody knows here which line is meant.
      if (points.length < 2 || (path.type === 'INSERT' && others.length))
        throw unsupportedError(
          `path array along ${path.type}`,
          'the path must be a single line or curve. Draw one over it.',
        )
      const vertices = points.map(({ x, y }) => ({ x, y, bulge: 0 }))
      return polylineByLength({ vertices, closed: false })
    }
  }
}

function outlinesOf(path: Entity, doc: Document | null): Point[][] {
  try {
    return tessellate(path, doc)
  } catch {
    return []
  }
}
