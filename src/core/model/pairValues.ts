/** Numbers in the raw text of a DXF group; what can't be read as a finite number gives the default. */

/** The leading decimal number of a text. */
export function decimalOf<Default extends number | null>(
  text: string,
  otherwise: Default,
): number | Default {
  const value = Number.parseFloat(text)
  return Number.isFinite(value) ? value : otherwise
}

/** The leading whole number of a text: 2.9 gives 2. */
export function integerOf<Default extends number | null>(
  text: string,
  otherwise: Default,
): number | Default {
  const value = Number.parseInt(text, 10)
  return Number.isFinite(value) ? value : otherwise
}
