/**
 * Texts as the operators of a page. They have the lines that they have on the screen, and each line, or piece of a
 * paragraph, fills the room that it has there, whatever the font.
 */
import { apply, DEG } from '../../../geometry/matrix.ts'
import type { Matrix } from '../../../model/types.ts'
import { letterSpacing, ruleWidth, shownLayout } from '../../../scene/drawn/texts.ts'
import type { TextItem } from '../../../scene/sceneItems.ts'
import { textAdvance } from '../../../text/metrics.ts'
import { isStackRun, isTextRun, type MTextModel } from '../../../text/mtextModel.ts'
import { SOFT_HYPHEN } from '../../../text/plainText.ts'
import type { PlotStyleTable } from '../../plotStyleTable.ts'
import { type ColorOptions, runRgb } from '../../plottedLook.ts'
import { layoutText } from '../../textLines.ts'
import { colorOperands, type PdfPage } from '../pdfPage.ts'
import { coordinate, hex4, matrixOperands, real, textString } from '../syntax.ts'
import type { PdfFonts } from './fonts.ts'
import { HELVETICA_SIZE, helvetica, helveticaString, needsUnicode } from './helvetica.ts'
import type { GlyphRun, ShapedText } from './shaper.ts'

export interface MissingCharacters {
  count: number
  /** In the order in which they were met. */
  characters: Set<string>
}

/** What the window writes a text in. */
interface Face {
  font: string
  bold?: boolean
  italic?: boolean
}

/** Helvetica-Oblique leans as much, and Helvetica-Bold is thicker than Helvetica by this share of its size. */
const LEAN = Math.tan(12 * DEG)
const BOLDER = 0.04

interface TextInk {
  color: string
  opacity: number
}

export class PdfTexts {
  readonly missing: MissingCharacters = { count: 0, characters: new Set() }
  private readonly page: PdfPage
  private readonly fonts: PdfFonts
  private readonly colors: ColorOptions
  private readonly table: PlotStyleTable | null | undefined

  constructor(
    page: PdfPage,
    fonts: PdfFonts,
    colors: ColorOptions,
    table: PlotStyleTable | null | undefined,
  ) {
    this.page = page
    this.fonts = fonts
    this.colors = colors
    this.table = table
  }

  /** Completes at once but for the first text that Helvetica can't write. */
  write(item: TextItem, ink: TextInk): Promise<void> | undefined {
    const draw = item.mt || item.lay ? () => this.mtext(item, ink) : () => this.lines(item, ink)
    if (this.fonts.shaper || !textsOf(item).some(needsUnicode)) {
      draw()
      return undefined
    }
    return this.fonts.load().then(draw)
  }

  private lines(item: TextItem, ink: TextInk): void {
    const { page } = this
    const { k } = page.place
    const { h, wf, xf } = item
    const cos = Math.cos(item.rot)
    const sin = Math.sin(item.rot)
    const p = xf ? apply(xf, item.p) : item.p
    const [a, b, c, d] = xf ?? [1, 0, 0, 1]
    const frame: Matrix = [
      wf * (a * cos + c * sin),
      wf * (b * cos + d * sin),
      c * cos - a * sin,
      d * cos - b * sin,
      page.x(p.x),
      page.y(p.y),
    ]
    for (const { text, x, y } of layoutText(item).lines) {
      if (text) this.show(text, item, ink, moved(frame, x * k, -y * k), h * k)
    }
  }

  private mtext(item: TextItem, { opacity }: TextInk): void {
    const { page } = this
    const { k } = page.place
    const { glyphs, rules } = shownLayout(item)
    const colorOf = (color: (typeof glyphs)[number]['color']): string =>
      colorOperands(runRgb(color, item.style, this.colors, this.table))
    const cos = Math.cos(item.rot)
    const sin = Math.sin(item.rot)
    const frame: Matrix = [cos, sin, -sin, cos, page.x(item.p.x), page.y(item.p.y)]
    for (const glyph of glyphs) {
      if (!glyph.text) continue
      const { wf } = glyph
      const [a, b, c, d, e, f] = moved(frame, glyph.x * k, -glyph.y * k)
      const slant = Math.tan(glyph.oblique * DEG)
      const own: Matrix = [a * wf, b * wf, c + a * slant, d + b * slant, e, f]
      const face = { ...glyph, font: glyph.font || item.font }
      const ink = { color: colorOf(glyph.color), opacity }
      this.show(glyph.text, face, ink, own, glyph.h * k, {
        level: glyph.level,
        spacing: letterSpacing(glyph) * k,
      })
    }
    for (const rule of rules) {
      const end = (x: number): string =>
        moved(frame, x * k, -rule.y * k)
          .slice(4)
          .map(coordinate)
          .join(' ')
      const thickness = real(ruleWidth(rule) * k)
      page.strokeAs(`${colorOf(rule.color)} RG\n${thickness} w\n[] 0 d\n`, opacity)
      page.write(`${end(rule.x1)} m\n${end(rule.x2)} l\nS\n`)
    }
  }

  /** Writes a text from the origin of its frame on, as wide as its face writes it. */
  private show(
    stored: string,
    face: Face,
    { color, opacity }: TextInk,
    frame: Matrix,
    height: number,
    { level, spacing = 0 }: { level?: number; spacing?: number } = {},
  ): void {
    const { page, fonts } = this
    // Helvetica would write it like any other hyphen.
    const text = stored.replaceAll(SOFT_HYPHEN, '')
    const font = helvetica(face)
    const size = height * HELVETICA_SIZE
    const shaped: ShapedText =
      fonts.shaper && (level !== undefined || needsUnicode(text))
        ? fonts.shaper.shape(text, font, level)
        : { runs: [{ font, text, width: 0 }], width: font.width(text), missed: [] }
    const room = textAdvance(text, face.font, face.bold, face.italic) * height
    const stretch = room && shaped.width ? room / (shaped.width * size) : 1
    const [a, b, c, d, e, f] = frame
    const own: Matrix = [a * stretch, b * stretch, c, d, e, f]
    const apart = spacing / stretch
    this.missing.count += shaped.missed.length
    for (const character of shaped.missed) this.missing.characters.add(character)
    page.fillAs(`${color} rg\n`, opacity)
    // Only Helvetica has bold and italic letters of its own. Outlines would show through what is transparent.
    const isOutlined = face.bold && opacity === 1 && shaped.runs.some((run) => 'clusters' in run)
    if (isOutlined) {
      // Wide letters have bars no thicker than others.
      const thickness = size * BOLDER * Math.min(1, Math.hypot(own[0], own[1]))
      page.strokeAs(`${color} RG\n${real(thickness)} w\n[] 0 d\n`, opacity)
    }
    let operators = 'BT\n'
    if (apart) operators += `${real(apart)} Tc\n`
    let x = 0
    for (const run of shaped.runs) {
      page.useFont(run.font.key, fonts.refOf(run.font))
      operators += `/${run.font.key} ${real(size)} Tf\n`
      const start = moved(own, x, 0)
      if ('clusters' in run) {
        const glyphs = glyphOperators(run, face.italic ? leaning(start) : start, size, apart)
        operators += isOutlined ? `2 Tr\n${glyphs}0 Tr\n` : glyphs
        x += run.clusters.length * apart
      } else {
        operators += `${matrixOperands(start)} Tm\n${helveticaString(run.text)} Tj\n`
        x += run.text.length * apart
      }
      x += run.width * size
    }
    if (apart) operators += '0 Tc\n'
    page.write(`${operators}ET\n`)
  }
}

/**
 * The letters of most clusters are told by their font. Where one glyph stands for several characters, or
 * several for one letter, a span says what they are.
 */
function glyphOperators(run: GlyphRun, start: Matrix, size: number, spacing: number): string {
  const { font, clusters } = run
  const scale = size / font.unitsPerEm
  const perEm = 1000 / font.unitsPerEm
  let operators = ''
  let together = ''
  const end = (): void => {
    if (together) operators += `[${together}] TJ\n`
    together = ''
  }
  clusters.forEach(({ glyphs, text }, i) => {
    const codes = glyphs.map(({ glyph }) => font.code(glyph))
    const at = ({ x, dx, dy }: (typeof glyphs)[number]): string =>
      `${matrixOperands(moved(start, (x + dx) * scale + i * spacing, dy * scale))} Tm\n`
    const [first] = glyphs
    const isPlain = glyphs.length === 1 && [...text].length === 1 && font.textOf(codes[0]) === text
    if (isPlain && !first.dx && !first.dy) {
      if (!together) operators += at(first)
      together += `<${hex4(codes[0])}>`
      const closer = (first.glyph.advanceWidth - first.advance) * perEm
      if (Math.abs(closer) > 0.001) together += real(+closer.toFixed(3))
      return
    }
    end()
    if (!isPlain) operators += `/Span<</ActualText${textString(text)}>>BDC\n`
    glyphs.forEach((placed, j) => {
      operators += `${at(placed)}<${hex4(codes[j])}> Tj\n`
    })
    if (!isPlain) operators += 'EMC\n'
  })
  end()
  return operators
}

function leaning([a, b, c, d, e, f]: Matrix): Matrix {
  return [a, b, c + a * LEAN, d + b * LEAN, e, f]
}

function moved([a, b, c, d, e, f]: Matrix, x: number, y: number): Matrix {
  return [a, b, c, d, e + a * x + c * y, f + b * x + d * y]
}

function textsOf({ mt, lay, lines }: TextItem): string[] {
  if (lay) return lay.glyphs.map(({ text }) => text)
  return mt ? runTexts(mt) : lines.map((line) => line.replaceAll('\t', ' '))
}

function runTexts({ paras }: MTextModel): string[] {
  return paras.flatMap(({ runs }) =>
    runs.flatMap((run) => {
      if (isTextRun(run)) return [run.text]
      return isStackRun(run) ? [run.stack.a, run.stack.b] : []
    }),
  )
}
