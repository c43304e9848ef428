/** What the Plot, Print and Publish dialogs have in common: their controls, and how a plot ends. */
import {
  CUSTOM_MAX_MM,
  CUSTOM_MIN_MM,
  CUSTOM_PAPER,
  type CustomPaper,
  LAYOUT_PAPERS,
  OWN_PAPER,
  PAGE_SIZES,
  PAPERS,
  validCustomMm,
} from '../../src/core/plot/papers.ts'
import { type PlotSettings, plotSettingsToStore } from '../../src/core/plot/plotSettings.ts'
import { readSetting, storeSetting } from '../app/settings.ts'
import { el, numberField, numberIn, select } from '../dialogs/kit.ts'

/** What the plot dialogs remember; null before the first of them. */
let remembered: PlotSettings | null = null

/** The one record of the run. */
export async function plotSettings(): Promise<PlotSettings> {
  if (!remembered) {
    const stored = await readSetting('plot.settings')
    remembered ??= stored
  }
  return remembered
}

export function storePlotSettings(settings: PlotSettings): void {
  storeSetting('plot.settings', plotSettingsToStore(settings))
}

export function checkBox(text: string, checked: boolean, onchange?: () => void) {
  const box = el('input', { type: 'checkbox', checked, onchange })
  return { box, row: el('label', null, box, text) }
}

/** Of a scale 1 : N. */
export function scaleBox(n: number, oninput?: () => void): HTMLInputElement {
  return numberField({ value: shortNumber(n), oninput }, { min: 0.000001 })
}

/** Six digits are enough to read, and to type again. */
export const shortNumber = (value: number): number => Number(value.toPrecision(6))

const PAPER_LABELS = new Map([
  ...PAPERS.map(({ name, label }) => [name, label] as const),
  [CUSTOM_PAPER, 'Custom…'],
  [OWN_PAPER, "Layout's own paper"],
])

const labelled = (names: readonly string[]) =>
  names.map((name) => [name, PAPER_LABELS.get(name) ?? name] as const)

export function pageSizeSelect(value: string): HTMLSelectElement {
  return select([['fit', 'Fit to drawing'], ...labelled(PAGE_SIZES)], value, () => {})
}

export function layoutPaperSelect(value: string): HTMLSelectElement {
  return select(labelled(LAYOUT_PAPERS), value, () => {})
}

export interface MonoPair {
  mono: HTMLInputElement
  greys: HTMLInputElement
  rows: HTMLElement[]
  /** A plot style table sets the colours in their place. */
  overrule(isOverruled: boolean): void
}

export function monoRows(record: PlotSettings, isCompare = false): MonoPair {
  let isOverruled = false
  const update = () => {
    mono.box.disabled = isOverruled
    greys.box.disabled = isOverruled || !mono.box.checked
  }
  const mono = checkBox('Monochrome (monochrome.ctb)', record.monochrome && !isCompare, update)
  const greys = checkBox('Keep greys (grey linework prints grey, all else black)', record.keepGreys)
  update()
  return {
    mono: mono.box,
    greys: greys.box,
    rows: [mono.row, greys.row],
    overrule(now) {
      isOverruled = now
      update()
    },
  }
}

export interface CustomSize {
  row: HTMLElement
  /** What is typed now, sound or not. */
  size(): CustomPaper
  /** Takes it over into the record; false when it can't be used. */
  take(): boolean
}

export function customSize(record: PlotSettings, paper: HTMLSelectElement): CustomSize {
  const side = (value: number, label: string) =>
    numberField(
      { value: shortNumber(value), 'aria-label': label },
      { min: CUSTOM_MIN_MM, max: CUSTOM_MAX_MM },
    )
  const width = side(record.customW, 'Custom width (mm)')
  const height = side(record.customH, 'Custom height (mm)')
  const row = el(
    'div',
    { class: 'custom-size' },
    'Custom size (mm)',
    el('span', null, width, ' × ', height),
  )
  const isCustom = () => paper.value === CUSTOM_PAPER
  const update = () => {
    row.hidden = !isCustom()
  }
  paper.addEventListener('change', update)
  update()
  const size = () => ({ w: numberIn(width), h: numberIn(height) })
  return {
    row,
    size,
    take() {
      if (!isCustom()) return true
      const { w, h } = size()
      if (!validCustomMm(w) || !validCustomMm(h)) return false
      record.customW = w
      record.customH = h
      return true
    },
  }
}

/** How lines look, whatever is plotted. */
export function lookRows(record: PlotSettings) {
  const lineweights = checkBox('Use lineweights', record.lineweights)
  const transparency = checkBox('Plot transparency', record.transparency)
  return {
    rows: [lineweights.row, transparency.row],
    take() {
      record.lineweights = lineweights.box.checked
      record.transparency = transparency.box.checked
    },
  }
}

/** Where the plot goes to the left, how it looks to the right, and a note below. */
export function plotForm(
  where: readonly (Node | string)[],
  look: readonly (Node | string)[],
  note: string,
): HTMLElement {
  return el(
    'div',
    { class: 'plot' },
    el('div', { class: 'form' }, where),
    el('div', { class: 'look' }, look),
    el('p', { class: 'note', text: note }),
  )
}
