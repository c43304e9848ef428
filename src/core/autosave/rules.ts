/** When a drawing's autosave copy is due, what a recovered one is called, and when a copy may go. */
import type { Session } from '../model/session.ts'

export * from './interval.ts'

const ID_LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789'

export function newAutosaveId(random: () => number = Math.random): string {
  const letters = Array.from({ length: 12 }, () => ID_LETTERS[Math.floor(random() * 36)])
  return `tab-${letters.join('')}`
}

/** Changes with every edit, undo and redo. */
export function sessionSignature(session: Pick<Session, 'topStep' | 'redoStack'>): string {
  return `${session.topStep}:${session.redoStack.length}`
}

export interface AutosavedTab {
  session: Pick<Session, 'dirty' | 'topStep' | 'redoStack'>
  /** A save of the drawing is running. */
  saving?: unknown
  /** The state of the last copy written. */
  autosavedSig?: string | null
}

/** The drawings with changes that neither their file nor their copy holds. */
export function dueTabs<Tab extends AutosavedTab>(
  tabs: readonly Tab[],
  busy: { has(tab: Tab): boolean },
): Tab[] {
  return tabs.filter(
    (tab) =>
      tab.session.dirty &&
      !tab.saving &&
      !busy.has(tab) &&
      tab.autosavedSig !== sessionSignature(tab.session),
  )
}

/** Copies are always DXF, whatever the drawing was. */
export function recoveredName(name: string): string {
  const own = (name || 'Drawing.dxf').replace(/^.*[/\\]/s, '')
  return `${own.replace(/\.(dxf|dwg)$/i, '')} (recovered).dxf`
}

export function recoveryFile(entry: { name: string }, bytes: Uint8Array) {
  return { path: null, name: recoveredName(entry.name), bytes }
}

/** Whether a closed drawing's copy may go. After a save that left changes, they may exist nowhere else. */
export function shouldDiscardAutosave(closing: {
  choice: 'clean' | 'save' | 'dont-save'
  dirtyAfter: boolean
}): boolean {
  return closing.choice === 'dont-save' || !closing.dirtyAfter
}
