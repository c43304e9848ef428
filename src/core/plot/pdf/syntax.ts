/** Numbers and texts as PDF writes them. */
import type { Matrix } from '../../model/types.ts'
import { decimal } from '../decimals.ts'

/** PDF has no numbers beyond this. */
export const MAX_REAL = 3.4e38

/** The shortest text that reads back as the same number, never with an exponent. */
export function real(value: number): string {
  const text = `${value}`
  return text.includes('e') ? withoutExponent(text) : text
}

function withoutExponent(text: string): string {
  const [, sign, whole, fraction = '', exponent] = /^(-?)(\d)(?:\.(\d+))?e(.+)$/.exec(text)!
  const digits = whole + fraction
  const power = Number(exponent)
  if (power < 0) return `${sign}0.${'0'.repeat(-power - 1)}${digits}`
  return sign + digits.padEnd(power + 1, '0')
}

function reals(...values: number[]): string {
  return values.map(real).join(' ')
}

/** A place on a page, in points. */
export function coordinate(value: number): string {
  return Math.abs(value) < 1e11 ? decimal(value) : real(value)
}

/** The operands that put something in its place on a page. */
export function matrixOperands([a, b, c, d, e, f]: Matrix): string {
  return `${reals(a, b, c, d)} ${coordinate(e)} ${coordinate(f)}`
}

export function hex4(code: number): string {
  return code.toString(16).toUpperCase().padStart(4, '0')
}

/** Any text as UTF-16, in hexadecimal digits. */
export function utf16(text: string): string {
  let digits = ''
  for (let i = 0; i < text.length; i++) digits += hex4(text.charCodeAt(i))
  return digits
}

/** A text for people to read, such as a title. */
export function textString(text: string): string {
  return `<FEFF${utf16(text)}>`
}
