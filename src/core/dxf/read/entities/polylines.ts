/** Polylines and splines: records whose points repeat the same groups, so that their order counts. */
import { makeSpline } from '../../../model/entities.ts'
import type { PolylineEntity, SplineEntity, Vertex } from '../../../model/types.ts'
import type { Rec } from '../../records.ts'
import type { CommonProperties } from './commonProperties.ts'
import { coordinate, pointAt, pointsAt } from './points.ts'

/** POLYLINE flags. */
const CLOSED = 1
const MESH = 16 | 64
const RUNNING_PATTERN = 128
/** VERTEX flags. */
const FRAME_POINT = 16
const FACE = 128
const FACE_POINT = 64

function polyline(
  o: CommonProperties,
  vertices: Vertex[],
  flags: number,
  width: number,
): PolylineEntity {
  const entity: PolylineEntity = {
    id: 0,
    type: 'LWPOLYLINE',
    layer: o.layer,
    color: o.color,
    linetype: o.linetype,
    lineweight: o.lineweight,
    ltscale: o.ltscale,
    vertices,
    closed: (flags & CLOSED) !== 0,
  }
  if (flags & RUNNING_PATTERN) entity.runningPattern = true
  if (!(width > 0)) return entity
  if (vertices.every(({ sw }) => sw === undefined)) entity.width = width
  // One width for all and widths of their own exclude each other.
  else {
    for (const vertex of vertices) {
      vertex.sw ??= width
      vertex.ew ??= width
    }
  }
  return entity
}

/** A segment keeps widths of its own only where they differ from those of the whole polyline. */
function setWidths(vertex: Vertex, start: number, end: number, width: number): void {
  if (start === width && end === width) return
  vertex.sw = start
  vertex.ew = end
}

export function buildLwpolyline(rec: Rec, o: CommonProperties): PolylineEntity {
  const { tk, a, b } = rec
  const { codes } = tk
  let count = 0
  for (let i = a + 1; i < b; i++) if (codes[i] === 10) count++
  const vertices = new Array<Vertex>(count)
  let vertex: Vertex | null = null
  count = 0
  for (let i = a + 1; i < b; i++) {
    const code = codes[i]
    if (code === 10) {
      // The usual order, x then y, makes the vertex complete at once.
      const hasY = i + 1 < b && codes[i + 1] === 20
      vertex = tk.vertex(i, hasY ? i + 1 : -1)
      vertices[count++] = vertex
      if (hasY) i++
    } else if (vertex === null) continue
    else if (code === 42) vertex.bulge = coordinate(tk.num(i))
    else if (code === 20) vertex.y = coordinate(tk.num(i))
  }
  const width = Math.max(0, rec.num(43))
  if (rec.has(40) || rec.has(41)) readSegmentWidths(rec, vertices, width)
  return polyline(o, vertices, rec.int(70), width)
}

function readSegmentWidths(rec: Rec, vertices: Vertex[], width: number): void {
  const { tk, a, b } = rec
  let at = -1
  let start = width
  let end = width
  for (let i = a + 1; i <= b; i++) {
    const code = i < b ? tk.codes[i] : 10
    if (code === 10) {
      if (at >= 0) setWidths(vertices[at], start, end, width)
      at++
      start = width
      end = width
    } else if (code === 40) start = Math.max(0, coordinate(tk.num(i)))
    else if (code === 41) end = Math.max(0, coordinate(tk.num(i)))
  }
}

/** A POLYLINE with the VERTEX records after it; meshes can't be shown. */
export function buildPolyline(
  rec: Rec,
  verts: readonly Rec[],
  o: CommonProperties,
): PolylineEntity | null {
  const flags = rec.int(70)
  if (flags & MESH) return null
  const width = Math.max(0, rec.num(40))
  const endWidth = Math.max(0, rec.num(41, width))
  const vertices: Vertex[] = []
  for (const record of verts) {
    const kind = record.int(70)
    if (kind & FRAME_POINT || (kind & FACE && !(kind & FACE_POINT))) continue
    const vertex: Vertex = { x: record.num(10), y: record.num(20), bulge: record.num(42) }
    const start = Math.max(0, record.num(40, width))
    setWidths(vertex, start, Math.max(0, record.num(41, endWidth)), width)
    vertices.push(vertex)
  }
  if (!vertices.length) return null
  return polyline(o, vertices.slice(), flags, width)
}

export function buildSpline(rec: Rec, o: CommonProperties): SplineEntity {
  const ctrl = pointsAt(rec, 10)
  const knots = rec.allNum(40)
  const weights = rec.allNum(41)
  const weighted = weights.length > 0 && weights.length === ctrl.length
  return makeSpline({
    ...o,
    degree: rec.int(71, 3),
    ctrl,
    fit: pointsAt(rec, 11),
    // Without usable knots the curve runs evenly; with a broken one it would vanish.
    knots: knots.every(Number.isFinite) ? knots : [],
    weights: weighted && weights.every(Number.isFinite) ? weights : null,
    closed: (rec.int(70) & CLOSED) !== 0,
    startTan: rec.has(12) ? pointAt(rec, 12) : undefined,
    endTan: rec.has(13) ? pointAt(rec, 13) : undefined,
  })
}
