/**
 * BREAK: an object is cut in two at a point, or loses the part between two points. Whatever can be broken
 * is seen as a course out of which pieces are copied.
 */
import { nurbsOf } from '../../geometry/curves/nurbs.ts'
import { normAngle, TAU } from '../../geometry/matrix.ts'
import { ellipseFull } from '../../geometry/polylineParams.ts'
import { angleOf } from '../../geometry/vectors.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type { CircleEntity, Entity, Point } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { arcCourse, type Course, lineCourse, polylineCourse, splineCourse } from './courses.ts'
import {
  emptySet,
  geometryError,
  like,
  NO_ANGLE,
  storedAngle,
  unsupportedError,
} from './editSets.ts'

/** Cuts the object in two at the point; what is closed opens there. */
export function breakAt(e: Entity, p: Point): EditSet {
  if (e.type === 'CIRCLE') throw geometryError('a circle cannot be broken at a single point')
  const course = courseOf(e)
  const { length, closed, placeOf, piece } = course
  const at = placeOf(p)
  if (closed) return replaced(e, [piece(at, at + length)])
  if (!(at > least(e, course) && at < length - least(e, course))) {
    throw geometryError('break point is at or beyond an end')
  }
  return replaced(e, [piece(0, at), piece(at, length)])
}

/** Removes the part between the points; of something closed, the part that runs from `p1` on to `p2`. */
export function breakBetween(e: Entity, p1: Point, p2: Point): EditSet {
  if (e.type === 'CIRCLE') return breakCircle(e, p1, p2)
  const course = courseOf(e)
  const { length, closed, placeOf, piece } = course
  const first = placeOf(p1)
  const second = placeOf(p2)
  if (closed) {
    const end = first <= second ? first + length : first
    return replaced(e, end - second > least(e, course) ? [piece(second, end)] : [])
  }
  const a = Math.min(first, second)
  const b = Math.max(first, second)
  const kept: Entity[] = []
  if (a > least(e, course)) kept.push(piece(0, a))
  if (b < length - least(e, course)) kept.push(piece(b, length))
  return replaced(e, kept)
}

/** As `breakAt`, but nothing closed is opened. */
export function breakAtPoint(e: Entity, p: Point): EditSet {
  if (e.type === 'CIRCLE' || (e.type === 'ELLIPSE' && ellipseFull(e))) {
    throw geometryError('Arc cannot be full 360 degrees.')
  }
  if ((e.type === 'LWPOLYLINE' || e.type === 'SPLINE') && e.closed) {
    throw geometryError('Cannot break a closed object at a single point.')
  }
  return breakAt(e, p)
}

/** The pieces in place of the entity, the first with its id. */
function replaced(e: Entity, [first, ...others]: readonly Entity[]): EditSet {
  if (!first) return { ...emptySet(), remove: [e.id] }
  const add = others.map((piece) => Object.assign(piece, { id: 0 }))
  return { change: [Object.assign(first, { id: e.id })], remove: [], add }
}

function courseOf(e: Entity): Course {
  switch (e.type) {
    case 'LINE':
      return lineCourse(e)
    case 'ARC':
      return arcCourse(e)
    case 'LWPOLYLINE':
      return polylineCourse(e)
    case 'SPLINE': {
      const curve = nurbsOf(e)
      if (!curve) throw unsupportedError('break of a spline without control points')
      return splineCourse(e, curve)
    }
    default:
      throw unsupportedError(`break of ${e.type}`, notPossibleWith(e.type))
  }
}

/** A piece that spans no more is none. */
const least = (e: Entity, { length }: Course): number =>
  e.type === 'SPLINE' ? 1e-9 * length : 1e-9

function breakCircle(e: CircleEntity, p1: Point, p2: Point): EditSet {
  const a1 = angleOf(e.c, p1)
  const a2 = angleOf(e.c, p2)
  const between = normAngle(a2 - a1)
  if (between < NO_ANGLE || TAU - between < NO_ANGLE) {
    throw geometryError('the two break points coincide')
  }
  const arc = like(e, 'ARC', { c: { ...e.c }, r: e.r, a0: storedAngle(a2), a1: storedAngle(a1) })
  return replaced(e, [arc])
}
