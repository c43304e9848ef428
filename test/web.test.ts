/** The window as a plain page: any static server, any browser, no host. */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { context } from 'esbuild'
import { expect, inject, onTestFinished, test } from 'vitest'
import { generateDrawing } from '../bench/generateDrawing.ts'
import type { App } from '../renderer/app/app.ts'
import type { Api } from '../src/api/contract.ts'
import { readDxf } from '../src/core/dxf/read/readDxf.ts'
import { runningBrowser } from './harness/quickShell.ts'

declare global {
  var api: Api
  var app: App
}

/** Safari refuses to observe the box of device pixels. */
function observeAsSafari(): void {
  Reflect.deleteProperty(ResizeObserverEntry.prototype, 'devicePixelContentBoxSize')
  const { observe } = ResizeObserver.prototype
  ResizeObserver.prototype.observe = function (element, options) {
    if (options?.box === 'device-pixel-content-box') throw new TypeError('box')
    observe.call(this, element, options)
  }
}

test('a drawing is opened, drawn in and saved as a download', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quillmere-web-'))
  const server = await context({ logLevel: 'silent' })
  const { port } = await server.serve({
    servedir: join(inject('appFolder'), 'renderer'),
    host: '127.0.0.1',
  })
  const browser = await runningBrowser(inject('browser'))
  const window = await browser.createBrowserContext({
    downloadBehavior: { policy: 'allow', downloadPath: folder },
  })
  onTestFinished(async () => {
    await window.close()
    await server.dispose()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  })
  const page = await window.newPage()
  const errors: unknown[] = []
  page.on('pageerror', (error) => errors.push(error))
  await page.evaluateOnNewDocument(observeAsSafari)
  await page.goto(`http://localhost:${port}`)
  await page.waitForFunction('globalThis.app?.file')

  // Who pressed these would close all drawings, or leave them.
  await page.evaluate(() => app.help.open('keyboard-shortcuts'))
  const shown = await page.evaluate(() => document.body.innerHTML)
  expect(shown).toContain('<kbd>Ctrl+S</kbd>')
  expect(shown).not.toMatch(/Ctrl\+(Shift\+)?(N|W|F4|Tab)\b/)
  await page.keyboard.press('Escape')

  await writeFile(join(folder, 'plan.dxf'), generateDrawing(20))
  const [chooser] = await Promise.all([
    page.waitForFileChooser(),
    page.evaluate(() => void app.open()),
  ])
  await chooser.accept([join(folder, 'plan.dxf')])
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('plan.dxf')
  for (const entry of ['l', '0,0', '30,40', '']) {
    await page.keyboard.type(entry)
    await page.keyboard.press('Enter')
  }
  const afterPrinting = await page.evaluate(async () => {
    const after: unknown[] = []
    for (const focus of [() => app.vp.canvas.focus(), () => app.vp.canvas.blur()]) {
      focus()
      const { ok } = await api.print(new TextEncoder().encode('%PDF-1.7'))
      after.push(ok, document.activeElement?.tagName)
    }
    return after
  })
  expect(afterPrinting).toEqual([true, 'CANVAS', true, 'BODY'])

  await rm(join(folder, 'plan.dxf'))
  expect(await page.evaluate(() => app.save())).toBe(true)
  const saved = () => readFile(join(folder, 'plan.dxf')).catch(() => new Uint8Array())
  await expect.poll(async () => (await saved()).length).toBeGreaterThan(0)
  expect(readDxf(await saved()).entities).toHaveLength(21)
  expect(errors).toEqual([])
})
