/**
 * The inline format codes of MTEXT content: reading them into a model, writing a model back, and the
 * text that shows once they are gone.
 */
import type { RunColor } from '../model/colors.ts'
import {
  isRawRun,
  isStackRun,
  type MTextModel,
  type OwnLook,
  ownProps,
  type Paragraph,
  type RunProps,
  type Stack,
  sameColor,
  sameProps,
  withoutTabs,
} from './mtextModel.ts'
import { linesOf, mbcsChar, numberedCharacter, PERCENT_SIGNS } from './plainText.ts'

/** Reads MTEXT content; `own` is how text looks before any code. Never fails. */
export function parseMText(raw: string | null | undefined, own: OwnLook = {}): MTextModel {
  return new Parser(raw ?? '', ownProps(own)).parse()
}

/** What MTEXT content shows, paragraphs on lines of their own. */
export function mtextPlain(raw: string | null | undefined): string {
  return shownText(parseMText(raw))
}

/** What a model shows, paragraphs on lines of their own. */
export function shownText(model: MTextModel): string {
  const shown = (paragraph: Paragraph): string =>
    paragraph.runs
      .map((run) => {
        if (isRawRun(run)) return ''
        return isStackRun(run) ? `${run.stack.a}/${run.stack.b}` : withoutTabs(run.text)
      })
      .join('')
  return model.paras.map(shown).join('\n')
}

/** An asterisk gives back what the attachment point says. */
const ALIGNMENTS: Readonly<Record<string, number | null>> = {
  l: 0,
  j: 0,
  d: 0,
  c: 1,
  r: 2,
  '*': null,
}
const HEX_CHARACTER = /\+([0-9a-fA-F]{4})/y
/** A character of an East Asian code page, which has no ";". */
const MULTIBYTE = /\\M\+(\d)([0-9a-fA-F]{4})/y
const DECIMAL_CHARACTER = /\d{3}/y
/** A number ends where it ends: the ";" behind it may be missing. Only with one can it have an exponent. */
const NUMBER = String.raw`\s*[+-]?(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+(?=[xX]?;))?`
/** A code that takes a number, as the source of a pattern. */
export const NUMBER_CODE: string = String.raw`\\(?:[CcQWTA](?:${NUMBER})?|H(?:${NUMBER}[xX]?)?);?`
/** After the name of a code that takes a number; a height may be a factor, marked by an "x". */
const ARGUMENTS = {
  number: new RegExp(`(${NUMBER})?;?`, 'y'),
  height: new RegExp(`(?:(${NUMBER})([xX]?))?;?`, 'y'),
}

class Parser {
  private readonly source: string
  private readonly paras: Paragraph[] = []
  private readonly base: RunProps
  private paragraph: Paragraph = { align: null, runs: [] }
  private props: RunProps
  private readonly saved: RunProps[] = []
  private pending = ''
  private at = 0
  private readonly stackEnd: Lookahead
  private readonly stackSeparator: Lookahead

  constructor(source: string, base: RunProps) {
    this.source = source
    this.base = base
    this.props = base
    this.stackEnd = new Lookahead(source, ';')
    this.stackSeparator = new Lookahead(source, '/#^')
  }

  parse(): MTextModel {
    const { source } = this
    while (this.at < source.length) {
      const character = source[this.at]
      if (character === '\\') this.readCode()
      else if (character === '{') {
        this.endRun()
        this.saved.push(this.props)
        this.at++
      } else if (character === '}') {
        this.endRun()
        this.props = this.saved.pop() ?? this.props
        this.at++
      } else if (character !== '%' || !this.readPercentCode()) {
        this.pending += character
        this.at++
      }
    }
    this.endRun()
    this.paras.push(this.paragraph)
    return { paras: this.paras, base: this.base }
  }

  private endRun(): void {
    if (!this.pending) return
    this.paragraph.runs.push({ text: this.pending, props: { ...this.props } })
    this.pending = ''
  }

  private change(changes: Partial<RunProps>): void {
    this.endRun()
    this.props = { ...this.props, ...changes }
  }

  private endParagraph(): void {
    this.endRun()
    this.paras.push(this.paragraph)
    this.paragraph = { align: this.paragraph.align, runs: [] }
    this.at += 2
  }

  private readPercentCode(): boolean {
    const { source, at } = this
    if (source[at + 1] !== '%') return false
    const letter = source[at + 2]?.toLowerCase() ?? ''
    const sign = PERCENT_SIGNS.get(letter)
    DECIMAL_CHARACTER.lastIndex = at + 2
    const decimal = DECIMAL_CHARACTER.exec(source)
    if (sign) this.pending += sign
    else if (letter === 'u') this.change({ u: !this.props.u })
    else if (letter === 'o') this.change({ o: !this.props.o })
    else if (decimal) this.pending += numberedCharacter(decimal[0])
    else return false
    this.at += decimal ? 5 : 3
    return true
  }

  /** The argument from after a code's name up to its ";"; the scan goes on after that. */
  private argument(): string {
    const from = this.at + 2
    const end = this.source.indexOf(';', from)
    this.at = end < 0 ? this.source.length : end + 1
    return this.source.slice(from, end < 0 ? undefined : end)
  }

  private number(missing: number): number {
    return numberIn(this.numberArgument(ARGUMENTS.number)[1], missing)
  }

  private numberArgument(pattern: RegExp): RegExpExecArray {
    pattern.lastIndex = this.at + 2
    // Every part of the pattern may be missing, so it always matches.
    const found = pattern.exec(this.source) as RegExpExecArray
    this.at = pattern.lastIndex
    return found
  }

  private readCode(): void {
    const start = this.at
    const name = this.source[start + 1]
    switch (name) {
      case '\\':
      case '{':
      case '}':
        this.addCharacter(name, 2)
        break
      case '~':
        this.addCharacter('\u00a0', 2)
        break
      case 'P':
      // The next column: they are shown one below the other.
      case 'N':
        this.endParagraph()
        break
      case 'L':
      case 'l':
        this.mark({ u: name === 'L' })
        break
      case 'O':
      case 'o':
        this.mark({ o: name === 'O' })
        break
      case 'K':
      case 'k':
        this.mark({ k: name === 'K' })
        break
      case 'U': {
        HEX_CHARACTER.lastIndex = start + 2
        const found = HEX_CHARACTER.exec(this.source)
        if (found) this.addCharacter(String.fromCharCode(Number.parseInt(found[1], 16)), 7)
        else this.keepRaw()
        break
      }
      case 'M': {
        MULTIBYTE.lastIndex = start
        const [, page, hex] = MULTIBYTE.exec(this.source) ?? []
        const character = page && mbcsChar(page, hex)
        if (character) this.addCharacter(character, MULTIBYTE.lastIndex - start)
        else this.keepRaw()
        break
      }
      case 'C': {
        const aci = Math.trunc(this.number(256))
        this.change({ color: aci === 0 ? null : { aci } })
        break
      }
      case 'c': {
        const bits = Math.trunc(this.number(0))
        this.change({ color: { rgb: [bits & 255, (bits >> 8) & 255, (bits >> 16) & 255] } })
        break
      }
      case 'H': {
        const [, number, factor] = this.numberArgument(ARGUMENTS.height)
        const value = numberIn(number, 1)
        const h = factor ? this.props.h * value : value
        this.change({ h: Number.isFinite(h) ? h : this.props.h })
        break
      }
      case 'F':
      case 'f': {
        const [font, ...options] = this.argument().split('|')
        this.change({
          font: font || null,
          bold: options.includes('b1'),
          italic: options.includes('i1'),
        })
        break
      }
      case 'Q':
        this.change({ oblique: this.number(0) })
        break
      case 'W':
        this.change({ wf: this.number(1) })
        break
      case 'T':
        this.change({ track: this.number(1) })
        break
      case 'A':
        this.change({ valign: Math.min(2, Math.max(0, Math.trunc(this.number(0)))) })
        break
      case 'p':
        this.readParagraphCode()
        break
      case 'S':
        this.readStack()
        break
      default:
        this.keepRaw()
    }
  }

  private addCharacter(character: string, length: number): void {
    this.pending += character
    this.at += length
  }

  private mark(changes: Partial<RunProps>): void {
    this.change(changes)
    this.at += 2
  }

  /**
   * An alignment at the head of its paragraph becomes the paragraph's. Anything else stays as written:
   * the layout reads indents from there.
   */
  private readParagraphCode(): void {
    const start = this.at
    const argument = this.argument()
    const letter = /q([lcrjd*])/.exec(argument)?.[1]
    const isHead = !this.pending && !this.paragraph.runs.length
    let raw = this.source.slice(start, this.at)
    if (letter) this.paragraph.align = ALIGNMENTS[letter]
    if (letter && isHead) {
      const others = argument.replace(/q[lcrjd*],?/g, '').replace(/,\s*$/, '')
      if (/^x?\s*$/.test(others)) return
      raw = `\\p${others};`
    }
    this.endRun()
    this.paragraph.runs.push({ raw })
  }

  private readStack(): void {
    const { source } = this
    const from = this.at + 2
    const end = this.stackEnd.next(from)
    const separator = this.stackSeparator.next(from)
    if (end === source.length || separator >= end) {
      this.keepRaw()
      return
    }
    const type = source[separator] as Stack['type']
    let lower = source.slice(separator + 1, end)
    if (type === '^' && lower[0] === ' ') lower = lower.slice(1)
    this.endRun()
    this.paragraph.runs.push({
      stack: { a: unescaped(source.slice(from, separator)), b: unescaped(lower), type },
      props: { ...this.props },
    })
    this.at = end + 1
  }

  private keepRaw(): void {
    const raw = rawCodeAt(this.source, this.at)
    this.endRun()
    this.paragraph.runs.push({ raw })
    this.at += raw.length
  }
}

/**
 * Finds the next of some characters that no backslash escapes. Each stretch is searched only once, or
 * content full of unfinished stacks would take minutes.
 */
class Lookahead {
  private readonly source: string
  private readonly wanted: string
  private found = -1

  constructor(source: string, wanted: string) {
    this.source = source
    this.wanted = wanted
  }

  /** Its place, or the length of the source. Must be asked from left to right. */
  next(from: number): number {
    if (this.found >= from) return this.found
    let at = from
    while (at < this.source.length && !this.wanted.includes(this.source[at])) {
      at += this.source[at] === '\\' ? 2 : 1
    }
    this.found = Math.min(at, this.source.length)
    return this.found
  }
}

/** The code without a meaning that starts here: up to its ";" when it has one of its own, else its first character. */
export function rawCodeAt(source: string, at: number): string {
  const name = source.codePointAt(at + 1)
  if (name === undefined) return '\\'
  MULTIBYTE.lastIndex = at
  const multibyte = MULTIBYTE.exec(source)
  if (multibyte) return multibyte[0]
  const short = `\\${String.fromCodePoint(name)}`
  if (!/[a-z]/i.test(short[1])) return short
  for (let end = at + 2; end < source.length; end++) {
    const character = source[end]
    if (character === ';') return source.slice(at, end + 1)
    if (character === '\\' || character === '{' || character === '}') return short
  }
  return short
}

function numberIn(text: string | undefined, missing: number): number {
  const value = Number.parseFloat(text ?? '')
  return Number.isFinite(value) ? value : missing
}

function unescaped(text: string): string {
  return text.replace(/\\([\s\S])/g, '$1')
}

/** Writes a model as MTEXT content; `own` is the look that needs no code. */
export function serializeMText(model: MTextModel, own: OwnLook = {}): string {
  const base = ownProps(own)
  const output = new Output()
  for (let i = model.paras.length - 1; i >= 0; i--) {
    const { align, runs } = model.paras[i]
    for (let r = runs.length - 1; r >= 0; r--) {
      const run = runs[r]
      if (isRawRun(run)) {
        output.prependRaw(run.raw)
        continue
      }
      const body = isStackRun(run) ? stackCode(run.stack) : escapedText(run.text)
      output.prepend(
        sameProps(run.props, base) ? body : `{${propertyCodes(run.props, base, own.font)}${body}}`,
      )
    }
    // Without a code of its own, a paragraph is aligned as the one before it.
    const inherited = i === 0 ? null : model.paras[i - 1].align
    if (align !== inherited) output.prepend(`\\pxq${align === null ? '*' : 'lcr'[align]};`)
    if (i > 0) output.prepend('\\P')
  }
  return output.text()
}

/**
 * Content put together from its end, so that a code without its ";" can be judged by what follows it.
 * Such a code shows nothing; it is dropped where it would swallow or change the text after it.
 */
class Output {
  private readonly pieces: string[] = []
  /** The first few characters of what is there. */
  private head = ''
  private hasSemicolon = false
  /** The first of the characters that decide how far an unknown code reaches. */
  private firstStop = ''

  prepend(piece: string): void {
    if (!piece) return
    this.pieces.push(piece)
    this.head = (piece.slice(0, 5) + this.head).slice(0, 5)
    this.hasSemicolon ||= piece.includes(';')
    this.firstStop = /[;\\{}]/.exec(piece)?.[0] ?? this.firstStop
  }

  prependRaw(code: string): void {
    if (!code.endsWith(';') && this.wouldBeSwallowed(code)) return
    this.prepend(code)
  }

  private wouldBeSwallowed(code: string): boolean {
    if (!this.head) return false
    if (code === '\\' || code.startsWith('\\p')) return true
    if (code.startsWith('\\M+')) return false
    if (!/[a-z]/i.test(code[1])) return false
    if (code === '\\S' && this.hasSemicolon) return true
    if (code === '\\U' && /^\+[0-9a-f]{4}/i.test(this.head)) return true
    return this.firstStop === ';'
  }

  text(): string {
    return this.pieces.reverse().join('')
  }
}

/** What was typed as lines of mere text, as MTEXT holds it. */
export function paragraphsOf(typed: string): string {
  return linesOf(typed).map(escapedText).join('\\P')
}

/** A text with nothing in it that MTEXT would take for a code. */
function escapedText(text: string): string {
  return text.replace(/[\\{}]/g, '\\$&').replaceAll('\u00a0', '\\~')
}

/** The code of a number over another. */
export function stackCode({ a, b, type }: Stack): string {
  const upper = a.replace(/[\\;/#^]/g, '\\$&')
  const lower = b.replace(/[\\;]/g, '\\$&')
  return `\\S${upper}${type}${type === '^' ? ' ' : ''}${lower};`
}

function propertyCodes(props: RunProps, base: RunProps, ownFont = 'Arial'): string {
  let codes = ''
  const { font, bold, italic } = props
  if (font !== base.font || bold !== base.bold || italic !== base.italic) {
    codes += `\\f${font ?? ownFont}|b${bold ? 1 : 0}|i${italic ? 1 : 0};`
  }
  if (!sameColor(props.color, base.color)) codes += colorCode(props.color)
  if (Math.abs(props.h - base.h) > 1e-9) codes += `\\H${shortNumber(props.h)};`
  if (props.oblique !== base.oblique) codes += `\\Q${shortNumber(props.oblique)};`
  if (props.wf !== base.wf) codes += `\\W${shortNumber(props.wf)};`
  if (props.track !== base.track) codes += `\\T${shortNumber(props.track)};`
  if (props.valign !== base.valign) codes += `\\A${props.valign};`
  if (props.u) codes += '\\L'
  if (props.o) codes += '\\O'
  if (props.k) codes += '\\K'
  return codes
}

function colorCode(color: RunColor | null): string {
  if (!color) return '\\C0;'
  if (!color.rgb) return `\\C${color.aci};`
  const [r, g, b] = color.rgb
  return `\\c${r + 256 * g + 65536 * b};`
}

function shortNumber(value: number): string {
  return String(Number(value.toFixed(6)))
}
