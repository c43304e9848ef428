/** Texts as the operators of a page. */
import { apply, DEG } from '../../../geometry/matrix.ts'
import type { Matrix } from '../../../model/types.ts'
import {
  inReadingOrder,
  letterSpacing,
  mtextItemLayout,
  ruleWidth,
} from '../../../scene/drawn/texts.ts'
import type { TextItem } from '../../../scene/sceneItems.ts'
import type { LaidOutGlyph } from '../../../text/mtextLayout.ts'
import { isStackRun, isTextRun, type MTextModel } from '../../../text/mtextModel.ts'
import type { PlotStyleTable } from '../../plotStyleTable.ts'
import { type ColorOptions, runRgb } from '../../plottedLook.ts'
import { layoutText } from '../../textLines.ts'
import { colorOperands, type PdfPage } from '../pdfPage.ts'
import { coordinate, hex4, matrixOperands, real, textString } from '../syntax.ts'
import type { PdfFonts } from './fonts.ts'
import {
  HELVETICA_SIZE,
  type HelveticaFont,
  helvetica,
  helveticaString,
  needsUnicode,
} from './helvetica.ts'
import type { GlyphRun, ShapedText } from './shaper.ts'

export interface MissingCharacters {
  count: number
  /** In the order in which they were met. */
  characters: Set<string>
}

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

  private lines(item: TextItem, { color, opacity }: TextInk): void {
    const { page } = this
    const { k } = page.place
    const { h, xf, fitted } = item
    const font = helvetica(item)
    const { lines } = layoutText(item, (text) => this.width(text, font) * h)
    const longest = lines.reduce((most, { width }) => Math.max(most, width), 0)
    const wf = fitted && longest ? fitted / longest : item.wf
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
    page.fillAs(`${color} rg\n`, opacity)
    for (const { text, x, y } of lines) {
      if (text) this.show(text, font, moved(frame, x * k, -y * k), h * k)
    }
  }

  private mtext(item: TextItem, { opacity }: TextInk): void {
    const { page } = this
    const { k } = page.place
    const width = (text: string, font: HelveticaFont, level?: number) =>
      this.width(text, font, level)
    const stored = mtextItemLayout(item, (text, props) => width(text, helvetica(props)) * props.h)
    const widthOf = (text: string, level: number | undefined, glyph: LaidOutGlyph): number =>
      width(text, helvetica(glyph), level) * glyph.h * glyph.wf * glyph.track
    const { glyphs, rules } = item.lay ? stored : inReadingOrder(stored, widthOf)
    const colorOf = (color: (typeof glyphs)[number]['color']): string =>
      colorOperands(runRgb(color, item.style, this.colors, this.table))
    const cos = Math.cos(item.rot)
    const sin = Math.sin(item.rot)
    const frame: Matrix = [cos, sin, -sin, cos, page.x(item.p.x), page.y(item.p.y)]
    for (const glyph of glyphs) {
      if (!glyph.text) continue
      const { oblique, w = 0 } = glyph
      // Words that stand among strokes fill the room that they have on the screen.
      const written = item.lay ? widthOf(glyph.text, glyph.level, glyph) : 0
      const wf = glyph.wf * (w && written ? w / written : 1)
      const [a, b, c, d, e, f] = moved(frame, glyph.x * k, -glyph.y * k)
      const slant = Math.tan(oblique * DEG)
      const own: Matrix = [a * wf, b * wf, c + a * slant, d + b * slant, e, f]
      page.fillAs(`${colorOf(glyph.color)} rg\n`, opacity)
      this.show(glyph.text, helvetica(glyph), own, glyph.h * k, {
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

  /** The width of a text 1 high. */
  private width(text: string, font: HelveticaFont, level?: number): number {
    const { shaper } = this.fonts
    const width =
      shaper && isShaped(text, level) ? shaper.shape(text, font, level).width : font.width(text)
    return width * HELVETICA_SIZE
  }

  /** Writes a text from the origin of its frame on. */
  private show(
    text: string,
    font: HelveticaFont,
    frame: Matrix,
    height: number,
    { level, spacing = 0 }: { level?: number; spacing?: number } = {},
  ): void {
    const { page, fonts } = this
    const size = height * HELVETICA_SIZE
    const shaped: ShapedText =
      fonts.shaper && isShaped(text, level)
        ? fonts.shaper.shape(text, font, level)
        : { runs: [{ font, text, width: 0 }], width: 0, missed: [] }
    this.missing.count += shaped.missed.length
    for (const character of shaped.missed) this.missing.characters.add(character)
    let operators = 'BT\n'
    if (spacing) operators += `${real(spacing)} Tc\n`
    let x = 0
    for (const run of shaped.runs) {
      page.useFont(run.font.key, fonts.refOf(run.font))
      operators += `/${run.font.key} ${real(size)} Tf\n`
      const start = moved(frame, x, 0)
      if ('clusters' in run) {
        operators += glyphOperators(run, start, size, spacing)
        x += run.clusters.length * spacing
      } else {
        operators += `${matrixOperands(start)} Tm\n${helveticaString(run.text)} Tj\n`
        x += run.text.length * spacing
      }
      x += run.width * size
    }
    if (spacing) operators += '0 Tc\n'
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

const isShaped = (text: string, level?: number): boolean =>
  level !== undefined || needsUnicode(text)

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
