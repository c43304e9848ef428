/** The items of a scene as the operators of a page. */
import type { PathOps } from '../../geometry/outlines/pathOps.ts'
import type { Document } from '../../model/types.ts'
import { sum } from '../../scene/drawn/dashes.ts'
import { pictureOpacity } from '../../scene/drawn/pictures.ts'
import type {
  FillItem,
  HatchItem,
  ImageItem,
  ResolvedStyle,
  TextItem,
  WipeoutItem,
} from '../../scene/sceneItems.ts'
import { finiteSeg, type HatchLineFamily } from '../hatchFamilies.ts'
import type { PlotOutput } from '../plotItem.ts'
import { type ColorOptions, colorRgb, lineweightMm, writtenDashes } from '../plottedLook.ts'
import type { PdfLook, PdfOptions } from './options.ts'
import { colorOperands, type PdfPage } from './pdfPage.ts'
import { pdfPath } from './pdfPath.ts'
import type { PdfPictures } from './pictures.ts'
import { PT_PER_MM } from './placement.ts'
import { MAX_REAL, real } from './syntax.ts'
import type { PdfTexts } from './text/texts.ts'

/** Thinner lines would be lost in print. */
const MIN_LW_PT = 0.25
/** How much of its colour a hatch keeps that is too dense for its lines. */
const TINT = 0.3

interface Ink {
  color: string
  width: string
  opacity: number
}

export class PdfItems implements PlotOutput<Promise<void> | undefined> {
  /** Points on the page for each unit of a linetype. */
  dashScale = 1
  lostPictures = 0
  private readonly page: PdfPage
  private readonly doc: Document
  private readonly look: PdfLook
  private readonly colors: ColorOptions
  private readonly pictures: PdfPictures
  private readonly texts: PdfTexts
  private readonly pixelsOf: NonNullable<PdfOptions['imageRgba']>
  private readonly inks = new Map<ResolvedStyle, Ink>()

  constructor(
    page: PdfPage,
    doc: Document,
    options: PdfOptions,
    colors: ColorOptions,
    pictures: PdfPictures,
    texts: PdfTexts,
  ) {
    this.page = page
    this.doc = doc
    this.look = options
    this.colors = colors
    this.pictures = pictures
    this.texts = texts
    this.pixelsOf = options.imageRgba ?? ((bitmap) => bitmap as ReturnType<typeof this.pixelsOf>)
  }

  line(ops: PathOps, style: ResolvedStyle, dashes: readonly number[] | null): number {
    const { operators, bad } = pdfPath(ops, this.page.place)
    if (!operators) return bad
    this.strokeIn(style, dashes, this.dashScale)
    this.page.write(`${operators}S\n`)
    return bad
  }

  fill(item: FillItem | HatchItem): number {
    const { page } = this
    const { operators, bad } = pdfPath(item.ops, page.place)
    if (!operators) return bad
    const { color, opacity } = this.ink(item.style)
    page.fillAs(`${color} rg\n`, opacity)
    // A band can be thinner on paper than the thinnest line.
    const isThin = item.kind === 'fill' && item.wide && !((item.w ?? 0) * page.place.k >= MIN_LW_PT)
    if (isThin) page.strokeAs(`${color} RG\n${MIN_LW_PT} w\n[] 0 d\n`, opacity)
    page.write(`${operators}${isThin ? 'B*' : 'f*'}\n`)
    return bad
  }

  pattern({ ops, style }: HatchItem, families: readonly HatchLineFamily[]): number {
    const { page } = this
    const boundary = pdfPath(ops, page.place)
    let { bad } = boundary
    if (!boundary.operators) return bad
    page.enter()
    page.write(`${boundary.operators}W*\nn\n`)
    for (const { segs, dashes } of families) {
      this.strokeIn(style, dashes, page.place.k)
      let lines = ''
      for (const segment of segs) {
        const [x0, y0, x1, y1] = segment
        if (finiteSeg(segment)) {
          lines += `${page.at({ x: x0, y: y0 })} m\n${page.at({ x: x1, y: y1 })} l\n`
        } else bad++
      }
      if (lines) page.write(`${lines}S\n`)
    }
    page.leave()
    return bad
  }

  tint({ ops, style }: HatchItem): number {
    const { operators, bad } = pdfPath(ops, this.page.place)
    if (!operators) return bad
    const [r, g, b] = colorRgb(style, this.colors, this.look.plotStyle)
    const faint = (value: number) => 255 - (255 - value) * TINT
    const color = colorOperands([faint(r), faint(g), faint(b)])
    this.page.fillAs(`${color} rg\n`, this.ink(style).opacity)
    this.page.write(`${operators}f*\n`)
    return bad
  }

  mask({ ops }: WipeoutItem): number {
    const { operators, bad } = pdfPath(ops, this.page.place)
    if (!operators) return bad
    this.page.fillAs('1 1 1 rg\n', 1)
    this.page.write(`${operators}f*\n`)
    return bad
  }

  text(item: TextItem): Promise<void> | undefined {
    return this.texts.write(item, this.ink(item.style))
  }

  async picture({ image }: ImageItem): Promise<void> {
    const { page } = this
    const bitmap = image.path ? this.doc.images?.get(image.path)?.bitmap : undefined
    const source = image.ole ?? bitmap
    const stored = source
      ? await this.pictures.store(source, () => image.ole ?? this.pixelsOf(bitmap))
      : null
    if (!stored) {
      this.lostPictures++
      return
    }
    const { p, u, v, size, clipPts } = image
    const { k } = page.place
    const isClipped = clipPts && clipPts.length >= 3
    if (isClipped) {
      page.enter()
      page.clip(clipPts)
    }
    const across = [u.x * k * size.x, u.y * k * size.x] as const
    const up = [v.x * k * size.y, v.y * k * size.y] as const
    page.picture(stored, [...across, ...up, page.x(p.x), page.y(p.y)], pictureOpacity(image))
    if (isClipped) page.leave()
  }

  private strokeIn(style: ResolvedStyle, dashes: readonly number[] | null, scale: number): void {
    const { color, width, opacity } = this.ink(style)
    const onPage = dashes?.map((dash) => dash * scale)
    const period = onPage ? sum(onPage) : 0
    // A pattern shorter than this can't be seen.
    const isDashed = onPage && period >= 1 && period <= MAX_REAL
    const pattern = isDashed ? writtenDashes(onPage, MIN_LW_PT).map(real).join(' ') : ''
    this.page.strokeAs(`${color} RG\n${width} w\n[${pattern}] 0 d\n`, opacity)
  }

  private ink(style: ResolvedStyle): Ink {
    let ink = this.inks.get(style)
    if (!ink) {
      const { plotStyle, lineweights, transparency } = this.look
      const weight = lineweightMm(style, lineweights, plotStyle) * PT_PER_MM
      ink = {
        color: colorOperands(colorRgb(style, this.colors, plotStyle)),
        width: real(Math.max(weight, MIN_LW_PT)),
        opacity: transparency === false ? 1 : (style.alpha ?? 1),
      }
      this.inks.set(style, ink)
    }
    return ink
  }
}
