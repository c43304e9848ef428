/**
 * What every tool, panel and dialog may ask of the window. The `App` implements it; a module that adds
 * something others call declares it here and joins the start-up in `App` by one line.
 */
import type { OpenedFile } from '../../src/api/contract.ts'
import type { Session } from '../../src/core/model/session.ts'
import type { Document } from '../../src/core/model/types.ts'
import type { GripPick } from '../../src/core/pick/grips.ts'
import type { ViewHistory } from '../../src/core/view/viewHistory.ts'
import type { SettingSwitch, Theme } from '../chrome/statusBar.ts'
import type { MarkupPanel } from '../markups/panel.ts'
import type { SidePanel } from '../panels/sidePanel.ts'
import type { SymbolsPanel } from '../symbols/panel.ts'
import type { Tool } from '../tools/tool.ts'
import type { Viewport } from '../viewport/viewport.ts'
import type { Settled } from './closing.ts'
import type { CommandStarts } from './commandStarts.ts'
import type { HistoryView } from './commands/history.ts'
import type { Commands } from './commands/registry.ts'
import type { CurrentProperties, DocState, FileRecord } from './docState.ts'
import type { InstallOptions, ShowOptions } from './documents.ts'
import type { LongEdits } from './longEdits.ts'
import type { ObjectDefaults } from './objectDefaults.ts'
import type { HandOver } from './place.ts'

/** Why a drawing must be settled: it is saved, its tab closes, or the whole window does. */
export type SettleReason = 'save' | 'close' | 'quit'

export interface AppHost {
  readonly vp: Viewport
  /** The tool of each id; look up own names only. */
  readonly tools: Record<string, ToolContract>
  readonly toolId: string | null
  readonly tool: ToolContract | null
  /** The id of what an empty command line repeats: a tool, or another command. */
  lastCommand: string
  readonly defaults: ObjectDefaults

  readonly tabs: readonly DocState[]
  /** Missing only while the window starts: from the first drawing on there always is one. */
  readonly active: DocState
  /** The session shown: the drawing's, or the block editor's copy. */
  readonly session: Session
  /** The document shown: model space, a layout or a block. */
  readonly doc: Document
  /** The whole drawing of the tab shown. */
  readonly fileDoc: Document
  readonly state: CurrentProperties
  file: FileRecord
  newProps(): CurrentProperties

  readonly markupPanel: MarkupPanel
  readonly sidePanel: SidePanel
  readonly symbolsPanel: SymbolsPanel

  /** What menus, keys and the command line run; modules add theirs. */
  readonly commands: Commands
  /** Runs a line of the command line. */
  submit(text: string): void

  setTool(id: string): void
  /** What the next Enter does while nothing else goes on, in place of starting the last tool again. */
  pendingEnter: (() => void) | null
  /** A command waits for the end of PAN or ZOOM. */
  readonly hasInterrupted: boolean
  /** From PAN or ZOOM back to the command that they interrupted, as it was left; false when there is none. */
  goBack(): boolean
  /** Goes back to a tool that something else interrupted: what is selected now is not its choice. */
  resumeTool(id: string): void
  /** Ends the tool, lets `show` bring something else on screen, and starts the tool anew. */
  restartTool(show: () => void): void
  /** While a tool starts anew only because something else came between: no time to open a dialog. */
  readonly isRestarting: boolean
  /**
   * Waits for the answer to a question of the running tool or command; null as well when the user has gone
   * to another drawing, place or tool meanwhile, where the answer means nothing.
   */
  answerHere<Answer>(question: Promise<Answer>): Promise<Answer | null>
  /** Whoever holds work that is no undo step yet makes it one when told so here. */
  readonly handOvers: Set<(why: HandOver) => void>
  readonly longEdits: LongEdits
  readonly starts: CommandStarts
  /**
   * What must be settled with the user before a drawing is saved or closed; one that answers false keeps
   * things as they are.
   */
  readonly settlers: Set<(tab: DocState, why: SettleReason) => Promise<boolean>>
  toast(text: string, ms?: number): void
  askText(options: {
    title: string
    value?: string
    height?: number
  }): Promise<{ text: string; height: number } | null>
  listDialog(text: string): Promise<unknown>
  /** Adds a message to the command history. */
  log(text: string): void
  readonly historyView: HistoryView
  /** Expands or collapses the command history. */
  toggleHistory(on?: boolean): void

  /** What shows the drawing or its selection in a panel, told whether only the selection changed. */
  readonly panels: Set<(selectionOnly: boolean) => void>
  /** What shows something about the drawing in the status bar. */
  readonly statusItems: Set<() => void>
  /** The tabs of the model and its layouts. */
  readonly spaceBar: HTMLElement
  refreshPrompt(): void
  refreshPanels(selectionOnly?: boolean): void
  refreshStatus(): void
  updateTitle(): void

  undo(): void
  redo(): void
  selectAll(): void
  deleteSelection(): void

  readonly viewHistory: ViewHistory
  /** Names the stack of earlier views of what is shown. */
  readonly viewHistoryKey: string
  zoomPrevious(): boolean
  /** Scales the model in the layout window being worked in: `k` paper units for a unit of it. */
  zoomPaperScale(k: number): void
  setZoomFactor(factor: number, save?: boolean): void
  setCanvasDark(dark: boolean): void
  /** Flips one of the drafting or display switches of the status bar. */
  toggle(key: SettingSwitch): void
  readonly theme: Theme
  setTheme(theme: Theme, save?: boolean): void

  newDrawing(): DocState
  /** Lets the user choose drawings and opens them. */
  open(): Promise<void>
  /** Opens a drawing, or shows it when it is open; null when that failed or was cancelled. */
  openFromFile(file: OpenedFile): Promise<DocState | null>
  installDoc(doc: Document, file: FileRecord, options?: InstallOptions): DocState
  switchTo(tab: DocState, options?: ShowOptions): void

  /** Shows the next tab, or the one before for -1. */
  cycleTab(step: number): void

  /** Asks about unsaved changes; null when the user wants to go on working. */
  confirmDiscard(tab?: DocState): Promise<Settled | null>
  closeTab(tab?: DocState): Promise<boolean>
  closeAll(): Promise<boolean>

  save(): Promise<boolean>
  saveAs(kind: 'dxf' | 'dwg'): Promise<boolean>
  /**
   * Lets the user choose where exported content goes; false when cancelled. `file` is the drawing that was
   * exported, when it may not be in front any more.
   */
  saveBytes(
    bytes: Uint8Array,
    extension: string,
    label: string,
    fileName?: string,
    file?: FileRecord,
  ): Promise<boolean>
  converterLog(): Promise<unknown>
  /** Whether the ODA File Converter can write DWG, as last heard. */
  odaWrite: boolean
  /** Whether LibreDWG can write DWG, which is the experimental way. */
  libreWrite: boolean
  /** The user has allowed the experimental way of writing DWG. */
  allowDwgSave: boolean
  refreshDwgWrite(): Promise<boolean>

  /** Undefined when the block editor has refused. */
  unitsDialog(preset?: number): Promise<boolean | undefined>
}

/**
 * What a tool offers. All but the first two may be missing: `Tool` is the usual base, but a plain object with
 * some of these operations is a tool as well.
 */
export type ToolContract = Pick<Tool, 'prompt' | 'withSelected'> & Partial<ToolOperations>

type ToolOperations = Pick<
  Tool,
  | 'tracks'
  | 'ignoresOrtho'
  | 'closingPoint'
  | 'choosesObjects'
  | 'chooseAgain'
  | 'followsDialog'
  | 'activate'
  | 'deactivate'
  | 'cancel'
  | 'down'
  | 'move'
  | 'up'
  | 'letGo'
  | 'click'
  | 'rightClick'
  | 'text'
  | 'takeBack'
  | 'markedAt'
  | 'key'
  | 'draw'
> & {
  /** The Select tool's grip that is being edited. */
  hot: GripPick | null
}
