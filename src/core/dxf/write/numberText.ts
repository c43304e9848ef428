/** How values stand in a DXF file: numbers in the fewest digits that read back exactly, text in plain ASCII. */
import { caretCode } from '../escapes.ts'

/** The value line of a number: never an exponent; 0 for what is no finite number. */
export function num(value: number): string {
  if (!Number.isFinite(value) || value === 0) return '0'
  const text = String(value)
  const exponentAt = text.indexOf('e')
  if (exponentAt < 0) return text
  const sign = value < 0 ? '-' : ''
  const digits = text.slice(sign.length, exponentAt).replace('.', '')
  const pointAt = Number(text.slice(exponentAt + 1)) + 1
  return pointAt > 0
    ? sign + digits.padEnd(pointAt, '0')
    : `${sign}0.${'0'.repeat(-pointAt)}${digits}`
}

/** All but the ASCII that prints, and the caret. */
const ENCODED = /[^\x20-\x5d\x5f-\x7e]/gu

/** The value line of a text. */
export function encode(text: string | null | undefined): string {
  return text ? text.replace(ENCODED, encodeCharacter) : ''
}

/** Beyond the first 65,536 characters, each is written as the two halves that it has in UTF-16. */
function encodeCharacter(character: string): string {
  const code = caretCode(character)
  if (code) return code
  if (character < ' ') return ' '
  return character
    .split('')
    .map((unit) => `\\U+${unit.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}`)
    .join('')
}

/** A long text in encoded pieces of at most `most` characters; an escape is never cut. */
export function chunkEncoded(text: string, most = 240): string[] {
  const whole = encode(text)
  if (whole.length <= most) return [whole]
  const pieces: string[] = []
  let piece = ''
  for (const character of text) {
    const encoded = encode(character)
    if (piece.length + encoded.length > most) {
      pieces.push(piece)
      piece = ''
    }
    piece += encoded
  }
  pieces.push(piece)
  return pieces
}

/** The lineweights a drawing may have, in hundredths of a millimetre. */
const STD_LW = [
  0, 5, 9, 13, 15, 18, 20, 25, 30, 35, 40, 50, 53, 60, 70, 80, 90, 100, 106, 120, 140, 158, 200,
  211,
]

/** The standard lineweight nearest to a width in millimetres, the thinner of two. */
export function snapLw(millimetres: number): number {
  const wanted = Math.round(millimetres * 100)
  let nearest = STD_LW[0]
  for (const weight of STD_LW) {
    if (Math.abs(weight - wanted) < Math.abs(nearest - wanted)) nearest = weight
  }
  return nearest
}
