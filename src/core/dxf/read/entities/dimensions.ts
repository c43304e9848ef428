/**
 * Dimensions. Their own groups are kept as read, so that a dimension nobody touched is saved as it
 * came; the definition made from them lets it be built again.
 */
import { dimDefFromTags } from '../../../dimension/codec.ts'
import { textsIn } from '../../../dimension/pictureTexts.ts'
import { dimOverridesFromXData } from '../../../model/dimensionStyles.ts'
import { makeDimension } from '../../../model/entities.ts'
import type { DimensionEntity, DimensionOverrides, RawPair } from '../../../model/types.ts'
import { decodeU } from '../../escapes.ts'
import type { Rec } from '../../records.ts'
import type { ReadContext } from '../readContext.ts'
import type { CommonProperties } from './commonProperties.ts'
import { pictureKey, WAY_CODES } from './movedPictures.ts'
import { ocsAxes } from './planProjection.ts'
import { pointAt } from './points.ts'

/** Groups of the entity part, which the entity's other fields hold. */
const COMMON_CODES: ReadonlySet<number> = new Set([0, 5, 8, 62, 420, 6, 370, 48, 60, 67])

export function readDimension(
  rec: Rec,
  o: CommonProperties,
  context: ReadContext,
): DimensionEntity {
  const ahead = context.dimensionsAhead.get(rec.a)
  if (ahead) return ahead
  const name = rec.str(2)
  const moved = context.movedPictures.size ? context.movedPictures.get(pictureKey(rec)) : undefined
  const block = moved?.name ?? context.blockAsDefined(name)
  const dimension = makeDimension(block ?? name, {
    ...o,
    dimType: rec.int(70),
    p: rec.has(11) ? pointAt(rec, 11) : null,
    text: rec.str(1),
  })
  dimension.style = rec.name(3, context.usualDimensionStyle)
  if (rec.has(42)) dimension.measurement = rec.num(42)
  const pairs = ownPairs(rec, isBlank(rec, dimension, context))
  const raw = moved && pairs ? pairs.filter(([code]) => !WAY_CODES.has(code)) : pairs
  dimension.raw = raw
  const isMissing = block === undefined && rec.has(10) && (rec.has(13) || rec.has(15))
  const definition = raw || isMissing ? dimDefFromTags(raw ?? rec.tags()) : null
  if (definition) {
    dimension.def = definition
    dimension.text = definition.text ?? ''
    if (isMissing) {
      context.withoutPicture.set(dimension, isOnSheet(rec))
      if (rec.int(60) === 1) dimension.invisible = true
      // Its picture is made in the plan: groups that put it on another plane would move it away.
      if (ocsAxes(rec)) dimension.raw = null
    }
  }
  const overrides = ownVariables(rec, context)
  if (overrides) dimension.dimOverrides = overrides
  return dimension
}

export const isOnSheet = (rec: Rec): boolean => rec.int(67) === 1

/** The dimension variables that a dimension or leader sets for itself. */
export function ownVariables(rec: Rec, context: ReadContext): DimensionOverrides | undefined {
  return rec.has(1001) ? dimOverridesFromXData(acadXData(rec), context.nameOfHandle) : undefined
}

/** The part of the record that each type has beside the common one. */
const TYPE_PARTS = [
  'AcDbAlignedDimension',
  'AcDbAlignedDimension',
  'AcDb2LineAngularDimension',
  'AcDbDiametricDimension',
  'AcDbRadialDimension',
  'AcDb3PointAngularDimension',
  'AcDbOrdinateDimension',
]

/**
 * Before R13 a record had no parts: all pairs stand in both, and each part is written with those that belong
 * there.
 */
function inParts(rec: Rec, pairs: readonly RawPair[]): RawPair[] | null {
  const type = rec.int(70) & 7
  const part = TYPE_PARTS[type]
  if (!part || !rec.has(10) || !(rec.has(13) || rec.has(15))) return null
  const parts: RawPair[] = [[100, 'AcDbDimension'], ...pairs]
  if (!rec.has(71)) parts.push([71, '5'])
  parts.push([100, part], ...pairs)
  if (type === 0) parts.push([100, 'AcDbRotatedDimension'])
  return parts
}

/**
 * Before R13, a text of one blank, which shows none, was written without the blank. An empty text shows the
 * measurement: the picture tells them apart.
 */
function isBlank(rec: Rec, { block }: DimensionEntity, { doc }: ReadContext): boolean {
  if (rec.has(100) || !rec.has(1) || rec.str(1)) return false
  const picture = doc.blocks.get(block)
  return !!picture?.entities.length && !textsIn(doc, picture).length
}

/** The pairs of the dimension itself, or null when it lacks what it measures. */
function ownPairs(rec: Rec, isBlank: boolean): RawPair[] | null {
  const { tk, a, b } = rec
  const pairs: RawPair[] = []
  let marked = false
  let inGroup = false
  for (let i = a + 1; i < b; i++) {
    const code = tk.codes[i]
    if (code === 102) {
      inGroup = !tk.val(i).startsWith('}')
      continue
    }
    if (inGroup || code >= 1000 || (code >= 330 && code <= 369) || COMMON_CODES.has(code)) continue
    const value = code === 1 && isBlank ? ' ' : tk.name(i)
    if (code === 100) {
      if (value === 'AcDbEntity') continue
      if (value === 'AcDbDimension') marked = true
    }
    pairs.push([code, value])
  }
  return marked ? pairs : inParts(rec, pairs)
}

/** The extended data of the application "ACAD" without its name. */
function acadXData(rec: Rec): RawPair[] {
  const { tk, b } = rec
  const pairs: RawPair[] = []
  let inside = false
  for (let i = rec.find(1001); i < b; i++) {
    const code = tk.codes[i]
    if (code === 1001) inside = tk.is(i, 'ACAD')
    else if (inside && code >= 1000) pairs.push([code, decodeU(tk.val(i))])
  }
  return pairs
}
