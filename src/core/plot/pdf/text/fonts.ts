/** The fonts of one PDF: Helvetica by name, and others with the glyphs that were used. */
import type { PdfOptions } from '../options.ts'
import type { PdfFile, Ref } from '../pdfFile.ts'
import type { HelveticaFont } from './helvetica.ts'
import { isHelvetica, Shaper } from './shaper.ts'
import type { UnicodeFont } from './unicodeFont.ts'

export class PdfFonts {
  /** There from the first text on that needs it. */
  shaper: Shaper | null = null
  private readonly file: PdfFile
  private readonly source: PdfOptions['unicodeFonts']
  private readonly helveticas = new Map<HelveticaFont, Ref>()
  private unicode: UnicodeFont[] = []
  private hasFailed = false

  constructor(file: PdfFile, source: PdfOptions['unicodeFonts']) {
    this.file = file
    this.source = source
  }

  refOf(font: HelveticaFont | UnicodeFont): Ref {
    if (!isHelvetica(font)) return font.ref
    let ref = this.helveticas.get(font)
    if (!ref) {
      ref = this.file.add(
        `<</Type/Font/Subtype/Type1/BaseFont/${font.name}/Encoding/WinAnsiEncoding>>`,
      )
      this.helveticas.set(font, ref)
    }
    return ref
  }

  async load(): Promise<Shaper> {
    if (this.shaper) return this.shaper
    const { source, file } = this
    let files: Awaited<ReturnType<Extract<typeof source, () => unknown>>> = []
    try {
      files = (typeof source === 'function' ? await source() : source) ?? []
    } catch {
      this.hasFailed = true
    }
    if (files.failed?.length) this.hasFailed = true
    // The code for reading fonts is large, and most drawings can do without.
    const { UnicodeFont } = await import('./unicodeFont.ts')
    for (const bytes of files) {
      try {
        this.unicode.push(new UnicodeFont(file, bytes, this.unicode.length + 1))
      } catch {
        this.hasFailed = true
      }
    }
    this.shaper = new Shaper(this.unicode)
    return this.shaper
  }

  /** Why a character could not be drawn. */
  get reason(): string {
    if (this.hasFailed) return 'the Unicode font could not be loaded'
    return this.unicode.length ? 'no font has them' : 'no Unicode font'
  }

  async embed(): Promise<void> {
    for (const font of this.unicode) await font.embed(this.file)
  }
}
