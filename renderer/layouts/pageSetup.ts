/** PAGESETUP: the paper of a layout, how it lies, and what of the layout is plotted on it. */
import { findLayout, setPageSetup } from '../../src/core/layouts/commands.ts'
import {
  isPortrait,
  PAPER_SIZES,
  pageSetupChange,
  paperNameOf,
  plotScaleOf,
} from '../../src/core/layouts/pageSetup.ts'
import { unturnedSides } from '../../src/core/model/layouts.ts'
import type { Layout, PageSetup } from '../../src/core/model/types.ts'
import type { App } from '../app/app.ts'
import { el, message, modal, numberField, numberIn, orCancel, select } from '../dialogs/kit.ts'
import { styleTableField } from '../plot/styleTableField.ts'
import { loadedStyleTables } from '../plot/styleTables.ts'

/** What can be plotted, by its code in the page setup. */
const PLOT_AREAS: readonly (readonly [code: number, label: string])[] = [
  [5, 'Layout'],
  [1, 'Extents'],
  [4, 'Window (as stored)'],
]
const FIT = 0
/** Stands for the present paper, which has no size of the list. */
const PRESENT = ''

export async function pageSetupDialog(app: App, { name, plot }: Layout): Promise<void> {
  const known = paperNameOf(plot)
  const sizes = PAPER_SIZES.map(([size]) => [size, size] as const)
  const keep = () => {}
  const paper = select(
    known ? sizes : [[PRESENT, presentPaper(plot)], ...sizes],
    known ?? PRESENT,
    keep,
  )
  const orientations = ['Landscape', 'Portrait'] as const
  const orientation = select(
    orientations.map((text) => [text, text]),
    orientations[Number(isPortrait(plot))],
    keep,
  )
  const exact = plotScaleOf(plot)
  const scale = numberField({ value: Number(exact.toPrecision(6)) }, { min: 0.000001 })
  const shown = scale.value
  const showFit = () => {
    scale.disabled = fit.checked
  }
  const fit = el('input', {
    type: 'checkbox',
    checked: plot.stdScale === FIT,
    onchange: showFit,
  })
  showFit()
  const isOffered = PLOT_AREAS.some(([code]) => code === plot.plotType)
  const area = select(PLOT_AREAS, isOffered ? plot.plotType : PLOT_AREAS[0][0], keep)
  await loadedStyleTables()
  const table = styleTableField(plot.styleSheet ?? '', { keepUnknown: true })

  const isAccepted = await app.answerHere(
    modal(
      `Page setup — ${name}`,
      el(
        'div',
        { class: 'form' },
        el('label', null, 'Paper size ', paper),
        el('label', null, 'Orientation ', orientation),
        el('label', null, 'Fit to paper ', fit),
        el('label', null, 'Plot scale (paper : layout)  1 : ', scale),
        el('label', null, 'Plot area ', area),
        table.rows,
      ),
      orCancel('OK'),
    ),
  )
  if (!isAccepted) return
  // What was only rounded for reading keeps its full value.
  const wanted = scale.value === shown ? exact : numberIn(scale)
  if (!fit.checked && !(wanted > 0)) {
    await message('Invalid scale', 'Enter a scale greater than zero, for example 1 : 1.')
    return
  }
  const current = findLayout(app.fileDoc, name)
  if (!current) return
  const change = pageSetupChange(current.plot, {
    paper: paper.value || null,
    portrait: orientation.value === orientations[1],
    scale: fit.checked ? null : wanted,
    plotType: Number(area.value),
    styleSheet: table.value(),
  })
  setPageSetup(app.active.session, name, change)
}

function presentPaper(plot: PageSetup): string {
  const sides = unturnedSides(plot).map((side) => Number(side.toFixed(1)))
  return `${plot.paperName || 'Current'} (${sides.join(' × ')} mm)`
}
