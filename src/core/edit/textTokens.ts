/**
 * Stored text against the text it shows: finding what a person reads, and replacing it while the
 * formatting codes around it stay.
 */
import { NUMBER_CODE, rawCodeAt } from '../text/mtext.ts'
import { mbcsChar, numberedCharacter, PERCENT_SIGNS } from '../text/plainText.ts'

/** A slice of the stored text from `rs` to before `re`, and what it shows: nothing for a code. */
export interface Token {
  rs: number
  re: number
  out: string
}

export interface FindOptions {
  matchCase?: boolean
  wholeWord?: boolean
}

export type Match = [start: number, end: number]

/** Signs and characters by number, as in every text of a drawing. */
const CHARACTER_CODES = [
  String.raw`%%(?<sign>[cdpCDP])|%%(?<decimal>\d{3})|\\U\+(?<unicode>[0-9a-fA-F]{4})`,
  String.raw`\\M\+(?<page>[1-5])(?<multibyte>[0-9a-fA-F]{4})`,
].join('|')
const SINGLE_LINE = new RegExp(
  [CHARACTER_CODES, String.raw`(?<silent>%%[uUoO])|[^%\\]+|[%\\]`].join('|'),
  'y',
)
const MTEXT = new RegExp(
  [
    CHARACTER_CODES,
    String.raw`(?<lineBreak>\\[PN])|(?<blank>\\~)|\\(?<escaped>[\\{}])`,
    // A stacked fraction.
    String.raw`\\S(?<upper>[^;^#\\]*)(?:\^ ?|[#/])(?<lower>[^;]*);`,
    // Fonts and paragraphs, heights, colours and the like, then switches and groups.
    String.raw`(?<silent>%%[uUoO]|\\[fFp][^;\\]*;|${NUMBER_CODE}|\\[LlOoKk]|[{}])`,
    String.raw`[^%\\{}]+|%`,
  ].join('|'),
  'y',
)

function visit(
  raw: string,
  mtext: boolean,
  take: (rs: number, re: number, out: string) => void,
): void {
  const pattern = mtext ? MTEXT : SINGLE_LINE
  // A fraction is looked for only where a ";" follows, or each "\S" would search to the end.
  const lastSemicolon = mtext ? raw.lastIndexOf(';') : -1
  for (let at = 0; at < raw.length; ) {
    pattern.lastIndex = at
    const noFraction = mtext && at > lastSemicolon && raw.startsWith('\\S', at)
    const match = noFraction ? null : pattern.exec(raw)
    const out = match ? shownBy(match) : null
    let end = at + 1
    if (match && out !== null) end = at + match[0].length
    else if (mtext) end = at + rawCodeAt(raw, at).length
    // What no rule reads is a code without a meaning, which shows nothing, or just a backslash.
    take(at, end, out ?? (mtext ? '' : raw[at]))
    at = end
  }
}

/** What a match shows; null when no rule reads it after all. */
function shownBy(match: RegExpExecArray): string | null {
  const code: Record<string, string | undefined> = match.groups ?? {}
  if (code.silent) return ''
  if (code.sign) return PERCENT_SIGNS.get(code.sign.toLowerCase()) ?? null
  if (code.decimal) return numberedCharacter(code.decimal)
  if (code.unicode) return String.fromCharCode(Number.parseInt(code.unicode, 16))
  if (code.page && code.multibyte) return mbcsChar(code.page, code.multibyte)
  if (code.lineBreak) return '\n'
  if (code.blank) return '\u00a0'
  if (code.lower !== undefined) return `${code.upper}/${code.lower}`
  return code.escaped ?? match[0]
}

/** The tokens of a stored text: one for each character, or for each code. */
export function textTokens(raw: string, { mtext = true }: { mtext?: boolean } = {}): Token[] {
  const tokens: Token[] = []
  visit(raw, mtext, (rs, re, out) => {
    const isPlain = re - rs === out.length && raw.startsWith(out, rs)
    if (!isPlain) tokens.push({ rs, re, out })
    else for (let i = rs; i < re; i++) tokens.push({ rs: i, re: i + 1, out: raw[i] })
  })
  return tokens
}

export function displayText(raw: string, { mtext = true }: { mtext?: boolean } = {}): string {
  if (!(mtext ? /%%|[\\{}]/ : /%%|\\/).test(raw)) return raw
  let shown = ''
  visit(raw, mtext, (_start, _end, out) => {
    shown += out
  })
  return shown
}

/** A function that finds the query in displayed texts. */
export function matcher(
  query: string,
  { matchCase = false, wholeWord = false }: FindOptions = {},
): (plain: string) => Match[] {
  if (!query) return () => []
  const literal = query.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
  const source = wholeWord ? `(?<![\\p{L}\\p{N}_])${literal}(?![\\p{L}\\p{N}_])` : literal
  const pattern = new RegExp(source, matchCase ? 'gu' : 'giu')
  return (plain) => {
    // Most texts of a large drawing have no match.
    if (plain.search(pattern) < 0) return []
    return Array.from(plain.matchAll(pattern), ({ index, 0: found }) => [
      index,
      index + found.length,
    ])
  }
}

export function findInText(plain: string, query: string, options?: FindOptions): Match[] {
  return matcher(query, options)(plain)
}

/** Writes text so that it shows as it is. */
function encoded(text: string, mtext: boolean): string {
  if (!mtext) return text.replace(/\r?\n/g, ' ')
  return text.replace(/[\\{}]/g, '\\$&').replace(/\r?\n/g, '\\P')
}

const UNFINISHED = new RegExp(`^${NUMBER_CODE}$(?<!;)`)

/** The same text with a ";" behind every number of a code, so that no digit can join it. */
function withFinishedCodes(raw: string): string {
  if (!raw.includes('\\')) return raw
  let text = ''
  visit(raw, true, (from, to, out) => {
    const piece = raw.slice(from, to)
    text += !out && UNFINISHED.test(piece) ? `${piece};` : piece
  })
  return text
}

/**
 * Replaces matches in a stored text; `only` names them by number, counted before replacing. Codes
 * inside a match move behind its replacement.
 */
export function replaceInRaw(
  stored: string,
  query: string,
  replacement: string,
  options: FindOptions = {},
  { mtext = false, only = null }: { mtext?: boolean; only?: ReadonlySet<number> | null } = {},
): { text: string; count: number } {
  const all = findInText(displayText(stored, { mtext }), query, options)
  const matches = only ? all.filter((_, number) => only.has(number)) : all
  if (!matches.length) return { text: stored, count: 0 }

  const raw = mtext ? withFinishedCodes(stored) : stored
  const tokens = textTokens(raw, { mtext })
  const inserted = encoded(replacement, mtext)
  let text = ''
  let token = 0
  /** Where the text that `token` shows begins. */
  let shownAt = 0
  const advance = (to: number) => {
    while (shownAt + tokens[token].out.length <= to) shownAt += tokens[token++].out.length
  }
  /** The token in which the match before ended, and how much of what it shows is done. */
  let open = -1
  let done = 0
  const close = () => (open < 0 ? '' : encoded(tokens[open].out.slice(done), mtext))
  for (const [start, end] of matches) {
    advance(start)
    const before = tokens[token].out.slice(token === open ? done : 0, start - shownAt)
    if (token !== open) {
      text += close() + raw.slice(open < 0 ? 0 : tokens[open].re, tokens[token].rs)
    }
    text += encoded(before, mtext) + inserted
    const first = token
    advance(end - 1)
    for (let i = first + 1; i < token; i++) {
      if (!tokens[i].out) text += raw.slice(tokens[i].rs, tokens[i].re)
    }
    open = token
    done = end - shownAt
  }
  return { text: text + close() + raw.slice(tokens[open].re), count: matches.length }
}
