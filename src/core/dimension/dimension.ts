/**
 * DIMENSION entities and the anonymous blocks that show them: making one, building it again after an
 * edit, and moving it. A changed dimension gets a new block, so that undo finds the old one as it was.
 */
import { explode } from '../geometry/explode.ts'
import { apply, applyVec, DEG, inTurn, isTranslation, linearAngle } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { ensureDimStyle, resolveDimStyle } from '../model/dimensionStyles.ts'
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
import { buildDimension } from './build.ts'
import { movedTags } from './codec.ts'
import { drawnWith, ownVariables } from './drawnStyle.ts'
import { notePicture, turnsWithPicture } from './picture.ts'

function styleOf(doc: Document, e: DimensionEntity): DimensionStyle {
  return resolveDimStyle(doc, e.style)
}

/** Builds the dimension into its own block and takes over what was measured; `e` is changed in place. */
export function applyBuild(
  doc: Document,
  e: DimensionEntity,
  style: DimensionStyle,
  isOnSheet?: boolean,
): DimensionEntity {
  const drawn = drawnWith(doc, e, style, e.dimOverrides, isOnSheet)
  return buildInto(doc, e, drawn, blockNamed(doc, e.block))
}

function buildInto(
  doc: Document,
  e: DimensionEntity,
  drawn: DimensionStyle,
  existing: Block | null,
): DimensionEntity {
  if (!e.def) throw new Error('dimension has no definition to regenerate from')
  const build = buildDimension(e.def, drawn, (name) => blockNamed(doc, name))
  const block = existing ?? addBlock(doc, e.block)
  block.entities.length = 0
  for (const entity of build.entities) addEntity(doc, entity, block.entities)
  notePicture(block)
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
  return addEntity(doc, buildInto(doc, e, drawnWith(doc, e, style, e.dimOverrides), null))
}

/** Builds `e` again into the block it names; `e` is changed in place. */
export function regenerateDimension(
  doc: Document,
  e: DimensionEntity,
  style: DimensionStyle = styleOf(doc, e),
): DimensionEntity {
  if (!e.def) throw new Error('dimension has no definition to regenerate from')
  e.text = e.def.text ?? ''
  const overrides = ownVariables(doc, e, style)
  if (overrides) e.dimOverrides = overrides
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
  const overrides = ownVariables(doc, e, style)
  if (overrides) copy.dimOverrides = overrides
  return buildInto(doc, copy, drawnWith(doc, e, style, copy.dimOverrides), null)
}

/** A copy of `e`, its measured points moved by the matrix. Text and arrows keep their sizes. */
export function transformDimension(doc: Document, e: DimensionEntity, m: Matrix): DimensionEntity {
  return rebuildDimension(doc, e, e.def && movedDefinition(e.def, m))
}

/** As `transformEntity`, but a dimension that can be built anew stays one. */
export function transformInDrawing(doc: Document, e: Entity, m: Matrix): Entity {
  if (e.type !== 'DIMENSION' || !e.def) return transformEntity(e, m)
  const keepsPicture = isTranslation(m) || turnsWithPicture(doc, e, m)
  return keepsPicture ? shiftDimension(doc, e, m) : transformDimension(doc, e, m)
}

/**
 * A copy of `e` with all that it measures somewhere else, `m` being a move or a turn. Its picture and its
 * groups are copied, too: another program may have drawn it in ways that are not known here.
 */
export function shiftDimension(doc: Document, e: DimensionEntity, m: Matrix): DimensionEntity {
  const def = e.def && movedDefinition(e.def, m)
  const picture = explode(e, doc)
  if (!picture.length) return rebuildDimension(doc, e, def)
  const copy = shiftedAsWritten(doc, e, def, m) ?? rebuildDimension(doc, e, def)
  const block = addBlock(doc, copy.block)
  for (const piece of picture) addEntity(doc, transformEntity(piece, m), block.entities)
  if (e.p) copy.p = apply(m, e.p)
  return copy
}

/** Null when what a save would write for the dimension can't simply be moved. */
function shiftedAsWritten(
  doc: Document,
  e: DimensionEntity,
  def: DimensionDefinition | undefined,
  m: Matrix,
): DimensionEntity | null {
  const raw = e.raw?.length ? movedTags(e.raw, m, def) : null
  if (!raw && (e.raw?.length || !e.defPoint)) return null
  const { parent: _parent, ...own } = e
  const copy: DimensionEntity = { ...own, def, raw, block: anonBlockName(doc) }
  if (e.defPoint) copy.defPoint = apply(m, e.defPoint)
  if (e.textRot !== undefined) copy.textRot = e.textRot + linearAngle(m) / DEG
  return copy
}

export function movedDefinition(def: DimensionDefinition, m: Matrix): DimensionDefinition {
  const moved = redefined(def, (p) => apply(m, p))
  if (moved.kind === 'linear') {
    return { ...moved, angle: Number(turned(moved.angle ?? 0, m).toFixed(9)) % 360 }
  }
  if (moved.kind !== 'ordinate') return moved
  // What it measures from goes with the part, as it does in a file.
  const origin = moved.origin ?? apply(m, { x: 0, y: 0 })
  const isTurned = m[0] <= 0 || m[3] <= 0 || m[1] !== 0 || m[2] !== 0
  if (!isTurned) return { ...moved, origin }
  // The axis that it measures along counts: under a mirror, the two of them don't turn alike.
  const aside = moved.xType ? 0 : 90
  const direction = inTurn(turned((moved.direction ?? 0) + aside, m) - aside)
  return { ...moved, origin, direction: Number(direction.toFixed(12)) % 360 }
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
  return (Math.atan2(v.y, v.x) / DEG + 360) % 360
}
