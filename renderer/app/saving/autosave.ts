/**
 * Keeps a copy of every drawing with unsaved changes in the host's store, and offers the copies that an
 * earlier run left behind.
 *
 * A copy is written in slices, from the drawing as it was when that began: who draws without a pause gets
 * copies, too. A removal first ends the write of the same copy, which could otherwise bring it back.
 */
import type { Api, AutosaveEntry } from '../../../src/api/contract.ts'
import {
  AUTOSAVE_DEFAULT,
  AUTOSAVE_KEY,
  autosaveMinutesFrom,
} from '../../../src/core/autosave/interval.ts'
import {
  dueTabs,
  newAutosaveId,
  recoveryFile,
  unsavedState,
  withDraft,
} from '../../../src/core/autosave/rules.ts'
import { withBlockEdit } from '../../../src/core/blocks/blockEditor.ts'
import { codeOf } from '../../../src/core/model/errors.ts'
import { snapshotOf } from '../../../src/core/model/snapshot.ts'
import { api } from '../../bridge.ts'
import { el, modal, toast } from '../../dialogs/kit.ts'
import { doneTyping } from '../../dialogs/typing.ts'
import type { DocState, Recovery } from '../docState.ts'
import { copyName, extOf, lastPart } from '../fileNames.ts'
import { shownSpace } from '../layoutTabs.ts'
import { readSetting, storeSetting } from '../settings.ts'
import { fileRow } from './fileRows.ts'
import { droppedBySave, dxfBytesAsync } from './writing.ts'

/** What autosave needs of the window. */
export interface AutosaveHost {
  readonly tabs: readonly DocState[]
  /** Opens a copy; null when it could not be opened. */
  openFromFile(
    file: { path: null; name: string; bytes: Uint8Array },
    recovery: Recovery,
  ): Promise<DocState | null>
  /** Knows the review round of each drawing, empty when it has none yet. */
  readonly markupPanel: { tabRound(tab: DocState): string }
  /** Adds a message to the command history. */
  log(text: string): void
}

interface Write {
  cancel: AbortController
  ended: Promise<boolean>
}

class Autosave {
  /** Whether there is a store to write to. */
  readonly enabled: boolean
  /** Settles once the stored interval is in force. */
  readonly ready: Promise<void>
  private readonly app: AutosaveHost
  private interval = AUTOSAVE_DEFAULT
  private timer: ReturnType<typeof setInterval> | undefined
  private stopped = false
  /** The user knows that copies can't be written. */
  private failureTold = false
  private readonly writes = new Map<DocState, Write>()
  private readonly removals = new Set<DocState>()

  constructor(app: AutosaveHost) {
    this.app = app
    this.enabled = Boolean(api.autosaveWrite)
    this.ready = this.enabled ? this.readInterval() : Promise.resolve()
  }

  get minutes(): number {
    return this.interval
  }

  private async readInterval(): Promise<void> {
    this.setMinutes(await readSetting(AUTOSAVE_KEY), false)
  }

  setMinutes(minutes: unknown, save = true): void {
    this.interval = autosaveMinutesFrom(minutes)
    clearInterval(this.timer)
    if (this.enabled && !this.stopped && this.interval > 0) {
      this.timer = setInterval(() => void this.now(), this.interval * 60_000)
    }
    if (save) storeSetting(AUTOSAVE_KEY, this.interval)
  }

  /** Writes the copies that are due, one after another, removes those of no use, and gives how many were written. */
  async now(givenUp?: AbortSignal): Promise<number> {
    if (!this.enabled || this.stopped) return 0
    const busy = { has: (tab: DocState) => this.writes.has(tab) || this.removals.has(tab) }
    let written = 0
    for (const tab of dueTabs(this.app.tabs, busy)) {
      if (this.stopped || givenUp?.aborted) break
      if (!busy.has(tab) && (await this.write(tab, givenUp))) written++
    }
    // After a crash, the copy of what was taken back would be offered as the last state.
    for (const tab of [...this.app.tabs]) {
      if (tab.autosavedSig && unsavedState(tab) === null) await this.discard(tab)
    }
    return written
  }

  /** The same in a rest of the hand, until that goes on. */
  async inRest(goesOn: AbortSignal): Promise<void> {
    if (this.interval) await this.now(goesOn)
  }

  /**
   * Copies all that is unsaved before something that the window may not outlast. A save that runs is no
   * reason to wait: it may stand at its dialog, and it removes the copy when it is done.
   */
  async keepCopies(): Promise<void> {
    for (const tab of [...this.app.tabs]) {
      if (this.stopped || this.removals.has(tab) || unsavedState(tab) === null) continue
      await this.keepCopy(tab)
    }
  }

  /**
   * Makes sure that the store holds a drawing just as it is now, for edits that are about to exist nowhere
   * else. False when it doesn't: autosave is off, or the copy could not be written.
   */
  async keepCopy(tab: DocState): Promise<boolean> {
    if (!this.enabled || !this.interval) return false
    while (this.writes.has(tab)) await this.writes.get(tab)?.ended
    // Removed meanwhile: nobody would remove it again.
    if (this.stopped || this.removals.has(tab)) return false
    return tab.autosavedSig === unsavedState(tab) || this.write(tab)
  }

  /** Removes a drawing's copy: it was saved, or its changes are not wanted. */
  async discard(tab: DocState | null | undefined): Promise<void> {
    if (!this.enabled || !tab) return
    this.removals.add(tab)
    try {
      const write = this.writes.get(tab)
      write?.cancel.abort()
      await write?.ended
      if (!tab.autosaveId) return
      tab.autosavedSig = null
      await this.remove(tab.autosaveId)
    } finally {
      this.removals.delete(tab)
    }
  }

  /** No more copies from now on. */
  stop(): void {
    this.stopped = true
    clearInterval(this.timer)
  }

  private write(tab: DocState, givenUp?: AbortSignal): Promise<boolean> {
    const cancel = new AbortController()
    givenUp?.addEventListener('abort', () => cancel.abort())
    const ended = this.writeCopy(tab, cancel.signal)
      .catch((error) => {
        if (codeOf(error) !== 'CANCELLED') this.tellFailure(tab, (error as Error).message)
        return false
      })
      .finally(() => this.writes.delete(tab))
    this.writes.set(tab, { cancel, ended })
    return ended
  }

  /** Once, until a copy is written again. */
  private tellFailure({ file }: DocState, why: string): void {
    console.warn(`autosave failed: ${why}`)
    if (this.failureTold) return
    this.failureTold = true
    const reason = /ENOSPC|EDQUOT|system error -(122|69)/.test(why) ? 'the disk is full' : why
    const text = `No autosave copy of ${file.name} could be written (${reason}). Until that works again, only what you save yourself is safe.`
    toast(text, 15000)
    this.app.log(text)
  }

  private async writeCopy(tab: DocState, signal: AbortSignal): Promise<boolean> {
    const signature = unsavedState(tab)
    const { block } = tab.places
    const isInBlock = block && (block.session.dirty || block.session.draft?.())
    const doc = isInBlock ? withBlockEdit(tab.doc, block.edit) : tab.doc
    const snapshot = snapshotOf(withDraft(doc, block?.session ?? tab.session))
    snapshot.doc.header.currentLayer = tab.state.layer
    const bytes = await dxfBytesAsync(snapshot.doc, { space: shownSpace(tab) }, { signal })
    const isWanted =
      !signal.aborted &&
      this.app.tabs.includes(tab) &&
      signature !== null &&
      unsavedState(tab) !== null
    if (!isWanted || !snapshot.isIntact()) return false

    tab.autosaveId ??= newAutosaveId()
    const { path, name, read } = tab.recoveredFrom ?? tab.file
    await api.autosaveWrite?.(tab.autosaveId, bytes, {
      originalPath: path,
      name: isLessThanFile(tab) ? copyName(name) : name,
      format: tab.file.format,
      read,
      round: this.app.markupPanel.tabRound(tab),
    })
    this.failureTold = false
    if (unsavedState(tab) === null) {
      tab.autosavedSig = null
      await this.remove(tab.autosaveId)
      return false
    }
    tab.autosavedSig = signature
    return unsavedState(tab) === signature
  }

  private async remove(id: string): Promise<void> {
    await api.autosaveDiscard?.(id).catch(() => {})
  }

  /** Offers the copies that an earlier run left behind. */
  async recover(): Promise<void> {
    if (!this.enabled) return
    const entries = (await api.autosaveList?.().catch(() => [])) ?? []
    if (!entries.length) return
    await doneTyping()
    const choice = await askToRecover(entries)
    for (const entry of entries) {
      if (choice === 'discard') await this.remove(entry.id)
      else if (choice === 'recover') await this.recoverEntry(entry)
    }
  }

  private async recoverEntry(entry: AutosaveEntry): Promise<void> {
    let bytes: Uint8Array
    try {
      bytes = await (api as Required<Api>).autosaveRead(entry.id)
    } catch (error) {
      toast(`Could not recover ${entry.name}: ${(error as Error).message}`, 5000)
      return
    }
    const { id, originalPath, name, read, round, fileSavedAt } = entry
    const isOutdated = fileSavedAt !== undefined
    await this.app.openFromFile(
      { ...recoveryFile(entry, bytes), path: null },
      { autosaveId: id, recoveredFrom: { path: originalPath, name, read, isOutdated }, round },
    )
  }
}

/**
 * Whether the file has something that a copy of the drawing can't hold. A recovered drawing knows nothing of
 * that any more, so it must not be offered the name of the file.
 */
function isLessThanFile({ doc, file, incomplete, original }: DocState): boolean {
  const { path, format } = file
  if (path === null || original?.path !== path) return false
  return incomplete?.path === path || (format === 'dxf' && droppedBySave(doc, 'dxf').length > 0)
}

/** The file behind a recovered copy, when it may hold more than that: its name tells, and a copy is never a DWG. */
export function richerOriginal({ path, name }: Recovery['recoveredFrom']): DocState['original'] {
  const isRicher = path && (extOf(path) === 'dwg' || name !== lastPart(path))
  return isRicher ? { path, isOfCopy: true } : null
}

export function initAutosave(app: AutosaveHost): Autosave {
  return new Autosave(app)
}

function askToRecover(entries: readonly AutosaveEntry[]): Promise<'recover' | 'discard' | null> {
  const rows = entries.map(({ name, originalPath, savedAt, fileSavedAt }) =>
    fileRow(
      name,
      originalPath ?? 'Never saved',
      `Autosaved ${localTime(savedAt)}`,
      ...(fileSavedAt ? [`The file itself was last saved ${localTime(fileSavedAt)}`] : []),
    ),
  )
  return modal<'recover' | 'discard' | null>(
    'Recover unsaved drawings',
    [
      el('p', {
        text: 'These drawings had unsaved changes when the program last closed. Recover them?',
      }),
      el('ul', { class: 'file-rows' }, rows),
      el('p', { text: 'Later keeps the copies and asks again at the next start.' }),
    ],
    [
      { label: 'Recover', value: 'recover', primary: true },
      { label: 'Discard', value: 'discard' },
      { label: 'Later', value: null },
    ],
  )
}

function localTime(time: string | null): string {
  const date = new Date(time ?? '')
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString()
}
