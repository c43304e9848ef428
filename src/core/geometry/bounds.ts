/**
 * Boxes around entities. Straight and conic shapes have exact boxes, also
 * inside blocks; other shapes have the box of their outline. Endless lines have none.
 */
import type { Box, Document, Entity, Matrix, MTextEntity, Point } from '../model/types.ts'
import { LETTER_WIDTH, LINE_PITCH, textCorners, textFrame } from '../text/metrics.ts'
import { BlockWalker } from './blockWalker.ts'
import { isSomewhere } from './boxes.ts'
import { ellipseRange } from './curvePoints.ts'
import { type ContentVisitor, visitContent } from './drawnContent.ts'
import {
  boxOfPoints,
  bulgeToArc,
  ccwSweep,
  DEG,
  dist,
  EPS,
  IDENTITY,
  onSweep,
  STRAIGHT_BULGE,
  TAU,
  unionBox,
} from './matrix.ts'
import { placedOutline, tessellate } from './tessellate.ts'

/**
 * The box of an entity; null when it has no finite one. Whoever measures many out of one foreign file gives them
 * one walker, so that together they can't take forever.
 */
export function bboxOf(
  e: Entity,
  doc: Document | null = null,
  walker = new BlockWalker(),
): Box | null {
  switch (e.type) {
    case 'XLINE':
    case 'RAY':
      return null
    case 'TEXT':
      return finite(boxOfPoints(textCorners(textFrame(e, doc))))
    case 'MTEXT':
      return finite(boxOfPoints(mtextCorners(e)))
    case 'PROXY': {
      let box: Box | null = null
      for (const part of e.parts) box = unionBox(box, bboxOf(part, doc, walker))
      return box
    }
    case 'INSERT':
    case 'DIMENSION':
      return contentBox(e, doc, walker)
    default: {
      const box = emptyBox()
      if (!growByShape(box, e, IDENTITY)) {
        for (const outline of tessellate(e, doc)) for (const p of outline) include(box, p.x, p.y)
      }
      return finite(box)
    }
  }
}

/** As `bboxOf`, with no box for an entity too damaged to be measured. */
export function boxOrNull(
  e: Entity,
  doc: Document | null = null,
  walker?: BlockWalker,
): Box | null {
  try {
    return bboxOf(e, doc, walker)
  } catch {
    return null
  }
}

/** The box around all of the entities that have one. */
export function boxAround(entities: readonly Entity[], doc: Document | null = null): Box | null {
  return entities.reduce<Box | null>((box, e) => unionBox(box, boxOrNull(e, doc)), null)
}

function emptyBox(): Box {
  return { minx: Infinity, miny: Infinity, maxx: -Infinity, maxy: -Infinity }
}

function include(box: Box, x: number, y: number): void {
  if (x < box.minx) box.minx = x
  if (x > box.maxx) box.maxx = x
  if (y < box.miny) box.miny = y
  if (y > box.maxy) box.maxy = y
}

/** Null for a box that nothing was put in, or that is too wide to have a size. */
function finite(box: Box | null): Box | null {
  if (!box) return null
  const width = box.maxx - box.minx
  const height = box.maxy - box.miny
  return width >= 0 && height >= 0 && width < Infinity && height < Infinity ? box : null
}

/** Texts inside blocks add nothing. */
function contentBox(e: Entity, doc: Document | null, walker: BlockWalker): Box | null {
  const box = emptyBox()
  const visitor: ContentVisitor = {
    doc,
    walker,
    cells: 'corners',
    visit(entity, matrix) {
      const { minx, miny, maxx, maxy } = box
      if (!growByShape(box, entity, matrix)) {
        for (const outline of placedOutline(entity, matrix, visitor)) {
          for (const p of outline) include(box, p.x, p.y)
        }
      }
      // One damaged part takes nothing from the others.
      if (!isSomewhere(box)) Object.assign(box, { minx, miny, maxx, maxy })
    },
  }
  visitContent(e, IDENTITY, visitor)
  return finite(box)
}

/** Grows the box by the exact shape of an entity placed by `m`; false for types without a formula. */
function growByShape(box: Box, e: Entity, m: Matrix): boolean {
  switch (e.type) {
    case 'LINE':
      includePlaced(box, e.p1, m)
      includePlaced(box, e.p2, m)
      return true
    case 'CIRCLE':
      growByConic(box, m, circular(e.c, e.r, 0, TAU))
      return true
    case 'ARC': {
      const a0 = e.a0 * DEG
      growByConic(box, m, circular(e.c, e.r, a0, ccwSweep(a0, e.a1 * DEG)))
      return true
    }
    case 'ELLIPSE': {
      const { c, major, ratio } = e
      const { a0, sweep } = ellipseRange(e)
      const minor = { x: -major.y * ratio, y: major.x * ratio }
      growByConic(box, m, { c, u: major, v: minor, a0, sweep })
      return true
    }
    case 'LWPOLYLINE': {
      const { vertices, closed } = e
      const n = vertices.length
      // A lone vertex of an open polyline draws nothing.
      if (n === 1 && !closed) return true
      for (let i = 0; i < n; i++) {
        const from = vertices[i]
        includePlaced(box, from, m)
        if (!(Math.abs(from.bulge) > STRAIGHT_BULGE) || (i === n - 1 && !closed)) continue
        const to = vertices[i + 1 === n ? 0 : i + 1]
        if (!(dist(from, to) > EPS)) continue
        const { c, r, a0, sweep } = bulgeToArc(from, to, from.bulge)
        const start = sweep > 0 ? a0 : a0 + sweep
        growByExtremes(box, m, circular(c, r, start, Math.abs(sweep)))
      }
      return true
    }
    case 'LEADER':
      if (e.curved || e.pts.length < 2) return false
      for (const p of e.pts) includePlaced(box, p, m)
      return true
    default:
      return false
  }
}

function includePlaced(box: Box, p: Point, m: Matrix): void {
  include(box, m[0] * p.x + m[2] * p.y + m[4], m[1] * p.x + m[3] * p.y + m[5])
}

/** The curve c + u cos t + v sin t from `a0` over `sweep`. */
interface Conic {
  c: Point
  u: Point
  v: Point
  a0: number
  sweep: number
}

function circular(c: Point, r: number, a0: number, sweep: number): Conic {
  return { c, u: { x: r, y: 0 }, v: { x: 0, y: r }, a0, sweep }
}

/** For a curve placed by `m`. */
function growByConic(box: Box, m: Matrix, conic: Conic): void {
  const { c, u, v, a0, sweep } = conic
  if (sweep < TAU) {
    for (const t of [a0, a0 + sweep]) {
      const co = Math.cos(t)
      const si = Math.sin(t)
      includePlaced(box, { x: c.x + u.x * co + v.x * si, y: c.y + u.y * co + v.y * si }, m)
    }
  }
  growByExtremes(box, m, conic)
}

/** The outermost points of such a curve, where they lie on its sweep. */
function growByExtremes(box: Box, m: Matrix, { c, u, v, a0, sweep }: Conic): void {
  const whole = sweep >= TAU
  for (let axis = 0; axis < 2; axis++) {
    const along = m[axis] * u.x + m[axis + 2] * u.y
    const across = m[axis] * v.x + m[axis + 2] * v.y
    const centre = m[axis] * c.x + m[axis + 2] * c.y + m[axis + 4]
    const reach = Math.sqrt(along * along + across * across)
    const highest = whole ? 0 : Math.atan2(across, along)
    const high = whole || onSweep(highest, a0, sweep) ? centre + reach : Number.NaN
    const low = whole || onSweep(highest + Math.PI, a0, sweep) ? centre - reach : Number.NaN
    if (axis === 0) {
      if (high > box.maxx) box.maxx = high
      if (low < box.minx) box.minx = low
    } else {
      if (high > box.maxy) box.maxy = high
      if (low < box.miny) box.miny = low
    }
  }
}

/** An estimate from the number of characters, format codes included: no fonts are asked. */
function textExtent(e: Pick<MTextEntity, 'height' | 'text' | 'width'> & { widthFactor?: number }): {
  w: number
  h: number
} {
  const height = e.height || 1
  const lines = e.text.split(/\\P|\n/)
  const longest = lines.reduce((most, line) => Math.max(most, line.length), 1)
  const w = longest * height * LETTER_WIDTH * (e.widthFactor || 1)
  return { w: e.width > 0 ? Math.min(e.width, w) : w, h: height * lines.length * LINE_PITCH }
}

/** The estimated frame hangs from the insertion point, whatever the attachment. */
function mtextCorners(e: MTextEntity): Point[] {
  const { w, h } = textExtent(e)
  const co = Math.cos((e.rot || 0) * DEG)
  const si = Math.sin((e.rot || 0) * DEG)
  const corner = (x: number, y: number): Point => ({
    x: e.p.x + x * co - y * si,
    y: e.p.y + x * si + y * co,
  })
  return [corner(0, 0), corner(w, 0), corner(w, -h), corner(0, -h)]
}
