/**
 * Entities that a file stores in the coordinate system of their own plane, brought into the plan. The
 * plane is given by its normal; the arbitrary axis rule of DXF derives the axes from it.
 */
import { apply, applyVec, DEG, det } from '../../../geometry/matrix.ts'
import { cross, unit, type Vector } from '../../../geometry/spaceVectors.ts'
import { lineIfFlat, transformEntity } from '../../../geometry/transform.ts'
import { direction } from '../../../geometry/vectors.ts'
import { deepCopy } from '../../../model/document.ts'
import { codeOf } from '../../../model/errors.ts'
import type {
  EllipseEntity,
  Entity,
  InsertEntity,
  LineEntity,
  Matrix,
  Point,
  PolylineEntity,
  TextEntity,
  Vertex,
} from '../../../model/types.ts'
import type { Rec } from '../../records.ts'

/** DXF types stored in their own plane, with the group that holds its elevation. */
export const OCS_ELEVATION: ReadonlyMap<string, number> = new Map([
  ['LWPOLYLINE', 38],
  ['POLYLINE', 30],
  ['CIRCLE', 30],
  ['ARC', 30],
  ['TEXT', 30],
  ['ATTRIB', 30],
  ['ATTDEF', 30],
  ['INSERT', 30],
  ['ACAD_TABLE', 30],
  ['SOLID', 30],
  ['TRACE', 30],
  ['HATCH', 30],
  ['DIMENSION', 31],
  ['ARC_DIMENSION', 31],
  ['LARGE_RADIAL_DIMENSION', 31],
])

/** How much is left of a height that is seen from its edge. */
const EDGE = 1e-6

const HALIGN_MIRROR: Readonly<Record<number, number>> = { 0: 2, 2: 0 }

/** The axes of the record's plane in the world, or null when it is the plan. */
export function ocsAxes(rec: Rec): { ax: Vector; ay: Vector; n: Vector } | null {
  if (!rec.has(210) && !rec.has(220) && !rec.has(230)) return null
  const normal: Vector = [rec.num(210), rec.num(220), rec.num(230, 1)]
  const length = Math.hypot(...normal)
  if (!(length > 1e-12 && length < Infinity)) return null
  const n = unit(normal)
  if (Math.abs(n[0]) < 1e-12 && Math.abs(n[1]) < 1e-12 && n[2] > 0) return null
  const steep = Math.abs(n[0]) < 1 / 64 && Math.abs(n[1]) < 1 / 64
  const ax = unit(steep ? [n[2], 0, -n[0]] : [-n[1], n[0], 0])
  return { ax, ay: cross(n, ax), n }
}

/** From the record's plane at an elevation to the plan, or null when it is the plan. */
export function ocsMatrix(rec: Rec, elevation: number): Matrix | null {
  const axes = ocsAxes(rec)
  if (!axes) return null
  const { ax, ay, n } = axes
  return [ax[0], ax[1], ay[0], ay[1], n[0] * elevation, n[1] * elevation]
}

/** The direction of a vector in degrees, 0 to below 360. */
export function vectorDegrees(v: Point): number {
  const degrees = Math.atan2(v.y, v.x) / DEG
  return degrees < 0 ? (degrees + 360) % 360 : degrees + 0
}

/** Finite coordinates can still be too large to turn: null when the numbers ran over. */
function ifFinite<E extends Entity>(entity: E): E | null {
  return holdsFiniteNumbers(entity) ? entity : null
}

function holdsFiniteNumbers(value: unknown): boolean {
  if (typeof value === 'number') return Number.isFinite(value)
  if (typeof value !== 'object' || value === null) return true
  return Object.values(value).every(holdsFiniteNumbers)
}

/** How many points may still be made where curves become chords. */
export interface ChordBudget {
  chordsLeft: number
}

/** Chords of a full circle, and of the spline piece at one control point. */
const CIRCLE_CHORDS = 50
const SPLINE_CHORDS = 16

/** About how many chords the curves of an entity become when its plane isn't the plan. */
function chordsIn(entity: Entity): number {
  const bulged = (vertices: readonly Vertex[]) =>
    vertices.reduce(
      (sum, { bulge }) => sum + (Math.abs(Math.atan(bulge)) / Math.PI) * 2 * CIRCLE_CHORDS,
      0,
    )
  if (entity.type === 'LWPOLYLINE') return bulged(entity.vertices)
  if (entity.type !== 'HATCH') return 0
  let chords = 0
  for (const { pts, segs } of entity.loops) {
    if (pts) chords += bulged(pts)
    else {
      for (const edge of segs) {
        if (edge.type === 'spline') chords += edge.ctrl.length * SPLINE_CHORDS
        else if (edge.type !== 'line') chords += CIRCLE_CHORDS
      }
    }
  }
  return chords
}

/** An entity built from a record of a type in `OCS_ELEVATION`, in the plan; null when it can't be there. */
export function ocsToPlan(rec: Rec, entity: Entity, budget: ChordBudget): Entity | null {
  const m = ocsMatrix(rec, rec.num(OCS_ELEVATION.get(rec.type) ?? 30))
  if (!m) return entity
  budget.chordsLeft -= chordsIn(entity)
  if (budget.chordsLeft < 0) return null
  const placed = placeInPlan(entity, m)
  placed.id = entity.id
  // Other programs take a scale or a height of 0 for one that is missing, and show all of it.
  if (placed.type === 'INSERT') placed.sy ||= placed.sx * EDGE
  else if (placed.type === 'TEXT' && entity.type === 'TEXT') placed.height ||= entity.height * EDGE
  if (entity.type === 'HATCH' && placed.type === 'HATCH' && placed.pattern !== 'SOLID') {
    placed.angle = vectorDegrees(applyVec(m, direction(entity.angle * DEG)))
  }
  return ifFinite(placed)
}

function placeInPlan(entity: Entity, m: Matrix): Entity {
  if (entity.type === 'TEXT' && det(m) < 0) return textFromBehind(entity, m)
  if (entity.type === 'LWPOLYLINE') return polylineInPlan(entity, m)
  if (entity.type !== 'INSERT') return transformEntity(entity, m)
  try {
    return transformEntity(entity, m)
  } catch (error) {
    if (codeOf(error) !== 'SHEAR') throw error
    return insertNoShear(entity, m)
  }
}

/** With the widths of the file: seen from the side they would be 0, and lost with the next save. */
function polylineInPlan(polyline: PolylineEntity, m: Matrix): PolylineEntity {
  const placed = transformEntity(polyline, m) as PolylineEntity
  if (polyline.width) placed.width = polyline.width
  if (placed.vertices.length === polyline.vertices.length) {
    polyline.vertices.forEach(({ sw, ew }, i) => {
      if (sw !== undefined && ew !== undefined) Object.assign(placed.vertices[i], { sw, ew })
    })
  }
  return placed
}

/** The text over its mirrored footprint, its letters left readable. */
function textFromBehind(text: TextEntity, m: Matrix): TextEntity {
  const copy = deepCopy(text)
  const baseline = applyVec(m, direction(text.rot * DEG))
  copy.p = apply(m, text.p)
  copy.height = text.height * Math.sqrt(Math.abs(det(m)))
  copy.rot = vectorDegrees({ x: -baseline.x, y: -baseline.y })
  if (text.p2) {
    copy.p2 = copy.p
    copy.p = apply(m, text.p2)
  } else {
    copy.hAlign = HALIGN_MIRROR[text.hAlign] ?? text.hAlign
  }
  return copy
}

/** An INSERT under a map that would slant it: turned and scaled, the slant left out. */
function insertNoShear(insert: InsertEntity, m: Matrix): InsertEntity {
  const { sx = 1, sy = 1 } = insert
  const along = direction(insert.rot * DEG)
  const u = applyVec(m, { x: along.x * sx, y: along.y * sx })
  const v = applyVec(m, { x: -along.y * sy, y: along.x * sy })
  const width = Math.hypot(u.x, u.y)
  const height = Math.hypot(v.x, v.y)
  const copy = deepCopy(insert)
  copy.p = apply(m, insert.p)
  if (width < height * EDGE) {
    // Only its height is seen, as of a block that lies on its side in an upright plane.
    copy.sx = height * EDGE
    copy.sy = height
    copy.rot = vectorDegrees({ x: v.y, y: -v.x })
    return copy
  }
  copy.sx = width
  copy.sy = width === 0 ? 0 : (det(m) * sx * sy) / width
  copy.rot = vectorDegrees(u)
  return copy
}

/** An ELLIPSE is stored in the world, but its normal decides which way its parameter runs. */
export function ellipseToPlan(rec: Rec, ellipse: EllipseEntity): EllipseEntity | LineEntity | null {
  const axes = ocsAxes(rec)
  const major: Vector = [rec.num(11), rec.num(21), rec.num(31)]
  const length = Math.hypot(...major)
  if (!axes || !(length > 0 && length < Infinity)) return lineIfFlat(ellipse)
  const side = cross(axes.n, major)
  const flat: EllipseEntity = { ...ellipse, c: { x: 0, y: 0 }, major: { x: length, y: 0 } }
  const placed = transformEntity(flat, [
    major[0] / length,
    major[1] / length,
    side[0] / length,
    side[1] / length,
    ellipse.c.x,
    ellipse.c.y,
  ])
  return ifFinite(placed as EllipseEntity | LineEntity)
}
