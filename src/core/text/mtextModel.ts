/**
 * Formatted text as paragraphs of runs. Each run carries all its properties, so that any stretch of
 * text can be moved or changed by itself.
 */
import type { RunColor } from '../model/colors.ts'

export interface RunProps {
  /** As the code wrote it: a family or a font file; null is the text style's font. */
  font: string | null
  bold: boolean
  italic: boolean
  /** Underline, overline and strike-through. */
  u: boolean
  o: boolean
  k: boolean
  /** Colour index 256 is that of the text's layer; null is the text's own colour. */
  color: RunColor | null
  /** Height in drawing units. */
  h: number
  /** Degrees. */
  oblique: number
  /** Width factor. */
  wf: number
  /** Multiplies the advance of every character. */
  track: number
  /** Within a taller line: 0 on the baseline, 1 centred, 2 at the top. */
  valign: number
  /** Drawn with the stroke font; set on a model that is about to be laid out. */
  stroke?: boolean
}

export interface TextRun {
  text: string
  props: RunProps
}

export interface Stack {
  /** The upper or left text. */
  a: string
  /** The lower or right text. */
  b: string
  /** With a bar, as a diagonal fraction, or one above the other without a bar. */
  type: '/' | '#' | '^'
}

export interface StackRun {
  stack: Stack
  props: RunProps
}

/** A format code without a meaning here: it shows nothing and is kept as it was written. */
export interface RawRun {
  raw: string
}

export type Run = TextRun | StackRun | RawRun

export interface Paragraph {
  /** 0 left, 1 centre, 2 right; null as the attachment point says. */
  align: number | null
  runs: Run[]
}

export interface MTextModel {
  /** Never empty. */
  paras: Paragraph[]
  /** What text outside every code looks like, for text that has no neighbour to take its look from. */
  base?: RunProps
}

export const DEFAULT_PROPS: Readonly<RunProps> = Object.freeze({
  font: null,
  bold: false,
  italic: false,
  u: false,
  o: false,
  k: false,
  color: null,
  h: 1,
  oblique: 0,
  wf: 1,
  track: 1,
  valign: 0,
})

/** What text outside every code looks like: the height of the object, the rest as its style says. */
export interface OwnLook {
  height?: number
  widthFactor?: number
  bold?: boolean
  italic?: boolean
  /** To be named with what only the code of a font can say, such as bold. */
  font?: string
}

export const ownProps = ({
  height = 1,
  widthFactor = 1,
  bold = false,
  italic = false,
}: OwnLook): RunProps => ({ ...DEFAULT_PROPS, h: height, wf: widthFactor, bold, italic })

/** A tab is drawn as wide as four blanks. */
export const withoutTabs = (text: string): string => text.replaceAll('\t', '    ')

export function isTextRun(run: Run): run is TextRun {
  return 'text' in run
}

export function isStackRun(run: Run): run is StackRun {
  return 'stack' in run
}

export function isRawRun(run: Run): run is RawRun {
  return 'raw' in run
}

export function sameColor(a: RunColor | null, b: RunColor | null): boolean {
  if (a === b) return true
  if (!a || !b) return false
  if (!a.rgb || !b.rgb) return a.aci === b.aci
  return a.rgb.every((channel, i) => channel === b.rgb?.[i])
}

export function sameProps(a: RunProps, b: RunProps): boolean {
  if (a === b) return true
  return (
    a.font === b.font &&
    a.bold === b.bold &&
    a.italic === b.italic &&
    a.u === b.u &&
    a.o === b.o &&
    a.k === b.k &&
    a.h === b.h &&
    a.oblique === b.oblique &&
    a.wf === b.wf &&
    a.track === b.track &&
    a.valign === b.valign &&
    Boolean(a.stroke) === Boolean(b.stroke) &&
    sameColor(a.color, b.color)
  )
}
