/** The drawing as the bytes of a PDF, an SVG or a PNG, with what the window has for them. */
import { longerSide } from '../../src/core/geometry/boxes.ts'
import { mmPerUnit } from '../../src/core/model/document.ts'
import { runSliced, type Steps } from '../../src/core/model/steps.ts'
import type { Document } from '../../src/core/model/types.ts'
import type { Watcher } from '../../src/core/plot/pace.ts'
import { exportPdf } from '../../src/core/plot/pdf/exportPdf.ts'
import type { FontFiles, PdfOptions, PdfResult } from '../../src/core/plot/pdf/options.ts'
import type { PlotStyleTable } from '../../src/core/plot/plotStyleTable.ts'
import { exportSvg } from '../../src/core/plot/svg.ts'
import { fitView } from '../../src/core/scene/displayView.ts'
import { pictureSource } from '../../src/core/scene/draw/drawImage.ts'
import type { Bitmap, DrawingContext } from '../../src/core/scene/draw/drawingContext.ts'
import { drawSceneSteps } from '../../src/core/scene/draw/drawScene.ts'
import { pixelIn } from '../../src/core/scene/missingReference.ts'
import type { Scene } from '../../src/core/scene/scene.ts'
import type { SceneImage } from '../../src/core/scene/sceneItems.ts'
import { bitmapRgba } from '../app/opening/images.ts'
import { CANVAS_BG } from '../viewport/viewport.ts'

/** What the width of a picture stands for, so that lineweights have a size. */
const PICTURE_WIDTH_MM = 420
/** An A0 is that long, with what may lie around its edge. */
const LARGEST_PAPER_MM = 1300

/** The fonts that a PDF embeds for text outside its own character set, in the order they are tried. */
const UNICODE_FONTS: readonly string[] = [
  'NotoSans-Regular.ttf',
  'NotoSansArabic-Regular.ttf',
  'NotoSansMath-Regular.ttf',
]

let fonts: Promise<FontFiles> | null = null

/** Fetched once for the window, and again by the next plot when one of them failed. */
function unicodeFonts(): Promise<FontFiles> {
  fonts ??= fetchFonts()
  return fonts
}

async function fetchFonts(): Promise<FontFiles> {
  const found = await Promise.all(UNICODE_FONTS.map(fontFile))
  const failed = UNICODE_FONTS.filter((_, i) => !found[i])
  if (failed.length) fonts = null
  return Object.assign(
    found.filter((bytes) => bytes !== null),
    { failed },
  )
}

async function fontFile(name: string): Promise<Uint8Array | null> {
  try {
    const answer = await fetch(`./assets/fonts/${name}`)
    return answer.ok ? new Uint8Array(await answer.arrayBuffer()) : null
  } catch {
    return null
  }
}

/** What every PDF of this window is made with. */
export const PDF_MEANS = { unicodeFonts, imageRgba: bitmapRgba as PdfOptions['imageRgba'] }

export function exportPdfBytes(doc: Document, options: PdfOptions): Promise<PdfResult> {
  return exportPdf(doc, { pageSize: 'A3', ...PDF_MEANS, ...options })
}

export interface SvgBytesOptions extends Watcher {
  background?: string
  monochrome?: boolean
  keepGreys?: boolean
  plotStyle?: PlotStyleTable | null
  /** The $INSUNITS code that the drawing is taken in. */
  units?: number
  /** Gets what the user should be told. */
  warnings?: string[]
}

export function exportSvgBytes(
  doc: Document,
  scene: Scene,
  options: SvgBytesOptions = {},
): Promise<Uint8Array> {
  const pictureAddress = (image: SceneImage) => pixelsAddress(pictureSource(doc, image))
  const code = options.units ?? doc.units
  // In a millimetre of paper.
  const units = 1 / mmPerUnit(code)
  const size = scene.bbox ? longerSide(scene.bbox) : 0
  // What fits on a paper has the lines of its plot. A house is tens of metres wide at its true size, and lines of a
  // quarter millimetre would be lost on it. Without units a small drawing may be a plan in metres.
  const isOnPaper = size <= LARGEST_PAPER_MM * units && (code !== 0 || size >= PICTURE_WIDTH_MM)
  const unitsPerPenMm = isOnPaper ? units : size / PICTURE_WIDTH_MM || units
  const look = { pictureAddress, unitsPerMm: units, unitsPerPenMm }
  return exportSvg(doc, { ...options, ...look, scene })
}

/** The pixels of a picture in an address of their own; null where there are none. */
async function pixelsAddress(source: Bitmap | null): Promise<string | null> {
  if (!source) return null
  const picture = source as ImageBitmap | OffscreenCanvas
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  canvas.getContext('2d')?.drawImage(picture, 0, 0)
  const png = await canvas.convertToBlob({ type: 'image/png' })
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(png)
  })
}

/** Left free on every side of a picture. */
const PNG_MARGIN = 0.02
const PNG_MIN_SIDE = 16

export interface PngOptions {
  /** Pixels. */
  longSide?: number
  dark?: boolean
  lineweights?: boolean
  signal?: AbortSignal
}

export async function exportPngBytes(scene: Scene, options: PngOptions = {}): Promise<Uint8Array> {
  const { longSide = 3000, dark = false, lineweights = true, signal } = options
  const box = scene.bbox ?? { minx: 0, miny: 0, maxx: 1, maxy: 1 }
  const w = Math.max(box.maxx - box.minx, 1e-9)
  const h = Math.max(box.maxy - box.miny, 1e-9)
  const side = (share: number) => Math.max(PNG_MIN_SIDE, Math.round(longSide * share))
  const [width, height] = w >= h ? [longSide, side(h / w)] : [side(w / h), longSide]
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) throw new Error('There is no canvas for the picture.')
  const drawing: Steps<void> = drawSceneSteps(
    context as DrawingContext,
    scene,
    fitView(box, width, height, PNG_MARGIN),
    {
      background: dark ? CANVAS_BG.dark : CANVAS_BG.light,
      showLineweight: lineweights,
      pixelsPerMm: width / PICTURE_WIDTH_MM,
      pixel: pixelIn(box),
    },
  )
  await runSliced(drawing, { signal, cancelMessage: 'The export was cancelled.' })
  const png = await canvas.convertToBlob({ type: 'image/png' })
  return new Uint8Array(await png.arrayBuffer())
}
