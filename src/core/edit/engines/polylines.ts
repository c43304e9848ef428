/** The simple edits of PEDIT: closing, widths, and the vertices one by one. */
import { dist, roundOff } from '../../geometry/matrix.ts'
import type { Entity, Point, PolylineEntity, Vertex } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { clone, emptySet, geometryError, NO_LENGTH, unsupportedError } from './editSets.ts'

export function asPolyline(e: Entity): PolylineEntity {
  if (e.type !== 'LWPOLYLINE') throw unsupportedError('not a polyline')
  return e
}

/** A last vertex, with no segment after it to shape. */
export function endVertex({ sw: _start, ew: _end, ...vertex }: Vertex): Vertex {
  return { ...vertex, bulge: 0 }
}

/** Forgets what a curve was made from. */
export function dropFrame(copy: PolylineEntity): void {
  delete copy.frame
  delete copy.frameKind
  delete copy.frameSegs
}

const changed = (copy: PolylineEntity): EditSet => ({ ...emptySet(), change: [copy] })

export function setClosed(e: Entity, closed: boolean): EditSet {
  const copy = clone(asPolyline(e))
  if (closed && copy.vertices.length < 2) {
    throw geometryError('a polyline needs two vertices to close')
  }
  const { vertices } = copy
  const last = vertices[vertices.length - 1]
  // It may end where it begins already; a side without length would only spoil that corner.
  const isDoubled = vertices.length > 2 && dist(vertices[0], last) <= NO_LENGTH + roundOff(last)
  if (closed && isDoubled) vertices.pop()
  return changed({ ...copy, closed })
}

/** One width for all segments. */
export function setWidth(e: Entity, width: number): EditSet {
  const copy = clone(asPolyline(e))
  checkWidth(width)
  for (const vertex of [...copy.vertices, ...(copy.frame ?? [])]) {
    delete vertex.sw
    delete vertex.ew
  }
  if (width > 0) copy.width = width
  else delete copy.width
  return changed(copy)
}

function checkWidth(width: number): void {
  if (!(width >= 0)) throw geometryError('width must be 0 or more')
}

/** A copy to change at these vertices; a curve is no longer the one that its frame makes. */
function editable(e: Entity, ...places: readonly number[]): PolylineEntity {
  const polyline = asPolyline(e)
  for (const i of places) {
    if (!(i in polyline.vertices)) throw geometryError(`no vertex ${i}`)
  }
  const copy = clone(polyline)
  dropFrame(copy)
  return copy
}

function needSegmentAfter({ vertices, closed }: PolylineEntity, i: number): void {
  if (!closed && i === vertices.length - 1) throw geometryError('no segment after the last vertex')
}

/** Puts a vertex after vertex `i`; the segment there becomes two straight ones. */
export function insertVertex(e: Entity, i: number, { x, y }: Point): EditSet {
  const copy = editable(e, i)
  const before = copy.vertices[i]
  before.bulge = 0
  const { sw, ew } = before
  const added = Object.assign(
    { x, y, bulge: 0 },
    sw !== undefined && { sw },
    ew !== undefined && { ew },
  )
  copy.vertices.splice(i + 1, 0, added)
  return changed(copy)
}

export function moveVertex(e: Entity, i: number, { x, y }: Point): EditSet {
  const copy = editable(e, i)
  Object.assign(copy.vertices[i], { x, y })
  return changed(copy)
}

/** Removes the segments between two vertices; a closed polyline opens at a single one. */
export function breakBetweenVertices(e: Entity, i: number, j: number): EditSet {
  const copy = editable(e, i, j)
  const { vertices, closed } = copy
  const a = Math.min(i, j)
  const b = Math.max(i, j)
  if (closed) {
    const ring = [...vertices.slice(b), ...vertices.slice(0, a), endVertex(vertices[a])]
    return changed({ ...copy, vertices: ring, closed: false })
  }

  const pieces = [[...vertices.slice(0, a), endVertex(vertices[a])], vertices.slice(b)]
  const kept = pieces.filter((piece) => piece.length > 1)
  if (!kept.length) throw geometryError('cannot break off the whole polyline')
  if (a === b && kept.length < 2) throw geometryError('cannot break a polyline at its end')
  const [first, second] = kept.map((piece) => ({ ...copy, vertices: piece }))
  const add = second ? [{ ...clone(second), id: 0 }] : []
  return { change: [first], remove: [], add }
}

/** One straight segment from the earlier vertex to the later, or that after a single one. */
export function straightenBetween(e: Entity, i: number, j: number): EditSet {
  const copy = editable(e, i, j)
  const a = Math.min(i, j)
  if (i === j) needSegmentAfter(copy, i)
  copy.vertices[a].bulge = 0
  copy.vertices.splice(a + 1, Math.max(0, Math.abs(i - j) - 1))
  return changed(copy)
}

/** The widths at the start and end of the segment after vertex `i`. */
export function setSegmentWidth(e: Entity, i: number, sw: number, ew = sw): EditSet {
  const copy = editable(e, i)
  checkWidth(sw)
  checkWidth(ew)
  needSegmentAfter(copy, i)
  Object.assign(copy.vertices[i], { sw, ew })
  return changed(copy)
}
