/** A font file from which the glyphs that a plot uses are taken over into the PDF. */
import { create, type Font, type Glyph, registerFormat, registerShaper } from 'fontkit/core'
import { TTFFont } from 'fontkit/formats/TTFFont'
import { ArabicShaper } from 'fontkit/shapers/ArabicShaper'
import type { PdfFile, Ref } from '../pdfFile.ts'
import { hex4, real, utf16 } from '../syntax.ts'

registerFormat(TTFFont)
registerShaper(ArabicShaper)

const encoder = new TextEncoder()

export class UnicodeFont {
  /** Its name among the resources of a page. */
  readonly key: string
  readonly ref: Ref
  readonly unitsPerEm: number
  private readonly font: Font
  private readonly subset: ReturnType<Font['createSubset']>
  /** By the numbers that they have in the subset. */
  private readonly used: Glyph[] = []

  /** Throws for a file that isn't a font. */
  constructor(file: PdfFile, bytes: Uint8Array, number: number) {
    this.font = create(bytes) as Font
    this.subset = this.font.createSubset()
    this.unitsPerEm = this.font.unitsPerEm
    this.key = `U${number}`
    this.ref = file.reserve()
  }

  has(codePoint: number): boolean {
    return this.font.hasGlyphForCodePoint(codePoint)
  }

  /** Joined, with its marks in place; from left to right whatever the direction of reading. */
  layout(text: string, isRightToLeft: boolean): ReturnType<Font['layout']> {
    return this.font.layout(text, undefined, undefined, undefined, isRightToLeft ? 'rtl' : 'ltr')
  }

  code(glyph: Glyph): number {
    const code = this.subset.includeGlyph(glyph.id)
    this.used[code] ??= glyph
    return code
  }

  /** What a program that copies text reads for a code. */
  textOf(code: number): string {
    return String.fromCodePoint(...this.used[code].codePoints)
  }

  async embed(file: PdfFile): Promise<void> {
    const { font, used } = this
    if (!used.length) return
    const k = 1000 / font.unitsPerEm
    const bytes = new Uint8Array(this.subset.encode())
    const name = `${subsetTag(this.ref)}+${font.postscriptName ?? 'Font'}`
    const fontFile = await file.compress(`/Length1 ${bytes.length}`, bytes)
    const { minX, minY, maxX, maxY } = font.bbox
    const box = [minX, minY, maxX, maxY].map((side) => Math.round(side * k)).join(' ')
    const heights = [
      `/Ascent ${Math.round(font.ascent * k)}`,
      `/Descent ${Math.round(font.descent * k)}`,
      `/CapHeight ${Math.round((font.capHeight || font.ascent) * k)}`,
    ].join('')
    const descriptor = file.add(
      `<</Type/FontDescriptor/FontName/${name}/Flags 4/FontBBox[${box}]/ItalicAngle 0${heights}/StemV 80/FontFile2 ${fontFile} 0 R>>`,
    )
    const widths = used.map(
      (glyph, code) => `${code}[${real(+(glyph.advanceWidth * k).toFixed(3))}]`,
    )
    const descendant = file.add(
      `<</Type/Font/Subtype/CIDFontType2/BaseFont/${name}/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor ${descriptor} 0 R/CIDToGIDMap/Identity/DW 0/W[${widths.filter(Boolean).join('')}]>>`,
    )
    const toUnicode = await file.compress('', encoder.encode(this.unicodeMap()))
    file.set(
      this.ref,
      `<</Type/Font/Subtype/Type0/BaseFont/${name}/Encoding/Identity-H/DescendantFonts[${descendant} 0 R]/ToUnicode ${toUnicode} 0 R>>`,
    )
  }

  private unicodeMap(): string {
    const entries: string[] = []
    this.used.forEach((glyph, code) => {
      // Marks that the font adds by itself stand for no character.
      if (glyph.codePoints.length) entries.push(`<${hex4(code)}><${utf16(this.textOf(code))}>`)
    })
    const blocks: string[] = []
    for (let i = 0; i < entries.length; i += 100) {
      const block = entries.slice(i, i + 100)
      blocks.push(`${block.length} beginbfchar\n${block.join('\n')}\nendbfchar\n`)
    }
    return `/CIDInit/ProcSet findresource begin
12 dict begin
begincmap
/CIDSystemInfo<</Registry(Adobe)/Ordering(UCS)/Supplement 0>>def
/CMapName/Adobe-Identity-UCS def
/CMapType 2 def
1 begincodespacerange
<0000><FFFF>
endcodespacerange
${blocks.join('')}endcmap
CMapName currentdict/CMap defineresource pop
end
end`
  }
}

/** Six letters that tell the subsets of one font apart. */
function subsetTag(number: number): string {
  let tag = ''
  for (let rest = number, i = 0; i < 6; i++, rest = Math.floor(rest / 26)) {
    tag = String.fromCharCode(65 + (rest % 26)) + tag
  }
  return tag
}
