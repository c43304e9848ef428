/**
 * Where the tool panel stands and in which of its forms, and how stored values of that are read, whatever
 * they have become.
 */

export const PLACEMENTS = ['left', 'right', 'top', 'hidden'] as const
export type Placement = (typeof PLACEMENTS)[number]

const TOOL_MODES = ['full', 'rail', 'float'] as const
export type ToolMode = (typeof TOOL_MODES)[number]
/** What floats: the whole panel, or a button for each group. */
export type FloatLayout = 'full' | 'rail'

/** The modes as the user chooses among them. */
export const LAYOUTS = ['full', 'rail', 'float', 'float-rail'] as const
export type PanelLayout = (typeof LAYOUTS)[number]
export const LAYOUT_LABELS: Readonly<Record<PanelLayout, string>> = {
  full: 'Full',
  rail: 'Compact rail',
  float: 'Floating',
  'float-rail': 'Floating compact',
}

/** A floating panel dropped this near to a side of the drawing docks there. */
export const DOCK_SNAP = 24
const LEAST_OPACITY = 30

function oneOf<Value>(values: readonly Value[], stored: unknown, otherwise: Value): Value {
  return values.find((value) => value === stored) ?? otherwise
}

export const placementFrom = (stored: unknown) => oneOf(PLACEMENTS, stored, 'left')
export const modeFrom = (stored: unknown) => oneOf(TOOL_MODES, stored, 'full')
export const floatLayoutFrom = (stored: unknown): FloatLayout =>
  stored === 'rail' ? 'rail' : 'full'

/** The texts of a stored list. */
export function collapsedFrom(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : []
}

/** Whole percent. */
export function opacityFrom(stored: unknown): number {
  if (typeof stored !== 'number' || !Number.isFinite(stored)) return 100
  return Math.min(100, Math.max(LEAST_OPACITY, Math.round(stored)))
}

export function positionFrom(stored: unknown): { x: number; y: number } | null {
  const { x, y } = (stored ?? {}) as { x?: unknown; y?: unknown }
  return Number.isFinite(x) && Number.isFinite(y) ? { x: x as number, y: y as number } : null
}

export function layoutOf(mode: ToolMode, floatLayout: FloatLayout): PanelLayout {
  return mode === 'float' && floatLayout === 'rail' ? 'float-rail' : mode
}

export function modeAllows(mode: ToolMode, place: Placement): boolean {
  if (mode === 'full') return true
  return place === 'left' || place === 'right' || (place === 'top' && mode === 'rail')
}

/** The nearest position at which a box lies inside the window, or begins at its corner. */
export function clampPos(
  x: number,
  y: number,
  width: number,
  height: number,
  windowWidth: number,
  windowHeight: number,
): { x: number; y: number } {
  const within = (at: number, room: number) => Math.max(0, Math.min(at, room))
  return { x: within(x, windowWidth - width), y: within(y, windowHeight - height) }
}

interface Sides {
  left: number
  right: number
}

/** The side of the drawing that a dropped panel docks on. */
export function dockSideAt(panel: Sides, area: Sides, snap = DOCK_SNAP): 'left' | 'right' | null {
  if (panel.left <= area.left + snap) return 'left'
  return panel.right >= area.right - snap ? 'right' : null
}
