/**
 * The controller of the drawing window: one for each page. It starts everything the window is made of,
 * and is what tools and panels ask for the rest.
 */
import type { OpenedFile } from '../../src/api/contract.ts'
import { CommandHistory } from '../../src/core/commandLine/history.ts'
import { dropLostDimStyle } from '../../src/core/dimension/current.ts'
import { eraseEntities } from '../../src/core/edit/editCommands.ts'
import { getLayer } from '../../src/core/model/document.ts'
import { nameKey } from '../../src/core/model/names.ts'
import type { UndoStep } from '../../src/core/model/session.ts'
import type { Document } from '../../src/core/model/types.ts'
import { LONG } from '../../src/core/scene/rebuilding.ts'
import { ViewHistory } from '../../src/core/view/viewHistory.ts'
import { api } from '../bridge.ts'
import { buildMenuBar } from '../chrome/menuBar.ts'
import { appMenus } from '../chrome/menus.ts'
import {
  initStatusBar,
  type SettingSwitch,
  showTheme,
  storeTheme,
  type Theme,
  toggle,
} from '../chrome/statusBar.ts'
import { ToolPanel } from '../chrome/tools/toolPanel.ts'
import { initZoomButtons } from '../chrome/zoomButtons.ts'
import { compareCommands } from '../compare/commands.ts'
import { ComparePanel } from '../compare/comparePanel.ts'
import { dialogCommands } from '../dialogs/commands.ts'
import { loadSavedPatterns } from '../dialogs/definitions/hatchPatterns.ts'
import { FindPanel } from '../dialogs/finding/findPanel.ts'
import { selectAll } from '../dialogs/finding/quickSelect.ts'
import { closePopUp, goingOn, listDialog, textDialog, toast, toastAfter } from '../dialogs/kit.ts'
import { helpCommands, initHelpAdapter } from '../help/appHelp.ts'
import { layoutCommands } from '../layouts/layoutActions.ts'
import { initMspace } from '../layouts/mspace.ts'
import { viewCommands } from '../layouts/namedViews.ts'
import { initVpScale, zoomPaperScale } from '../layouts/vpScale.ts'
import { markupCommands } from '../markups/commands.ts'
import { MarkupPanel } from '../markups/panel.ts'
import { LayerCombo } from '../panels/layerCombo.ts'
import { initPanels } from '../panels/panels.ts'
import { SidePanel } from '../panels/sidePanel.ts'
import { plotCommands } from '../plot/commands.ts'
import { followReferences, referenceCommands } from '../references/commands.ts'
import { SymbolPalette } from '../symbols/palette.ts'
import { SymbolsPanel, symbolsPanelCommands } from '../symbols/panel.ts'
import { clipboardCommands, keepObjectsOutOfFields } from '../tools/clipboard.ts'
import { initDrafting } from '../tools/draftingSettings.ts'
import { initMeasureResults } from '../tools/measure/results.ts'
import { createTools } from '../tools/registry.ts'
import { followChange, passOn } from '../viewport/staysSelected.ts'
import { keepViewportSettings } from '../viewport/storedSettings.ts'
import { Viewport } from '../viewport/viewport.ts'
import { blockEditorCommands, initBlockEditor } from './blockEditor.ts'
import { closeAll, closeTab, confirmDiscard, holdsWindow } from './closing.ts'
import { CommandStarts } from './commandStarts.ts'
import { bindCommandBox, isIdle, submit, takeLine } from './commands/commandLine.ts'
import { appCommands, toolCommands } from './commands/commands.ts'
import { keepUndoInField } from './commands/fieldUndo.ts'
import { HistoryView } from './commands/history.ts'
import { bindKeys } from './commands/keys.ts'
import { layerCommands } from './commands/layerCommands.ts'
import { Commands } from './commands/registry.ts'
import type { DocState, FileRecord, Recovery } from './docState.ts'
import { Documents, type InstallOptions, type ShowOptions } from './documents.ts'
import { bindDoubleClick } from './doubleClick.ts'
import { bindDrop } from './fileDrop.ts'
import { HeldInput } from './heldInput.ts'
import type { AppHost, SettleReason, ToolContract } from './host.ts'
import { changedElsewhere, initSpaces } from './layoutTabs.ts'
import { LongEdits, showBuilding } from './longEdits.ts'
import { ObjectDefaults } from './objectDefaults.ts'
import { converterLog } from './opening/converterLog.ts'
import { type HandOver, hasChanges } from './place.ts'
import { Queue } from './queue.ts'
import { initAutosave } from './saving/autosave.ts'
import { inRests } from './saving/rests.ts'
import { guardedSave, saveBytes, saveTab, saveTabAs } from './saving/saving.ts'
import { initSession } from './saving/sessions.ts'
import { applySetting, firstSetting } from './settings.ts'
import { renderTabs } from './tabStrip.ts'
import { cycleIndex } from './tabs.ts'
import { TakenBack } from './takenBack.ts'
import { unitsDialog } from './unitsDialog.ts'

const element = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind

/** These only look around: the command under way waits for them. */
const LOOKING_AROUND: ReadonlySet<string> = new Set(['pan', 'zoom'])

export class App implements AppHost {
  readonly commands = new Commands()
  readonly handOvers: AppHost['handOvers'] = new Set()
  readonly settlers: AppHost['settlers'] = new Set()
  readonly longEdits = new LongEdits(this)
  readonly starts = new CommandStarts()
  readonly panels = new Set<(selectionOnly: boolean) => void>()
  readonly statusItems = new Set<() => void>()
  readonly history = new CommandHistory()
  readonly viewHistory = new ViewHistory()
  lastCommand = 'line'
  pendingEnter: AppHost['pendingEnter'] = null
  toolId: string | null = null
  allowDwgSave = false
  theme: Theme = 'light'
  odaWrite = false
  libreWrite = false
  /** The window is on its way out: nothing holds it any more. */
  closeConfirmed = false
  isRestarting = false
  /** Takes up the command that PAN or ZOOM interrupted, as it was left. */
  private takeUp: (() => void) | null = null
  /** Counts the runs of tools: going to another place begins one, too. */
  private runs = 0
  private version = ''
  private panelsWait = false
  private readonly closings = new Queue()
  private closingAll: Promise<boolean> | null = null

  readonly vp = new Viewport(element<HTMLCanvasElement>('cv'))
  readonly defaults = new ObjectDefaults(this.vp)
  private readonly takenBack = new TakenBack(this)
  readonly documents = new Documents(this)
  readonly tools: Record<string, ToolContract> = createTools(this)
  readonly sessionStore = initSession(this)
  readonly autosave = initAutosave(this)
  readonly help = initHelpAdapter(this)
  readonly spaceBar = initSpaces(this)
  readonly find = new FindPanel(this)
  readonly historyView = new HistoryView(this.history, this.vp.canvas)
  readonly markupPanel = new MarkupPanel(this)
  readonly comparePanel = new ComparePanel(this)
  readonly layerCombo = new LayerCombo(this)
  readonly symbolPalette = new SymbolPalette(this)
  readonly toolPanel = new ToolPanel(this)
  readonly sidePanel = new SidePanel(this)
  readonly symbolsPanel = new SymbolsPanel(this)

  /** Brings the window to life. Whatever is added to it starts here, in its place. */
  start(): void {
    this.commands.add(
      ...toolCommands(this),
      ...appCommands(this),
      ...layerCommands(this),
      ...clipboardCommands(this),
      ...layoutCommands(this),
      ...blockEditorCommands(this),
      ...viewCommands(this),
      ...referenceCommands(this),
      ...dialogCommands(this),
      ...markupCommands(this),
      ...compareCommands(this),
      ...helpCommands(this),
      ...plotCommands(this),
      ...symbolsPanelCommands(this),
    )
    initStatusBar(this, element('status'))
    initPanels(this, this.layerCombo)
    initDrafting(this)
    // Once every command is there.
    buildMenuBar(element('menubar'), appMenus(this))
    bindKeys(this, element('cmd'))
    keepUndoInField()
    keepObjectsOutOfFields(element('cmd'))
    initMspace(this)
    initVpScale(this, element('units'))
    initMeasureResults(this)
    bindDrop(this, element('stage'))
    bindCommandBox(this, element('cmd'), this.history)
    initZoomButtons(this.vp, element('zoombar'))
    element('stage').after(this.spaceBar, initBlockEditor(this))
    this.followViewport()
    // It hears of what has to wait when that is done.
    bindDoubleClick(this)
    followReferences(this)
    this.guardWindow()

    // The host knows the theme, so that the window never shows in the other one first.
    this.setTheme(firstSetting('theme'), false)
    this.newDrawing()
    this.setTool('select')
    this.setCanvasDark(true)
    this.readSettings()
    void this.refreshDwgWrite()
    void this.showVersion()

    api.onOpenFile((file) => void this.openFromFile(file))
    void this.openFirstDrawings()
  }

  private followViewport(): void {
    const { vp } = this
    vp.on('selection', () => {
      this.refreshPrompt()
      this.followInPanels(true)
      this.refreshStatus()
    })
    vp.on('change', (change) => {
      followChange(vp, change)
      if (change.kind !== 'do') this.dropLostDefaults()
      // An undo may have taken away what the tool was given.
      this.refreshPrompt()
      this.followInPanels()
      this.refreshStatus()
      this.updateTitle()
    })
    vp.on('building', (share) => {
      if (share === null) this.refreshPanels()
    })
    // It offers what can be done in the drawing that was there.
    vp.on('doc', closePopUp)
    showBuilding(vp)
    this.holdInput()
    vp.on('view', () => {
      this.viewHistory.observe(this.viewHistoryKey, vp.view, performance.now())
    })
  }

  /** What new objects are drawn with may have come with the step that was taken back. */
  private dropLostDefaults(): void {
    const { fileDoc, state } = this
    if (!getLayer(fileDoc, state.layer)) state.layer = '0'
    if (!fileDoc.linetypes.has(nameKey(state.linetype))) state.linetype = 'BYLAYER'
    dropLostDimStyle(fileDoc)
  }

  /** What panels say of very many changed objects can wait until these are shown, or a panel is used. */
  private followInPanels(selectionOnly = false): void {
    const { vp } = this
    if (vp.isBuilding && vp.selection.size > LONG) this.panelsWait = true
    else this.refreshPanels(selectionOnly && !this.panelsWait)
  }

  /** What the hand does has to wait, or the picture of what it did is not whole yet. */
  private readonly isBusy = () =>
    this.starts.areWaiting || this.longEdits.isRunning || this.vp.isBuilding

  private holdInput(): void {
    const { vp, longEdits, starts } = this
    const held = new HeldInput({
      canvas: vp.canvas,
      box: element<HTMLInputElement>('cmd'),
      isBusy: this.isBusy,
      finish() {
        // What was meant for the command goes with it.
        starts.cancel()
        longEdits.finish()
        vp.finishBuilding()
      },
      catchUp: () => {
        longEdits.finish()
        if (this.panelsWait) this.refreshPanels()
      },
      isDrawingWhole: () => !longEdits.isRunning && !vp.isBuilding,
      renewPointer: () => vp.renewPointer(),
    })
    this.handOvers.add(() => held.settle())
    const release = () => setTimeout(() => held.release())
    const ended = (isDone: boolean) => {
      // Who cancels wants an end of all that was to come.
      if (!isDone) held.drop()
      release()
    }
    longEdits.onEnd = ended
    starts.onEnd = ended
    vp.on('building', (share) => {
      if (share === null) release()
    })
  }

  /** While something is unsaved, the window asks before it closes. */
  private guardWindow(): void {
    addEventListener('beforeunload', (event) => {
      this.handOver('save')
      if (!this.closeConfirmed && holdsWindow(this.tabs)) event.preventDefault()
    })
    api.onCloseRequest(() => void this.closeAll())
    // Who logs out or shuts down has left the window for that, and the browser then ends without a word to it.
    addEventListener('blur', () => void this.autosave.keepCopies())
    // Or ends the program from afar, with its window in front.
    inRests((goesOn) => this.autosave.inRest(goesOn), this.isBusy)
  }

  /** Each setting applies as it arrives; one that can't be read leaves things as they are. */
  private readSettings(): void {
    applySetting('theme', (theme) => this.setTheme(theme, false))
    applySetting('canvas.background', (background) => this.setCanvasDark(background === 'dark'))
    applySetting('dwg.allowSave', (isAllowed) => {
      this.allowDwgSave = isAllowed
    })
  }

  private async showVersion(): Promise<void> {
    this.version = await api.version().catch(() => '')
    this.refreshWindowTitle()
  }

  /** The drawings given at the start, then what an earlier run left: each whatever became of the one before. */
  private async openFirstDrawings(): Promise<void> {
    // They may name patterns that were loaded in an earlier run.
    await loadSavedPatterns(this)
    const files = await api.getLaunchFiles().catch(() => [])
    for (const file of files) await this.openFromFile(file).catch(() => {})
    await this.autosave.recover().catch(() => {})
    await this.sessionStore.start().catch(() => {})
    this.help.welcome()
  }

  // What is shown

  get tabs(): readonly DocState[] {
    return this.documents.tabs
  }

  /** From the first drawing on there always is one. */
  get active(): DocState {
    return this.documents.active as DocState
  }

  get session() {
    return this.vp.session
  }

  get doc(): Document {
    return this.vp.doc
  }

  get fileDoc(): Document {
    return this.active.doc
  }

  get state() {
    return this.active.state
  }

  get file(): FileRecord {
    return this.active.file
  }

  set file(file: FileRecord) {
    this.active.file = file
  }

  newProps() {
    const { layer, color, linetype, lineweight, alpha } = this.state
    return { layer, color, linetype, lineweight, alpha }
  }

  // Tools

  get tool(): ToolContract | null {
    return this.toolId === null ? null : this.tools[this.toolId]
  }

  setTool(wanted: string): void {
    const id = this.commands.isRefused(wanted) ? 'select' : wanted
    this.goBack()
    if (LOOKING_AROUND.has(id) && !isIdle(this)) this.setAside()
    else {
      const { tool, takenBack } = this
      const { isMeant } = takenBack
      this.endTool()
      passOn(this.vp, tool, this.tools[id], isMeant)
    }
    // What was begun for the tool before would stick to the first answer to this one.
    takeLine(element('cmd'))
    if (id !== 'select') {
      // Only the Select tool lets stand what the tool before has left, such as measured lengths.
      if (!this.takeUp) this.vp.preview = null
      this.lastCommand = id
    }
    this.toolId = id
    this.startTool()
    this.toolPanel.markTool()
    this.vp.canvas.focus()
    this.help.event(`tool:${id}`)
  }

  private setAside(): void {
    const { toolId, lastCommand, vp, takenBack } = this
    const { preview, lastPoint } = vp
    const { run } = takenBack
    vp.gridMarker = null
    this.takeUp = () => {
      this.toolId = toolId
      this.lastCommand = lastCommand
      vp.tool = this.tool
      vp.preview = preview
      vp.lastPoint = lastPoint
      takenBack.run = run
    }
  }

  get hasInterrupted(): boolean {
    return this.takeUp !== null
  }

  goBack(): boolean {
    const { takeUp } = this
    if (!takeUp) return false
    this.takeUp = null
    this.endTool()
    takeUp()
    this.toolPanel.markTool()
    this.vp.renewPointer()
    this.refreshPrompt()
    return true
  }

  resumeTool(id: string): void {
    this.goBack()
    const { vp } = this
    const { selection } = vp
    this.endTool()
    vp.selection = new Set()
    this.toolId = id
    this.startAgain()
    this.toolPanel.markTool()
    vp.setSelection(selection)
  }

  restartTool(show: () => void): void {
    this.goBack()
    const { toolId, tool } = this
    const name = tool?.prompt.split(' ')[0]
    this.endTool()
    // An answer begun here means nothing there; the name of a command still does.
    if (toolId !== 'select') takeLine(element('cmd'))
    this.vp.preview = null
    show()
    if (this.toolId) this.startAgain()
    // What was typed in its dialog has gone with it.
    if (this.toolId !== toolId) toastAfter(`${name} was not finished.`)
  }

  private startAgain(): void {
    this.isRestarting = true
    this.startTool()
    this.isRestarting = false
  }

  private endTool(): void {
    this.vp.preview = null
    this.vp.gridMarker = null
    this.tool?.deactivate?.()
  }

  async answerHere<Answer>(question: Promise<Answer>): Promise<Answer | null> {
    const { runs } = this
    const answer = await question
    return runs === this.runs ? answer : null
  }

  handOver(why: HandOver): void {
    for (const handOver of this.handOvers) handOver(why)
  }

  /** False when the drawing is to stay as it is. */
  async maySettle(tab: DocState, why: SettleReason): Promise<boolean> {
    for (const settle of this.settlers) if (!(await settle(tab, why))) return false
    return true
  }

  private startTool(): void {
    this.runs += 1
    this.starts.cancel('Something else began first.')
    this.pendingEnter = null
    this.takenBack.forget()
    const { vp, tool } = this
    const left = vp.preview
    vp.tool = tool
    vp.clearTracking()
    tool?.activate?.()
    goingOn(this.tool?.followsDialog === true)
    const own = vp.preview
    if (left && own !== left) {
      vp.preview = (...frame) => {
        left(...frame)
        own?.(...frame)
      }
    }
    this.refreshPrompt()
    vp.requestRender()
  }

  // Telling the user

  toast(text: string, ms?: number): void {
    toast(text, ms)
  }

  askText = textDialog
  listDialog = listDialog

  log(text: string): void {
    this.history.message(text)
    this.historyView.update()
  }

  toggleHistory(on?: boolean): void {
    this.historyView.toggle(on)
    if (!this.historyView.open) this.vp.canvas.focus()
  }

  submit(text: string): void {
    this.history.input(isIdle(this) ? '' : (this.tool?.prompt ?? ''), text)
    this.historyView.update()
    submit(this, text)
  }

  refreshPrompt(): void {
    const prompt = element('prompt')
    prompt.textContent = this.tool?.prompt ?? ''
    // A narrow window cuts its end off.
    prompt.title = prompt.textContent
  }

  refreshPanels(selectionOnly = false): void {
    this.panelsWait &&= selectionOnly
    for (const refresh of this.panels) refresh(selectionOnly)
  }

  refreshStatus(): void {
    for (const refresh of this.statusItems) refresh()
  }

  updateTitle(): void {
    this.refreshWindowTitle()
    renderTabs(this, element('tabbar'))
    this.sessionStore.changed()
  }

  private refreshWindowTitle(): void {
    const name = `${hasChanges(this.active) ? '• ' : ''}${this.file.name}`
    element('title').textContent = name
    void api.setTitle(`${name} — Quillmere ${this.version}`.trim()).catch(() => {})
  }

  // Editing

  undo(): void {
    this.handOver('take back')
    const isTaken = this.takenBack.take() || (this.goBack() && this.takenBack.take())
    if (!isTaken) {
      this.handOver('undo')
      if (this.session.undo()) this.tellStep('Undo', this.session.redoStack.at(-1)!)
    }
    this.takenBack.settle()
    this.vp.renewPointer()
    this.refreshPrompt()
  }

  redo(): void {
    this.goBack()
    this.handOver('take back')
    if (!this.takenBack.giveAgain()) {
      this.handOver('undo')
      if (this.session.redo()) this.tellStep('Redo', this.session.undoStack.at(-1)!)
    }
    this.takenBack.settle()
    this.vp.renewPointer()
    this.refreshPrompt()
  }

  /** What changed out of sight would otherwise look like nothing, and be taken back again and again. */
  private tellStep(done: string, step: UndoStep): void {
    const place = changedElsewhere(step, this.vp)
    toast(place ? `${done} on ${place}` : done, place ? 4000 : 1200)
  }

  selectAll(): void {
    selectAll(this)
  }

  deleteSelection(): void {
    if (this.vp.selection.size) eraseEntities(this.session, this.vp.selection)
  }

  // The view

  get viewHistoryKey(): string {
    const { id, places } = this.active
    return `${id}:${places.shown.key}`
  }

  zoomPrevious(): boolean {
    const earlier = this.viewHistory.previous(this.viewHistoryKey, performance.now())
    if (!earlier) return false
    this.vp.show({ ...this.vp.view, ...earlier })
    return true
  }

  zoomPaperScale(k: number): void {
    zoomPaperScale(this, k)
  }

  setZoomFactor(factor: number, save = true): void {
    this.vp.settings.zoomFactor = factor
    if (save) keepViewportSettings(this.vp.settings, 'zoomFactor')
  }

  setCanvasDark(dark: boolean): void {
    this.vp.settings.dark = dark
    element('stage').dataset.canvas = dark ? 'dark' : 'light'
    this.vp.requestRender()
  }

  /** Flips one of the drafting or display switches. */
  toggle(key: SettingSwitch): void {
    toggle(this, key)
  }

  setTheme(theme: Theme, save = true): void {
    this.theme = theme
    showTheme(theme)
    if (save) storeTheme(theme)
    // There is no drawing yet when the window starts.
    if (this.documents.active) this.refreshStatus()
  }

  // Drawings

  newDrawing(): DocState {
    return this.documents.newDrawing()
  }

  open(): Promise<void> {
    return this.documents.open()
  }

  openFromFile(file: OpenedFile, recovery?: Recovery): Promise<DocState | null> {
    return this.documents.load(file, recovery)
  }

  installDoc(doc: Document, file: FileRecord, options?: InstallOptions): DocState {
    return this.documents.installDoc(doc, file, options)
  }

  switchTo(tab: DocState, options?: ShowOptions): void {
    this.documents.switchTo(tab, options)
  }

  cycleTab(step: number): void {
    const { tabs, active } = this
    const next = tabs[cycleIndex(tabs.length, tabs.indexOf(active), step)]
    if (next !== active) this.switchTo(next)
  }

  async unitsDialog(preset?: number): Promise<boolean | undefined> {
    if (this.commands.isRefused('units')) return undefined
    return unitsDialog(this, preset)
  }

  converterLog(): Promise<unknown> {
    return converterLog(this.active)
  }

  // Saving and closing

  save(): Promise<boolean> {
    return guardedSave(this, saveTab, this.active)
  }

  saveAs(kind: 'dxf' | 'dwg'): Promise<boolean> {
    return guardedSave(this, (_app, tab) => saveTabAs(this, tab, kind), this.active)
  }

  saveBytes(
    bytes: Uint8Array,
    extension: string,
    label: string,
    fileName?: string,
    file = this.file,
  ) {
    return saveBytes(file, bytes, extension, label, fileName)
  }

  async refreshDwgWrite(): Promise<boolean> {
    try {
      const { write } = await api.dwgAvailable()
      this.odaWrite = write?.oda === true
      this.libreWrite = write?.libredwg === true
    } catch {
      this.odaWrite = false
      this.libreWrite = false
    }
    return this.odaWrite
  }

  confirmDiscard(tab = this.active) {
    return confirmDiscard(this, tab)
  }

  closeTab(tab = this.active): Promise<boolean> {
    return this.closings.run(() => closeTab(this, tab))
  }

  /** The window may be asked to close again while its questions are open. */
  closeAll(): Promise<boolean> {
    this.handOver('save')
    // Nobody may be there to answer: at logout the programs that still ask are soon killed.
    void this.autosave.keepCopies()
    this.closingAll ??= this.closings
      .run(() => closeAll(this))
      .finally(() => {
        this.closingAll = null
      })
    return this.closingAll
  }
}
