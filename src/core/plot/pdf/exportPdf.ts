/** Drawings as PDF files: one sheet, or several as the pages of one file. */
import { rootOf } from '../../model/document.ts'
import { type Snapshot, snapshotOf } from '../../model/snapshot.ts'
import type { Document, Layout } from '../../model/types.ts'
import { Pace } from '../pace.ts'
import { memoModelScene } from './modelScenes.ts'
import type { ModelSceneSource, PdfOptions, PdfResult, PdfSheet } from './options.ts'
import { PdfFile } from './pdfFile.ts'
import { PdfPictures } from './pictures.ts'
import { addPdfPage, type OpenPdf } from './sheetPage.ts'
import { PdfFonts } from './text/fonts.ts'

/** One sheet: a layout where the options name one, else model space. */
export function exportPdf(doc: Document, options: PdfOptions = {}): Promise<PdfResult> {
  return exportPdfPages([{ doc, layout: options.layout }], options)
}

/** A page for each sheet. Cancelled, it fails with the code CANCELLED. */
export async function exportPdfPages(
  sheets: readonly PdfSheet[],
  options: PdfOptions = {},
): Promise<PdfResult> {
  const { onProgress } = options
  const file = new PdfFile()
  const pdf: OpenPdf = {
    file,
    fonts: new PdfFonts(file, options.unicodeFonts),
    pictures: new PdfPictures(file),
  }
  const warnings: string[] = []
  // The drawings may be edited while they are plotted.
  const drawings = new Map<Document, Snapshot>()
  for (const { doc } of sheets) {
    const root = rootOf(doc)
    if (!drawings.has(root)) drawings.set(root, snapshotOf(root))
  }
  let model = null as { doc: Document; source: ModelSceneSource } | null
  for (let i = 0; i < sheets.length; i++) {
    const sheet = sheets[i]
    const { doc } = drawings.get(rootOf(sheet.doc))!
    const own: PdfOptions = {
      ...options,
      layout: sheet.layout && copyIn(doc, rootOf(sheet.doc), sheet.layout),
      region: sheet.layout ? null : (sheet.region ?? options.region),
      onProgress: onProgress && ((share) => onProgress((i + share) / sheets.length)),
    }
    if (sheet.plotStyle !== undefined) own.plotStyle = sheet.plotStyle
    if (model?.doc !== doc) {
      const pace = new Pace(own)
      // Only one drawing's scenes are held at a time.
      model = { doc, source: memoModelScene(doc, (steps) => pace.run(steps, 0)) }
    }
    own.modelScene ??= model.source
    if (!sheet.layout) own.scene ??= await model.source([])
    const told = await addPdfPage(pdf, doc, own)
    warnings.push(...told.map((text) => (sheet.label ? `${sheet.label}: ${text}` : text)))
  }
  await pdf.fonts.embed()
  if (![...drawings.values()].every(({ isIntact }) => isIntact())) {
    throw new Error('The layers of the drawing were changed during the plot. Plot it again.')
  }
  const bytes = await file.save('Quillmere drawing', 'Quillmere')
  await onProgress?.(1)
  return { bytes, warnings }
}

/** The layout as it was when the plot began. */
function copyIn(doc: Document, live: Document, layout: Layout): Layout {
  const at = live.layouts?.indexOf(layout) ?? -1
  return doc.layouts?.[at] ?? layout
}
