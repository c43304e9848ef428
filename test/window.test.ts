import { execFile, spawn } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { expect, inject, onTestFinished, test, vi } from 'vitest'
import { nativeDialogs } from '../host/shell/nativeDialogs.ts'
import { nameWindow } from '../host/shell/xWindows.ts'
import type { Quillmere } from './harness/launch.ts'
import { openQuillmere, sharedQuillmere } from './harness/quillmere.ts'
import { hand, hasPrograms, startScreen, startWindowManager } from './harness/screen.ts'

/**
 * Unsaved work in a page that is not ready yet, as its guard shows it; the browser heeds it once the
 * user has clicked.
 */
async function holdWindow({ page, host }: Quillmere) {
  await expect.poll(() => host.services.launch.windowIsReady).toBe(true)
  host.services.launch.windowClosed()
  await page.evaluate(
    'hold = (event) => event.preventDefault(); addEventListener("beforeunload", hold)',
  )
  await page.mouse.click(300, 300)
}

const quillmere = sharedQuillmere()

test('content of every size travels between page and host unharmed', async () => {
  const { page, dialogs, folder } = quillmere()
  const path = join(folder, 'large.dxf')
  dialogs.answerNext(path)
  const same = await page.evaluate(async () => {
    const bytes = new Uint8Array(20_000_001).map((_, index) => (index * 2654435761) >>> 24)
    const saved = await api.saveFile({ bytes })
    const back = await api.readFile(saved?.path ?? '')
    return back.length === bytes.length && back.every((byte, index) => byte === bytes[index])
  })
  expect(same).toBe(true)
  expect((await readFile(path)).length).toBe(20_000_001)
})

test('a file dropped on the window is opened by its path, which the page cannot name', async () => {
  const { page, folder } = quillmere()
  const path = join(folder, 'plan.dxf')
  await writeFile(path, 'drawing')
  await page.evaluate(() => {
    addEventListener('drop', async (event) => {
      const [file] = event.dataTransfer?.files ?? []
      Object.assign(globalThis, { dropped: await api.openDropped?.(file) })
    })
  })
  const session = await page.createCDPSession()
  const data = { items: [], files: [path], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: 200, y: 200, data })
  await page.waitForFunction('globalThis.dropped !== undefined')
  expect(await page.evaluate('dropped')).toEqual({ path, name: 'plan.dxf' })
  expect(await page.evaluate('api.openDropped(new File(["x"], "plan.dxf"))')).toBeNull()
})

test.runIf(process.platform === 'linux')(
  'a file whose name would end the browser is refused before its drop, a drawing never',
  async () => {
    const { page, folder } = quillmere()
    await page.evaluate(() => {
      const effects: unknown[] = []
      Object.assign(globalThis, { effects })
      for (const kind of ['dragenter', 'dragover'] as const)
        addEventListener(kind, (event) => {
          effects.push(event.defaultPrevented && event.dataTransfer?.dropEffect)
        })
    })
    const session = await page.createCDPSession()
    for (const [names, effect] of [
      [['plan.dxf'], 'copy'],
      [['plan.bin'], 'none'],
      [['plan.bin', 'plan.dxf'], 'copy'],
    ] as const) {
      const files = names.map((name) => join(folder, name))
      for (const path of files) await writeFile(path, '')
      const data = { items: [], files, dragOperationsMask: 1 }
      for (const type of ['dragEnter', 'dragOver', 'dragCancel'] as const)
        await session.send('Input.dispatchDragEvent', { type, x: 200, y: 200, data })
      const effects = await page.evaluate('effects.splice(0)')
      expect(new Set(effects as string[])).toEqual(new Set([effect]))
    }
  },
)

test('the page can open no window, go nowhere else and load nothing foreign', async () => {
  const { page } = quillmere()
  const url = page.url()
  await page.evaluate(() => {
    open('/renderer/index.html?second')
    location.assign('/renderer/style.css')
  })
  await expect.poll(async () => (await page.browserContext().pages()).length).toBe(1)
  expect(page.url()).toBe(url)
  expect(await page.evaluate('api.version()')).toBe('test')
  const read = page.evaluate('navigator.clipboard.readText()')
  await expect(read).rejects.toThrow(/denied/)
})

test('closing with unsaved work asks, and the window stays until the work is settled', async () => {
  const quillmere = await openQuillmere()
  const { page, dialogs, host } = quillmere
  await holdWindow(quillmere)
  dialogs.answerNext(false)
  await page.close({ runBeforeUnload: true })
  await expect.poll(() => dialogs.shown.length).toBe(1)
  expect(dialogs.shown[0].options).toMatchObject({ stay: 'Keep working' })
  expect(await page.evaluate('1 + 1')).toBe(2)

  // From now on the window itself settles its work, and then closes.
  await page.evaluate(async () => {
    api.onCloseRequest(() => {
      removeEventListener('beforeunload', (globalThis as unknown as { hold: () => void }).hold)
    })
    await api.getLaunchFiles()
  })
  await page.close({ runBeforeUnload: true })
  await host.ended
  expect(dialogs.shown.length).toBe(1)
})

test('a program asked to end drops unsaved work only when the user says so', async () => {
  const quillmere = await openQuillmere()
  const { dialogs, host } = quillmere
  await holdWindow(quillmere)
  dialogs.answerNext(true)
  await host.quit()
  await host.ended
  expect(dialogs.shown).toHaveLength(1)
})

test('a second start hands its drawings to the running window and ends', async () => {
  const { page, folder, userData } = quillmere()
  await writeFile(join(folder, 'plan.dxf'), 'drawing')
  await page.evaluate(async () => {
    api.onOpenFile((file) => Object.assign(globalThis, { handedOver: file.name }))
    await api.getLaunchFiles()
  })
  await promisify(execFile)(
    process.execPath,
    [join(inject('appFolder'), 'program.js'), 'plan.dxf'],
    {
      cwd: folder,
      env: { ...process.env, PORTABLE_EXECUTABLE_DIR: dirname(userData), INIT_CWD: undefined },
    },
  )
  await page.waitForFunction('globalThis.handedOver === "plan.dxf"')
})

test.skipIf(!hasPrograms('Xvfb'))(
  'the window can be seen, and opens again where it was',
  async () => {
    await startScreen()
    const userData = await mkdtemp(join(tmpdir(), 'quillmere-seen-'))
    onTestFinished(() => rm(userData, { recursive: true, force: true, maxRetries: 5 }))

    const place = () => [screenX, screenY, innerWidth, innerHeight]
    const first = await openQuillmere({ userData, visible: true, ownBrowser: true })
    expect((await first.page.evaluate(place)).slice(2)).toEqual([1400, 900])
    await expect.poll(() => first.page.title()).toMatch(/^Untitled/)
    const session = await first.page.createCDPSession()
    const { windowId } = await session.send('Browser.getWindowForTarget')
    const bounds = { left: 120, top: 80, width: 1000, height: 700 }
    await session.send('Browser.setWindowBounds', { windowId, bounds })
    await expect.poll(() => first.page.evaluate(place)).toEqual([120, 80, 1000, 700])
    // The window looks twice a second where it is.
    await new Promise((resolve) => setTimeout(resolve, 800))
    await first.page.close({ runBeforeUnload: true })
    await first.host.ended

    const second = await openQuillmere({ userData, visible: true, ownBrowser: true })
    expect(await second.page.evaluate(place)).toEqual([120, 80, 1000, 700])
  },
)

test.skipIf(!hasPrograms('Xvfb', 'openbox'))('a window left maximised opens so', async () => {
  await startScreen()
  startWindowManager()
  const userData = await mkdtemp(join(tmpdir(), 'quillmere-maximised-'))
  onTestFinished(() => rm(userData, { recursive: true, force: true, maxRetries: 5 }))
  const bounds = { x: 120, y: 80, width: 1000, height: 700 }
  await writeFile(join(userData, 'window-state.json'), JSON.stringify({ bounds, maximized: true }))
  const { page } = await openQuillmere({ userData, visible: true, ownBrowser: true })
  await expect.poll(() => page.evaluate(() => innerWidth)).toBe(1600)
})

test.skipIf(!hasPrograms('Xvfb', 'openbox', 'xdotool', 'zenity'))(
  'a window that shows under a name made of an address gets its title, that of another program none',
  async () => {
    await startScreen()
    startWindowManager()
    const other = spawn('sh', ['-c', 'zenity --info --title=localhost_/; :'])
    onTestFinished(() => void other.kill())
    await hand('search', '--sync', '--onlyvisible', '--name', 'localhost_/')
    const own = spawn('zenity', ['--info', '--title=localhost_/'])
    onTestFinished(() => void own.kill())
    await nameWindow('localhost_/', 'Plan ä', AbortSignal.timeout(30_000))
    const found = ['--all', '--onlyvisible', '--pid', own.pid ?? 0, '--class', 'zenity']
    expect(await hand('search', ...found, 'getwindowname', '%@')).toBe('Plan ä')
  },
)

test.skipIf(!hasPrograms('Xvfb', 'openbox', 'xdotool', 'zenity'))(
  'a file dialog stays above the window, and the keys reach the drawing again after it',
  async () => {
    await startScreen()
    startWindowManager()
    const windowInFront = () => hand('getactivewindow', 'getwindowname').catch(() => '')

    vi.stubEnv('LC_ALL', 'C')
    const answers = nativeDialogs()
    const { page } = await openQuillmere({ visible: true, ownBrowser: true, answers })
    await expect.poll(windowInFront).toMatch(/^Untitled/)
    // The dialog suggests the drawing's name.
    await page.evaluate(() => {
      app.active!.file.name = 'höhe.dxf'
    })
    await hand('key', 'ctrl+s')
    await expect.poll(windowInFront).toBe('Save')
    const besideDialog = ['mousemove', '60', '500', 'click', '1', 'sleep', '0.5']
    await expect.poll(() => hand(...besideDialog).then(windowInFront)).toBe('Save')
    await hand('key', 'Return')
    await expect.poll(() => page.evaluate(() => app.active?.file.path)).toMatch(/\/höhe\.dxf$/)
    await expect.poll(windowInFront).toMatch(/he.dxf/)
    await hand('type', 'circle')
    await expect.poll(() => page.$eval('input#cmd', (box) => box.value)).toBe('circle')
  },
)
