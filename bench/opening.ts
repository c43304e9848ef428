/**
 * How a large drawing opens in the real window: until the first sign of progress, until its picture is
 * there, and for how long the window was held at a stretch, beside merely reading the file on the same
 * thread that the window reads it on.
 *
 *   npm run build && node scripts/bench.js opening [entities] [runs]
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Page } from 'puppeteer-core'
import { startHost } from '../host/main.ts'
import { BrowserShell } from '../host/shell/browserShell.ts'
import { ScriptedDialogs } from '../host/shell/fakeShell.ts'
import { findBrowser } from '../host/shell/findBrowser.js'
import { generateDrawing } from './generateDrawing.ts'

declare global {
  var watch: {
    started: number
    held: [at: number, length: number][]
    stages: [at: number, text: string][]
    picture: number
  }
}

/** All times in milliseconds. */
export interface OpeningTimes {
  read: number
  progress: number
  picture: number
  /** The longest stretches in which the window could do nothing else, and when they began. */
  held: string
  /** When each text of the progress display first showed. */
  stages: string
}

export async function measureOpening(count: number, runs: number): Promise<OpeningTimes[]> {
  const root = await mkdtemp(join(tmpdir(), 'quillmere-opening-'))
  const path = join(root, 'large.dxf')
  await writeFile(path, generateDrawing(count))
  const times: OpeningTimes[] = []
  try {
    for (let run = 0; run < runs; run++) times.push(await openOnce(join(root, `run-${run}`), path))
  } finally {
    await rm(root, { recursive: true, force: true, maxRetries: 5 })
  }
  return times
}

async function openOnce(userData: string, path: string): Promise<OpeningTimes> {
  const program = findBrowser()
  if (!program) throw new Error('No browser is installed.')
  const appFolder = resolve('dist')
  const dialogs = new ScriptedDialogs()
  const shell = new BrowserShell({
    program,
    profile: join(userData, 'browser'),
    bridge: await readFile(join(appFolder, 'bridge.js'), 'utf8'),
    dialogs,
    headless: true,
  })
  const host = await startHost({
    shell,
    argv: ['quillmere'],
    cwd: userData,
    appFolder,
    version: 'bench',
    userData,
    documents: userData,
  })
  if (!host) throw new Error('Another copy is running.')
  try {
    host.services.grants.grant(path)
    const read = await readingTime(shell.page, path)
    dialogs.answerNext([path])
    return { read, ...(await openingTimes(shell.page)) }
  } finally {
    await host.end()
  }
}

/** Until the reader has read it all. */
function readingTime(page: Page, path: string): Promise<number> {
  return page.evaluate(async (file) => {
    const blob = await api.readLargeFile?.(file)
    const started = performance.now()
    const worker = new Worker('readerWorker.js', { type: 'module' })
    await new Promise<void>((resolve) => {
      worker.onmessage = ({ data }) => data.progress === 100 && resolve()
      worker.postMessage({ blob })
    })
    worker.terminate()
    return performance.now() - started
  }, path)
}

async function openingTimes(page: Page): Promise<Omit<OpeningTimes, 'read'>> {
  await page.evaluate(() => {
    globalThis.watch = { started: 0, held: [], stages: [], picture: 0 }
    const toast = document.getElementById('toast') as HTMLElement
    const title = document.getElementById('title') as HTMLElement
    addEventListener('keydown', () => {
      watch.started ||= performance.now()
    })
    new PerformanceObserver((list) => {
      for (const { startTime, duration } of list.getEntries()) {
        watch.held.push([startTime - watch.started, duration])
      }
    }).observe({ type: 'longtask' })
    const look = () => {
      const now = performance.now() - watch.started
      const text = (toast.textContent ?? '').replace(/[\d%]+/g, '').trim()
      if (text && watch.stages.at(-1)?.[1] !== text) watch.stages.push([now, text])
      // The drawing's own frame was asked for before this one, so it is on the canvas in the next.
      if (!watch.picture && title.textContent?.includes('large')) {
        requestAnimationFrame(() => {
          watch.picture = performance.now() - watch.started
        })
      } else requestAnimationFrame(look)
    }
    look()
  })
  await page.keyboard.down('Control')
  await page.keyboard.press('o')
  await page.keyboard.up('Control')
  await page.waitForFunction('watch.picture > 0', { timeout: 300_000 })
  const { held, stages, picture } = await page.evaluate(() => watch)
  const longest = held.sort((a, b) => b[1] - a[1]).slice(0, 5)
  return {
    progress: Math.round(stages[0][0]),
    picture: Math.round(picture),
    held: longest.map(([at, length]) => `${Math.round(length)} at ${Math.round(at)}`).join(', '),
    stages: stages.map(([at, text]) => `${Math.round(at)} ${text}`).join(', '),
  }
}
