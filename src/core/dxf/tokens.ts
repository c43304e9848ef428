/**
 * The pairs of a DXF file as typed arrays: a group code each, and where its value lies in the bytes.
 * The bytes are scanned once. Numbers are parsed from them directly, and a text is made only when
 * somebody asks for it, so files larger than the longest possible text still open.
 */
import { CodedError } from '../model/errors.ts'
import { dxfDecoder } from './encoding.ts'

/** Progress is reported once for this many bytes. */
const PROGRESS_STEP = 2 ** 22
/** Offsets beyond this need more than 32 bits. */
const LARGEST_32_BIT_BODY = 4_294_967_280
const LARGEST_CODE = 2 ** 31 - 1
const EXACT = 2 ** 53
/** The powers of ten that a double holds exactly. */
const POW10 = Float64Array.from({ length: 23 }, (_, power) => Number(`1e${power}`))
/** Group codes up to the last one in use; look-ups by code are tables of this length. */
const CODES = 1072
/** Slots for repeated names; a name that meets another one's slot takes it over. */
const NAME_SLOTS = 4096

const LF = 10
const CR = 13
const ZERO = 48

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

type Offsets = Uint32Array | Float64Array

export class TokenStream {
  readonly count: number
  readonly codes: Int32Array
  private readonly body: Uint8Array
  private readonly starts: Offsets
  private readonly ends: Offsets
  private readonly decoder: TextDecoder
  /** Values that a writer broke over several lines: their range includes the line breaks. */
  private readonly broken: ReadonlySet<number>

  private readonly names: (string | undefined)[] = new Array(NAME_SLOTS).fill(undefined)
  private readonly namePairs = new Int32Array(NAME_SLOTS)

  /** The first pair of each code in the record that `indexRecord` saw last. */
  private readonly firstPairs = new Int32Array(CODES).fill(-1)
  private indexedFrom = -1
  private indexedTo = -1

  constructor(
    body: Uint8Array,
    decoder: TextDecoder,
    codes: Int32Array,
    starts: Offsets,
    ends: Offsets,
    broken: ReadonlySet<number>,
  ) {
    this.body = body
    this.decoder = decoder
    this.codes = codes
    this.count = codes.length
    this.starts = starts
    this.ends = ends
    this.broken = broken
  }

  /** How many values were joined again from several lines. */
  get repaired(): number {
    return this.broken.size
  }

  /** The value of a pair as text, white space kept. */
  val(i: number): string {
    const start = this.starts[i]
    const end = this.ends[i]
    if (start === end) return ''
    if (this.broken.size > 0 && this.broken.has(i)) {
      return this.decoder.decode(this.body.subarray(start, end)).replace(/\r?\n/g, '')
    }
    if (end - start > 64) return this.decoder.decode(this.body.subarray(start, end))
    const bytes = this.body
    for (let at = start; at < end; at++) {
      if (bytes[at] > 127) return this.decoder.decode(bytes.subarray(start, end))
    }
    return String.fromCharCode.apply(null, bytes.subarray(start, end) as unknown as number[])
  }

  /** As `val`, for values that repeat (types, layers, styles): equal ones come as the same text. */
  name(i: number): string {
    const bytes = this.body
    const start = this.starts[i]
    const length = this.ends[i] - start
    if (length === 0) return ''
    let hash = length
    for (let at = 0; at < length; at++) hash = (Math.imul(hash, 31) + bytes[start + at]) | 0
    const slot = (hash ^ (hash >>> 15)) & (NAME_SLOTS - 1)
    const known = this.names[slot]
    if (known !== undefined) {
      const pair = this.namePairs[slot]
      const knownStart = this.starts[pair]
      if (this.ends[pair] - knownStart === length) {
        let at = 0
        while (at < length && bytes[start + at] === bytes[knownStart + at]) at++
        if (at === length) return known
      }
    }
    const text = this.val(i)
    this.names[slot] = text
    this.namePairs[slot] = i
    return text
  }

  /** Whether the value of a pair is exactly this ASCII text. */
  is(i: number, text: string): boolean {
    const start = this.starts[i]
    if (this.ends[i] - start !== text.length) return false
    for (let at = 0; at < text.length; at++) {
      if (this.body[start + at] !== text.charCodeAt(at)) return false
    }
    return true
  }

  /** The value of a pair as a number; NaN when it is none. */
  num(i: number): number {
    const bytes = this.body
    const end = this.ends[i]
    let at = this.starts[i]
    while (at < end && isSpace(bytes[at])) at++
    let negative = false
    if (at < end && (bytes[at] === 45 || bytes[at] === 43)) negative = bytes[at++] === 45
    let digits = 0
    let number = 0
    const first = at
    for (; at < end; at++) {
      const digit = bytes[at] - ZERO
      if (digit < 0 || digit > 9) break
      number = number * 10 + digit
    }
    digits = at - first
    let decimals = 0
    if (at < end && bytes[at] === 46) {
      const point = ++at
      for (; at < end; at++) {
        const digit = bytes[at] - ZERO
        if (digit < 0 || digit > 9) break
        number = number * 10 + digit
      }
      decimals = at - point
      digits += decimals
    }
    while (at < end && isSpace(bytes[at])) at++
    // Both the digits and the power of ten are exact here, so the quotient is rounded correctly.
    if (at === end && digits > 0 && number < EXACT && decimals <= 22) {
      if (decimals > 0) number /= POW10[decimals]
      return negative ? -number : number
    }
    return Number.parseFloat(this.val(i))
  }

  /** The leading whole number of a value; NaN when there is none. */
  int(i: number): number {
    const bytes = this.body
    const end = this.ends[i]
    let at = this.starts[i]
    while (at < end && isSpace(bytes[at])) at++
    const negative = at < end && bytes[at] === 45
    if (negative) at++
    const first = at
    let number = 0
    for (; at < end; at++) {
      const digit = bytes[at] - ZERO
      if (digit < 0 || digit > 9) break
      number = number * 10 + digit
    }
    if (at > first && at - first <= 15) return negative ? -number : number
    return Number.parseInt(this.val(i), 10)
  }

  /** The first pair with this code among the pairs `from` to `to`, or -1. Repeated questions about one record are a table look-up. */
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

function isSpace(byte: number): boolean {
  return byte === 32 || (byte >= 9 && byte <= 13)
}

/** Scans the bytes of an ASCII DXF file into its pairs. What follows the EOF pair is ignored. */
export function tokenizeDxf(bytes: Uint8Array, options: TokenizeOptions = {}): TokenStream {
  const { onProgress } = options
  const { body, decoder } = options.decoder
    ? { body: bytes, decoder: options.decoder }
    : dxfDecoder(bytes)
  const size = body.length
  const wide = size > LARGEST_32_BIT_BODY
  const offsets = (length: number): Offsets =>
    wide ? new Float64Array(length) : new Uint32Array(length)

  let capacity = Math.max(1024, Math.ceil(size / 12))
  let codes = new Int32Array(capacity)
  let starts = offsets(capacity)
  let ends = offsets(capacity)
  const broken = new Set<number>()
  let count = 0
  let position = 0
  let mark = onProgress ? PROGRESS_STEP : Number.POSITIVE_INFINITY

  while (position < size) {
    if (position >= mark) {
      onProgress?.(position / size)
      mark += PROGRESS_STEP
    }

    // A code line is nearly always blanks and a few digits; anything else is looked at as text.
    let at = position
    while (at < size && body[at] === 32) at++
    const first = at
    let code = 0
    for (; at < size; at++) {
      const digit = body[at] - ZERO
      if (digit < 0 || digit > 9) break
      code = code * 10 + digit
    }
    const digits = at - first
    if (at < size && body[at] === CR) at++
    if (digits === 0 || digits > 9 || at >= size || body[at] !== LF) {
      at = position
      while (at < size && body[at] !== LF) at++
      const end = at > position && body[at - 1] === CR ? at - 1 : at
      const line = decoder.decode(body.subarray(position, end))
      if (at >= size && line.trim() === '') break
      if (count > 0 && codes[count - 1] !== 0 && isStringCode(codes[count - 1])) {
        if (!/^\s*-?\d+\s*$/.test(line)) {
          ends[count - 1] = end
          broken.add(count - 1)
          position = at + 1
          continue
        }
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
    const end = at > start && body[at - 1] === CR ? at - 1 : at
    if (count === capacity) {
      capacity = Math.ceil(capacity * 1.5)
      codes = grown(codes, new Int32Array(capacity))
      starts = grown(starts, offsets(capacity))
      ends = grown(ends, offsets(capacity))
    }
    codes[count] = code
    starts[count] = start
    ends[count] = end
    count++
    position = at + 1
    if (code === 0 && end - start === 3 && isEof(body, start)) break
  }
  onProgress?.(1)
  return new TokenStream(body, decoder, codes.subarray(0, count), starts, ends, broken)
}

function isEof(body: Uint8Array, at: number): boolean {
  return body[at] === 69 && body[at + 1] === 79 && body[at + 2] === 70
}

function grown<T extends Int32Array | Offsets>(from: T, to: T): T {
  to.set(from)
  return to
}
