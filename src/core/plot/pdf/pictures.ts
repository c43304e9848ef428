/** The pictures of a file: each is stored once, however often it is shown. */
import { nextTask } from '../../model/steps.ts'
import type { PreviewPicture } from '../../scene/sceneItems.ts'
import { Deflater } from './deflater.ts'
import type { PdfFile, Ref } from './pdfFile.ts'

/** Pixels handled before the window gets its turn. */
const STRIPE = 1 << 20

export class PdfPictures {
  private readonly file: PdfFile
  private readonly stored = new Map<unknown, Ref>()

  constructor(file: PdfFile) {
    this.file = file
  }

  /** `source` is what the pixels come from; null when it has none. */
  async store(source: unknown, pixelsOf: () => PreviewPicture | null): Promise<Ref | null> {
    const known = this.stored.get(source)
    if (known) return known
    const picture = pixelsOf()
    if (!picture?.rgba || !(picture.width > 0 && picture.height > 0)) return null
    const ref = await embedRgba(this.file, picture)
    this.stored.set(source, ref)
    return ref
  }
}

/** Colours and transparency are two pictures in PDF; the second is left out where all is opaque. */
async function embedRgba(file: PdfFile, picture: PreviewPicture): Promise<Ref> {
  const { width, height, rgba } = picture
  const head = `/Type/XObject/Subtype/Image/Width ${width}/Height ${height}/BitsPerComponent 8`
  const colors = new Deflater()
  const alphas = new Deflater()
  let isOpaque = true
  const pixels = width * height
  for (let from = 0; from < pixels; from += STRIPE) {
    const count = Math.min(STRIPE, pixels - from)
    const color = new Uint8Array(3 * count)
    const alpha = new Uint8Array(count)
    for (let i = 0; i < count; i++) {
      const at = 4 * (from + i)
      color[3 * i] = rgba[at]
      color[3 * i + 1] = rgba[at + 1]
      color[3 * i + 2] = rgba[at + 2]
      alpha[i] = rgba[at + 3]
      if (alpha[i] !== 255) isOpaque = false
    }
    await colors.write(color)
    await alphas.write(alpha)
    await nextTask()
  }
  const transparency = await alphas.finish()
  const mask = isOpaque ? null : file.addStream(`${head}/ColorSpace/DeviceGray`, transparency)
  const masked = mask ? `/SMask ${mask} 0 R` : ''
  return file.addStream(`${head}/ColorSpace/DeviceRGB${masked}`, await colors.finish())
}
