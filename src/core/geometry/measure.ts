/**
 * What the measuring commands say: units and their labels, numbers as people read them, areas and
 * perimeters of closed shapes with their arcs taken exactly.
 */
import type { Box, Entity, HatchLoop, Point } from '../model/types.ts'
import { around, boxesTouch, widened } from './boxes.ts'
import { area2, clipRingConvex } from './clip/clipPolygon.ts'
import { hatchLoopVertices } from './curvePoints.ts'
import { integral } from './curves/integral.ts'
import { nurbsOf } from './curves/nurbs.ts'
import { derivsAt, domain, type NurbsCurve, pointAt } from './curves/nurbsCurve.ts'
import { fillingLoops } from './hatch/filledPlaces.ts'
import { distToSegment, pointInPoly } from './intersect.ts'
import { boxOfPoints, DEG, dist, mid, TAU } from './matrix.ts'
import { MOST_DECIMALS, toPlaces } from './rounding.ts'
import { cross, minus } from './vectors.ts'

/** $INSUNITS code, name and short label. */
export const INSUNITS: readonly (readonly [code: number, name: string, label: string])[] = [
  [0, 'Unitless', ''],
  [1, 'Inches', 'in'],
  [2, 'Feet', 'ft'],
  [3, 'Miles', 'mi'],
  [4, 'Millimetres', 'mm'],
  [5, 'Centimetres', 'cm'],
  [6, 'Metres', 'm'],
  [7, 'Kilometres', 'km'],
  [8, 'Microinches', 'µin'],
  [9, 'Mils', 'mil'],
  [10, 'Yards', 'yd'],
  [11, 'Angstroms', 'Å'],
  [12, 'Nanometres', 'nm'],
  [13, 'Microns', 'µm'],
  [14, 'Decimetres', 'dm'],
  [15, 'Decametres', 'dam'],
  [16, 'Hectometres', 'hm'],
  [17, 'Gigametres', 'Gm'],
  [18, 'Astronomical units', 'AU'],
  [19, 'Light years', 'ly'],
  [20, 'Parsecs', 'pc'],
  [21, 'US survey feet', 'ft'],
  [22, 'US survey inches', 'in'],
  [23, 'US survey yards', 'yd'],
  [24, 'US survey miles', 'mi'],
]

export function unitLabel(insunits: number): string {
  return INSUNITS.find(([code]) => code === insunits)?.[2] ?? ''
}

/** The decimals that a drawing asks for ($LUPREC), or 4. */
export function lengthPrecision(luprec: unknown): number {
  const decimals = Number(luprec)
  const isPrecision = Number.isInteger(luprec) && decimals >= 0 && decimals <= MOST_DECIMALS
  return isPrecision ? decimals : 4
}

/** A number without trailing zeros. */
export function formatNumber(value: number, precision: unknown = 4): string {
  const text = toPlaces(value, lengthPrecision(precision))
  const short = text.replace(/(\.\d*?)0+$/, '$1').replace(/\.$/, '')
  return short === '-0' ? '0' : short
}

/** A length with its unit, or with `power` 2 an area. */
export function formatLength(
  value: number,
  precision: unknown,
  insunits: number,
  power = 1,
): string {
  const label = unitLabel(insunits)
  const number = formatNumber(value, precision)
  return label ? `${number} ${label}${power === 2 ? '²' : ''}` : number
}

export interface Measure {
  area: number
  perimeter: number
}

type BulgeVertex = Point & { bulge?: number }

/** The area between a chord and the arc that a bulge makes of it, positive for a counter-clockwise arc. */
function bulgeArea(chord: number, bulge: number): number {
  const sweep = 4 * Math.atan(bulge)
  // On flat arcs the radius grows without bound and the difference below loses its digits.
  if (Math.abs(sweep) < 1e-3) return ((chord * chord * sweep) / 12) * (1 + (sweep * sweep) / 30)
  const radius = chord / (2 * Math.sin(sweep / 2))
  return (radius * radius * (sweep - Math.sin(sweep))) / 2
}

/** The signed area of a closed loop, positive counter-clockwise; good far from the origin too. */
export function signedLoopArea(vertices: readonly BulgeVertex[]): number {
  if (!vertices.length) return 0
  const { x, y } = vertices[0]
  let area = 0
  for (let i = 0; i < vertices.length; i++) {
    const [p, q] = [vertices[i], vertices[(i + 1) % vertices.length]]
    area += ((p.x - x) * (q.y - y) - (q.x - x) * (p.y - y)) / 2
    if (p.bulge) area += bulgeArea(dist(p, q), p.bulge)
  }
  return area
}

/** The length of the polyline segment from `p` to `q`, along its arc if it is one. */
export function segmentLength(p: BulgeVertex, q: Point): number {
  const chord = dist(p, q)
  if (!p.bulge) return chord
  const angle = 4 * Math.atan(Math.abs(p.bulge))
  return angle > 1e-9 ? (chord * angle) / (2 * Math.sin(angle / 2)) : chord
}

export function loopMeasure(vertices: readonly BulgeVertex[]): Measure {
  let perimeter = 0
  for (let i = 0; i < vertices.length; i++) {
    perimeter += segmentLength(vertices[i], vertices[(i + 1) % vertices.length])
  }
  return { area: Math.abs(signedLoopArea(vertices)), perimeter }
}

/** A gap this small beside the whole outline is none: the area doesn't depend on it. */
const NO_GAP = 1e-6

/** The loop of a closed outline. Many end on their first corner instead of being flagged closed. */
export function closedLoop<Corner extends BulgeVertex>(
  vertices: readonly Corner[],
  isFlagged: boolean,
): readonly Corner[] | null {
  if (isFlagged) return vertices
  if (vertices.length < 3) return null
  const gap = dist(vertices[0], vertices[vertices.length - 1])
  return gap <= NO_GAP * loopMeasure(vertices).perimeter ? vertices.slice(0, -1) : null
}

const ARC_PARTS = 16

/** A loop as a polygon, fine enough to tell what lies inside what. */
function loopPolygon(vertices: readonly BulgeVertex[]): Point[] {
  const points: Point[] = []
  for (let i = 0; i < vertices.length; i++) {
    const [p, q] = [vertices[i], vertices[(i + 1) % vertices.length]]
    points.push({ x: p.x, y: p.y })
    if (!p.bulge) continue
    const sweep = 4 * Math.atan(p.bulge)
    for (let part = 1; part < ARC_PARTS; part++) {
      // The chord to a point of the arc, turned and shortened from the whole chord.
      const done = part / ARC_PARTS
      const turn = (-sweep * (1 - done)) / 2
      const length = Math.sin((sweep * done) / 2) / Math.sin(sweep / 2)
      const [cos, sin] = [Math.cos(turn) * length, Math.sin(turn) * length]
      const [dx, dy] = [q.x - p.x, q.y - p.y]
      points.push({ x: p.x + dx * cos - dy * sin, y: p.y + dx * sin + dy * cos })
    }
  }
  return points
}

interface MeasuredLoop extends Measure {
  isTextBox: boolean
  polygon: readonly Point[]
  box: Box
}

export interface HatchMeasure extends Measure {
  /** How many loops were measured. */
  loops: number
}

/** A hatch by even-odd nesting, without what the boxes of its texts keep free. */
export function hatchMeasure(loops: readonly HatchLoop[]): HatchMeasure | null {
  const measured: MeasuredLoop[] = []
  for (const loop of loops) {
    const vertices = hatchLoopVertices(loop)
    const polygon = loopPolygon(vertices)
    const box = boxOfPoints(polygon)
    if (!box || polygon.length < 3) continue
    measured.push({ ...loopMeasure(vertices), polygon, box, isTextBox: loop.textBox === true })
  }
  if (!measured.length) return null

  const bounds = boxOfPoints(
    measured.flatMap(({ box }) => [
      { x: box.minx, y: box.miny },
      { x: box.maxx, y: box.maxy },
    ]),
  )!
  const size = Math.hypot(bounds.maxx - bounds.minx, bounds.maxy - bounds.miny)
  const farthest = Math.max(...Object.values(bounds).map(Math.abs))
  const tolerance = Math.max(1e-9 * size, 1e-14 * farthest, 1e-12)

  const filling = measured.filter(({ isTextBox }) => !isTextBox)
  const loopsNear = loopsByPlace(filling, tolerance)
  const result = { area: 0, perimeter: 0, loops: measured.length }
  const signs = new Map<MeasuredLoop, number>()
  for (const loop of filling) {
    const othersNear = (p: Point) => [...loopsNear(around(p, 0))].filter((other) => other !== loop)
    const point = pointOff(loop.polygon, othersNear, tolerance)
    const depth = othersNear(point).filter(({ polygon }) => pointInPoly(point, polygon)).length
    const sign = depth % 2 ? -1 : 1
    signs.set(loop, sign)
    result.area += sign * loop.area
  }
  for (const { isTextBox, polygon, box, perimeter } of measured) {
    result.perimeter += perimeter
    if (!isTextBox) continue
    for (const loop of loopsNear(box)) {
      const shared = Math.abs(area2(clipRingConvex(loop.polygon, polygon))) / 2
      result.area -= signs.get(loop)! * shared
    }
  }
  return result
}

type LoopsNear = (place: Box) => Iterable<MeasuredLoop>

/** Finds the loops whose box touches another: a hatch can have tens of thousands of them. */
function loopsByPlace(loops: readonly MeasuredLoop[], tolerance: number): LoopsNear {
  // In strips with as many loops each, however unevenly they lie.
  const perStrip = Math.ceil(Math.sqrt(loops.length))
  const lowest = Float64Array.from(loops, ({ box }) => box.miny).sort()
  const borders = lowest.filter((_, i) => i > 0 && i % perStrip === 0)
  const stripAt = (y: number) => {
    const strip = borders.findIndex((border) => y < border)
    return strip < 0 ? borders.length : strip
  }
  const strips = Array.from({ length: borders.length + 1 }, (): MeasuredLoop[] => [])
  for (const loop of loops) {
    const last = stripAt(loop.box.maxy + tolerance)
    for (let i = stripAt(loop.box.miny - tolerance); i <= last; i++) strips[i].push(loop)
  }
  return (place) => {
    const wanted = widened(place, tolerance)
    const found = new Set<MeasuredLoop>()
    const last = stripAt(place.maxy)
    for (let i = stripAt(place.miny); i <= last; i++) {
      for (const loop of strips[i]) if (boxesTouch(loop.box, wanted)) found.add(loop)
    }
    return found
  }
}

/** A point of the outline that lies on no other loop, so that it tells inside from outside. */
function pointOff(
  polygon: readonly Point[],
  othersNear: (p: Point) => MeasuredLoop[],
  tolerance: number,
): Point {
  const isOnAny = (point: Point) =>
    othersNear(point).some((other) =>
      other.polygon.some(
        (p, i) =>
          distToSegment(point, p, other.polygon[(i + 1) % other.polygon.length]) <= tolerance,
      ),
    )
  const middles = polygon.map((p, i) => mid(p, polygon[(i + 1) % polygon.length]))
  return (
    polygon.find((point) => !isOnAny(point)) ??
    middles.find((point) => !isOnAny(point)) ??
    polygon[0]
  )
}

function outlineMeasure(vertices: readonly BulgeVertex[], isFlagged: boolean): Measure | null {
  const loop = closedLoop(vertices, isFlagged)
  const measure = loop && loopMeasure(loop)
  // A line there and back is no outline.
  return isFlagged || measure?.area ? measure : null
}

/** A span between two knots is measured in so many parts: sharp turns and weights make it uneven. */
const SPAN_PARTS = 16

/** A closed curve by its integrals. Points fine enough to look at would tell its area too small by the fourth digit. */
function curveMeasure(curve: NurbsCurve): Measure {
  const { p: degree, P, U } = curve
  const [t0, t1] = domain(curve)
  const start = pointAt(curve, t0)
  const swept = (t: number): number => {
    const { p, d1 } = derivsAt(curve, t)
    return cross(minus(p, start), d1) / 2
  }
  const speed = (t: number): number => {
    const { x, y } = derivsAt(curve, t).d1
    return Math.hypot(x, y)
  }
  let area = 0
  let perimeter = dist(pointAt(curve, t1, true), start)
  for (let k = degree; k < P.length; k++) {
    const length = (U[k + 1] - U[k]) / SPAN_PARTS
    for (let part = 0; length > 0 && part < SPAN_PARTS; part++) {
      const from = U[k] + part * length
      area += integral(swept, from, from + length)
      perimeter += integral(speed, from, from + length)
    }
  }
  return { area: Math.abs(area), perimeter }
}

/** The measure of a closed entity, or null. `points` is the outline of a SPLINE. */
export function entityMeasure(
  e: Entity,
  points: readonly Point[] | null = null,
): Measure | HatchMeasure | null {
  switch (e.type) {
    case 'CIRCLE':
      return { area: Math.PI * e.r * e.r, perimeter: TAU * e.r }
    case 'LWPOLYLINE':
      return outlineMeasure(e.vertices, e.closed)
    case 'ELLIPSE': {
      const sweep = Math.abs((e.a1 ?? TAU) - (e.a0 ?? 0))
      if (Math.abs(sweep - TAU) > 1e-9) return null
      const a = Math.hypot(e.major.x, e.major.y)
      const b = a * e.ratio
      const h = ((a - b) / (a + b)) ** 2
      const perimeter = Math.PI * (a + b) * (1 + (3 * h) / (10 + Math.sqrt(4 - 3 * h)))
      return { area: Math.PI * a * b, perimeter }
    }
    case 'HATCH':
      return hatchMeasure(e.loops.filter(fillingLoops(e)))
    case 'SPLINE': {
      const outline = points && points.length > 2 ? outlineMeasure(points, e.closed) : null
      const curve = outline && nurbsOf(e)
      return curve ? curveMeasure(curve) : outline
    }
    case 'LINE':
    case 'XLINE':
    case 'RAY':
    case 'ARC':
    case 'TEXT':
    case 'MTEXT':
    case 'POINT':
    case 'SOLID':
    case '3DFACE':
    case 'INSERT':
    case 'DIMENSION':
    case 'LEADER':
    case 'MLEADER':
    case 'MLINE':
    case 'IMAGE':
    case 'WIPEOUT':
    case 'OLE2FRAME':
    case 'VIEWPORT':
    case 'PROXY':
      return null
    default:
      return e satisfies never
  }
}

/** The angle in degrees, 0 to 180, between the rays from `vertex` to two points. */
export function angleAt(vertex: Point, p1: Point, p2: Point): number {
  const first = Math.atan2(p1.y - vertex.y, p1.x - vertex.x)
  const second = Math.atan2(p2.y - vertex.y, p2.x - vertex.x)
  const angle = Math.abs((second - first) / DEG) % 360
  return angle > 180 ? 360 - angle : angle
}

/** Whether a drawing said to be in millimetres lies where survey coordinates in metres lie. */
export function looksLikeMapMetres(insunits: number, extents: Box | null): boolean {
  if (insunits !== 4 || !extents) return false
  const { minx, miny, maxx, maxy } = extents
  if (![minx, miny, maxx, maxy].every(Number.isFinite)) return false
  const [left, right, bottom, top] = [minx, maxx, miny, maxy].map(Math.abs)
  const far = Math.max(left, right, bottom, top)
  const near = Math.max(Math.min(left, right), Math.min(bottom, top))
  const span = Math.max(maxx - minx, maxy - miny)
  return near > 1e5 && far <= 1e7 && span > 0 && near >= 10 * span
}
