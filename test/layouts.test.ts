import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parseDxf } from '../src/core/dxf/read/readDxf.ts'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { makeViewport } from '../src/core/layouts/viewports.ts'
import { addEntity, newDocument } from '../src/core/model/document.ts'
import { makeCircle, makeLine } from '../src/core/model/entities.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import { Drafter } from './harness/drafter.ts'
import type { Quillmere } from './harness/launch.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

/** A red circle in the model, and two sheets; the second shows the circle in a window of 200 by 100. */
function drawing(): string {
  const doc = newDocument()
  doc.units = 4
  addEntity(doc, makeCircle({ x: 1000, y: 1000 }, 400, { color: 1 }))
  doc.layouts = [newLayout('Ground floor', 1), newLayout('__proto__', 2)]
  const [, sheet] = doc.layouts
  const paper = makeViewport({ x: 0, y: 0 }, { x: 420, y: 297 }, null, 1)
  addEntity(doc, { ...paper, viewCenter: paper.c, viewHeight: 297, paper: true }, sheet.entities)
  const fit = { minx: 600, miny: 600, maxx: 1400, maxy: 1400 }
  addEntity(doc, makeViewport({ x: 50, y: 50 }, { x: 250, y: 150 }, fit), sheet.entities)
  addEntity(doc, makeLine({ x: 300, y: 200 }, { x: 350, y: 200 }), sheet.entities)
  doc.header.tilemode = 0
  doc.header.activeLayout = '__proto__'
  return writeDxf(doc)
}

const shared = sharedQuillmere()

async function openDrawing(quillmere: Quillmere, path: string) {
  quillmere.dialogs.answerNext([path])
  await quillmere.page.evaluate(() => app.open())
}

/** Opens `drawing()` and answers where its file is. */
async function openPlan(quillmere: Quillmere): Promise<string> {
  const path = join(quillmere.folder, 'plan.dxf')
  await writeFile(path, drawing())
  await openDrawing(quillmere, path)
  return path
}

const tabs = ({ page }: Quillmere) =>
  page.$$eval('#spacebar button', (all) =>
    all.map((tab) => (tab.ariaSelected === 'true' ? `[${tab.textContent}]` : tab.textContent)),
  )

const show = ({ page }: Quillmere, name: string) =>
  page.locator(`#spacebar ::-p-text(${name})`).click()

test('a sheet shows the model, is drawn on like any space, and is what the file opens on', async () => {
  const quillmere = await shared().renew()
  const { page } = quillmere
  const hand = new Drafter(() => quillmere)
  const path = await openPlan(quillmere)
  expect(await tabs(quillmere)).toEqual(['Model', 'Ground floor', '[__proto__]'])

  // The circle's right end, as the window of the sheet shows it: 840 units are 100 high.
  const colour = await page.evaluate(() => {
    app.vp.render()
    const { dpr, ctx } = app.vp
    const { x, y } = app.vp.toScreen({ x: 150 + 400 / 8.4, y: 100 })
    const { data } = ctx.getImageData(Math.round(x * dpr) - 2, Math.round(y * dpr), 5, 1)
    return data.some((value, i) => i % 4 === 1 && value < 120 && data[i - 1] > 200)
  })
  expect(colour).toBe(true)

  // From the end of the line on the sheet, which the pointer only comes near to.
  await hand.type('L')
  await hand.click([349, 201])
  // The sheet is in millimetres, whatever the model is in.
  await page.evaluate(() => {
    app.fileDoc.units = 1
  })
  await hand.type('@5",0')
  expect(await hand.toast()).toBe('Unknown command "@5",0".')
  await hand.type('@0,50', '')
  expect(await hand.objects()).toEqual([
    'VIEWPORT',
    'VIEWPORT',
    'LINE 300,200 350,200',
    'LINE 350,200 350,250',
  ])
  await hand.press('Escape', 'Escape')
  await hand.click([350, 230])
  expect(await page.evaluate(() => app.vp.selectedEntities().map(({ type }) => type))).toEqual([
    'LINE',
  ])

  // The layout's view of the paper itself is out of reach.
  await page.evaluate(() => app.selectAll())
  expect(await page.evaluate(() => app.vp.selection.size)).toBe(3)

  // A half-done command ends with its space, and undo reaches the sheet from elsewhere.
  await hand.type('L', '0,0')
  await show(quillmere, 'Model')
  await hand.type('@50,0')
  expect(await hand.objects()).toEqual(['CIRCLE 1000,1000 r400'])
  await page.keyboard.press('Escape')
  await hand.undo()
  expect(await hand.objects()).toEqual(['CIRCLE 1000,1000 r400'])
  expect(await hand.toast()).toBe('Undo on __proto__')
  // What changed here, too, is seen.
  await page.evaluate(() => {
    const { entities, layouts = [] } = app.fileDoc
    app.session.transact('Both', (tx) => {
      for (const list of [entities, layouts[1].entities]) tx.replaceAt(list, 0, { ...list[0] })
    })
  })
  await show(quillmere, '__proto__')
  await hand.undo()
  expect(await hand.toast()).toBe('Undo')
  await show(quillmere, 'Model')
  await page.mouse.wheel({ deltaY: -300 })
  const seen = () => page.evaluate(() => ({ ...app.vp.view }))
  const model = await seen()

  await show(quillmere, '__proto__')
  expect(await hand.objects()).toEqual(['VIEWPORT', 'VIEWPORT', 'LINE 300,200 350,200'])
  await hand.type('C', '20,20', '5')
  await page.keyboard.press('Escape')
  await page.keyboard.down('Control')
  await page.keyboard.press('S')
  await page.keyboard.up('Control')
  await expect.poll(() => page.evaluate(() => app.session.dirty)).toBe(false)
  const saved = parseDxf(await readFile(path, 'utf8'))
  expect(saved.header).toMatchObject({ tilemode: 0, activeLayout: '__proto__' })
  expect(saved.layouts?.[1].entities.map(({ type }) => type)).toEqual([
    'VIEWPORT',
    'VIEWPORT',
    'LINE',
    'CIRCLE',
  ])

  // Another drawing in between leaves it as it was.
  await page.evaluate(() => {
    const [first] = app.tabs
    app.newDrawing()
    app.switchTo(first)
  })
  expect(await tabs(quillmere)).toEqual(['Model', 'Ground floor', '[__proto__]'])
  expect(await hand.objects()).toHaveLength(4)
  await show(quillmere, 'Model')
  expect(await seen()).toEqual(model)
})

test('a block made of all that is on a sheet leaves its windows, and what clips them', async () => {
  const quillmere = await shared().renew()
  const hand = new Drafter(() => quillmere)
  await openPlan(quillmere)
  await hand.type('all', 'ro', '0,0', '10', 'all', 'block', 'B')
  const boundary = expect.stringMatching('CLOSED')
  expect(await hand.objects()).toEqual(['VIEWPORT', 'VIEWPORT', boundary, 'INSERT'])
  expect(await hand.toast()).toBe('Block "B" defined (1 objects)')
})

test('undo in a window takes back the last point, and not how that was zoomed since', async () => {
  const quillmere = await shared().renew()
  const hand = new Drafter(() => quillmere)
  await openPlan(quillmere)
  await hand.type('ms', 'm', 'all', '', '0,0', 'z', '2x')
  const zoom = () => quillmere.page.evaluate(() => app.vp.view.zoom)
  const before = await zoom()
  await hand.undo()
  expect([await hand.prompt(), await zoom()]).toEqual(['MOVE  base point', before])
  await hand.press('Escape', 'Escape')
  await hand.undo()
  expect(await zoom()).toBeLessThan(before)
})

test('STRETCH in a window measures anew what is within its frame, by the measured point alone', async () => {
  const quillmere = await shared().renew()
  const hand = new Drafter(() => quillmere)
  await openPlan(quillmere)
  await hand.type('ms', 'dli', '0,0', '10,0', '5,5', 'dli', '1000,1000', '1100,1000', '1050,1200')
  await hand.type('stretch', '8,-3', '12,3')
  expect(await hand.toast()).toBe('No objects cross that window.')
  await hand.type('1099,999', '1101,1001', '0,0', '50,0')
  const last = await quillmere.page.evaluate(() => app.doc.entities.at(-1))
  expect(last).toMatchObject({ dimText: '150' })
})

test('a sheet with three windows, each with its scale and frozen layers, is worked in through one', async () => {
  const quillmere = await shared().renew()
  const { page, folder, dialogs } = quillmere
  const hand = new Drafter(() => quillmere)
  const choose = (selector: string) => page.locator(selector).click()
  /** N of 1:N and the frozen layers of each window. */
  const windows = () =>
    page.evaluate(() =>
      app.fileDoc.layouts![0].entities.flatMap((e) =>
        e.type === 'VIEWPORT' && !e.paper
          ? [`${(e.viewHeight / e.height).toFixed(3)} ${e.frozen}`]
          : [],
      ),
    )
  const picture = async () => {
    await page.mouse.move(5, 5)
    await page.waitForFunction(() => app.vp.isDrawn)
    return page.evaluate(() => {
      app.vp.invalidate()
      app.vp.render()
      return app.vp.canvas.toDataURL()
    })
  }

  for (const [i, name] of ['Walls', 'Pipes', 'Notes'].entries()) {
    await choose('#layer-add')
    await page.waitForSelector('dialog[open]')
    await hand.type(name)
    await page.locator('#cv').click()
    await hand.type('C', '1000,1000', String(200 + 100 * i))
    await hand.press('Escape')
  }
  await page.locator('#spacebar ::-p-text(Model)').click({ button: 'right' })
  await choose('.pop-up ::-p-text(New layout)')
  await page.waitForSelector('dialog[open]')
  await page.keyboard.press('Enter')
  await page.waitForFunction(() => app.vp.layout)
  await hand.type('MV', '0,0', '120,200', '130,0', '250,200', '260,0', '380,200')
  await hand.press('Escape')
  for (const [x, scale, frozen] of [
    [0, '10', 'Walls'],
    [130, '20', 'Pipes,notes'],
    [260, '5', 'N*'],
  ] as const) {
    await hand.click([x, 70])
    await page.select('#vpscale', scale)
    await hand.type('VPLAYER', 'F', frozen, '')
    await hand.press('Escape')
  }
  expect(await windows()).toEqual(['10.000 Walls', '20.000 Pipes,Notes', '5.000 Notes'])

  // What the window doesn't show can't be selected through it.
  await hand.doubleClick(190, 150)
  await page.evaluate(() => app.selectAll())
  expect(await page.evaluate(() => app.vp.selection.size)).toBe(1)
  await hand.press('Escape')
  await hand.move(1000, 1000)
  await page.mouse.wheel({ deltaY: -300 })
  await hand.type('C', '1000,1000', '50')
  expect(await hand.toast()).toContain('The current layer Notes is frozen in this viewport')
  await hand.press('Escape')
  await hand.type('grid', '24', 'grid', 'off')
  expect(await page.evaluate(() => app.vp.settings.gridSpacing)).toBe(24)
  const [, zoomed] = await windows()
  expect(Number.parseFloat(zoomed)).toBeLessThan(15)

  const path = join(folder, 'sheet.dxf')
  dialogs.answerNext(path)
  await page.keyboard.down('Control')
  await page.keyboard.press('S')
  await page.keyboard.up('Control')
  await page.waitForFunction(() => app.file.path && !app.session.dirty)
  await hand.type('PS')
  const sheet = await picture()

  const steps = await hand.steps()
  expect(steps.at(-1)).toBe('Viewport view')
  await page.evaluate(() => {
    while (app.session.canUndo) app.undo()
  })
  expect([await tabs(quillmere), await hand.objects()]).toEqual([['[Model]'], []])
  await page.evaluate(() => {
    while (app.session.canRedo) app.redo()
  })
  await show(quillmere, 'Layout1')
  expect((await picture()) === sheet).toBe(true)
  expect(await page.evaluate(() => app.session.dirty)).toBe(false)

  await page.evaluate(() => app.closeTab())
  await openDrawing(quillmere, path)
  expect(await tabs(quillmere)).toEqual(['Model', '[Layout1]'])
  expect(await windows()).toEqual(['10.000 Walls', zoomed, '5.000 Notes'])
  expect((await picture()) === sheet).toBe(true)
})

test('an undo may take away what is being worked through', async () => {
  const quillmere = await shared().renew()
  const { page } = quillmere
  const hand = new Drafter(() => quillmere)
  await openPlan(quillmere)
  const heights = () =>
    page.evaluate(() =>
      app.vp.layout!.entities.flatMap((e) => (e.type === 'VIEWPORT' ? [e.viewHeight] : [])),
    )
  await hand.type('MV', '300,50', '400,150')
  await hand.press('Escape')
  await hand.click([50, 100])
  await page.select('#vpscale', '20')
  await hand.press('Escape')

  // The window is the object from before its scale was set: zooms must reach that one.
  await hand.type('MS')
  await hand.undo()
  const [, before] = await heights()
  await hand.move(1000, 1000)
  await page.mouse.wheel({ deltaY: -300 })
  expect((await heights())[1]).toBeLessThan(before)
  await hand.undo()
  expect((await heights())[1]).toBe(before)

  // A window of the command fills the one of the layout, wherever on the canvas that is.
  await hand.type('Z', 'W', '900,900', '920,910')
  const shown = await page.evaluate(() => app.vp.mspace?.sheetWindow)
  expect(shown?.viewCenter).toEqual({ x: 910, y: 905 })
  expect(shown?.viewHeight).toBeCloseTo(10 / 0.92, 6)
  await hand.type('Z', '2X')
  expect(await page.evaluate(() => app.vp.mspace?.sheetWindow.viewCenter.x)).toBeCloseTo(910, 6)
  await hand.undo()

  await hand.type('PS')
  // What lies on the sheet over a window is what a double click there is for.
  await hand.type('DLI', '320,80', '380,80', '350,90')
  await hand.press('Escape')
  await hand.doubleClick(330, 90)
  await page.waitForSelector('dialog[open]')
  await hand.press('Escape')
  await hand.undo()
  await hand.click([300, 60])
  await hand.type('MS')
  expect(await page.evaluate(() => app.vp.mspace?.sheetWindow.c.x)).toBe(350)
  await hand.type('PS')
  await hand.doubleClick(350, 100)
  expect(await page.evaluate(() => app.vp.mspace !== null)).toBe(true)
  await hand.undo()
  expect(await page.evaluate(() => [app.vp.mspace, app.vp.layout?.name])).toEqual([
    null,
    '__proto__',
  ])
})

test('what lies beside the window that is worked in does not show, and is not chosen', async () => {
  const quillmere = await shared().renew()
  const { page } = quillmere
  const hand = new Drafter(() => quillmere)
  await openPlan(quillmere)
  await hand.type('MV', '300,50', '400,150')
  await hand.press('Escape')
  await hand.type('MS', 'Z', 'W', '900,900', '920,910', 'PO', '910,905')
  await hand.type('990,905')
  await expect.poll(() => hand.toast()).toMatch(/^This lies in the model, beside the window/)
  await hand.press('Escape')
  const chosen = await page.evaluate(() => {
    const { vp } = app
    const around = (x: number) => vp.box({ x: x + 2, y: 907 }, { x: x - 2, y: 903 }, true).length
    return [910, 990].map((x) => [vp.pick({ x, y: 905 })?.type ?? 'nothing', around(x)])
  })
  expect(chosen).toEqual([
    ['POINT', 1],
    ['nothing', 0],
  ])
  await hand.type('DLI', '985,905', '995,905', '990,900')
  const text = await page.evaluate(() => {
    const made = app.doc.entities.at(-1)
    return made?.type === 'DIMENSION' && made.p ? `${made.p.x},${made.p.y}` : ''
  })
  await hand.type('TEXTEDIT', text)
  expect(await hand.toast()).toMatch(/^TEXTEDIT edits a dimension's text/)
  await hand.press('Escape')
  // The circle of the plan runs around the window.
  await page.evaluate(() => {
    app.selectAll()
    app.deleteSelection()
  })
  expect(await hand.objects()).toEqual(['CIRCLE 1000,1000 r400', 'POINT', 'DIMENSION'])
})

test('the hint on an empty sheet goes when a window is made there, or with the sheet', async () => {
  const quillmere = await shared().renew()
  const { page } = quillmere
  const hand = new Drafter(() => quillmere)
  await openPlan(quillmere)
  const hint = () => page.$eval('#toast', (area) => area.matches('.shown') && area.textContent)
  await show(quillmere, 'Ground floor')
  expect(await hint()).toContain('This sheet is empty.')
  await show(quillmere, 'Model')
  await expect.poll(hint).toBe(false)
  await show(quillmere, 'Ground floor')
  await hand.type('MV', '300,50')
  expect(await hint()).toContain('This sheet is empty.')
  await hand.type('400,150')
  await expect.poll(hint).toBe(false)
})

test('a plan attached beside what a window shows is said to be out of sight, with a way there where there is one', async () => {
  const quillmere = await shared().renew()
  const hand = new Drafter(() => quillmere)
  await openPlan(quillmere)
  const house = newDocument()
  addEntity(house, makeLine({ x: 0, y: 0 }, { x: 9, y: 0 }))
  await writeFile(join(quillmere.folder, 'house.dxf'), writeDxf(house))
  await hand.type('mspace')
  for (const [locked, said] of [
    [false, 'but selected: type ZOOM and OBJECT'],
    [true, 'It is out of sight.'],
  ] as const) {
    await quillmere.page.evaluate((locked) => {
      app.vp.mspace!.sheetWindow.locked = locked
    }, locked)
    quillmere.dialogs.answerNext([join(quillmere.folder, 'house.dxf')])
    await hand.type('xa')
    await expect.poll(() => hand.prompt()).toContain('specify insertion point')
    await hand.type('1000,2000')
    expect(await hand.toast()).toContain(said)
  }
})

test('a sheet that is gone gives way to the model', async () => {
  const quillmere = await shared().renew()
  const { page } = quillmere
  await openPlan(quillmere)
  await page.evaluate(() => {
    const { session, fileDoc } = app
    const [first, second] = fileDoc.layouts!
    session.transact('Delete', (tx) => tx.set(fileDoc, 'layouts', [first]))
    session.undo()
    session.transact('Rename', (tx) => tx.props(second, { name: 'Roof' }))
    session.undo()
    session.redo()
  })
  expect(await tabs(quillmere)).toEqual(['Model', 'Ground floor', '[Roof]'])
  await page.evaluate(() => {
    app.undo()
    app.redo()
    app.undo()
    app.redo()
    app.session.transact('Delete', (tx) =>
      tx.set(app.fileDoc, 'layouts', [app.fileDoc.layouts![0]]),
    )
    app.undo()
    app.redo()
  })
  expect(await tabs(quillmere)).toEqual(['[Model]', 'Ground floor'])
  expect(await page.evaluate(() => app.doc.entities[0].type)).toBe('CIRCLE')
})
