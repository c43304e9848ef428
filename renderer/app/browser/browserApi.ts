/**
 * Stands in for the host when the window runs as a plain page in a browser: drawings come from the
 * browser's file picker and go out as downloads. What only the host can do is refused or missing.
 */
import type { Api, Content, FileFilter, OpenedFile } from '../../../src/api/contract.ts'
import { lastPart } from '../fileNames.ts'
import { pickFiles } from './browserFiles.ts'
import { browserSymbols } from './browserSymbols.ts'

const TITLE_LENGTH = 200
/**
 * The click in `download` only starts the transfer, so the address must outlive that call; it is
 * revoked after 30 seconds.
 */
const DOWNLOAD_LIFE_MS = 30_000
const PRINT_LIFE_MS = 60_000
/** A browser that shows PDFs has loaded one from memory long before. */
const PRINT_WAIT_MS = 20_000

/**
 * Builds the error without throwing it, so that `dwgAvailable` can give the same wording as its
 * reason.
 */
const refusal = (subject: string) => new Error(`${subject} requires the desktop app`)
/**
 * The throw sits in an async function, so a caller gets a rejected promise, not an exception at
 * the call.
 */
const refuse = (subject: string) => async (): Promise<never> => {
  throw refusal(subject)
}
/**
 * Takes a subscription and returns an unsubscribe function that has nothing to undo; the handler
 * is never called.
 */
const nothing = () => () => {}
/**
 * The prefix keeps these keys apart from whatever else the same origin puts in `localStorage`.
 */
const settingItem = (key: string) => `quillmere:${key}`

function createBrowserApi(): Api {
  return Object.freeze<Api>({
    isDesktop: false,
    version: async () => 'web',
    getLaunchFiles: async () => [],
    onOpenFile: nothing,
    onCloseRequest: nothing,
    closeWindow: async () => false,
    setTitle: async (title) => {
      document.title = title.slice(0, TITLE_LENGTH)
    },
    showItem: async () => false,
    openExternal: async (address) => {
      window.open(address, '_blank', 'noopener,noreferrer')
      return true
    },
    print,

    openFiles: async ({ filters, multiple } = {}) => {
      const files = await pickFiles({ accept: acceptedTypes(filters), multiple })
      // Results keep the order of the picked files; one file that can't be read rejects the whole
      // call.
      return Promise.all(files.map(opened))
    },
    saveFile: async ({ bytes, defaultPath }) => {
      // Checked at run time because `Blob` turns other values into text: a plain array `[1, 2]`
      // would be saved as "1,2".
      const isContent =
        bytes instanceof Blob ||
        ArrayBuffer.isView(bytes) ||
        (bytes as unknown) instanceof ArrayBuffer
      if (!isContent) throw new TypeError('bytes must be a byte array')
      download(bytes, lastPart(defaultPath ?? '') || 'drawing')
      return { path: null }
    },
    readFile: refuse('readFile'),
    writeFile: refuse('writeFile'),
    xrefRead: async () => null,
    imageRead: async () => null,
    refsDecide: async () => true,

    clipboardWriteDxf: async (dxf) => {
      if (!navigator.clipboard?.writeText) throw new Error('no clipboard')
      await navigator.clipboard.writeText(dxf)
      return true
    },
    // Null means that the browser offers no clipboard reading; a refused permission still rejects.
    clipboardReadDxf: async () => (await navigator.clipboard?.readText?.()) ?? null,

    settingsGet: async (key) => {
      try {
        return JSON.parse(localStorage.getItem(settingItem(key)) ?? '')
      } catch {
        // Text that doesn't parse and storage that throws both end here, so callers see an unset
        // setting.
        return undefined
      }
    },
    settingsSet: async (key, value) => {
      try {
        localStorage.setItem(settingItem(key), JSON.stringify(value))
      } catch {
        // Full or switched off: the setting holds for this visit only.
      }
    },

    sessionUpdate: async () => true,
    sessionInfo: async () => ({ mode: 'ask', offer: null }),
    sessionRestore: async () => null,
    sessionDismiss: async () => true,
    recentList: async () => [],
    recentOpen: async () => null,
    recentClear: async () => true,

    ...browserSymbols(),

    dwgAvailable: async () => {
      const reason = refusal('DWG conversion').message
      return { available: false, version: null, reason }
    },
    dwgToDxf: refuse('DWG conversion'),
    dxfToDwg: refuse('DWG conversion'),
  })
}

/**
 * Builds the picker's `accept` list without duplicates: `['dxf', 'dwg']` and `['dxf', '*']` give
 * ".dxf,.dwg". The wildcard is dropped because ".*" is no valid entry there.
 */
function acceptedTypes(filters: readonly FileFilter[] = []): string {
  const extensions = new Set(filters.flatMap((filter) => filter.extensions))
  extensions.delete('*')
  return [...extensions].map((extension) => `.${extension}`).join()
}

async function opened(file: File): Promise<OpenedFile> {
  return { path: null, name: file.name, bytes: new Uint8Array(await file.arrayBuffer()) }
}

/**
 * The address keeps the bytes in memory until it is revoked, which is up to each caller.
 */
function addressOf(bytes: Content, type: string): string {
  return URL.createObjectURL(new Blob([bytes as BlobPart], { type }))
}

function download(bytes: Content, name: string): void {
  const link = document.createElement('a')
  link.href = addressOf(bytes, 'application/octet-stream')
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), DOWNLOAD_LIFE_MS)
}

/**
 * Prints through an invisible frame. The promise resolves in every outcome handled here, with `ok:
 * false` and a reason on failure; `ok: true` means only that the print call didn't throw.
 */
function print(pdf: Uint8Array): ReturnType<Api['print']> {
  return new Promise((resolve) => {
    const frame = document.createElement('iframe')
    Object.assign(frame.style, { position: 'fixed', width: '0', height: '0', border: '0' })
    frame.src = addressOf(pdf, 'application/pdf')
    const forget = () => {
      URL.revokeObjectURL(frame.src)
      frame.remove()
    }
    // Some browsers save it instead, or never say that it has loaded.
    const waiting = setTimeout(() => {
      forget()
      const reason =
        'This browser can’t print a drawing from here. Choose File > Plot to PDF… and print that file.'
      resolve({ ok: false, reason })
    }, PRINT_WAIT_MS)
    frame.onload = () => {
      clearTimeout(waiting)
      // The frame stays for another minute, since `print()` may return while the browser still
      // needs the document.
      setTimeout(forget, PRINT_LIFE_MS)
      // Has to be read before the frame takes the focus, or there would be nothing to give it back
      // to.
      const focused = document.activeElement as HTMLElement | null
      try {
        frame.contentWindow?.focus()
        frame.contentWindow?.print()
        resolve({ ok: true })
      } catch (error) {
        resolve({ ok: false, reason: String(error) })
      } finally {
        // Or what is typed from now on would go to the frame. The page itself takes no focus from it.
        frame.blur()
        focused?.focus()
      }
    }
    // Loading starts only here, once the handler and the time limit are in place.
    document.body.append(frame)
  })
}

const page = globalThis as { api?: Api }
page.api ??= createBrowserApi()
