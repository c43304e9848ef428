/** Where a layout lies on its page: as the options say, or as its page setup has it. */
import { boxesTouch, boxInside, overlap, widened } from '../../geometry/boxes.ts'
import { unionBox } from '../../geometry/matrix.ts'
import { FIT, isFitted } from '../../layouts/pageSetup.ts'
import { layoutPlotRegion, paperMmPerUnit, paperRects, plottedArea } from '../../model/layouts.ts'
import type { Box, Document, Layout } from '../../model/types.ts'
import { frameBox, layoutExtents, layoutViewports } from '../../scene/draw/paperSheet.ts'
import type { Pace } from '../pace.ts'
import { OWN_PAPER } from '../papers.ts'
import type { PdfOptions, PlotScene } from './options.ts'
import { BEYOND_EXTENTS_MM, placeLayout } from './placement.ts'

export async function placeSheet(
  layout: Layout,
  doc: Document,
  scene: PlotScene,
  options: PdfOptions,
  pace: Pace,
): Promise<ReturnType<typeof placeLayout>> {
  const { plot } = layout
  const extents = layoutExtents({ doc, bbox: scene.bbox })
  if (!options.asSetUp) return placeLayout(layout, extents, options)

  const area = plottedArea(plot)
  const asArea = { ...options, area }
  // A fit keeps an older scale, at which much may lie beyond the paper.
  if (isFitted(plot)) return placeLayout(layout, extents, asArea)
  const whole = placeLayout(layout, extents, { ...options, area: 'layout' })
  if (plot.stdScale !== FIT || area === 'layout') return whole

  // Some files name a fit beside a scale of their own, which holds unless it cuts something off.
  const region = layoutPlotRegion(layout, area, extents)
  const { sheet } = paperRects(layout)
  const boxesOn = (place: Box) => pace.run(plottedBoxes(doc, scene, region, place), 0)
  // What lies beside the paper was put aside there, unless that is all.
  const onPaper = (await boxesOn(sheet)).all
  // Much of a drawing that is larger than the paper touches only its frame.
  const reach = onPaper ? unionBox(sheet, onPaper)! : region
  const { all, allButTexts } = await boxesOn(reach)
  const room = BEYOND_EXTENTS_MM / paperMmPerUnit(plot)
  // How far a text reaches depends on the fonts at hand.
  const holds = (page: Box) => !allButTexts || boxInside(allButTexts, widened(page, room))
  if (holds(sheet)) return whole
  if (options.paper === OWN_PAPER) {
    // Often the paper is large enough and only lies elsewhere.
    const moved = placeLayout(layout, all, { ...asArea, fit: false })
    const { pw, ph, k, ox, oy } = moved
    const page = { minx: -ox / k, miny: -oy / k, maxx: (pw - ox) / k, maxy: (ph - oy) / k }
    if (holds(page)) return { ...moved, warnings: [] }
  }
  return placeLayout(layout, all, asArea)
}

/** The boxes around what is plotted of a region by all that touches a place on the sheet. */
function* plottedBoxes(doc: Document, scene: PlotScene, region: Box, place: Box) {
  let allButTexts: Box | null = null
  let texts: Box | null = null
  for (const frame of layoutViewports({ doc }).map(frameBox)) {
    if (boxesTouch(frame, place)) allButTexts = unionBox(allButTexts, overlap(frame, region))
  }
  const items = yield* scene.itemList(place)
  for (let i = 0; i < items.length; i++) {
    yield
    const item = items.at(i)
    if (!item?.bbox || item.kind === 'clipFrame') continue
    if (doc.layers.get(item.style.layerName)?.plot === false) continue
    const box = overlap(item.bbox, region)
    if (item.kind === 'text') texts = unionBox(texts, box)
    else allButTexts = unionBox(allButTexts, box)
  }
  return { all: unionBox(allButTexts, texts), allButTexts }
}
