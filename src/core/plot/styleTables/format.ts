/**
 * What reading and writing plot style table files share. A file is a short header, three sizes and a zlib
 * stream of text in Windows-1252.
 */

/** Every header begins so, whatever follows. */
export const MAGIC = 'PIAFILEVERSION_2.0,'
export const CODEC = 'pmzlibcodec'
export const HEADER = `${MAGIC}CTBVER1,compress\r\n${CODEC}`
export const HEADER_LEN = 48
/** Of a file, and of the text in it. */
export const MAX_PLOT_STYLE_BYTES = 1024 * 1024

/** Stands for the object's own linetype. */
export const OBJECT_LINETYPE = 31
/** Both stand for the object's own colour. */
export const OBJECT_COLOR = -1
export const OBJECT_COLOR2 = -1006632961

/** The bits of a pen's colour policy. */
export const DITHER = 1
export const GRAYSCALE = 2

/** The checksum at the end of a zlib stream. */
export function adler32(bytes: Uint8Array): number {
  let a = 1
  let b = 0
  for (let at = 0; at < bytes.length; ) {
    // As many as can be added up before the sums must be cut.
    const end = Math.min(at + 3800, bytes.length)
    for (; at < end; at++) {
      a += bytes[at]
      b += a
    }
    a %= 65521
    b %= 65521
  }
  return b * 65536 + a
}

/** The characters of the bytes 0x80 to 0x9F; all others have the number of their byte. */
const MIDDLE =
  '\u20ac\x81\u201a\u0192\u201e\u2026\u2020\u2021\u02c6\u2030\u0160\u2039\u0152\x8d\u017d\x8f' +
  '\x90\u2018\u2019\u201c\u201d\u2022\u2013\u2014\u02dc\u2122\u0161\u203a\u0153\x9d\u017e\u0178'
const QUESTION_MARK = 63
const PIECE = 8192

export function decodeText(bytes: Uint8Array): string {
  let text = ''
  for (let at = 0; at < bytes.length; at += PIECE) {
    text += String.fromCharCode(...bytes.subarray(at, at + PIECE))
  }
  return text.replace(/[\x80-\x9f]/g, (c) => MIDDLE[c.charCodeAt(0) - 0x80])
}

/** What the character set lacks becomes a question mark. */
export function encodeText(text: string): Uint8Array {
  return Uint8Array.from(text, (character) => {
    const place = MIDDLE.indexOf(character)
    if (place >= 0) return 0x80 + place
    const code = character.codePointAt(0)!
    return code < 0x80 || (code > 0x9f && code < 0x100) ? code : QUESTION_MARK
  })
}
