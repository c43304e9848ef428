import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { addBlock, addEntity, newDocument } from '../src/core/model/document.ts'
import { entityHead, makeInsert, makeLine } from '../src/core/model/entities.ts'
import type { Document } from '../src/core/model/types.ts'
import { imageFromTags } from '../src/core/objects/image.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const at = (x: number, y: number) => ({ x, y })

/** A drawing of one line with these references, each placed at (0, 0). */
function drawing(...references: string[]): Document {
  const doc = newDocument()
  addEntity(doc, makeLine(at(0, 0), at(10, 0)))
  for (const path of references) {
    addBlock(doc, path.replace(/\W/g, '-')).xref = { path, status: 'pending' }
    addEntity(doc, makeInsert(path.replace(/\W/g, '-'), at(0, 0)))
  }
  return doc
}

function addPicture(doc: Document, path: string, x: number) {
  const picture = imageFromTags([
    [10, String(x)],
    [20, '0'],
    [11, '5'],
    [22, '5'],
    [13, '2'],
    [23, '2'],
  ])
  addEntity(doc, {
    ...entityHead('IMAGE'),
    ...picture,
    path,
    def: { path, size: at(2, 2), pixel: at(1, 1), units: 0, loaded: 1 },
  })
}

/** Two by two pixels of pure green. */
const green = () => {
  const bytes = Buffer.alloc(54 + 16)
  bytes.write('BM')
  for (const [place, value] of [
    [2, 70],
    [10, 54],
    [14, 40],
    [18, 2],
    [22, 2],
    [34, 16],
  ]) {
    bytes.writeUInt32LE(value, place)
  }
  bytes.writeUInt32LE(1 + (24 << 16), 26)
  for (const pixel of [54, 57, 62, 65]) bytes[pixel + 1] = 255
  return bytes
}

/** A bitmap of 3.6 gigabytes in 54 bytes. */
const bomb = () => {
  const bytes = green().subarray(0, 54)
  bytes.writeUInt32LE(30000, 18)
  bytes.writeUInt32LE(30000, 22)
  return bytes
}

const shared = sharedQuillmere()

async function save(name: string, content: Document | Buffer): Promise<string> {
  const path = join(shared().folder, name)
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, Buffer.isBuffer(content) ? content : writeDxf(content))
  return path
}

function open(path: string): Promise<void> {
  const { page, dialogs } = shared()
  dialogs.answerNext([path])
  return page.evaluate(() => {
    void app.open()
  })
}

const text = () =>
  shared().page.evaluate(() => document.querySelector<HTMLElement>('#dlg[open]')?.textContent ?? '')
const answer = (label: string) =>
  shared().page.locator(`#dlg[open] .buttons ::-p-text(${label})`).click()

test('a file beside the drawing never stands for another one of its name', async () => {
  const house = drawing()
  addPicture(house, 'logo.bmp', 20)
  const meant = [await save('house/plan.dxf', house), await save('house/logo.bmp', green())]
  await save('cables/logo.bmp', green())
  await open(await save('cables/plan.dxf', drawing('..\\house\\plan.dxf')))
  for (const path of meant) {
    await expect.poll(text).toContain(path)
    await answer('Load')
  }
  const shown = () =>
    shared().page.evaluate(() => {
      const { blocks, images } = app.fileDoc
      const references = [...blocks.values()].flatMap(({ xref }) => xref?.resolved ?? [])
      return [...references, ...[...(images?.values() ?? [])].map(({ file }) => file)]
    })
  await expect.poll(shown).toEqual(meant)
})

test('a file that stands in for one on another server is named as such', async () => {
  const { page } = shared()
  await save('sent/site.dxf', drawing())
  await open(await save('sent/wires.dxf', drawing('\\\\archive\\jobs\\site.dxf')))
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('wires.dxf')
  expect(await text()).toBe('')
  await page.keyboard.type('xref\n')
  await expect.poll(text).toContain('Its path leads to \\\\archive\\jobs;')
  await answer('Close')
})

test('a reference is loaded when something places it, and not asked about before', async () => {
  const { page } = shared()
  const file = await save('old/erased.dxf', drawing())
  const plan = drawing()
  addBlock(plan, 'ERASED').xref = { path: '../old/erased.dxf', status: 'pending' }
  await open(await save('new/site.dxf', plan))
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('site.dxf')
  expect(await text()).toBe('')

  await page.evaluate(() => app.setTool('insert'))
  await answer('OK')
  await page.keyboard.type('5,5\n')
  await expect.poll(text).toContain(file)
  await answer('Load')
  const state = () => page.evaluate(() => app.fileDoc.blocks.get('ERASED')?.xref?.status)
  await expect.poll(state).toBe('loaded')
})

test('files elsewhere are read once the user agrees, and what is missing is told', async () => {
  const { page } = shared()
  await save('library/detail.dxf', drawing())
  await save('library/house.dxf', drawing('detail.dxf'))
  await save('library/green.bmp', green())
  await save('jobs/near.dxf', drawing('..\\library\\detail.dxf', 'lost.dxf'))
  await save('jobs/bomb.bmp', bomb())
  const plan = drawing('near.dxf', '..\\library\\house.dxf', 'gone.dxf', 'plan.dxf')
  addPicture(plan, '..\\library\\green.bmp', 20)
  addPicture(plan, 'bomb.bmp', 40)
  addPicture(plan, 'scan.tif', 60)
  const path = await save('jobs/plan.dxf', plan)

  await open(path)
  await expect.poll(text).toContain('library/house.dxf')
  expect(await text()).toContain('library/green.bmp')
  await answer('Load')
  // What the house refers to lies elsewhere too, and is known only now.
  await expect.poll(text).toContain('Opened with limitations')
  expect(await page.$$eval('#dlg li', (lines) => lines.map((line) => line.textContent))).toEqual([
    '1 external reference not found (shown as its path in red): gone.dxf.',
    '1 external reference of other references not found (left out there): lost.dxf.',
    'Raster images not found (shown as a red frame with the file name): bomb.bmp.',
    "Raster images of a format that can't be shown (PNG, JPEG, BMP and GIF can): scan.tif.",
  ])
  await answer('OK')
  const { loaded, unsaved } = await page.evaluate(() => {
    const { blocks, images } = app.fileDoc
    const references = [...blocks.values()].flatMap(({ xref }) => xref?.status ?? [])
    const pictures = [...images!.values()].map(({ status }) => status)
    const nested = [...blocks].filter(([name]) => /detail-dxf$/.test(name))
    return {
      loaded: [...references, ...pictures, ...nested.map(([, { entities }]) => entities.length)],
      unsaved: app.session.dirty,
    }
  })
  expect(unsaved).toBe(false)
  expect(loaded).toEqual([
    'loaded',
    'loaded',
    'notfound',
    'circular',
    'loaded',
    'unreadable',
    'notfound',
    1,
    1,
  ])
  const colour = () =>
    page.evaluate(() => {
      app.vp.render()
      const { x, y } = app.vp.toScreen({ x: 25, y: 5 })
      const { dpr } = app.vp
      return [...app.vp.ctx.getImageData(x * dpr, y * dpr, 1, 1).data]
    })
  expect(await colour()).toEqual([0, 255, 0, 255])

  // A drawing without a folder shows it as well.
  await page.keyboard.type('all\ncopyclip\n')
  await expect.poll(() => page.$eval('#toast', (e) => e.textContent)).toMatch('copied')
  await page.evaluate(() => {
    app.newDrawing()
  })
  await page.keyboard.type('pasteorig\n')
  await expect.poll(() => page.evaluate(() => app.doc.entities.length)).toBeGreaterThan(0)
  await page.keyboard.type('ze\n')
  await expect.poll(colour).toEqual([0, 255, 0, 255])

  // "Don't load" holds for this drawing until the program ends.
  const other = await save('jobs/other.dxf', drawing('..\\library\\house.dxf'))
  const refusal = '1 external reference not loaded (outside the drawing folder): house.dxf.'
  await open(other)
  await expect.poll(text).toContain('Files outside the drawing folder')
  await page.keyboard.press('Escape')
  await expect.poll(text).toContain(refusal)
  await answer('OK')
  await page.evaluate(() => app.closeTab())
  await open(other)
  await expect.poll(text).toContain(refusal)
  await answer('OK')
})

test('a picture pasted after its drawing was closed is named, as it does not show yet', async () => {
  const { page } = shared()
  const plan = drawing()
  addPicture(plan, 'logo.bmp', 20)
  await save('old/logo.bmp', green())
  await open(await save('old/plan.dxf', plan))
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('plan.dxf')
  const said = () => page.$eval('#toast', (e) => e.textContent)
  await page.keyboard.type('all\ncopyclip\n')
  await expect.poll(said).toMatch('copied')
  await page.evaluate(async () => {
    await app.closeTab()
    app.newDrawing()
  })
  await page.keyboard.type('pasteorig\n')
  await expect.poll(said).toMatch('Pictures not loaded: logo.bmp.')
  // A line that is pasted next has nothing to do with that.
  await page.keyboard.type('line\n0,0\n5,5\n\n')
  await page.evaluate(() => app.vp.setSelection([app.doc.entities.at(-1)!.id]))
  await page.keyboard.type('copyclip\n')
  await expect.poll(said).toMatch('1 object(s) copied')
  await page.keyboard.type('pasteorig\n')
  await expect.poll(said).toBe('1 object(s) pasted')
})

test('a large picture among many small ones stays whole; files that many references share are read once', async () => {
  const { page } = shared()
  const repeated = (path: string, count: number) => {
    const doc = drawing()
    for (let i = 0; i < count; i++) {
      addBlock(doc, `${i}`).xref = { path, status: 'pending' }
      addEntity(doc, makeInsert(`${i}`, at(0, 0)))
    }
    return doc
  }
  await save('inner.dxf', drawing())
  await save('outer.dxf', repeated('inner.dxf', 20))
  const plan = repeated('outer.dxf', 30)
  const large = Buffer.alloc(54 + 3 * 2400 * 1200)
  green().copy(large, 0, 0, 54)
  large.writeUInt32LE(2400, 18)
  large.writeUInt32LE(1200, 22)
  await save('large.bmp', large)
  addPicture(plan, 'large.bmp', 20)
  for (let i = 0; i < 99; i++) {
    await save(`small${i}.bmp`, green())
    addPicture(plan, `small${i}.bmp`, 40)
  }
  await open(await save('shared.dxf', plan))
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('shared.dxf')
  const shown = await page.evaluate(() => {
    const { blocks, images } = app.fileDoc
    const { width, height } = images!.get('large.bmp')!.bitmap as ImageBitmap
    const nested = [...blocks.values()].filter(({ name }) => name.includes('|'))
    return { width, height, loaded: nested.filter(({ entities }) => entities.length).length }
  })
  expect(shown).toEqual({ width: 2400, height: 1200, loaded: 600 })
})
