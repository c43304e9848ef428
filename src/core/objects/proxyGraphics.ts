/**
 * The saved picture of an object that can't be read itself: a stream of drawing records, turned into
 * plain plan geometry. A damaged record is passed over; counts are checked before anything is made.
 */
import { det, EPS, isSimilarity } from '../geometry/matrix.ts'
import { cross, difference, dot, sum, times, unit, type Vector } from '../geometry/spaceVectors.ts'
import { decodeColor } from '../model/colors.ts'
import { BYBLOCK, BYLAYER } from '../model/document.ts'
import { makeArc, makeCircle, makePolyline, makeText } from '../model/entities.ts'
import { integerOf } from '../model/pairValues.ts'
import type {
  ArcEntity,
  CircleEntity,
  Color,
  Matrix,
  PolylineEntity,
  RawPair,
  TextEntity,
  Vertex,
} from '../model/types.ts'
import { Bits } from './bits.ts'
import { hexBytes } from './hexBytes.ts'

export type ProxyPart = PolylineEntity | CircleEntity | ArcEntity | TextEntity

export interface ProxyGraphicsOptions {
  /** The one-byte text records hold two-byte text. */
  unicode?: boolean
  /** The DWG version of the data, such as "AC1024". */
  version?: string
  /** Names by index, in the order of the file's tables. */
  layers?: readonly string[]
  linetypes?: readonly string[]
  /** The object's own properties. */
  layer?: string
  color?: Color
  linetype?: string
}

/** The most points in all the parts of one object. */
const MAX_POINTS = 200000
const MAX_COUNT = 1e6

const degrees = (radians: number): number => (radians * 180) / Math.PI

/** The first run of graphics bytes in a record; null when it has none. */
export function proxyGraphicsBytes(tags: readonly RawPair[]): Uint8Array | null {
  const start = tags.findIndex(
    ([code], i) => (code === 92 || code === 160) && tags[i + 1]?.[0] === 310,
  )
  if (start < 0) return null
  const count = integerOf(tags[start][1], 0)
  const chunks: string[] = []
  for (let i = start + 1; tags[i]?.[0] === 310; i++) chunks.push(tags[i][1].trim())
  const bytes = hexBytes(chunks, count > 0 ? count : Infinity)
  return bytes.length < 8 ? null : bytes
}

/** The data of one record; a read past its end throws. */
class RecordData {
  private readonly view: DataView
  position = 0

  constructor(bytes: Uint8Array) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  }

  get left(): number {
    return this.view.byteLength - this.position
  }

  int(): number {
    const value = this.view.getInt32(this.position, true)
    this.position += 4
    return value
  }

  double(): number {
    const value = this.view.getFloat64(this.position, true)
    this.position += 8
    return value
  }

  point(): Vector {
    return [this.double(), this.double(), this.double()]
  }

  /** Null when that many points don't fit. */
  points(count: number): Vector[] | null {
    if (count < 0 || count * 24 > this.left) return null
    return Array.from({ length: count }, () => this.point())
  }

  /** As many bytes as announced, or as there are. */
  bytes(count: number): Uint8Array {
    const length = Math.max(0, Math.min(count, this.left))
    const { buffer, byteOffset } = this.view
    const start = byteOffset + this.position
    this.position += length
    return new Uint8Array(buffer, start, length)
  }

  text(wide: boolean): string {
    const step = wide ? 2 : 1
    const start = this.position
    const next = () =>
      wide ? this.view.getUint16(this.position, true) : this.view.getUint8(this.position)
    while (next() !== 0) this.position += step
    const length = this.position - start
    this.position = start
    const bytes = this.bytes(length)
    this.position = (this.position + step + 3) & ~3
    return new TextDecoder(wide ? 'utf-16le' : 'windows-1252', { ignoreBOM: true }).decode(bytes)
  }
}

type Transform = readonly number[]
const MATRIX_SIZE = 128
const transformOf = (data: RecordData): Transform => Array.from({ length: 16 }, () => data.double())
const IDENTITY: Transform = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]

function composed(outer: Transform, inner: Transform): Transform {
  return IDENTITY.map((_, i) => {
    const row = i & ~3
    const column = i & 3
    let value = 0
    for (let k = 0; k < 4; k++) value += outer[row + k] * inner[4 * k + column]
    return value
  })
}

/** The record types that name a layer or a linetype by its number. */
export const LAYER_RECORD = 16
export const LINETYPE_RECORD = 18
const TRANSFORM_RECORD = 29

/** Where the data of each record begins and ends. */
export function* graphicsRecords(
  bytes: Uint8Array,
): Generator<{ type: number; start: number; end: number }, void, void> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const last = Math.min(bytes.length, view.getUint32(0, true) || bytes.length)
  for (let offset = 8; offset + 8 <= last; ) {
    const end = offset + view.getUint32(offset, true)
    if (end < offset + 8 || end > bytes.length) break
    yield { type: view.getUint32(offset + 4, true), start: offset + 8, end }
    offset = end
  }
}

/** How the graphics of a block reference place its block, when it lies flat. */
export function placementOf(bytes: Uint8Array): Matrix | null {
  const { value: first } = graphicsRecords(bytes).next()
  if (first?.type !== TRANSFORM_RECORD || first.end - first.start < MATRIX_SIZE) return null
  const m = transformOf(new RecordData(bytes.subarray(first.start, first.end)))
  const placement: Matrix = [m[0], m[4], m[1], m[5], m[3], m[7]]
  const isFlat = [m[2], m[6], m[8], m[9]].every((part) => Math.abs(part) < EPS)
  const isWhole = placement.every(Number.isFinite) && Math.abs(det(placement)) > 0
  return isFlat && isWhole && isSimilarity(placement) ? placement : null
}

/** The graphics as plain entities with id 0. */
export function parseProxyGraphics(
  bytes: Uint8Array,
  options: ProxyGraphicsOptions = {},
): ProxyPart[] {
  const reader = new GraphicsReader(options)
  for (const { type, start, end } of graphicsRecords(bytes)) {
    if (reader.isFull) break
    try {
      reader.read(type, new RecordData(bytes.subarray(start, end)))
    } catch (error) {
      // Short data and bad bit codes; the parts made so far stay.
      if (!(error instanceof RangeError)) throw error
    }
  }
  return reader.parts
}

class GraphicsReader {
  readonly parts: ProxyPart[] = []
  isFull = false
  private pointCount = 0
  private readonly options: ProxyGraphicsOptions
  private look: {
    layer: string
    color: Color
    linetype: string
    lineweight: number
    ltscale: number
  }
  private transform = IDENTITY
  private readonly saved: Transform[] = []

  constructor(options: ProxyGraphicsOptions) {
    this.options = options
    const { layer = '0', color = 256, linetype = 'BYLAYER' } = options
    this.look = { layer, color, linetype, lineweight: -1, ltscale: 1 }
  }

  read(type: number, data: RecordData): void {
    switch (type) {
      case 2:
        this.addCurve(data.point(), data.double(), data.point(), null, 2 * Math.PI)
        break
      case 3:
      case 5:
        this.addCurveThrough(data.point(), data.point(), data.point(), type === 3)
        break
      case 4: {
        const [center, radius, normal] = [data.point(), data.double(), data.point()]
        const start = data.point()
        const sweep = Math.min(Math.abs(data.double()), 2 * Math.PI)
        this.addCurve(center, radius, normal, start, sweep)
        break
      }
      case 6:
      case 7:
      case 32:
        this.addPolyline(data.points(data.int()), type === 7)
        break
      case 8:
        this.addMesh(data)
        break
      case 9:
        this.addShell(data)
        break
      case 10:
      case 36:
        this.addText(data, type === 36, false)
        break
      case 11:
      case 38:
        this.addText(data, type === 38, true)
        break
      case TRANSFORM_RECORD:
      case 30:
        this.saved.push(this.transform)
        if (data.left >= MATRIX_SIZE) {
          this.transform = composed(this.transform, transformOf(data))
        }
        break
      case 31:
        this.transform = this.saved.pop() ?? this.transform
        break
      case 33:
        this.addLightPolyline(data)
        break
      default:
        this.readLook(type, data)
    }
  }

  private readLook(type: number, data: RecordData): void {
    const { look, options } = this
    if (type === 14) look.color = data.int() || (options.color ?? 256)
    else if (type === LAYER_RECORD) look.layer = options.layers?.[data.int()] ?? look.layer
    else if (type === LINETYPE_RECORD) {
      const index = data.int()
      if (index === 32767) look.linetype = 'BYLAYER'
      else if (index === 32766) look.linetype = options.linetype ?? 'BYLAYER'
      else look.linetype = options.linetypes?.[index] ?? look.linetype
    } else if (type === 22) {
      const color = decodeColor(data.int())
      if (color !== null) look.color = color === BYBLOCK ? (options.color ?? BYLAYER) : color
    } else if (type === 23) {
      const weight = data.int()
      look.lineweight = weight >= 0 ? weight / 100 : weight
    } else if (type === 24) look.ltscale = data.double()
  }

  private add(part: ProxyPart): void {
    part.ltscale = this.look.ltscale
    if (this.isFull || !isFinitePart(part)) return
    this.pointCount += part.type === 'LWPOLYLINE' ? part.vertices.length : 1
    if (this.pointCount > MAX_POINTS) this.isFull = true
    else this.parts.push(part)
  }

  private placed([x, y, z]: Vector): Vector {
    const m = this.transform
    return [
      m[0] * x + m[1] * y + m[2] * z + m[3],
      m[4] * x + m[5] * y + m[6] * z + m[7],
      m[8] * x + m[9] * y + m[10] * z + m[11],
    ]
  }

  private turned([x, y, z]: Vector): Vector {
    const m = this.transform
    return [
      m[0] * x + m[1] * y + m[2] * z,
      m[4] * x + m[5] * y + m[6] * z,
      m[8] * x + m[9] * y + m[10] * z,
    ]
  }

  private addPolyline(points: readonly Vector[] | null, closed: boolean): void {
    if (!points || points.length < 2) return
    const vertices = points.map((point) => {
      const [x, y] = this.placed(point)
      return { x, y }
    })
    this.add(makePolyline(vertices, closed, this.look))
  }

  private addMesh(data: RecordData): void {
    const rows = data.int()
    const columns = data.int()
    if (rows < 1 || columns < 1) return
    const points = data.points(rows * columns)
    if (!points) return
    for (let row = 0; row < rows; row++) {
      this.addPolyline(points.slice(row * columns, (row + 1) * columns), false)
    }
    if (rows < 2) return
    for (let column = 0; column < columns; column++) {
      this.addPolyline(
        Array.from({ length: rows }, (_, row) => points[row * columns + column]),
        false,
      )
    }
  }

  private addShell(data: RecordData): void {
    const points = data.points(data.int())
    if (!points) return
    const length = data.int()
    if (length < 0 || length * 4 > data.left) return
    for (let read = 0; read < length; ) {
      const count = Math.min(Math.abs(data.int()), length - ++read)
      const face: Vector[] = []
      for (let i = 0; i < count; i++, read++) {
        const point = points[data.int()]
        if (point) face.push(point)
      }
      this.addPolyline(face, true)
    }
  }

  private addLightPolyline(data: RecordData): void {
    const { pts, closed } = lwpolylinePoints(data.bytes(data.int()), this.options.version ?? '')
    if (pts.length < 2) return
    const m = this.transform
    const side = m[0] * m[5] - m[1] * m[4] < 0 ? -1 : 1
    const vertices = pts.map((point) => {
      const [x, y] = this.placed([point.x, point.y, 0])
      return { x, y, bulge: point.bulge * side }
    })
    this.add(makePolyline(vertices, closed, this.look))
  }

  private addText(data: RecordData, wide: boolean, secondForm: boolean): void {
    const [position, normal, direction] = [data.point(), data.point(), data.point()]
    const isWide = wide || !!this.options.unicode
    let text = secondForm ? data.text(isWide) : ''
    if (secondForm) data.position += 8
    const [height, widthFactor, oblique] = [data.double(), data.double(), data.double()]
    if (!secondForm) text = data.text(isWide)
    const baseline = this.turned(direction)
    const up = this.turned(times(cross(unit(normal), unit(direction)), height))
    const size = Math.hypot(up[0], up[1])
    if (!text || !(size > 0)) return
    const [x, y] = this.placed(position)
    const options = {
      ...this.look,
      rot: degrees(Math.atan2(baseline[1], baseline[0])),
      widthFactor: widthFactor || 1,
      oblique: degrees(oblique),
    }
    this.add(makeText({ x, y }, size, text, options))
  }

  private addCurveThrough(p1: Vector, p2: Vector, p3: Vector, isCircle: boolean): void {
    const a = difference(p2, p1)
    const b = difference(p3, p1)
    const normal = cross(a, b)
    const square = dot(normal, normal)
    if (square < 1e-24) {
      this.addPolyline([p1, p3], false)
      return
    }
    const towards = sum(times(cross(normal, a), dot(b, b)), times(cross(b, normal), dot(a, a)))
    const center = sum(p1, times(towards, 1 / (2 * square)))
    const start = difference(p1, center)
    const radius = Math.hypot(...start)
    const axis = unit(normal)
    if (isCircle) {
      this.addCurve(center, radius, axis, null, 2 * Math.PI)
      return
    }
    const end = difference(p3, center)
    const sweep = Math.atan2(dot(cross(start, end), axis), dot(start, end))
    this.addCurve(center, radius, axis, start, sweep > 0 ? sweep : sweep + 2 * Math.PI)
  }

  private addCurve(
    center: Vector,
    radius: number,
    normal: Vector,
    start: Vector | null,
    sweep: number,
  ): void {
    const u = times(unit(start ?? arbitraryAxis(normal)), radius)
    const v = cross(unit(normal), u)
    const U = this.turned(u)
    const V = this.turned(v)
    const planRadius = Math.hypot(U[0], U[1])
    const tolerance = 1e-9 * Math.max(planRadius, 1e-12)
    const staysRound =
      Math.abs(U[2]) < tolerance &&
      Math.abs(V[2]) < tolerance &&
      Math.abs(planRadius - Math.hypot(V[0], V[1])) < 1000 * tolerance &&
      Math.abs(U[0] * V[0] + U[1] * V[1]) < 1000 * tolerance * planRadius
    if (!staysRound) {
      const segments = Math.max(8, Math.ceil((48 * sweep) / (2 * Math.PI)))
      if (!Number.isFinite(segments)) return
      const points = Array.from({ length: segments + 1 }, (_, i) => {
        const t = (sweep * i) / segments
        return sum(center, sum(times(u, Math.cos(t)), times(v, Math.sin(t))))
      })
      this.addPolyline(points, false)
      return
    }
    const [x, y] = this.placed(center)
    if (sweep >= 2 * Math.PI - 1e-12) {
      this.add(makeCircle({ x, y }, planRadius, this.look))
      return
    }
    const from = degrees(Math.atan2(U[1], U[0]))
    const turn = degrees(sweep)
    const isCounterClockwise = U[0] * V[1] - U[1] * V[0] > 0
    const [a0, a1] = isCounterClockwise ? [from, from + turn] : [from - turn, from]
    this.add(makeArc({ x, y }, planRadius, a0, a1, this.look))
  }
}

function arbitraryAxis(normal: Vector): Vector {
  const isNearlyUpright = Math.abs(normal[0]) < 1 / 64 && Math.abs(normal[1]) < 1 / 64
  return cross(isNearlyUpright ? [0, 1, 0] : [0, 0, 1], normal)
}

function isFinitePart(value: unknown): boolean {
  if (typeof value === 'number') return Number.isFinite(value)
  return typeof value !== 'object' || value === null || Object.values(value).every(isFinitePart)
}

/** Decodes a lightweight polyline as DWG files store it. */
export function lwpolylinePoints(
  bytes: Uint8Array,
  version: string,
): { pts: Vertex[]; closed: boolean } {
  const bits = new Bits(bytes)
  const flags = bits.bs()
  // Constant width, elevation, thickness and normal.
  for (const flag of [4, 8, 2]) if (flags & flag) bits.bd()
  if (flags & 1 && !bits.b()) for (let i = 0; i < 3; i++) bits.bd()
  const count = bits.bl()
  const bulgeCount = flags & 16 ? bits.bl() : 0
  const idCount = version >= 'AC1024' && flags & 1024 ? bits.bl() : 0
  const widthCount = flags & 32 ? bits.bl() : 0
  if (Math.max(count, bulgeCount, idCount, widthCount) > MAX_COUNT) {
    throw new RangeError('More points than a polyline can have.')
  }
  const pts: Vertex[] = []
  for (let i = 0; i < count; i++) {
    const before = pts[i - 1]
    const x = before ? bits.dd(before.x) : bits.rd()
    const y = before ? bits.dd(before.y) : bits.rd()
    pts.push({ x, y, bulge: 0 })
  }
  for (let i = 0; i < bulgeCount; i++) {
    const bulge = bits.bd()
    if (i < count) pts[i].bulge = bulge
  }
  return { pts, closed: (flags & 512) !== 0 }
}
