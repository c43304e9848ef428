/**
 * The text of a dimension: its measured value in the units, rounding and zero suppression of its
 * style, with the style's prefix and suffix and the text that a person put in its place.
 */
import type { DimensionStyle } from '../model/types.ts'
import { numberOf, textOf } from './variables.ts'

const POINT = 46
const NO_LEADING_ZERO = 4
const NO_TRAILING_ZEROS = 8
/** More decimals than this no style has; a file may say anything. */
const MOST_DECIMALS = 8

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
  // toFixed rounds the exact binary value and takes the larger digit on a tie: away from zero here.
  let text = Math.abs(value).toFixed(decimalPlaces(decimals))
  const isZero = !/[1-9]/.test(text)
  if (suppressed & NO_TRAILING_ZEROS) text = text.replace(/(\.\d*?)0+$/, '$1').replace(/\.$/, '')
  if (suppressed & NO_LEADING_ZERO && text.startsWith('0.')) text = text.slice(1)
  // Control characters would break the line or the file.
  if (separator !== POINT && separator >= 32) {
    text = text.replace('.', () => String.fromCharCode(separator))
  }
  return value < 0 && !isZero ? `-${text}` : text
}

/** A length, already scaled by DIMLFAC, as the style writes it. */
export function formatLinear(value: number, style: DimensionStyle): string {
  const increment = numberOf(style, 'DIMRND', 0)
  const rounded = increment > 0 ? Math.round(value / increment) * increment : value
  const decimals = numberOf(style, 'DIMDEC', 0)
  const suppressed = numberOf(style, 'DIMZIN', 0)
  switch (numberOf(style, 'DIMLUNIT', 2)) {
    case 1:
      return scientific(rounded, decimals)
    case 3:
      return engineering(rounded, decimals, suppressed)
    case 4:
      return architectural(rounded, decimals, suppressed)
    case 5:
      return fractional(rounded, decimals)
    default:
      return fmtDecimal(rounded, decimals, suppressed, numberOf(style, 'DIMDSEP', POINT))
  }
}

function scientific(value: number, decimals: number): string {
  return value.toExponential(decimalPlaces(decimals)).replace('e', 'E')
}

/** Inches as feet and decimal inches. */
function engineering(inches: number, decimals: number, suppressed: number): string {
  const places = decimalPlaces(decimals)
  // Rounding comes first, so that 23.999 is 2 feet and never 1 foot and 12 inches.
  const magnitude = Number(Math.abs(inches).toFixed(places))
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

/** What the dimension shows: the measured text in the style's template, in the override. */
export function composeText(
  measured: string,
  style: DimensionStyle,
  override: string | null | undefined,
): string {
  const template = textOf(style, 'DIMPOST') ?? ''
  const text = template.includes('<>') ? fill(template, measured) : measured + template
  if (!override || override === '<>') return text
  return override === ' ' ? '' : fill(override, text)
}

/** The first "<>" stands for the value; a function as replacement keeps "$&" what it is. */
function fill(template: string, value: string): string {
  return template.replace('<>', () => value)
}
