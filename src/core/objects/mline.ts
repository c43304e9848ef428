/**
 * Multilines: parallel lines along a path. Each vertex says where every line runs; colours, linetypes
 * and end caps come from the multiline style that the entity names by its handle.
 */
import { decodeU } from '../dxf/records.ts'
import { apply, applyVec } from '../geometry/matrix.ts'
import { along } from '../geometry/vectors.ts'
import { makeLine, makePolyline } from '../model/entities.ts'
import { decimalOf, integerOf } from '../model/pairValues.ts'
import type {
  EntityHead,
  LineEntity,
  Matrix,
  MLineEntity,
  MLineStyle,
  MLineVertex,
  Pair,
  Point,
  PolylineEntity,
  RawPair,
} from '../model/types.ts'
import { BY_OBJECT } from './displayParts.ts'

export type MLineFields = Omit<MLineEntity, keyof EntityHead | 'type'>

const CLOSED = 2
const NO_START_CAP = 4
const NO_END_CAP = 8
const STYLE_START_CAP = 16
const STYLE_END_CAP = 256

/** The groups that say where the object hangs in its file. */
const HANDLES: ReadonlySet<number> = new Set([5, 102, 330, 360])

/** Reads an MLINESTYLE object; its groups are kept whole, since the style is written back as read. */
export function mlineStyleFromTags(tags: readonly RawPair[]): MLineStyle {
  const style: MLineStyle = {
    name: 'Standard',
    flags: 0,
    elements: [],
    tags: tags.filter(([code]) => !HANDLES.has(code)),
  }
  let inElements = false
  for (const [code, value] of tags) {
    const element = style.elements.at(-1)
    if (code === 2) style.name = decodeU(value)
    else if (code === 70) style.flags = integerOf(value, 0)
    else if (code === 71) inElements = true
    else if (!inElements) continue
    else if (code === 49) {
      style.elements.push({ offset: decimalOf(value, 0), color: 256, linetype: 'BYLAYER' })
    } else if (code === 62 && element) element.color = integerOf(value, 256)
    else if (code === 6 && element) element.linetype = decodeU(value)
  }
  return style
}

/** Reads an MLINE record; null when it has no vertex. */
export function mlineFromTags(tags: readonly RawPair[]): MLineFields | null {
  const fields: MLineFields = {
    styleH: '',
    styleName: 'Standard',
    scale: 1,
    just: 0,
    flags: 1,
    start: { x: 0, y: 0 },
    verts: [],
  }
  let vertex: MLineVertex | null = null
  let list: number[] = []
  let wanted = 0
  let feeding = 0
  for (const [code, value] of tags) {
    switch (code) {
      case 340:
        fields.styleH = value
        break
      case 2:
        fields.styleName = decodeU(value)
        break
      case 40:
        fields.scale = decimalOf(value, 1)
        break
      case 70:
        fields.just = integerOf(value, 0)
        break
      case 71:
        fields.flags = integerOf(value, 1)
        break
      case 10:
        fields.start.x = decimalOf(value, 0)
        break
      case 20:
        fields.start.y = decimalOf(value, 0)
        break
      case 11:
        vertex = {
          p: { x: decimalOf(value, 0), y: 0 },
          dir: { x: 1, y: 0 },
          miter: { x: 0, y: 1 },
          params: [],
          fills: [],
        }
        fields.verts.push(vertex)
        break
      case 21:
        if (vertex) vertex.p.y = decimalOf(value, 0)
        break
      case 12:
        if (vertex) vertex.dir.x = decimalOf(value, 0)
        break
      case 22:
        if (vertex) vertex.dir.y = decimalOf(value, 0)
        break
      case 13:
        if (vertex) vertex.miter.x = decimalOf(value, 0)
        break
      case 23:
        if (vertex) vertex.miter.y = decimalOf(value, 0)
        break
      case 74:
      case 75:
        if (!vertex) break
        list = []
        if (code === 74) vertex.params.push(list)
        else vertex.fills.push(list)
        wanted = integerOf(value, 0)
        feeding = code === 74 ? 41 : 42
        break
      case 41:
      case 42:
        if (code === feeding && wanted > 0) {
          list.push(decimalOf(value, 0))
          wanted--
        }
        break
    }
  }
  return fields.verts.length ? fields : null
}

const elementCount = (mline: MLineFields): number =>
  mline.verts.reduce((most, vertex) => Math.max(most, vertex.params.length), 0)

/** A damaged file can give one vertex very many lines, each of which would run along all vertices. */
const MOST_POINTS = 1_000_000

export interface ElementPath {
  /** Which element of the style the path belongs to. */
  el: number
  pts: Point[]
  closed: boolean
}

/** The lines of a multiline; an element with breaks comes in pieces. */
export function mlineElementPaths(mline: MLineFields): ElementPath[] {
  const { verts } = mline
  const closed = (mline.flags & CLOSED) !== 0
  const paths: ElementPath[] = []
  const count = Math.min(elementCount(mline), Math.ceil(MOST_POINTS / verts.length))
  for (let el = 0; el < count; el++) {
    const pts = verts.map((vertex) => along(vertex.p, vertex.miter, vertex.params[el]?.[0] ?? 0))
    const broken = verts.some(({ params: { [el]: marks = [] } }) => marks.length > 2 || !!marks[1])
    if (!broken) paths.push({ el, pts, closed })
    else addPieces(paths, mline, el, pts, closed)
  }
  return paths
}

function addPieces(
  paths: ElementPath[],
  { verts }: MLineFields,
  el: number,
  pts: Point[],
  closed: boolean,
): void {
  const segments = closed ? pts.length : pts.length - 1
  for (let k = 0; k < segments; k++) {
    const a = pts[k]
    const b = pts[(k + 1) % pts.length]
    const length = Math.hypot(b.x - a.x, b.y - a.y)
    const params = verts[k].params[el] ?? []
    const marks = params.length < 2 ? [0] : params.slice(1)
    for (let i = 0; i < marks.length; i += 2) {
      const from = marks[i]
      const to = marks[i + 1] ?? length
      if (!(to > from)) continue
      const ends = [along(a, verts[k].dir, from), along(a, verts[k].dir, Math.min(to, length))]
      paths.push({ el, pts: ends, closed: false })
    }
  }
}

/** What a multiline is drawn as; without its style all in its own properties and without caps. */
export function mlineParts(
  mline: MLineFields,
  style?: MLineStyle | null,
): (PolylineEntity | LineEntity)[] {
  const parts: (PolylineEntity | LineEntity)[] = mlineElementPaths(mline).map((path) => {
    const part = makePolyline(path.pts, path.closed, BY_OBJECT)
    const element = style?.elements[path.el]
    if (element && element.color !== 256 && element.color !== 0) part.color = element.color
    if (element?.linetype && !/^by(layer|block)$/i.test(element.linetype)) {
      part.linetype = element.linetype
    }
    return part
  })
  const { verts, flags } = mline
  if (!style || flags & CLOSED || verts.length < 2 || verts[0].params.length < 2) return parts
  if (style.flags & STYLE_START_CAP && !(flags & NO_START_CAP)) parts.push(endCap(verts[0]))
  if (style.flags & STYLE_END_CAP && !(flags & NO_END_CAP)) {
    parts.push(endCap(verts[verts.length - 1]))
  }
  return parts
}

function endCap({ p, miter, params }: MLineVertex): LineEntity {
  let least = Infinity
  let most = -Infinity
  for (const [offset = 0] of params) {
    least = Math.min(least, offset)
    most = Math.max(most, offset)
  }
  if (!params.length) least = most = 0
  return makeLine(along(p, miter, least), along(p, miter, most), BY_OBJECT)
}

/** A moved copy. Offsets and breaks scale with the matrix's x direction. */
export function transformMline<Mline extends MLineFields>(mline: Mline, m: Matrix): Mline {
  const scale = Math.hypot(m[0], m[1]) || 1
  const scaled = (lists: number[][]) => lists.map((list) => list.map((value) => value * scale))
  const turned = (direction: Point): Point => {
    const { x, y } = applyVec(m, direction)
    const length = Math.hypot(x, y) || 1
    return { x: x / length, y: y / length }
  }
  return {
    ...mline,
    start: apply(m, mline.start),
    scale: mline.scale * scale,
    verts: mline.verts.map((vertex) => ({
      p: apply(m, vertex.p),
      dir: turned(vertex.dir),
      miter: turned(vertex.miter),
      params: scaled(vertex.params),
      fills: scaled(vertex.fills),
    })),
  }
}

/** The body of an MLINE record, naming the given style. */
export function mlineTags(mline: MLineFields, styleH: string, styleName: string): Pair[] {
  const { start, verts } = mline
  const pairs: Pair[] = [
    [100, 'AcDbMline'],
    [2, styleName],
    [340, styleH],
    [40, mline.scale ?? 1],
    [70, mline.just ?? 0],
    [71, mline.flags ?? 1],
    [72, verts.length],
    [73, elementCount(mline)],
    [10, start.x],
    [20, start.y],
    [30, 0],
    [210, 0],
    [220, 0],
    [230, 1],
  ]
  for (const vertex of verts) {
    for (const [code, { x, y }] of [
      [11, vertex.p],
      [12, vertex.dir],
      [13, vertex.miter],
    ] as const) {
      pairs.push([code, x], [code + 10, y], [code + 20, 0])
    }
    vertex.params.forEach((params, el) => {
      const fills = vertex.fills[el] ?? []
      pairs.push([74, params.length])
      for (const value of params) pairs.push([41, value])
      pairs.push([75, fills.length])
      for (const value of fills) pairs.push([42, value])
    })
  }
  return pairs
}
