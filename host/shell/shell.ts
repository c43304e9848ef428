/**
 * The desktop as the host sees it: one window with a confined page, native dialogs, the clipboard
 * and the file manager. `browserShell.ts` gives it over an installed browser, `fakeShell.ts` for tests.
 */
import type { FileFilter, HostEvents } from '../../src/api/contract.ts'

export interface Bounds {
  x: number
  y: number
  width: number
  height: number
}

export interface WindowPlace {
  /** Where the window is when neither maximised nor minimised. */
  bounds: Bounds
  maximized: boolean
}

/** A request for one file of the page, and the answer to it. */
export interface PageRequest {
  method: string
  /** The path of the address, percent-encoded as it arrived, without its query. */
  path: string
}

export interface PageResponse {
  status: number
  headers: Record<string, string>
  body: Uint8Array | string
}

/** An operation the page asks for. */
export interface WindowRequest {
  /** Address of the frame that asks; '' when it is gone. */
  senderUrl: string
  /** True when it comes from the top frame of the one window. */
  fromWindow: boolean
  operation: string
  args: unknown[]
}

export interface WindowOptions {
  /** The page file to load, as a path of the page server. */
  startPath: string
  /** What the page must know before it first shows, such as "?theme=dark". */
  startQuery?: string
  /** What the window looks like until its page shows. */
  look: { background: string; isDark: boolean }
  place: {
    /** The remembered bounds, used at once so that the window doesn't jump. */
    wished: Bounds | null
    /** Settles the bounds when the displays are known; null leaves the place to the system. */
    settle(workAreas: Bounds[]): Bounds | null
    size: { width: number; height: number }
    minimum: { width: number; height: number }
    maximized: boolean
  }
  developerTools: boolean
  /** The names that the page's `api` will have. */
  operations: string[]
  serve(request: PageRequest): Promise<PageResponse>
  request(request: WindowRequest): Promise<unknown>
  /** The window begins to close; the page may still hold it. */
  closing(place: WindowPlace): void
  /** The page holds the close because of unsaved work. True lets it close all the same. */
  held(): Promise<boolean>
  /** The window is gone, by closing or by a crash. */
  closed(): void
}

export interface ShellWindow {
  /** Scheme, host and port of the page, without a slash at the end. */
  readonly origin: string
  readonly startUrl: string
  /** Loads the page; it may ask for things before this has finished. */
  load(): Promise<void>
  send<Name extends keyof HostEvents>(event: Name, data: HostEvents[Name]): void
  setTitle(title: string): Promise<void>
  bringToFront(): Promise<void>
  /** Closes the window as its close button does: the page may hold it. */
  close(): Promise<void>
}

export interface OpenDialogOptions {
  title?: string
  folder?: string
  filters: FileFilter[]
  multiple: boolean
}

export interface Dialogs {
  /** The chosen files, none when cancelled. */
  openFiles(options: OpenDialogOptions): Promise<string[]>
  /** `path` is the suggested folder and name. */
  saveFile(options: { path: string; filters: FileFilter[] }): Promise<string | null>
  openFolder(options: { title?: string }): Promise<string | null>
  /** `attached` to the window, which waits until it is read, or on its own. */
  inform(options: { title: string; message: string; attached?: boolean }): Promise<void>
  /** Warns and asks. True only when the user chose `proceed`; dismissing the box means `stay`. */
  confirm(options: {
    title: string
    message: string
    stay: string
    proceed: string
  }): Promise<boolean>
}

export interface PlainTextClipboard {
  writeText(text: string): Promise<void>
  readText(): Promise<string>
}

export interface Shell {
  readonly dialogs: Dialogs
  readonly clipboard: PlainTextClipboard
  /** Opens the one window, still without its page. */
  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** Shows the system's print dialog for a PDF and settles when the user is done with it. */
  print(pdf: Uint8Array): Promise<void>
  /** Shows a file selected in the system's file manager. */
  showItem(path: string): Promise<void>
  /** Opens an https address in the user's own browser. */
  openAddress(address: string): Promise<void>
  /** Ends whatever the shell started; nothing of it outlives this. */
  dispose(): Promise<void>
}
