/**
 * The open drawings: how they come in, and which one is in front. Openings wait for one another, and a
 * path is looked up again right before it is read, so that no file ever has two tabs.
 */
import type { FileVersion, OpenedFile } from '../../src/api/contract.ts'
import { newDocument } from '../../src/core/model/document.ts'
import type { Document } from '../../src/core/model/types.ts'
import { api } from '../bridge.ts'
import { counted } from '../dialogs/counted.ts'
import { answered, isAsking, progressToast, toast, toastAfter } from '../dialogs/kit.ts'
import { doneWriting, isWriting } from '../dialogs/typing.ts'
import type { App } from './app.ts'
import { createDocState, type DocState, type FileRecord, type Recovery } from './docState.ts'
import { OPEN_FILTERS, savePathIn } from './fileNames.ts'
import { openSavedSpace } from './layoutTabs.ts'
import { objectsRead } from './opening/conversion.ts'
import { tellFailure, tellLimitations } from './opening/outcome.ts'
import { prepareDrawing } from './opening/prepareDrawing.ts'
import type { LoadedDrawing, OpenError, PreparedView } from './opening/reading.ts'
import { showPlace } from './place.ts'
import { Queue } from './queue.ts'
import { savedViewBox } from './savedView.ts'
import { richerOriginal } from './saving/autosave.ts'
import { tellOutdated } from './saving/outdated.ts'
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
    const names = this.tabs.map(({ file }) => file.name)
    let number = names.filter((name) => /^Drawing\d+\.dxf$/.test(name)).length + 1
    while (names.includes(`Drawing${number}.dxf`)) number++
    return `Drawing${number}.dxf`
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
    // Whoever opens a drawing again may want to see what a colleague has done to it.
    await tellOutdated(tab)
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
      // First: what was there during a dialog also waits for the command that goes on from it.
      await answered()
      await doneWriting()
    } while (isAsking())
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
      const opened = await prepareDrawing(this.app, file, home).finally(() => vp.setBusy(false))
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
      await tellFailure(file.name, error as OpenError)
      return null
    }
    openSavedSpace(this.app)
    this.app.refreshStatus()
    const objects = objectsRead(tab.doc)
    toastAfter(`${file.name}: ${counted(objects, 'object', objects.toLocaleString())}`, 2500)
    unitsHint(this.app, tab)
    await tellLimitations(file.name, loaded)
    return tab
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
      tab.isBegunHere = !recoveredFrom.path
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
