/** What the Properties panel tells about one object, and which of its measures can be typed. */
import {
  type AngleBase,
  angleFromWorld,
  angleToWorld,
  bearing,
} from '../../src/core/geometry/coordinates.ts'
import { plineLength } from '../../src/core/geometry/listing.ts'
import { dist, LEAST_RATIO } from '../../src/core/geometry/matrix.ts'
import { toPlaces } from '../../src/core/geometry/rounding.ts'
import { symbolName } from '../../src/core/model/names.ts'
import type { Document, EllipseEntity, Entity, Point } from '../../src/core/model/types.ts'
import { inHeight, lettersHeight } from '../../src/core/text/lettersHeight.ts'

type Fact = readonly [label: string, text: string]

/** A measured value, as precise as its size deserves. */
function factNumber(value: number): string {
  const size = Math.abs(value)
  if (size > 0 && size < 1e-6) return value.toPrecision(4)
  const text =
    size >= 100 ? toPlaces(value, 2) : size >= 1 ? toPlaces(value, 3) : value.toPrecision(4)
  return String(Number(text))
}

export function fieldNumber(value: number): string {
  return String(Number(value.toFixed(6)))
}

const place = ({ x, y }: Point) => `${factNumber(x)}, ${factNumber(y)}`

export function describe(e: Entity, doc?: Document): Fact[] {
  switch (e.type) {
    case 'LINE':
      return [
        ['Length', factNumber(dist(e.p1, e.p2))],
        ['Angle', `${factNumber(bearing(e.p1, e.p2, doc?.header))}°`],
      ]
    case 'CIRCLE':
      return [
        ['Circumference', factNumber(2 * Math.PI * e.r)],
        ['Area', factNumber(Math.PI * e.r ** 2)],
      ]
    case 'LWPOLYLINE':
      return [
        ['Vertices', String(e.vertices.length)],
        ['Closed', e.closed ? 'yes' : 'no'],
        ['Length', factNumber(plineLength(e.vertices, e.closed))],
      ]
    case 'INSERT': {
      const table: Fact[] = e.table ? [['Table', 'read-only (edit cell text in AutoCAD)']] : []
      return [
        ...table,
        ['Block', symbolName(e.block, doc?.blocks)],
        ['Position', place(e.p)],
        ['Scale', `${factNumber(e.sx)} × ${factNumber(e.sy)}`],
        ['Rotation', `${factNumber(e.rot)}°`],
      ]
    }
    case 'TEXT':
    case 'MTEXT':
      return [['Position', place(e.p)]]
    case 'HATCH':
      return [
        ['Pattern', e.pattern],
        ['Loops', String(e.loops.length)],
      ]
    case 'XLINE':
    case 'RAY':
    case 'ARC':
    case 'ELLIPSE':
    case 'SPLINE':
    case 'POINT':
    case 'SOLID':
    case '3DFACE':
    case 'DIMENSION':
    case 'LEADER':
    case 'MLEADER':
    case 'MLINE':
    case 'IMAGE':
    case 'WIPEOUT':
    case 'OLE2FRAME':
    case 'VIEWPORT':
    case 'PROXY':
      return []
    default:
      return e satisfies never
  }
}

export interface Measure {
  label: string
  value: number
  /** What the object becomes with a new value; null when it can't have that one. */
  change(value: number): Partial<Entity> | null
}

function measure<E extends Entity>(
  label: string,
  value: number,
  change: (value: number) => Partial<E>,
  accepts: (value: number) => boolean = () => true,
): Measure {
  const checked = (typed: number) => (accepts(typed) ? (change(typed) as Partial<Entity>) : null)
  return { label, value, change: checked }
}

const aboveZero = (value: number) => value > 0
const notZero = (value: number) => value !== 0

function coordinates(name: string, p: Point, change: (moved: Point) => Partial<Entity>): Measure[] {
  return [
    measure(`${name} X`, p.x, (x) => change({ ...p, x })),
    measure(`${name} Y`, p.y, (y) => change({ ...p, y })),
  ]
}

const rotation = ({ rot: now = 0 }: { rot?: number }): Measure =>
  measure('Rotation', now, (rot) => ({ rot }))

/** A direction that an object keeps as a world angle, typed and shown as the drawing counts angles. */
function direction<E extends Entity>(
  label: string,
  angle: number,
  header: AngleBase,
  change: (angle: number) => Partial<E>,
): Measure {
  // Nothing to count anew: the angle stays as it was written.
  if (!header?.angbase && header?.angdir !== 1) return measure(label, angle, change)
  const toWorld = (typed: number) => change(angleToWorld(typed, header))
  return measure(label, angleFromWorld(angle, header), toWorld)
}

/** The measures of an object; those of a polyline are of one vertex. `header` is that of its drawing. */
export function measuresOf(e: Entity, vertex: number, header?: AngleBase): Measure[] {
  switch (e.type) {
    case 'LINE':
      return [
        ...coordinates('Start', e.p1, (p1) => ({ p1 })),
        ...coordinates('End', e.p2, (p2) => ({ p2 })),
      ]
    case 'CIRCLE':
      return [
        ...coordinates('Center', e.c, (c) => ({ c })),
        measure('Radius', e.r, (r) => ({ r }), aboveZero),
        measure(
          'Diameter',
          2 * e.r,
          (typed) => ({ r: typed / 2 }),
          (typed) => typed / 2 > 0,
        ),
      ]
    case 'ARC':
      return [
        ...coordinates('Center', e.c, (c) => ({ c })),
        measure('Radius', e.r, (r) => ({ r }), aboveZero),
        direction('Start angle', e.a0, header, (a0) => ({ a0 })),
        direction('End angle', e.a1, header, (a1) => ({ a1 })),
      ]
    case 'ELLIPSE':
      return [
        ...coordinates('Center', e.c, (c) => ({ c })),
        majorRadius(e),
        measure(
          'Ratio',
          e.ratio,
          (ratio) => ({ ratio }),
          (ratio) => ratio >= LEAST_RATIO && ratio <= 1,
        ),
      ]
    case 'INSERT':
      return [
        ...coordinates('Position', e.p, (p) => ({ p })),
        measure('Scale X', e.sx ?? 1, (sx) => ({ sx }), notZero),
        measure('Scale Y', e.sy ?? 1, (sy) => ({ sy }), notZero),
        rotation(e),
      ]
    case 'TEXT':
      return [measure('Height', e.height, (height) => ({ height }), aboveZero), rotation(e)]
    case 'MTEXT':
      return [
        measure('Height', lettersHeight(e), (height) => inHeight(e, height), aboveZero),
        rotation(e),
      ]
    case 'LWPOLYLINE': {
      const { vertices } = e
      const shown = vertices[vertex]
      if (!shown) return []
      return coordinates('Vertex', shown, (moved) => ({
        vertices: vertices.map((other) => (other === shown ? { ...shown, ...moved } : other)),
      }))
    }
    case 'XLINE':
    case 'RAY':
    case 'SPLINE':
    case 'POINT':
    case 'SOLID':
    case '3DFACE':
    case 'HATCH':
    case 'DIMENSION':
    case 'LEADER':
    case 'MLEADER':
    case 'MLINE':
    case 'IMAGE':
    case 'WIPEOUT':
    case 'OLE2FRAME':
    case 'VIEWPORT':
    case 'PROXY':
      return []
    default:
      return e satisfies never
  }
}

function majorRadius({ major }: EllipseEntity): Measure {
  const length = Math.hypot(major.x, major.y)
  // Without a direction there is nothing to lengthen.
  const canBecome = (radius: number) => radius > 0 && Number.isFinite(radius / length)
  const scaled = (radius: number) => ({
    major: { x: major.x * (radius / length), y: major.y * (radius / length) },
  })
  return measure('Major radius', length, scaled, canBecome)
}
