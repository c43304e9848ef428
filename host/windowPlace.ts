/** Where the window opens: where it was, as long as a display still shows that place. */
import type { Bounds } from './shell/shell.ts'

export const DEFAULT_SIZE = { width: 1400, height: 900 }
export const MINIMUM_SIZE = { width: 640, height: 480 }

/** The remembered bounds when at least a grip of the title bar is within reach, else null. */
export function visibleBounds(remembered: unknown, workAreas: Bounds[]): Bounds | null {
  const bounds = asBounds(remembered)
  if (!bounds) return null
  const { x, y, width, height } = bounds
  const isReachable = workAreas.some(
    (area) =>
      x < area.x + area.width - 50 &&
      x + width > area.x + 50 &&
      y >= area.y - 10 &&
      y < area.y + area.height - 50,
  )
  if (!isReachable) return null
  return {
    x,
    y,
    width: Math.max(width, MINIMUM_SIZE.width),
    height: Math.max(height, MINIMUM_SIZE.height),
  }
}

export function asBounds(value: unknown): Bounds | null {
  const { x, y, width, height } = (value ?? {}) as Partial<Bounds>
  const isWhole = [x, y, width, height].every((part) => Number.isFinite(part))
  return isWhole ? ({ x, y, width, height } as Bounds) : null
}
