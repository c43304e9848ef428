/** The window as a plain page: any static server, any browser, no host. */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { context } from 'esbuild'
import { expect, inject, onTestFinished, test } from 'vitest'
import { generateDrawing } from '../bench/generateDrawing.ts'
import type { App } from '../renderer/app/app.ts'
import { readDxf } from '../src/core/dxf/read/readDxf.ts'
import { runningBrowser } from './harness/quickShell.ts'

declare global {
  var app: App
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
  await page.goto(`http://localhost:${port}`)
  await page.waitForFunction('globalThis.app?.file')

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
  await rm(join(folder, 'plan.dxf'))
  expect(await page.evaluate(() => app.save())).toBe(true)
  const saved = () => readFile(join(folder, 'plan.dxf')).catch(() => new Uint8Array())
  await expect.poll(async () => (await saved()).length).toBeGreaterThan(0)
  expect(readDxf(await saved()).entities).toHaveLength(21)
  expect(errors).toEqual([])
})
