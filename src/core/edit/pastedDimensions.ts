/**
 * Dimensions and leaders that come from another drawing. What their style says otherwise there comes along, so that
 * each still looks as it did; in other units, only a plain number is measured anew.
 */
import { shiftDimension, transformDimension } from '../dimension/dimension.ts'
import {
  drawnStyle,
  fixedTextHeight,
  hasScale,
  isSheet,
  withLengthFactor,
} from '../dimension/drawnStyle.ts'
import { numberOf, textOf } from '../dimension/variables.ts'
import { explode } from '../geometry/explode.ts'
import { apply, isTranslation, matScale } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { DIMVARS_OVERRIDE, ownDimStyle, resolveDimStyle } from '../model/dimensionStyles.ts'
import { addEntity } from '../model/document.ts'
import { isSameName, nameKey } from '../model/names.ts'
import type {
  DimensionDefinition,
  DimensionEntity,
  DimensionOverrides,
  DimensionStyle,
  Document,
  Entity,
  LeaderEntity,
  Matrix,
} from '../model/types.ts'
import { Needs } from './neededNames.ts'

const DECIMAL = 2
const MOST_DECIMALS = 8
/** Off in a style that has no such variable. */
const SWITCHES = ['DIMTOL', 'DIMLIM', 'DIMALT', 'DIMSE1', 'DIMSE2', 'DIMSAH', 'DIMTSZ']

/**
 * `source` with only those dimension styles that it uses, for a drawing in which lengths are `scale` times as large:
 * new dimensions look there like those that come along. A file names others, too, which would only seem to be known.
 */
export function withUsedStyles(source: Document, scale: number): Document {
  const needs = new Needs(source)
  needs.visit(source.entities)
  const used = new Set([...needs.dimStyles].map(nameKey))
  const dimStyles = new Map<string, DimensionStyle>()
  for (const [name, style] of source.dimStyles ?? []) {
    if (!used.has(nameKey(name))) continue
    dimStyles.set(name, scale === 1 ? style : readable(inOtherUnits(style, scale)))
  }
  // Where a dimension style has no scale, its texts are as high on paper as their style says.
  const onPaper = [...dimStyles.values()]
    .filter((style) => !hasScale(style))
    .map((style) => nameKey(textOf(style, 'DIMTXSTY') ?? ''))
  const textStyles = new Map(source.textStyles)
  for (const [name, style] of textStyles) {
    if (onPaper.includes(nameKey(name))) continue
    textStyles.set(name, { ...style, height: style.height * scale })
  }
  return { ...source, dimStyles, textStyles }
}

/** People see the numbers of a style, and change them. */
function readable(style: DimensionStyle): DimensionStyle {
  const [DIMSCALE, DIMLFAC] = ['DIMSCALE', 'DIMLFAC'].map((variable) =>
    Number(numberOf(style, variable, 1).toPrecision(12)),
  )
  return { ...style, DIMSCALE, DIMLFAC }
}

/** What counts in one way on sheets and in another in the model counts for a copy, in place, as it does in `doc`. */
export function keepLengthFactor(doc: Document, copy: DimensionEntity): void {
  const style = ownDimStyle(doc, copy)
  const { DIMLFAC } = withLengthFactor(style, isSheet(doc))
  if (DIMLFAC !== style.DIMLFAC) copy.dimOverrides = { ...copy.dimOverrides, DIMLFAC }
}

export interface PastedDimension {
  dimension: DimensionEntity
  /** Its picture says it in the old units, so it has a new one. */
  isRedrawn: boolean
}

/**
 * The dimension in its new place, under the names of `doc`, which holds its picture already. `source` is the
 * drawing that it comes from.
 */
export function pastedDimension(
  doc: Document,
  source: Document,
  e: DimensionEntity,
  m: Matrix,
): PastedDimension {
  const scale = matScale(m)
  // Its picture is here already.
  const style = drawnStyle({ ...source, blocks: doc.blocks }, e)
  const here = resolveDimStyle(doc, e.style)
  // A style "mm" of a drawing in inches says of a length what that of a drawing in millimetres did.
  const isAnew = scale !== 1 && isPlain(style) && !isSame(1 / scale, here.DIMLFAC)
  const wanted = scale === 1 ? ownDimStyle(source, e) : inOtherUnits(style, scale, isAnew)
  if (isAnew) wanted.DIMDEC = decimalsBeside(here, style, scale, e.measurement)
  const dimOverrides = ownVariables(e, wanted, here)
  // Its text style may have another height for itself here, or none.
  const fixedHeight = scale === 1 ? fixedTextHeight(source, style) : 0
  if (fixedTextHeight(doc, style) !== fixedHeight)
    dimOverrides.DIMTXT = numberOf(style, 'DIMTXT', 0)
  const copy = Object.keys(dimOverrides).length ? { ...e, dimOverrides } : e
  if (isTranslation(m)) return { dimension: shiftDimension(doc, copy, m), isRedrawn: false }
  // Beside a picture in the old units, the heights in the new ones would mean nothing.
  const dimension = transformDimension(doc, { ...copy, block: '' }, m)
  const picture = explode(e, doc)
  const block = doc.blocks.get(dimension.block)
  if (!block || !picture.length || !saysTheSame(e.def, isAnew))
    return { dimension, isRedrawn: true }
  block.entities.length = 0
  for (const piece of picture) addEntity(doc, transformEntity(piece, m), block.entities)
  if (e.p) dimension.p = apply(m, e.p)
  return { dimension, isRedrawn: false }
}

/**
 * Lets a leader look as it did in `source`, in place, where lengths are `scale` times as large; and so a dimension in a
 * block, which has its picture and needs the rest only when that is drawn anew.
 */
export function keepLook(doc: Document, source: Document, e: Entity, scale = 1): void {
  if (e.type !== 'LEADER' && e.type !== 'DIMENSION') return
  let wanted = ownDimStyle(source, e)
  if (scale !== 1) {
    const DIMSCALE = numberOf(wanted, 'DIMSCALE', 1) || (source.header.dimScale ?? 1)
    wanted = inOtherUnits({ ...wanted, DIMSCALE }, scale)
  }
  const dimOverrides = ownVariables(e, wanted, resolveDimStyle(doc, e.style))
  if (Object.keys(dimOverrides).length) e.dimOverrides = dimOverrides
}

const isAngle = (def: DimensionDefinition | undefined): boolean =>
  def?.kind === 'angular' || def?.kind === 'angular3'

/** Whether the text stays right in other units: an angle, a fixed text, or a number that isn't measured anew. */
const saysTheSame = (def: DimensionDefinition | undefined, isAnew: boolean): boolean =>
  !isAnew || isAngle(def) || (!!def?.text && !def.text.includes('<>'))

/** Whether the style shows the bare number of drawing units. */
function isPlain(style: DimensionStyle): boolean {
  return (
    [0, 1].includes(Math.abs(numberOf(style, 'DIMLFAC', 1))) &&
    numberOf(style, 'DIMLUNIT', DECIMAL) <= DECIMAL &&
    ['', '<>'].includes(textOf(style, 'DIMPOST') ?? '') &&
    ['DIMTOL', 'DIMLIM', 'DIMALT', 'DIMRND'].every((variable) => !numberOf(style, variable, 0))
  )
}

function inOtherUnits(
  style: DimensionStyle,
  scale: number,
  isAnew = isPlain(style),
): DimensionStyle {
  const DIMSCALE = numberOf(style, 'DIMSCALE', 1) * scale
  if (!isAnew) return { ...style, DIMSCALE, DIMLFAC: (numberOf(style, 'DIMLFAC', 1) || 1) / scale }
  const ofAngles = numberOf(style, 'DIMADEC', -1)
  // Angles may have the decimals of lengths, and keep them.
  const DIMADEC = ofAngles < 0 ? numberOf(style, 'DIMDEC', 0) : ofAngles
  return { ...style, DIMSCALE, DIMADEC, DIMDEC: decimalsIn(style, scale) }
}

/** A metre takes three decimals more than the millimetres had, and these take three less. */
function decimalsIn(style: DimensionStyle, scale: number, toWhole = Math.ceil): number {
  const decimals = numberOf(style, 'DIMDEC', 0) + toWhole(-Math.log10(scale) - 1e-9)
  return Math.min(MOST_DECIMALS, Math.max(0, decimals))
}

/**
 * The decimals of a length that had those of `style`, beside others in the style `here`: as many as these have, where
 * that is enough. Between feet and metres no number fits quite, and each way there and back would add one.
 */
function decimalsBeside(
  here: DimensionStyle,
  style: DimensionStyle,
  scale: number,
  length = Number.NaN,
): number {
  const usual = numberOf(here, 'DIMDEC', 0)
  const most = decimalsIn(style, scale)
  const rounded = (decimals: number) => Math.round(length * scale * 10 ** decimals) / 10 ** decimals
  if (rounded(usual) === rounded(most)) return Math.min(most, usual)
  return Math.min(most, Math.max(usual, decimalsIn(style, scale, Math.round)))
}

/** What it must say for itself to look as `wanted`: all that it did, and where its style says something else. */
function ownVariables(
  { dimOverrides }: DimensionEntity | LeaderEntity,
  wanted: DimensionStyle,
  style: DimensionStyle,
): DimensionOverrides {
  const own = { ...dimOverrides }
  for (const [variable, value] of Object.entries(own)) {
    if (typeof value !== 'object') own[variable] = wanted[variable] ?? value
  }
  for (const variable of DIMVARS_OVERRIDE.keys()) {
    const value = wanted[variable] ?? (SWITCHES.includes(variable) ? 0 : undefined)
    if (value === undefined || isSame(value, style[variable] ?? 0)) continue
    own[variable] = value
  }
  return own
}

const isSame = (a: number | string, b: number | string): boolean =>
  typeof a === 'number'
    ? Math.abs(a - Number(b)) <= 1e-9 * Math.abs(a)
    : isSameName(a, String(b || ''))
