/**
 * The desktop shell over an installed browser: one of its windows without an address bar, a profile
 * of its own, driven over a private pipe. When the browser ends, for whatever reason, the window is
 * closed; when the host ends, the pipe breaks and the browser ends too.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { type Browser, launch, type Page, ProtocolError, type Target } from 'puppeteer-core'
import { BrowserWindow, browserFailed, whileItRuns } from './browserWindow.ts'
import { openAddress, showInFileManager, utf8Environment } from './desktop.ts'
import { type PageServer, startPageServer } from './pageServer.ts'
import { noteComputer, unlockAfterRenaming } from './profileLock.ts'
import type { Dialogs, PlainTextClipboard, Shell, WindowOptions } from './shell.ts'
import { displayAnswers, keepDialogAbove, nameWindow } from './xWindows.ts'

/** Only what a program's window needs: no first-run pages, no services in the background. */
const SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--no-service-autorun',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-update',
  '--disable-default-apps',
  // The page has another address at each start, so nothing kept of it is ever found again.
  '--disk-cache-size=1',
  '--disable-extensions',
  '--disable-domain-reliability',
  '--disable-features=Translate,MediaRouter,OptimizationHints,GlobalMediaControls',
  // So that printing shows the system's own dialog.
  '--disable-print-preview',
  '--disable-quic',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  // On Windows, started by an administrator, the browser would start itself anew and leave the pipe.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  '--hide-crash-restore-bubble',
  '--metrics-recording-only',
  // With a full disk it would show half a dozen about its "profile", which is none of the user's.
  '--noerrdialogs',
  '--password-store=basic',
  '--use-mock-keychain',
]

/** A busy machine may take a while to start a browser. */
const START_MS = 120_000
/** One that takes longer is asked for its version, in case it will never be ready. */
const USUAL_START_MS = 5000
/** The first version that has all that the page uses. */
const OLDEST_VERSION = 114
/** A browser that has not closed by then hangs. */
const CLOSE_MS = 5000

/** How a program ends by a fault of its own, not because it was told to. */
const FAULTS = new Set(['SIGTRAP', 'SIGSEGV', 'SIGABRT', 'SIGILL', 'SIGBUS', 'SIGFPE'])

/**
 * Shown until the secret of the page server is in the browser, which gets none of its keys. It has the origin of the
 * page, so that the browser leaves it on screen until that shows; any other would give way to plain white.
 */
const startPage = (background: string) =>
  `<!doctype html><title>Quillmere</title><script>onkeydown=()=>false</script><body bgcolor="${background}">`

type Notice = Parameters<Dialogs['inform']>[0]

export interface BrowserShellOptions {
  /** The browser's program file. */
  program: string
  /** The folder of the browser's own files. */
  profile: string
  /** Source of the script that gives the page its `api`. */
  bridge: string
  dialogs: Dialogs
  headless?: boolean
  /** Told the page before it loads, for tests. */
  onPage?(page: Page): void
}

/** `version` is what the browser says of itself, such as "Chrome/126.0.6478.61". */
function refuseOld(program: string, version: string): void {
  const [, major] = /(\d+)\.\d/.exec(version) ?? []
  if (major === undefined || Number(major) >= OLDEST_VERSION) return
  throw new Error(
    `The browser that shows the window is too old: ${program} has version ${major}, and Quillmere needs ${OLDEST_VERSION} or newer. Update it, or name another one in QUILLMERE_BROWSER.`,
  )
}

/** Windows has no way to ask; there it says nothing. */
async function saidVersion(program: string): Promise<string> {
  if (process.platform === 'win32') return ''
  const answer = await promisify(execFile)(program, ['--version']).catch(() => null)
  return answer?.stdout ?? ''
}

/** Puppeteer would wait for minutes for a page that crashes before it is ready. */
async function pageOf(target: Target): Promise<Page | null> {
  const session = await target.createCDPSession()
  const crashed = new Promise<never>((_, reject) => {
    session.once('Inspector.targetCrashed', reject)
  })
  // This has an earlier crash told, too.
  const opened = session.send('Inspector.enable').then(() => target.page())
  const page = await Promise.race([opened, crashed])
  await session.detach()
  return page
}

export class BrowserShell implements Shell {
  readonly dialogs: Dialogs
  readonly clipboard: PlainTextClipboard
  /** The window has gone without anybody closing it. */
  hasFailed = false
  /** The user has closed the window. */
  wasClosed = false
  private readonly options: BrowserShellOptions
  private browser: Browser | null = null
  /** The window as the browser lists it. */
  private target: Target | null = null
  private server: PageServer | null = null
  private window: BrowserWindow | null = null

  constructor(options: BrowserShellOptions) {
    this.options = options
    this.dialogs = this.attached(options.dialogs)
    this.clipboard = {
      writeText: (text) => this.openedWindow().writeClipboard(text),
      readText: () => this.openedWindow().readClipboard(),
    }
  }

  /** The page of the window, for tests. */
  get page(): Page {
    return this.openedWindow().page
  }

  protected openedWindow(): BrowserWindow {
    if (!this.window) throw new Error('the window is not open')
    return this.window
  }

  async openWindow(options: WindowOptions): Promise<BrowserWindow> {
    const server = await startPageServer(options.serve, startPage(options.look.background))
    this.server = server
    const shown = new AbortController()
    if (!this.options.headless)
      void nameWindow(`${new URL(server.origin).hostname}_/`, 'Quillmere', shown.signal)
    const page = await this.openPage(options, server.origin).finally(() => shown.abort())
    page.once('error', () => {
      this.hasFailed = true
    })
    // Browsers also fail while they end, when nobody misses them any more.
    page
      .browser()
      .process()
      ?.once('exit', (_, signal) => {
        if (signal && FAULTS.has(signal) && !page.isClosed()) this.hasFailed = true
      })
    this.options.onPage?.(page)
    this.window = new BrowserWindow(page, server, this.options.bridge, options)
    return this.window
  }

  /** Starts the browser; its first window is the program's. */
  protected async openPage(options: WindowOptions, origin: string): Promise<Page> {
    const browser = await this.launchBrowser(options, origin).catch(async (error) => {
      const { DISPLAY } = process.env
      if (!this.options.headless && DISPLAY && !(await displayAnswers()))
        throw new Error(
          `No window can be shown on the display "${DISPLAY}". Start Quillmere from a desktop session.`,
        )
      throw error instanceof ProtocolError ? browserFailed(error) : error
    })
    const isOurs = (found: Target) => found.type() === 'page' && found.url().startsWith(origin)
    const opened = browser.waitForTarget(isOurs, { timeout: START_MS })
    this.target = await whileItRuns(browser, opened)
    const page = await whileItRuns(browser, pageOf(this.target))
    if (!page) throw new Error('the browser opened no window')
    return page
  }

  private async launchBrowser({ place, look }: WindowOptions, origin: string): Promise<Browser> {
    const { program, profile, headless = false } = this.options
    mkdirSync(profile, { recursive: true })
    // Measurements that nobody reads, several megabytes of them at each start.
    rmSync(join(profile, 'BrowserMetrics'), { recursive: true, force: true })
    await unlockAfterRenaming(profile)
    const size = place.wished ?? place.size
    const args = [
      ...SWITCHES,
      `--user-data-dir=${profile}`,
      `--window-size=${Math.round(size.width)},${Math.round(size.height)}`,
      `--app=${origin}/`,
    ]
    if (place.wished)
      args.push(`--window-position=${Math.round(place.wished.x)},${Math.round(place.wished.y)}`)
    if (place.maximized) args.push('--start-maximized')
    if (headless) args.push('--headless=new', '--hide-scrollbars')
    // The browser refuses to start as root with its sandbox on.
    if (process.getuid?.() === 0) args.push('--no-sandbox', '--test-type')
    const starting = new Promise<Browser>((resolve, reject) => {
      launch({
        executablePath: program,
        // What Linux shows before there is any page.
        env: { GTK_THEME: look.isDark ? 'Adwaita:dark' : 'Adwaita', ...utf8Environment() },
        args,
        ignoreDefaultArgs: true,
        defaultViewport: null,
        pipe: true,
        // A log of requests, which nobody reads, would keep all that is saved in the browser's memory.
        networkEnabled: false,
        handleSIGHUP: false,
        handleSIGINT: false,
        handleSIGTERM: false,
        // `launch` itself would wait for ever for the pages of a browser that ends before they are there. So the
        // browser is taken as soon as it tells of anything.
        waitForInitialPage: false,
        targetFilter(target) {
          resolve(target.browser())
          return true
        },
      }).then(resolve, reject)
    })
    const started = new AbortController()
    const end = () => started.abort()
    starting.then(end, end)
    const asked = sleep(USUAL_START_MS, null, started).then(
      async () => refuseOld(program, await saidVersion(program)),
      () => {},
    )
    await Promise.race([starting, asked])
    const browser = await starting
    this.browser = browser
    refuseOld(program, await browser.version())
    await noteComputer(profile)
    return browser
  }

  /** Native dialogs are windows of other programs: ours takes no input while one is open, and stays below. */
  private attached(dialogs: Dialogs): Dialogs {
    const shown =
      <Options, Answer>(show: (options: Options) => Promise<Answer>) =>
      async (options: Options): Promise<Answer> => {
        const release = await this.window?.ignoreInput()
        const answered = new AbortController()
        const browser = this.browser?.process()?.pid
        if (browser) void keepDialogAbove(browser, answered.signal)
        try {
          return await show(options)
        } finally {
          answered.abort()
          await release?.()
        }
      }
    const inform = shown((options: Notice) => dialogs.inform(options))
    return {
      openFiles: shown((options) => dialogs.openFiles(options)),
      saveFile: shown((options) => dialogs.saveFile(options)),
      openFolder: shown((options) => dialogs.openFolder(options)),
      confirm: shown((options) => dialogs.confirm(options)),
      inform: (options) => (options.attached ? inform(options) : dialogs.inform(options)),
    }
  }

  print = (pdf: Uint8Array) => this.openedWindow().print(pdf)
  showItem = showInFileManager
  openAddress = openAddress

  /** The server goes last: a page on its way out may still ask for something. */
  async dispose(): Promise<void> {
    const { browser, target, server } = this
    this.browser = null
    if (browser) {
      this.wasClosed = browser.connected && target !== null && !browser.targets().includes(target)
      const kill = () => void browser.process()?.kill('SIGKILL')
      const patience = setTimeout(kill, CLOSE_MS)
      await browser.close().catch(kill)
      clearTimeout(patience)
    }
    server?.close()
  }
}
