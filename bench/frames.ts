/**
 * How steadily a large drawing follows the hand in the real window: the time between the browser's frames
 * while it is panned and zoomed with the pointer, at several depths, and how soon a picture drawn anew
 * begins to show.
 *
 *   npm run build && node scripts/bench.js frames [entities] [runs]
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Page } from 'puppeteer-core'
import { startHost } from '../host/main.ts'
import { BrowserShell } from '../host/shell/browserShell.ts'
import { ScriptedDialogs } from '../host/shell/fakeShell.ts'
import { findBrowser } from '../host/shell/findBrowser.js'
import type { App } from '../renderer/app/app.ts'
import { generateDrawing } from './generateDrawing.ts'

declare global {
  var app: App
  var gaps: number[]
}

/** Milliseconds between frames. */
interface FrameTimes {
  frames: number
  median: number
  most: number
  longest: number
}

/**
 * Returns one set of times per run, all taken in the same window with the drawing opened once.
 */
export async function measureFrames(count: number, runs: number): Promise<object[]> {
  const program = findBrowser()
  if (!program) throw new Error('No browser is installed.')
  // The drawing, the browser profile and the user data all go into this folder, so that removing
  // it clears everything away.
  const root = await mkdtemp(join(tmpdir(), 'quillmere-frames-'))
  const path = join(root, 'large.dxf')
  await writeFile(path, generateDrawing(count))
  const appFolder = resolve('dist')
  const shell = new BrowserShell({
    program,
    profile: join(root, 'browser'),
    bridge: await readFile(join(appFolder, 'bridge.js'), 'utf8'),
    dialogs: new ScriptedDialogs(),
    headless: !process.env.DISPLAY,
  })
  const host = await startHost({
    shell,
    argv: ['quillmere', path],
    cwd: root,
    appFolder,
    version: 'bench',
    userData: root,
    documents: root,
  })
  if (!host) throw new Error('Another copy is running.')
  try {
    const { page } = shell
    // Ready once the document has at least as many entities as were written and the view has
    // finished its work. Large drawings get up to five minutes.
    await page.waitForFunction(
      (least) => globalThis.app?.doc?.entities.length >= least && !app.vp.busy,
      { timeout: 300_000 },
      count,
    )
    await watchFrames(page)
    const results: object[] = []
    for (let run = 0; run < runs; run++) results.push(await playHand(page))
    return results
  } finally {
    // The host has to end first, since the browser's profile lies in the folder that is removed
    // next. Files that are still held for a moment are covered by the retries.
    await host.end()
    await rm(root, { recursive: true, force: true, maxRetries: 5 })
  }
}

/**
 * Starts a loop that asks for a frame in every frame and goes on as long as the page lives. One
 * start therefore serves all runs, and a second would record each frame twice.
 */
function watchFrames(page: Page): Promise<void> {
  return page.evaluate(() => {
    globalThis.gaps = []
    let last = performance.now()
    const next = (now: number) => {
      gaps.push(now - last)
      last = now
      requestAnimationFrame(next)
    }
    requestAnimationFrame(next)
  })
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/**
 * Gaps are those recorded while play runs. Emptying the list beforehand drops the frames of the
 * pauses between the parts.
 */
async function during(page: Page, play: () => Promise<void>): Promise<FrameTimes> {
  await page.evaluate(() => void gaps.splice(0))
  await play()
  const sorted = (await page.evaluate(() => gaps.splice(0))).sort((a, b) => a - b)
  // The value below which the given share of gaps lies, to a tenth of a millisecond. With 61 gaps,
  // 0.95 takes index 57, and 16.667 shows as 16.7.
  const at = (share: number) =>
    Math.round(sorted[Math.floor(share * (sorted.length - 1))] * 10) / 10
  return { frames: sorted.length, median: at(0.5), most: at(0.95), longest: at(1) }
}

/**
 * Each part starts at the depth that the one before it left, so the order of the parts matters.
 * The 6 and 10 turns inwards are taken back by the 16 outwards.
 */
async function playHand(page: Page): Promise<object> {
  const [x, y] = [600, 400]
  const pan = async (reach: number) => {
    await page.mouse.move(x, y)
    await page.mouse.down({ button: 'middle' })
    const times = await during(page, async () => {
      for (let step = 1; step <= 60; step++) {
        // Out and back again: with a reach of 10 the pointer gets 300 pixels away at step 30 and
        // is back at step 60. The view so ends where it began, and the pointer stands at the same
        // place for the wheel.
        const way = (step < 30 ? step : 60 - step) * reach
        await page.mouse.move(x + way, y + way / 3)
        await pause(12)
      }
    })
    await page.mouse.up({ button: 'middle' })
    // Time for the view to settle, outside the measured part, so that late drawing does not spill
    // into the next one.
    await pause(2000)
    return times
  }
  const wheel = async (deltaY: number, turns: number) => {
    const times = await during(page, async () => {
      for (let turn = 0; turn < turns; turn++) {
        await page.mouse.wheel({ deltaY })
        await pause(30)
      }
    })
    await pause(2000)
    return times
  }
  await page.evaluate(() => app.vp.zoomExtents())
  await pause(2500)
  const times: Record<string, unknown> = {}
  times['pan, everything in view'] = await pan(10)
  times['wheel in'] = await wheel(-100, 6)
  times['pan, a quarter in view'] = await pan(10)
  times['fast pan'] = await pan(30)
  times['wheel further in'] = await wheel(-100, 10)
  times['pan, a street in view'] = await pan(10)
  times['wheel out'] = await wheel(100, 16)
  // Timed inside the page, so that the way between the processes is not counted. The clock starts
  // after invalidate and covers the one call of render.
  times.firstSlice = await page.evaluate(() => {
    app.vp.invalidate()
    const started = performance.now()
    app.vp.render()
    return Math.round(performance.now() - started)
  })
  return times
}
