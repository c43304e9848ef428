/** What the Symbols panel keeps between runs: where it stands, how it shows symbols, and the latest ones. */

const SYMBOL_VIEWS = ['grid', 'list', 'float'] as const
export type SymbolView = (typeof SYMBOL_VIEWS)[number]

export const SYMBOL_DOCKS = ['side', 'left', 'right', 'float', 'hidden'] as const
export type SymbolDock = (typeof SYMBOL_DOCKS)[number]
export const DOCK_LABELS: Readonly<Record<SymbolDock, string>> = {
  side: 'Dock in side panel',
  left: 'Dock left',
  right: 'Dock right',
  float: 'Float',
  hidden: 'Hide',
}

export const SYM_DOCK_W = 280
const SYM_DOCK_MIN = 180
const FLOAT_MIN = { w: 220, h: 160 }

export interface FloatRect {
  x: number
  y: number
  w: number
  h: number
}

export function symbolViewFrom(stored: unknown): SymbolView {
  return SYMBOL_VIEWS.find((view) => view === stored) ?? 'grid'
}

/** Earlier versions kept the floating window as a view. */
export function symbolDockFrom(dock: unknown, view?: unknown): SymbolDock {
  return SYMBOL_DOCKS.find((known) => known === dock) ?? (view === 'float' ? 'float' : 'side')
}

const isNumber = (value: unknown): value is number => Number.isFinite(value)

/** How wide a column may be in a window this wide. */
export function symDockWidthClamp(wanted: unknown, windowWidth: number): number {
  const widest = Math.max(SYM_DOCK_MIN, windowWidth / 2)
  const width = isNumber(wanted) ? wanted : SYM_DOCK_W
  return Math.round(Math.max(SYM_DOCK_MIN, Math.min(width, widest)))
}

/** The floating window kept inside the program's window, its size first. */
export function floatRectClamp(
  rect: Partial<FloatRect> | null,
  windowWidth: number,
  windowHeight: number,
): FloatRect {
  const within = (value: unknown, usual: number, least: number, most: number) =>
    Math.round(Math.min(Math.max(isNumber(value) ? value : usual, least), Math.max(most, 0)))
  const w = within(rect?.w, 320, FLOAT_MIN.w, windowWidth)
  const h = within(rect?.h, 460, FLOAT_MIN.h, windowHeight)
  const x = within(rect?.x, windowWidth - w - 60, 0, windowWidth - w)
  const y = within(rect?.y, 90, 0, windowHeight - h)
  return { x, y, w, h }
}

const fieldsOf = (stored: unknown) =>
  typeof stored === 'object' && stored !== null ? (stored as Record<string, unknown>) : null

export function floatRectFrom(stored: unknown): Partial<FloatRect> | null {
  const fields = fieldsOf(stored)
  if (!fields) return null
  const { x, y, w, h } = fields
  return Object.fromEntries(Object.entries({ x, y, w, h }).filter(([, value]) => isNumber(value)))
}

export interface RecentSymbol {
  sourceId: string
  /** The key of the item in its source. */
  file: string
  name: string
}

const RECENT_SYMBOLS_MAX = 8

export function recentSymbolsFrom(stored: unknown): RecentSymbol[] {
  if (!Array.isArray(stored)) return []
  return stored
    .flatMap((entry) => {
      const { sourceId, file, name } = fieldsOf(entry) ?? {}
      const isSound = [sourceId, file, name].every((text) => typeof text === 'string')
      return isSound ? [{ sourceId, file, name } as RecentSymbol] : []
    })
    .slice(0, RECENT_SYMBOLS_MAX)
}

/** The list with this entry in front, once. */
export function recentWith(list: unknown, entry: RecentSymbol): RecentSymbol[] {
  const others = recentSymbolsFrom(list).filter(
    ({ sourceId, file }) => sourceId !== entry.sourceId || file !== entry.file,
  )
  return [entry, ...others].slice(0, RECENT_SYMBOLS_MAX)
}

export function symbolScaleFrom(stored: unknown): number {
  return isNumber(stored) && stored > 0 ? stored : 1
}
