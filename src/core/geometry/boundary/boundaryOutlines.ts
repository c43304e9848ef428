/**
 * What bounds a region: the visible lines, arcs and curves of a drawing, also those inside blocks, as
 * segments and arcs. Text, fills and dimensions never do, nor what reviewers drew around something.
 */
import { getLayer } from '../../model/document.ts'
import { hidesOwn } from '../../model/shownContent.ts'
import type {
  Box,
  Document,
  EllipseEntity,
  Entity,
  InsertEntity,
  Matrix,
  Point,
  SplineEntity,
} from '../../model/types.ts'
import { BlockWalker, InsertCells } from '../blockWalker.ts'
import { boxOrNull } from '../bounds.ts'
import { boxesTouch } from '../boxes.ts'
import { clipPathOps } from '../clip/clipOutlines.ts'
import { clipOn, keepsPoint, type WorldClip, worldClip } from '../clip/clipPolygon.ts'
import { apply, compose, growBox, IDENTITY, onSweep } from '../matrix.ts'
import { OP_A, OP_L, OP_M, OP_SIZE } from '../outlines/pathOps.ts'
import { type Primitive, toPrims } from '../primitives.ts'
import { transformEntity } from '../transform.ts'
import { polar } from '../vectors.ts'
import type { Effort } from './effort.ts'

const MAX_DEPTH = 16

export interface Outline {
  prim: Primitive
  box: Box
  /** Places on an outline are lengths from its start. */
  length: number
  /** What the segment stands for, when that is a part of an ellipse or a spline. */
  chord?: Chord
  /** The clips of the blocks around it, when they hide any of it. What they leave of it is further outlines. */
  hiddenBy?: readonly WorldClip[]
}

/** One of the equal steps along a curve. */
export interface Chord {
  curve: EllipseEntity | SplineEntity
  step: number
  steps: number
}

/** Keeps to one budget, however often outlines are collected with it. */
export const outlineWalker = () => new BlockWalker({ depth: MAX_DEPTH })

/** The outlines of the visible entities that touch the view. */
export function collect(
  doc: Document,
  entities: readonly Entity[],
  view: Box | null,
  effort: Effort,
  walker = outlineWalker(),
): Outline[] {
  const outlines = new DistinctOutlines()
  let clips: readonly WorldClip[] = []

  const add = (prim: Primitive, chord?: Chord, hiddenBy?: Outline['hiddenBy']): void => {
    const length =
      prim.k === 'seg' ? Math.hypot(prim.b.x - prim.a.x, prim.b.y - prim.a.y) : prim.r * prim.sweep
    if (!(length > 0 && length < Infinity)) return
    const box = primBox(prim)
    if (view && !boxesTouch(box, view)) return
    effort.countOutline()
    const outline: Outline = { prim, box, length }
    if (chord) outline.chord = chord
    if (hiddenBy) outline.hiddenBy = hiddenBy
    outlines.add(outline)
  }

  const addClipped = (prim: Primitive, chord?: Chord): void => {
    let seen = [prim]
    for (const clip of clips) seen = seen.flatMap((part) => keptParts(part, clip))
    const isCut = seen[0] !== prim
    add(prim, chord, isCut ? clips : undefined)
    if (isCut) for (const part of seen) add(part)
  }

  /** `layer` is that of the INSERT around, which entities on layer "0" take on. */
  const visit = (e: Entity, matrix: Matrix, layer: string | null): void => {
    // Only review markups have extended data.
    if (e.invisible || e.xdata) return
    const own = layer !== null && (!e.layer || e.layer === '0') ? layer : e.layer
    const found = getLayer(doc, own)
    if (e.type === 'INSERT' ? found?.frozen : hidesOwn(found)) return
    switch (e.type) {
      case 'LINE':
      case 'ARC':
      case 'CIRCLE':
      case 'LWPOLYLINE':
      case 'ELLIPSE':
      case 'SPLINE': {
        const placed = matrix === IDENTITY ? e : placedOrNull(e, matrix)
        if (!placed) return
        // The chords of a spline through points are no equal steps along it.
        const isStepped = placed.type === 'SPLINE' && placed.ctrl.length >= 2
        const curve = placed.type === 'ELLIPSE' || isStepped ? placed : null
        const addPrim = clips.length ? addClipped : add
        toPrims(placed, doc).forEach((prim, step, { length: steps }) => {
          addPrim(prim, curve ? { curve, step, steps } : undefined)
        })
        return
      }
      case 'INSERT':
        visitInsert(e, matrix, own)
        return
      case 'PROXY':
        if (layer !== null) for (const part of e.parts) visit(part, matrix, own)
        return
      case 'XLINE':
      case 'RAY':
      case 'TEXT':
      case 'MTEXT':
      case 'POINT':
      case 'SOLID':
      case '3DFACE':
      case 'HATCH':
      case 'DIMENSION':
      case 'LEADER':
      case 'MLEADER':
      case 'MLINE':
      case 'IMAGE':
      case 'WIPEOUT':
      case 'OLE2FRAME':
      case 'VIEWPORT':
        break
      default:
        e satisfies never
    }
  }

  const visitInsert = (e: InsertEntity, matrix: Matrix, layer: string): void => {
    const block = doc.blocks.get(e.block)
    if (!block) return
    const cells = new InsertCells(e, block.base)
    // A cell's box is the first one's, moved: it tells which cells of a large array are in the view.
    const first = view && matrix === IDENTITY ? boxOrNull({ ...e, cols: 1, rows: 1 }, doc) : null
    const origin = cells.matrix(0)
    const allowed = walker.enter(block, cells.count)
    if (!allowed) return
    for (let cell = 0; cell < allowed; cell++) {
      const placed = cells.matrix(cell)
      if (
        view &&
        first &&
        !boxesTouch(shifted(first, placed[4] - origin[4], placed[5] - origin[5]), view)
      )
        continue
      const inner = compose(matrix, placed)
      const outer = clips
      if (e.clip && clipOn(e)) {
        clips = [...outer, worldClip(e.clip, (corner) => apply(inner, corner), walker)]
      }
      for (const entity of block.entities) visit(entity, inner, layer)
      clips = outer
    }
    walker.leave()
  }

  for (const e of entities) visit(e, IDENTITY, null)
  return outlines.list
}

/** The parts of a line or arc that a clip keeps: the same one when that is all of it. */
function keptParts(prim: Primitive, clip: WorldClip): Primitive[] {
  const whole =
    prim.k === 'seg'
      ? [OP_M, prim.a.x, prim.a.y, OP_L, prim.b.x, prim.b.y]
      : [OP_A, prim.c.x, prim.c.y, prim.r, prim.a0, prim.sweep]
  const { ops, cut } = clipPathOps(whole, clip)
  if (!cut) return [prim]
  const parts: Primitive[] = []
  let a: Point = { x: 0, y: 0 }
  for (let i = 0; i < ops.length; i += OP_SIZE[ops[i]]) {
    const p = { x: ops[i + 1], y: ops[i + 2] }
    if (ops[i] === OP_A) {
      parts.push({ k: 'arc', c: p, r: ops[i + 3], a0: ops[i + 4], sweep: ops[i + 5] })
    } else if (ops[i] === OP_L) parts.push({ k: 'seg', a, b: p })
    a = p
  }
  return parts
}

/** Whether a point lies where the clip cuts: inverted, it keeps that, too. */
export function isOnEdge(clip: WorldClip, { x, y }: Point): boolean {
  return keepsPoint(clip, x, y) && keepsPoint({ ...clip, inverted: !clip.inverted }, x, y)
}

/** Blocks that hold others several times can stack the same outline a million times: it bounds once. */
class DistinctOutlines {
  readonly list: Outline[] = []
  private readonly byBox = new Map<number, Outline | Outline[]>()

  add(outline: Outline): void {
    const { minx, miny, maxx, maxy } = outline.box
    // Different boxes may share a key: the shape decides. With whole factors most of a grid would.
    const key = minx + Math.SQRT2 * miny + Math.E * maxx + Math.PI * maxy
    const known = this.byBox.get(key)
    if (!known) this.byBox.set(key, outline)
    else if (Array.isArray(known)) {
      if (known.some((other) => isSame(other, outline))) return
      known.push(outline)
    } else {
      if (isSame(known, outline)) return
      this.byBox.set(key, [known, outline])
    }
    this.list.push(outline)
  }
}

function isSame(a: Outline, b: Outline): boolean {
  const [p, q] = [a.prim, b.prim]
  if (a.hiddenBy !== b.hiddenBy) return false
  if (p.k === 'seg') {
    if (q.k !== 'seg') return false
    return (
      (isSamePoint(p.a, q.a) && isSamePoint(p.b, q.b)) ||
      (isSamePoint(p.a, q.b) && isSamePoint(p.b, q.a))
    )
  }
  return (
    q.k === 'arc' && isSamePoint(p.c, q.c) && p.r === q.r && p.a0 === q.a0 && p.sweep === q.sweep
  )
}

const isSamePoint = (p: Point, q: Point): boolean => p.x === q.x && p.y === q.y

/** Null for what can't be placed, such as a shape whose parts don't allow for a shear. */
function placedOrNull(e: Entity, matrix: Matrix): Entity | null {
  try {
    return transformEntity(e, matrix)
  } catch {
    return null
  }
}

function shifted({ minx, miny, maxx, maxy }: Box, dx: number, dy: number): Box {
  return { minx: minx + dx, miny: miny + dy, maxx: maxx + dx, maxy: maxy + dy }
}

/** Exact: the ends, and for an arc the outermost points of its circle that lie on it. */
function primBox(prim: Primitive): Box {
  if (prim.k === 'seg') return growBox(growBox(null, prim.a), prim.b)
  const { c, r, a0, sweep } = prim
  let box = growBox(growBox(null, polar(c, r, a0)), polar(c, r, a0 + sweep))
  for (let quarter = 0; quarter < 4; quarter++) {
    const angle = (quarter * Math.PI) / 2
    if (onSweep(angle, a0, sweep)) box = growBox(box, polar(c, r, angle))
  }
  return box
}
