/**
 * Dimensions and leaders that come from another drawing. What their style says otherwise there comes along, so that
 * each still looks as it did; in other units, only a plain number is measured anew.
 */
import { shiftDimension, transformDimension } from '../dimension/dimension.ts'
import { drawnStyle, fixedTextHeight } from '../dimension/drawnStyle.ts'
import { numberOf, textOf } from '../dimension/variables.ts'
import { explode } from '../geometry/explode.ts'
import { apply, isTranslation, matScale } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { DIMVARS_OVERRIDE, resolveDimStyle, withDimOverrides } from '../model/dimensionStyles.ts'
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
  const textStyles = new Map(source.textStyles)
  for (const [name, style] of textStyles) {
    textStyles.set(name, { ...style, height: style.height * scale })
  }
  return { ...source, dimStyles, textStyles }
}

/** People see the numbers of a style, and change them. */
function readable(style: DimensionStyle): DimensionStyle {
  const [DIMSCALE, DIMLFAC] = [style.DIMSCALE, style.DIMLFAC].map((factor) =>
    Number(Number(factor).toPrecision(12)),
  )
  return { ...style, DIMSCALE, DIMLFAC }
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
  const style = drawnStyle({ ...source, blocks: doc.blocks, layout: doc.layout }, e)
  const wanted =
    scale === 1
      ? withDimOverrides(resolveDimStyle(source, e.style), e.dimOverrides)
      : inOtherUnits(style, scale, isAngle(e.def))
  const here = resolveDimStyle(doc, e.style)
  const number = (e.measurement ?? Number.NaN) * scale
  const rounded = ({ DIMDEC }: DimensionStyle) => {
    const parts = 10 ** Number(DIMDEC)
    return Math.round(number * parts) / parts
  }
  // Where the decimals of its neighbours say as much, it has these.
  if (wanted.DIMDEC !== style.DIMDEC && rounded(here) === rounded(wanted)) {
    wanted.DIMDEC = here.DIMDEC
  }
  const dimOverrides = ownVariables(e, wanted, here)
  // Its text style may have another height for itself here.
  if (scale !== 1 && fixedTextHeight(doc, wanted))
    dimOverrides.DIMTXT = numberOf(wanted, 'DIMTXT', 0)
  const copy = Object.keys(dimOverrides).length ? { ...e, dimOverrides } : e
  if (isTranslation(m)) return { dimension: shiftDimension(doc, copy, m), isRedrawn: false }
  // Beside a picture in the old units, the heights in the new ones would mean nothing.
  const dimension = transformDimension(doc, { ...copy, block: '' }, m)
  const picture = explode(e, doc)
  const block = doc.blocks.get(dimension.block)
  if (!block || !picture.length || !saysTheSame(e.def, style)) return { dimension, isRedrawn: true }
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
  let wanted = withDimOverrides(resolveDimStyle(source, e.style), e.dimOverrides)
  if (scale !== 1) {
    const DIMSCALE = numberOf(wanted, 'DIMSCALE', 1) || (source.header.dimScale ?? 1)
    wanted = inOtherUnits({ ...wanted, DIMSCALE }, scale)
  }
  const dimOverrides = ownVariables(e, wanted, resolveDimStyle(doc, e.style))
  if (Object.keys(dimOverrides).length) e.dimOverrides = dimOverrides
}

const isAngle = (def: DimensionDefinition | undefined): boolean =>
  def?.kind === 'angular' || def?.kind === 'angular3'

/** Whether the text stays right in other units: an angle, a fixed text, or a number that isn't plain. */
function saysTheSame(def: DimensionDefinition | undefined, style: DimensionStyle): boolean {
  if (isAngle(def)) return true
  if (def?.text && !def.text.includes('<>')) return true
  return !isPlain(style)
}

/** Whether the style shows the bare number of drawing units. */
function isPlain(style: DimensionStyle): boolean {
  return (
    [0, 1].includes(Math.abs(numberOf(style, 'DIMLFAC', 1))) &&
    numberOf(style, 'DIMLUNIT', DECIMAL) <= DECIMAL &&
    ['', '<>'].includes(textOf(style, 'DIMPOST') ?? '') &&
    ['DIMTOL', 'DIMLIM', 'DIMALT', 'DIMRND'].every((variable) => !numberOf(style, variable, 0))
  )
}

function inOtherUnits(style: DimensionStyle, scale: number, isAngle = false): DimensionStyle {
  const wanted: DimensionStyle = { ...style, DIMSCALE: numberOf(style, 'DIMSCALE', 1) * scale }
  if (isAngle) return wanted
  if (isPlain(style)) {
    // A metre takes three decimals more than the millimetres had, and these take three less.
    const more = Math.ceil(-Math.log10(scale) - 1e-9)
    const decimals = numberOf(style, 'DIMDEC', 0) + more
    wanted.DIMDEC = Math.min(MOST_DECIMALS, Math.max(0, decimals))
  } else wanted.DIMLFAC = (numberOf(style, 'DIMLFAC', 1) || 1) / scale
  return wanted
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
