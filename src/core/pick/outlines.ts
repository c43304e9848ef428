/**
 * The outline of an entity as the pointer meets it: only the pieces near a point. Outlines that are
 * costly to make are kept for as long as the index and the entity object live, so that a spline of
 * 50000 points or a large block is taken apart once and not on every pointer move.
 */
import { boxesTouch } from '../geometry/boxes.ts'
import { CLOSELY } from '../geometry/chords.ts'
import { isComposite } from '../geometry/drawnContent.ts'
import { nearestOnPrimitive } from '../geometry/intersect.ts'
import { boxOfPoints, dist } from '../geometry/matrix.ts'
import {
  isOfArcs,
  type Primitive,
  primsWhere,
  segmentPrim,
  toPrims,
} from '../geometry/primitives.ts'
import { tessellate } from '../geometry/tessellate.ts'
import type { ShownContent } from '../model/shownContent.ts'
import type { Box, Entity, EntityType, Point } from '../model/types.ts'
import { longLinesOf, segmentEnds, segmentsNear } from './longLines.ts'
import { holdsText, textFramesOf } from './shownTexts.ts'
import type { SpatialIndex } from './spatialIndex.ts'

/** Pieces that share one box, tested first. */
const RUN = 64

/** Outlines of fewer pieces are made anew each time. */
const WORTH_KEEPING = 64

/** The pieces of an outline as spans in a flat list: two opposite corners of the box of each. */
export class Outline {
  private readonly spans: Float64Array
  private readonly runs: Box[] = []

  constructor(spans: Float64Array) {
    this.spans = spans
    for (let start = 0; start < spans.length; start += 4 * RUN) {
      const run = { minx: Infinity, miny: Infinity, maxx: -Infinity, maxy: -Infinity }
      const end = Math.min(start + 4 * RUN, spans.length)
      for (let at = start; at < end; at += 2) {
        if (spans[at] < run.minx) run.minx = spans[at]
        if (spans[at] > run.maxx) run.maxx = spans[at]
        if (spans[at + 1] < run.miny) run.miny = spans[at + 1]
        if (spans[at + 1] > run.maxy) run.maxy = spans[at + 1]
      }
      this.runs.push(run)
    }
  }

  get count(): number {
    return this.spans.length / 4
  }

  /** The numbers of the pieces whose box touches `box`. */
  near(box: Box): number[] {
    const { runs } = this
    const found: number[] = []
    for (let run = 0; run < runs.length; run++) {
      if (!boxesTouch(runs[run], box)) continue
      const end = Math.min((run + 1) * RUN, this.count)
      for (let i = run * RUN; i < end; i++) if (this.isNear(i, box)) found.push(i)
    }
    return found
  }

  /** Whether the box of one piece touches `box`. */
  isNear(i: number, box: Box): boolean {
    const { spans } = this
    const x1 = spans[4 * i]
    const y1 = spans[4 * i + 1]
    const x2 = spans[4 * i + 2]
    const y2 = spans[4 * i + 3]
    if (Math.min(x1, x2) > box.maxx || Math.max(x1, x2) < box.minx) return false
    return Math.min(y1, y2) <= box.maxy && Math.max(y1, y2) >= box.miny
  }

  /** The piece from one corner of its span to the other. */
  segment(i: number): Primitive {
    const [ax, ay, bx, by] = this.spans.subarray(4 * i, 4 * i + 4)
    return { k: 'seg', a: { x: ax, y: ay }, b: { x: bx, y: by } }
  }
}

/** A polyline of one point stands for that point. */
function outlineOfLines(lines: readonly Point[][]): Outline {
  const count = lines.reduce(
    (sum, line) => sum + (line.length > 1 ? line.length - 1 : line.length),
    0,
  )
  const spans = new Float64Array(4 * count)
  let at = 0
  for (const line of lines) {
    for (let i = line.length > 1 ? 1 : 0; i < line.length; i++) {
      const a = line[Math.max(0, i - 1)]
      const b = line[i]
      spans[at++] = a.x
      spans[at++] = a.y
      spans[at++] = b.x
      spans[at++] = b.y
    }
  }
  return new Outline(spans)
}

/** What was made for the entities of an index, for as long as they live and show the same. */
export class Kept<Value> {
  private readonly all = new WeakMap<ShownContent, WeakMap<Entity, Value>>()

  get(
    { shown }: SpatialIndex,
    e: Entity,
    make: () => Value,
    isWorthKeeping: (made: Value) => boolean = () => true,
  ): Value {
    let known = this.all.get(shown)
    if (!known) {
      known = new WeakMap()
      this.all.set(shown, known)
    }
    let value = known.get(e)
    if (value === undefined) {
      value = make()
      if (isWorthKeeping(value)) known.set(e, value)
    }
    return value
  }
}

const outlines = new Kept<Outline>()
const hatches = new Kept<Primitive[]>()
const texts = new Kept<{ frames: Point[][]; boxes: Outline }>()

function drawnOutline(index: SpatialIndex, e: Entity): Outline {
  return outlines.get(
    index,
    e,
    () => outlineOfLines(tessellate(index.shown.seen(e), index.shown.doc, CLOSELY)),
    ({ count }) => count >= WORTH_KEEPING || isComposite(e),
  )
}

/** Whether the entity draws no line and no point: an INSERT of text alone, for one. */
export function isBlank(index: SpatialIndex, e: Entity): boolean {
  return drawnOutline(index, e).count === 0
}

/** The corners of each text near `box` that an entity made of others shows. */
export function textsNear(index: SpatialIndex, e: Entity, box: Box): Point[][] {
  if (!holdsText(e)) return []
  const { frames, boxes } = texts.get(index, e, () => {
    const { shown } = index
    const frames = textFramesOf(shown.seen(e), shown.doc)
    return { frames, boxes: new Outline(Float64Array.from(frames.flatMap(spanOf))) }
  })
  return boxes.near(box).map((i) => frames[i])
}

function spanOf(corners: readonly Point[]): number[] {
  const { minx, miny, maxx, maxy } = boxOfPoints(corners)!
  return [minx, miny, maxx, maxy]
}

/** The types whose pieces are lines and arcs themselves. */
const EXACT: ReadonlySet<EntityType> = new Set([
  'LINE',
  'XLINE',
  'RAY',
  'ARC',
  'CIRCLE',
  'LWPOLYLINE',
])

/** Called every so many pieces, by work that may have to stop half-way: it throws, then. */
export type Tick = () => void
const TICK = 1024

/** The pieces of the entity's outline near `box`; possibly some that are not, when it has only a few. */
export function piecesNear(index: SpatialIndex, e: Entity, box: Box, tick?: Tick): Primitive[] {
  const lines = longLinesOf(e)
  if (lines) {
    return lines.flatMap((line) =>
      segmentsNear(line, box).map((i, n) => {
        if (n % TICK === 0) tick?.()
        return segmentPrim(...segmentEnds(line, i))
      }),
    )
  }
  if (EXACT.has(e.type)) return toPrims(e)
  if (isOfArcs(e)) {
    const pieces = hatches.get(index, e, () => toPrims(e))
    return primsWhere(pieces, (piece) => boxesTouch(piece, box))
  }
  const outline = drawnOutline(index, e)
  return outline.near(box).map((i) => outline.segment(i))
}

/** The nearest point on the pieces, the first of equally near ones. */
export function nearestOnPieces(pieces: readonly Primitive[], p: Point, tick?: Tick): Point | null {
  let nearest: Point | null = null
  let least = Infinity
  for (const [n, piece] of pieces.entries()) {
    if (n % TICK === 0) tick?.()
    const point = nearestOnPrimitive(piece, p)
    const distance = dist(point, p)
    if (distance >= least) continue
    least = distance
    nearest = point
  }
  return nearest
}
