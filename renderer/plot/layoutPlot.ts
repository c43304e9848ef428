/** PRINT and PDF while a layout is shown: its sheet at its own scale, or a part of it on some paper. */
import { plotScaleOf } from '../../src/core/layouts/pageSetup.ts'
import { layoutMmPerUnit } from '../../src/core/layouts/viewports.ts'
import {
  layoutPlotWindow,
  type PlotArea,
  paperSides,
  plottedArea,
} from '../../src/core/model/layouts.ts'
import type { Layout } from '../../src/core/model/types.ts'
import { OWN_PAPER } from '../../src/core/plot/papers.ts'
import { plotScale } from '../../src/core/plot/pdf/placement.ts'
import {
  layoutPlotStart,
  type PlotSettings,
  sheetPlotStyle,
} from '../../src/core/plot/plotSettings.ts'
import { CUSTOM_SIZE_TEXT, sheetScaleText } from '../../src/core/plot/sheetScale.ts'
import { layoutExtents } from '../../src/core/scene/draw/paperSheet.ts'
import type { App } from '../app/app.ts'
import { plotPdfName } from '../app/fileNames.ts'
import { el, message, modal, numberIn, orCancel, select } from '../dialogs/kit.ts'
import {
  checkBox,
  customSize,
  layoutPaperSelect,
  lookRows,
  monoRows,
  plotForm,
  plotSettings,
  scaleBox,
  shortNumber,
  storePlotSettings,
} from './controls.ts'
import { type PlotMode, plotTo } from './deliver.ts'
import { exportPdfBytes } from './exports.ts'
import { styleTableField } from './styleTableField.ts'
import { loadedStyleTables } from './styleTables.ts'

const NOTE =
  "The layout is plotted as vector graphics; viewports are clipped to their boundaries. Line weights keep their plotted width on any paper. The plot area, fit and scale start from the layout's page setup (a new layout without one starts from the paper and fit last used)."

export async function plotLayoutDialog(app: App, mode: PlotMode): Promise<void> {
  const tab = app.active
  const { layout } = tab.places
  if (!layout) return
  const record = await plotSettings()
  await loadedStyleTables()
  const form = layoutForm(app, layout, record)
  const title = mode === 'print' ? `Print ${layout.name}` : `Plot ${layout.name} to PDF`
  for (;;) {
    const isAccepted = await app.answerHere(
      modal(title, form.body, orCancel(mode === 'print' ? 'Print' : 'Save')),
    )
    if (!isAccepted) return
    const fault = form.fault()
    if (!fault) break
    await message(...fault)
  }
  const options = form.take()
  storePlotSettings(record)
  await plotTo(app, mode, plotPdfName(tab.file.name, layout.name), (run) =>
    exportPdfBytes(tab.doc, { layout, ...options, ...run }),
  )
}

function areaSelect({ plot }: Layout): HTMLSelectElement {
  const areas = [
    ['layout', 'Layout'],
    ['extents', 'Extents'],
    ['window', 'Window'],
  ] as const
  const list = select(areas, plottedArea(plot), () => {})
  list.options[2].disabled = !layoutPlotWindow(plot)
  return list
}

function paperText({ plot }: Layout): string {
  const sides = paperSides(plot).map(shortNumber)
  const units = plot.units === 0 ? 'inches' : 'millimetres'
  return `${plot.paperName || 'Paper'}: ${sides.join(' × ')} mm (${units})`
}

function layoutForm(app: App, layout: Layout, record: PlotSettings) {
  const { plot } = layout
  const { vp, fileDoc } = app
  const isCompare = fileDoc.isCompare === true
  const extents = layoutExtents(vp.mspace?.paperScene ?? vp.scene)
  const start = layoutPlotStart(plot, record)
  const area = areaSelect(layout)
  const paper = layoutPaperSelect(start.paper)
  const custom = customSize(record, paper)
  const fit = checkBox('Fit to paper', start.fit)
  const startN = plotScaleOf(plot)
  const scale = scaleBox(startN)
  const shownScale = scale.value
  const readout = el('p', { class: 'readout', role: 'status' })
  const pair = monoRows(record, isCompare)
  const table = styleTableField(isCompare ? '' : record.styleTable, {
    mono: pair,
    sheet: plot.styleSheet,
  })
  const look = lookRows(record)

  const isOwnSheet = () => area.value === 'layout' && paper.value === OWN_PAPER
  const isFitted = () => !isOwnSheet() && fit.box.checked
  // What was only rounded for reading keeps its full value.
  const n = () => (scale.value === shownScale ? startN : numberIn(scale))
  const update = () => {
    fit.box.disabled = isOwnSheet()
    scale.disabled = isOwnSheet() || fit.box.checked
    const isValid = n() > 0
    readout.textContent = sheetScaleText(layout, {
      paper: paper.value,
      custom: custom.size(),
      area: area.value as PlotArea,
      extents,
      fit: fit.box.checked || !isValid,
      n: isValid ? n() : 1,
    })
  }
  const where = el(
    'div',
    { oninput: update, onchange: update },
    el('label', null, 'Plot area ', area),
    el('p', { text: paperText(layout) }),
    el('label', null, 'Paper ', paper),
    custom.row,
    fit.row,
    el('label', null, 'Scale (paper : layout)  1 : ', scale),
    readout,
  )
  update()
  return {
    body: plotForm([where], [...table.rows, ...pair.rows, ...look.rows], NOTE),
    /** What the user must put right first, as title and text. */
    fault(): [title: string, text: string] | null {
      if (!custom.take()) return ['Invalid page size', CUSTOM_SIZE_TEXT]
      if (isOwnSheet() || isFitted() || n() > 0) return null
      return ['Invalid scale', 'Enter a scale greater than zero, for example 1 : 1.']
    },
    /** Copies the choices into the record, and answers what this plot is made with. */
    take() {
      record.layoutPaper = paper.value
      record.layoutFit = fit.box.checked
      record.keepGreys = pair.greys.checked
      if (!isCompare) {
        record.monochrome = pair.mono.checked
        if (table.changed()) record.styleTable = table.value()
      }
      look.take()
      const { keepGreys, lineweights, transparency, customW, customH } = record
      return {
        paper: paper.value,
        custom: { w: customW, h: customH },
        area: area.value as PlotArea,
        fit: isFitted(),
        layoutScale: isOwnSheet() || isFitted() ? null : plotScale(n(), layoutMmPerUnit(plot)),
        monochrome: pair.mono.checked,
        keepGreys,
        lineweights,
        transparency,
        plotStyle: sheetPlotStyle(fileDoc, table.table()),
      }
    },
  }
}
