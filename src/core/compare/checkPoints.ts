/** Points that say where angles, bulges and factors put what is drawn, so that all are held to one tolerance. */
import { BlockWalker } from '../geometry/blockWalker.ts'
import { boxOrNull } from '../geometry/bounds.ts'
import { finiteBox } from '../geometry/boxes.ts'
import { DEG, ellipsePoint, inTurn, TAU, unionBox } from '../geometry/matrix.ts'
import { imageCorners } from '../geometry/parts/rasters.ts'
import type { Box, Document, Entity, Point, Vertex } from '../model/types.ts'

/** How far along an endless line, or an axis of a reference, its direction is checked. */
const FAR = 1e6

/** Adds the check points of an entity to a flat list. */
export function checkPoints(e: Entity, doc: Document, out: number[]): void {
  switch (e.type) {
    case 'ARC': {
      const sweep = inTurn(e.a1 - e.a0) || 360
      for (const angle of [e.a0, e.a0 + sweep / 2, e.a0 + sweep]) {
        out.push(e.c.x + e.r * Math.cos(angle * DEG), e.c.y + e.r * Math.sin(angle * DEG))
      }
      return
    }
    case 'ELLIPSE': {
      const shape = { c: e.c, major: e.major, ratio: e.ratio ?? 1 }
      const a0 = e.a0 ?? 0
      const sweep = ((((e.a1 ?? TAU) - a0) % TAU) + TAU) % TAU || TAU
      const quarters = [0, TAU / 4, TAU / 2, (3 * TAU) / 4]
      for (const t of [...quarters, a0, a0 + sweep / 2, a0 + sweep]) {
        const { x, y } = ellipsePoint(shape, t)
        out.push(x, y)
      }
      return
    }
    case 'LWPOLYLINE': {
      const { vertices, closed } = e
      const segments = closed ? vertices.length : vertices.length - 1
      for (let i = 0; i < segments; i++) {
        pushMiddle(vertices[i], vertices[(i + 1) % vertices.length], out)
      }
      return
    }
    case 'XLINE':
    case 'RAY':
      out.push(e.p.x + FAR * e.dir.x, e.p.y + FAR * e.dir.y)
      return
    case 'TEXT':
    case 'MTEXT': {
      const height = e.height || 0
      const lines = e.text.split(/\\P|\r\n|\r|\n/)
      const letters = lines.reduce((most, line) => Math.max(most, line.length), 1)
      const factor = e.type === 'TEXT' ? (e.widthFactor ?? 1) : 1
      const length = Math.max(height * factor * letters, e.type === 'MTEXT' ? e.width || 0 : 0)
      const slant = e.type === 'TEXT' ? height * Math.tan((e.oblique ?? 0) * DEG) : 0
      const co = Math.cos((e.rot || 0) * DEG)
      const si = Math.sin((e.rot || 0) * DEG)
      const top = length + slant
      out.push(e.p.x + length * co, e.p.y + length * si)
      out.push(e.p.x + top * co - height * si, e.p.y + top * si + height * co)
      return
    }
    case 'IMAGE':
    case 'WIPEOUT':
      for (const { x, y } of imageCorners(e)) out.push(x, y)
      return
    case 'INSERT': {
      const size = blockSize(doc, e.block)
      const co = Math.cos((e.rot || 0) * DEG)
      const si = Math.sin((e.rot || 0) * DEG)
      const [x, y] = [(e.sx ?? 1) * size, (e.sy ?? 1) * size]
      out.push(e.p.x + x * co, e.p.y + x * si, e.p.x - y * si, e.p.y + y * co)
    }
  }
}

function pushMiddle(p: Vertex, q: Vertex, out: number[]): void {
  const bulge = p.bulge || 0
  out.push((p.x + q.x) / 2 + (bulge * (q.y - p.y)) / 2, (p.y + q.y) / 2 - (bulge * (q.x - p.x)) / 2)
}

/** The sizes of a drawing's blocks, and the one walker that they are all measured with. */
interface BlockSizes {
  known: Map<string, number>
  walker: BlockWalker
}

const sizes = new WeakMap<Document, BlockSizes>()

/** How far a block reaches from its base point, at least 1. What a reference holds may not be loaded. */
function blockSize(doc: Document, name: string): number {
  if (doc.blocks.get(name)?.xref) return FAR
  let own = sizes.get(doc)
  if (!own) {
    own = { known: new Map(), walker: new BlockWalker() }
    sizes.set(doc, own)
  }
  const { known, walker } = own
  let size = known.get(name)
  if (size === undefined) {
    const block = doc.blocks.get(name)
    const box = block ? boxOfAll(block.entities, doc, walker) : null
    size = block && box ? reach(box, block.base) : 1
    known.set(name, size)
  }
  return size
}

function boxOfAll(entities: readonly Entity[], doc: Document, walker: BlockWalker): Box | null {
  let all: Box | null = null
  for (const entity of entities) {
    const box = boxOrNull(entity, doc, walker)
    if (finiteBox(box)) all = unionBox(all, box)
  }
  return all
}

function reach({ minx, miny, maxx, maxy }: Box, { x, y }: Point): number {
  return Math.max(1, ...[minx - x, maxx - x, miny - y, maxy - y].map(Math.abs))
}
