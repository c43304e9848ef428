/**
 * The pen that every kind of dimension is drawn with: it knows the sizes and colours of the style and
 * collects the entities of the dimension's block.
 */
import { DEG, EPS, roundOff } from '../geometry/matrix.ts'
import { along, direction, leftOf, minus, unit } from '../geometry/vectors.ts'
import { decodeColor } from '../model/colors.ts'
import { type HeadOptions, makeArc, makeLine } from '../model/entities.ts'
import type { DimensionStyle, Entity, Point } from '../model/types.ts'
import { LETTER_WIDTH } from '../text/metrics.ts'
import { arrowEntities, type BlockLookup } from './arrows.ts'
import { lettersIn } from './text.ts'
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
  readonly textProps: HeadOptions
  private readonly extensionProps: HeadOptions
  private readonly textOffset: number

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
    const offset = this.textGap + this.textHeight / 2
    this.textAside = vertical > 0
    this.textOffset = vertical > 0 ? (vertical === 4 ? -offset : offset) : 0
    const colored = (variable: string): HeadOptions => ({
      color: decodeColor(style[variable]) ?? 0,
    })
    this.lineProps = colored('DIMCLRD')
    this.extensionProps = colored('DIMCLRE')
    this.textProps = colored('DIMCLRT')
  }

  isOn(variable: string): boolean {
    return numberOf(this.style, variable, 0) !== 0
  }

  /** An estimate: dimensions are built without the fonts at hand. */
  textWidth(text: string): number {
    return lettersIn(text) * this.textHeight * LETTER_WIDTH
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

  /** Text along `dir` through `mid`, turned so that it can be read; `inside`: the dimension fits. */
  placeText(mid: Point, dir: Point, inside = true): TextPlacement {
    const angle = this.isOn(inside ? 'DIMTIH' : 'DIMTOH') ? 0 : readable(Math.atan2(dir.y, dir.x))
    return { mid: along(mid, leftOf(direction(angle)), this.textOffset), rot: angle / DEG }
  }

  /** Text with a part above its dimension line and one below, which `placeText` put beside the line. */
  onLine({ mid, rot }: TextPlacement): TextPlacement {
    return { mid: along(mid, leftOf(direction(rot * DEG)), -this.textOffset), rot }
  }
}

/** DIMSCALE, where 0 and negative values mean no scale of their own. */
export function dimensionScale(style: DimensionStyle): number {
  const scale = numberOf(style, 'DIMSCALE', 1)
  return scale > 0 ? scale : 1
}
