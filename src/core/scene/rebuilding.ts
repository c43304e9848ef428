/** When what is kept of a drawing's entities is cheaper to build again than to patch. */

/** Patches of so few cost nothing that could be felt. */
const FEWEST = 1000

/**
 * After `touched` entities were added, changed or erased, and their number went from `before` to `now`.
 * Measured, a patch takes twice as long for an entity as a build, and half as long to erase one.
 */
export function isCheaperAnew(touched: number, before: number, now: number): boolean {
  const erased = Math.max(0, before - now)
  return touched > FEWEST && 2 * (touched - erased) + erased / 2 >= now
}

/** Entities that take longer than a hand notices. */
export const LONG = 50_000

/** Whether bringing so many up to date is better done in steps. */
export function isLongPatch(touched: number, before: number, now: number): boolean {
  const erased = Math.max(0, before - now)
  return touched - erased / 2 > LONG || (now > LONG && isCheaperAnew(touched, before, now))
}
