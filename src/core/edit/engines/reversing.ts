/** REVERSE: lines, polylines and splines run the other way and keep their shape. */
import { reversedCurve } from '../../geometry/curves/reversedCurve.ts'
import { codeOf } from '../../model/errors.ts'
import { notPossibleWith } from '../../model/refusedKinds.ts'
import type { Entity, Point, SplineEntity, Vertex } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import type { EditFailure } from '../refusals.ts'
import { clone, emptySet, unsupportedError } from './editSets.ts'

/** Shape and widths belong to segments, which start at the other of their vertices afterwards. */
export function reverseVertices(vertices: readonly Vertex[], closed = false): Vertex[] {
  const count = vertices.length
  return vertices.map((_vertex, k) => {
    const { sw: _start, ew: _end, ...vertex } = vertices[count - 1 - k]
    const isEnd = k === count - 1
    if (isEnd && !closed) return { ...vertex, bulge: 0 }
    const { bulge, sw, ew } = vertices[isEnd ? count - 1 : count - 2 - k]
    return Object.assign(
      { ...vertex, bulge: 0 - (bulge || 0) },
      ew !== undefined && { sw: ew },
      sw !== undefined && { ew: sw },
    )
  })
}

export function reverseEntity(e: Entity): Entity {
  const copy = clone(e)
  switch (copy.type) {
    case 'LINE':
      return { ...copy, p1: copy.p2, p2: copy.p1 }
    case 'ARC':
      // Always counter-clockwise: there is nothing to turn round.
      return copy
    case 'LWPOLYLINE':
      return { ...copy, vertices: reverseVertices(copy.vertices, copy.closed) }
    case 'SPLINE':
      return reverseSpline(copy)
    default:
      throw unsupportedError(`reverse of ${e.type}`, notPossibleWith(e.type))
  }
}

function reverseSpline(copy: SplineEntity): SplineEntity {
  const { startTan, endTan } = copy
  Object.assign(copy, reversedCurve(copy))
  const back = ({ x, y }: Point): Point => ({ x: 0 - x, y: 0 - y })
  delete copy.startTan
  delete copy.endTan
  if (endTan) copy.startTan = back(endTan)
  if (startTan) copy.endTan = back(startTan)
  return copy
}

/** Reverses what can be; `failed` says why the others can't. */
export function reverse(entities: readonly Entity[]): EditSet & { failed: EditFailure[] } {
  const change: Entity[] = []
  const failed: EditFailure[] = []
  for (const e of entities) {
    try {
      change.push(reverseEntity(e))
    } catch (error) {
      if (!codeOf(error)) throw error
      failed.push({ id: e.id, reason: (error as Error).message })
    }
  }
  return { ...emptySet(), change, failed }
}
