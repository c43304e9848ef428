/**
 * Places formatted text in its own frame: breaks it into lines, stacks fractions and aligns everything
 * to the attachment point. The frame starts at the insertion point, x along the text and y down.
 */
import type { RunColor } from '../model/colors.ts'
import { LINE_PITCH, textAdvance } from './metrics.ts'
import {
  isRawRun,
  isTextRun,
  type MTextModel,
  type Paragraph,
  type Run,
  type RunProps,
  type Stack,
  withoutTabs,
} from './mtextModel.ts'
import { strokeAdvance } from './strokeFont.ts'

/** The advance of a text in drawing units at the height of `props`, before width factor and tracking. */
export type RunMeasure = (
  text: string,
  props: Pick<RunProps, 'font' | 'bold' | 'italic' | 'h' | 'stroke'>,
) => number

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

/** The lines of a text and the box that it is attached by. */
export interface TextBlock {
  lines: LaidOutLine[]
  width: number
  /** From the top of the first line's capitals to the last baseline, or of fractions that reach further. */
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

/** How far the two texts of a fraction stand above and below its own baseline, as shares of the height. */
const STACKED = 2 / 3
const DIAGONAL = 0.45

/** The room beside a letter, as a share of its height: that of a line's last letter may lie outside the box. */
export const BESIDE_LETTER = 0.1

/** The measure of all text that the window's fonts or the stroke font write; runs without a font are in `face`. */
export function measureIn(face: string): RunMeasure {
  return (text, { font, bold, italic, stroke, h }) => {
    const stroked = stroke ? strokeAdvance(text) : null
    return (stroked ?? textAdvance(text, font || face, bold, italic)) * h
  }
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
  const { width = 0, attach = 1, lineSpacing = 1, measure = measureIn('Arial') } = options
  const advance = (text: string, props: RunProps): number =>
    measure(text, props) * props.wf * props.track
  let indents: Indents = { i: 0, l: 0, t: [] }
  const lines = model.paras.flatMap((paragraph) => {
    indents = indentsOf(paragraph, indents, model.base?.h ?? 1)
    return new LineBreaker(paragraph, indents, model.base?.h, width, advance).lines()
  })
  const boxWidth =
    width > 0 ? width : lines.reduce((end, line) => Math.max(end, line.w + line.ind), 0)
  const column = (attach - 1) % 3
  const row = Math.floor((attach - 1) / 3)
  const x0 = (-boxWidth * column) / 2 || 0

  let height = 0
  let below = 0
  lines.forEach((line, i) => {
    const fractions = reachOfFractions(line.parts, line.h)
    height += (i === 0 ? line.h : LINE_PITCH * line.h * lineSpacing) + fractions.above
    line.y = height
    below = fractions.below
  })
  height += below
  const y0 = (-height * row) / 2 || 0
  for (const line of lines) {
    line.y += y0
    const free = boxWidth - line.ind - line.w
    line.x = x0 + line.ind + (free * (line.align ?? column)) / 2
  }
  return { lines, width: boxWidth, height, x0, y0 }
}

/**
 * How far the fractions on a line reach above its capitals, so that the line stands so much lower, and below its
 * baseline.
 */
export function reachOfFractions(
  parts: readonly (LinePart | Run)[],
  lineHeight: number,
): { above: number; below: number } {
  const reach = { above: 0, below: 0 }
  for (const part of parts) {
    if (!('stack' in part)) continue
    const { stack, props } = part
    const apart = (stack.type === '#' ? DIAGONAL : STACKED) * props.h
    const raised = raisedBy(props, lineHeight)
    reach.above = Math.max(reach.above, raised + apart + props.h - lineHeight)
    reach.below = Math.max(reach.below, apart - raised)
  }
  return reach
}

interface Indents {
  /** Of the first line, beside the left indent `l` of all lines. */
  i: number
  l: number
  /** Where text goes on after a tab, from the left edge of the box. */
  t: readonly number[]
}

const INDENT = /^([il])(\*|-?(?:\d+\.?\d*|\.\d+)(?:e-\d+)?)/
/** One after another behind the same letter. */
const TAB_STOPS = /(?:^|,)\s*t([^ilqs]*)/
/** Far more than anybody sets. Each tab looks through all of them. */
const MOST_STOPS = 100

/**
 * The indents that a paragraph's first codes set; all others stay as in the paragraph before. A code that begins
 * with \px counts in heights of the text, any other in drawing units.
 */
function indentsOf(paragraph: Paragraph, before: Indents, height: number): Indents {
  const indents = { ...before }
  for (const run of paragraph.runs) {
    if (!isRawRun(run)) break
    if (!run.raw.startsWith('\\p')) continue
    const unit = run.raw.startsWith('\\px') ? height : 1
    const options = run.raw.replace(/^\\px?|;$/g, '')
    const stops = TAB_STOPS.exec(options)?.[1]
      .split(',', MOST_STOPS)
      .map((stop) => Number(stop) * unit)
    // Stops that text ends at, or is centred on, have further letters: tabs stay there as wide as without any.
    if (stops) indents.t = stops.some(Number.isNaN) ? [] : stops
    for (const option of options.split(',')) {
      const found = INDENT.exec(option.trim())
      if (found) indents[found[1] as 'i' | 'l'] = found[2] === '*' ? 0 : Number(found[2]) * unit
    }
  }
  return indents
}

/** Breaks one paragraph into lines, at spaces only. */
class LineBreaker {
  private readonly paragraph: Paragraph
  private readonly baseHeight: number | undefined
  private readonly width: number
  private readonly advance: (text: string, props: RunProps) => number
  private readonly broken: LaidOutLine[] = []
  private line: LaidOutLine
  private readonly left: number
  private readonly stops: readonly number[]
  private word: LinePart[] = []
  private wordWidth = 0

  constructor(
    paragraph: Paragraph,
    { i, l, t }: Indents,
    baseHeight: number | undefined,
    width: number,
    advance: (text: string, props: RunProps) => number,
  ) {
    this.paragraph = paragraph
    this.baseHeight = baseHeight
    this.width = width
    this.advance = advance
    this.left = l
    this.stops = t
    this.line = this.emptyLine(l + i)
  }

  lines(): LaidOutLine[] {
    for (const run of this.paragraph.runs) {
      if (isRawRun(run)) continue
      if (!isTextRun(run)) {
        this.addToWord(this.stackPart(run.stack, run.props))
        continue
      }
      const { props } = run
      for (const text of run.text.match(/ +|\t|[^ \t]+/g) ?? []) {
        const isBlank = text[0] === ' ' || text === '\t'
        if (isBlank) this.endWord()
        const w = text === '\t' ? this.tabWidth(props) : this.advance(text, props)
        const part = { text, props, w }
        if (isBlank) this.addToLine([part], w)
        else this.addToWord(part)
      }
    }
    this.endWord()
    this.closeLine()
    return this.broken
  }

  /** A tab reaches to the next stop. Past all stops, it is as wide as some blanks. */
  private tabWidth(props: RunProps): number {
    const reached = this.line.ind + this.line.w
    const end = this.width > 0 ? this.width : Infinity
    // Text hangs from its indent, too. A stop outside the box would only break the line.
    const ahead = [this.left, ...this.stops].filter(
      (stop) => stop > reached + 1e-9 * stop && stop < end,
    )
    return ahead.length ? Math.min(...ahead) - reached : this.advance(withoutTabs('\t'), props)
  }

  private emptyLine(ind: number): LaidOutLine {
    return { parts: [], w: 0, align: this.paragraph.align, ind, h: 0, y: 0, x: 0 }
  }

  private stackPart(stack: Stack, props: RunProps): StackPart {
    const wa = this.advance(stack.a, props)
    const wb = this.advance(stack.b, props)
    const w = stack.type === '#' ? wa + wb + this.advance('/', props) : Math.max(wa, wb)
    return { stack, props, wa, wb, w }
  }

  private addToWord(part: LinePart): void {
    this.word.push(part)
    this.wordWidth += part.w
  }

  private endWord(): void {
    if (!this.word.length) return
    const { h, wf } = this.word[this.word.length - 1].props
    const available = this.width - this.line.ind + BESIDE_LETTER * h * wf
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

/** How far a run stands above the baseline of a line that is higher. */
export function raisedBy({ h, valign }: RunProps, lineHeight: number): number {
  return ((lineHeight - h) * valign) / 2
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
      const y = line.y - raisedBy(props, line.h)
      if ('stack' in part) this.addStack(part, li, x, y)
      else this.glyphs.push({ ...this.glyph(li, part.text, x, y, props), w: part.w })
      if (props.u) this.addRule(li, x, part.w, y + 0.2 * props.h, props)
      if (props.o) this.addRule(li, x, part.w, y - 1.2 * props.h, props)
      if (props.k) this.addRule(li, x, part.w, y - 0.4 * props.h, props)
      x += part.w
    }
  }

  private addStack({ stack, props, wa, wb, w }: StackPart, li: number, x: number, y: number) {
    const { h } = props
    const add = (text: string, at: number, baseline: number): void => {
      if (text) this.glyphs.push(this.glyph(li, text, at, baseline, props))
    }
    if (stack.type === '#') {
      add(stack.a, x, y - DIAGONAL * h)
      add('/', x + wa, y)
      add(stack.b, x + w - wb, y + DIAGONAL * h)
      return
    }
    add(stack.a, x + (w - wa) / 2, y - STACKED * h)
    add(stack.b, x + (w - wb) / 2, y + STACKED * h)
    if (stack.type === '/') this.addRule(li, x, w, y - h / 2, props)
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
