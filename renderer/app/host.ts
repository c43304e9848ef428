/**
 * What every tool, panel and dialog may ask of the window. The `App` implements it; a module that adds
 * something others call declares it here and joins the start-up in `App` by one line.
 */
import type { Session } from '../../src/core/model/session.ts'
import type { Document } from '../../src/core/model/types.ts'
import type { Tool } from '../tools/tool.ts'
import type { Viewport } from '../viewport/viewport.ts'
import type { CurrentProperties, DocState, FileRecord } from './docState.ts'

/** Settings of new objects that belong to the window, not to one drawing. */
export interface ObjectDefaults {
  textHeight: number | null
  hatchPattern: string
  hatchScale: number
  hatchAngle: number
}

export interface AppHost {
  readonly vp: Viewport
  /** The tool of each id; look up own names only. */
  readonly tools: Record<string, ToolContract>
  readonly toolId: string | null
  readonly tool: ToolContract | null
  lastTool: string
  readonly defaults: ObjectDefaults

  readonly tabs: DocState[]
  readonly active: DocState | null
  /** The session shown: the drawing's, or the block editor's copy. */
  readonly session: Session
  /** The document shown: model space, a layout or a block. */
  readonly doc: Document
  /** The whole drawing of the tab shown. */
  readonly fileDoc: Document
  readonly state: CurrentProperties
  file: FileRecord
  /** A new record of the current properties. */
  newProps(): CurrentProperties

  setTool(id: string): void
  toast(text: string, ms?: number): void
  askText(options: {
    title: string
    value?: string
    height?: number
  }): Promise<{ text: string; height: number } | null>
  listDialog(text: string): Promise<unknown>
  /** Adds a message to the command history. */
  log(text: string): void

  refreshPrompt(): void
  refreshPanels(selectionOnly?: boolean): void
  refreshStatus(): void
  updateTitle(): void

  /** Names the stack of earlier views of what is shown. */
  readonly viewHistoryKey: string
  zoomPrevious(): boolean
  setZoomFactor(factor: number, save?: boolean): void
}

/**
 * What a tool offers. All but `prompt` may be missing: `Tool` is the usual base, but a plain object with
 * some of these operations is a tool as well.
 */
export type ToolContract = Pick<Tool, 'prompt'> & Partial<ToolOperations>

type ToolOperations = Pick<
  Tool,
  | 'tracks'
  | 'activate'
  | 'deactivate'
  | 'cancel'
  | 'down'
  | 'move'
  | 'up'
  | 'click'
  | 'rightClick'
  | 'text'
  | 'key'
  | 'draw'
>
