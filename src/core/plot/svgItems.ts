/** The items of a scene as SVG elements, a line of text for each. */
import { DEG } from '../geometry/matrix.ts'
import type { PathOps } from '../geometry/outlines/pathOps.ts'
import type { Matrix, Point } from '../model/types.ts'
import { standIns } from '../scene/draw/canvasText.ts'
import { pictureMatrix, pictureOpacity } from '../scene/drawn/pictures.ts'
import { letterSpacing, ruleWidth, shownLayout } from '../scene/drawn/texts.ts'
import type {
  FillItem,
  HatchItem,
  ImageItem,
  ResolvedStyle,
  SceneImage,
  TextItem,
  WipeoutItem,
} from '../scene/sceneItems.ts'
import { fontSize } from '../text/metrics.ts'
import type { LaidOutGlyph } from '../text/mtextLayout.ts'
import { decimal, length } from './decimals.ts'
import { finiteSeg, type HatchLineFamily } from './hatchFamilies.ts'
import type { PlotOutput } from './plotItem.ts'
import type { PlotStyleTable } from './plotStyleTable.ts'
import { type ColorOptions, colorRgb, lineweightMm, runRgb, writtenDashes } from './plottedLook.ts'
import { rgb, svgPathData, xmlEscape } from './svgText.ts'
import { layoutText } from './textLines.ts'

const XLINK = 'xmlns:xlink="http://www.w3.org/1999/xlink"'

interface Face {
  font: string
  bold?: boolean
  italic?: boolean
}

/** The font of a text `h` high. Its name stands between quotes: it comes from the drawing. */
function fontLook({ font, bold, italic }: Face, h: number): string {
  const name = font.replace(/\.(ttf|otf|ttc|shx)$/i, '').replace(/['"\\]/g, '')
  const family = xmlEscape(`'${name}', ${standIns(name)}, sans-serif`)
  const weight = bold ? ' font-weight="bold"' : ''
  const posture = italic ? ' font-style="italic"' : ''
  const size = length(h * fontSize(name, bold, italic))
  return `font-family="${family}" font-size="${size}"${weight}${posture}`
}

export interface SvgLook {
  lineweights?: boolean
  /** Drawing units per millimetre on paper; with it the document has a size in millimetres. */
  unitsPerMm?: number
  /** Drawing units that a millimetre of lineweight takes, where that isn't a millimetre on paper. */
  unitsPerPenMm?: number
  plotStyle?: PlotStyleTable | null
  transparency?: boolean
  /** Where the pixels of a picture are, such as a data address. Without one the picture is left out, and counted. */
  pictureAddress?: (image: SceneImage) => Promise<string | null>
}

/** Thinner lines would be lost in print. */
const MIN_LW_MM = 0.18

export class SvgWriter implements PlotOutput<Promise<void> | undefined> {
  lostPictures = 0
  private clips = 0
  private hatches = 0
  /** What each picture is called in the document, by what its pixels come from. */
  private readonly pictures = new Map<unknown, string | null>()
  private readonly lines: string[]
  private readonly origin: Point
  private readonly look: SvgLook
  private readonly paper: string
  private readonly colors: ColorOptions
  private readonly units: number
  private readonly thinnest: number

  constructor(lines: string[], origin: Point, look: SvgLook, paper: string, colors: ColorOptions) {
    this.lines = lines
    this.origin = origin
    this.look = look
    this.paper = paper
    this.colors = colors
    const { unitsPerMm = 0, unitsPerPenMm } = look
    this.units = unitsPerPenMm ?? (unitsPerMm > 0 ? unitsPerMm : 1)
    this.thinnest = MIN_LW_MM * this.units
  }

  line(ops: PathOps, style: ResolvedStyle, dashes: readonly number[] | null): number {
    const { d, bad } = this.path(ops)
    this.lines.push(
      `<path d="${d}" ${this.stroke(style)}${this.dashed(dashes)}${this.opacity(style)}/>`,
    )
    return bad
  }

  fill(item: FillItem | HatchItem): number {
    const { d, bad } = this.path(item.ops)
    const color = this.color(item.style)
    const isThin = item.kind === 'fill' && item.wide && !((item.w ?? 0) >= this.thinnest)
    const edge = isThin ? `"${color}" stroke-width="${length(this.thinnest)}"` : '"none"'
    this.lines.push(
      `<path d="${d}" fill="${color}" fill-rule="evenodd" stroke=${edge}${this.opacity(item.style)}/>`,
    )
    return bad
  }

  pattern({ ops, style }: HatchItem, families: readonly HatchLineFamily[]): number {
    const boundary = this.path(ops)
    let { bad } = boundary
    const id = `hatch${++this.hatches}`
    const clip = `<clipPath id="${id}"><path d="${boundary.d}" clip-rule="evenodd"/></clipPath>`
    const look = `${this.stroke(style)}${this.opacity(style)}`
    this.lines.push(`${clip}<g clip-path="url(#${id})" ${look}>`)
    for (const { segs, dashes } of families) {
      const drawn = segs.filter(finiteSeg)
      bad += segs.length - drawn.length
      if (!drawn.length) continue
      const d = drawn.map(
        ([x0, y0, x1, y1]) => `M${this.at({ x: x0, y: y0 })}L${this.at({ x: x1, y: y1 })}`,
      )
      this.lines.push(`<path d="${d.join('')}"${this.dashed(dashes)}/>`)
    }
    this.lines.push('</g>')
    return bad
  }

  tint({ ops, style }: HatchItem): number {
    const { d, bad } = this.path(ops)
    const look = `fill="${this.color(style)}" fill-opacity="0.3" fill-rule="evenodd"`
    this.lines.push(`<path d="${d}" ${look} stroke="none"${this.opacity(style)}/>`)
    return bad
  }

  mask({ ops }: WipeoutItem): number {
    const { d, bad } = this.path(ops)
    const fill = xmlEscape(this.paper)
    this.lines.push(`<path d="${d}" fill="${fill}" fill-rule="evenodd" stroke="none"/>`)
    return bad
  }

  text(item: TextItem): undefined {
    if (item.mt) this.mtext(item)
    else this.singleLines(item)
  }

  private singleLines(item: TextItem): void {
    const { h, wf, style, xf } = item
    // Whoever shows it measures and aligns it.
    const { anchor, lines } = layoutText(item)
    const mirror = xf ? `${this.mirror(xf)} ` : ''
    const stretch = wf !== 1 ? ` scale(${decimal(wf)} 1)` : ''
    const place = `transform="${mirror}${this.place(item)}${stretch}"`
    const face = `${fontLook(item, h)} text-anchor="${anchor}"`
    const look = `fill="${this.color(style)}" stroke="none"${this.opacity(style)}`
    const spans = lines.map(
      ({ text, y }) => `<tspan x="0" y="${decimal(y)}">${xmlEscape(text)}</tspan>`,
    )
    this.lines.push(`<text ${place} ${face} ${look} xml:space="preserve">${spans.join('')}</text>`)
  }

  private mtext(item: TextItem): void {
    const { style } = item
    const { glyphs, rules } = shownLayout(item)
    const colorOf = (color: LaidOutGlyph['color']): string =>
      rgb(runRgb(color, style, this.colors, this.look.plotStyle))
    this.lines.push(`<g transform="${this.place(item)}" stroke="none"${this.opacity(style)}>`)
    for (const glyph of glyphs) this.lines.push(glyphText(glyph, item.font, colorOf(glyph.color)))
    for (const rule of rules) {
      const ends = `x1="${decimal(rule.x1)}" y1="${decimal(rule.y)}" x2="${decimal(rule.x2)}" y2="${decimal(rule.y)}"`
      const width = length(ruleWidth(rule))
      this.lines.push(`<line ${ends} stroke="${colorOf(rule.color)}" stroke-width="${width}"/>`)
    }
    this.lines.push('</g>')
  }

  async picture({ image }: ImageItem): Promise<void> {
    const id = await this.stored(image)
    if (!id) {
      this.lostPictures++
      return
    }
    const [a, b, c, d, e, f] = pictureMatrix(image)
    const { origin } = this
    const { x: w, y: h } = image.size
    // A pixel can be far smaller than what coordinates are rounded to.
    const matrix = [a * w, -b * w, c * h, -d * h, e - origin.x, origin.y - f].join(' ')
    const opacity = pictureOpacity(image)
    const faded = opacity < 1 ? ` opacity="${decimal(opacity)}"` : ''
    const picture = `<use transform="matrix(${matrix})"${faded} ${XLINK} xlink:href="#${id}"/>`
    const ring = image.clipPts
    if (!ring || ring.length < 3) {
      this.lines.push(picture)
      return
    }
    const clipId = `clip${++this.clips}`
    const clip = `<clipPath id="${clipId}"><path d="M${ring.map((p) => this.at(p)).join('L')}Z"/></clipPath>`
    this.lines.push(`${clip}<g clip-path="url(#${clipId})">${picture}</g>`)
  }

  /** Puts a picture into the document, once however often it is shown, as a square of size 1. */
  private async stored(image: SceneImage): Promise<string | null> {
    const source = image.ole ?? image.path
    const known = this.pictures.get(source)
    if (known !== undefined) return known
    const address = await this.look.pictureAddress?.(image)
    const id = address ? `picture${this.pictures.size + 1}` : null
    this.pictures.set(source, id)
    if (address) {
      this.lines.push(
        `<defs><image id="${id}" width="1" height="1" preserveAspectRatio="none" ${XLINK} xlink:href="${xmlEscape(address)}"/></defs>`,
      )
    }
    return id
  }

  private path(ops: PathOps): { d: string; bad: number } {
    const counter = { bad: 0 }
    return { d: svgPathData(ops, counter, this.origin), bad: counter.bad }
  }

  private at({ x, y }: Point): string {
    return `${decimal(x - this.origin.x)} ${decimal(this.origin.y - y)}`
  }

  private color(style: ResolvedStyle): string {
    return rgb(colorRgb(style, this.colors, this.look.plotStyle))
  }

  private stroke(style: ResolvedStyle): string {
    const { lineweights, plotStyle } = this.look
    const width = Math.max(lineweightMm(style, lineweights, plotStyle), MIN_LW_MM) * this.units
    return `stroke="${this.color(style)}" stroke-width="${length(width)}"`
  }

  private dashed(dashes: readonly number[] | null): string {
    if (!dashes) return ''
    return ` stroke-dasharray="${writtenDashes(dashes, this.thinnest).map(length).join(',')}"`
  }

  private opacity({ alpha = 1 }: ResolvedStyle): string {
    return this.look.transparency !== false && alpha < 1 ? ` opacity="${decimal(alpha)}"` : ''
  }

  /** The text's own frame. */
  private place({ p, rot }: TextItem): string {
    const angle = decimal(-rot / DEG)
    return `translate(${this.at(p)})${angle === '0' ? '' : ` rotate(${angle})`}`
  }

  /** The mirror of a backward or upside-down text, where y runs down and the origin may lie elsewhere. */
  private mirror([a, b, c, d, e, f]: Matrix): string {
    const { x, y } = this.origin
    const right = a * x + c * y + e - x
    const down = y - (b * x + d * y + f)
    return `matrix(${[a, -b, -c, d, right, down].map(decimal).join(' ')})`
  }
}

function glyphText(glyph: LaidOutGlyph, font: string, color: string): string {
  const { text, x, y, h, oblique, wf } = glyph
  const slant = oblique ? ` skewX(${decimal(-oblique)})` : ''
  const stretch = wf && wf !== 1 ? ` scale(${decimal(wf)} 1)` : ''
  const spacing = letterSpacing(glyph)
  const spaced = spacing ? ` letter-spacing="${decimal(spacing)}"` : ''
  // Right-to-left text ends at its left.
  const direction = (glyph.level ?? 0) % 2 ? ' direction="rtl" text-anchor="end"' : ''
  const face = fontLook({ ...glyph, font: glyph.font || font }, h) + direction
  return `<text transform="translate(${decimal(x)} ${decimal(y)})${slant}${stretch}" ${face}${spaced} fill="${color}" xml:space="preserve">${xmlEscape(text)}</text>`
}
