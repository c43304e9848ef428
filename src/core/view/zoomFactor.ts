/** How far one turn of the wheel zooms, as the user sets it. */
export const ZOOMFACTOR_MIN = 3
export const ZOOMFACTOR_MAX = 100
export const ZOOMFACTOR_DEFAULT = 60

export function parseZoomFactor(value: unknown): number | null {
  if (typeof value !== 'number' && typeof value !== 'string') return null
  if (typeof value === 'string' && !value.trim()) return null
  const factor = Number(value)
  const isValid = Number.isInteger(factor) && factor >= ZOOMFACTOR_MIN && factor <= ZOOMFACTOR_MAX
  return isValid ? factor : null
}
