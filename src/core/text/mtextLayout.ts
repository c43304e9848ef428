/**
 * Places formatted text in its own frame: breaks it into lines, stacks fractions and aligns everything
 * to the attachment point. The frame starts at the insertion point, x along the text and y down.
 */
import type { RunColor } from '../model/colors.ts'
import {
  isRawRun,
  isTextRun,
  type MTextModel,
  type Paragraph,
  type RunProps,
  type Stack,
  withoutTabs,
} from './mtextModel.ts'
import { codePoints } from './plainText.ts'

/** The advance of a text in drawing units at the height of `props`, before width factor and tracking. */
export type RunMeasure = (text: string, props: RunProps) => number

export interface LaidOutGlyph {
  /** The line it stands on; absent on what is never reordered. */
  li?: number
  text: string
  x: number
  /** The baseline. */
  y: number
  h: number
  /** Absent on the parts of a fraction. */
  w?: number
  font: string | null
  bold: boolean
  italic: boolean
  color: RunColor | null
  oblique: number
  wf: number
  track: number
  stroke: boolean
  /** For a piece of a reordered line: its embedding level (odd runs right to left), and where it came from. */
  level?: number
  src?: LaidOutGlyph
}

/** An underline, overline, strike-through or fraction bar; `h` is the height of the text it belongs to. */
export interface LaidOutRule {
  li?: number
  x1: number
  x2: number
  y: number
  h: number
  color: RunColor | null
  stroke: boolean
}

export interface TextPart {
  text: string
  props: RunProps
  w: number
}

export interface StackPart {
  stack: Stack
  props: RunProps
  /** What its two texts are drawn with. */
  small: RunProps
  wa: number
  wb: number
  w: number
}

export type LinePart = TextPart | StackPart

export interface LaidOutLine {
  parts: LinePart[]
  w: number
  align: number | null
  /** Its indent. */
  ind: number
  h: number
  y: number
  x: number
}

/** The lines of a text and the box around them. */
export interface TextBlock {
  lines: LaidOutLine[]
  width: number
  height: number
  /** The box's left and top edges. */
  x0: number
  y0: number
}

export interface MTextLayout extends TextBlock {
  glyphs: LaidOutGlyph[]
  rules: LaidOutRule[]
}

export interface LayoutOptions {
  /** 0 for text that doesn't wrap. */
  width?: number
  /** 1 top left to 9 bottom right, row by row. */
  attach?: number
  lineSpacing?: number
  measure?: RunMeasure
}

/** The height of a fraction's two texts, as a share of the run's. */
const STACK_HEIGHT = 0.7
/** A stroke font's capitals are as high as its text: at 0.7 they would run into the fraction bar. */
const STROKE_STACK_HEIGHT = 0.5
export const ASCENT = 0.9
export const STROKE_ASCENT = 1
export const LINE_PITCH = 1.25
/** With capitals as high as the text, descenders need more room above the next line. */
export const STROKE_LINE_PITCH = 5 / 3
export const BELOW_LAST_BASELINE = 0.25

/** The estimate that serves where nothing can be measured. */
export function approxMeasure(text: string, props: RunProps): number {
  return codePoints(text) * props.h * (props.bold ? 0.66 : 0.6)
}

export function layoutMText(model: MTextModel, options: LayoutOptions = {}): MTextLayout {
  return withGlyphs(layoutLines(model, options))
}

/** Turns finished lines into strings and rules to draw. */
export function withGlyphs(block: TextBlock): MTextLayout {
  const placed = new PlacedParts()
  block.lines.forEach((line, i) => {
    placed.addLine(line, i)
  })
  const { glyphs, rules } = placed
  return { ...block, glyphs, rules }
}

/** All of the layout but the strings to draw: enough to know the box. */
export function layoutLines(model: MTextModel, options: LayoutOptions = {}): TextBlock {
  const { width = 0, attach = 1, lineSpacing = 1, measure = approxMeasure } = options
  const advance: RunMeasure = (text, props) => measure(text, props) * props.wf * props.track
  const lines = model.paras.flatMap((paragraph) =>
    new LineBreaker(paragraph, model.baseH, width, advance).lines(),
  )
  const boxWidth =
    width > 0 ? width : lines.reduce((end, line) => Math.max(end, line.w + line.ind), 0)
  const column = (attach - 1) % 3
  const row = Math.floor((attach - 1) / 3)
  const x0 = (-boxWidth * column) / 2 || 0

  const hasStrokes = lines.some(isStroked)
  const pitchOf = (line: LaidOutLine): number => {
    const isStrokeLine = line.parts.length ? isStroked(line) : hasStrokes
    return (isStrokeLine ? STROKE_LINE_PITCH : LINE_PITCH) * line.h * lineSpacing
  }
  let baseline = 0
  lines.forEach((line, i) => {
    baseline += i === 0 ? ascentOf(line) : pitchOf(line)
    line.y = baseline
  })
  const height = lines.length ? baseline + BELOW_LAST_BASELINE * lines.at(-1)!.h : 0
  const y0 = (-height * row) / 2 || 0
  for (const line of lines) {
    line.y += y0
    const free = boxWidth - line.ind - line.w
    line.x = x0 + line.ind + (free * (line.align ?? column)) / 2
  }
  return { lines, width: boxWidth, height, x0, y0 }
}

function isStroked(line: LaidOutLine): boolean {
  return line.parts.some(({ props }) => props.stroke)
}

function ascentOf(line: LaidOutLine): number {
  if (!line.parts.length) return ASCENT * line.h
  return line.parts.reduce((ascent, { props }) => {
    return Math.max(ascent, props.h * (props.stroke ? STROKE_ASCENT : ASCENT))
  }, 0)
}

const INDENT = /^([il])(-?(?:\d+\.?\d*|\.\d+))/

/** First-line and left indent, from the codes that a paragraph starts with. */
function indentsOf(paragraph: Paragraph): { first: number; left: number } {
  const indents = { i: 0, l: 0 }
  for (const run of paragraph.runs) {
    if (!isRawRun(run)) break
    if (!run.raw.startsWith('\\p')) continue
    const options = run.raw.replace(/^\\px?|;$/g, '').split(',')
    for (const option of options) {
      const found = INDENT.exec(option.trim())
      if (found) indents[found[1] as 'i' | 'l'] = Number(found[2])
    }
  }
  return { first: indents.l + indents.i, left: indents.l }
}

/** Breaks one paragraph into lines, at spaces only. */
class LineBreaker {
  private readonly paragraph: Paragraph
  private readonly baseHeight: number | undefined
  private readonly width: number
  private readonly advance: RunMeasure
  private readonly broken: LaidOutLine[] = []
  private line: LaidOutLine
  private readonly left: number
  private word: LinePart[] = []
  private wordWidth = 0

  constructor(
    paragraph: Paragraph,
    baseHeight: number | undefined,
    width: number,
    advance: RunMeasure,
  ) {
    this.paragraph = paragraph
    this.baseHeight = baseHeight
    this.width = width
    this.advance = advance
    const { first, left } = indentsOf(paragraph)
    this.left = left
    this.line = this.emptyLine(first)
  }

  lines(): LaidOutLine[] {
    for (const run of this.paragraph.runs) {
      if (isRawRun(run)) continue
      if (!isTextRun(run)) {
        this.addToWord(this.stackPart(run.stack, run.props))
        continue
      }
      for (const text of withoutTabs(run.text).match(/ +|[^ ]+/g) ?? []) {
        const part = { text, props: run.props, w: this.advance(text, run.props) }
        if (text[0] === ' ') {
          this.endWord()
          this.addToLine([part], part.w)
        } else this.addToWord(part)
      }
    }
    this.endWord()
    this.closeLine()
    return this.broken
  }

  private emptyLine(ind: number): LaidOutLine {
    return { parts: [], w: 0, align: this.paragraph.align, ind, h: 0, y: 0, x: 0 }
  }

  private stackPart(stack: Stack, props: RunProps): StackPart {
    const small = { ...props, h: props.h * (props.stroke ? STROKE_STACK_HEIGHT : STACK_HEIGHT) }
    const wa = this.advance(stack.a, small)
    const wb = this.advance(stack.b, small)
    const w = stack.type === '#' ? wa + wb + this.advance('/', small) : Math.max(wa, wb)
    return { stack, props, small, wa, wb, w }
  }

  private addToWord(part: LinePart): void {
    this.word.push(part)
    this.wordWidth += part.w
  }

  private endWord(): void {
    if (!this.word.length) return
    const available = this.width - this.line.ind
    const isTooWide = this.line.w + this.wordWidth > available + 1e-9
    if (this.width > 0 && this.line.parts.length && isTooWide) {
      this.closeLine()
      this.line = this.emptyLine(this.left)
    }
    this.addToLine(this.word, this.wordWidth)
    this.word = []
    this.wordWidth = 0
  }

  private addToLine(parts: readonly LinePart[], width: number): void {
    for (const part of parts) this.line.parts.push(part)
    this.line.w += width
  }

  private closeLine(): void {
    const { line } = this
    for (;;) {
      const last = line.parts.at(-1)
      if (!last || !('text' in last) || last.text.trim()) break
      line.parts.pop()
    }
    line.w = line.parts.reduce((sum, part) => sum + part.w, 0)
    line.h = line.parts.length ? tallest(line.parts) : this.paragraphHeight()
    this.broken.push(line)
  }

  private paragraphHeight(): number {
    const runs = this.paragraph.runs.filter((run) => 'props' in run)
    return runs.length ? tallest(runs) : (this.baseHeight ?? 1)
  }
}

function tallest(items: readonly { props: RunProps }[]): number {
  return items.reduce((height, { props }) => Math.max(height, props.h), 0)
}

class PlacedParts {
  readonly glyphs: LaidOutGlyph[] = []
  readonly rules: LaidOutRule[] = []

  addLine(line: LaidOutLine, li: number): void {
    let { x } = line
    for (const part of line.parts) {
      const { props } = part
      const y = line.y - (line.h - props.h) * (ASCENT / 2) * props.valign
      if ('stack' in part) this.addStack(part, li, x, y)
      else this.glyphs.push({ ...this.glyph(li, part.text, x, y, props), w: part.w })
      if (props.u) this.addRule(li, x, part.w, y + 0.15 * props.h, props)
      if (props.o) this.addRule(li, x, part.w, y - props.h, props)
      if (props.k) this.addRule(li, x, part.w, y - 0.3 * props.h, props)
      x += part.w
    }
  }

  private addStack(
    { stack, props, small, wa, wb, w }: StackPart,
    li: number,
    x: number,
    y: number,
  ) {
    const { h } = props
    const add = (text: string, at: number, baseline: number): void => {
      if (text) this.glyphs.push(this.glyph(li, text, at, baseline, small))
    }
    if (stack.type === '#') {
      add(stack.a, x, y - 0.45 * h)
      add('/', x + wa, y)
      add(stack.b, x + w - wb, y)
      return
    }
    add(stack.a, x + (w - wa) / 2, y - 0.55 * h)
    add(stack.b, x + (w - wb) / 2, y + 0.15 * h)
    if (stack.type === '/') this.addRule(li, x, w, y - 0.4 * h, props)
  }

  private glyph(li: number, text: string, x: number, y: number, props: RunProps): LaidOutGlyph {
    const { h, font, bold, italic, color, oblique, wf, track } = props
    const stroke = Boolean(props.stroke)
    return { li, text, x, y, h, font, bold, italic, color, oblique, wf, track, stroke }
  }

  private addRule(li: number, x: number, w: number, y: number, props: RunProps): void {
    const { h, color } = props
    this.rules.push({ li, x1: x, x2: x + w, y, h, color, stroke: Boolean(props.stroke) })
  }
}
