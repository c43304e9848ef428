/**
 * HATCH records use the same groups for different things in different places, so they are read by
 * position. Announced counts are only an upper limit: a list ends where its groups end.
 */
import { edgeRings } from '../../../geometry/hatch/edgeRings.ts'
import { DEG, parameterTowards } from '../../../geometry/matrix.ts'
import { makeHatch } from '../../../model/entities.ts'
import type {
  HatchEdge,
  HatchEntity,
  HatchLoop,
  PatternLine,
  Point,
  Vertex,
} from '../../../model/types.ts'
import { decodeU } from '../../escapes.ts'
import type { Rec } from '../../records.ts'
import type { TokenStream } from '../../tokens.ts'
import type { CommonProperties } from './commonProperties.ts'
import { coordinate } from './points.ts'

const POLYLINE_PATH = 2
const OUTSIDE = 1
const TEXT_BOX = 8
const OUTERMOST = 16

/** Walks the pairs of one record; a pair is only taken when it is the expected one. */
class Cursor {
  readonly tk: TokenStream
  private readonly end: number
  private at: number

  constructor(rec: Rec) {
    this.tk = rec.tk
    this.at = rec.a + 1
    this.end = rec.b
  }

  /** The code of the next pair, -1 at the end. */
  get code(): number {
    return this.at < this.end ? this.tk.codes[this.at] : -1
  }

  get text(): string {
    return this.tk.val(this.at)
  }

  get number(): number {
    return coordinate(this.tk.num(this.at))
  }

  get count(): number {
    const count = this.at < this.end ? this.tk.int(this.at) : 0
    return Number.isNaN(count) ? 0 : count
  }

  next(): void {
    this.at++
  }

  /** Moves to the next pair with this code. */
  seek(code: number): boolean {
    while (this.at < this.end && this.tk.codes[this.at] !== code) this.at++
    return this.at < this.end
  }

  isNext(code: number): boolean {
    return this.at < this.end && this.tk.codes[this.at] === code
  }

  /** Whether the pair after the next one has this code. */
  isFollowedBy(code: number): boolean {
    return this.at + 1 < this.end && this.tk.codes[this.at + 1] === code
  }

  take(code: number, absent = 0): number {
    if (!this.isNext(code)) return absent
    const number = this.tk.num(this.at++)
    return Number.isFinite(number) ? number : absent
  }

  takeCount(code: number, absent = 0): number {
    return Math.trunc(this.take(code, absent))
  }

  /** A point whose x is next; its y may be missing. */
  takePoint(code: number): Point {
    const x = this.take(code)
    return { x, y: this.take(code + 10) }
  }
}

export function buildHatch(rec: Rec, o: CommonProperties): HatchEntity | null {
  const cursor = new Cursor(rec)
  if (!cursor.seek(2)) return null
  const name = decodeU(cursor.text).trim() || 'SOLID'
  const solid = rec.int(70) === 1
  if (!cursor.seek(91)) return null
  cursor.next()

  const loops: HatchLoop[] = []
  const levels: HatchLoop['level'][] = []
  for (let left = rec.int(91); left > 0 && cursor.seek(92); left--) {
    const pathType = cursor.count
    cursor.next()
    const path = pathType & POLYLINE_PATH ? [readPolylinePath(cursor)] : readEdgePath(cursor)
    for (const loop of path) {
      if (pathType & TEXT_BOX) loop.textBox = true
      levels.push(pathType & OUTSIDE ? 0 : pathType & OUTERMOST ? 1 : undefined)
      loops.push(loop)
    }
    skipSourceObjects(cursor)
  }

  const hatch = makeHatch(loops, { ...o, solid, pattern: solid ? 'SOLID' : name })
  readPattern(cursor, hatch)
  if (hatch.islands) {
    levels.forEach((level, i) => {
      if (level !== undefined) hatch.loops[i].level = level
    })
  }
  return hatch
}

function readPolylinePath(cursor: Cursor): HatchLoop {
  let hasBulges = false
  let closed = true
  while (cursor.code !== 93 && cursor.code !== -1) {
    if (cursor.code === 72) hasBulges = cursor.count !== 0
    else if (cursor.code === 73) closed = cursor.count !== 0
    cursor.next()
  }
  const count = cursor.count
  cursor.next()
  const pts: Vertex[] = []
  while (pts.length < count && cursor.isNext(10)) {
    const x = cursor.take(10)
    const y = cursor.take(20)
    const bulge = cursor.take(42)
    pts.push({ x, y, bulge: hasBulges ? bulge : 0 })
  }
  return { pts: pts.slice(), closed }
}

function readEdgePath(cursor: Cursor): HatchLoop[] {
  const segs: HatchEdge[] = []
  cursor.seek(93)
  const count = cursor.count
  cursor.next()
  while (segs.length < count && cursor.isNext(72)) {
    const edge = readEdge(cursor, cursor.takeCount(72))
    if (!edge) break
    segs.push(edge)
  }
  return edgeRings(segs).map((ring) => ({ segs: ring, closed: true }))
}

function readEdge(cursor: Cursor, type: number): HatchEdge | null {
  switch (type) {
    case 1:
      return { type: 'line', p1: cursor.takePoint(10), p2: cursor.takePoint(11) }
    case 2:
      return {
        type: 'arc',
        c: cursor.takePoint(10),
        r: cursor.take(40),
        a0: cursor.take(50),
        a1: cursor.take(51, 360),
        ccw: cursor.take(73, 1) !== 0,
      }
    case 3: {
      const [c, major] = [cursor.takePoint(10), cursor.takePoint(11)]
      const ratio = cursor.take(40, 1)
      // Unlike those of an ELLIPSE, these angles are directions, but not from LibreDWG.
      const parameterOf = (angle: number) =>
        cursor.tk.isOfLibreDwg ? angle * DEG : parameterTowards(angle * DEG, ratio)
      const [a0, a1] = [parameterOf(cursor.take(50)), parameterOf(cursor.take(51, 360))]
      return { type: 'ellipse', c, major, ratio, a0, a1, ccw: cursor.take(73, 1) !== 0 }
    }
    case 4:
      return readSplineEdge(cursor)
    default:
      return null
  }
}

function readSplineEdge(cursor: Cursor): HatchEdge {
  const degree = cursor.takeCount(94, 3)
  const rational = cursor.takeCount(73) !== 0
  cursor.take(74)
  const knotCount = cursor.takeCount(95)
  const pointCount = cursor.takeCount(96)

  const knots: number[] = []
  while (knots.length < knotCount && cursor.isNext(40)) knots.push(cursor.take(40))

  const ctrl: Point[] = []
  const weights: number[] = []
  while (ctrl.length < pointCount && cursor.isNext(10)) {
    ctrl.push(cursor.takePoint(10))
    // Some converters write the weight as 40.
    if (cursor.isNext(42)) weights.push(cursor.take(42, 1))
    else if (rational) weights.push(cursor.take(40, 1))
  }

  const fit = readFitPoints(cursor)
  const weighted = weights.length > 0 && weights.length === ctrl.length
  return { type: 'spline', degree, ctrl, fit, knots, weights: weighted ? weights : null }
}

/**
 * Older files have no fit points here, and the 97 that follows counts the path's source objects
 * instead: it is a fit count only when fit points follow, or when it is 0.
 */
function readFitPoints(cursor: Cursor): Point[] {
  const fit: Point[] = []
  if (!cursor.isNext(97) || (cursor.count !== 0 && !cursor.isFollowedBy(11))) return fit
  const count = cursor.takeCount(97)
  while (fit.length < count && cursor.isNext(11)) fit.push(cursor.takePoint(11))
  // Some converters write the directions at the ends even where there are no fit points.
  for (const code of [12, 22, 13, 23]) cursor.take(code)
  return fit
}

function skipSourceObjects(cursor: Cursor): void {
  let left = cursor.takeCount(97)
  while (left > 0 && cursor.isNext(330)) {
    cursor.next()
    left--
  }
}

/** Angle, scale and lines of the pattern follow the boundary, in this order or another. */
function readPattern(cursor: Cursor, hatch: HatchEntity): void {
  let angle: number | undefined
  let scale: number | undefined
  let lineCount: number | undefined
  let islands: number | undefined
  let type: number | undefined
  let crossed: boolean | undefined
  const lines: PatternLine[] = []
  while (cursor.code !== -1) {
    if (cursor.code === 52) angle ??= cursor.number
    else if (cursor.code === 41) scale ??= cursor.number
    else if (cursor.code === 75) islands ??= cursor.count
    else if (cursor.code === 76) type ??= cursor.count
    else if (cursor.code === 77) crossed ??= cursor.count === 1
    else if (cursor.code === 78) lineCount ??= cursor.count
    else if (cursor.code === 53 && lines.length < (lineCount ?? 0)) {
      lines.push(readPatternLine(cursor))
      continue
    }
    cursor.next()
  }
  hatch.angle = angle ?? 0
  hatch.scale = scale || 1
  if (!hatch.solid) {
    hatch.patLines = lines
    if (type === 0 || type === 2) hatch.patternType = type
    if (crossed) hatch.crossed = true
  }
  if (islands === 1 || islands === 2) hatch.islands = islands
}

function readPatternLine(cursor: Cursor): PatternLine {
  const line: PatternLine = {
    angle: cursor.take(53),
    base: { x: 0, y: 0 },
    offset: { x: 0, y: 0 },
    dashes: [],
  }
  for (; ![-1, 53, 47, 98].includes(cursor.code); cursor.next()) {
    const value = cursor.number
    if (cursor.code === 43) line.base.x = value
    else if (cursor.code === 44) line.base.y = value
    else if (cursor.code === 45) line.offset.x = value
    else if (cursor.code === 46) line.offset.y = value
    else if (cursor.code === 49) line.dashes.push(value)
  }
  return line
}
