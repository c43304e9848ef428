/**
 * The text of a dimension, composed in this one place: its measured value in the units, rounding and zero
 * suppression of its style, with tolerances or limits, the value in a second unit, the style's prefix and
 * suffix, and the text that a person put in its place.
 */
import { MOST_DECIMALS, settled, toPlaces } from '../geometry/rounding.ts'
import type { DimensionStyle } from '../model/types.ts'
import { stackCode } from '../text/mtext.ts'
import { numberOf, textOf } from './variables.ts'

const POINT = 46
const ENGINEERING = 3
const ARCHITECTURAL = 4
const NO_LEADING_ZERO = 4
const NO_TRAILING_ZEROS = 8

function decimalPlaces(decimals: number): number {
  return Math.min(MOST_DECIMALS, Math.max(0, Math.trunc(decimals) || 0))
}

/**
 * A number with `decimals` places; `suppressed` holds the zero suppression bits, `separator` the code
 * of the decimal separator. A value that rounds to zero has no sign.
 */
export function fmtDecimal(
  value: number,
  decimals: number,
  suppressed: number,
  separator = POINT,
): string {
  let text = toPlaces(Math.abs(value), decimalPlaces(decimals))
  const isZero = !/[1-9]/.test(text)
  if (suppressed & NO_TRAILING_ZEROS) text = text.replace(/(\.\d*?)0+$/, '$1').replace(/\.$/, '')
  if (suppressed & NO_LEADING_ZERO && text.startsWith('0.')) text = text.slice(1)
  // Control characters would break the line or the file.
  if (separator !== POINT && separator >= 32) {
    text = text.replace('.', () => String.fromCharCode(separator))
  }
  return value < 0 && !isZero ? `-${text}` : text
}

/** To the style's increment for lengths, where it has one. */
function rounded(value: number, style: DimensionStyle): number {
  const increment = numberOf(style, 'DIMRND', 0)
  // Scientific form shows more digits of a very small value.
  const measured = numberOf(style, 'DIMLUNIT', 2) === 1 ? value : settled(value)
  return increment > 0 ? Math.round(settled(measured / increment)) * increment : measured
}

/** A length, already scaled by DIMLFAC, as the style writes it. */
export function formatLinear(value: number, style: DimensionStyle): string {
  const shown = rounded(value, style)
  const decimals = numberOf(style, 'DIMDEC', 0)
  const suppressed = numberOf(style, 'DIMZIN', 0)
  switch (numberOf(style, 'DIMLUNIT', 2)) {
    case 1:
      return scientific(shown, decimals)
    case ENGINEERING:
      return engineering(shown, decimals, suppressed)
    case ARCHITECTURAL:
      return architectural(shown, decimals, suppressed)
    case 5:
      return fractional(shown, decimals)
    default:
      return fmtDecimal(shown, decimals, suppressed, numberOf(style, 'DIMDSEP', POINT))
  }
}

/** Whether the style takes lengths for inches, and writes them as feet and inches. */
export function isInFeet(style: DimensionStyle): boolean {
  return [ENGINEERING, ARCHITECTURAL].includes(numberOf(style, 'DIMLUNIT', 2))
}

function scientific(value: number, decimals: number): string {
  return value.toExponential(decimalPlaces(decimals)).replace('e', 'E')
}

/** Inches as feet and decimal inches. */
function engineering(inches: number, decimals: number, suppressed: number): string {
  const places = decimalPlaces(decimals)
  // Rounding comes first, so that 23.999 is 2 feet and never 1 foot and 12 inches.
  const magnitude = Number(toPlaces(Math.abs(inches), places))
  const feet = Math.floor(magnitude / 12 + 1e-12)
  const rest = Math.max(0, magnitude - 12 * feet)
  const text = `${fmtDecimal(rest, places, suppressed & (NO_LEADING_ZERO | NO_TRAILING_ZEROS))}"`
  const hasInches = Number(rest.toFixed(places)) > 0
  return signed(inches, magnitude, feetAndInches(feet, text, hasInches, suppressed))
}

/** Inches as feet, whole inches and a fraction. */
function architectural(inches: number, decimals: number, suppressed: number): string {
  const denominator = 2 ** decimalPlaces(decimals)
  const parts = Math.round(Math.abs(inches) * denominator)
  const feet = Math.floor(parts / (12 * denominator))
  const rest = parts - feet * 12 * denominator
  const whole = Math.floor(rest / denominator)
  const fraction = reduced(rest - whole * denominator, denominator)
  const text = `${whole}${fraction ? ` ${fraction}` : ''}"`
  return signed(inches, parts, feetAndInches(feet, text, rest > 0, suppressed))
}

function fractional(value: number, decimals: number): string {
  const denominator = 2 ** decimalPlaces(decimals)
  const parts = Math.round(Math.abs(value) * denominator)
  const whole = Math.floor(parts / denominator)
  const fraction = reduced(parts - whole * denominator, denominator)
  const text = !fraction ? String(whole) : whole ? `${whole} ${fraction}` : fraction
  return signed(value, parts, text)
}

function signed(value: number, shown: number, text: string): string {
  return value < 0 && shown > 0 ? `-${text}` : text
}

/** A fraction over a power of two in its lowest terms; empty for none. */
function reduced(numerator: number, denominator: number): string {
  if (!numerator) return ''
  let [top, bottom] = [numerator, denominator]
  while (top % 2 === 0) {
    top /= 2
    bottom /= 2
  }
  return `${top}/${bottom}`
}

/** The low bits of DIMZIN: 0 drops zero feet and zero inches, 1 keeps both, 2 zero feet, 3 zero inches. */
function feetAndInches(
  feet: number,
  inchText: string,
  hasInches: boolean,
  suppressed: number,
): string {
  const zeros = suppressed & 3
  const showFeet = feet !== 0 || zeros === 1 || zeros === 2
  const showInches = hasInches || zeros === 1 || zeros === 3 || feet === 0
  if (!showFeet) return inchText
  return showInches ? `${feet}'-${inchText}` : `${feet}'`
}

export function formatAngle(radians: number, style: DimensionStyle): string {
  const own = numberOf(style, 'DIMADEC', -1)
  const decimals = own < 0 ? numberOf(style, 'DIMDEC', 0) : own
  const zeros = numberOf(style, 'DIMAZIN', 0)
  const suppressed = (zeros & 1 ? NO_LEADING_ZERO : 0) | (zeros & 2 ? NO_TRAILING_ZEROS : 0)
  const write = (value: number) =>
    fmtDecimal(value, decimals, suppressed, numberOf(style, 'DIMDSEP', POINT))
  const degrees = (radians * 180) / Math.PI
  switch (numberOf(style, 'DIMAUNIT', 0)) {
    case 1: {
      const seconds = Math.round(Math.abs(degrees) * 3600)
      const minutes = Math.floor(seconds / 60)
      return `${Math.floor(minutes / 60)}°${minutes % 60}'${seconds % 60}"`
    }
    case 2:
      return `${write((radians * 200) / Math.PI)}g`
    case 3:
      return `${write(radians)}r`
    default:
      return `${write(degrees)}°`
  }
}

/** The whole text of a length, which is already scaled by DIMLFAC; `sign` tells its kind, as "R" does. */
export function lengthText(
  length: number,
  sign: string,
  style: DimensionStyle,
  override: string | null | undefined,
): string {
  const measured = sign + withTolerance(length, style, formatLinear)
  const alternate = isOn(style, 'DIMALT') ? alternateText(length, style) : ''
  return composeText(measured, style, override, alternate)
}

/** The whole text of an angle. */
export function angleText(
  radians: number,
  style: DimensionStyle,
  override: string | null | undefined,
): string {
  // Its tolerances are given in the unit that it is shown in.
  const unit = { 2: Math.PI / 200, 3: 1 }[numberOf(style, 'DIMAUNIT', 0)] ?? Math.PI / 180
  const write: Writer = (value, as) => formatAngle(value * unit, as)
  return composeText(withTolerance(radians / unit, style, write), style, override)
}

type Writer = (value: number, style: DimensionStyle) => string

const isOn = (style: DimensionStyle, variable: string) => numberOf(style, variable, 0) !== 0

/** What the record of a style means when it leaves these out. */
const TOLERANCE_DECIMALS = 4
const ALTERNATE_DECIMALS = 2
export const MILLIMETRES_IN_INCH = 25.4

/** The value with what DIMTOL or DIMLIM add to it: as MTEXT, where two numbers stand over each other. */
function withTolerance(value: number, style: DimensionStyle, write: Writer): string {
  const isLimits = isOn(style, 'DIMLIM')
  if (!isLimits && !isOn(style, 'DIMTOL')) return write(value, style)
  const plus = numberOf(style, 'DIMTP', 0)
  const minus = numberOf(style, 'DIMTM', 0)
  const decimals = numberOf(style, 'DIMTDEC', TOLERANCE_DECIMALS)
  const precise: DimensionStyle = {
    ...style,
    DIMDEC: decimals,
    DIMADEC: decimals,
    DIMZIN: numberOf(style, 'DIMTZIN', 0),
    DIMRND: 0,
  }
  const size = numberOf(style, 'DIMTFAC', 1)
  const sized = (text: string) => (size > 0 && size !== 1 ? `{\\H${size}x;${text}}` : text)
  const stacked = (a: string, b: string) => sized(stackCode({ a, b, type: '^' }))
  if (isLimits) {
    const nominal = rounded(value, style)
    return stacked(write(nominal + plus, precise), write(nominal - minus, precise))
  }
  const aligned = `\\A${numberOf(style, 'DIMTOLJ', 1)};${write(value, style)}`
  if (plus === minus) return aligned + sized(`±${write(plus, precise)}`)
  const signed = (amount: number) => (amount > 0 ? '+' : '') + write(amount, precise)
  return aligned + stacked(signed(plus), signed(-minus))
}

/** Unit codes of the second unit that name the same unit as another: their fractions only look different. */
const SAME_UNIT: Readonly<Record<number, number>> = { 6: 4, 7: 5, 8: 2 }

/** The length in the style's second unit, in brackets. */
function alternateText(length: number, style: DimensionStyle): string {
  const factor = numberOf(style, 'DIMALTF', MILLIMETRES_IN_INCH)
  const units = numberOf(style, 'DIMALTU', 2)
  const second: DimensionStyle = {
    ...style,
    DIMLUNIT: SAME_UNIT[units] ?? units,
    DIMDEC: numberOf(style, 'DIMALTD', ALTERNATE_DECIMALS),
    DIMZIN: numberOf(style, 'DIMALTZ', 0),
    DIMRND: numberOf(style, 'DIMALTRND', 0),
    DIMTP: numberOf(style, 'DIMTP', 0) * factor,
    DIMTM: numberOf(style, 'DIMTM', 0) * factor,
    DIMTDEC: numberOf(style, 'DIMALTTD', ALTERNATE_DECIMALS),
    DIMTZIN: numberOf(style, 'DIMALTTZ', 0),
    // The separator is one of decimal numbers, where the first unit has them.
    DIMDSEP: numberOf(style, 'DIMLUNIT', 2) === 2 ? numberOf(style, 'DIMDSEP', POINT) : POINT,
  }
  const value = withTolerance(length * factor, second, formatLinear)
  return `[${inTemplate(textOf(style, 'DIMAPOST') ?? '', '[]', value)}]`
}

/**
 * What the dimension shows: the measured text in the style's template, in the override. An override may
 * place the text of the second unit by "[]"; elsewhere it follows the first.
 */
export function composeText(
  measured: string,
  style: DimensionStyle,
  override: string | null | undefined,
  alternate = '',
): string {
  if (override === ' ') return ''
  const text = inTemplate(textOf(style, 'DIMPOST') ?? '', '<>', measured)
  if (alternate && override?.includes('[]')) {
    return onSides(fill(fill(override, '<>', onSides(text)), '[]', alternate))
  }
  const both = alternate ? text + (text.endsWith(BELOW) ? '' : ' ') + alternate : text
  return onSides(override ? fill(override, '<>', onSides(both)) : both)
}

/** What follows it stands below the dimension line; only there when both sides have something to show. */
export const BELOW = '\\X'

function onSides(text: string): string {
  if (!text.includes(BELOW)) return text
  const [above, ...below] = text.split(BELOW)
  const rest = below.join('')
  return above && rest ? above + BELOW + rest : above + rest
}

/** The text with its parts below each other, where no dimension line runs between them. */
export const onOneSide = (text: string): string => text.replace(BELOW, '\\P')

/** Without a place for the value, the template follows it. */
function inTemplate(template: string, place: string, value: string): string {
  return template.includes(place) ? fill(template, place, value) : value + template
}

/** The first `place` stands for the value; a function as replacement keeps "$&" what it is. */
function fill(template: string, place: string, value: string): string {
  return template.replace(place, () => value)
}
