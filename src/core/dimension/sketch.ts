/**
 * The pen that every kind of dimension is drawn with: it knows the sizes and colours of the style and
 * collects the entities of the dimension's block.
 */
import { DEG, dist, EPS, roundOff } from '../geometry/matrix.ts'
import { along, direction, leftOf, minus, unit } from '../geometry/vectors.ts'
import { decodeColor } from '../model/colors.ts'
import { type HeadOptions, makeArc, makeLine, makeMText } from '../model/entities.ts'
import type { DimensionStyle, Entity, Point } from '../model/types.ts'
import { LETTER_WIDTH } from '../text/metrics.ts'
import { parseMText, serializeMText } from '../text/mtext.ts'
import { layoutLines, type RunMeasure } from '../text/mtextLayout.ts'
import { arrowEntities, type BlockLookup } from './arrows.ts'
import { BELOW, onOneSide } from './text.ts'
import { numberOf, textOf } from './variables.ts'

/** What a kind of dimension finds out while it is drawn. */
export interface Measured {
  measurement: number
  text: string
  placement: TextPlacement
  /** The point that group 10 holds. */
  P10: Point
}

export interface TextPlacement {
  /** The middle of the text; of one with parts on both sides of the dimension line, the point between them. */
  mid: Point
  /** Degrees. */
  rot: number
}

/** The unit vector from `a` to `b`, or (1, 0) when they coincide. */
export function towards(a: Point, b: Point): Point {
  return unit(minus(b, a)) ?? { x: 1, y: 0 }
}

/** Below this, a distance between points at this place is only rounding. */
export function roundingAt(p: Point): number {
  return Math.max(EPS, roundOff(p))
}

/** The direction of text along a line, or the other way round where it would stand on its head. */
export function readable(angle: number): number {
  if (angle > Math.PI / 2 + 1e-9) return angle - Math.PI
  return angle <= -Math.PI / 2 + 1e-9 ? angle + Math.PI : angle
}

/** An estimate: dimensions are built without the fonts at hand. */
const estimatedWidth: RunMeasure = (text, { h }) => text.length * h * LETTER_WIDTH

export class Sketch {
  readonly entities: Entity[] = []
  readonly arrowSize: number
  /** From a measured point to its extension line, and from the dimension line to its end. */
  readonly originGap: number
  readonly beyond: number
  readonly textHeight: number
  readonly textGap: number
  /** DIMTAD: the text is beside the dimension line rather than in it. */
  readonly textAside: boolean
  readonly lineProps: HeadOptions
  private readonly textProps: HeadOptions
  private readonly extensionProps: HeadOptions
  private readonly textBelow: boolean
  /** The circle of the dimension arc, once that is drawn. */
  private bend: { center: Point; radius: number } | null = null

  readonly style: DimensionStyle
  private readonly blockOf: BlockLookup | null

  constructor(style: DimensionStyle, blockOf: BlockLookup | null) {
    this.style = style
    this.blockOf = blockOf
    const scale = dimensionScale(style)
    const size = (variable: string) => numberOf(style, variable, 0) * scale
    this.arrowSize = size('DIMASZ')
    this.originGap = size('DIMEXO')
    this.beyond = size('DIMEXE')
    this.textHeight = size('DIMTXT')
    this.textGap = Math.abs(size('DIMGAP'))
    const vertical = numberOf(style, 'DIMTAD', 0)
    this.textAside = vertical > 0
    this.textBelow = vertical === 4
    const colored = (variable: string): HeadOptions => ({
      color: decodeColor(style[variable]) ?? 0,
      // By block: as thick as the dimension itself, also the letters that are lines.
      lineweight: -2,
    })
    this.lineProps = colored('DIMCLRD')
    this.extensionProps = colored('DIMCLRE')
    this.textProps = colored('DIMCLRT')
  }

  isOn(variable: string): boolean {
    return numberOf(this.style, variable, 0) !== 0
  }

  /** How much room a text takes. */
  roomFor(text: string): { width: number; height: number } {
    const { textHeight: height } = this
    if (!text.includes('\\')) return { width: text.length * height * LETTER_WIDTH, height }
    return layoutLines(parseMText(onOneSide(text), { height }), { measure: estimatedWidth })
  }

  /** A piece of the dimension line or of a leader. */
  line(a: Point, b: Point): void {
    if (Math.hypot(b.x - a.x, b.y - a.y) > Math.max(1e-12, roundOff(a))) {
      this.entities.push(makeLine(a, b, this.lineProps))
    }
  }

  extensionLine(a: Point, b: Point): void {
    this.entities.push(makeLine(a, b, this.extensionProps))
  }

  /** The dimension arc, from `start` counter-clockwise, in radians. */
  arc(center: Point, radius: number, start: number, sweep: number): void {
    // An ARC that ends where it starts would be a full circle.
    if (radius <= 1e-12 || sweep <= 1e-12) return
    this.bend = { center, radius }
    const [a0, a1] = [start / DEG, (start + sweep) / DEG]
    this.entities.push(makeArc(center, radius, a0, a1, this.lineProps))
  }

  /** The arrowhead of one end: 0 at the first point, 1 at the second. */
  arrow(end: 0 | 1, tip: Point, dir: Point): void {
    const common = textOf(this.style, 'DIMBLK') ?? ''
    const own = end === 0 ? 'DIMBLK1' : 'DIMBLK2'
    const kind = this.isOn('DIMSAH') ? (textOf(this.style, own) ?? common) : common
    this.entities.push(
      ...arrowEntities(kind, tip, dir, this.arrowSize, this.lineProps, this.blockOf),
    )
  }

  /** The direction of text along `dir`, in radians, turned so that it can be read; `inside`: the dimension fits. */
  textAngle(dir: Point, inside: boolean): number {
    return this.isOn(inside ? 'DIMTIH' : 'DIMTOH') ? 0 : readable(Math.atan2(dir.y, dir.x))
  }

  /** Text beside `mid` along `dir`. */
  placeText(text: string, mid: Point, dir: Point, inside = true): TextPlacement {
    const placement = { mid, rot: this.textAngle(dir, inside) / DEG }
    if (!this.textAside || text.includes(BELOW)) return placement
    return this.beside(text, placement, this.textBelow)
  }

  private beside(text: string, { mid, rot }: TextPlacement, isBelow: boolean): TextPlacement {
    const up = leftOf(direction(rot * DEG))
    const { width, height } = this.roomFor(text)
    const lift = this.textGap + height / 2
    const lifted = (by: number) => along(mid, up, isBelow ? -by : by)
    const { bend } = this
    if (!bend || this.isOn('DIMTIH')) return { mid: lifted(lift), rot }
    // On its inner side, the arc would run through the ends of a wide text.
    const fromCenter = dist(bend.center, lifted(lift))
    const isInside = fromCenter < bend.radius
    const struck = fromCenter + height / 2 - Math.sqrt(bend.radius ** 2 - (width / 2) ** 2)
    return { mid: lifted(isInside && struck > 0 ? lift + struck : lift), rot }
  }

  text(text: string, placement: TextPlacement): void {
    if (!this.textAside || !text.includes(BELOW)) {
      this.write(onOneSide(text), placement)
      return
    }
    const [above, below] = this.sidesOf(text)
    this.write(above, this.beside(above, placement, false))
    this.write(below, this.beside(below, placement, true))
  }

  /** What stands above the dimension line and what below; a font or size may be set for both at once. */
  private sidesOf(text: string): [string, string] {
    const own = { height: this.textHeight }
    const model = parseMText(onOneSide(text), own)
    const linesAbove = parseMText(text.slice(0, text.indexOf(BELOW))).paras.length
    const [above, below] = [model.paras.slice(0, linesAbove), model.paras.slice(linesAbove)]
    return [
      serializeMText({ ...model, paras: above }, own),
      serializeMText({ ...model, paras: below }, own),
    ]
  }

  private write(text: string, { mid, rot }: TextPlacement): void {
    if (!text) return
    const style = textOf(this.style, 'DIMTXSTY') || 'Standard'
    const look = { ...this.textProps, rot, attach: 5, style }
    this.entities.push(makeMText(mid, this.textHeight, text, look))
  }
}

/** DIMSCALE, where 0 and negative values mean no scale of their own. */
export function dimensionScale(style: DimensionStyle): number {
  const scale = numberOf(style, 'DIMSCALE', 1)
  return scale > 0 ? scale : 1
}
