/** Bytes written as hexadecimal text, in chunks of any length. */

const NIBBLES = new Uint8Array(128)
for (let value = 0; value < 16; value++) {
  const digit = value.toString(16)
  NIBBLES[digit.charCodeAt(0)] = value
  NIBBLES[digit.toUpperCase().charCodeAt(0)] = value
}

/** The chunks read as one text, two digits to a byte; what is no digit counts as 0. At most `most` bytes. */
export function hexBytes(chunks: readonly string[], most = Infinity): Uint8Array<ArrayBuffer> {
  const digits = chunks.reduce((sum, chunk) => sum + chunk.length, 0)
  const bytes = new Uint8Array(Math.min(digits >> 1, most))
  let position = 0
  let high = -1
  for (const chunk of chunks) {
    for (let i = 0; i < chunk.length && position < bytes.length; i++) {
      const nibble = NIBBLES[chunk.charCodeAt(i)] ?? 0
      if (high < 0) high = nibble
      else {
        bytes[position++] = (high << 4) | nibble
        high = -1
      }
    }
  }
  return bytes
}
