/**
 * The result of a compare as a drawing: both drawings over one another, each object on the layer of what
 * became of it, the clusters of changes in numbered rectangles, and a legend.
 */
import { boxOrNull } from '../../geometry/bounds.ts'
import { boxInside, finiteBox, longerSide, widened } from '../../geometry/boxes.ts'
import { docExtentsSteps } from '../../geometry/extents.ts'
import { unionBox } from '../../geometry/matrix.ts'
import { transformEntity } from '../../geometry/transform.ts'
import { addEntity, addTextStyle, BYLAYER, copyEntity, newDocument } from '../../model/document.ts'
import { freeNames } from '../../model/names.ts'
import { drain, type Steps } from '../../model/steps.ts'
import type { Box, Document, Entity } from '../../model/types.ts'
import { defaultTolerance } from '../features.ts'
import type { CompareResult } from '../result.ts'
import { BlockCopies } from './blockCopies.ts'
import { type LegendTexts, legendEntities, markEntities } from './marks.ts'
import {
  addCompareLinetypes,
  addStatusLayers,
  COMPARE_LAYERS,
  type Status,
} from './statusLayers.ts'

const OBJECTS_PER_STEP = 256

type Drawn = [e: Entity, status: Status, side: 'a' | 'b']

/** Builds the drawing of a result; its clusters learn where their rectangles are. */
export function* buildCompareSteps(
  a: Document,
  b: Document,
  result: CompareResult,
  texts: LegendTexts = {},
): Steps<Document> {
  const doc = newDocument()
  doc.isCompare = true
  doc.units = b.units || a.units
  const millimetre = defaultTolerance(doc.units)
  addStatusLayers(doc)
  addCompareLinetypes(doc, 0, millimetre)
  // Most texts have the standard style, which each drawing defines for itself.
  doc.textStyles.clear()
  addTables(doc, a)
  addTables(doc, b)
  if (!doc.textStyles.has('STANDARD')) addTextStyle(doc, { name: 'STANDARD' })
  yield 0

  const freeName = freeNames([...a.blocks.keys(), ...b.blocks.keys()])
  const blocks = {
    a: new BlockCopies(doc, a, (name) => freeName(`${name}|A`), b.blocks.keys()),
    b: new BlockCopies(doc, b, (name) => freeName(`${name}|B`)),
  }
  const drawn = yield* drawnSteps(result)
  for (const [i, [entity, status, side]] of drawn.entries()) {
    if (i % OBJECTS_PER_STEP === 0) yield i / drawn.length
    const copy = copyEntity(entity, 'parent')
    copy.id = 0
    copy.layer = COMPARE_LAYERS[status].name
    copy.color = BYLAYER
    copy.linetype = 'BYLAYER'
    copy.lineweight = -1
    blocks[side].adopt(copy)
    addEntity(doc, copy)
  }
  yield* blocks.b.copySteps()
  yield* blocks.a.copySteps()

  const extents = yield* docExtentsSteps(doc)
  const { extent, place } = extents
    ? yield* sheetSizeSteps(doc, extents)
    : { extent: 0, place: null }
  doc.compareExtent = extent
  addCompareLinetypes(doc, extent, millimetre)
  const { date = new Date().toISOString().slice(0, 10) } = texts
  const written = [
    ...markEntities(result.clusters, extent, millimetre),
    ...legendEntities(place, extent, millimetre, { ...texts, date }),
  ]
  for (const entity of written) addEntity(doc, entity)
  return doc
}

/** Of the objects at either end, this share may be strays. Of fewer, one at one end may be. */
const STRAYS = 0.05

interface SheetSize {
  /** What the sizes of texts and dashes go by. */
  extent: number
  /** Where the legend stands below. */
  place: Box
}

/**
 * The longer side and the place of all that is drawn, unless a few strays make it many times as large as the
 * rest. The numbers of the changes would then cover the whole drawing, and the legend be far away from it.
 */
function* sheetSizeSteps(doc: Document, whole: Box): Steps<SheetSize> {
  const boxes: Box[] = []
  for (const entity of doc.entities) {
    const box = boxOrNull(entity, doc)
    if (finiteBox(box)) boxes.push(box)
    yield
  }
  const skipped = Math.floor(boxes.length * STRAYS)
  const between = (low: 'minx' | 'miny', high: 'maxx' | 'maxy'): [number, number] => {
    const lows = Float64Array.from(boxes, (box) => box[low]).sort()
    const highs = Float64Array.from(boxes, (box) => box[high]).sort()
    const last = boxes.length - 1
    if (skipped || last < 2) return [lows[skipped], highs[last - skipped]]
    return highs[last] - lows[1] < highs[last - 1] - lows[0]
      ? [lows[1], highs[last]]
      : [lows[0], highs[last - 1]]
  }
  const [minx, maxx] = between('minx', 'maxx')
  const [miny, maxy] = between('miny', 'maxy')
  const usual = { minx, miny, maxx, maxy }
  const extent = longerSide(usual)
  if (!(extent > 0 && extent * 10 < longerSide(whole))) {
    return { extent: longerSide(whole), place: whole }
  }
  const nearby = widened(usual, extent)
  const near = boxes.filter((box) => boxInside(box, nearby))
  return { extent, place: near.reduce((all, box) => unionBox(all, box) as Box, usual) }
}

export function buildCompareDoc(
  a: Document,
  b: Document,
  result: CompareResult,
  texts?: LegendTexts,
): Document {
  return drain(buildCompareSteps(a, b, result, texts))
}

/** What the objects of a drawing are drawn with; a name that is there already keeps its meaning. */
function addTables(doc: Document, source: Document): void {
  const missing = <Value extends object>(
    from?: ReadonlyMap<string, Value>,
    to?: Map<string, Value>,
  ) => {
    const all = to ?? new Map<string, Value>()
    for (const [name, value] of from ?? []) {
      // The references themselves are plain blocks here, so nothing comes and goes with their files.
      if (!all.has(name))
        all.set(name, 'xrefDep' in value ? { ...value, xrefDep: undefined } : value)
    }
    return all
  }
  missing(source.linetypes, doc.linetypes)
  missing(source.textStyles, doc.textStyles)
  doc.dimStyles = missing(source.dimStyles, doc.dimStyles)
  const mlineStyles = Array.from(source.mlineStyles ?? [], ([name, style]) => {
    const elements = style.elements.map((element) => ({ ...element, color: BYLAYER }))
    return [name, { ...style, elements }] as const
  })
  doc.mlineStyles = missing(new Map(mlineStyles), doc.mlineStyles)
  doc.images = missing(source.images, doc.images)
}

/** All that is drawn, later ones over earlier ones. Unchanged objects of A are those of B. */
function* drawnSteps(result: CompareResult): Steps<Drawn[]> {
  const { same, added, removed, changed, topM, offset } = result
  const whole = new WholeEntities(result)
  for (const [i, pair] of same.entries()) {
    if (i % 16_384 === 0) yield 0
    whole.note('a', pair.a, 'same')
    whole.note('b', pair.b, 'same')
  }
  for (const pair of changed) {
    whole.note('a', pair.a, 'changed')
    whole.note('b', pair.b, 'changed')
  }
  for (const e of removed) whole.note('a', e, 'removed')
  for (const e of added) whole.note('b', e, 'added')
  yield 0

  const drawn: Drawn[] = []
  const draw = (entities: Iterable<Entity>, status: Status, side: 'a' | 'b') => {
    for (const e of entities) drawn.push([e, status, side])
  }
  draw(whole.all('b', 'same'), 'same', 'b')
  for (const [i, { b }] of same.entries()) {
    if (i % 16_384 === 0) yield 0
    if (!whole.holds('b', b, 'same')) drawn.push([b, 'same', 'b'])
  }
  for (const { a, b, why } of changed) {
    if (why === 'props') drawn.push([b, 'props', 'b'])
    else drawn.push([a, 'changedA', 'a'], [b, 'changed', 'b'])
  }
  const wholeRemoved = whole.all('a', 'removed')
  draw(
    wholeRemoved.map((top) => transformEntity(top, topM.get(top) ?? offset.m)),
    'removed',
    'a',
  )
  draw(
    removed.filter((e) => !whole.holds('a', e, 'removed')),
    'removed',
    'a',
  )
  draw(whole.all('b', 'added'), 'added', 'b')
  draw(
    added.filter((e) => !whole.holds('b', e, 'added')),
    'added',
    'b',
  )
  return drawn
}

type Fate = 'same' | 'changed' | 'removed' | 'added'

/** Finds the INSERTs and DIMENSIONs whose parts all met the same fate: they are drawn as what they are. */
class WholeEntities {
  private readonly result: CompareResult
  private readonly fates = {
    a: new Map<Entity, Fate | 'mixed'>(),
    b: new Map<Entity, Fate | 'mixed'>(),
  }

  constructor(result: CompareResult) {
    this.result = result
  }

  note(side: 'a' | 'b', piece: Entity, fate: Fate): void {
    const top = this.result.topOf.get(piece)
    // A block that only shows more or less of itself is still whole; its boundaries are drawn over it.
    if (!top || this.result.clips.has(piece)) return
    const fates = this.fates[side]
    const known = fates.get(top)
    if (known === undefined) fates.set(top, this.result.partial.has(top) ? 'mixed' : fate)
    else if (known !== fate) fates.set(top, 'mixed')
  }

  all(side: 'a' | 'b', fate: Fate): Entity[] {
    return [...this.fates[side]].flatMap(([top, known]) => (known === fate ? [top] : []))
  }

  /** Whether the piece is drawn with the whole entity that it comes from. */
  holds(side: 'a' | 'b', piece: Entity, fate: Fate): boolean {
    const top = this.result.topOf.get(piece)
    return top !== undefined && this.fates[side].get(top) === fate
  }
}
