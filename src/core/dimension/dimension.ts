/**
 * DIMENSION entities and the anonymous blocks that show them: making one, building it again after an
 * edit, and moving it. A changed dimension gets a new block, so that undo finds the old one as it was.
 */
import { explode } from '../geometry/explode.ts'
import { apply, applyVec, DEG, isTranslation } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { ensureDimStyle, resolveDimStyle, withDimOverrides } from '../model/dimensionStyles.ts'
import { addBlock, addEntity } from '../model/document.ts'
import { type HeadOptions, makeDimension } from '../model/entities.ts'
import type {
  Block,
  DimensionDefinition,
  DimensionEntity,
  DimensionStyle,
  Document,
  Entity,
  Matrix,
  Point,
} from '../model/types.ts'
import { anonBlockName, blockNamed } from './blockNames.ts'
import { arrowKey, buildDimension, DRAWN_ARROWS } from './build.ts'
import { movedTags } from './codec.ts'
import { numberOf, textOf } from './variables.ts'

export { anonBlockName, retireBlockNames } from './blockNames.ts'
export {
  DIM_TYPE,
  dimDefFromTags,
  dimensionTags,
  dimTypeBits,
  r2000DimensionTags,
} from './codec.ts'

/** Group 70: a person moved the text away from where the program would put it. */
const TEXT_MOVED = 128

function styleOf(doc: Document, e: DimensionEntity): DimensionStyle {
  return resolveDimStyle(doc, e.style)
}

/** Builds the dimension into its own block and takes over what was measured; `e` is changed in place. */
export function applyBuild(
  doc: Document,
  e: DimensionEntity,
  style: DimensionStyle,
): DimensionEntity {
  return buildInto(doc, e, style, blockNamed(doc, e.block))
}

function buildInto(
  doc: Document,
  e: DimensionEntity,
  style: DimensionStyle,
  existing: Block | null,
): DimensionEntity {
  if (!e.def) throw new Error('dimension has no definition to regenerate from')
  const build = buildDimension(e.def, withDimOverrides(style, e.dimOverrides), (name) =>
    blockNamed(doc, name),
  )
  const block = existing ?? addBlock(doc, e.block)
  block.entities.length = 0
  for (const entity of build.entities) addEntity(doc, entity, block.entities)
  e.dimType = build.dimType
  e.p = { ...build.textMid }
  e.measurement = build.measurement
  e.dimText = build.text
  e.textRot = build.textRot
  e.defPoint = { ...build.P10 }
  e.raw = null
  return e
}

/** A new dimension in the drawing's model space, with its block. Not recorded for undo. */
export function createDimension(
  doc: Document,
  def: DimensionDefinition,
  styleName = 'ISO-25',
  props: HeadOptions = {},
): DimensionEntity {
  const style = ensureDimStyle(doc, styleName)
  const e = makeDimension(anonBlockName(doc), { ...props, text: def.text ?? '' })
  e.def = def
  e.style = style.name
  return addEntity(doc, buildInto(doc, e, style, null))
}

/** Builds `e` again into the block it names; `e` is changed in place. */
export function regenerateDimension(
  doc: Document,
  e: DimensionEntity,
  style: DimensionStyle = styleOf(doc, e),
): DimensionEntity {
  if (!e.def) throw new Error('dimension has no definition to regenerate from')
  e.text = e.def.text ?? ''
  return applyBuild(doc, e, style)
}

/** A copy of `e` with the same id, built from `def` into a new block; `e` and its block stay. */
export function rebuildDimension(
  doc: Document,
  e: DimensionEntity,
  def: DimensionDefinition | undefined = e.def,
  style: DimensionStyle = styleOf(doc, e),
): DimensionEntity {
  const { parent: _parent, ...own } = e
  const copy: DimensionEntity = { ...own, def, block: anonBlockName(doc), text: def?.text ?? '' }
  return buildInto(doc, copy, style, null)
}

/** A copy of `e`, its measured points moved by the matrix. Text and arrows keep their sizes. */
export function transformDimension(doc: Document, e: DimensionEntity, m: Matrix): DimensionEntity {
  return rebuildDimension(doc, e, e.def && movedDefinition(e.def, m))
}

/** As `transformEntity`, but a dimension that can be built anew stays one. */
export function transformInDrawing(doc: Document, e: Entity, m: Matrix): Entity {
  if (e.type !== 'DIMENSION' || !e.def) return transformEntity(e, m)
  const isSame = isTranslation(m) && measuresAlikeElsewhere(e)
  return isSame ? shiftDimension(doc, e, m) : transformDimension(doc, e, m)
}

/** Whether a moved dimension shows the same: an ordinate may measure from the origin of the drawing, which stays. */
export function measuresAlikeElsewhere({ def }: DimensionEntity): boolean {
  return !!def && (def.kind !== 'ordinate' || !!def.origin)
}

/**
 * A copy of `e` with all that it measures somewhere else. Its picture and its groups are copied, too:
 * another program may have drawn it in ways that are not known here.
 */
export function shiftDimension(
  doc: Document,
  e: DimensionEntity,
  translation: Matrix,
): DimensionEntity {
  const measured: DimensionDefinition | undefined =
    e.def?.kind === 'ordinate' ? { origin: { x: 0, y: 0 }, ...e.def } : e.def
  const def = measured && movedDefinition(measured, translation)
  const picture = explode(e, doc)
  if (!picture.length) return rebuildDimension(doc, e, def)
  const copy = shiftedAsWritten(doc, e, def, translation) ?? rebuildDimension(doc, e, def)
  const block = addBlock(doc, copy.block)
  for (const piece of picture) addEntity(doc, transformEntity(piece, translation), block.entities)
  if (e.p) copy.p = apply(translation, e.p)
  return copy
}

/** Null when what a save would write for the dimension can't simply be moved. */
function shiftedAsWritten(
  doc: Document,
  e: DimensionEntity,
  def: DimensionDefinition | undefined,
  translation: Matrix,
): DimensionEntity | null {
  const raw = e.raw?.length ? movedTags(e.raw, translation) : null
  if (!raw && (e.raw?.length || !e.defPoint)) return null
  const { parent: _parent, ...own } = e
  const copy: DimensionEntity = { ...own, def, raw, block: anonBlockName(doc) }
  if (e.defPoint) copy.defPoint = apply(translation, e.defPoint)
  return copy
}

export function movedDefinition(def: DimensionDefinition, m: Matrix): DimensionDefinition {
  const moved = redefined(def, (p) => apply(m, p))
  return moved.kind === 'linear' ? { ...moved, angle: turned(moved.angle ?? 0, m) } : moved
}

/** The definition with each of its points where `to` puts it. */
export function redefined(def: DimensionDefinition, to: (p: Point) => Point): DimensionDefinition {
  switch (def.kind) {
    case 'linear':
    case 'aligned':
      return { ...def, p1: to(def.p1), p2: to(def.p2), at: to(def.at) }
    case 'angular': {
      const [a, b, c, d] = [...def.l1, ...def.l2].map(to)
      return { ...def, l1: [a, b], l2: [c, d], at: to(def.at) }
    }
    case 'angular3':
      return { ...def, vertex: to(def.vertex), p1: to(def.p1), p2: to(def.p2), at: to(def.at) }
    case 'radius':
    case 'diameter':
      return { ...def, center: to(def.center), p: to(def.p) }
    case 'arc':
      return { ...def, center: to(def.center), p1: to(def.p1), p2: to(def.p2), at: to(def.at) }
    case 'jogged':
      return {
        ...def,
        center: to(def.center),
        chord: to(def.chord),
        override: to(def.override),
        jog: to(def.jog),
        at: to(def.at),
      }
    case 'ordinate': {
      const moved = { ...def, feature: to(def.feature), end: to(def.end) }
      if (def.origin) moved.origin = to(def.origin)
      return moved
    }
    default:
      return def satisfies never
  }
}

/** A direction in degrees after the matrix, from 0 up to 360. */
function turned(degrees: number, m: Matrix): number {
  const v = applyVec(m, { x: Math.cos(degrees * DEG), y: Math.sin(degrees * DEG) })
  const angle = (Math.atan2(v.y, v.x) / DEG + 360) % 360
  return Number(angle.toFixed(9)) % 360
}

/** What to tell when a dimension read from a file loses its look by being built here, or null. */
export function dimRegenNote(doc: Document, e: DimensionEntity): string | null {
  if (!e.raw) return null
  const style = withDimOverrides(styleOf(doc, e), e.dimOverrides)
  const common = textOf(style, 'DIMBLK') ?? ''
  const arrows = numberOf(style, 'DIMSAH', 0)
    ? [textOf(style, 'DIMBLK1') ?? common, textOf(style, 'DIMBLK2') ?? common]
    : [common]
  const arrowChanges = arrows.some(
    (name) => !DRAWN_ARROWS.has(arrowKey(name)) && !blockNamed(doc, name),
  )
  const textMoves = (e.dimType & TEXT_MOVED) !== 0
  if (!arrowChanges && !textMoves) return null
  const changed = [arrowChanges && 'arrow', textMoves && 'text'].filter(Boolean).join('/')
  return `Dimension regenerated with Kelvane's ${changed} placement.`
}

/** The notes on those of the entities that are dimensions, each once. */
export function dimRegenNotes(doc: Document, entities: Iterable<Entity>): string[] {
  const notes = new Set<string>()
  for (const e of entities) {
    const note = e.type === 'DIMENSION' && e.def ? dimRegenNote(doc, e) : null
    if (note) notes.add(note)
  }
  return [...notes]
}
