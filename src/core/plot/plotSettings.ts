/** What the Plot, Print and Publish dialogs remember from one time to the next. */
import type { Document, PageSetup } from '../model/types.ts'
import { LAYOUT_PAPERS, OWN_PAPER, PAGE_SIZES, validCustomMm } from './papers.ts'
import type { PlotStyleTable } from './plotStyleTable.ts'
import { validStyleTableName } from './styleTables/kept.ts'

/** Kept in the settings, too. */
export interface PlotChoices {
  /** The name of a paper, or "fit" for a page of the size of what is plotted. */
  pageSize: string
  orientation: 'auto' | 'landscape' | 'portrait'
  monochrome: boolean
  keepGreys: boolean
  lineweights: boolean
  transparency: boolean
  what: 'extents' | 'view' | 'window' | 'named'
  fit: boolean
  /** N of 1:N. */
  n: number
  centre: boolean
  /** The paper of layouts: "layout" for their own. */
  layoutPaper: string
  layoutFit: boolean
  /** Millimetres. */
  customW: number
  customH: number
  /** Whether the model of each drawing is ticked when Publish opens. */
  publishModel: boolean
  publishArea: 'extents' | 'view'
  /** The name of a plot style table; empty for none. */
  styleTable: string
}

export interface PlotSettings extends PlotChoices {
  /** The view of the model chosen in this run. */
  namedView?: string | null
}

export const PLOT_DEFAULTS: Readonly<PlotChoices> = Object.freeze({
  pageSize: 'A3',
  orientation: 'auto',
  monochrome: false,
  keepGreys: false,
  lineweights: true,
  transparency: true,
  what: 'extents',
  fit: true,
  n: 100,
  centre: true,
  layoutPaper: OWN_PAPER,
  layoutFit: true,
  customW: 420,
  customH: 297,
  publishModel: false,
  publishArea: 'extents',
  styleTable: '',
})

const KEYS = Object.keys(PLOT_DEFAULTS) as (keyof PlotChoices)[]

const among = (values: readonly string[]) => (value: unknown) => values.includes(value as string)

/** Of those fields for which the right type isn't enough. */
const ACCEPTS: Partial<Record<keyof PlotChoices, (value: unknown) => boolean>> = {
  pageSize: among(['fit', ...PAGE_SIZES]),
  orientation: among(['auto', 'landscape', 'portrait']),
  // A window picked on a drawing and a view of it mean nothing in the next run.
  what: among(['extents', 'view']),
  n: (value) => Number.isFinite(value) && Number(value) > 0,
  layoutPaper: among(LAYOUT_PAPERS),
  customW: validCustomMm,
  customH: validCustomMm,
  publishArea: among(['extents', 'view']),
  styleTable: (value) => value === '' || validStyleTableName(value),
}

/** A full record from whatever was stored: each field that can't be used has its default. */
export function plotSettingsFrom(stored: unknown): PlotSettings {
  const settings: PlotSettings = { ...PLOT_DEFAULTS }
  if (typeof stored !== 'object' || !stored) return settings
  const given = stored as Record<string, unknown>
  for (const key of KEYS) {
    const value = given[key]
    if (typeof value !== typeof PLOT_DEFAULTS[key] || ACCEPTS[key]?.(value) === false) continue
    Object.assign(settings, { [key]: value })
  }
  return settings
}

/** What of the record outlasts the run. */
export function plotSettingsToStore(settings: PlotSettings): PlotChoices {
  return Object.fromEntries(KEYS.map((key) => [key, settings[key]])) as unknown as PlotChoices
}

/** Where the plot of a layout starts: from its page setup, or from the last plot when it never had one. */
export function layoutPlotStart(
  setup: Pick<PageSetup, 'stdScale'> | null | undefined,
  { layoutPaper, layoutFit }: Pick<PlotChoices, 'layoutPaper' | 'layoutFit'>,
): { paper: string; fit: boolean } {
  if (setup?.stdScale === undefined) return { paper: layoutPaper, fit: layoutFit }
  return { paper: OWN_PAPER, fit: setup.stdScale === 0 }
}

/** In a comparison the colours are what it says, so it has none. */
export function sheetPlotStyle(
  { isCompare }: Pick<Document, 'isCompare'>,
  table: PlotStyleTable | null | undefined,
): PlotStyleTable | null {
  return isCompare ? null : (table ?? null)
}
