/**
 * The base of the DXF writer: groups are written as bytes into large buffers, which are linked into one
 * another and never copied. What is known only at the end, such as a handle, is left open as a gap between two
 * buffers.
 */
import type { Pair } from '../../model/types.ts'
import { encode, num } from './numberText.ts'

const FIRST_BUFFER = 1 << 14
const LARGEST_BUFFER = 1 << 20
const CR = 13
const LF = 10
const ZERO = 48
const CARET = 94

/** Stands for the handle of a text style in pairs; the table of styles is written after the entities. */
export const STYLE_MARK = '@'

/** A value to be filled in when everything is written: a text style's name after its mark, or the handle seed. */
export interface Gap {
  name: string
}

const isHandleCode = (code: number): boolean =>
  code === 5 || code === 105 || (code >= 320 && code <= 369) || code === 1005

export class Out {
  readonly segments: (Uint8Array<ArrayBuffer> | Gap)[] = []
  private bytes = new Uint8Array(0)
  /** Where the part of the buffer that is not yet a segment begins. */
  private start = 0
  private at = 0

  /**
   * Writes a group. Text is encoded. Groups kept from a damaged file can
   * have codes below 0, which no file may hold.
   */
  p(code: number, value: number | string): void {
    if (code < 0) return
    this.room(8)
    this.digits(code)
    this.endLine()
    if (typeof value === 'number') this.number(value)
    else this.text(value)
    this.endLine()
  }

  /** A point at `code`, `code` + 10 and, unless it lies in a plane by nature, `code` + 20. */
  pt(code: number, x: number, y: number, z = 0, hasZ = true): void {
    this.p(code, x)
    this.p(code + 10, y)
    if (hasZ) this.p(code + 20, z)
  }

  /** Groups of a record's body; a marked text style becomes a gap. */
  pairs(pairs: readonly Pair[]): void {
    for (const [code, value] of pairs) {
      if (typeof value === 'string' && value[0] === STYLE_MARK && isHandleCode(code)) {
        this.gap(code, value)
      } else this.p(code, value)
    }
  }

  /** Lines that are ready, with their line ends: plain ASCII, shorter than a buffer. */
  ready(lines: string): void {
    this.room(lines.length)
    const { bytes } = this
    let at = this.at
    for (let i = 0; i < lines.length; i++) bytes[at++] = lines.charCodeAt(i)
    this.at = at
  }

  /** A handle as its own line. */
  hex(handle: number): void {
    this.room(18)
    let length = 1
    for (let rest = handle; rest >= 16; rest = Math.floor(rest / 16)) length++
    let rest = handle
    for (let i = this.at + length - 1; i >= this.at; i--) {
      const digit = rest % 16
      this.bytes[i] = digit < 10 ? ZERO + digit : 55 + digit
      rest = Math.floor(rest / 16)
    }
    this.at += length
    this.endLine()
  }

  /** A group whose value is filled in at the end. */
  gap(code: number, name: string): void {
    this.room(8)
    this.digits(code)
    this.endLine()
    this.closeSegment()
    this.segments.push({ name })
    this.room(2)
    this.endLine()
  }

  /** Links what another buffer holds after what this one holds; the other is not written to again. */
  append(other: Out): void {
    this.closeSegment()
    other.closeSegment()
    for (const segment of other.segments) this.segments.push(segment)
  }

  /** All that was written, in order; `fill` gives the values that were left open. */
  pieces(fill: (name: string) => string): Uint8Array<ArrayBuffer>[] {
    this.closeSegment()
    const encoder = new TextEncoder()
    return this.segments.map((segment) =>
      'name' in segment ? encoder.encode(fill(segment.name)) : segment,
    )
  }

  private room(length: number): void {
    if (this.at + length <= this.bytes.length) return
    this.closeSegment()
    const size = Math.min(Math.max(2 * this.bytes.length, FIRST_BUFFER), LARGEST_BUFFER)
    this.bytes = new Uint8Array(Math.max(size, length))
    this.start = 0
    this.at = 0
  }

  private closeSegment(): void {
    if (this.at > this.start) this.segments.push(this.bytes.subarray(this.start, this.at))
    this.start = this.at
  }

  private endLine(): void {
    this.bytes[this.at++] = CR
    this.bytes[this.at++] = LF
  }

  private text(text: string): void {
    this.room(text.length + 2)
    const { bytes } = this
    let at = this.at
    for (let i = 0; i < text.length; i++) {
      const code = text.charCodeAt(i)
      if (code < 32 || code === CARET || code > 126) {
        const encoded = encode(text)
        this.room(encoded.length + 2)
        this.ready(encoded)
        return
      }
      bytes[at++] = code
    }
    this.at = at
  }

  /**
   * The same digits as `num`. Most coordinates have few decimals: when a whole number over a power of ten
   * gives the value exactly, its digits are the shortest, and no text is made.
   */
  private number(value: number): void {
    this.room(32)
    let size = value
    if (value < 0) {
      this.bytes[this.at++] = 45
      size = -value
    }
    if (size < 1e7) {
      const whole = Math.floor(size)
      if (whole === size) {
        this.digits(whole)
        return
      }
      const short = Math.round(size * 1e4)
      if (short / 1e4 === size) {
        this.decimals(short, 1e4, 4)
        return
      }
      const long = Math.round(size * 1e8)
      if (long / 1e8 === size) {
        this.decimals(long, 1e8, 8)
        return
      }
    }
    if (!Number.isFinite(value)) {
      if (value < 0) this.at--
      this.bytes[this.at++] = ZERO
      return
    }
    const text = num(size)
    this.room(text.length + 2)
    const { bytes } = this
    for (let i = 0; i < text.length; i++) bytes[this.at++] = text.charCodeAt(i)
  }

  /** A whole number below 2^31. */
  private digits(value: number): void {
    const { bytes } = this
    let length = 1
    for (let power = 10; value >= power; power *= 10) length++
    let rest = value | 0
    for (let i = this.at + length - 1; i >= this.at; i--) {
      const next = (rest / 10) | 0
      bytes[i] = ZERO + rest - 10 * next
      rest = next
    }
    this.at += length
  }

  /** `scaled` / `scale`, where `scale` has `places` zeros. */
  private decimals(scaled: number, scale: number, places: number): void {
    const whole = Math.floor(scaled / scale)
    let rest = scaled - whole * scale
    let length = places
    while (rest % 10 === 0) {
      rest /= 10
      length--
    }
    this.digits(whole)
    const { bytes } = this
    bytes[this.at++] = 46
    for (let i = this.at + length - 1; i >= this.at; i--) {
      const next = (rest / 10) | 0
      bytes[i] = ZERO + rest - 10 * next
      rest = next
    }
    this.at += length
  }
}
