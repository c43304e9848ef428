/** A PDF file as its numbered objects, written one after another with a table of where each begins. */
import { joined } from '../joined.ts'
import { deflated } from './deflater.ts'
import { MAX_PAGE_PT } from './placement.ts'
import { coordinate, real, textString } from './syntax.ts'

/** An object's number. */
export type Ref = number

const encoder = new TextEncoder()

export class PdfFile {
  private readonly objects: { text: string; data?: readonly Uint8Array[] }[] = []
  private readonly pages: Ref[] = []
  private readonly catalog = this.reserve()
  private readonly pageTree = this.reserve()

  /** A number for an object that others refer to before it is known. */
  reserve(): Ref {
    return this.objects.push({ text: 'null' })
  }

  set(ref: Ref, text: string): void {
    this.objects[ref - 1] = { text }
  }

  add(text: string): Ref {
    return this.objects.push({ text })
  }

  /** Data that is compressed already. */
  addStream(entries: string, data: readonly Uint8Array[]): Ref {
    const length = data.reduce((sum, piece) => sum + piece.length, 0)
    const text = `<<${entries}/Filter/FlateDecode/Length ${length}>>`
    return this.objects.push({ text, data })
  }

  async compress(entries: string, data: Uint8Array<ArrayBuffer>): Promise<Ref> {
    return this.addStream(entries, await deflated(data))
  }

  addPage(width: number, height: number, content: Ref, resources: string): void {
    const unit = userUnit(width, height)
    const size = `[0 0 ${coordinate(width / unit)} ${coordinate(height / unit)}]`
    const own = unit > 1 ? `/UserUnit ${real(unit)}` : ''
    this.pages.push(
      this.add(
        `<</Type/Page/Parent ${this.pageTree} 0 R/MediaBox${size}${own}/Resources<<${resources}>>/Contents ${content} 0 R>>`,
      ),
    )
  }

  async save(title: string, creator: string): Promise<Uint8Array> {
    this.set(this.catalog, `<</Type/Catalog/Pages ${this.pageTree} 0 R>>`)
    const kids = this.pages.map((page) => `${page} 0 R`).join(' ')
    this.set(this.pageTree, `<</Type/Pages/Count ${this.pages.length}/Kids[${kids}]>>`)
    const info = this.add(`<</Title${textString(title)}/Creator${textString(creator)}>>`)

    const pieces: Uint8Array[] = []
    let length = 0
    const put = (piece: string | Uint8Array): void => {
      const bytes = typeof piece === 'string' ? encoder.encode(piece) : piece
      pieces.push(bytes)
      length += bytes.length
    }
    put('%PDF-1.7\n')
    // Tells programs that copy files that this is no text.
    put(Uint8Array.of(0x25, 0xe2, 0xe3, 0xcf, 0xd3, 0x0a))
    const places = this.objects.map(({ text, data }, i) => {
      const place = length
      put(`${i + 1} 0 obj\n${text}\n`)
      if (data) {
        put('stream\n')
        data.forEach(put)
        put('\nendstream\n')
      }
      put('endobj\n')
      return `${String(place).padStart(10, '0')} 00000 n \n`
    })
    const table = length
    const size = places.length + 1
    put(`xref\n0 ${size}\n0000000000 65535 f \n${places.join('')}`)
    put(`trailer\n<</Size ${size}/Root ${this.catalog} 0 R/Info ${info} 0 R>>\n`)
    put(`startxref\n${table}\n%%EOF\n`)
    return joined(pieces)
  }
}

/** Points in one unit of a page with these sides: a very large one has a unit of its own. */
export function userUnit(width: number, height: number): number {
  return Math.max(1, Math.max(width, height) / MAX_PAGE_PT)
}
