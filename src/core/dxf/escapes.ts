/** Characters that a DXF file writes as \U+ and four hexadecimal digits. */

/** Replaces every escape of four hexadecimal digits (\U+00B0) by its character. */
export function decodeU(text: string): string {
  if (!text.includes('\\U+')) return text
  return text.replace(/\\U\+([0-9a-fA-F]{4})/g, (_, digits: string) =>
    String.fromCharCode(Number.parseInt(digits, 16)),
  )
}

/** A text for a file that `decodeU` gives back as it is, even where it looks like an escape. */
export function literalU(text: string): string {
  if (!text.includes('\\U+')) return text
  return text.replace(/\\U\+(?=[0-9a-fA-F]{4})/g, '\\U\\U+002B')
}

/** MTEXT content likewise: there a character code stays one, unless its backslash is escaped. */
export function literalContentU(content: string): string {
  if (!content.includes('\\\\U+')) return content
  return content.replace(/\\\\U\+(?=[0-9a-fA-F]{4})|\\[\s\S]/g, (code) =>
    code.length > 2 ? '\\\\U\\U+002B' : code,
  )
}
