/** Starting a browser is most of what a start of the program costs, so most tests share a running one. */
import { type Browser, type BrowserContext, connect, type Page } from 'puppeteer-core'
import { BrowserShell, type BrowserShellOptions } from '../../host/shell/browserShell.ts'
import type { WindowOptions } from '../../host/shell/shell.ts'

let connected: Promise<Browser> | null = null

/** The running browser at this address; one connection serves a whole process. */
export function runningBrowser(address: string): Promise<Browser> {
  connected ??= connect({
    browserWSEndpoint: address,
    defaultViewport: null,
    networkEnabled: false,
  })
  return connected
}

/** Opens the window in a running browser, as apart from all others there as in a browser of its own. */
export class QuickShell extends BrowserShell {
  private readonly address: string
  private context: BrowserContext | null = null
  private copied = ''
  /** Tests that run at the same time would paste what another one copied to the system's. */
  usesSystemClipboard = false

  override readonly clipboard = {
    writeText: async (text: string) => {
      if (this.usesSystemClipboard) await this.openedWindow().writeClipboard(text)
      else this.copied = text
    },
    readText: async () =>
      this.usesSystemClipboard ? this.openedWindow().readClipboard() : this.copied,
  }

  constructor(address: string, options: BrowserShellOptions) {
    super(options)
    this.address = address
  }

  protected override async openPage({ place }: WindowOptions, origin: string): Promise<Page> {
    const browser = await runningBrowser(this.address)
    this.context = await browser.createBrowserContext()
    const { width, height, x: left = 0, y: top = 0 } = { ...place.size, ...place.wished }
    const windowBounds = { left, top, width, height }
    const page = await this.context.newPage({ type: 'window', windowBounds })
    await page.goto(`${origin}/`)
    // As in a browser of its own, there is nothing to go back to.
    const session = await page.createCDPSession()
    await session.send('Page.resetNavigationHistory')
    await session.detach()
    // Several windows can't have the keyboard focus.
    await page.emulateFocusedPage(true)
    return page
  }

  override async dispose(): Promise<void> {
    await this.context?.close().catch(() => {})
    await super.dispose()
  }
}
