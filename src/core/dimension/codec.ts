/**
 * A dimension's own DXF groups: reading a definition out of them, writing them from a definition, and
 * putting the groups of a newer file into the order that an R2000 reader expects.
 */
import { decodeContent, literalContentU } from '../dxf/escapes.ts'
import {
  apply,
  DEG,
  dist,
  inTurn,
  isTranslation,
  linearAngle,
  mid,
  normAngle,
} from '../geometry/matrix.ts'
import { direction, dot, minus } from '../geometry/vectors.ts'
import type {
  DimensionDefinition,
  DimensionEntity,
  Matrix,
  Pair,
  Point,
  RawPair,
} from '../model/types.ts'

/** The group-70 type of each kind. Kinds newer than R2000 use the type that their fallback has. */
export const DIM_TYPE: Readonly<Record<DimensionDefinition['kind'], number>> = {
  linear: 0,
  aligned: 1,
  angular: 2,
  diameter: 3,
  radius: 4,
  angular3: 5,
  ordinate: 6,
  arc: 5,
  jogged: 4,
}

const TYPE = 15
/** Added when writing: no other dimension refers to the block. */
const OWN_BLOCK = 32
const X_DATUM = 64
const DEFAULT_JOG_ANGLE = Math.PI / 4

export function dimTypeBits(def: DimensionDefinition): number {
  return DIM_TYPE[def.kind] + (def.kind === 'ordinate' && def.xType ? X_DATUM : 0)
}

/** Looks values up in a list of groups: always the first occurrence. */
class Groups {
  private readonly values = new Map<number, string>()

  constructor(pairs: Iterable<Pair>) {
    for (const [code, value] of pairs) {
      if (!this.values.has(code)) this.values.set(code, String(value))
    }
  }

  text(code: number): string {
    return this.values.get(code) ?? ''
  }

  /** 0 when the group is missing or holds no finite number. */
  number(code: number): number {
    const value = Number.parseFloat(this.text(code))
    return Number.isFinite(value) ? value : 0
  }

  has(code: number): boolean {
    return Number.isFinite(Number.parseFloat(this.text(code)))
  }

  point(code: number): Point {
    return { x: this.number(code), y: this.number(code + 10) }
  }
}

/** What a dimension measures, from its groups as read; null for a type that has no definition. */
export function dimDefFromTags(tags: readonly Pair[]): DimensionDefinition | null {
  const all = new Groups(tags)
  const text = decodeContent(all.text(1))
  const after = (marker: string): Groups | null => {
    const at = tags.findIndex(([code, value]) => code === 100 && String(value).trim() === marker)
    return at < 0 ? null : new Groups(tags.slice(at + 1))
  }

  const arc = after('AcDbArcDimension')
  if (arc) {
    const [center, p1, p2] = [arc.point(15), arc.point(13), arc.point(14)]
    const partial = Math.trunc(arc.number(70)) !== 0
    return { kind: 'arc', center, p1, p2, at: all.point(10), partial, text }
  }
  const jogged = after('AcDbRadialDimensionLarge')
  if (jogged) {
    const center = all.point(10)
    const points = [13, 14, 15].map((code) => jogged.point(code))
    const [override, jog, chord] = isFormerOrder(center, points, all.number(42))
      ? [points[1], points[2], points[0]]
      : points
    return {
      kind: 'jogged',
      center,
      chord,
      override,
      jog,
      at: all.point(11),
      jogAngle: jogged.has(40) ? jogged.number(40) : DEFAULT_JOG_ANGLE,
      text,
    }
  }

  const [p10, p13, p14, p15] = [10, 13, 14, 15].map((code) => all.point(code))
  const type = Math.trunc(all.number(70))
  switch (type & 7) {
    case 0:
      return { kind: 'linear', p1: p13, p2: p14, at: p10, angle: all.number(50), text }
    case 1:
      return { kind: 'aligned', p1: p13, p2: p14, at: p10, text }
    case 2:
      return { kind: 'angular', l1: [p13, p14], l2: [p15, p10], at: all.point(16), text }
    case 3:
      return { kind: 'diameter', center: mid(p10, p15), p: p15, text }
    case 4:
      return { kind: 'radius', center: p10, p: p15, text }
    case 5:
      return { kind: 'angular3', vertex: p15, p1: p13, p2: p14, at: p10, text }
    case 6: {
      const turn = inTurn(-all.number(51))
      const xType = (type & X_DATUM) !== 0
      const measured = dot(minus(p13, p10), direction((turn + (xType ? 0 : 90)) * DEG))
      return {
        kind: 'ordinate',
        feature: p13,
        end: p14,
        origin: p10,
        xType,
        ...(turn ? { direction: turn } : {}),
        ...(measured < 0 && all.number(42) > 0 ? { isUnsigned: true } : {}),
        text,
      }
    }
    default:
      return null
  }
}

/**
 * Earlier versions of this program wrote the point on the curve first: it is the one as far from the centre as
 * the dimension says, or else the farther one.
 */
function isFormerOrder(center: Point, [first, , last]: readonly Point[], radius: number): boolean {
  const [atLast, atFirst] = [last, first].map((p) => dist(center, p))
  const isRadius = (distance: number) => Math.abs(distance - radius) <= 1e-6 * radius
  if (isRadius(atLast)) return false
  return isRadius(atFirst) || atFirst > atLast
}

function point(code: number, p: Point): Pair[] {
  return [
    [code, p.x],
    [code + 10, p.y],
    [code + 20, 0],
  ]
}

/** The groups of a dimension that was built here, after the common entity head. */
export function dimensionTags(e: DimensionEntity): Pair[] {
  const def = e.def
  if (!def) return []
  const origin = { x: 0, y: 0 }
  return [
    [100, 'AcDbDimension'],
    [2, e.block],
    ...point(10, e.defPoint ?? origin),
    ...point(11, e.p ?? origin),
    [70, dimTypeBits(def) + OWN_BLOCK],
    [71, 5],
    [42, e.measurement ?? 0],
    [1, literalContentU(e.text ?? '')],
    [3, e.style || 'Standard'],
    // How far the axes of the drawing are turned from those of the datum.
    ...(def.kind === 'ordinate' && def.direction ? [[51, -def.direction] as const] : []),
    ...kindTags(def),
  ]
}

function kindTags(def: DimensionDefinition): Pair[] {
  switch (def.kind) {
    case 'linear':
      return [
        [100, 'AcDbAlignedDimension'],
        ...point(13, def.p1),
        ...point(14, def.p2),
        [50, def.angle ?? 0],
        [100, 'AcDbRotatedDimension'],
      ]
    case 'aligned':
      return [[100, 'AcDbAlignedDimension'], ...point(13, def.p1), ...point(14, def.p2)]
    case 'angular':
      return [
        [100, 'AcDb2LineAngularDimension'],
        ...point(13, def.l1[0]),
        ...point(14, def.l1[1]),
        ...point(15, def.l2[0]),
        ...point(16, def.at),
      ]
    case 'angular3':
      return [
        [100, 'AcDb3PointAngularDimension'],
        ...point(13, def.p1),
        ...point(14, def.p2),
        ...point(15, def.vertex),
      ]
    case 'radius':
      return [[100, 'AcDbRadialDimension'], ...point(15, def.p), [40, 0]]
    case 'diameter':
      return [[100, 'AcDbDiametricDimension'], ...point(15, def.p), [40, 0]]
    case 'ordinate':
      return [[100, 'AcDbOrdinateDimension'], ...point(13, def.feature), ...point(14, def.end)]
    case 'arc':
      return [
        [100, 'AcDbArcDimension'],
        ...point(13, def.p1),
        ...point(14, def.p2),
        ...point(15, def.center),
        [40, angleFrom(def.center, def.p1)],
        [41, angleFrom(def.center, def.p2)],
        [70, def.partial ? 1 : 0],
        [71, 0],
        ...point(16, def.center),
        ...point(17, def.center),
      ]
    case 'jogged':
      return [
        [100, 'AcDbRadialDimensionLarge'],
        ...point(13, def.override),
        ...point(14, def.jog),
        ...point(15, def.chord),
        [40, def.jogAngle ?? DEFAULT_JOG_ANGLE],
      ]
    default:
      return def satisfies never
  }
}

function angleFrom(center: Point, p: Point): number {
  return dist(center, p) > 0 ? normAngle(Math.atan2(p.y - center.y, p.x - center.x)) : 0
}

const HEAD_ORDER = [
  2, 3, 10, 20, 30, 11, 21, 31, 12, 22, 32, 70, 71, 72, 41, 42, 1, 52, 53, 51, 210, 220, 230,
]
const POINTS_13_TO_16 = [13, 23, 33, 14, 24, 34, 15, 25, 35, 16, 26, 36]

/** The groups that R2000 knows in each subclass; a subclass that isn't here is written as read. */
const SUBCLASS_ORDER: ReadonlyMap<string, readonly number[]> = new Map([
  ['AcDbAlignedDimension', [13, 23, 33, 14, 24, 34, 50]],
  ['AcDbRotatedDimension', []],
  ['AcDb2LineAngularDimension', POINTS_13_TO_16],
  ['AcDb3PointAngularDimension', POINTS_13_TO_16],
  ['AcDbRadialDimension', [15, 25, 35, 40]],
  ['AcDbDiametricDimension', [15, 25, 35, 40]],
  ['AcDbOrdinateDimension', [13, 23, 33, 14, 24, 34]],
])

/** Codes of the x of points that lie in the drawing; 12 holds how far a copy of the block was moved. */
const PLACED_POINTS: ReadonlySet<number> = new Set([10, 11, 13, 14, 15, 16, 17])

/** The subclass that holds the angle of a dimension line, and the one that all kinds have. */
const ALIGNED = 'AcDbAlignedDimension'
const GENERAL = 'AcDbDimension'

/**
 * The groups of a dimension that was read, moved or turned by the matrix to what `def` says now; null when
 * they lie in a plane of their own.
 */
export function movedTags(
  raw: readonly RawPair[],
  m: Matrix,
  def: DimensionDefinition | undefined,
): RawPair[] | null {
  const all = new Groups(raw)
  if (!all.has(10) || all.number(210) || all.number(220) || all.text(230).startsWith('-'))
    return null
  const coordinate = (i: number, code: number) =>
    raw[i]?.[0] === code ? Number.parseFloat(raw[i][1]) : 0
  const moved = raw.map((pair, i): RawPair => {
    const [code, value] = pair
    const isX = PLACED_POINTS.has(code)
    if (!isX && !PLACED_POINTS.has(code - 10)) return pair
    const own = Number.parseFloat(value)
    const to = isX
      ? apply(m, { x: own, y: coordinate(i + 1, code + 10) }).x
      : apply(m, { x: coordinate(i - 1, code - 10), y: own }).y
    return Number.isFinite(to) ? [code, String(to)] : pair
  })
  if (isTranslation(m)) return moved
  switch (def?.kind) {
    case 'linear':
      return withGroup(moved, ALIGNED, 50, def.angle ?? 0)
    case 'ordinate':
      return withGroup(moved, GENERAL, 51, -(def.direction ?? 0))
    case 'arc':
      // Where the arc starts and ends, in radians.
      return moved.map((pair) =>
        pair[0] === 40 || pair[0] === 41
          ? [pair[0], String(normAngle(Number.parseFloat(pair[1]) + linearAngle(m)))]
          : pair,
      )
    default:
      return moved
  }
}

/** The groups with this one of a subclass set. */
function withGroup(pairs: RawPair[], subclass: string, code: number, value: number): RawPair[] {
  const others = pairs.filter((pair) => pair[0] !== code)
  const at = others.findIndex(([marker, name]) => marker === 100 && name.trim() === subclass)
  return others.toSpliced(at + 1, 0, [code, String(value)])
}

interface Subclass {
  name: string
  pairs: Pair[]
  first: Map<number, Pair[1]>
}

function splitSubclasses(raw: readonly Pair[]): Subclass[] {
  const subclasses: Subclass[] = []
  for (const [code, value] of raw) {
    if (code === 100) {
      subclasses.push({ name: String(value).trim(), pairs: [], first: new Map() })
      continue
    }
    const current = subclasses.at(-1)
    if (!current) continue
    current.pairs.push([code, value])
    if (!current.first.has(code)) current.first.set(code, value)
  }
  return subclasses
}

/** The groups of one subclass; some converters put a point into another one. */
function inOrder(
  values: ReadonlyMap<number, Pair[1]>,
  order: readonly number[],
  strayPoints: ReadonlyMap<number, Pair[1]>,
): Pair[] {
  const pairs: Pair[] = []
  for (const code of order) {
    const value = values.get(code) ?? strayPoints.get(code)
    if (value !== undefined) pairs.push([code, value])
  }
  return pairs
}

/** The groups of a dimension read from a file, as R2000 writes them. */
export function r2000DimensionTags(
  raw: readonly Pair[],
  def: DimensionDefinition | null | undefined,
): Pair[] {
  const subclasses = splitSubclasses(raw)
  const headClass = subclasses.find(({ name }) => name === 'AcDbDimension')
  const head = new Map(headClass?.first)
  // Newer files keep the extension lines' oblique angle in the subclass of the aligned kinds.
  const oblique = subclasses.find(({ first }) => first.has(52))?.first.get(52)
  // One strict reader takes the whole file for damaged when it meets a 0 here.
  if (Number(oblique)) head.set(52, oblique as Pair[1])
  else head.delete(52)
  // Some converters leave out a zero type, and of the kinds newer than R2000 any.
  const type = Math.trunc(Number(head.get(70) ?? 0))
  const missing = def && !(type & TYPE) ? dimTypeBits(def) : 0
  if (missing || !head.has(70)) head.set(70, type | missing)

  const points = new Map(raw.filter(([code]) => code >= 10 && code < 40).reverse())
  const tags: Pair[] = [[100, 'AcDbDimension'], ...inOrder(head, HEAD_ORDER, points)]
  for (const subclass of subclasses) {
    if (subclass.name === 'AcDbDimension') continue
    if (subclass.name === 'AcDbRadialDimensionLarge' && def) {
      tags.push(...kindTags(def))
      continue
    }
    const order = SUBCLASS_ORDER.get(subclass.name)
    tags.push(
      [100, subclass.name],
      ...(order ? inOrder(subclass.first, order, points) : subclass.pairs),
    )
  }
  return tags
}
