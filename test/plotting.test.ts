import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { deflateSync, inflateSync } from 'node:zlib'
import { expect, test, vi } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { makeViewport } from '../src/core/layouts/viewports.ts'
import { addEntity, addLayer, newDocument } from '../src/core/model/document.ts'
import { makeLine, makeText } from '../src/core/model/entities.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import { HEADER } from '../src/core/plot/styleTables/format.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

/** A red line of 100 mm and a text; a sheet shows both at 1:1 and 1:2, and only the text at 1:5. */
function drawing(): string {
  const doc = newDocument()
  doc.units = 4
  addLayer(doc, { name: 'Walls', color: 1 })
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 100, y: 0 }, { layer: 'Walls' }))
  addEntity(doc, makeText({ x: 0, y: 10 }, 5, 'Stair Лестница'))
  const sheet = newLayout('Sheet', 1)
  doc.layouts = [sheet, newLayout('Never used', 2)]
  for (const [i, n] of [1, 2, 5].entries()) {
    const left = 10 + 130 * i
    const window = makeViewport({ x: left, y: 60 }, { x: left + 120, y: 160 }, null, i + 2)
    const frozen = n === 5 ? ['Walls'] : []
    const seen = { viewCenter: { x: 50, y: 0 }, viewHeight: 100 * n, frozen }
    addEntity(doc, { ...window, ...seen }, sheet.entities)
  }
  return writeDxf(doc)
}

/** A pen table in a file. */
function greenPrintsRed(): Buffer {
  const pen = '2{\ncolor=-1023475712\n}'
  const stream = deflateSync(`aci_table_available=TRUE\nplot_style{\n${pen}\n}\n`)
  const sizes = Buffer.alloc(12)
  sizes.writeUInt32LE(stream.length, 8)
  return Buffer.concat([Buffer.from(HEADER), sizes, stream])
}

const button = (name: string) =>
  hand.page.locator(`#dlg[open] ::-p-aria([name="${name}"][role="button"])`).click()
const box = (name: string) => hand.page.locator(`#dlg[open] ::-p-aria([name="${name}"])`)
const dialog = (title: string) => hand.page.waitForSelector(`#dlg[open] ::-p-text(${title})`)

/** What the file holds that the next step saves. */
async function saved(name: string, step: () => Promise<unknown>): Promise<Buffer> {
  const path = join(quillmere().folder, name)
  // An earlier step may have saved one of that name.
  await rm(path, { force: true })
  quillmere().dialogs.answerNext(path)
  await step()
  await expect.poll(() => readFile(path).catch(() => null)).not.toBeNull()
  return readFile(path)
}

/** The red lines of each page, in millimetres on paper. */
function redLines(pdf: Uint8Array): number[][] {
  const file = Buffer.from(pdf)
  const pages: number[][] = []
  for (const { index, 0: head } of file.toString('latin1').matchAll(/stream\n(?=x)/g)) {
    const content = inflateSync(file.subarray(index + head.length)).toString('latin1')
    if (!content.includes(' m\n')) continue
    const lines = content.matchAll(/1 0 0 RG\n.*\n.*\n(\S+) \S+ m\n(\S+) \S+ l/g)
    pages.push([...lines].map(([, a, b]) => Math.round((Number(b) - Number(a)) * 2540) / 7200))
  }
  return pages
}

test('a sheet is plotted, printed and published at true scale, and the model exported', async () => {
  const { page, folder, dialogs, host } = quillmere()
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 100, y: 50 })])
  const path = join(folder, 'plan.dxf')
  await writeFile(path, drawing())
  dialogs.answerNext([path])
  await page.evaluate(() => app.open())
  await page.locator('#spacebar ::-p-text(Sheet)').click()

  await hand.type('pdf')
  await dialog('Plot Sheet to PDF')
  const plotted = await saved('sheet.pdf', () => button('Save'))
  expect(plotted.toString('latin1')).toMatch(/\/MediaBox ?\[0 0 1190.55\d* 841.88\d*\]/)
  expect(redLines(plotted)).toEqual([[100, 50]])

  const print = vi.spyOn(host.services.shell, 'print').mockResolvedValue()
  await hand.type('print')
  await dialog('Print Sheet')
  await button('Print')
  await expect.poll(() => print.mock.calls.length).toBe(1)
  expect(redLines(print.mock.calls[0][0])).toEqual([[100, 50]])
  print.mockRestore()

  await hand.type('publish')
  await dialog('Publish to PDF')
  await box('Drawing1.dxf — Model').click()
  await box('plan.dxf — Model').click()
  const published = await saved('set.pdf', () => button('Publish'))
  await expect.poll(() => hand.toast()).toBe('Published 3 sheets')
  // The model fills an A3 within its margins.
  expect(redLines(published)).toEqual([[], [400], [100, 50]])
  await page.evaluate(() => {
    app.active.places.layout!.plot.window = { x1: 0, y1: 0, x2: 820, y2: 100 }
  })
  const publishedWith = async (choose: () => Promise<unknown>) => {
    await hand.type('pagesetup')
    await dialog('Page setup — Sheet')
    await choose()
    await button('OK')
    await hand.type('publish')
    await dialog('Publish to PDF')
    return saved('window.pdf', () => button('Publish'))
  }
  // A sheet whose page setup names a window comes whole, unless the window is fitted to the paper.
  const whole = await publishedWith(() => page.select('#dlg select:has([value="4"])', '4'))
  expect(whole.equals(published)).toBe(true)
  const fitted = await publishedWith(() => box('Fit to paper').click())
  expect(redLines(fitted)).toEqual([[], [400], [50, 25]])

  const run = (id: string) => () => page.evaluate((id) => void app.commands.run(id), id)
  const svg = await saved('plan.svg', run('exportsvg'))
  expect(svg.toString()).toMatch(/width="104mm".*M0 0L100 0/s)
  // Its units may be metres: lines are thin beside the drawing, not a quarter of a unit.
  await page.evaluate(() => {
    app.fileDoc.units = 0
  })
  const unitless = await saved('unitless.svg', run('exportsvg'))
  expect(Number(/stroke-width="([\d.]+)"/.exec(unitless.toString())?.[1])).toBeLessThan(0.1)
  // Until the user says what a unit is.
  await page.evaluate(() => {
    app.active.assumedUnits = 6
    app.refreshStatus()
  })
  expect((await saved('metres.svg', run('exportsvg'))).toString()).toMatch(/width="104000mm"/)
  // An A1 has the lines of its plot, also when nobody says what its units are.
  await page.locator('#spacebar ::-p-text(Model)').click()
  await page.evaluate(() => {
    const edge = entities.makeLine({ x: 0, y: 0 }, { x: 841, y: 0 })
    app.session.transact('A1', (tx) => tx.add(edge))
  })
  for (const units of [4, 0]) {
    await page.evaluate((units) => {
      app.active.assumedUnits = units
    }, units)
    expect((await saved('a1.svg', run('exportsvg'))).toString()).toContain('stroke-width="0.25"')
  }
  const png = await saved('plan.png', run('exportpng'))
  expect([png.toString('latin1', 1, 4), png.readUInt32BE(16)]).toEqual(['PNG', 3000])
})

test('a drawing that is read while a dialog asks leaves the plot to the one it is about', async () => {
  const { page, folder, dialogs } = quillmere()
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 20, y: 0 }, { color: 1 })])
  await page.evaluate(() => {
    app.fileDoc.units = 0
  })
  const asked = async (command: string, title: string) => {
    await hand.type(command)
    await dialog(title)
    const name = `${command}.dxf`
    await writeFile(join(folder, name), drawing())
    dialogs.answerNext([join(folder, name)])
    await page.evaluate(() => void app.open())
    await expect
      .poll(() => hand.toast())
      .toBe(`${name} is ready and will show when you are done here.`)
    return () => expect.poll(() => page.evaluate(() => app.file.name)).toBe(name)
  }

  const isShown = await asked('pdf', 'Plot to PDF')
  await button('Pick window…')
  await hand.click([-5, -5], [25, 5])
  await dialog('Plot to PDF')
  await page.locator('#dlg[open] ::-p-aria([name="Scale (paper : drawing) 1 :"])').fill('0.5')
  const plotted = await saved('one.pdf', async () => {
    await button('Save')
    await button('Millimetre')
  })
  expect(redLines(plotted)).toEqual([[40]])
  await isShown()

  const isShownToo = await asked('publish', 'Publish to PDF')
  expect(redLines(await saved('set.pdf', () => button('Publish')))).not.toHaveLength(0)
  await isShownToo()
})

test('a picked window is plotted at a scale with a loaded pen table; what is refused is asked again', async () => {
  const { page, folder, dialogs } = quillmere()
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 20, y: 0 }, { color: 3 })])
  await writeFile(join(folder, 'Office.ctb'), greenPrintsRed())

  await hand.type('pdf')
  await dialog('Plot to PDF')
  await button('Pick window…')
  await hand.click([0, 0])
  await hand.undo()
  await hand.click([-5, -5], [-5, 9], [25, 15])
  await dialog('Window: (-5, -5) to (25, 15)')

  dialogs.answerNext([join(folder, 'Office.ctb')])
  await page.select('#dlg [name=styleTable]', 'load')
  await dialog('The plot style table sets the colours.')
  const scale = '#dlg[open] ::-p-aria([name="Scale (paper : drawing) 1 :"])'
  const shown = page.locator(scale).map((field) => (field as HTMLInputElement).value)
  // A typed scale ends the fitting. What is fitted to the paper has no scale to read.
  await page.locator(scale).fill('3')
  for (const text of ['', '3']) {
    await page.locator('#dlg[open] ::-p-aria([name="Fit to paper"])').click()
    expect(await shown.wait()).toBe(text)
  }
  await page.locator(scale).fill('0')
  await button('Save')
  await dialog('Invalid scale')
  await button('OK')
  await dialog('Window: (-5')
  await page.locator(scale).fill('0.5')
  expect(redLines(await saved('part.pdf', () => button('Save')))).toEqual([[40]])

  // Another drawing has a window of its own, or none.
  const first = await page.evaluate(() => {
    const { active } = app
    app.newDrawing()
    return app.tabs.indexOf(active)
  })
  await hand.type('pdf')
  await dialog('Window: not picked yet')
  const area = () => page.$eval('#dlg', (form) => form.querySelectorAll('select')[2].value)
  expect(await area()).toBe('extents')
  await button('Cancel')
  await page.evaluate((tab) => app.switchTo(app.tabs[tab]), first)
  await hand.type('pdf')
  await dialog('Window: (-5, -5) to (25, 15)')
  expect(await area()).toBe('window')
  await button('Cancel')

  // As a new start finds it: all but the window is remembered.
  await page.evaluate(async () => {
    for (const tab of app.tabs) await app.autosave.discard(tab)
    app.closeConfirmed = true
  })
  await page.reload()
  await hand.type('pdf')
  await dialog('Window: not picked yet')
  const chosen = await page.$$eval('#dlg :is(select, [inputmode])', (all) =>
    all.map((each) => (each as HTMLInputElement).value),
  )
  expect(chosen).toEqual(['A3', '420', '297', 'auto', 'extents', '', '0.5', 'Office.ctb'])
  await button('Cancel')
})
