/** The one window: its place on the screen, its confined page, and the messages between the two sides. */
import type { Browser, CDPSession, Page, Protocol, Target } from 'puppeteer-core'
import type { HostEvents } from '../../src/api/contract.ts'
import { MAX_FILE_BYTES, OversizedBytes } from '../api/checks.ts'
import {
  type BridgeSetup,
  type HostMessage,
  type PageMessage,
  pack,
  putBack,
} from './bridge/messages.ts'
import type { PageServer } from './pageServer.ts'
import { printPdf } from './print.ts'
import type { Bounds, ShellWindow, WindowOptions, WindowPlace } from './shell.ts'
import { getsKeys } from './xWindows.ts'

const SENDER = 'quillmereSend'
const RECEIVER = 'quillmereHost'

/** A busy machine may take a while to show even the start page. */
const START_PAGE_MS = 120_000

export const browserFailed = (cause?: unknown) =>
  new Error(
    'The browser that shows the window has failed. Start Quillmere again. If that does not help, name another browser in QUILLMERE_BROWSER.',
    { cause },
  )

/** What `work` gives. It also fails once the browser has ended, when the work itself would wait for ever. */
export function whileItRuns<Result>(browser: Browser, work: Promise<Result>): Promise<Result> {
  const ended = new Promise<never>((_, reject) => {
    if (browser.connected) browser.once('disconnected', reject)
    else reject()
  })
  return Promise.race([work, ended]).catch((error) => {
    throw browserFailed(error)
  })
}

type PageRequest = Extract<PageMessage, { kind: 'request' }>

export class BrowserWindow implements ShellWindow {
  readonly origin: string
  readonly startUrl: string
  readonly page: Page
  private readonly server: PageServer
  private readonly bridge: string
  private readonly options: WindowOptions
  private session!: CDPSession
  private place: WindowPlace | null = null
  /** The frame of each script context, and the address each frame shows. */
  private readonly frameOfContext = new Map<number, string>()
  private readonly addressOfFrame = new Map<string, string>()
  private mainFrame = ''
  private mainContext = 0
  /** Address of the PDF that is being printed, the only other document let in. */
  private printed = ''
  private dialogsOpen = 0
  private saidThatItCloses = false
  private isClosed = false

  constructor(page: Page, server: PageServer, bridge: string, options: WindowOptions) {
    this.page = page
    this.server = server
    this.bridge = bridge
    this.options = options
    this.origin = server.origin
    this.startUrl = server.origin + options.startPath
  }

  /** Puts the window in its place, confines the page, and loads it. */
  load(): Promise<void> {
    return whileItRuns(this.page.browser(), this.loadPage())
  }

  private async loadPage(): Promise<void> {
    const { page, options } = this
    const closed = () => this.closed()
    page.once('close', closed)
    page.once('error', closed)
    page.browser().once('disconnected', closed)

    this.session = await page.createCDPSession()
    await this.session.send('Page.enable')
    const { frameTree } = await this.session.send('Page.getFrameTree')
    this.mainFrame = frameTree.frame.id

    await this.settlePlace()
    await this.confine()
    await this.connect()
    await page.waitForFunction('document.title', { polling: 20, timeout: START_PAGE_MS })
    // Loaded in place of the start page, the page takes over its title, and there is nothing to go back to.
    const address = JSON.stringify(this.startUrl + (options.startQuery ?? ''))
    await page.evaluate(`history.replaceState(null, '', ${address})`)
    await page.reload({ waitUntil: 'load', timeout: 0 })
  }

  // Place

  private async settlePlace(): Promise<void> {
    const { wished, settle, maximized } = this.options.place
    const bounds = settle(await this.workAreas())
    if (!maximized && wished && JSON.stringify(bounds) !== JSON.stringify(wished))
      await this.setBounds(bounds ?? { x: 0, y: 0, ...this.options.place.size })
    await this.readPlace()
    if (!maximized || !this.place) return
    this.place.bounds = bounds ?? this.place.bounds
    // Some browsers start a window without tabs at its own size whatever they were asked for.
    if (!this.place.maximized) await this.maximize()
  }

  private async maximize(): Promise<void> {
    const { windowId } = await this.session.send('Browser.getWindowForTarget')
    const bounds = { windowState: 'maximized' } as const
    await this.session.send('Browser.setWindowBounds', { windowId, bounds })
  }

  private async workAreas(): Promise<Bounds[]> {
    const found = await this.session.send('Emulation.getScreenInfos').catch(() => null)
    // Older browsers tell a page only about the screen it is on.
    const screens =
      found?.screenInfos ??
      ((await this.page.evaluate(
        '[{ availLeft: screen.availLeft, availTop: screen.availTop, availWidth: screen.availWidth, availHeight: screen.availHeight }]',
      )) as Protocol.Emulation.ScreenInfo[])
    return screens.map((screen) => ({
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    }))
  }

  private async setBounds({ x, y, width, height }: Bounds): Promise<void> {
    const { windowId } = await this.session.send('Browser.getWindowForTarget')
    const bounds = { left: x, top: y, width, height }
    await this.session.send('Browser.setWindowBounds', { windowId, bounds })
  }

  /** Bounds count only while the window is neither maximised nor minimised. */
  private async readPlace(): Promise<void> {
    const { bounds } = await this.session.send('Browser.getWindowForTarget')
    const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds
    const now = { x: left, y: top, width, height }
    if (!this.place) this.place = { bounds: now, maximized: false }
    if (windowState === 'normal') this.place.bounds = now
    if (windowState !== 'minimized') this.place.maximized = windowState === 'maximized'

    const { minimum } = this.options.place
    if (windowState === 'normal' && (width < minimum.width || height < minimum.height))
      await this.setBounds({
        ...now,
        width: Math.max(width, minimum.width),
        height: Math.max(height, minimum.height),
      })
  }

  async bringToFront(): Promise<void> {
    const { windowId, bounds } = await this.session.send('Browser.getWindowForTarget')
    if (bounds.windowState === 'minimized')
      await this.session.send('Browser.setWindowBounds', {
        windowId,
        bounds: { windowState: this.place?.maximized ? 'maximized' : 'normal' },
      })
    await this.page.bringToFront()
  }

  async setTitle(title: string): Promise<void> {
    await this.callInPage('(title) => { document.title = title }', title)
  }

  // Confinement

  /** The page stays where it is, alone: no other page, no download, no permission but copying text. */
  private async confine(): Promise<void> {
    const { session, page, origin } = this
    const context = page.browserContext()
    const browserContextId = context.id
    // Granting these refuses all others.
    const permissions: Protocol.Browser.PermissionType[] = ['clipboardSanitizedWrite']
    await session.send('Browser.grantPermissions', { origin, permissions, browserContextId })
    await session.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId })

    const closeOther = async (target: Target) => {
      if (target.type() !== 'page' || target.url().startsWith('devtools:')) return
      const other = await target.page().catch(() => null)
      if (other && other !== page) await other.close().catch(() => {})
    }
    context.on('targetcreated', closeOther)
    // A key pressed before the page was there to take it can have opened one.
    for (const target of context.targets()) void closeOther(target)

    session.on('Fetch.requestPaused', ({ requestId, request }) => {
      const address = request.url.replace(/[?#].*$/s, '')
      const answer = [this.startUrl, this.printed].includes(address)
        ? session.send('Fetch.continueRequest', { requestId })
        : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      answer.catch(() => {})
    })
    await session.send('Fetch.enable', {
      patterns: [{ urlPattern: '*', resourceType: 'Document' }],
    })
  }

  // Messages

  private async connect(): Promise<void> {
    const { session, options, server } = this
    session.on('Page.frameNavigated', ({ frame }) => this.addressOfFrame.set(frame.id, frame.url))
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) =>
      this.addressOfFrame.set(frameId, url),
    )
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean }
      this.frameOfContext.set(context.id, frameId)
      if (isDefault && frameId === this.mainFrame) this.mainContext = context.id
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.frameOfContext.delete(executionContextId),
    )
    session.on('Runtime.bindingCalled', (call) => void this.receive(call))
    session.on('Page.javascriptDialogOpening', (dialog) => void this.held(dialog.type))

    const { name, value, domain } = server.cookie
    const setup: BridgeSetup = {
      startUrl: this.startUrl,
      operations: options.operations,
      sender: SENDER,
      receiver: RECEIVER,
      largestParcel: MAX_FILE_BYTES,
      developerTools: options.developerTools,
    }
    await Promise.all([
      session.send('Network.setCookie', {
        name,
        value,
        domain,
        path: '/',
        httpOnly: true,
        sameSite: 'Strict',
      }),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: SENDER }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(() => {${this.bridge}\nquillmereBridge.install(${JSON.stringify(setup)})})()`,
      }),
    ])
  }

  private async receive(call: Protocol.Runtime.BindingCalledEvent): Promise<void> {
    if (call.name !== SENDER) return
    const message: PageMessage = JSON.parse(call.payload)
    if (message.kind === 'moved') return void this.readPlace().catch(() => {})
    if (message.kind === 'shown') return this.shown()
    if (message.kind === 'closing') {
      await this.readPlace().catch(() => {})
      return this.sayThatItCloses()
    }
    const answer = await this.answer(message, call.executionContextId)
    this.post(answer, call.executionContextId)
  }

  private async answer(message: PageRequest, context: number): Promise<HostMessage> {
    const { id, operation, args, attachments } = message
    try {
      const frame = this.frameOfContext.get(context) ?? ''
      const received = { value: args }
      for (const attachment of attachments) {
        const { parcel } = attachment
        const content = parcel ? this.server.parcels.take(parcel) : new OversizedBytes()
        putBack(received, attachment, content)
      }
      if (operation === 'openDropped') args[0] = await this.pathOfDropped(args[0], context)

      const result = await this.options.request({
        senderUrl: this.addressOfFrame.get(frame) ?? '',
        fromWindow: frame === this.mainFrame,
        operation,
        args,
      })
      const { value, parts } = pack(result)
      const sent = parts.map(({ at, content }) => {
        const isText = typeof content === 'string'
        // Only the page packs Blobs.
        const bytes = isText ? new TextEncoder().encode(content) : (content as Uint8Array)
        return { at, isText, parcel: this.server.parcels.put(bytes) }
      })
      return { kind: 'answer', id, value, attachments: sent }
    } catch (error) {
      const { code } = error as { code?: unknown }
      return {
        kind: 'failure',
        id,
        message: error instanceof Error ? error.message : String(error),
        code: typeof code === 'string' ? code : undefined,
      }
    }
  }

  /** The path on disk of a file object that the page holds; null when it came from no disk. */
  private async pathOfDropped(key: unknown, context: number): Promise<string | null> {
    const { result } = await this.session.send('Runtime.evaluate', {
      expression: `${RECEIVER}.droppedFile(${Number(key)})`,
      contextId: context,
    })
    if (!result.objectId) return null
    const { objectId } = result
    const info = await this.session.send('DOM.getFileInfo', { objectId }).catch(() => null)
    return info?.path || null
  }

  /** A page that has gone meanwhile needs no message. */
  private post(message: HostMessage, context: number): void {
    this.session
      .send('Runtime.callFunctionOn', {
        functionDeclaration: `function (message) { void ${RECEIVER}.receive(message) }`,
        arguments: [{ value: message }],
        executionContextId: context,
      })
      .catch(() => {})
  }

  send<Name extends keyof HostEvents>(event: Name, data: HostEvents[Name]): void {
    this.post({ kind: 'event', event, data }, this.mainContext)
  }

  // Clipboard and dialogs

  /** The text goes over the page server, like all large content. */
  async writeClipboard(text: string): Promise<void> {
    const parcel = this.server.parcels.put(new TextEncoder().encode(text))
    await this.callInPage(
      `async (parcel) => {
        const content = await (await fetch('/_parcel/' + parcel)).arrayBuffer()
        const text = new TextDecoder('utf-8', { ignoreBOM: true }).decode(content)
        await navigator.clipboard.writeText(text)
      }`,
      parcel,
    )
  }

  /** Reading is allowed for this one moment only, so that the page never reads on its own. */
  async readClipboard(): Promise<string> {
    const context = this.page.browserContext()
    const allow = (state: 'granted' | 'denied') =>
      context.setPermission(this.origin, { permission: { name: 'clipboard-read' }, state })
    await allow('granted')
    try {
      const parcel = await this.callInPage(`async () => {
        const body = await ${RECEIVER}.blobOf(await navigator.clipboard.readText())
        return (await fetch('/_parcel/', { method: 'POST', body })).text()
      }`)
      const content = this.server.parcels.take(String(parcel)) ?? new Uint8Array()
      return new TextDecoder('utf-8', { ignoreBOM: true }).decode(content)
    } finally {
      await allow('denied')
    }
  }

  async print(pdf: Uint8Array): Promise<void> {
    const path = this.server.addPrint(pdf)
    this.printed = this.origin + path
    await printPdf(this.page, path)
  }

  private async callInPage(source: string, argument?: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.session.send('Runtime.callFunctionOn', {
      functionDeclaration: source,
      arguments: [{ value: argument }],
      executionContextId: this.mainContext,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? 'refused')
    return result.value
  }

  /** Gives the function that lets input through again. */
  async ignoreInput(): Promise<() => Promise<void>> {
    const set = async (ignore: boolean) => {
      await this.session.send('Input.setIgnoreInputEvents', { ignore }).catch(() => {})
    }
    if (this.dialogsOpen++ === 0) await set(true)
    return async () => {
      if (--this.dialogsOpen > 0) return
      await set(false)
      await this.takeKeys()
    }
  }

  /** Its desktop can have shown the window again behind the one that the user works in, which stays in front. */
  private async shown(): Promise<void> {
    const browser = this.page.browser().process()?.pid
    if (browser && (await getsKeys(browser))) await this.takeKeys()
  }

  /** The browser drops a focus that comes while the page takes no input or is still hidden. */
  private async takeKeys(): Promise<void> {
    if (this.dialogsOpen === 0) await this.page.bringToFront().catch(() => {})
  }

  // Closing

  async close(): Promise<void> {
    if (!this.isClosed) await this.page.close({ runBeforeUnload: true })
  }

  /** The page's guard holds the window. The browser's own question goes away; the host's counts. */
  private async held(kind: Protocol.Page.DialogType): Promise<void> {
    this.saidThatItCloses = false
    await this.session.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
    if (kind === 'beforeunload' && (await this.options.held().catch(() => false)))
      await this.page.close()
  }

  private sayThatItCloses(): void {
    if (this.isClosed) return
    this.saidThatItCloses = true
    if (this.place) this.options.closing(this.place)
  }

  private closed(): void {
    if (this.isClosed) return
    if (!this.saidThatItCloses) this.sayThatItCloses()
    this.isClosed = true
    this.options.closed()
  }
}
