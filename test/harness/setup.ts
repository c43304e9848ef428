/**
 * What all window tests use: the program, built apart from the copy that "npm start" runs, a running
 * browser, and a folder for their files.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { launch } from 'puppeteer-core'
import type { TestProject } from 'vitest/node'
import { findBrowser } from '../../host/shell/findBrowser.js'
import { build } from '../../scripts/build.js'

declare module 'vitest' {
  interface ProvidedContext {
    appFolder: string
    testFolder: string
    /** Where the browser is reached. */
    browser: string
  }
}

const SWITCHES = [
  '--hide-scrollbars',
  // Parts of the browser's own windows that no test sees, each as costly as a page.
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup',
]

export default async function setup(project: TestProject) {
  // Inside the project, where the program finds its packages.
  const dist = fileURLToPath(new URL('../../dist', import.meta.url))
  await mkdir(dist, { recursive: true })
  const appFolder = await mkdtemp(join(dist, 'test-'))
  const testFolder = await mkdtemp(join(tmpdir(), 'quillmere-'))
  const program = findBrowser()
  if (!program) throw new Error('No browser is installed. "npm test" installs one.')
  const [browser] = await Promise.all([
    launch({
      executablePath: program,
      // The browser refuses to start as root with its sandbox on.
      args: process.getuid?.() === 0 ? [...SWITCHES, '--no-sandbox'] : SWITCHES,
      defaultViewport: null,
      timeout: 120_000,
    }),
    build(appFolder),
  ])
  project.provide('appFolder', appFolder)
  project.provide('testFolder', testFolder)
  project.provide('browser', browser.wsEndpoint())
  return async () => {
    await browser.close()
    for (const folder of [appFolder, testFolder])
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
