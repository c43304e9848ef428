/** PRINT and PDF while model space is shown: a part of the drawing on a paper, fitted or at a scale. */
import { mmPerUnit } from '../../src/core/model/document.ts'
import type { Box } from '../../src/core/model/types.ts'
import { findView, restorable, viewBox, viewsIn } from '../../src/core/model/views.ts'
import { plotScale } from '../../src/core/plot/pdf/placement.ts'
import {
  type PlotChoices,
  type PlotSettings,
  sheetPlotStyle,
} from '../../src/core/plot/plotSettings.ts'
import { CUSTOM_SIZE_TEXT } from '../../src/core/plot/sheetScale.ts'
import { visibleWorldBox } from '../../src/core/scene/displayView.ts'
import type { App } from '../app/app.ts'
import type { DocState } from '../app/docState.ts'
import { plotPdfName } from '../app/fileNames.ts'
import { ensureUnits } from '../app/units.ts'
import { el, message, modal, numberIn, select } from '../dialogs/kit.ts'
import { pickBox } from '../tools/pickPoint.ts'
import {
  checkBox,
  customSize,
  lookRows,
  monoRows,
  pageSizeSelect,
  plotForm,
  plotSettings,
  scaleBox,
  shortNumber,
  storePlotSettings,
} from './controls.ts'
import { type PlotMode, plotTo } from './deliver.ts'
import { exportPdfBytes } from './exports.ts'
import { plotLayoutDialog } from './layoutPlot.ts'
import { styleTableField } from './styleTableField.ts'
import { loadedStyleTables } from './styleTables.ts'

const NOTE =
  'The drawing is plotted as vector graphics. A 1 : N scale uses the drawing units (for a unitless drawing you are asked what a unit is). Latin, Greek, Cyrillic and Arabic text is drawn with the bundled Noto fonts; Hebrew, Chinese, Japanese and Korean text cannot be drawn in this version.'

type Choice = 'plot' | 'pick' | null

/**
 * The part last picked on each drawing: on another one, the same corners show something else, or nothing. `isWanted`:
 * the drawing is plotted by it until something else of it is.
 */
const windows = new WeakMap<DocState, { box: Box; isWanted: boolean }>()

export async function plotDialog(app: App, mode: PlotMode): Promise<void> {
  const tab = app.active
  const place = tab.places.shown
  if (place.layout) return plotLayoutDialog(app, mode)
  const record = await plotSettings()
  // The record is that of all drawings, and each has a window of its own.
  if (windows.get(tab)?.isWanted) record.what = 'window'
  else if (record.what === 'window') record.what = 'extents'
  await loadedStyleTables()
  // Whoever went on to another drawing while picking a window isn't stopped there.
  while (app.active.places.shown === place) {
    const form = modelForm(app, record)
    const title = mode === 'print' ? 'Print' : 'Plot to PDF'
    const choice = await app.answerHere(
      modal<Choice>(title, form.body, [
        { label: mode === 'print' ? 'Print' : 'Save', value: 'plot', primary: true },
        { label: 'Pick window…', value: 'pick' },
        { label: 'Cancel', value: null },
      ]),
    )
    if (!choice) return
    const look = form.take()
    const fault = form.fault()
    if (fault) {
      await message(...fault)
    } else if (choice === 'pick' || (record.what === 'window' && !windows.has(tab))) {
      await pickWindow(app, tab, record)
    } else {
      const window = windows.get(tab)
      if (window) window.isWanted = record.what === 'window'
      storePlotSettings(record)
      return plotModel(app, tab, record, mode, look)
    }
  }
}

/** The part of the drawing that the user picks is plotted from then on. */
async function pickWindow(app: App, tab: DocState, record: PlotSettings): Promise<void> {
  if (app.active.places.block) {
    await message('Pick window', 'Close the block editor first (BCLOSE).')
    return
  }
  const prompts = [
    'PLOT  first corner of the window to print (Esc = cancel)',
    'PLOT  opposite corner of the window',
  ] as const
  const box = await pickBox(app, prompts, true)
  if (!box) return
  windows.set(tab, { box, isWanted: true })
  record.what = 'window'
}

function windowText(window: Box | undefined): string {
  if (!window) return 'Window: not picked yet'
  const [minx, miny, maxx, maxy] = [window.minx, window.miny, window.maxx, window.maxy].map(
    shortNumber,
  )
  return `Window: (${minx}, ${miny}) to (${maxx}, ${maxy})`
}

function namedViewSelect({ fileDoc }: App, current: string | null | undefined) {
  const names = viewsIn(fileDoc, 'model')
    .filter(restorable)
    .map(({ name }) => name)
  const known = current && names.includes(current) ? current : names[0]
  const list = select(
    names.length ? names.map((name) => [name, name]) : [['', '(no named views)']],
    known ?? '',
    () => {},
  )
  list.disabled = !names.length
  return list
}

type Look = Pick<PlotChoices, 'monochrome'> & Pick<ReturnType<typeof styleTableField>, 'table'>

function modelForm(app: App, record: PlotSettings) {
  const isCompare = app.fileDoc.isCompare === true
  const pageSize = pageSizeSelect(record.pageSize)
  const custom = customSize(record, pageSize)
  const keep = () => {}
  const orientation = select(
    [
      ['auto', 'Automatic'],
      ['landscape', 'Landscape'],
      ['portrait', 'Portrait'],
    ],
    record.orientation,
    keep,
  )
  const what = select(
    [
      ['extents', 'Extents'],
      ['view', 'Current view'],
      ['window', 'Window'],
      ['named', 'Named view'],
    ],
    record.what,
    keep,
  )
  const views = namedViewSelect(app, record.namedView)
  const fit = checkBox('Fit to paper', record.fit)
  // What isn't typed over keeps the digits that are not shown.
  let { n } = record
  const scale = scaleBox(n, () => {
    n = numberIn(scale)
    // Who types a scale wants it; a plan that was fitted all the same would measure wrong.
    if (n > 0) fit.box.checked = false
  })
  // A number beside a ticked "Fit to paper" would be taken for the scale that is printed.
  const showScale = () => {
    scale.value = fit.box.checked || !(n > 0) ? '' : String(shortNumber(n))
  }
  fit.box.addEventListener('change', showScale)
  showScale()
  const centre = checkBox('Centre the plot', record.centre)
  const pair = monoRows(record, isCompare)
  const table = styleTableField(isCompare ? '' : record.styleTable, { mono: pair })
  const look = lookRows(record)

  const body = plotForm(
    [
      el('label', null, 'Page size ', pageSize),
      custom.row,
      el('label', null, 'Orientation ', orientation),
      el('label', null, 'What to print ', what),
      el('p', { text: windowText(windows.get(app.active)?.box) }),
      el('label', null, 'Named view ', views),
      fit.row,
      el('label', null, 'Scale (paper : drawing)  1 : ', scale),
      centre.row,
    ],
    [...table.rows, ...pair.rows, ...look.rows],
    NOTE,
  )
  return {
    body,
    /** Copies the choices into the record, and answers those that hold for this plot alone. */
    take(): Look {
      if (!isCompare) {
        record.styleTable = table.value()
        record.monochrome = pair.mono.checked
      }
      Object.assign(record, {
        pageSize: pageSize.value,
        orientation: orientation.value,
        what: what.value,
        fit: fit.box.checked,
        centre: centre.box.checked,
        keepGreys: pair.greys.checked,
      })
      look.take()
      return { monochrome: pair.mono.checked, table: table.table }
    },
    /** What the user must put right first, as title and text. */
    fault(): [title: string, text: string] | null {
      if (!custom.take()) return ['Invalid page size', CUSTOM_SIZE_TEXT]
      if (n > 0) record.n = n
      else if (!record.fit) {
        return ['Invalid scale', 'Enter a scale greater than zero, for example 1 : 50.']
      }
      record.namedView = views.value || null
      if (record.what === 'named' && !namedBox(app, record)) {
        return ['No named view', 'Choose a named view, or save one first with VIEW.']
      }
      return null
    },
  }
}

function namedBox({ fileDoc }: App, { namedView }: PlotSettings): Box | null {
  const view = namedView && findView(fileDoc, namedView)
  return view ? viewBox(view) : null
}

/** The part of the model that the tab of a drawing shows; null while it shows a layout. */
export function shownModelBox({ active, vp }: App, { places }: DocState): Box | null {
  const { shown, model, block } = places
  if (active.places === places && shown === model) return visibleWorldBox(vp.view)
  const { view } = model.seen
  if (!view || (block?.from ?? shown) !== model) return null
  const { width, height } = vp.view
  return visibleWorldBox({ ...view, width, height })
}

async function plotModel(
  app: App,
  tab: DocState,
  record: PlotSettings,
  mode: PlotMode,
  { monochrome, table }: Look,
): Promise<void> {
  const units = record.fit ? null : await app.answerHere(ensureUnits(tab))
  if (!record.fit && units === null) return
  const mm = units === null ? 1 : mmPerUnit(units)
  const regions = {
    extents: () => null,
    view: () => shownModelBox(app, tab),
    window: () => windows.get(tab)?.box ?? null,
    named: () => namedBox(app, record),
  }
  const { pageSize, orientation, keepGreys, lineweights, transparency, centre } = record
  const options = {
    pageSize,
    custom: { w: record.customW, h: record.customH },
    orientation,
    monochrome,
    keepGreys,
    lineweights,
    transparency,
    region: regions[record.what](),
    centre,
    scale: record.fit ? null : plotScale(record.n, mm),
    mmPerUnit: mm,
    plotStyle: sheetPlotStyle(tab.doc, table()),
  }
  await plotTo(app, mode, plotPdfName(tab.file.name), (run) =>
    exportPdfBytes(tab.doc, { ...options, ...run }),
  )
}
