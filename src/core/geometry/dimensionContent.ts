/**
 * What a DIMENSION shows: its block, or pieces built anew when that block lies where the dimension is not. To tell
 * that, the block is measured, with the dimensions in it: boxes and contents need each other.
 */
import { buildDimension } from '../dimension/build.ts'
import { drawnStyle } from '../dimension/drawnStyle.ts'
import { resolveDimStyle } from '../model/dimensionStyles.ts'
import type {
  Block,
  Box,
  DimensionDefinition,
  DimensionEntity,
  Document,
  Entity,
  Point,
} from '../model/types.ts'
import { bboxOf } from './bounds.ts'
import { diagonal } from './boxes.ts'
import { growBox, unionBox } from './matrix.ts'

export interface DimensionContent {
  entities: Entity[]
  /** True when the entities were built from the definition and lie in the dimension's own space. */
  regenerated: boolean
}

interface CachedContent {
  block: Block
  count: number
  first: Entity | undefined
  def: DimensionDefinition | undefined
  content: DimensionContent
}

const contents = new WeakMap<DimensionEntity, CachedContent>()

/** What a DIMENSION draws. Asked for on every frame, so the answer is kept while its block stays as it is. */
export function dimensionContent(e: DimensionEntity, doc: Document): DimensionContent {
  const block = doc.blocks.get(e.block)
  if (!block) return { entities: [], regenerated: false }
  const { entities } = block
  const known = contents.get(e)
  if (
    known &&
    known.block === block &&
    known.count === entities.length &&
    known.first === entities[0] &&
    known.def === e.def
  ) {
    return known.content
  }
  const entry: CachedContent = {
    block,
    count: entities.length,
    first: entities[0],
    def: e.def,
    content: { entities, regenerated: false },
  }
  // Stored before the test: a block that comes back to this dimension finds the answer here.
  contents.set(e, entry)
  if (e.def && dimBlockStale(e, block, doc)) {
    entry.content = { entities: rebuilt(e, e.def, doc), regenerated: true }
  }
  return entry.content
}

function rebuilt(e: DimensionEntity, def: DimensionDefinition, doc: Document): Entity[] {
  try {
    return buildDimension(def, drawnStyle(doc, e)).entities
  } catch {
    // A definition that can't be built draws nothing; the dimension itself stays in the drawing.
    return []
  }
}

const DIM_DEF_POINTS = [
  'p1',
  'p2',
  'at',
  'vertex',
  'center',
  'p',
  'feature',
  'end',
  'origin',
] as const

/** How many times its own size a block may lie away from the dimension it shows. */
const DIM_STALE_RATIO = 50

/** Whether the block lies so far from what the dimension measures that it can't be its picture. */
function dimBlockStale(e: DimensionEntity, block: Block, doc: Document): boolean {
  const defined = definitionBox(e)
  let drawn: Box | null = null
  for (const entity of block.entities) {
    if ('attdef' in entity && entity.attdef) continue
    drawn = unionBox(drawn, bboxOf(entity, doc))
  }
  if (!defined || !drawn) return false
  const style = resolveDimStyle(doc, e.style)
  const scale = Number(style.DIMSCALE) > 0 ? Number(style.DIMSCALE) : 1
  const gap = Math.hypot(
    Math.max(0, drawn.minx - defined.maxx, defined.minx - drawn.maxx),
    Math.max(0, drawn.miny - defined.maxy, defined.miny - drawn.maxy),
  )
  const textHeight = (Number(style.DIMTXT) || 0) * scale
  return gap > DIM_STALE_RATIO * Math.max(diagonal(defined), diagonal(drawn), textHeight)
}

function definitionBox({ def, p }: DimensionEntity): Box | null {
  const fields = (def ?? {}) as Partial<
    Record<(typeof DIM_DEF_POINTS)[number], Point> & Record<'l1' | 'l2', Point[]>
  >
  const points = [
    ...DIM_DEF_POINTS.map((key) => fields[key]),
    ...(fields.l1 ?? []),
    ...(fields.l2 ?? []),
    p,
  ]
  let box: Box | null = null
  for (const point of points) {
    if (point && Number.isFinite(point.x) && Number.isFinite(point.y)) box = growBox(box, point)
  }
  return box
}
