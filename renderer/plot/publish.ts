/** PUBLISH: sheets of every open drawing as the pages of one PDF. */
import { layoutsOf } from '../../src/core/layouts/commands.ts'
import { MODEL } from '../../src/core/layouts/spaces.ts'
import { isPaperViewport } from '../../src/core/layouts/viewports.ts'
import type { Layout } from '../../src/core/model/types.ts'
import { OWN_PAPER } from '../../src/core/plot/papers.ts'
import { exportPdfPages } from '../../src/core/plot/pdf/exportPdf.ts'
import type { PdfOptions, PdfSheet } from '../../src/core/plot/pdf/options.ts'
import {
  type PlotChoices,
  type PlotSettings,
  sheetPlotStyle,
} from '../../src/core/plot/plotSettings.ts'
import { CUSTOM_SIZE_TEXT } from '../../src/core/plot/sheetScale.ts'
import type { App } from '../app/app.ts'
import type { DocState } from '../app/docState.ts'
import { counted, el, message, modal, orCancel, select, toast } from '../dialogs/kit.ts'
import { plotRemarks } from '../references/remarks.ts'
import {
  checkBox,
  customSize,
  layoutPaperSelect,
  lookRows,
  monoRows,
  plotForm,
  plotSettings,
  storePlotSettings,
} from './controls.ts'
import { deliverWithWarnings } from './deliver.ts'
import { PDF_MEANS } from './exports.ts'
import { shownModelBox } from './modelPlot.ts'
import { withPlotProgress } from './progress.ts'
import { styleTableField } from './styleTableField.ts'
import { loadedStyleTables, styleTableFor } from './styleTables.ts'

const NOTE =
  "Model sheets are fitted to the plot area on the chosen paper (A3 with the layout's own paper). Current view is the part of the model each drawing tab shows now; anything outside it is not plotted. A layout whose page setup names an available plot style table is plotted with that table; other sheets use the one chosen here."

interface SheetRow {
  tab: DocState
  layout: Layout | null
  label: string
  box: HTMLInputElement
  row: HTMLElement
}

export async function publishDialog(app: App): Promise<void> {
  const record = await plotSettings()
  await loadedStyleTables()
  const form = publishForm(app, record)
  for (;;) {
    const isAccepted = await app.answerHere(modal('Publish to PDF', form.body, orCancel('Publish')))
    if (!isAccepted) return
    if (!form.takeCustomSize()) {
      await message('Invalid page size', CUSTOM_SIZE_TEXT)
      continue
    }
    const { sheets, options } = form.take()
    storePlotSettings(record)
    if (sheets.length) return publish(app, sheets, options)
    await message('Nothing to publish', 'Tick at least one sheet.')
  }
}

/** Most drawings have sheets that nobody ever used: they would come out as empty pages. */
const isBlank = ({ entities }: Layout): boolean =>
  entities.every((entity) => entity.type === 'VIEWPORT' && isPaperViewport(entity))

function sheetRows(app: App, { publishModel }: PlotChoices): SheetRow[] {
  return app.tabs.flatMap((tab) =>
    [null, ...layoutsOf(tab.doc)].map((layout) => {
      const label = `${tab.file.name} — ${layout?.name ?? MODEL}`
      return { tab, layout, label, ...checkBox(label, layout ? !isBlank(layout) : publishModel) }
    }),
  )
}

function publishForm(app: App, record: PlotSettings) {
  const isCompare = app.fileDoc.isCompare === true
  const rows = sheetRows(app, record)
  for (const { box } of rows) box.name = 'sheet'
  const paper = layoutPaperSelect(record.layoutPaper)
  const custom = customSize(record, paper)
  const fit = checkBox('Fit to paper', record.layoutFit)
  const update = () => {
    fit.box.disabled = paper.value === OWN_PAPER
  }
  paper.addEventListener('change', update)
  update()
  const areas = [
    ['extents', 'Extents'],
    ['view', 'Current view'],
  ] as const
  const area = select(areas, record.publishArea, () => {})
  const pair = monoRows(record, isCompare)
  const table = styleTableField(isCompare ? '' : record.styleTable, { mono: pair })
  const look = lookRows(record)

  const sheetOf = ({ tab, layout, label }: SheetRow): PdfSheet => {
    const own = layout && styleTableFor(layout.plot.styleSheet)
    return {
      doc: tab.doc,
      layout,
      label,
      region: layout || area.value !== 'view' ? null : shownModelBox(app, tab),
      plotStyle: sheetPlotStyle(tab.doc, own ?? table.table()),
    }
  }
  return {
    body: [
      el('h3', { text: 'Sheets (one page each, in this order)' }),
      el(
        'div',
        { class: 'sheets' },
        rows.map(({ row }) => row),
      ),
      plotForm(
        [
          el('label', null, 'Paper ', paper),
          custom.row,
          fit.row,
          el('label', null, 'Plot area of model sheets ', area),
        ],
        [...table.rows, ...pair.rows, ...look.rows],
        NOTE,
      ),
    ],
    takeCustomSize: () => custom.take(),
    /** Copies the choices into the record, and answers what is published. */
    take(): { sheets: PdfSheet[]; options: PdfOptions } {
      if (!isCompare) {
        record.styleTable = table.value()
        record.monochrome = pair.mono.checked
      }
      record.layoutPaper = paper.value
      record.layoutFit = fit.box.checked
      record.keepGreys = pair.greys.checked
      record.publishArea = area.value as PlotChoices['publishArea']
      record.publishModel = rows.some(({ layout, box }) => !layout && box.checked)
      look.take()
      const { layoutPaper, layoutFit, customW, customH } = record
      const { keepGreys, lineweights, transparency } = record
      return {
        sheets: rows.filter(({ box }) => box.checked).map(sheetOf),
        options: {
          paper: layoutPaper,
          asSetUp: true,
          fit: layoutPaper === OWN_PAPER || layoutFit,
          custom: { w: customW, h: customH },
          pageSize: layoutPaper === OWN_PAPER ? 'A3' : layoutPaper,
          monochrome: pair.mono.checked,
          keepGreys,
          lineweights,
          transparency,
          ...PDF_MEANS,
        },
      }
    },
  }
}

async function publish(app: App, sheets: PdfSheet[], options: PdfOptions): Promise<void> {
  const { file, tabs } = app
  const references = plotRemarks(
    tabs.filter(({ doc }) => sheets.some((sheet) => sheet.doc === doc)),
  )
  const count = counted(sheets.length, 'sheet')
  toast(`Publishing ${count}…`, 60_000)
  try {
    const result = await withPlotProgress('Publishing…', 'Publish cancelled.', (run) =>
      exportPdfPages(sheets, { ...options, ...run }),
    )
    if (!result) return
    toast('', 1)
    const save = async () => {
      const isSaved = await app.saveBytes(result.bytes, 'pdf', 'PDF document', undefined, file)
      if (isSaved) toast(`Published ${count}`, 1500)
      return isSaved
    }
    const warnings = [...(await references), ...result.warnings]
    await deliverWithWarnings(save, warnings, 'PDF published with warnings')
  } catch (error) {
    toast('', 1)
    await message('Publish failed', (error as Error).message)
  }
}
