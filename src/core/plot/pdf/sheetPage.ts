/** Draws one sheet on a page: model space, or a layout with the model in its VIEWPORTs. */
import { widened } from '../../geometry/boxes.ts'
import { cornersOf } from '../../geometry/matrix.ts'
import { spaceDoc } from '../../layouts/spaces.ts'
import { viewportClipRing, viewportScale } from '../../layouts/viewports.ts'
import type { Box, Document, Layout, ViewportEntity } from '../../model/types.ts'
import { frameBox, layoutViewports, viewportFrames } from '../../scene/draw/paperSheet.ts'
import { pixelIn } from '../../scene/missingReference.ts'
import { buildSceneSteps } from '../../scene/scene.ts'
import type { SceneItem } from '../../scene/sceneItems.ts'
import { Pace } from '../pace.ts'
import { exportNotes, type Losses, markerSize, type Plot, plotItem } from '../plotItem.ts'
import type { ColorOptions } from '../plottedLook.ts'
import { memoModelScene } from './modelScenes.ts'
import type { PdfOptions, PlotItems, PlotScene } from './options.ts'
import type { PdfFile } from './pdfFile.ts'
import { PdfItems } from './pdfItems.ts'
import { PdfPage } from './pdfPage.ts'
import type { PdfPictures } from './pictures.ts'
import { plotLayout } from './placement.ts'
import { placeSheet } from './placeSheet.ts'
import { MAX_REAL } from './syntax.ts'
import type { PdfFonts } from './text/fonts.ts'
import { type MissingCharacters, PdfTexts } from './text/texts.ts'

/** What the pages of one file share. */
export interface OpenPdf {
  file: PdfFile
  fonts: PdfFonts
  pictures: PdfPictures
}

const EMPTY_SHEET: Box = { minx: 0, miny: 0, maxx: 100, maxy: 100 }

/** Adds a page, and answers what the user should be told about it. */
export async function addPdfPage(
  pdf: OpenPdf,
  doc: Document,
  options: PdfOptions,
): Promise<string[]> {
  const pace = new Pace(options)
  await pace.pause(0)
  const layout = options.layout ?? null
  const region = layout ? null : (options.region ?? null)
  const sheetDoc = layout ? spaceDoc(doc, layout) : doc
  const scene =
    (layout ? options.paperScene : options.scene) ?? (await pace.run(buildSceneSteps(sheetDoc), 0))
  const box = region ?? scene.bbox ?? EMPTY_SHEET
  const placed = layout
    ? await placeSheet(layout, sheetDoc, scene, options, pace)
    : { ...plotLayout(box, options), clip: region }

  const page = new PdfPage(pdf.file, placed.pw, placed.ph)
  try {
    const sheet = new SheetDrawing(pdf, page, doc, options, pace)
    page.place = placed
    if (placed.clip) {
      page.enter()
      page.clip(cornersOf(placed.clip))
    }
    if (layout) await sheet.drawViewports(layout, layoutViewports({ doc: sheetDoc }))
    await sheet.drawItems(scene, layout ? page.area : box, region)
    if (layout) await sheet.drawFrames(viewportFrames({ doc: sheetDoc }))
    await pace.pause(1)
    if (placed.clip) page.leave()
    await page.finish()
    return [...placed.warnings, ...sheet.notes()]
  } catch (error) {
    page.content.abandon()
    throw error
  }
}

class SheetDrawing {
  private readonly pdf: OpenPdf
  private readonly page: PdfPage
  private readonly doc: Document
  private readonly options: PdfOptions
  private readonly pace: Pace
  private readonly losses: Losses = { objects: 0, tints: 0 }
  private readonly texts: PdfTexts
  private readonly items: PdfItems
  /** A VIEWPORT or the sheet's own items: each is one part of the progress. */
  private parts = 1
  private part = 0

  constructor(pdf: OpenPdf, page: PdfPage, doc: Document, options: PdfOptions, pace: Pace) {
    this.pdf = pdf
    this.page = page
    this.doc = doc
    this.options = options
    this.pace = pace
    const colors: ColorOptions = {
      monochrome: options.monochrome,
      keepGreys: options.keepGreys,
      compare: doc.isCompare,
    }
    this.texts = new PdfTexts(page, pdf.fonts, colors, options.plotStyle)
    this.items = new PdfItems(page, doc, options, colors, pdf.pictures, this.texts)
  }

  async drawViewports(layout: Layout, viewports: readonly ViewportEntity[]): Promise<void> {
    const { options, pace } = this
    this.parts = viewports.length + 1
    if (!viewports.length) return
    const source =
      options.modelScene ?? memoModelScene(this.doc, (steps) => pace.run(steps, this.share(0)))
    await source.prepare?.(viewports.map(({ frozen }) => frozen ?? []))
    for (const viewport of viewports) {
      await this.drawViewport(viewport, layout, await source(viewport.frozen ?? []))
      this.part++
    }
  }

  private async drawViewport(
    viewport: ViewportEntity,
    layout: Layout,
    scene: PlotScene,
  ): Promise<void> {
    const { page } = this
    const paper = page.place
    const { c, width, height, viewCenter, twist = 0 } = viewport
    const n = viewportScale(viewport)
    page.enter()
    page.clip(cornersOf(frameBox(viewport)))
    const ring = viewportClipRing(viewport, layout.entities)
    if (ring) page.clip(ring)
    const [cx, cy] = [page.x(c.x), page.y(c.y)]
    if (twist) {
      const [cos, sin] = [Math.cos(twist), Math.sin(twist)]
      page.transform([cos, sin, -sin, cos, cx - cos * cx + sin * cy, cy - sin * cx - cos * cy])
    }
    const k = paper.k / n
    page.place = { k, ox: cx - viewCenter.x * k, oy: cy - viewCenter.y * k }
    // However it is turned, all that can be seen lies in here.
    const reach = (Math.hypot(width, height) / 2) * n
    const seen = {
      minx: viewCenter.x - reach,
      miny: viewCenter.y - reach,
      maxx: viewCenter.x + reach,
      maxy: viewCenter.y + reach,
    }
    await this.drawItems(scene, seen, seen, this.doc.header.psltscale === 0 ? k : paper.k)
    page.place = paper
    page.leave()
  }

  /** `reach` cuts endless lines; what lies outside of `seen` is left out. */
  async drawItems(
    scene: PlotScene,
    reach: Box,
    seen: Box | null,
    dashScale = this.page.place.k,
  ): Promise<void> {
    const { doc, page, pace, losses } = this
    // No larger than where the page shows the whole drawing, whatever part of it is shown, and however large.
    const markers = Math.min(markerSize(scene.bbox), markerSize(page.area))
    const pixel = pixelIn(page.area)
    const dashUnit = dashScale / page.place.k
    const table = this.options.plotStyle
    const plot: Plot = { doc, reach, markers, pixel, dashUnit, table, losses }
    this.items.dashScale = dashScale
    // Marks reach beyond the box of their point.
    const around = seen && widened(seen, markers)
    await this.drawList(await pace.run(scene.itemList(around ?? undefined), this.share(0)), plot)
  }

  async drawFrames(frames: readonly SceneItem[]): Promise<void> {
    const { doc, page, losses } = this
    const table = this.options.plotStyle
    const plot: Plot = { doc, reach: page.area, markers: 0, pixel: 0, table, losses }
    await this.drawList({ length: frames.length, at: (i) => frames[i] }, plot)
  }

  private async drawList(items: PlotItems, plot: Plot): Promise<void> {
    const { doc, page, pace, items: output, losses } = this
    for (let i = 0; i < items.length; i++) {
      if (i % TICK === 0 && pace.isDue) await pace.pause(this.share(i / items.length))
      const item = items.at(i)
      if (!item || (item.kind === 'path' && item.oleFrame)) continue
      if (doc.layers.get(item.style.layerName)?.plot === false) continue
      if (!this.hasPlace(item)) {
        losses.objects++
        continue
      }
      const waiting = plotItem(item, plot, output)
      if (waiting) await waiting
      if (page.content.isFull) await page.content.flush()
    }
  }

  /** A drawing can hold finite numbers that are none on the page. Outlines are looked at while they are written. */
  private hasPlace(item: SceneItem): boolean {
    if (!item.bbox || item.kind === 'path') return true
    const { minx, miny, maxx, maxy } = item.bbox
    const { page } = this
    const sides = [page.x(minx), page.y(miny), page.x(maxx), page.y(maxy)]
    return sides.every((side) => Math.abs(side) <= MAX_REAL)
  }

  private share(ofPart: number): number {
    return (this.part + ofPart) / this.parts
  }

  notes(): string[] {
    const notes = exportNotes(this.losses)
    const { lostPictures } = this.items
    if (lostPictures) {
      notes.push(
        lostPictures === 1 ? '1 picture is left out' : `${lostPictures} pictures are left out`,
      )
    }
    const { missing } = this.texts
    if (missing.count) notes.push(missingCharsWarning(missing, this.pdf.fonts.reason))
    return notes
  }
}

/** Items drawn between two looks at the clock. */
const TICK = 64

/** What the user is told about characters drawn as question marks. */
function missingCharsWarning(
  { count, characters }: MissingCharacters,
  reason: string,
  most = 10,
): string {
  const all = [...characters]
  const named = all.slice(0, most).map((character) => {
    const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')
    return `${character} (U+${code})`
  })
  if (all.length > most) named.push(`and ${all.length - most} more`)
  const list = named.length ? `: ${named.join(', ')}` : ''
  return `${count} text character${count === 1 ? '' : 's'} could not be drawn (${reason})${list}`
}
