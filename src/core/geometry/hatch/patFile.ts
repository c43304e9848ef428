/**
 * Reads hatch patterns from the text of a .pat file. It never fails: what can be read is kept, and every
 * line that can't is reported by its number, within limits on all that a file can hold.
 */
import { nameKey } from '../../model/names.ts'

/** A set of parallel lines; `delta` is the step to the next line: along the line and across it. */
export interface PatternFamily {
  /** Degrees. */
  angle: number
  base: readonly [number, number]
  delta: readonly [number, number]
  /** Positive pen down, negative pen up, 0 a dot; empty is continuous. */
  dashes: number[]
}

export interface LoadedPattern {
  name: string
  description: string
  units: string | null
  type: string | null
  lines: PatternFamily[]
}

export interface PatError {
  line: number
  message: string
}

export const PAT_LIMITS = {
  maxChars: 4 * 2 ** 20,
  maxPatterns: 1000,
  maxLinesPerPattern: 256,
  maxDashes: 64,
  maxErrors: 100,
}

export type PatLimits = typeof PAT_LIMITS

const DIRECTIVE = /^;\s*%\s*(UNITS|TYPE)\s*=\s*([a-z]+)/i
const NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i

export function parsePat(
  text: string,
  limits: Partial<PatLimits> = {},
): { patterns: LoadedPattern[]; errors: PatError[] } {
  const reader = new PatReader({ ...PAT_LIMITS, ...limits })
  reader.read(text)
  return { patterns: reader.patterns, errors: reader.errors }
}

class PatReader {
  readonly patterns: LoadedPattern[] = []
  readonly errors: PatError[] = []
  private readonly limits: PatLimits
  private readonly seen = new Set<string>()
  private current: { pattern: LoadedPattern; line: number; isFull: boolean } | null = null
  private isSkipping = false
  private line = 0
  private units: string | null = null
  private type: string | null = null

  constructor(limits: PatLimits) {
    this.limits = limits
  }

  private report(message: string, line = this.line): void {
    if (this.errors.length < this.limits.maxErrors) this.errors.push({ line, message })
  }

  read(given: string): void {
    const { maxChars } = this.limits
    let text = given
    if (text.length > maxChars) {
      this.report(`File is larger than ${maxChars} characters; the rest is ignored.`)
      text = text.slice(0, maxChars)
    }
    if (text.startsWith('\ufeff')) text = text.slice(1)
    for (const raw of text.split(/\r\n|\r|\n/)) {
      this.line++
      const line = raw.trim()
      if (!line) continue
      if (line.startsWith(';')) this.readComment(line)
      else if (!line.startsWith('*')) this.readFamily(line)
      else if (!this.readPatternName(line)) break
    }
    this.closePattern()
  }

  private readComment(line: string): void {
    const directive = DIRECTIVE.exec(line)
    if (!directive) return
    const field = directive[1].toUpperCase() === 'UNITS' ? 'units' : 'type'
    this[field] = directive[2].toUpperCase()
    const pattern = this.current?.pattern
    if (pattern && !pattern.lines.length) pattern[field] = this[field]
  }

  /** False once there are as many patterns as a file may hold. */
  private readPatternName(line: string): boolean {
    this.closePattern()
    const { maxPatterns } = this.limits
    if (this.patterns.length >= maxPatterns) {
      this.report(`More than ${maxPatterns} patterns; the rest of the file is ignored.`)
      return false
    }
    const comma = line.indexOf(',')
    const name = nameKey(line.slice(1, comma < 0 ? undefined : comma).trim())
    const description = comma < 0 ? '' : line.slice(comma + 1).trim()
    this.isSkipping = !name || this.seen.has(name)
    if (!name) {
      this.report('Pattern header without a name.')
    } else if (this.isSkipping) {
      this.report(`Pattern ${name} is defined again; the first definition is kept.`)
    } else {
      this.seen.add(name)
      const pattern = { name, description, units: this.units, type: this.type, lines: [] }
      this.current = { pattern, line: this.line, isFull: false }
    }
    return true
  }

  private closePattern(): void {
    const { current } = this
    this.current = null
    if (!current) return
    if (current.pattern.lines.length) this.patterns.push(current.pattern)
    else this.report(`Pattern ${current.pattern.name} has no definition lines.`, current.line)
  }

  private readFamily(line: string): void {
    const { current } = this
    if (!current) {
      if (!this.isSkipping) this.report('Definition line before any *NAME header.')
      return
    }
    const values = this.numbersOf(line)
    if (!values) return
    const problem = this.problemOf(values)
    if (problem) {
      this.report(problem)
      return
    }
    const { lines, name } = current.pattern
    const { maxLinesPerPattern } = this.limits
    if (lines.length >= maxLinesPerPattern) {
      if (!current.isFull) {
        this.report(
          `Pattern ${name} has more than ${maxLinesPerPattern} lines; the rest are ignored.`,
        )
      }
      current.isFull = true
      return
    }
    const [angle, x, y, dx, dy, ...dashes] = values
    lines.push({ angle, base: [x, y], delta: [dx, dy], dashes })
  }

  private numbersOf(line: string): number[] | null {
    const fields = line.split(';', 1)[0].split(',')
    if (!fields.at(-1)?.trim()) fields.pop()
    const values: number[] = []
    for (const field of fields.map((text) => text.trim())) {
      if (!NUMBER.test(field) || !Number.isFinite(Number(field))) {
        this.report(`Not a number in field ${values.length + 1}: "${field}".`)
        return null
      }
      values.push(Number(field))
    }
    return values
  }

  private problemOf(values: readonly number[]): string | null {
    const { maxDashes } = this.limits
    if (values.length < 5) {
      return `A definition line needs angle, x-origin, y-origin, delta-x, delta-y (found ${values.length} values).`
    }
    if (values.length - 5 > maxDashes) return `More than ${maxDashes} dash values.`
    return values[4] === 0 ? 'Line spacing (delta-y) is zero.' : null
  }
}
