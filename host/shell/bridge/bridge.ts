/**
 * Runs in the page before its own scripts and gives it `api`, the only way from the window to the
 * host. Small messages go over the browser's own connection, byte arrays over the page server.
 */
import type { HostEvents } from '../../../src/api/contract.ts'
import { isForMac, shortcutKey } from '../../../src/core/commandLine/shortcutKey.ts'
import { nextTask } from '../../../src/core/model/steps.ts'
import { type BridgeSetup, type HostMessage, type PageMessage, pack, putBack } from './messages.ts'

type Waiting = {
  resolve(value: unknown): void
  reject(error: Error): void
  /** How content arrives. */
  open(response: Response): Promise<unknown>
}

export function install(setup: BridgeSetup): void {
  const page = globalThis as unknown as Record<string, unknown>
  const send = page[setup.sender] as (message: string) => void
  delete page[setup.sender]
  if (window !== window.top || location.href.replace(/[?#].*$/s, '') !== setup.startUrl) return

  const tell = (message: PageMessage) => send(JSON.stringify(message))
  const waiting = new Map<number, Waiting>()
  const droppedFiles = new Map<number, File>()
  const subscribers = new Map<string, Set<(data: unknown) => void>>()
  let lastId = 0

  async function request(
    operation: string,
    args: unknown[],
    open: Waiting['open'] = bytesOf,
  ): Promise<unknown> {
    const id = ++lastId
    const { value, parts } = pack(args)
    const attachments = await Promise.all(
      parts.map(async ({ at, content }) => {
        const isText = typeof content === 'string'
        const body = await blobOf(content)
        if (body.size > setup.largestParcel) return { at }
        return { at, isText, parcel: await sendParcel(body) }
      }),
    )
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject, open })
      tell({ kind: 'request', id, operation, args: value as unknown[], attachments })
    })
  }

  /** The host reads the path off the file object itself, so the page can't name one. */
  async function openDropped(file: unknown): Promise<unknown> {
    if (!(file instanceof File)) return null
    const key = ++lastId
    droppedFiles.set(key, file)
    try {
      return await request('openDropped', [key])
    } finally {
      droppedFiles.delete(key)
    }
  }

  async function receive(message: HostMessage): Promise<void> {
    if (message.kind === 'event') {
      for (const callback of [...(subscribers.get(message.event) ?? [])]) callback(message.data)
      return
    }
    const caller = waiting.get(message.id)
    waiting.delete(message.id)
    if (!caller) return
    if (message.kind === 'failure') {
      const error = new Error(message.message)
      caller.reject(message.code ? Object.assign(error, { code: message.code }) : error)
      return
    }
    try {
      for (const attachment of message.attachments) {
        const open = attachment.isText ? bytesOf : caller.open
        putBack(message, attachment, await open(await fetchParcel(attachment.parcel ?? '')))
      }
      caller.resolve(message.value)
    } catch (error) {
      caller.reject(error as Error)
    }
  }

  const subscribe = (event: keyof HostEvents) => (callback: unknown) => {
    if (typeof callback !== 'function') throw new TypeError('callback must be a function')
    const callbacks = subscribers.get(event) ?? new Set()
    subscribers.set(event, callbacks)
    const entry = (data: unknown) => (data == null ? callback() : callback(data))
    callbacks.add(entry)
    return () => void callbacks.delete(entry)
  }

  const api: Record<string, unknown> = {
    isDesktop: true,
    onOpenFile: subscribe('onOpenFile'),
    onCloseRequest: subscribe('onCloseRequest'),
  }
  for (const operation of setup.operations)
    api[operation] = (...args: unknown[]) => request(operation, args)
  if (api.openDropped) api.openDropped = openDropped
  if (api.readFile)
    api.readLargeFile = (path: unknown) => request('readFile', [path], (file) => file.blob())
  if (api.openExternal) api.openExternal = (url: unknown) => request('openExternal', [String(url)])

  Object.defineProperty(page, 'api', { value: Object.freeze(api), enumerable: true })
  Object.defineProperty(page, setup.receiver, {
    value: Object.freeze({ receive, blobOf, droppedFile: (key: number) => droppedFiles.get(key) }),
  })

  watchWindow(tell)
  keepBrowserOut(setup.developerTools)
}

/** So many characters are encoded in a moment. */
const ENCODED_AT_ONCE = 1 << 19

/** What a parcel is sent as: an array buffer as a body would take several times as long. */
async function blobOf(content: Uint8Array | Blob | string): Promise<Blob> {
  if (content instanceof Blob) return content
  if (typeof content !== 'string') return new Blob([content as Uint8Array<ArrayBuffer>])
  const pieces: Blob[] = []
  for (let from = 0; from < content.length; ) {
    if (from) await nextTask()
    let to = from + ENCODED_AT_ONCE
    // Not between the two halves of a character.
    if (/[\uD800-\uDBFF]/.test(content.charAt(to - 1))) to++
    pieces.push(new Blob([content.slice(from, to)]))
    from = to
  }
  return new Blob(pieces)
}

async function sendParcel(body: Blob): Promise<string> {
  const response = await fetch('/_parcel/', { method: 'POST', body })
  if (!response.ok) throw new Error('the content could not be sent to the host')
  return response.text()
}

async function fetchParcel(name: string): Promise<Response> {
  const response = await fetch(`/_parcel/${name}`)
  if (!response.ok) throw new Error('the content could not be fetched from the host')
  return response
}

async function bytesOf(response: Response): Promise<Uint8Array> {
  return new Uint8Array(await response.arrayBuffer())
}

/** No event tells a page that its window was moved, so it looks twice a second. */
function watchWindow(tell: (message: PageMessage) => void): void {
  const place = () => [screenX, screenY, outerWidth, outerHeight].join()
  let known = ''
  setInterval(() => {
    if (known === place()) return
    known = place()
    tell({ kind: 'moved' })
  }, 500)
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && !document.hasFocus()) tell({ kind: 'shown' })
  })
  addEventListener('beforeunload', () => tell({ kind: 'closing' }), { capture: true })
}

/** Shortcuts that edit text, without and with Shift; all others with Ctrl or Command are the browser's. */
const EDITING_KEYS = /^([ACVXYZ]|Arrow.*|Home|End|Backspace|Delete|Insert|Enter)$/
const EDITING_KEYS_WITH_SHIFT = /^([VZ]|Arrow.*|Home|End|Insert|Enter)$/
const TEXT_FIELDS =
  'textarea, [contenteditable], input:not([type=checkbox], [type=radio], [type=range], [type=color])'
const BROWSER_KEYS = /^F([135679]|12)$/

/** The window is a program, not a web page: no reloading, zooming, searching or new windows. */
function keepBrowserOut(developerTools: boolean): void {
  addEventListener(
    'keydown',
    (event) => {
      if (developerTools && event.code === 'F12') return event.stopImmediatePropagation()
      const editing = event.shiftKey ? EDITING_KEYS_WITH_SHIFT : EDITING_KEYS
      if (isForMac(event, navigator.userAgent)) return
      const isShortcut = (event.ctrlKey || event.metaKey) && !event.altKey
      if (BROWSER_KEYS.test(event.code) || (isShortcut && !editing.test(shortcutKey(event))))
        event.preventDefault()
    },
    { capture: true },
  )
  // Its menu offers to reload the page and to inspect it; in a text field it is the one to copy and paste.
  addEventListener('contextmenu', (event) => {
    const isText = event.target instanceof Element && event.target.closest(TEXT_FIELDS)
    if (!isText && !developerTools) event.preventDefault()
  })
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false })
  // A file dropped where nobody takes it would be opened by the browser.
  for (const kind of ['dragover', 'drop']) addEventListener(kind, (event) => event.preventDefault())
}
