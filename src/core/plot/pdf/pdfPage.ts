/** One page while it is drawn: its operators, what they refer to, and the colours and widths in force. */
import type { Rgb } from '../../model/colors.ts'
import type { Box, Matrix, Point } from '../../model/types.ts'
import { ContentStream } from './contentStream.ts'
import { type PdfFile, type Ref, userUnit } from './pdfFile.ts'
import type { Placement } from './placement.ts'
import { coordinate, matrixOperands, real } from './syntax.ts'

interface Look {
  opacity: number
  stroke: string
  fill: string
}

export class PdfPage {
  /** Where drawing points lie on the page now. */
  place: Placement = { k: 1, ox: 0, oy: 0 }
  readonly content = new ContentStream()
  private readonly file: PdfFile
  private readonly width: number
  private readonly height: number
  private look: Look = { opacity: 1, stroke: '', fill: '' }
  private readonly outer: Look[] = []
  private readonly fonts = new Map<string, Ref>()
  private readonly pictures = new Map<Ref, string>()
  private readonly opacities = new Map<number, string>()

  constructor(file: PdfFile, width: number, height: number) {
    this.file = file
    this.width = width
    this.height = height
    const unit = userUnit(width, height)
    if (unit > 1) this.transform([1 / unit, 0, 0, 1 / unit, 0, 0])
    this.write('1 J 1 j\n')
  }

  write(operators: string): void {
    this.content.write(operators)
  }

  /** What is set from here on holds until `leave`. */
  enter(): void {
    this.outer.push(this.look)
    this.look = { ...this.look }
    this.write('q\n')
  }

  leave(): void {
    this.look = this.outer.pop()!
    this.write('Q\n')
  }

  transform(matrix: Matrix): void {
    this.write(`${matrixOperands(matrix)} cm\n`)
  }

  /** The whole page in drawing units, unturned. */
  get area(): Box {
    const { width, height, place } = this
    const { k, ox, oy } = place
    return { minx: -ox / k, miny: -oy / k, maxx: (width - ox) / k, maxy: (height - oy) / k }
  }

  x(x: number): number {
    return this.place.ox + x * this.place.k
  }

  y(y: number): number {
    return this.place.oy + y * this.place.k
  }

  at({ x, y }: Point): string {
    return `${coordinate(this.x(x))} ${coordinate(this.y(y))}`
  }

  /** A closed line through drawing points. */
  ring(points: readonly Point[]): string {
    const [first, ...others] = points.map((p) => this.at(p))
    return `${first} m\n${others.map((p) => `${p} l\n`).join('')}h\n`
  }

  clip(points: readonly Point[]): void {
    this.write(`${this.ring(points)}W\nn\n`)
  }

  /** `look` is written only where it isn't in force already, as it mostly is. */
  strokeAs(look: string, opacity: number): void {
    this.useOpacity(opacity)
    if (this.look.stroke === look) return
    this.look.stroke = look
    this.write(look)
  }

  fillAs(look: string, opacity: number): void {
    this.useOpacity(opacity)
    if (this.look.fill === look) return
    this.look.fill = look
    this.write(look)
  }

  private useOpacity(opacity: number): void {
    if (this.look.opacity === opacity) return
    this.look.opacity = opacity
    let name = this.opacities.get(opacity)
    if (!name) {
      name = `GSa${this.opacities.size + 1}`
      this.opacities.set(opacity, name)
    }
    this.write(`/${name} gs\n`)
  }

  useFont(key: string, font: Ref): void {
    this.fonts.set(key, font)
  }

  /** Puts a picture in the unit square. */
  picture(image: Ref, matrix: Matrix, opacity: number): void {
    let name = this.pictures.get(image)
    if (!name) {
      name = `Img${this.pictures.size + 1}`
      this.pictures.set(image, name)
    }
    this.enter()
    this.useOpacity(opacity)
    this.transform(matrix)
    this.write(`/${name} Do\n`)
    this.leave()
  }

  async finish(): Promise<void> {
    const { file, width, height } = this
    const content = file.addStream('', await this.content.finish())
    const fonts = Array.from(this.fonts, ([key, font]) => `/${key} ${font} 0 R`)
    const pictures = Array.from(this.pictures, ([image, name]) => `/${name} ${image} 0 R`)
    const states = Array.from(
      this.opacities,
      ([opacity, name]) => `/${name}<</Type/ExtGState/CA ${real(opacity)}/ca ${real(opacity)}>>`,
    )
    const resources = [
      ['Font', fonts],
      ['XObject', pictures],
      ['ExtGState', states],
    ] as const
    file.addPage(
      width,
      height,
      content,
      resources.map(([kind, all]) => (all.length ? `/${kind}<<${all.join('')}>>` : '')).join(''),
    )
  }
}

export function colorOperands(rgb: Rgb): string {
  return rgb.map((value) => real(value / 255)).join(' ')
}
