/**
 * Starts the real program: the host with a user-data folder of its own, the real page in a real browser.
 * Tests and measurements play the user.
 */
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import type { KeyInput, Page } from 'puppeteer-core'
import { type Host, startHost } from '../../host/main.ts'
import { BrowserShell } from '../../host/shell/browserShell.ts'
import { ScriptedDialogs } from '../../host/shell/fakeShell.ts'
import { findBrowser } from '../../host/shell/findBrowser.js'
import type { Dialogs } from '../../host/shell/shell.ts'
import type { App } from '../../renderer/app/app.ts'
import type { Api } from '../../src/api/contract.ts'
import { QuickShell } from './quickShell.ts'

declare global {
  /** What functions given to `page.evaluate` see. */
  var api: Api
  var app: App
  /** Whether the hand never rests, in which copies of drawings would be written at any time. */
  var handMoves: boolean
}

export interface LaunchOptions {
  /** The command line after the program's name, such as drawings to open. */
  args?: string[]
  /** A folder kept from an earlier start; a new one otherwise. */
  userData?: string
  /** A window that can be seen, on the display of the environment. */
  visible?: boolean
  /** The address of a running browser to open the window in; the program starts its own otherwise. */
  browser?: string
  /** Where the files of this start go. */
  parent?: string
  /** Who answers native dialogs, when the steps of a test can't know which will come. */
  answers?: Dialogs
}

export interface Quillmere {
  host: Host
  page: Page
  /** Answer a native dialog before the step that opens it. */
  dialogs: ScriptedDialogs
  /** An empty folder for the test's files; the user-data folder lies beside it. */
  folder: string
  userData: string
  /** Takes a picture into test/output, for looking at. */
  screenshot(name: string): Promise<string>
  /** Makes a module's exports available in the page as a global of that name. */
  addModule(file: string, name: string): Promise<void>
  /** Gives the window as after a first start, with an empty folder: far quicker than another start. */
  renew(): Promise<Quillmere>
  /** Fails when the page reported an error since the last check. */
  checkErrors(): void
  close(): Promise<void>
}

/** Real keys like those of `type`, but the next one doesn't wait for the page to have shown the last. */
function typeQuickly({ keyboard }: Page): void {
  keyboard.type = async (text) => {
    const sent = [...text].flatMap((character) =>
      /[\n -~]/.test(character)
        ? [keyboard.down(character as KeyInput), keyboard.up(character as KeyInput)]
        : [keyboard.sendCharacter(character)],
    )
    await Promise.all(sent)
  }
}

/** Runs in the page. A timer of its own would come too late on a busy machine: the hand moves before any other acts. */
function keepHandMoving(): void {
  globalThis.handMoves = true
  const later = setTimeout as (act: () => void, time?: number) => number
  const afterMove = (act: () => void, time?: number) =>
    later(() => {
      if (handMoves) dispatchEvent(new Event('wheel'))
      act()
    }, time)
  Object.assign(globalThis, { setTimeout: afterMove })
}

/** A busy page hears of its new size some time later, and what was on its canvas then lies elsewhere. */
function resizeWholly(page: Page): void {
  const setViewport = page.setViewport.bind(page)
  page.setViewport = async (size) => {
    await setViewport(size)
    if (!size) return
    await page.waitForFunction(
      ({ width, height }) => {
        const { canvas, view } = app.vp
        const isLaidOut = innerWidth === width && innerHeight === height
        return (
          isLaidOut && view.width === Math.max(10, Math.round(canvas.getBoundingClientRect().width))
        )
      },
      {},
      size,
    )
  }
}

/** `appFolder` holds the built program. */
export async function launch(appFolder: string, options: LaunchOptions = {}): Promise<Quillmere> {
  const program = findBrowser()
  if (!program) throw new Error('No browser is installed. "npm test" installs one.')
  const root = await mkdtemp(join(options.parent ?? tmpdir(), 'quillmere-'))
  const userData = options.userData ?? join(root, 'Quillmere-data')
  const folder = join(root, 'documents')
  await mkdir(folder)

  const dialogs = new ScriptedDialogs()
  const shellOptions = {
    program,
    profile: join(userData, 'browser'),
    bridge: await readFile(join(appFolder, 'bridge.js'), 'utf8'),
    dialogs: options.answers ?? dialogs,
    headless: !options.visible,
    onPage: (page: Page) => watch(page),
  }
  const shell = options.browser
    ? new QuickShell(options.browser, shellOptions)
    : new BrowserShell(shellOptions)
  const errors: string[] = []
  function watch(page: Page) {
    page.setDefaultTimeout(60_000)
    typeQuickly(page)
    resizeWholly(page)
    void page.evaluateOnNewDocument(keepHandMoving)
    page.on('pageerror', (error) => errors.push(String((error as Error).stack ?? error)))
    page.on('console', (line) => {
      if (line.type() === 'error') errors.push(`console: ${line.text()}`)
    })
  }

  const host = await startHost({
    shell,
    argv: ['quillmere', ...(options.args ?? [])],
    cwd: folder,
    appFolder,
    version: 'test',
    userData,
    documents: folder,
  })
  if (!host) throw new Error('another copy holds the user-data folder')

  const quillmere: Quillmere = {
    host,
    page: shell.page,
    dialogs,
    folder,
    userData,
    async screenshot(name) {
      await mkdir('test/output', { recursive: true })
      const path = `test/output/${name}.png` as const
      await shell.page.screenshot({ path })
      return path
    },
    async addModule(file, name) {
      const { outputFiles } = await build({
        entryPoints: [file],
        bundle: true,
        format: 'iife',
        globalName: name,
        write: false,
      })
      await shell.page.evaluate(`${outputFiles[0].text}; globalThis.${name} = ${name}`)
    },
    async renew() {
      await shell.page.evaluate(async () => {
        for (const tab of app.tabs) {
          tab.session.markSaved()
          tab.places.block?.session.markSaved()
          // A copy left behind would hold the window, and be offered by the next start.
          await app.autosave.discard(tab)
        }
        app.closeConfirmed = true
      })
      await shell.page.setViewport(null)
      const { settings, stores } = host.services
      await stores.written()
      const changed = Object.keys((await stores.loadJson('settings.json')) ?? {})
      await settings.set(Object.fromEntries(changed.map((key) => [key, undefined])))
      await shell.page.reload()
      dialogs.shown.length = 0
      await rm(folder, { recursive: true })
      await mkdir(folder)
      return quillmere
    },
    async close() {
      await host.end()
      await rm(root, { recursive: true, force: true, maxRetries: 5 })
    },
    checkErrors() {
      const found = errors.splice(0)
      if (found.length) throw new Error(`The page reported errors:\n${found.join('\n')}`)
    },
  }
  return quillmere
}
