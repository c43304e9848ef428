/** What tells an object apart wherever it was moved: two drawings are aligned by what has the same signature. */
import { DEG, dist, inTurn, TAU } from '../../geometry/matrix.ts'
import type { Steps } from '../../model/steps.ts'
import type { Entity, Matrix, Point } from '../../model/types.ts'

/** An object as it can be found again: by what it is, how it is turned, and where. */
export interface Signature {
  /** What stays the same however the object is turned. */
  k: string
  /** How it is turned, in degrees; null for what looks the same or is read whatever its turn. */
  turn: number | null
  /** A line is the same from both ends. */
  isLine?: boolean
  x: number
  y: number
  /** What its vote counts: a long line says more than a short one, and 0 is no vote. */
  w: number
}

/** Damaged coordinates beyond this would make every sum and cell meaningless. */
const FARTHEST = 1e15

export const isSanePlace = (x: number, y: number): boolean =>
  Math.abs(x) <= FARTHEST && Math.abs(y) <= FARTHEST

/** Cosine and sine, exact for quarter turns. */
export function turnBy(degrees: number): readonly [cos: number, sin: number] {
  switch (inTurn(degrees)) {
    case 0:
      return [1, 0]
    case 90:
      return [0, 1]
    case 180:
      return [-1, 0]
    case 270:
      return [0, -1]
    default:
      return [Math.cos(degrees * DEG), Math.sin(degrees * DEG)]
  }
}

export const wholeDegrees = (degrees: number): number => inTurn(Math.round(degrees))

/** The rotation of a matrix in degrees, from 0 up to 360. */
export function rotationOf(m: Matrix): number {
  const degrees = inTurn(Math.atan2(m[1], m[0]) / DEG)
  return 360 - degrees < 1e-9 ? 0 : degrees
}

/** Where an entity of any kind lies: a point that moves and turns with it. */
export function placeOf(e: Entity): Point | undefined {
  if ('p1' in e) return e.p1
  if ('c' in e) return e.c
  if ('p' in e) return e.p ?? undefined
  if ('vertices' in e) return e.vertices[0]
  if ('pts' in e) return e.pts[0]
  switch (e.type) {
    case 'SPLINE':
      return e.ctrl[0] ?? e.fit[0]
    case 'HATCH': {
      const [loop] = e.loops
      const edge = loop?.segs?.[0]
      if (!edge) return loop?.pts?.[0]
      if (edge.type === 'line') return edge.p1
      return edge.type === 'spline' ? (edge.ctrl[0] ?? edge.fit[0]) : edge.c
    }
    case 'MLEADER':
      return e.textP
    case 'MLINE':
      return e.start
    case 'PROXY':
      return e.parts[0] && placeOf(e.parts[0])
    default:
      return e satisfies never
  }
}

/**
 * The signature of an entity, its lengths rounded to `q`. What can't be told from others of its kind has no
 * vote; it still shows whether a move puts it where one of its kind lies.
 */
export function alignFeature(e: Entity, q: number, longLine: number): Signature | null {
  const bin = (length: number) => Math.round(length / q)
  const ofItsKind = (): Signature | null => {
    const place = placeOf(e)
    return place ? { ...at(e.type, place), w: 0 } : null
  }
  const at = (k: string, { x, y }: Point, turn: number | null = null): Signature => ({
    k,
    turn,
    x,
    y,
    w: 1,
  })
  switch (e.type) {
    case 'LINE': {
      const dx = e.p2.x - e.p1.x
      const dy = e.p2.y - e.p1.y
      const length = Math.sqrt(dx * dx + dy * dy)
      if (!(length >= q)) {
        const middle = { x: (e.p1.x + e.p2.x) / 2, y: (e.p1.y + e.p2.y) / 2 }
        return { ...at(e.type, middle), w: 0 }
      }
      return {
        k: `L|${bin(length)}`,
        turn: Math.atan2(dy, dx) / DEG,
        isLine: true,
        x: (e.p1.x + e.p2.x) / 2,
        y: (e.p1.y + e.p2.y) / 2,
        w: Math.min(4, 1 + length / longLine),
      }
    }
    case 'CIRCLE':
      return at(`C|${bin(e.r)}`, e.c)
    case 'ARC':
      return at(`A|${bin(e.r)}|${wholeDegrees(e.a1 - e.a0)}`, e.c, e.a0)
    case 'INSERT':
      return at(`I|${e.block}|${e.sx ?? 1}|${e.sy ?? 1}`, e.p, e.rot || 0)
    case 'TEXT':
    case 'MTEXT':
      return at(`T|${e.text}|${bin(e.height || 0)}`, e.p)
    case 'LWPOLYLINE': {
      const { vertices } = e
      if (!vertices.length) return null
      let length = 0
      // Relative to the first vertex: far from the origin a sum would lose digits.
      const [first] = vertices
      let [x, y] = [0, 0]
      for (let i = 1; i < vertices.length; i++) {
        x += vertices[i].x - first.x
        y += vertices[i].y - first.y
        length += dist(vertices[i - 1], vertices[i])
      }
      const middle = { x: first.x + x / vertices.length, y: first.y + y / vertices.length }
      return at(`P|${vertices.length}|${e.closed ? 1 : 0}|${bin(length)}`, middle)
    }
    default:
      return ofItsKind()
  }
}

const NO_TURN = 0
const LINE_TURN = 1
const FULL_TURN = 2
/** More than there are different turns. */
const TURNS = 4096

/** The signatures of a drawing in flat lists: it is turned by several angles, each time all of it. */
export class Signatures {
  readonly x: Float64Array
  readonly y: Float64Array
  readonly w: Float64Array
  length = 0
  private readonly what: Int32Array
  private readonly turn: Float64Array
  private readonly kind: Uint8Array

  constructor(most: number) {
    this.x = new Float64Array(most)
    this.y = new Float64Array(most)
    this.w = new Float64Array(most)
    this.what = new Int32Array(most)
    this.turn = new Float64Array(most)
    this.kind = new Uint8Array(most)
  }

  /** `keys` numbers the texts, those of both drawings alike. */
  add({ k, turn, isLine, x, y, w }: Signature, keys: Map<string, number>): void {
    if (!isSanePlace(x, y)) return
    let what = keys.get(k)
    if (what === undefined) {
      what = keys.size
      keys.set(k, what)
    }
    const at = this.length++
    this.x[at] = x
    this.y[at] = y
    this.w[at] = w
    this.what[at] = what
    this.turn[at] = turn ?? 0
    this.kind[at] = isLine ? LINE_TURN : turn === null ? NO_TURN : FULL_TURN
  }

  /** Those that aren't marked. */
  without(marks: Uint8Array): Signatures {
    const left = new Signatures(this.length)
    for (let i = 0; i < this.length; i++) {
      if (marks[i]) continue
      const at = left.length++
      left.x[at] = this.x[i]
      left.y[at] = this.y[i]
      left.w[at] = this.w[i]
      left.what[at] = this.what[i]
      left.turn[at] = this.turn[i]
      left.kind[at] = this.kind[i]
    }
    return left
  }

  /** Equal for objects that would be the same after a turn by so many degrees. */
  keyAt(at: number, degrees: number): number {
    const kind = this.kind[at]
    if (kind === NO_TURN) return this.what[at] * TURNS
    const turn = this.turn[at] + degrees
    if (kind === FULL_TURN) return this.what[at] * TURNS + wholeDegrees(turn)
    const angle = (((turn % 180) + 180) % 180) * DEG
    return this.what[at] * TURNS + Math.round((TAU / 2 - angle < 1e-9 ? 0 : angle) * 1000)
  }
}

/** A turn, and the move after it. */
export interface Move {
  degrees: number
  dx: number
  dy: number
}

interface Agreeing {
  /** Only every so many of the others are looked at. */
  step?: number
  /** How far from their like they may lie: no farther than the index was made for. */
  reach?: number
  /** Is marked where one of the others lies on its like. */
  met?: Uint8Array
}

/** Where so many lie together, one more or less says nothing. */
const MOST_LOOKS = 256

/** Finds the signatures of a drawing by what they say and where they lie. */
export class SignatureIndex {
  private readonly signatures: Signatures
  private readonly reach: number
  private readonly cell: number
  private readonly keys: Float64Array
  private readonly first: Int32Array
  private readonly next: Int32Array

  constructor(signatures: Signatures, reach: number) {
    const { length } = signatures
    this.signatures = signatures
    this.reach = reach
    this.cell = 4 * reach
    this.keys = new Float64Array(length)
    this.next = new Int32Array(length)
    this.first = new Int32Array(2 ** Math.ceil(Math.log2(length + 2))).fill(-1)
  }

  *fillSteps(): Steps<void> {
    const { signatures, cell, keys, first, next } = this
    for (let i = 0; i < signatures.length; i++) {
      if (i % 16_384 === 0) yield
      keys[i] = signatures.keyAt(i, 0)
      const column = Math.floor(signatures.x[i] / cell)
      const bucket = this.bucketOf(keys[i], column, Math.floor(signatures.y[i] / cell))
      next[i] = first[bucket]
      first[bucket] = i
    }
  }

  /** How many of the others a move puts on their like. */
  *agreeingSteps(
    others: Signatures,
    { degrees, dx, dy }: Move,
    { step = 1, reach = this.reach, met }: Agreeing = {},
  ): Steps<number> {
    const [cos, sin] = turnBy(degrees)
    let count = 0
    for (let i = 0; i < others.length; i += step) {
      if (i % (8192 * step) === 0) yield
      const x = cos * others.x[i] - sin * others.y[i] + dx
      const y = sin * others.x[i] + cos * others.y[i] + dy
      const found = this.find(others.keyAt(i, degrees), x, y, reach)
      if (found < 0) continue
      count += 1
      if (met) met[found] = 1
    }
    return count
  }

  private find(key: number, x: number, y: number, reach: number): number {
    const { cell } = this
    const lastColumn = Math.floor((x + reach) / cell)
    const lastRow = Math.floor((y + reach) / cell)
    const firstRow = Math.floor((y - reach) / cell)
    for (let column = Math.floor((x - reach) / cell); ; column = lastColumn) {
      let found = this.findInCell(key, column, firstRow, x, y, reach)
      if (found < 0 && lastRow > firstRow)
        found = this.findInCell(key, column, lastRow, x, y, reach)
      if (found >= 0 || !(column < lastColumn)) return found
    }
  }

  private findInCell(
    key: number,
    column: number,
    row: number,
    x: number,
    y: number,
    reach: number,
  ): number {
    const { signatures, keys, first, next } = this
    let looks = MOST_LOOKS
    for (let i = first[this.bucketOf(key, column, row)]; i >= 0 && looks > 0; i = next[i]) {
      looks -= 1
      if (keys[i] !== key || !(Math.abs(signatures.x[i] - x) <= reach)) continue
      if (Math.abs(signatures.y[i] - y) <= reach) return i
    }
    return -1
  }

  private bucketOf(key: number, column: number, row: number): number {
    let hash = Math.imul(column | 0, 0x9e3779b1) ^ Math.imul(row | 0, 0x85ebca6b)
    hash ^= Math.imul(key | 0, 0xc2b2ae35)
    hash ^= hash >>> 15
    return (Math.imul(hash, 0x27d4eb2f) >>> 8) & (this.first.length - 1)
  }
}
