/** The lines that a multiline is drawn as, and moved copies of it. */
import { makeLine, makePolyline } from '../../model/entities.ts'
import type {
  EntityHead,
  LineEntity,
  Matrix,
  MLineEntity,
  MLineStyle,
  MLineVertex,
  Point,
  PolylineEntity,
} from '../../model/types.ts'
import { apply, applyVec } from '../matrix.ts'
import { along } from '../vectors.ts'
import { BY_OBJECT } from './byObject.ts'

export type MLineFields = Omit<MLineEntity, keyof EntityHead | 'type'>

const CLOSED = 2
const NO_START_CAP = 4
const NO_END_CAP = 8
const STYLE_START_CAP = 16
const STYLE_END_CAP = 256

export const elementCount = (mline: MLineFields): number =>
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
