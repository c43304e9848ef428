/** The side panel's settings, and how wide it may be in this window. */
import { SIDE_W_MIN } from '../../src/core/settings/sidePanel.ts'

/** Whole pixels, and never more than half of the window. */
export function sideWidthClamp(width: number, windowWidth: number): number {
  const widest = Math.max(SIDE_W_MIN, windowWidth / 2)
  return Math.round(Math.min(Math.max(width, SIDE_W_MIN), widest))
}
