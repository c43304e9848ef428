/**
 * How a DXF file writes characters that its lines can't hold as they are: \U+ and four hexadecimal digits, and
 * a caret before a letter for a control character (^I is a tab) or before a blank for the caret itself.
 */
import type { RawPair } from '../model/types.ts'

const CONTROLS = new Map([
  ['I', '\t'],
  ['J', '\n'],
  ['M', '\r'],
  [' ', '^'],
])
const CODES = new Map(Array.from(CONTROLS, ([letter, character]) => [character, `^${letter}`]))

/** The code of a caret or control character; undefined for any other, and for controls that no text has. */
export const caretCode = (character: string): string | undefined => CODES.get(character)

/** Many programs leave a caret bare: before anything else it stays what it is. */
export function decodeCarets(text: string): string {
  if (!text.includes('^')) return text
  return text.replace(/\^([IJM ])/g, (_, letter: string) => CONTROLS.get(letter) as string)
}

/** Groups kept as a file had them, for the writer, which adds the carets. */
export const withoutCarets = (pairs: readonly RawPair[]): RawPair[] =>
  pairs.map(([code, value]) => [code, decodeCarets(value)])

/** Replaces every escape by its character. */
export function decodeU(text: string): string {
  const plain = decodeCarets(text)
  if (!plain.includes('\\U+')) return plain
  return plain.replace(/\\U\+([0-9a-fA-F]{4})/g, (_, digits: string) =>
    String.fromCharCode(Number.parseInt(digits, 16)),
  )
}

/** The code of a stack up to its separator, with the blank that may follow a caret; other codes as wholes. */
const STACKS = /(\\S(?:\\[\s\S]|[^\\;/#^])*)(\^ ?)?|\\[\s\S]/g

/** The content with `caret` between the numbers of its stacks. */
function withStackCarets(content: string, caret: string): string {
  if (!content.includes('^')) return content
  return content.replace(STACKS, (code, upper: string, separator?: string) =>
    separator ? upper + caret : code,
  )
}

/**
 * Formatted text likewise; a blank follows the caret of a stack, and line breaks are paragraphs, but for one at the
 * end, which adds no line.
 */
export function decodeContent(text: string): string {
  const lines = decodeU(text).replace(/\r/g, '').replace(/\n$/, '')
  return withStackCarets(lines.replace(/\n/g, '\\P'), '^ ')
}

/** A text for a file that `decodeU` gives back as it is, even where it looks like an escape. */
export function literalU(text: string): string {
  if (!text.includes('\\U+')) return text
  return text.replace(/\\U\+(?=[0-9a-fA-F]{4})/g, '\\U\\U+002B')
}

/**
 * MTEXT content likewise: there a character code stays one, unless its backslash is escaped. The blank behind
 * the caret of a stack is that of the file, which comes by itself.
 */
export function literalContentU(content: string): string {
  const stacked = withStackCarets(content, '^')
  if (!stacked.includes('\\\\U+')) return stacked
  return stacked.replace(/\\\\U\+(?=[0-9a-fA-F]{4})|\\[\s\S]/g, (code) =>
    code.length > 2 ? '\\\\U\\U+002B' : code,
  )
}
