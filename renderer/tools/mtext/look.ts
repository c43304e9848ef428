/**
 * How the text editor's page elements look, so that they show what the drawing shows: its faces and sizes,
 * every baseline where the drawing has it.
 *
 * The page centres each piece of text in its line, while the drawing measures from baseline to baseline. So
 * all pieces stand on the bottom of their line, and each is then moved to the common baseline.
 */
import { resolveColor } from '../../../src/core/model/colors.ts'
import type { TextStyle } from '../../../src/core/model/types.ts'
import { mtextFont } from '../../../src/core/scene/draw/canvasText.ts'
import { colourOn } from '../../../src/core/scene/draw/strokeLook.ts'
import { letterSpacing } from '../../../src/core/scene/drawn/texts.ts'
import { faceOf } from '../../../src/core/scene/styles.ts'
import { markStrokeRuns } from '../../../src/core/scene/textItems.ts'
import { DESCENT, fontSize, LINE_PITCH, textAdvance } from '../../../src/core/text/metrics.ts'
import { raisedBy, reachOfFractions } from '../../../src/core/text/mtextLayout.ts'
import {
  isRawRun,
  isStackRun,
  type MTextModel,
  type RunProps,
} from '../../../src/core/text/mtextModel.ts'
import { codePoints } from '../../../src/core/text/plainText.ts'
import { strokeAdvance } from '../../../src/core/text/strokeFont.ts'

const SMALLEST_PX = 4
const MEASURED_PX = 100
/** Stands for text that is yet to be typed. */
const SAMPLE = 'Sample text'

const context = new OffscreenCanvas(1, 1).getContext('2d')!
const measuredFonts = new Map<string, number>()

/** How far the middle of a line, as the page sets it, lies above its baseline: a share of the font's size. */
function middleOf(props: RunProps, face: string): number {
  const font = mtextFont(props, MEASURED_PX, face)
  let middle = measuredFonts.get(font)
  if (middle === undefined) {
    context.font = font
    const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText('H')
    middle = (fontBoundingBoxAscent - fontBoundingBoxDescent) / 2 / MEASURED_PX
    measuredFonts.set(font, middle)
  }
  return middle
}

/** One piece of text on its line, in pixels. */
interface Seat {
  /** Of its capitals. */
  height: number
  /** Of its font. */
  size: number
  line: number
  /** From its baseline to the bottom of its line, as the page sets it. */
  below: number
}

export class TextLook {
  private readonly style: TextStyle | undefined
  private readonly zoom: number
  private readonly lineSpacing: number
  private readonly base: RunProps
  private readonly face: string

  constructor(
    style: TextStyle | undefined,
    { zoom, lineSpacing, base }: { zoom: number; lineSpacing: number; base: RunProps },
  ) {
    this.style = style
    this.zoom = zoom
    this.lineSpacing = lineSpacing
    this.face = faceOf(style)
    this.base = this.drawn({
      paras: [{ align: null, runs: [{ text: SAMPLE, props: base }] }],
    })[0][0]
  }

  /** The properties that each run of each paragraph is drawn with; a kept code has those of the whole text. */
  private drawn({ paras }: MTextModel): RunProps[][] {
    const copy = paras.map(({ runs }) => ({
      align: null,
      runs: runs.map((run) => (isRawRun(run) ? run : { ...run, props: { ...run.props } })),
    }))
    markStrokeRuns({ paras: copy }, this.style?.fontFile || this.style?.font)
    return copy.map(({ runs }) => runs.map((run) => (isRawRun(run) ? this.base : run.props)))
  }

  private lineOf(height: number): number {
    return LINE_PITCH * this.lineSpacing * height
  }

  private seat(props: RunProps): Seat {
    const { font, bold, italic, h } = props
    const height = Math.max(SMALLEST_PX, h * this.zoom)
    const size = height * fontSize(font || this.face, bold, italic)
    const line = this.lineOf(height)
    return { height, size, line, below: line / 2 - middleOf(props, this.face) * size }
  }

  /** What holds for text outside every run, too. */
  dressBox(box: HTMLElement): void {
    this.dressText(box, this.base, SAMPLE)
    const { line, size, height } = this.seat(this.base)
    box.style.setProperty('--line', String(line / size))
    box.style.setProperty('--descent', `${DESCENT * height}px`)
    box.style.minHeight = `${size}px`
  }

  /** `elements` are those of the model's runs, paragraph by paragraph. */
  dress(box: HTMLElement, model: MTextModel, elements: readonly HTMLElement[][]): void {
    const drawn = this.drawn(model)
    const common = this.seat(this.base).below
    const tallest = (runs: readonly RunProps[]): Seat =>
      runs.map((props) => this.seat(props)).reduce((a, b) => (b.line > a.line ? b : a))

    let belowLast = 0
    model.paras.forEach(({ runs }, i) => {
      const own = drawn[i].filter((_, k) => !isRawRun(runs[k]))
      const highest = own.reduce((h, props) => Math.max(h, props.h), 0)
      belowLast = reachOfFractions(runs, highest).below * this.zoom
      runs.forEach((run, k) => {
        if (isRawRun(run)) return
        const props = drawn[i][k]
        const element = elements[i][k]
        this.dressText(element, props, isStackRun(run) ? `${run.stack.a}/${run.stack.b}` : run.text)
        let { line, below } = this.seat(props)
        if (isStackRun(run)) {
          const above = reachOfFractions([run], highest).above * this.zoom
          const taller = this.lineOf(highest * this.zoom) + above - line
          line += taller
          below += taller / 2
        }
        const raised = raisedBy(props, highest) * this.zoom
        element.style.lineHeight = `${line}px`
        element.style.top = `${below - common - raised}px`
        this.stretch(element, props, below)
      })
    })

    // The drawing's text has its own distance from its edges.
    const first = tallest(drawn[0].length ? drawn[0] : [this.base])
    box.style.setProperty('--above', `${first.height - first.line + common}px`)
    box.style.setProperty('--below', `${belowLast - common}px`)
  }

  private dressText({ style }: HTMLElement, props: RunProps, text: string): void {
    const { size } = this.seat(props)
    style.font = mtextFont(props, size, this.face)
    // Naming the font switches it on again.
    style.fontKerning = 'none'
    const lines = [props.u && 'underline', props.o && 'overline', props.k && 'line-through']
    style.textDecoration = lines.filter(Boolean).join(' ') || 'none'
    style.color = colourOf(props)
    style.letterSpacing = `${this.spacing(props, text) * this.zoom}px`
  }

  /** Sets characters apart as the drawing does; those of a stroke font lie closer or wider than the page's. */
  private spacing(props: RunProps, text: string): number {
    const stroked = props.stroke ? strokeAdvance(text) : null
    if (stroked === null) return letterSpacing(props)
    const { font, bold, italic, h, track } = props
    const shown = textAdvance(text, font || this.face, bold, italic)
    return ((stroked * track - shown) * h) / codePoints(text)
  }

  private stretch({ style, dataset }: HTMLElement, { wf, oblique }: RunProps, below: number): void {
    if (wf === 1 && !oblique) return
    style.display = 'inline-block'
    style.transformOrigin = `0 calc(100% - ${below}px)`
    style.transform = `skewX(${-oblique}deg) scaleX(${wf})`
    // Its lines are as long as the box only once they are stretched.
    style.width = 'max-content'
    style.maxWidth = `calc(100% / ${wf})`
    dataset.stretch = String(wf)
  }
}

/** A stretched run takes the room that it fills, not the one it had before; to be called after each change. */
export function settleStretched(box: HTMLElement): void {
  const runs = [...box.querySelectorAll<HTMLElement>('[data-stretch]')]
  const widths = runs.map(({ offsetWidth }) => offsetWidth)
  runs.forEach(({ style, dataset }, i) => {
    style.marginRight = `${widths[i] * (Number(dataset.stretch) - 1)}px`
  })
}

/** Empty for the editor's own colour. */
function colourOf({ color }: RunProps): string {
  if (!color || color.aci === 256 || color.aci === 0) return ''
  return colourOn(
    false,
    color.rgb ? { rgb: color.rgb, auto: false } : resolveColor({ color: color.aci }),
  )
}
