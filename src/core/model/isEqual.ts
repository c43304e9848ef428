/**
 * Whether two pieces of drawing data say the same. Their ids and the order of their fields say nothing, nor do
 * the last digits of a number, which a save can change.
 */
export function isEqual(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (typeof one === 'number' && typeof other === 'number') {
    return Math.abs(one - other) <= 1e-9 * Math.max(1, Math.abs(one), Math.abs(other))
  }
  if (typeof one !== 'object' || typeof other !== 'object' || !one || !other) return false
  const fields = (value: object) => value as Record<string, unknown>
  for (const key of new Set([...Object.keys(one), ...Object.keys(other)])) {
    if (key !== 'id' && !isEqual(fields(one)[key], fields(other)[key])) return false
  }
  return true
}
