/** When a drawing's autosave copy is due, what a recovered one is called, and when a copy may go. */
import type { Session } from '../model/session.ts'
import type { Document, Entity } from '../model/types.ts'

const ID_LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789'

export function newAutosaveId(random: () => number = Math.random): string {
  const letters = Array.from({ length: 12 }, () => ID_LETTERS[Math.floor(random() * 36)])
  return `tab-${letters.join('')}`
}

type Journal = Pick<Session, 'dirty' | 'topStep' | 'redoStack' | 'draft'>

export interface AutosavedTab {
  session: Journal
  places?: { block: { session: Journal; key: string } | null }
  /** The state of the last copy written. */
  autosavedSig?: string | null
}

/**
 * Names the state of a drawing and of the block being edited in it, another one after every edit, undo and
 * redo, and after every change to what is being written; null when no change is unsaved.
 */
export function unsavedState({ session, places }: AutosavedTab): string | null {
  const block = places?.block
  const own = journalState(session)
  const inBlock = block && journalState(block.session)
  if (inBlock?.isUnsaved) return `${own.name} ${inBlock.name} ${block?.key}`
  return own.isUnsaved ? own.name : null
}

function journalState({ topStep, redoStack, dirty, draft }: Journal) {
  const written = draft?.()
  const name = `${topStep}:${redoStack.length}`
  return { isUnsaved: dirty || !!written, name: written ? `${name} ${written.state}` : name }
}

/** A drawing, or the working copy of a block in it, with what is being written there. */
export function withDraft(drawing: Document, { doc, draft }: Pick<Session, 'doc' | 'draft'>) {
  const entity = draft?.()?.entity
  if (!entity) return drawing
  const shown = doc.entities
  const entities = shown.some(({ id }) => id === entity.id)
    ? shown.map((other) => (other.id === entity.id ? entity : other))
    : [...shown, entity]
  const put = <Space extends { entities: Entity[] }>(space: Space): Space =>
    space.entities === shown ? { ...space, entities } : space
  const blocks = new Map(Array.from(drawing.blocks, ([name, block]) => [name, put(block)]))
  const layouts = drawing.layouts?.map(put)
  return { ...put(drawing), blocks, ...(layouts && { layouts }) }
}

/**
 * The drawings with changes that neither their file nor their copy holds. A save that runs is no reason to
 * wait: it may stand at a dialog, or at a drive that doesn't answer.
 */
export function dueTabs<Tab extends AutosavedTab>(
  tabs: readonly Tab[],
  busy: { has(tab: Tab): boolean },
): Tab[] {
  return tabs.filter((tab) => {
    const state = unsavedState(tab)
    return state !== null && !busy.has(tab) && tab.autosavedSig !== state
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
