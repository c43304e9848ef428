/** Text values as a person reads and types them, where no formatting is kept. */

const MULTIBYTE_ENCODINGS = new Map([
  ['1', 'shift_jis'],
  ['2', 'big5'],
  ['3', 'euc-kr'],
  ['5', 'gbk'],
])

/** The character of a "\M+nXXXX" code: n names an East Asian code page. Null when there is none. */
export function mbcsChar(n: number | string, hex: string): string | null {
  const encoding = MULTIBYTE_ENCODINGS.get(String(n))
  const value = Number.parseInt(hex, 16)
  if (!encoding || !(value >= 0 && value <= 0xffff)) return null
  const bytes = value > 0xff ? [value >> 8, value & 0xff] : [value]
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(Uint8Array.from(bytes))
  } catch {
    return null
  }
}

/** Says where a word may be split, which is never done here: it shows nothing. */
export const SOFT_HYPHEN = '\u00ad'

/** What "%%" and a letter stand for. */
export const PERCENT_SIGNS: ReadonlyMap<string, string> = new Map([
  ['c', '\u00d8'],
  ['d', '\u00b0'],
  ['p', '\u00b1'],
])

/** Signs that shape fonts keep at places of their own. */
const FONT_SIGNS: ReadonlyMap<number, string> = new Map([
  [127, '\u00b0'],
  [128, '\u00b1'],
  [129, '\u00d8'],
])

/** The character that "%%" and three digits stand for. */
export function numberedCharacter(digits: string): string {
  const code = Number(digits)
  return FONT_SIGNS.get(code) ?? String.fromCharCode(code)
}

const CHARACTER_CODES =
  /%%(?:([cdpuoCDPUO])|(\d{3}))|\\U\+([0-9a-fA-F]{4})|\\M\+([1-5])([0-9a-fA-F]{4})/g

/** What a single-line text shows: character codes are read, backslashes and braces are characters. */
export function textPlain(raw: string): string {
  if (!raw) return ''
  if (!raw.includes('\\') && !raw.includes('%%')) return raw
  return raw.replace(CHARACTER_CODES, (code, letter, decimal, unicode, page, multibyte) => {
    if (letter) return PERCENT_SIGNS.get(letter.toLowerCase()) ?? ''
    if (decimal) return numberedCharacter(decimal)
    if (unicode) return String.fromCharCode(Number.parseInt(unicode, 16))
    return mbcsChar(page, multibyte) ?? code
  })
}

/** An entity's raw text as the Properties box shows it. */
export function editableText(type: string, raw: string | null | undefined): string {
  const text = raw ?? ''
  if (type !== 'MTEXT') return text
  // In pairs, so that an escaped backslash before a P stays what it is.
  return text.replace(/\\[\s\S]/g, (code) => (code === '\\P' ? '\n' : code))
}

/**
 * The lines of what was typed or pasted. Other programs have a sign of its own for a line that ends within a
 * paragraph.
 */
export const linesOf = (typed: string): string[] => typed.split(/\r\n|[\n\v\f\r\x85\u2028\u2029]/)

/** The raw text to store for what was typed into the Properties box. */
export function storedText(type: string, value: string): string {
  if (type === 'MTEXT') return linesOf(value).join('\\P')
  // A cell of a spreadsheet comes with a line break behind it.
  return linesOf(value.replace(/[\r\n]+$/, '')).join(' ')
}

/** Characters as a reader counts them: a surrogate pair is one. */
export function codePoints(text: string): number {
  let count = 0
  for (const _ of text) count++
  return count
}

/** Backslashes come in pairs: one after another begins no code. Indents after \px are in heights of the text. */
const CODES_WITH_LENGTHS = /\\(?:H[\d.e-]+;|p(?!x)[^;\\]*;|\\)/g
const CODED_LENGTH = /(?<=[Hilrtcd,])-?(?:\d+\.?\d*|\.\d+)(?:e-\d+)?/g

/** The coded text in another size, with the heights, indents and tab stops that it names in drawing units. */
export function scaledLengths(text: string, scale: number): string {
  if (Math.abs(scale - 1) < 1e-12 || !text.includes('\\')) return text
  return text.replace(CODES_WITH_LENGTHS, (code) =>
    code.replace(CODED_LENGTH, (length) => `${Number((Number(length) * scale).toPrecision(12))}`),
  )
}
