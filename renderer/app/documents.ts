/**
 * The open drawings: how they come in, and which one is in front. Openings wait for one another, and a
 * path is looked up again right before it is read, so that no file ever has two tabs.
 */
import type { FileVersion, OpenedFile } from '../../src/api/contract.ts'
import { newDocument } from '../../src/core/model/document.ts'
import { codeOf } from '../../src/core/model/errors.ts'
import type { Document } from '../../src/core/model/types.ts'
import { api } from '../bridge.ts'
import { counted } from '../dialogs/counted.ts'
import {
  answered,
  type Child,
  el,
  isAsking,
  message,
  modal,
  progressToast,
  toast,
  toastAfter,
} from '../dialogs/kit.ts'
import { doneTyping, doneWriting, isWriting } from '../dialogs/typing.ts'
import type { App } from './app.ts'
import { createDocState, type DocState, type FileRecord, type Recovery } from './docState.ts'
import { OPEN_FILTERS, savePathIn } from './fileNames.ts'
import { openSavedSpace } from './layoutTabs.ts'
import { loadChosen } from './opening/chosen.ts'
import { objectsRead } from './opening/conversion.ts'
import { roomBeside } from './opening/memory.ts'
import {
  type LoadedDrawing,
  type OpenError,
  type PreparedView,
  prepareView,
} from './opening/reading.ts'
import { hasReferences, loadDrawingRefs, refNotes } from './opening/references.ts'
import { showPlace } from './place.ts'
import { Queue } from './queue.ts'
import { savedViewBox } from './savedView.ts'
import { richerOriginal } from './saving/autosave.ts'
import { fileVersionOf } from './saving/writing.ts'
import { findTabByPath, isBlankTab } from './tabs.ts'
import { unitsHint } from './unitsDialog.ts'

const MILLIMETRES = 4

export interface ShowOptions {
  /** Shows the whole drawing, whatever was seen of it before. */
  fit?: boolean
  /** The drawing's own saved view decides, when it is any good. */
  firstView?: boolean
}

export interface InstallOptions {
  /** An untouched new drawing in front makes room. */
  replaceBlank?: boolean
  prepared?: PreparedView | null
  firstView?: boolean
  recovery?: Recovery
}

export class Documents {
  readonly tabs: DocState[] = []
  active: DocState | null = null
  private readonly app: App
  readonly openings = new Queue()

  constructor(app: App) {
    this.app = app
  }

  newDrawing(): DocState {
    const doc = newDocument()
    doc.units = MILLIMETRES
    return this.installDoc(doc, { path: null, name: this.newName(), format: 'dxf' })
  }

  private newName(): string {
    if (!this.tabs.length) return 'Untitled.dxf'
    const numbered = this.tabs.filter(({ file }) => /^Drawing\d+\.dxf$/.test(file.name))
    return `Drawing${numbered.length + 1}.dxf`
  }

  async open(): Promise<void> {
    let files: OpenedFile[]
    try {
      const defaultPath = savePathIn(this.active?.file.path, '') || null
      files = await api.openFiles({ multiple: true, filters: OPEN_FILTERS, defaultPath })
    } catch (error) {
      toast(`Could not open: ${(error as Error).message}`)
      return
    }
    for (const file of files) await this.load(file)
  }

  /** Opens a drawing, or shows it when it is open; null when that failed or was cancelled. */
  load(file: OpenedFile, recovery?: Recovery): Promise<DocState | null> {
    return this.openings.run(() => this.show(file, recovery))
  }

  private async show(file: OpenedFile, recovery?: Recovery): Promise<DocState | null> {
    const version = await fileVersionOf(api, file.path)
    const tab = findTabByPath(this.tabs, file.path, version?.realPath)
    if (!tab) return this.read(file, version, recovery)
    await (tab === this.active ? answered() : this.turnOf(file.name))
    // The dialog may have been about saving and closing it.
    if (!this.tabs.includes(tab)) return this.show(file, recovery)
    if (tab !== this.active) this.switchTo(tab)
    return tab
  }

  /**
   * When a drawing that comes in by itself may take the front: not while a dialog asks about the one there, or
   * something is being typed for it.
   */
  async turnOf(name: string): Promise<void> {
    if (!isAsking() && !isWriting()) return answered()
    const notice = progressToast(`${name} is ready and will show when you are done here.`)
    const end = notice.stay()
    do {
      await doneWriting()
      await answered()
    } while (isWriting())
    end()
    notice.close()
  }

  private async read(
    file: OpenedFile,
    version: FileVersion | null,
    recovery?: Recovery,
  ): Promise<DocState | null> {
    const { vp } = this.app
    vp.setBusy(true)
    let tab: DocState
    let loaded: LoadedDrawing
    try {
      const home = file.path ?? recovery?.recoveredFrom.path ?? null
      const opened = await this.prepare(file, home).finally(() => vp.setBusy(false))
      loaded = opened.loaded
      const { doc, format, conversion } = loaded
      const { size, prepared } = opened
      const record: FileRecord = { path: file.path, name: file.name, format, size, read: version }
      const options = { replaceBlank: true, prepared, firstView: true, recovery }
      await this.turnOf(file.name)
      tab = this.installDoc(doc, record, options)
      const { incomplete } = doc.header
      tab.conversion = conversion
      tab.incomplete = incomplete ? { ...incomplete, path: file.path } : null
    } catch (error) {
      toast('', 1)
      await openingFailed(file.name, error as OpenError)
      return null
    }
    openSavedSpace(this.app)
    this.app.refreshStatus()
    const objects = objectsRead(tab.doc)
    toastAfter(`${file.name}: ${counted(objects, 'object', objects.toLocaleString())}`, 2500)
    unitsHint(this.app, tab)
    if (loaded.notes.length) {
      await modal('Opened with limitations', limitations(file.name, loaded))
    }
    return tab
  }

  /**
   * Reads a drawing and builds what showing it needs, with progress and a way to cancel. References count
   * from the folder of `home`.
   */
  private async prepare(file: OpenedFile, home: string | null) {
    const { name, bytes } = file
    const cancel = new AbortController()
    const { signal } = cancel
    const progress = progressToast('Reading…', () => cancel.abort())
    // The reader takes the bytes away.
    const size = bytes?.length
    const clock = conversionClock((text) => progress.text(text))
    let loaded: LoadedDrawing
    try {
      loaded = await loadChosen(api, file, {
        signal,
        willShow: true,
        room: roomBeside(this.tabs.map((tab) => tab.doc)),
        beforeLarge: () => this.app.autosave.keepCopies(),
        onProgress: (fraction) => progress.set(fraction),
        onStage: (stage) => (stage === 'convert' ? clock.start() : clock.stop()),
      })
    } finally {
      clock.stop()
    }
    loaded.notes.push(...(await this.loadReferences(loaded, name, home, cancel)))
    const building = progressToast('Preparing drawing…', () => cancel.abort())
    const prepared = await prepareView(loaded.doc, {
      signal,
      onProgress: (fraction) => building.set(fraction),
    })
    if (prepared.scene.cut) {
      loaded.notes.push(
        'Blocks that contain themselves, repeat more often than can be shown, or are clipped into too many pieces are drawn only in part.',
      )
    }
    return { loaded, size, prepared }
  }

  /** Loads what the drawing refers to and answers the notes on what is missing. */
  private async loadReferences(
    loaded: LoadedDrawing,
    name: string,
    home: string | null,
    cancel: AbortController,
  ): Promise<string[]> {
    if (!hasReferences(loaded)) return []
    progressToast(`Opening ${name} …`, () => cancel.abort())
    const unloaded = await loadDrawingRefs(api, loaded.doc, home, {
      signal: cancel.signal,
      beside: [loaded.doc, ...this.tabs.map((tab) => tab.doc)],
    })
    const { missingXrefs, heldXrefs, excessXrefs, missingImages, heldImages } = unloaded
    const { silentFiles, missingInnerXrefs, cutXrefs, unreadableXrefs, deepXrefs, undrawnXrefs } =
      unloaded
    return refNotes({
      xrefs: missingXrefs,
      innerXrefs: missingInnerXrefs,
      heldXrefs,
      excessXrefs,
      cutXrefs,
      unreadableXrefs,
      silentFiles,
      deepXrefs,
      undrawnXrefs,
      images: missingImages,
      heldImages,
    })
  }

  /** Makes a tab for a drawing and brings it to the front. */
  installDoc(
    doc: Document,
    file: FileRecord,
    { replaceBlank = false, prepared = null, firstView = false, recovery }: InstallOptions = {},
  ): DocState {
    const tab = createDocState(doc, file)
    if (prepared) tab.places.spaces.keepModel(prepared)
    if (recovery) {
      const { autosaveId, recoveredFrom, round = '' } = recovery
      Object.assign(tab, { autosaveId, recoveredFrom, original: richerOriginal(recoveredFrom) })
      // Nothing on disk holds this drawing, however much of it is undone.
      tab.session.markSaved(-1)
      this.app.markupPanel.useRound(tab, round)
    }
    const { active, tabs } = this
    if (replaceBlank && active && isBlankTab(active)) tabs.splice(tabs.indexOf(active), 1, tab)
    else tabs.push(tab)
    this.switchTo(tab, { fit: true, firstView })
    this.app.help.event('file:opened')
    return tab
  }

  switchTo(tab: DocState, { fit = false, firstView = false }: ShowOptions = {}): void {
    const initialView = firstView ? savedViewBox(tab.doc) : null
    showPlace(this.app, tab, tab.places.shown, { fit, initialView })
  }

  remove(tab: DocState): void {
    this.tabs.splice(this.tabs.indexOf(tab), 1)
  }
}

/** Shows how long a conversion has been running: nobody knows how far it is. */
function conversionClock(show: (text: string) => void) {
  let ticking: ReturnType<typeof setInterval> | undefined
  const stop = () => {
    if (ticking === undefined) return
    clearInterval(ticking)
    ticking = undefined
    show('Reading…')
  }
  const start = () => {
    const began = performance.now()
    const tick = () => {
      const seconds = Math.round((performance.now() - began) / 1000)
      const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
      const patience = seconds >= 30 ? ' (large drawings can take a few minutes)' : ''
      show(`Converting DWG… ${time}${patience}`)
    }
    tick()
    ticking = setInterval(tick, 1000)
  }
  return { start, stop }
}

function limitations(name: string, { notes, warnings }: LoadedDrawing): Child {
  return [
    el('p', { text: `${name} was opened, but:` }),
    el(
      'ul',
      null,
      notes.map((text) => el('li', { text })),
    ),
    warnings.length > 0 && converterMessages(warnings.join('\n')),
  ]
}

function converterMessages(text: string): Child {
  return el('details', null, el('summary', { text: 'Converter messages' }), el('pre', { text }))
}

async function openingFailed(name: string, error: OpenError | Error): Promise<void> {
  if (codeOf(error) === 'CANCELLED') {
    toast(`Opening ${name} was cancelled.`, 2500)
    return
  }
  await doneTyping()
  if (!('odaHint' in error && error.odaHint)) {
    await message('Cannot open this file', `${name}: ${error.message}`)
    return
  }
  const [, text, log] = /^(.*?)(?: \[(.*)\])?$/s.exec(error.message) as RegExpExecArray
  const body = [el('p', { text: `${name}: ${text}` }), log ? converterMessages(log) : null]
  const wantsConverter = await modal('Cannot open this file', body, [
    { label: 'Open download page', value: true, primary: true },
    { label: 'OK', value: false },
  ])
  if (wantsConverter) await api.openOdaDownload?.().catch(() => {})
}
