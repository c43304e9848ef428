/** When a drawing's autosave copy is due, what a recovered one is called, and when a copy may go. */
import type { Session } from '../model/session.ts'

export * from './interval.ts'

const ID_LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789'

export function newAutosaveId(random: () => number = Math.random): string {
  const letters = Array.from({ length: 12 }, () => ID_LETTERS[Math.floor(random() * 36)])
  return `tab-${letters.join('')}`
}

type Journal = Pick<Session, 'dirty' | 'topStep' | 'redoStack'>

export interface AutosavedTab {
  session: Journal
  places?: { block: { session: Journal; key: string } | null }
  /** A save of the drawing is running. */
  saving?: unknown
  /** The state of the last copy written. */
  autosavedSig?: string | null
}

/**
 * Names the state of a drawing and of the block being edited in it, another one after every edit, undo and
 * redo; null when no change is unsaved.
 */
export function unsavedState({ session, places }: AutosavedTab): string | null {
  const block = places?.block
  const state = ({ topStep, redoStack }: Journal) => `${topStep}:${redoStack.length}`
  if (block?.session.dirty) return `${state(session)} ${state(block.session)} ${block.key}`
  return session.dirty ? state(session) : null
}

/** The drawings with changes that neither their file nor their copy holds. */
export function dueTabs<Tab extends AutosavedTab>(
  tabs: readonly Tab[],
  busy: { has(tab: Tab): boolean },
): Tab[] {
  return tabs.filter((tab) => {
    const state = unsavedState(tab)
    return state !== null && !tab.saving && !busy.has(tab) && tab.autosavedSig !== state
  })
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
