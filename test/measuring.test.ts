import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { makeViewport } from '../src/core/layouts/viewports.ts'
import { addEntity, newDocument } from '../src/core/model/document.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const results = () => hand.page.$eval('#measure-panel pre', ({ textContent }) => textContent)

test('distances, radii, angles and areas are measured and listed', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 40, y: 0 }),
    entities.makeLine({ x: 0, y: 0 }, { x: 30, y: 30 }),
    entities.makeCircle({ x: 60, y: 20 }, 5),
    entities.makeArc({ x: 60, y: 0 }, 5, 330, 70),
    entities.makePolyline(
      [
        { x: 45, y: 0 },
        { x: 55, y: 0 },
        { x: 55, y: 10 },
        { x: 45, y: 10 },
      ],
      true,
    ),
  ])
  await hand.type('di')
  await hand.type('40,30')
  await hand.type('0,0')
  expect(await results()).toBe(
    'Distance = 50 mm\nDelta X = -40 mm, Delta Y = -30 mm\nAngle in XY plane = 216.8699°',
  )
  await hand.type('r')
  await hand.click([65, 20])
  expect(await results()).toBe('Radius = 5 mm\nDiameter = 10 mm')
  await hand.type('n')
  await hand.click([20, 0], [20, 20])
  expect(await results()).toBe('Angle = 45°')
  await hand.click([65, 0])
  expect(await results()).toBe('Angle = 100°')

  await hand.type('ar')
  await hand.type('a')
  await hand.press('Enter')
  await hand.click([50, 0])
  await hand.type('s')
  await hand.press('Enter')
  await hand.click([65, 20])
  expect(await results()).toBe(
    'Area = 78.5398 mm², Perimeter = 31.4159 mm\nTotal area = 21.4602 mm²',
  )
  // What is taken back is the area, and nothing of the drawing.
  await hand.undo()
  expect(await results()).toBe('Total area = 100 mm²')
  await hand.undo()
  expect(await results()).toBe('Total area = 0 mm²')
  expect(await hand.objects()).toHaveLength(5)
  await hand.redo()
  // As it was before the undo, for the areas still to come.
  expect(await hand.prompt()).toContain('(SUBTRACT mode)')
  await hand.redo()
  expect(await results()).toContain('Total area = 21.4602 mm²')

  await hand.press('Escape')
  await hand.page.evaluate(() => {
    app.fileDoc.header.luprec = 1
    app.refreshStatus()
  })
  expect(await results()).toMatch(/^Area = 78\.5 mm²/)
  await hand.page.evaluate(() => app.newDrawing())
  expect(await hand.page.$eval('#measure-panel', (panel) => (panel as HTMLElement).hidden)).toBe(
    true,
  )
})

test('a locked plan is measured, dimensioned and matched like any other', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makePolyline(
      [
        { x: 20, y: 20 },
        { x: 60, y: 20 },
        { x: 60, y: 50 },
        { x: 20, y: 50 },
      ],
      true,
      { layer: 'PLAN' },
    ),
    entities.makeCircle({ x: 40, y: 10 }, 5, { layer: 'PLAN' }),
    entities.makeLine({ x: 60, y: 0 }, { x: 60, y: 70 }, { layer: 'PLAN' }),
  ])
  await hand.page.evaluate(() =>
    app.session.transact('Lock', (tx) => tx.layer('PLAN', { locked: true })),
  )
  await hand.type('aa', 'o')
  // A line runs along the outline there, and the pointer is a little outside.
  await hand.click([60.2, 35])
  expect(await results()).toContain('Area = 1200 mm²')
  await hand.press('Escape')
  await hand.type('dra')
  await hand.click([45, 10], [30, 10])
  await hand.type('ma')
  await hand.click([20, 35], [5, 0])
  await hand.press('Enter')
  const layers = await hand.page.evaluate(() =>
    app.doc.entities.map(({ type, layer }) => [type, layer]),
  )
  expect(layers).toContainEqual(['DIMENSION', '0'])
  expect(layers).toContainEqual(['LINE', 'PLAN'])

  await hand.type('li')
  await hand.click([45, 10])
  expect(await hand.page.evaluate(() => app.vp.selection.size)).toBe(0)
  await hand.press('Enter')
  await hand.page.waitForSelector('dialog[open] ::-p-text(CIRCLE   Layer: "PLAN")')
  await hand.press('Escape')
})

test.each([
  ['millimetres', 1, '20 mm', 'sheet 20 mm, viewport 1:50', '10 mm'],
  ['inches', 0, '508 mm', 'sheet 508 mm, viewport 1:1.9685', '10 in'],
])(
  'through a window of a sheet in %s the model is measured, with its size on the sheet',
  async (_, units, outside, onSheet, listed) => {
    const doc = newDocument()
    doc.units = 4
    const sheet = newLayout('Sheet', 1)
    sheet.plot.units = units
    const window = makeViewport({ x: 50, y: 50 }, { x: 150, y: 150 })
    addEntity(doc, { ...window, viewHeight: 5000 }, sheet.entities)
    const other = makeViewport({ x: 200, y: 50 }, { x: 300, y: 150 })
    addEntity(doc, { ...other, viewHeight: 10_000 }, sheet.entities)
    doc.layouts = [sheet]
    Object.assign(doc.header, { tilemode: 0, activeLayout: 'Sheet' })
    await hand.page.evaluate(async (text) => {
      const bytes = new TextEncoder().encode(text)
      await app.openFromFile({ path: null, name: 'sheet.dxf', bytes })
    }, writeDxf(doc))
    const distance = async (from: string, to: string) => {
      await hand.type(from)
      await hand.type(to)
      return (await results())?.split('\n')[0]
    }
    await hand.type('di')
    expect(await distance('60,60', '40,60')).toBe(`Distance = ${outside}`)
    const throughWindow = `Distance = 1000 mm  (${onSheet})`
    // Areas in two windows: on the sheet, their sum would mean nothing.
    await hand.type('ar', 'a', '60,60', '80,60', '80,80', '')
    await hand.type('210,60', '230,60', '230,80', '')
    expect(await results()).toContain('Total area = 2500000 mm²')
    await hand.type('u')
    expect(await results()).toMatch(/^Total area = 500000 mm² {2}\(sheet /)
    await hand.type('d')
    expect(await distance('60,60', '80,60')).toBe(throughWindow)
    await hand.press('Escape')
    await hand.page.locator('#spacebar ::-p-text(Model)').click()
    await expect.poll(() => hand.page.evaluate(() => app.vp.layout)).toBeNull()
    expect(await results()).toContain(throughWindow)

    await hand.page.locator('#spacebar ::-p-text(Sheet)').click()
    await hand.page.waitForFunction(() => app.vp.layout)
    await hand.type('l', '2,2', '12,2', '')
    await hand.press('Escape')
    await hand.type('list')
    await hand.click([7, 2])
    await hand.press('Enter')
    await hand.page.waitForSelector(`#dlg[open] ::-p-text(Length = ${listed},)`)
    await hand.press('Escape')
  },
)
