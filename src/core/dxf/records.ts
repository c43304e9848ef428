/**
 * A DXF file as its readers see it: sections, and in them records, each a view of a range of the
 * token stream with typed look-ups. Nothing is copied.
 */
import type { RawPair } from '../model/types.ts'
import { decodeU } from './escapes.ts'
import { isStringCode, type TokenStream } from './tokens.ts'

/** Pair indexes: the first one, and the one past the last. */
export interface PairRange {
  from: number
  to: number
}

export interface Sections {
  /** By name; a damaged or joined file may hold a section several times, and each part counts. */
  ranges: Map<string, PairRange[]>
  /** The section that the file ends inside. */
  unterminated?: string
}

/** One object or entity: its first pair (code 0) names the type, look-ups search the pairs after it. */
export class Rec {
  readonly tk: TokenStream
  a: number
  b: number
  type: string

  constructor(tk: TokenStream, a: number, b: number) {
    this.tk = tk
    this.a = a
    this.b = b
    this.type = tk.name(a)
  }

  /** Makes this the record of other pairs, for a long list whose records nobody keeps. */
  moveTo(a: number, b: number): void {
    this.a = a
    this.b = b
    this.type = this.tk.name(a)
  }

  get length(): number {
    return this.b - this.a
  }

  /** The index in the stream of the first pair with this code, or -1. */
  find(code: number): number {
    return this.tk.find(code, this.a + 1, this.b)
  }

  has(code: number): boolean {
    return this.find(code) >= 0
  }

  get(code: number): string | undefined {
    const i = this.find(code)
    if (i < 0) return undefined
    return isStringCode(code) ? decodeU(this.tk.val(i)) : this.tk.val(i)
  }

  str(code: number, fallback = ''): string {
    return this.get(code) ?? fallback
  }

  /** As `str`, for values that repeat from record to record. */
  name(code: number, fallback = ''): string {
    const i = this.find(code)
    return i < 0 ? fallback : decodeU(this.tk.name(i))
  }

  num(code: number, fallback = 0): number {
    const i = this.find(code)
    if (i < 0) return fallback
    const number = isStringCode(code) ? Number.parseFloat(this.get(code)!) : this.tk.num(i)
    return Number.isFinite(number) ? number : fallback
  }

  int(code: number, fallback = 0): number {
    const i = this.find(code)
    if (i < 0) return fallback
    const number = this.tk.int(i)
    return Number.isNaN(number) ? fallback : number
  }

  all(code: number): string[] {
    const values: string[] = []
    const { codes } = this.tk
    const escaped = isStringCode(code)
    for (let i = this.a + 1; i < this.b; i++) {
      if (codes[i] !== code) continue
      values.push(escaped ? decodeU(this.tk.val(i)) : this.tk.val(i))
    }
    return values
  }

  /** A value that is not a number stays in the list as NaN. */
  allNum(code: number): number[] {
    const values: number[] = []
    const { codes } = this.tk
    for (let i = this.a + 1; i < this.b; i++) {
      if (codes[i] === code) values.push(this.tk.num(i))
    }
    return values
  }

  /** The pairs after the type as raw text, escapes not decoded. */
  tags(): RawPair[] {
    const { codes } = this.tk
    const pairs: RawPair[] = []
    for (let i = this.a + 1; i < this.b; i++) pairs.push([codes[i], this.tk.val(i)])
    return pairs
  }

  /** The code of the i-th pair, counted from 0 at the type. */
  code(i: number): number {
    return this.tk.codes[this.a + i]
  }

  val(i: number): string {
    return this.tk.val(this.a + i)
  }
}

export function sections(tk: TokenStream): Sections {
  const { codes, count } = tk
  const found: Sections = { ranges: new Map() }
  let i = 0
  while (i < count) {
    if (!beginsSection(tk, i)) {
      i++
      continue
    }
    const name = tk.val(i + 1)
    const from = i + 2
    let to = from
    // Where the end is missing, the next section begins.
    while (to < count && !(codes[to] === 0 && tk.is(to, 'ENDSEC')) && !beginsSection(tk, to)) to++
    if (to === count) found.unterminated ??= name
    const parts = found.ranges.get(name)
    if (parts) parts.push({ from, to })
    else found.ranges.set(name, [{ from, to }])
    i = to
  }
  return found
}

function beginsSection(tk: TokenStream, i: number): boolean {
  return tk.codes[i] === 0 && tk.codes[i + 1] === 2 && tk.is(i, 'SECTION')
}

/** Where the record after the one at pair `from` begins: the next code 0, or `to`. */
export function recordEnd(tk: TokenStream, from: number, to: number): number {
  const { codes } = tk
  let end = from + 1
  while (end < to && codes[end] !== 0) end++
  return end
}

/** The records of a section's parts one by one: a million of them need not exist at once. */
export function* eachRecord(
  tk: TokenStream,
  parts: readonly PairRange[],
): Generator<Rec, void, void> {
  for (const { from, to } of parts) {
    let start = from
    while (start < to && tk.codes[start] !== 0) start++
    while (start < to) {
      const end = recordEnd(tk, start, to)
      yield new Rec(tk, start, end)
      start = end
    }
  }
}

export function records(tk: TokenStream, from: number, to: number): Rec[] {
  return [...eachRecord(tk, [{ from, to }])]
}
