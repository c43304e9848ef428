/**
 * Runs the real program for a test: the host with a user-data folder of its own, the real page in a
 * real browser. The test plays the user, with the pointer, the keys and the answers to dialogs.
 */
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import type { Page } from 'puppeteer-core'
import { afterAll, afterEach, beforeAll, inject, onTestFinished } from 'vitest'
import { type Host, startHost } from '../../host/main.ts'
import { BrowserShell } from '../../host/shell/browserShell.ts'
import { ScriptedDialogs } from '../../host/shell/fakeShell.ts'
import { findBrowser } from '../../host/shell/findBrowser.js'
import type { Api } from '../../src/api/contract.ts'

declare global {
  /** What functions given to `page.evaluate` see. */
  var api: Api
}

export interface LaunchOptions {
  /** The command line after the program's name, such as drawings to open. */
  args?: string[]
  /** A folder kept from an earlier start; a new one otherwise. */
  userData?: string
  /** A window that can be seen, on the display of the environment. */
  visible?: boolean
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
  /** Fails when the page reported an error since the last check. */
  checkErrors(): void
  close(): Promise<void>
}

/** Starts the program; it ends with the test, which fails when the page had an error. */
export async function openQuillmere(options: LaunchOptions = {}): Promise<Quillmere> {
  const quillmere = await launch(options)
  onTestFinished(async () => {
    await quillmere.close()
    quillmere.checkErrors()
  })
  return quillmere
}

/** One program for all tests of a file, which is much quicker: `const quillmere = sharedQuillmere()`. */
export function sharedQuillmere(options: LaunchOptions = {}): () => Quillmere {
  let quillmere: Quillmere
  beforeAll(async () => {
    quillmere = await launch(options)
  })
  afterEach(() => quillmere.checkErrors())
  afterAll(() => quillmere?.close())
  return () => quillmere
}

async function launch(options: LaunchOptions): Promise<Quillmere> {
  const program = findBrowser()
  if (!program) throw new Error('No browser is installed. "npm test" installs one.')
  const appFolder = inject('appFolder')
  const root = await mkdtemp(join(tmpdir(), 'quillmere-test-'))
  const userData = options.userData ?? join(root, 'Quillmere-data')
  const folder = join(root, 'documents')
  await mkdir(folder)

  const dialogs = new ScriptedDialogs()
  const shell = new BrowserShell({
    program,
    profile: join(userData, 'browser'),
    bridge: await readFile(join(appFolder, 'bridge.js'), 'utf8'),
    dialogs,
    headless: !options.visible,
    onPage: (page) => watch(page),
  })
  const errors: string[] = []
  function watch(page: Page) {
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

  return {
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
    async close() {
      await host.end()
      await rm(root, { recursive: true, force: true, maxRetries: 5 })
    },
    checkErrors() {
      const found = errors.splice(0)
      if (found.length) throw new Error(`The page reported errors:\n${found.join('\n')}`)
    },
  }
}
