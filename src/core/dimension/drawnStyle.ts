/**
 * The style that a dimension is drawn in: the one it names, with what it sets for itself. A style without a
 * scale of its own (DIMSCALE 0) leaves it to each dimension, whose text still shows it.
 */
import { resolveDimStyle, withDimOverrides } from '../model/dimensionStyles.ts'
import { rootOf, textStyleOf } from '../model/document.ts'
import type {
  DimensionEntity,
  DimensionOverrides,
  DimensionStyle,
  Document,
} from '../model/types.ts'
import { blockNamed } from './blockNames.ts'
import { textsIn } from './pictureTexts.ts'
import { dimensionScale } from './sketch.ts'
import { numberOf, textOf } from './variables.ts'

type Shown = Pick<DimensionEntity, 'block' | 'style' | 'dimOverrides'>

export const hasScale = (style: DimensionStyle): boolean => numberOf(style, 'DIMSCALE', 1) > 0

export function drawnStyle(
  doc: Document,
  e: Shown,
  style: DimensionStyle = resolveDimStyle(doc, e.style),
): DimensionStyle {
  const own = withDimOverrides(style, ownVariables(doc, e, style))
  return withTextHeight(doc, e, withLengthFactor(own, isSheet(doc)))
}

/**
 * A text style with a height of its own gives it to dimensions, whatever their style says. Only those that were
 * drawn before it had one still show theirs, and keep it.
 */
export function withTextHeight(
  doc: Document,
  { block }: Pick<Shown, 'block'>,
  style: DimensionStyle,
): DimensionStyle {
  const height = textStyleOf(doc, textOf(style, 'DIMTXSTY'))?.height ?? 0
  if (!(height > 0)) return style
  const scale = dimensionScale(style)
  const picture = blockNamed(doc, block)
  const [text] = picture ? textsIn(doc, picture) : []
  const own = numberOf(style, 'DIMTXT', 0) * scale
  const isOlder = !!text && Math.abs(text.height - own) < 1e-6 * own
  return isOlder ? style : { ...style, DIMTXT: height / scale }
}

/** How long the arrowheads of a dimension or leader are, and the hook line of a leader. */
export function arrowLength(
  doc: Document,
  e: Pick<Shown, 'style' | 'dimOverrides'>,
  isOnSheet = isSheet(doc),
): number {
  const style = withDimOverrides(resolveDimStyle(doc, e.style), e.dimOverrides)
  const hasOwnScale = hasScale(style) || isOnSheet
  const scale = hasOwnScale ? dimensionScale(style) : (rootOf(doc).header.dimScale ?? 1)
  return numberOf(style, 'DIMASZ', 0) * scale
}

export const isSheet = (doc: Document): boolean => doc.layout !== undefined

/** A length factor below 0 was meant for sheets: the model is measured as it is. */
export function withLengthFactor(style: DimensionStyle, isOnSheet: boolean): DimensionStyle {
  const factor = numberOf(style, 'DIMLFAC', 1)
  return factor < 0 ? { ...style, DIMLFAC: isOnSheet ? -factor : 1 } : style
}

/** The variables that the dimension sets for itself, its scale among them where the style has none. */
export function ownVariables(
  doc: Document,
  e: Shown,
  style: DimensionStyle,
): DimensionOverrides | undefined {
  const merged = withDimOverrides(style, e.dimOverrides)
  if (hasScale(merged)) return e.dimOverrides
  const scale = scaleOfText(doc, e, merged) || rootOf(doc).header.dimScale
  return scale ? { ...e.dimOverrides, DIMSCALE: scale } : e.dimOverrides
}

export function withoutScale(e: DimensionEntity): DimensionEntity {
  if (!e.dimOverrides) return e
  const { DIMSCALE: _scale, ...dimOverrides } = e.dimOverrides
  return { ...e, dimOverrides }
}

/** The dimension with the scale that `model` has for itself, or none. */
export function scaledLike(
  doc: Document,
  e: DimensionEntity,
  model: DimensionEntity,
): DimensionEntity {
  const scale = ownVariables(doc, model, resolveDimStyle(doc, model.style))?.DIMSCALE
  const scaled = withoutScale(e)
  if (scale === undefined) return scaled
  return { ...scaled, dimOverrides: { ...scaled.dimOverrides, DIMSCALE: scale } }
}

function scaleOfText(doc: Document, { block }: Shown, style: DimensionStyle): number {
  const height = numberOf(style, 'DIMTXT', 0)
  if (!(height > 0)) return 0
  const picture = blockNamed(doc, block)
  const [text] = picture ? textsIn(doc, picture) : []
  return text ? text.height / height : 0
}
