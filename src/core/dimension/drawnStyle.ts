/**
 * The style that a dimension is drawn in: the one it names, with what it sets for itself. A style without a
 * scale of its own (DIMSCALE 0) leaves it to each dimension, whose text still shows it.
 */
import { ownDimStyle, resolveDimStyle, withDimOverrides } from '../model/dimensionStyles.ts'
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
  return drawnWith(doc, e, style, ownVariables(doc, e, style))
}

/** The style as the dimension is drawn in it, with these variables for itself. */
export function drawnWith(
  doc: Document,
  e: Shown,
  style: DimensionStyle,
  variables: DimensionOverrides | undefined,
  isOnSheet = isSheet(doc),
): DimensionStyle {
  const own = withLengthFactor(withDimOverrides(style, variables), isOnSheet)
  return withTextHeight(doc, e, style, own)
}

/** The height that the text style of a dimension style has for itself, or 0. */
export const fixedTextHeight = (doc: Document, style: DimensionStyle): number =>
  textStyleOf(doc, textOf(style, 'DIMTXSTY'))?.height ?? 0

/**
 * `own`, which is `style` as the dimension sees it, with the height that its text style has for itself: that counts
 * before the one of the dimension style, and is as large in the drawing, whatever the scale; only where the style
 * has no scale is it that on paper. A dimension that was drawn or brought along in its own height keeps that.
 */
function withTextHeight(
  doc: Document,
  e: Shown,
  style: DimensionStyle,
  own: DimensionStyle,
): DimensionStyle {
  const height = fixedTextHeight(doc, own)
  if (!height) return own
  const scale = dimensionScale(own)
  const shown = shownTextHeight(doc, e)
  const ownHeight = numberOf(own, 'DIMTXT', 0) * scale
  const keepsOwn = shown ? Math.abs(shown - ownHeight) < 1e-6 * ownHeight : hasOwnHeight(e)
  if (keepsOwn) return own
  return { ...own, DIMTXT: hasScale(style) ? height / scale : height }
}

const hasOwnHeight = ({ dimOverrides }: Shown): boolean => dimOverrides?.DIMTXT !== undefined

/** What is one dimension's alone: its prefix, its tolerance, lines that it hides, the place of its text. */
const ONES_OWN: ReadonlySet<string> = new Set([
  ...['DIMPOST', 'DIMAPOST', 'DIMTOL', 'DIMLIM', 'DIMTP', 'DIMTM'],
  ...['DIMSE1', 'DIMSE2', 'DIMSD1', 'DIMSD2'],
  ...['DIMJUST', 'DIMTMOVE', 'DIMTIX', 'DIMATFIT', 'DIMSOXD'],
])

/** The variables that a dimension sets for itself and the next one of its row needs, to look and measure as it does. */
export function variablesOfRow({ dimOverrides = {} }: DimensionEntity): DimensionOverrides {
  const shared = Object.entries(dimOverrides).filter(([name]) => !ONES_OWN.has(name))
  return Object.fromEntries(shared)
}

/** How long the arrowheads of a dimension or leader are, and the hook line of a leader. */
export function arrowLength(
  doc: Document,
  e: Pick<Shown, 'style' | 'dimOverrides'>,
  isOnSheet = isSheet(doc),
): number {
  const style = ownDimStyle(doc, e)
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

function scaleOfText(doc: Document, e: Shown, style: DimensionStyle): number {
  const height = fixedTextHeight(doc, style) || numberOf(style, 'DIMTXT', 0)
  return height > 0 ? shownTextHeight(doc, e) / height : 0
}

/** The height of the text in the picture of a dimension; 0 when it has none. */
function shownTextHeight(doc: Document, { block }: Shown): number {
  const picture = blockNamed(doc, block)
  const [text] = picture ? textsIn(doc, picture) : []
  return text?.height ?? 0
}
