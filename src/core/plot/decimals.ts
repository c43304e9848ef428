/** Numbers of a length that suits a drawing on paper: nobody sees or measures a ten-thousandth. */

/** What follows the whole part of a number, by its ten-thousandths. */
const FRACTIONS = Array.from({ length: 10_000 }, (_, i) => String(i / 10_000).slice(1))

/**
 * To the nearest 0.0001, without zeros at the end. Most of a large document is numbers: put together from
 * known pieces they take a fraction of the time.
 */
export function decimal(value: number): string {
  const rounded = Math.round(value * 1e4)
  const size = Math.abs(rounded)
  if (!(size <= Number.MAX_SAFE_INTEGER)) return String(value)
  const whole = Math.floor(size / 1e4)
  const text = whole + FRACTIONS[size - whole * 1e4]
  return rounded < 0 ? `-${text}` : text
}

/** The length of something that must be seen: one too short for `decimal` keeps four digits of its own. */
export function length(value: number): string {
  const text = decimal(value)
  if (text !== '0' || !(value > 0)) return text
  const places = Math.min(100, 3 - Math.floor(Math.log10(value)))
  return value.toFixed(places).replace(/0+$/, '')
}
