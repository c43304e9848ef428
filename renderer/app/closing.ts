/**
 * What becomes of a drawing's changes: the one place that decides whether a drawing may go.
 *
 *                     edit, undo, redo
 *        ┌────────┐ ───────────────────▶ ┌─────────┐ ◀── recovered from an autosave copy
 *        │ SAVED  │                      │ CHANGED │     (no state of it counts as saved)
 *        └────────┘ ◀── back to the ──── └─────────┘
 *          ▲    │       saved state        │  ▲  │
 *          │    │                     save │  │  │ close
 *          │    │                          ▼  │  ▼
 *          │    │       failed, cancelled, ┌──┴─────┐  Save   ┌────────┐
 *          │    │ close edited meanwhile ◀ │ SAVING │ ◀────── │ ASKING │ ──▶ Cancel: CHANGED
 *          │    │                          └────────┘         └────────┘
 *          │    │                              │                   │ Don't save
 *          └────┼───────── written ────────────┘                   │
 *               ▼                                                  ▼
 *        ┌──────────────────────────────────────────────────────────────┐
 *        │ CLOSED: the autosave copy goes first, unless it is all that  │
 *        │ holds changes which the written file lacks                   │
 *        └──────────────────────────────────────────────────────────────┘
 *
 * - A save is of the state that was there when it began. What is drawn meanwhile stays a change.
 * - Every decision is about one state of one drawing. When the drawing has changed since, whichever tab
 *   is in front by then, it is asked about again.
 * - Closing waits for a running save of the drawing before it asks.
 */
import { shouldDiscardAutosave } from '../../src/core/autosave/rules.ts'
import { api } from '../bridge.ts'
import { answered, type DialogButton, el, isAsking, message, modal, toast } from '../dialogs/kit.ts'
import type { App } from './app.ts'
import type { DocState } from './docState.ts'
import type { SettleReason } from './host.ts'
import { hasChanges } from './place.ts'
import { guardedSave, saveTab } from './saving/saving.ts'
import { indexAfterClose } from './tabs.ts'

/** How a drawing's changes were dealt with. */
export type Settled = 'clean' | 'save' | 'dont-save'

/** Asks about unsaved changes; null when the user wants to go on working. */
export async function confirmDiscard(
  app: App,
  tab: DocState,
  why: SettleReason = 'close',
): Promise<Settled | null> {
  if (tab.saving) {
    toast('Still saving…', 2000)
    await tab.saving.ended
  }
  if (tab === app.active) app.handOver('save')
  if (!(await app.maySettle(tab, why))) return null
  if (!tab.session.dirty) return 'clean'
  // Who goes on working goes on with the dialog that was open, about the drawing in front.
  if (tab !== app.active && !isAsking()) app.switchTo(tab)
  const buttons: DialogButton<'save' | 'dont-save' | null>[] = [
    { label: 'Save', value: 'save', primary: true },
    { label: "Don't save", value: 'dont-save' },
    { label: 'Cancel', value: null },
  ]
  const body = el('p', { text: `Save changes to ${tab.file.name}?` })
  const choice = await modal('Unsaved changes', body, buttons)
  if (choice !== 'save') return choice
  return (await guardedSave(app, saveTab, tab, why === 'quit')) ? 'save' : null
}

/** Asks until the answer is about the drawing as it is now. */
async function settle(app: App, tab: DocState, why: SettleReason): Promise<Settled | null> {
  for (;;) {
    const choice = await confirmDiscard(app, tab, why)
    if (choice !== 'save' || !tab.session.dirty) return choice
    // The written file lacks something, and the user knows. Then the copy must have it.
    if (tab.session.topStep === tab.acceptedStep) return (await hasCopy(app, tab)) ? choice : null
  }
}

async function hasCopy(app: App, tab: DocState): Promise<boolean> {
  if (await app.autosave.keepCopy(tab)) return true
  await message(
    'The drawing stays open',
    `The saved DWG lacks parts of ${tab.file.name}, and no other copy of it could be kept. Save it as DXF, or close it without saving.`,
  )
  return false
}

/** False when the drawing stays open. */
export async function closeTab(app: App, tab: DocState): Promise<boolean> {
  // Asked for twice while it was being saved.
  if (!app.tabs.includes(tab)) return true
  let decided: number
  do {
    const choice = await settle(app, tab, 'close')
    if (!choice) return false
    decided = tab.session.topStep
    // Opened during a long save, a dialog may still change the drawing.
    if (tab === app.active && isAsking()) await answered()
    if (shouldDiscardAutosave({ choice, dirtyAfter: tab.session.dirty })) {
      await app.autosave.discard(tab)
    }
  } while (tab.session.topStep !== decided)

  const { tabs, active } = app
  const place = tabs.indexOf(tab)
  if (place < 0) return true
  const next = indexAfterClose(tabs.length, place, active ? tabs.indexOf(active) : -1)
  app.documents.remove(tab)
  if (next < 0) app.newDrawing()
  else if (tab === active) app.switchTo(tabs[next])
  else app.updateTitle()
  return true
}

/** Whether closing the window now would lose something, or leave a copy that nobody needs any more. */
export function holdsWindow(tabs: readonly DocState[]): boolean {
  return tabs.some((tab) => hasChanges(tab) || tab.saving || tab.autosavedSig)
}

/** Settles every drawing, then closes the window; false when it stays open. */
export async function closeAll(app: App): Promise<boolean> {
  // What isn't a change yet would not be asked about.
  app.handOver('save')
  const settled = new Map<DocState, { choice: Settled; step: number }>()
  const isOpenQuestion = (tab: DocState) =>
    tab.saving || (hasChanges(tab) && settled.get(tab)?.step !== tab.session.topStep)
  for (;;) {
    const tab = app.tabs.find(isOpenQuestion)
    if (!tab) break
    const choice = await settle(app, tab, 'quit')
    if (!choice) return false
    settled.set(tab, { choice, step: tab.session.topStep })
  }

  // Nothing can be changed any more while the copies go.
  app.closeConfirmed = true
  document.body.inert = true
  app.autosave.stop()
  for (const tab of app.tabs) {
    const choice = settled.get(tab)?.choice ?? 'clean'
    if (shouldDiscardAutosave({ choice, dirtyAfter: tab.session.dirty })) {
      await app.autosave.discard(tab)
    }
  }
  if (await api.closeWindow().catch(() => false)) return true
  document.body.inert = false
  app.closeConfirmed = false
  return false
}
