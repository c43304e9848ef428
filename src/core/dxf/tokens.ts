/**
 * The pairs of a DXF file as typed arrays: a group code each, and where its value lies in the bytes.
 * The bytes are scanned once. Numbers are parsed from them directly, and a text is made only when
 * somebody asks for it, so files larger than the longest possible text still open.
 */
import { CodedError } from '../model/errors.ts'
import type { Point, Vertex } from '../model/types.ts'
import { dxfDecoder, SHORTEST_PIECE } from './encoding.ts'

/** Progress is reported once for this many bytes. */
const PROGRESS_STEP = 2 ** 22
/** Offsets beyond this need more than 32 bits. */
const LARGEST_32_BIT_BODY = 4_294_967_280
const LARGEST_CODE = 2 ** 15 - 1
const EXACT = 2 ** 53
/** The powers of ten that a double holds exactly. */
const POW10 = Float64Array.from({ length: 23 }, (_, power) => Number(`1e${power}`))
/** Group codes up to the last one in use; look-ups by code are tables of this length. */
const CODES = 1072
/** Slots for repeated names; a name that meets another one's slot takes it over. */
const NAME_SLOTS = 4096

/** Up to here a text is made faster from its characters than by the decoder. */
const LONGEST_SHORT_TEXT = 64

/** LibreDWG cuts long texts into pieces of so many bytes, or a few less to keep an escape whole. */
const LONGEST_PIECE = 250
/** The group of a piece, whatever that of the text is; newer versions take the second one after the text's. */
const PIECE = 3
const COMMENT = 999

const LF = 10
const CR = 13
const SPACE = 32
const PLUS = 43
const MINUS = 45
const DOT = 46
const ZERO = 48
const NINE = 57

export interface TokenizeOptions {
  /** Given for text that was decoded before: nothing is detected then. */
  decoder?: TextDecoder
  onProgress?: ((fraction: number) => void) | null
}

/** Whether the value of this group is text. */
export function isStringCode(code: number): boolean {
  return (
    code < 10 ||
    (code >= 100 && code <= 102) ||
    code === 105 ||
    (code >= 300 && code <= 369) ||
    (code >= 390 && code <= 399) ||
    (code >= 410 && code <= 419) ||
    (code >= 430 && code <= 439) ||
    (code >= 470 && code <= 481) ||
    code === 999 ||
    (code >= 1000 && code <= 1009)
  )
}

/** Extended data names a layer by its name, and everything else by handles. */
export const LAYER_NAME = 1003
const OBJECT = 1005

/** Whether this group says what its record refers to. */
export function isReference(code: number): boolean {
  return (
    (code >= 320 && code <= 369) ||
    (code >= 390 && code <= 399) ||
    code === 480 ||
    code === 481 ||
    code === LAYER_NAME ||
    code === OBJECT
  )
}

type Offsets = Uint32Array | Float64Array

const BARE_CARETS = /\^(?=[ I])/g

/** Where a value that a writer broke over several lines ends, by pair. */
type BrokenValues = ReadonlyMap<number, number>

/**
 * Six bytes for each pair: memory that must first be fetched from the system costs more than the
 * scan itself. Where a value ends is not kept, the line break after it tells.
 */
export class TokenStream {
  readonly count: number
  /** Codes that no DXF file uses are cut to 16 bits. */
  readonly codes: Int16Array
  private readonly body: Uint8Array
  private readonly starts: Offsets
  private readonly decoder: TextDecoder
  private readonly broken: BrokenValues
  /**
   * LibreDWG cuts long texts, and writes carets and tabs as they are: behind a caret, an I is an I. Where part
   * of an ellipse bounds a hatch, it writes the parameters of the DWG, not directions.
   */
  readonly isOfLibreDwg: boolean
  /** The first piece of each text that LibreDWG cut, by the pair of the last one, which has the text's group. */
  private readonly firstPieces = new Map<number, number>()
  /** The writer notes how wide each MTEXT was in a font of its own, in place of where its lines break. */
  readonly hasMeasuredWidths: boolean

  private readonly names: (string | undefined)[] = new Array(NAME_SLOTS).fill(undefined)
  private readonly nameStarts = new Float64Array(NAME_SLOTS)

  private readonly parsed = new Float64Array(2)
  /** Room for the characters of a short text, one list for each length. */
  private readonly characters: number[][] = []

  /** The first pair of each code in the record that `indexRecord` saw last. */
  private readonly firstPairs = new Int32Array(CODES).fill(-1)
  private indexedFrom = -1
  private indexedTo = -1

  constructor(
    body: Uint8Array,
    decoder: TextDecoder,
    codes: Int16Array,
    starts: Offsets,
    broken: BrokenValues,
  ) {
    this.body = body
    this.decoder = decoder
    this.codes = codes
    this.count = codes.length
    this.starts = starts
    this.broken = broken
    const head = String.fromCharCode(...body.subarray(0, 24))
    this.hasMeasuredWidths = /^\s*999\s+dxfrw/.test(head)
    this.isOfLibreDwg = /^\s*999\s+LibreDWG/.test(head)
    if (this.isOfLibreDwg) this.joinPieces()
  }

  /** The pieces before the last one become comments: readers would take them for values of their own. */
  private joinPieces(): void {
    const { codes, starts } = this
    let record = 0
    for (let i = 1; i < codes.length; i++) {
      const code = codes[i]
      if (code === 0) record = i
      const piece = codes[i - 1]
      if (!isLongText(code) || (piece !== PIECE && piece !== code + 2)) continue
      let first = i
      let isWithinLetter = false
      while (codes[first - 1] === piece && this.isWholePiece(first - 1)) {
        isWithinLetter ||= this.isWithinLetter(starts[first])
        first--
      }
      // Applications cut the texts of their own records in the same groups, but never within a letter.
      if (first === i || (code === 1 && !isWithinLetter && this.is(record, 'XRECORD'))) continue
      codes.fill(COMMENT, first, i)
      this.firstPieces.set(i, first)
    }
  }

  private isWholePiece(i: number): boolean {
    const { length } = this.bytesOf(i)
    return length >= SHORTEST_PIECE && length <= LONGEST_PIECE
  }

  /** Can only be told in UTF-8. */
  private isWithinLetter(at: number): boolean {
    return this.decoder.encoding === 'utf-8' && (this.body[at] & 0xc0) === 0x80
  }

  /** How many values were joined again from several lines. */
  get repaired(): number {
    return this.broken.size
  }

  /** The value of a pair as text, white space kept. */
  val(i: number): string {
    const first = this.firstPieces.get(i)
    return first === undefined
      ? this.withCarets(this.line(i))
      : this.joined(pairsFrom(first, i + 1))
  }

  /** One text out of the values of several pairs: a letter may begin in one of them and end in the next. */
  joined(pairs: readonly number[]): string {
    return this.withCarets(this.decoded(pairs))
  }

  private withCarets(text: string): string {
    return this.isOfLibreDwg ? text.replace(BARE_CARETS, '^ ') : text
  }

  private decoded(pairs: readonly number[]): string {
    let text = ''
    for (const i of pairs) text += this.decoder.decode(this.bytesOf(i), { stream: true })
    return (text + this.decoder.decode()).replace(/\r?\n/g, '')
  }

  /** The bytes of a value, with the line breaks of a broken one. */
  private bytesOf(i: number): Uint8Array {
    const { body, starts } = this
    const found = this.broken.get(i) ?? body.indexOf(LF, starts[i])
    const end = found < 0 ? body.length : found
    return body.subarray(starts[i], body[end - 1] === CR ? end - 1 : end)
  }

  private line(i: number): string {
    if (this.broken.size > 0 && this.broken.has(i)) return this.decoded([i])
    const bytes = this.body
    const start = this.starts[i]
    let end = start
    let high = 0
    for (; end < bytes.length; end++) {
      const byte = bytes[end]
      if (byte === LF) break
      high |= byte
    }
    if (end > start && bytes[end - 1] === CR) end--
    if (start === end) return ''
    const length = end - start
    if (length > LONGEST_SHORT_TEXT || high > 127)
      return this.decoder.decode(bytes.subarray(start, end))
    this.characters[length] ??= new Array(length).fill(0)
    const characters = this.characters[length]
    for (let k = 0; k < length; k++) characters[k] = bytes[start + k]
    return String.fromCharCode.apply(null, characters)
  }

  /** Pairs as the file has them: codes and values in turn, a line each. */
  lines(from: number, to: number): string {
    const { body, starts, codes } = this
    if (this.broken.size > 0 || codes.subarray(from, to).includes(COMMENT)) {
      return pairsFrom(from, to)
        .filter((i) => codes[i] !== COMMENT)
        .map((i) => `${codes[i]}\n${this.val(i)}`)
        .join('\n')
    }
    const end = body.indexOf(LF, starts[to - 1])
    const text = this.decoder.decode(body.subarray(starts[from], end < 0 ? undefined : end))
    return this.withCarets(`${codes[from]}\n${text.replaceAll('\r', '')}`)
  }

  /** About how many bytes the value of a pair takes in the file. */
  room(i: number): number {
    const first = this.firstPieces.get(i) ?? i
    return (i + 1 < this.count ? this.starts[i + 1] : this.body.length) - this.starts[first]
  }

  /** As `val`, for values that repeat (types, layers, styles): equal ones come as the same text. */
  name(i: number): string {
    if (this.broken.size > 0 && this.broken.has(i)) return this.val(i)
    const bytes = this.body
    const start = this.starts[i]
    let hash = 0
    for (let at = start; at < bytes.length; at++) {
      const byte = bytes[at]
      if (byte === LF) break
      hash = (Math.imul(hash, 31) + byte) | 0
    }
    const slot = (hash ^ (hash >>> 15)) & (NAME_SLOTS - 1)
    const known = this.names[slot]
    if (known !== undefined && this.isSameLine(start, this.nameStarts[slot])) return known
    const text = this.val(i)
    this.names[slot] = text
    this.nameStarts[slot] = start
    return text
  }

  private isSameLine(a: number, b: number): boolean {
    const bytes = this.body
    const size = bytes.length
    let at = 0
    while (a + at < size && b + at < size && bytes[a + at] === bytes[b + at]) {
      if (bytes[a + at] === LF) return true
      at++
    }
    return false
  }

  /** Whether the value of a pair is exactly this ASCII text. */
  is(i: number, text: string): boolean {
    const bytes = this.body
    const start = this.starts[i]
    for (let at = 0; at < text.length; at++) {
      if (bytes[start + at] !== text.charCodeAt(at)) return false
    }
    const end = start + text.length
    return isLineEnd(bytes, end) && !this.broken.has(i)
  }

  /** The value of a pair as a number; NaN when it is none. */
  num(i: number): number {
    this.parse(i, 0)
    return this.parsed[0]
  }

  /** The point with its x in one pair and its y in another; -1, or a value that is no number, counts as 0. */
  point(x: number, y: number): Point {
    this.parseFinite(x, 0)
    this.parseFinite(y, 1)
    return { x: this.parsed[0], y: this.parsed[1] }
  }

  /** As `point`, for a polyline. */
  vertex(x: number, y: number): Vertex {
    this.parseFinite(x, 0)
    this.parseFinite(y, 1)
    return { x: this.parsed[0], y: this.parsed[1], bulge: 0 }
  }

  private parseFinite(i: number, into: number): void {
    if (i >= 0) this.parse(i, into)
    if (i < 0 || !Number.isFinite(this.parsed[into])) this.parsed[into] = 0
  }

  /** Numbers go through an array: given back one by one, each would become an object first. */
  private parse(i: number, into: number): void {
    const bytes = this.body
    let at = this.starts[i]
    let byte = bytes[at]
    while (byte === SPACE) byte = bytes[++at]
    const negative = byte === MINUS
    if (negative || byte === PLUS) byte = bytes[++at]
    let number = 0
    let digits = -at
    while (byte >= ZERO && byte <= NINE) {
      number = number * 10 + (byte - ZERO)
      byte = bytes[++at]
    }
    digits += at
    let decimals = 0
    if (byte === DOT) {
      const point = at
      byte = bytes[++at]
      while (byte >= ZERO && byte <= NINE) {
        number = number * 10 + (byte - ZERO)
        byte = bytes[++at]
      }
      decimals = at - point - 1
      digits += decimals
    }
    while (byte === SPACE) byte = bytes[++at]
    // Both the digits and the power of ten are exact here, so the quotient is rounded correctly.
    if ((byte === LF || byte === CR) && digits > 0 && number < EXACT && decimals <= 22) {
      if (decimals > 0) number /= POW10[decimals]
      this.parsed[into] = negative ? -number : number
    } else {
      this.parsed[into] = Number.parseFloat(this.val(i))
    }
  }

  /** The leading whole number of a value; NaN when there is none. */
  int(i: number): number {
    const bytes = this.body
    let at = this.starts[i]
    let byte = bytes[at]
    while (byte === SPACE) byte = bytes[++at]
    const negative = byte === MINUS
    if (negative) byte = bytes[++at]
    const first = at
    let number = 0
    while (byte >= ZERO && byte <= NINE) {
      number = number * 10 + (byte - ZERO)
      byte = bytes[++at]
    }
    if (at > first && at - first <= 15 && at < bytes.length) return negative ? -number : number
    return Number.parseInt(this.val(i), 10)
  }

  /** A handle: up to 16 hexadecimal digits as a number; NaN when the value is none. */
  handle(i: number): number {
    const bytes = this.body
    let at = this.starts[i]
    while (bytes[at] === SPACE) at++
    const first = at
    let handle = 0
    for (; ; at++) {
      const byte = bytes[at]
      // The bit that tells small letters from capitals.
      const letter = (byte & ~32) - 55
      if (byte >= ZERO && byte <= NINE) handle = handle * 16 + (byte - ZERO)
      else if (letter >= 10 && letter <= 15) handle = handle * 16 + letter
      else break
    }
    while (bytes[at] === SPACE) at++
    return at > first && handle < 2 ** 64 && isLineEnd(bytes, at) ? handle : Number.NaN
  }

  /**
   * The first pair with this code among the pairs `from` to `to`, or -1. All questions about one
   * record but the first are a table look-up.
   */
  find(code: number, from: number, to: number): number {
    if (code < 0 || code >= CODES) {
      const found = this.codes.subarray(from, to).indexOf(code)
      return found < 0 ? -1 : from + found
    }
    if (this.indexedFrom !== from || this.indexedTo !== to) this.indexRecord(from, to)
    const pair = this.firstPairs[code]
    // What earlier records left in the table lies outside this one's pairs.
    return pair >= from && pair < to ? pair : -1
  }

  private indexRecord(from: number, to: number): void {
    const { codes, firstPairs } = this
    for (let i = to - 1; i >= from; i--) {
      const code = codes[i]
      if (code >= 0 && code < CODES) firstPairs[code] = i
    }
    this.indexedFrom = from
    this.indexedTo = to
  }
}

const pairsFrom = (from: number, to: number): number[] =>
  Array.from({ length: to - from }, (_, k) => k + from)

/** Groups with texts of any length. */
function isLongText(code: number): boolean {
  return code === 1 || (code >= 300 && code <= 309) || code === 1000
}

function isLineEnd(bytes: Uint8Array, at: number): boolean {
  if (at >= bytes.length || bytes[at] === LF) return true
  return bytes[at] === CR && (at + 1 === bytes.length || bytes[at + 1] === LF)
}

/** Scans the bytes of an ASCII DXF file into its pairs. What follows the EOF pair is ignored. */
export function tokenizeDxf(bytes: Uint8Array, options: TokenizeOptions = {}): TokenStream {
  const { onProgress } = options
  const { body, decoder } = options.decoder
    ? { body: bytes, decoder: options.decoder }
    : dxfDecoder(bytes)
  const size = body.length
  const lastLine = inkEnd(body)
  const offsets = (length: number): Offsets =>
    size > LARGEST_32_BIT_BODY ? new Float64Array(length) : new Uint32Array(length)

  let capacity = Math.max(1024, Math.ceil(size / 12))
  let codes = new Int16Array(capacity)
  let starts = offsets(capacity)
  const broken = new Map<number, number>()
  let count = 0
  let position = 0
  let mark = onProgress ? PROGRESS_STEP : Number.POSITIVE_INFINITY

  while (position < lastLine) {
    if (position >= mark) {
      onProgress?.(position / size)
      mark += PROGRESS_STEP
    }

    // A code line is nearly always blanks and a few digits; anything else is looked at as text.
    let at = position
    while (at < size && body[at] === SPACE) at++
    const first = at
    let code = 0
    for (; at < size; at++) {
      const digit = body[at] - ZERO
      if (digit < 0 || digit > 9) break
      code = code * 10 + digit
    }
    const digits = at - first
    if (at < size && body[at] === CR) at++
    if (digits === 0 || digits > 4 || at >= size || body[at] !== LF) {
      at = position
      while (at < size && body[at] !== LF) at++
      const end = at > position && body[at - 1] === CR ? at - 1 : at
      const line = decoder.decode(body.subarray(position, end))
      const before = count > 0 ? codes[count - 1] : 0
      if (before !== 0 && isStringCode(before) && !/^\s*-?\d+\s*$/.test(line)) {
        broken.set(count - 1, end)
        position = at + 1
        continue
      }
      if (at >= size) break
      code = Number.parseInt(line, 10)
      if (Number.isNaN(code)) {
        throw new CodedError(
          `Not a DXF file (bad group code "${line.slice(0, 20)}" near line ${2 * count + 1}).`,
          'BAD_DXF',
        )
      }
      code = Math.max(-LARGEST_CODE, Math.min(LARGEST_CODE, code))
    }

    const start = ++at
    while (at < size && body[at] !== LF) at++
    if (count === capacity) {
      capacity = Math.ceil(capacity * 1.5)
      codes = grown(codes, new Int16Array(capacity))
      starts = grown(starts, offsets(capacity))
    }
    codes[count] = code
    starts[count] = start
    count++
    position = at + 1
    if (code === 0 && body[start] === 69 && isEof(body, start)) break
  }
  onProgress?.(1)
  return new TokenStream(body, decoder, codes.subarray(0, count), starts, broken)
}

/** Blank lines at the end belong to no pair. */
function inkEnd(body: Uint8Array): number {
  let end = body.length
  while (end > 0 && (body[end - 1] === SPACE || (body[end - 1] >= 9 && body[end - 1] <= CR))) end--
  return end
}

function isEof(body: Uint8Array, at: number): boolean {
  return body[at + 1] === 79 && body[at + 2] === 70 && isLineEnd(body, at + 3)
}

function grown<T extends Int16Array | Offsets>(from: T, to: T): T {
  to.set(from)
  return to
}
