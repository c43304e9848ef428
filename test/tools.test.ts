import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { App } from '../renderer/app/app.ts'
import type * as Entities from '../src/core/model/entities.ts'
import type { Entity, Point } from '../src/core/model/types.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

declare global {
  var app: App
  var entities: typeof Entities
}

const quillmere = sharedQuillmere()

/** A new drawing with these objects, seen so that ten pixels are one unit and the origin is at (400, 400). */
async function show(make: () => Entity[]): Promise<void> {
  const { page, addModule } = quillmere()
  if (!(await page.evaluate(() => 'entities' in globalThis))) {
    await addModule('src/core/model/entities.ts', 'entities')
  }
  await page.evaluate(`{
    app.newDrawing()
    const made = (${make})()
    app.session.transact('Draw', (tx) => { for (const entity of made) tx.add(entity) })
    app.vp.settings.snap = false
  }`)
  await look()
}

function look(rot = 0): Promise<void> {
  return quillmere().page.evaluate((turn) => {
    const { vp } = app
    vp.setRot(turn)
    vp.view = { ...vp.view, zoom: 10 }
    const { width, height } = vp.view
    vp.view = { ...vp.view, cx: (width / 2 - 400) / 10, cy: (400 - height / 2) / 10 }
    vp.requestRender()
    vp.emit('view')
  }, rot)
}

/** Where a point of the drawing is in the page. */
const at = (page: Page, x: number, y: number): Promise<Point> =>
  page.evaluate(
    (p) => {
      const { left, top } = app.vp.canvas.getBoundingClientRect()
      const seen = app.vp.toScreen(p)
      return { x: seen.x + left, y: seen.y + top }
    },
    { x, y },
  )

async function click(x: number, y: number): Promise<void> {
  const { page } = quillmere()
  const p = await at(page, x, y)
  await page.mouse.click(p.x, p.y)
}

async function drag(
  from: [number, number],
  to: [number, number],
  beforeRelease = async () => {},
): Promise<void> {
  const { page } = quillmere()
  const a = await at(page, ...from)
  const b = await at(page, ...to)
  await page.mouse.move(a.x, a.y)
  await page.mouse.down()
  await page.mouse.move((a.x + b.x) / 2, (a.y + b.y) / 2)
  await page.mouse.move(b.x, b.y)
  await beforeRelease()
  await page.mouse.up()
}

async function type(...entries: string[]): Promise<void> {
  const { page } = quillmere()
  for (const entry of entries) {
    await page.keyboard.type(entry)
    await page.keyboard.press('Enter')
  }
}

async function undo(): Promise<void> {
  const { keyboard } = quillmere().page
  await keyboard.down('Control')
  await keyboard.press('z')
  await keyboard.up('Control')
}

/** The ends of all lines, and the selection by place in the drawing. */
const state = () =>
  quillmere().page.evaluate(() => {
    const round = ({ x, y }: Point) => `${Number(x.toFixed(3)) + 0},${Number(y.toFixed(3)) + 0}`
    const list = app.doc.entities
    return {
      lines: list.map((e) => (e.type === 'LINE' ? `${round(e.p1)} ${round(e.p2)}` : e.type)),
      selected: [...app.vp.selection].map((id) => list.findIndex((e) => e.id === id)),
      undo: app.session.undoLabel,
      tool: app.toolId,
    }
  })

const prompt = () => quillmere().page.evaluate(() => document.getElementById('prompt')?.textContent)

const twoLines = () => [
  entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
  entities.makeLine({ x: 0, y: 5 }, { x: 10, y: 5 }),
]

test('a grip is dragged in a turned view, and two chosen with Shift go together', async () => {
  const { page } = quillmere()
  await show(twoLines)
  await look(Math.PI / 6)
  await click(3, 0)
  await drag([10, 0], [12, 3])
  expect((await state()).lines).toEqual(['0,0 12,3', '0,5 10,5'])

  // A crossing window on the screen, from right to left.
  await drag([14, -3], [3, 8])
  expect((await state()).selected).toEqual([0, 1])
  await drag([14, -3], [3, 8], () => page.keyboard.press('Escape'))
  expect((await state()).selected).toEqual([])
  await drag([14, -3], [3, 8])
  await page.keyboard.down('Shift')
  await click(12, 3)
  await click(10, 5)
  await page.keyboard.up('Shift')
  await click(10, 5)
  await type('@5,0')
  expect(await state()).toMatchObject({
    lines: ['0,0 17,3', '0,5 15,5'],
    selected: [0, 1],
    undo: 'Grip stretch',
  })
})

test('copies made by a grip are taken back at once, and a grip that undo or a frozen layer takes away lets go', async () => {
  const { page } = quillmere()
  await show(twoLines)
  await click(3, 0)
  await click(0, 0)
  await page.keyboard.press('Space')
  await type('c')
  await click(0, 10)
  await click(0, 15)
  await page.keyboard.press('Space')
  expect(await prompt()).toMatch(/^Select objects/)
  expect(await state()).toMatchObject({ lines: { length: 4 }, undo: 'Grip move' })
  await undo()
  expect(await state()).toMatchObject({ lines: { length: 2 }, selected: [0] })

  await click(10, 0)
  await type('c', '12,3', '@0,3')
  await page.keyboard.press('Enter')
  expect(await prompt()).toMatch(/^Select objects/)
  expect((await state()).lines).toEqual(['0,0 10,0', '0,5 10,5', '0,0 12,3', '0,0 10,3'])
  await undo()
  expect(await state()).toMatchObject({ lines: { length: 2 }, selected: [0] })

  await click(0, 0)
  expect(await prompt()).toMatch(/^\*\* STRETCH/)
  const beside = await at(page, 5, 8)
  for (const key of ['Escape', 'Enter'] as const) {
    await page.mouse.click(beside.x, beside.y, { button: 'right' })
    await page.keyboard.press('ArrowDown')
    await page.keyboard.press(key)
    expect(await prompt()).toMatch(key === 'Enter' ? /^\*\* MOVE/ : /^\*\* STRETCH/)
  }
  await undo()
  expect(await prompt()).toMatch(/^Select objects/)
  expect((await state()).lines).toHaveLength(2)
  await undo()
  expect((await state()).lines).toEqual([])

  // A grip that undo let go of is given up with its object.
  await show(twoLines)
  await page.evaluate(() => app.session.transact('Erase', (tx) => tx.remove([2])))
  await undo()
  await click(3, 0)
  await click(0, 0)
  await undo()
  await page.keyboard.press('Escape')
  await page.evaluate(() => app.redo())
  expect((await state()).lines).toHaveLength(1)

  await show(twoLines)
  await click(3, 0)
  await click(0, 0)
  expect(await prompt()).toMatch(/^\*\* STRETCH/)
  await type('layfrz')
  expect(await prompt()).toMatch(/^Select objects/)
})

test('a window gives many objects the properties of one', async () => {
  const { page } = quillmere()
  await show(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }, { color: 3 }),
    entities.makeLine({ x: 0, y: 5 }, { x: 10, y: 5 }),
    entities.makeLine({ x: 0, y: 8 }, { x: 10, y: 8 }),
  ])
  const colours = () => page.evaluate(() => app.doc.entities.map(({ color }) => color))
  await type('ma')
  await click(3, 0)
  await drag([-2, -2], [12, 10])
  expect(await colours()).toEqual([3, 3, 3])
  await page.keyboard.press('Escape')
  await undo()
  expect(await colours()).toEqual([3, 256, 256])
})

test('ZOOM fits the rectangle seen in a turned view, and Previous goes back without turning it', async () => {
  const { page } = quillmere()
  await show(twoLines)
  await look(Math.PI / 2)
  const view = () =>
    page.evaluate(() => {
      const { cx, cy, zoom } = app.vp.view
      return [cx, cy, zoom].map((value) => Number(value.toFixed(3)))
    })
  const before = await view()
  await type('z')
  await click(0, 0)
  await click(10, 5)
  // The ten units along X stand upright on the screen.
  const { height } = await page.evaluate(() => app.vp.view)
  expect(await view()).toEqual([5, 2.5, Number(((height / 10) * 0.92).toFixed(3))])
  await page.evaluate(() => app.vp.setRot(1))
  await type('z', 'p')
  expect(await view()).toEqual(before)
  expect(await page.evaluate(() => app.vp.modelRot)).toBe(1)
})

test('the distance of the grid holds for all drawings, and changes none', async () => {
  const { page } = quillmere()
  await show(twoLines)
  await page.evaluate(() => app.active.session.markSaved())
  await type('grid', '2.5', 'grid', 'off')
  expect(await page.evaluate(() => app.active.session.dirty)).toBe(false)
  await page.evaluate(() => app.newDrawing())
  expect(await page.evaluate(() => app.vp.gridSnapSpacing())).toBe(2.5)
})

test('drafting settings are there again at the next start', async () => {
  const { page } = quillmere()
  await type('grid', '25', 'ds')
  const box = (label: string) => page.locator(`#dlg label ::-p-text(${label})`)
  await box('Tangent').click()
  await page.locator('#dlg .buttons ::-p-text(OK)').click()
  const settings = () =>
    page.evaluate(() => {
      const { grid, gridSpacing, kinds } = app.vp.settings
      return { grid, gridSpacing, tangent: kinds.has('tan') }
    })
  const chosen = { grid: true, gridSpacing: 25, tangent: true }
  expect(await settings()).toEqual(chosen)
  page.once('dialog', (question) => question.accept())
  await page.reload()
  await expect.poll(settings).toEqual(chosen)
})
