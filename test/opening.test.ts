import { mkdtemp, readFile, rm, unlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { generateDrawing } from '../bench/generateDrawing.ts'
import type { App } from '../renderer/app/app.ts'
import { readDxf } from '../src/core/dxf/read/readDxf.ts'
import { compareDocuments } from '../src/core/dxf/readBack.ts'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { addEntity, newDocument } from '../src/core/model/document.ts'
import { makeCircle } from '../src/core/model/entities.ts'
import { SpatialIndex } from '../src/core/pick/spatialIndex.ts'
import { buildScene } from '../src/core/scene/scene.ts'
import { openQuillmere, sharedQuillmere } from './harness/quillmere.ts'

declare global {
  var app: App
}

const shared = sharedQuillmere()

test('opening a large drawing can be cancelled, and shows all of it when it is not', async () => {
  const { page, dialogs, folder } = shared()
  const bytes = generateDrawing(40_000)
  const path = join(folder, 'large.dxf')
  await writeFile(path, bytes)
  const opening = () => page.evaluate(() => void app.open())
  const toast = () => page.$eval('#toast', (shown) => shown.textContent)
  const name = () => page.evaluate(() => app.file.name)

  dialogs.answerNext([path])
  await opening()
  await page.waitForFunction(() => /\d+%/.test(document.getElementById('toast')?.textContent ?? ''))
  await page.click('#toast button')
  await expect.poll(toast).toBe('Opening large.dxf was cancelled.')
  expect(await name()).toBe('Untitled.dxf')

  dialogs.answerNext([path])
  await opening()
  await expect.poll(name).toBe('large.dxf')
  const doc = readDxf(bytes)
  const { items, indexed } = await page.evaluate(() => {
    const { scene, index } = app.vp
    return { items: scene?.count, indexed: index?.size }
  })
  expect(items).toBe(buildScene(doc).count)
  expect(indexed).toBe(new SpatialIndex(doc).size)

  expect(await page.evaluate(() => app.save())).toBe(true)
  expect(compareDocuments(doc, readDxf(await readFile(path)), 5)).toMatchObject({ ok: true })
})

test('a drawing that two threads could not hold at once opens; one that the window can not hold is refused', async () => {
  const { page, dialogs, folder } = shared()
  const bytes = generateDrawing(20_000)
  const path = join(folder, 'huge.dxf')
  await writeFile(path, bytes)
  let footprint = 0
  const doc = readDxf(bytes, {
    onFootprint: (taken) => {
      footprint = taken
    },
  })
  const open = async (memory: number) => {
    dialogs.answerNext([path])
    await page.evaluate((jsHeapSizeLimit) => {
      Object.defineProperty(performance, 'memory', {
        value: { jsHeapSizeLimit },
        configurable: true,
      })
      void app.open()
    }, memory)
  }

  // What is open takes room, too.
  await page.evaluate(() => app.closeTab())
  await open(footprint)
  const refusal = () => page.$eval('#dlg', (dialog) => dialog.textContent)
  await expect.poll(refusal).toContain('too large for the memory of the window')
  await page.keyboard.press('Enter')
  await open(2 * footprint)
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('huge.dxf')
  const held = await page.evaluate(() => {
    const { scene, index } = app.vp
    // Without this the tests that follow would have as little.
    Reflect.deleteProperty(performance, 'memory')
    return { items: scene?.count, indexed: index?.size }
  })
  expect(held).toEqual({ items: buildScene(doc).count, indexed: new SpatialIndex(doc).size })
})

test('a drawing opens on the view that it was saved with, unless that shows nothing or nobody chose it', async () => {
  const { page } = await shared().renew()
  const view = (x: number, y: number, height: number) =>
    `0\nSECTION\n2\nTABLES\n0\nVPORT\n2\n*Active\n12\n${x}\n22\n${y}\n40\n${height}\n41\n1.5\n0\nENDSEC\n`
  const lines = [
    [0, 0, 10, 10],
    [10, 10, 1000, 500],
  ].map(([x1, y1, x2, y2]) => `0\nLINE\n10\n${x1}\n20\n${y1}\n11\n${x2}\n21\n${y2}\n`)
  const seenAt = async (saved: string) => {
    const text = `${saved}0\nSECTION\n2\nENTITIES\n${lines.join('')}0\nENDSEC\n0\nEOF\n`
    return page.evaluate(async (text) => {
      const bytes = new TextEncoder().encode(text)
      await app.openFromFile({ path: null, name: 'plan.dxf', bytes })
      const { cx, cy } = app.vp.view
      return [cx, cy].map(Math.round)
    }, text)
  }
  expect(await seenAt(view(5, 5, 20))).toEqual([5, 5])
  const whole = [500, 250]
  // Within the boxes of the lines, but beside them; then the view of a new drawing.
  expect(await seenAt(view(700, 100, 20))).toEqual(whole)
  expect(await seenAt(view(8.9, 4.5, 9))).toEqual(whole)
})

test('the last session is offered, and says which of its files are gone', async () => {
  const root = await mkdtemp(join(tmpdir(), 'quillmere-session-'))
  onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }))
  const userData = join(root, 'data')
  const paths = ['a', 'b', 'gone'].map((name) => join(root, `${name}.dxf`))
  for (const path of paths) await writeFile(path, generateDrawing(10))
  const open = () => [...app.tabs.map(({ file }) => file.name), app.file.name]

  const first = await openQuillmere({ userData, args: paths })
  await expect.poll(() => first.page.evaluate(open)).toHaveLength(4)
  await first.page.evaluate(() => app.switchTo(app.tabs[0]))
  await first.page.evaluate(() => void app.closeAll())
  await first.host.ended
  await unlink(paths[2])

  const { page } = await openQuillmere({ userData })
  await page.locator('#last-session ::-p-text(Reopen last session)').click()
  await expect.poll(() => page.evaluate(open)).toEqual(['a.dxf', 'b.dxf', 'a.dxf'])
  const listed = () => page.$eval('#dlg', (dialog) => dialog.textContent)
  await expect.poll(listed).toContain(`gone.dxf${root}`)
})

test('the hint on map coordinates shows only over the drawing that it speaks of', async () => {
  const { page, dialogs, folder } = shared()
  const doc = newDocument()
  doc.units = 4
  addEntity(doc, makeCircle({ x: 500_000, y: 5_400_000 }, 100))
  const path = join(folder, 'map.dxf')
  await writeFile(path, writeDxf(doc))
  dialogs.answerNext([path])
  await page.evaluate(() => app.open())
  const isShown = () => page.$eval('#units-hint', (hint) => hint.checkVisibility())
  expect(await isShown()).toBe(true)
  await page.evaluate(() => app.newDrawing())
  expect(await isShown()).toBe(false)
  await page.evaluate(() => app.cycleTab(-1))
  expect(await isShown()).toBe(true)
})
