/**
 * What the drawing window may ask of the host: the operations of `api`, the records they exchange
 * and the two events the host sends. Types only; the host checks every argument when it arrives.
 *
 * Operations marked optional are missing when the window runs as a plain page in a browser, without
 * the host: test for them before calling.
 */
import type { SettingKey, SettingValue } from '../core/settings/settings.ts'

/** A file the user opened. `bytes` is there only when the operation says so, and never for a DWG. */
export interface OpenedFile {
  /** Absolute path; null for a file picked in a plain browser page. */
  path: string | null
  name: string
  bytes?: Uint8Array
}

export interface FileFilter {
  name: string
  /** Without a dot; '*' for every file. */
  extensions: string[]
}

/** A file as it was when the window read it. */
export interface FileVersion {
  /** The same for every name that leads to the file. */
  realPath: string
  /** Changes whenever somebody writes the file. */
  version: string
}

export interface OpenOptions {
  /** The folder the dialog starts in. */
  defaultPath?: string | null
  filters?: FileFilter[]
  multiple?: boolean
}

/** What the window hands over to be kept. A Blob need not be in one piece, nor held by the page. */
export type Content = Uint8Array | Blob

export interface SaveQuestion {
  /** A bare file name or a full path. */
  defaultPath?: string | null
  filters?: FileFilter[]
  /** A file that the user may not choose, or only after agreeing to what it would lose. */
  protect?: string | null
  loss?: string | null
}

export interface SaveOptions extends SaveQuestion {
  bytes: Content
  /** The file the drawing came from: should the user choose it, it is treated as by `writeFile`. */
  read?: FileVersion | null
}

export interface SaveResult {
  /** Null when a plain browser page saved the file as a download. */
  path: string | null
  /** Where the previous content is kept now; null when there was none to keep. */
  backup?: string | null
  /** Says that the older backup could not be replaced. */
  warning?: string
}

/** Files outside the drawing's folder that need the user's consent before they are even looked at. */
export interface RefusedReference {
  refused: string[]
  /** The user already answered "Don't load" for this drawing. */
  declined: boolean
}

export interface FoundDrawing {
  path: string
  name: string
  format: 'dxf' | 'dwg'
  /** Always DXF: a DWG reference comes converted. */
  bytes: Uint8Array
  /** Changes whenever somebody writes the file. */
  version?: string
}

export interface FoundImage {
  path: string
  name: string
  mime: string
  bytes: Uint8Array
  /** Changes whenever somebody writes the file. */
  version?: string
}

/** The answer to a request for a file that a drawing names; null when nothing was found. */
export type RefFile<Found extends FoundDrawing | FoundImage> = Found | RefusedReference | null

export interface PrintResult {
  ok: boolean
  /** Holds the word "cancel" when the user cancelled the dialog. */
  reason?: string
}

export interface RecentFile {
  path: string
  name: string
  folder: string
  exists: boolean
}

export type StartupMode = SettingValue<'startup.mode'>

export interface SessionReport {
  /** The open drawings in tab order. */
  files: string[]
  active: string | null
  /** Files of the last session that are still being reopened. */
  opening?: string[]
}

export interface SessionInfo {
  mode: StartupMode
  /** `auto`: reopen without asking. */
  offer: { count: number; auto: boolean } | null
}

export interface RestoredSession {
  files: OpenedFile[]
  active: string | null
  missing: string[]
}

export type DwgMode = SettingValue<'dwg.converter'>
export type DwgEngine = 'libredwg' | 'oda'

/** The code of the error when a DWG could not be converted. Its message says what helps, except with `FAILED`. */
export type DwgFailure =
  /** The ODA File Converter could not be tried; it may read the drawing. */
  | 'TRY_ODA'
  | 'FAILED'
  /** What no converter could mend: a damaged file, or no room to convert in. */
  | 'HOPELESS'

export interface DwgConversion {
  engine: DwgEngine
  converter: 'LibreDWG' | 'ODA'
  errorCount: number
  log: string
  warnings?: string[]
  /** Whether the DWG itself has no objects; absent when the converter doesn't tell. */
  isEmpty?: boolean
}

export interface DwgConvertResult extends DwgConversion {
  dxfBytes: Uint8Array
}

export interface DwgOpenResult extends DwgConversion {
  /** Gives the converted DXF once, to the first that fetches it. */
  url: string
  size: number
  dwgSize: number
  /** The version code the DWG begins with, such as "AC1032". */
  header: string
  /** Only for a DWG given by path: whether the conversion came from the cache. */
  cached?: boolean
}

export interface DwgAvailability {
  available: boolean
  version: string | null
  reason?: string
  mode?: DwgMode
  engine?: DwgEngine | null
  oda?:
    | { available: true; path: string; source: 'setting' | 'auto'; version: string | null }
    | { available: false; reason: string }
  libredwg?: { available: boolean; version?: string | null; reason?: string }
  write?: { oda: boolean; odaVersions: string[]; libredwg: boolean }
}

export interface DwgConfig {
  mode: DwgMode
  odaPath: string
}

export interface DwgCacheInfo {
  entries: number
  bytes: number
  limitBytes: number
}

export interface AutosaveMeta {
  originalPath?: string | null
  name?: string
  format?: 'dwg' | 'dxf'
  /** The file as the drawing was read from it. */
  read?: FileVersion | null
  /** The review round that the drawing is in. */
  round?: string
}

export interface AutosaveEntry {
  id: string
  originalPath: string | null
  name: string
  format: 'dwg' | 'dxf'
  savedAt: string | null
  appVersion: string
  read?: FileVersion
  round?: string
  /** Only in the list of entries. */
  size?: number
  /** When the file was saved, if that was after the drawing was read from it; only in the list. */
  fileSavedAt?: string
}

export interface SymbolFolder {
  id: string
  path: string | null
  name: string
}

export interface SymbolFileInfo {
  rel: string
  name: string
  /** The subfolder that holds the file; '' at the top. */
  category: string
  size: number
  mtimeMs: number
}

export interface SymbolListing {
  files: SymbolFileInfo[]
  truncated: boolean
}

export interface SymbolFile {
  name: string
  format: 'dxf'
  sourceFormat: 'dxf' | 'dwg'
  bytes: Uint8Array
}

/** A file dropped on the page: only the page's real file object tells the host its path. */
export interface DroppedFile {
  readonly name: string
  readonly size: number
}

/** The requests the window makes; each answers later or fails with the host's message. */
export interface Requests {
  version(): Promise<string>
  /** The drawings given at start-up; asking tells the host that the window is ready. */
  getLaunchFiles(): Promise<OpenedFile[]>
  closeWindow(): Promise<boolean>
  setTitle(title: string): Promise<void>
  showItem(path: string): Promise<boolean>
  print(pdf: Uint8Array): Promise<PrintResult>
  clipboardWriteDxf(dxf: string): Promise<boolean>
  clipboardReadDxf(): Promise<string | null>
  openExternal(address: string): Promise<boolean>
  openOdaDownload?(): Promise<boolean>

  openFiles(options?: OpenOptions): Promise<OpenedFile[]>
  readFile(path: string): Promise<Uint8Array>
  openDropped?(file: DroppedFile): Promise<OpenedFile | null>
  saveFile(options: SaveOptions): Promise<SaveResult | null>
  /** Asks as `saveFile` does, when the place matters to the content: that then goes there by `writeFile`. */
  saveTarget?(question: SaveQuestion): Promise<string | null>
  /** With `read`, a version that another program has written since is kept under a name of its own. */
  writeFile(path: string, bytes: Content, read?: FileVersion | null): Promise<SaveResult>
  /**
   * Which file a path leads to, in the version that was read last; null when there is none. With `read`, that is the
   * answer as long as no other program has changed the file since.
   */
  fileVersion?(path: string, read?: FileVersion | null): Promise<FileVersion | null>
  xrefRead(drawing: string, reference: string): Promise<RefFile<FoundDrawing>>
  /**
   * The version of the file that `xrefRead` or `imageRead` would read now: `known` as long as that is the same file.
   * Null when there is none that it may.
   */
  xrefVersion?(drawing: string, reference: string, known?: string): Promise<string | null>
  imageRead(drawing: string, reference: string): Promise<RefFile<FoundImage>>
  /** The drawing or picture that this drawing refers to so, the user's consent aside; null when there is none. */
  refFile?(drawing: string, reference: string): Promise<string | null>
  refsDecide(drawing: string, load: boolean, paths: string[]): Promise<boolean>

  /** The stored JSON value; undefined when the key has none. */
  settingsGet(key: SettingKey): Promise<unknown>
  settingsSet(key: SettingKey, value: unknown): Promise<void>

  sessionUpdate(open: SessionReport): Promise<boolean>
  sessionInfo(): Promise<SessionInfo>
  sessionRestore(): Promise<RestoredSession | null>
  sessionDismiss(): Promise<boolean>
  recentList(): Promise<RecentFile[]>
  recentOpen(path: string): Promise<OpenedFile | null>
  recentClear(): Promise<boolean>

  autosaveWrite?(id: string, dxf: Content, meta: AutosaveMeta): Promise<AutosaveEntry>
  autosaveList?(): Promise<AutosaveEntry[]>
  autosaveRead?(id: string): Promise<Uint8Array>
  autosaveDiscard?(id: string): Promise<boolean>

  symbolsAddFolder(): Promise<(SymbolFolder & Partial<SymbolListing>) | null>
  symbolsFolders(): Promise<SymbolFolder[]>
  symbolsRemoveFolder(id: string): Promise<boolean>
  symbolsList(id: string): Promise<SymbolListing>
  symbolsRead(id: string, rel: string): Promise<SymbolFile>
  symbolsThumbGet(id: string, rel: string): Promise<Uint8Array | null>
  symbolsThumbPut(id: string, rel: string, png: Uint8Array): Promise<boolean>

  dwgAvailable(): Promise<DwgAvailability>
  dwgToDxf(dwg: Uint8Array): Promise<DwgConvertResult>
  dxfToDwg(dxf: Content, version?: string): Promise<{ dwgBytes: Uint8Array; engine: DwgEngine }>
  dwgConfig?(): Promise<DwgConfig>
  dwgSetConfig?(config: DwgConfig): Promise<boolean>
  dwgBrowseOda?(): Promise<string | null>
  dwgOpen?(source: string | Uint8Array, job?: string): Promise<DwgOpenResult>
  dwgCancel?(job: string): Promise<void>
  dwgRelease?(url: string): Promise<void>
  dwgCacheInfo?(): Promise<DwgCacheInfo>
  dwgCacheClear?(): Promise<number>
}

export type RequestName = keyof Requests

/** What the host sends on its own account, by the name of its subscription. */
export interface HostEvents {
  /** A drawing was handed over while the window is open. */
  onOpenFile: OpenedFile
  /** The user wants to close the window: settle unsaved changes, then call `closeWindow`. */
  onCloseRequest: undefined
}

/** The bridge as the window sees it, in the global `api`. */
export interface Api extends Requests {
  /** False when the window runs as a plain page in a browser. */
  readonly isDesktop: boolean
  /** The content of a file the user opened, without a moment's work for the page, however large. */
  readLargeFile?(path: string): Promise<Blob>
  /** Subscribes; the function given back ends the subscription. */
  onOpenFile(callback: (file: OpenedFile) => void): () => void
  onCloseRequest(callback: () => void): () => void
}
