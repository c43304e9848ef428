/**
 * The drafting grid: evenly spaced lines or dots behind the drawing, on the screen only. It coarsens as
 * one zooms out, each coarser grid falling on the major lines of the finer one.
 */
import type { DisplayView, Point } from '../../model/types.ts'
import { turnedFrame, turnedView } from '../displayView.ts'
import type { DrawingContext } from './drawingContext.ts'

export type GridStyle = 'lines' | 'dots'

export interface GridSettings {
  spacing: number
  /** Grid lines for each major line; 1 for no major lines. */
  major: number
  style?: GridStyle
}

export interface GridPosition {
  v: number
  major: boolean
}

interface GridLayout {
  step: number
  xs: GridPosition[]
  ys: GridPosition[]
}

export const GRID_STYLES: readonly GridStyle[] = ['lines', 'dots']

export const GRID_DEFAULTS = {
  on: false,
  spacing: 10,
  major: 5,
  style: 'lines' as GridStyle,
  /** On layouts, in paper millimetres. */
  paperSpacing: 10,
  snap: false,
}

/** Lines closer together than this many pixels make the grid coarser. */
const GRID_MIN_PX = 8
/** Most lines or dots at a time. */
const GRID_MAX = 10000
const MOST_TRIES = 64

/** The value when it is a usable spacing, else null. */
export function cleanSpacing(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : null
}

export function cleanMajor(value: unknown): number | null {
  const isUsable = Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 100
  return isUsable ? (value as number) : null
}

export function cleanStyle(value: unknown): GridStyle | null {
  return GRID_STYLES.find((style) => style === value) ?? null
}

/** The spacing drawn at this zoom; null when no grid can be drawn. */
export function gridStep(
  spacing: number,
  major: number,
  view: DisplayView,
  style: GridStyle = 'lines',
  max = GRID_MAX,
): { step: number; major: number } | null {
  const { zoom, width, height } = view
  if (!(spacing > 0 && zoom > 0 && width > 0 && height > 0)) return null
  const factor = major >= 2 ? major : 10
  let step = spacing
  for (let attempt = 0; attempt < MOST_TRIES; attempt++, step *= factor) {
    const px = step * zoom
    const nx = Math.floor(width / px) + 2
    const ny = Math.floor(height / px) + 2
    const marks = style === 'dots' ? nx * ny : nx + ny
    if (px >= GRID_MIN_PX && marks <= max) {
      return { step, major: Math.max(1, Math.trunc(major) || 1) }
    }
  }
  return null
}

/** The grid positions from `lo` to `hi`, counted from the world's origin. */
export function axisPositions(lo: number, hi: number, step: number, major: number): GridPosition[] {
  const first = Math.ceil(lo / step)
  const count = Math.floor(hi / step) - first + 1
  // So far out that neighbouring positions can't be told apart, there is no grid.
  if (!(Math.abs(first) + count <= Number.MAX_SAFE_INTEGER)) return []
  const positions: GridPosition[] = []
  for (let n = 0; n < count; n++) {
    const i = first + n
    positions.push({ v: i * step + 0, major: major > 1 && i % major === 0 })
  }
  return positions
}

function gridLayout(
  view: DisplayView,
  { spacing, major, style }: GridSettings,
  max = GRID_MAX,
): GridLayout | null {
  const found = gridStep(spacing, major, view, style, max)
  if (!found) return null
  const hw = view.width / (2 * view.zoom)
  const hh = view.height / (2 * view.zoom)
  return {
    step: found.step,
    xs: axisPositions(view.cx - hw, view.cx + hw, found.step, found.major),
    ys: axisPositions(view.cy - hh, view.cy + hh, found.step, found.major),
  }
}

const ON_DARK = {
  minor: 'rgba(255,255,255,0.055)',
  major: 'rgba(255,255,255,0.12)',
  dot: 'rgba(255,255,255,0.22)',
  majorDot: 'rgba(255,255,255,0.38)',
}
const ON_LIGHT: typeof ON_DARK = {
  minor: 'rgba(0,0,0,0.05)',
  major: 'rgba(0,0,0,0.11)',
  dot: 'rgba(0,0,0,0.2)',
  majorDot: 'rgba(0,0,0,0.34)',
}

function gridColours(isDark: boolean): typeof ON_DARK {
  return isDark ? ON_DARK : ON_LIGHT
}

/** Draws the grid on a canvas that maps screen pixels; tells how many lines or dots that took. */
export function drawGrid(
  canvas: DrawingContext,
  view: DisplayView,
  settings: GridSettings,
  isDark: boolean,
): number {
  const upright = turnedView(view)
  const layout = gridLayout(upright, settings)
  if (!layout) return 0
  const { cx, cy, zoom, width, height } = upright
  // On the centres of pixels, so that thin lines are crisp.
  const xs = layout.xs.map(({ v, major }) => ({
    at: Math.round((v - cx) * zoom + width / 2) + 0.5,
    major,
  }))
  const ys = layout.ys.map(({ v, major }) => ({
    at: Math.round(height / 2 - (v - cy) * zoom) + 0.5,
    major,
  }))
  const colours = gridColours(isDark)
  const isDots = settings.style === 'dots'

  canvas.save()
  turnedFrame(canvas, view)
  canvas.lineWidth = 1
  canvas.setLineDash([])
  for (const major of [false, true]) {
    canvas.beginPath()
    if (isDots) {
      for (const x of xs) {
        for (const y of ys) {
          if ((x.major && y.major) === major) canvas.rect(x.at - 1.5, y.at - 1.5, 2, 2)
        }
      }
      canvas.fillStyle = major ? colours.majorDot : colours.dot
      canvas.fill()
    } else {
      for (const x of xs) {
        if (x.major !== major) continue
        canvas.moveTo(x.at, 0)
        canvas.lineTo(x.at, height)
      }
      for (const y of ys) {
        if (y.major !== major) continue
        canvas.moveTo(0, y.at)
        canvas.lineTo(width, y.at)
      }
      canvas.strokeStyle = major ? colours.major : colours.minor
      canvas.stroke()
    }
  }
  canvas.restore()
  return isDots ? xs.length * ys.length : xs.length + ys.length
}

/** The nearest grid point: of the spacing that is set, not of the coarser one on screen. */
export function snapToGrid(p: Point, spacing: number): Point {
  const x = Math.round(p.x / spacing) * spacing + 0
  const y = Math.round(p.y / spacing) * spacing + 0
  const isOnGrid = spacing > 0 && Number.isFinite(x) && Number.isFinite(y)
  return isOnGrid ? { x, y } : { x: p.x, y: p.y }
}
