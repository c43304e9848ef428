import type { Session } from '../model/session.ts'

/** Makes the top `n` undo steps one. A drawing that was saved on one of them reads as changed then. */
export function mergeTopSteps(session: Session, n: number, label: string): boolean {
  if (n < 2) return false
  const { savedStep } = session
  const merged = session.merge(n, label)
  session.savedStep = savedStep
  return merged !== null
}
