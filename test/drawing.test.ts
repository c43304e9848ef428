import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { newDocument } from '../src/core/model/document.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

test('LINE draws a chain by clicks and typed points, each segment a step', async () => {
  await hand.draw()
  await hand.type('l')
  await hand.click([0, 0], [10, 0])
  await hand.type('@0,5', 'c')
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0', 'LINE 10,0 10,5', 'LINE 10,5 0,0'])
  expect(await hand.steps()).toEqual(['Draw', 'Draw', 'Draw'])
  expect(await hand.prompt()).toBe('LINE  first point')
  await hand.click([20, 0])
  await hand.press('Enter', 'Enter')
  expect(await hand.prompt()).toBe('LINE  first point')
  await hand.press('Escape')
  expect(await hand.page.evaluate(() => app.toolId)).toBe('select')
})

test('"u" in LINE takes back segments of the chain and nothing drawn before', async () => {
  await hand.draw()
  await hand.type('po', '50,0', 'l', '0,0', '10,0', '10,10')
  await hand.undo()
  await hand.type('@5,0')
  expect((await hand.objects()).at(-1)).toBe('LINE 10,0 15,0')
  await hand.undo()
  await hand.type('u', 'u')
  expect(await hand.objects()).toEqual(['POINT'])
  await hand.type('@0,7')
  expect((await hand.objects()).at(-1)).toBe('LINE 0,0 0,7')
  await hand.type('u', 'u')
  expect(await hand.objects()).toEqual(['POINT'])
  expect(await hand.toast()).toBe('LINE: nothing to undo.')
  await hand.type('', 'spl', '1,1', 'u', 'u', 'pl', '1,1', 'u', 'u', 'aa', '1,1', 'u', 'u')
  expect(await hand.objects()).toEqual(['POINT'])
})

test('undo takes back a point of what is being drawn before anything drawn earlier', async () => {
  await hand.draw()
  await hand.type('po', '50,0', 'pl', '0,0', '10,0', '10,10')
  await hand.undo()
  await hand.type('@5,0', '', 'spl', '0,20')
  await hand.undo()
  await hand.type('aa', '1,1')
  await hand.undo()
  await hand.type('l', '1,1')
  await hand.undo()
  expect(await hand.prompt()).toBe('LINE  first point')
  expect(await hand.objects()).toEqual(['POINT', 'OPEN 0,0 10,0 15,0'])
  await hand.undo()
  expect(await hand.objects()).toEqual(['POINT'])
})

test.each([
  ['PLINE', 'pl', '0,0'],
  ['POLYGON', 'pol', '5', '0,0'],
  ['XLINE', 'xl', 'b', '0,0', '5,0'],
  ['RAY', 'ray', '0,0'],
  ['DIMLINEAR', 'dli', '0,0', '5,0'],
  ['DIMANGULAR', 'dan', '', '0,0', '5,0'],
  ['MLEADER', 'mleader', '0,0'],
  ['MTEXT', 'mt', '0,0'],
  ['COPY', 'all', 'co', '0,0'],
  ['SCALE', 'all', 'sc', '0,0'],
  ['MARKUP CIRCLE', 'mkc', '0,0'],
])('redo gives %s the point again that undo took back', async (name, ...typed) => {
  await hand.draw()
  await hand.type('po', '50,0', '60,0', '', ...typed)
  const asked = await hand.prompt()
  await hand.undo()
  expect(await hand.objects()).toHaveLength(2)
  expect(await hand.prompt()).toMatch(name)
  expect(await hand.prompt()).not.toBe(asked)
  await hand.redo()
  expect(await hand.prompt()).toBe(asked)
  await hand.press('Escape', 'Escape')
})

test('what was undone of a chain and before it comes back in turn, and no point that is given up', async () => {
  await hand.draw()
  await hand.type('po', '50,0', 'l', '0,0', '10,0', 'u')
  await hand.undo()
  await hand.undo()
  expect(await hand.objects()).toEqual([])
  for (let steps = 0; steps < 3; steps++) await hand.redo()
  await hand.type('10,5')
  expect(await hand.objects()).toEqual(['POINT', 'LINE 0,0 10,0', 'LINE 10,0 10,5'])
  await hand.type('pl', '0,20', '5,20', '9,20')
  await hand.undo()
  await hand.press('Enter')
  await hand.redo()
  expect(await hand.prompt()).toBe('PLINE  first point')
  await hand.type('5,30')
  await hand.undo()
  await hand.press('Escape')
  await hand.type('pl')
  await hand.redo()
  expect(await hand.prompt()).toBe('PLINE  first point')
})

test('"@" counts from the last point given, whichever command that was for', async () => {
  await hand.draw()
  await hand.type('l', '10,10', '30,10', '', 'c', '@5,5', '2,5', 'rec')
  await hand.click([5, 5], [9, 8])
  await hand.type('z')
  await hand.click([-5, -5], [60, 40])
  await hand.type('tr')
  await hand.click([50, 0])
  await hand.page.evaluate(() => {
    const { active } = app
    app.newDrawing()
    app.switchTo(active!)
  })
  await hand.type('po', '@1,1', 'dli', '10,10', '30,10', '@0,5')
  const dimension = await hand.page.evaluate(() => {
    const last = app.doc.entities.at(-1)
    return last?.type === 'DIMENSION' && [last.def, last.measurement]
  })
  expect(dimension).toMatchObject([{ at: { x: 30, y: 15 } }, 20])
  const points = await hand.page.evaluate(() =>
    app.doc.entities.flatMap((e) => (e.type === 'POINT' ? [e.p] : [])),
  )
  expect(points).toEqual([{ x: 10, y: 9 }])
  expect(await hand.objects()).toContain('CIRCLE 35,15 r2.5')
})

test('a point has no scale to fit: it comes to the middle, and what lies around it in reach', async () => {
  await hand.draw()
  await hand.type('po', '30,20')
  await hand.press('Escape')
  const view = () =>
    hand.page.evaluate(() => {
      const { cx, cy, zoom } = app.vp.view
      return [cx, cy, Number(zoom.toFixed(6))]
    })
  await hand.type('z', '0.01x')
  expect((await view())[2]).toBe(0.1)
  await hand.type('z', 'e')
  expect(await view()).toEqual([30, 20, 1])
  await hand.type('l', '0,0', '50000,9000', '', 'z', 'e')
  await hand.page.evaluate(() => app.vp.setSelection([app.doc.entities[0].id]))
  await hand.type('z', 'o')
  expect(await view()).toEqual([30, 20, 1])
  await hand.type('z', '20x', 'z', 'o')
  expect(await view()).toEqual([30, 20, 20])
})

test('a comma is a decimal one where only a size is asked, and parts a point elsewhere', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 40, y: 0 })])
  await hand.type('do', '1,5', '2,5', '20,20', '', 'xl', 'a', '22,5', '0,5', '')
  await hand.type('pol', '4', '10,10', 'i', '12,5', 'el', '0,20', '10,20', '3,24', 'me')
  await hand.click([20, 0])
  await hand.type('12,5', 'lts', '1,5', 'grid', '7,5', 'grid', 'off')
  expect((await hand.objects()).slice(1)).toEqual([
    'CLOSED 19,20b1 21,20b1',
    'XLINE 0,5 0.924,0.383',
    'CLOSED 12,5 15,12 8,15 5,8',
    'ELLIPSE 0,20 10,0 0.4',
    'POINT',
    'POINT',
    'POINT',
  ])
  const set = await hand.page.evaluate(() => [
    app.fileDoc.header.ltscale,
    app.vp.settings.gridSpacing,
  ])
  expect(set).toEqual([1.5, 7.5])
})

test('PLINE adds one polyline, and only when it is finished', async () => {
  await hand.draw()
  await hand.type('pl')
  await hand.click([0, 0], [10, 0])
  await hand.press('Escape')
  expect(await hand.objects()).toEqual([])
  await hand.click([0, 0], [10, 0], [12, 3])
  await hand.type('u', '10,10')
  await hand.press('Enter')
  await hand.click([20, 0], [30, 0], [30, 10])
  await hand.type('c')
  expect(await hand.objects()).toEqual(['OPEN 0,0 10,0 10,10', 'CLOSED 20,0 30,0 30,10'])
  expect(await hand.steps()).toEqual(['Draw', 'Draw'])
})

test('an outline being drawn can be closed by a click beside its first corner', async () => {
  await hand.draw(() => [entities.makeLine({ x: 1.5, y: 0 }, { x: 1.5, y: -9 })])
  await hand.page.keyboard.press('F3')
  await hand.type('pl')
  // Its other corners don't catch what is drawn near them.
  await hand.click([0, 0], [10, 0], [10, 0.5], [10.5, 0.5], [0.4, 0.3])
  await hand.press('Enter', 'Escape')
  await hand.page.keyboard.press('F3')
  expect(await hand.objects()).toEqual(['LINE 1.5,0 1.5,-9', 'OPEN 0,0 10,0 10,0.5 10.5,0.5 0,0'])
})

test('points given for what is not finished are dropped with a word, but not by Escape', async () => {
  const message = (name: string, points: number) =>
    `${name} was not finished: its ${points} points are dropped.`
  for (const [typed, told] of [
    [['pl', '1,1', '5,1', '5,5'], message('PLINE', 3)],
    [['spl', '1,1', '5,1'], message('SPLINE', 2)],
    [['aa', '1,1', '5,1', '5,5'], message('AREA', 3)],
    [['all', 'al', '1,1', '5,1'], message('ALIGN', 2)],
    [['l', '1,1', '5,1', '5,5'], ''],
  ] as const) {
    for (const isEscaped of [false, true]) {
      await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
      await hand.page.evaluate(() => app.toast(''))
      await hand.type(...typed)
      if (isEscaped) await hand.press('Escape', 'Escape')
      await hand.type('po')
      expect([typed, await hand.toast()]).toEqual([typed, isEscaped ? '' : told])
    }
  }
})

test('ZOOM and PAN leave the command under way as it was', async () => {
  await hand.draw()
  await hand.type('pl', '0,0', '10,0', 'z', 'e', '@0,5', 'p')
  await hand.press('Escape')
  await hand.type('@-4,0', '')
  expect(await hand.objects()).toEqual(['OPEN 0,0 10,0 10,5 6,5'])
  await hand.press('Escape', 'Enter')
  expect(await hand.prompt()).toBe('PLINE  first point')
  await hand.type('all', 'm', '0,0', 'z', 'e', '@1,0')
  expect(await hand.objects()).toEqual(['OPEN 1,0 11,0 11,5 7,5'])
})

test('a drawing that appears while another is drawn on says what it ended', async () => {
  const { dialogs, folder } = quillmere()
  for (const [typed, told] of [
    [['pl', '1,1', '5,1', '5,5'], 'PLINE was not finished: its 3 points are dropped.'],
    // What was typed in its dialog would be missed.
    [['attdef', 'TAG'], 'ATTDEF was not finished.'],
  ] as const) {
    const path = join(folder, `${typed[0]}.dxf`)
    await writeFile(path, writeDxf(newDocument()))
    await hand.draw()
    await hand.type(...typed)
    dialogs.answerNext([path])
    await hand.page.evaluate(() => app.open())
    expect(await hand.toast()).toBe(`${told} ${typed[0]}.dxf: 0 objects`)
  }
})

test('a drawing that waited for a dialog waits for what the dialog began, and takes an open menu away', async () => {
  const { dialogs, folder } = quillmere()
  const path = join(folder, 'waits.dxf')
  await writeFile(path, writeDxf(newDocument()))
  await hand.draw()
  await hand.type('attdef')
  await hand.page.keyboard.type('TAG')
  dialogs.answerNext([path])
  await hand.page.evaluate(() => void app.open())
  await expect.poll(() => hand.toast()).toMatch('waits.dxf is ready')
  await hand.press('Enter')
  await hand.click([5, 5])
  await expect.poll(() => hand.page.evaluate(() => app.file.name)).toBe('waits.dxf')
  const counts = () => app.tabs.map(({ doc }) => doc.entities.length)
  expect((await hand.page.evaluate(counts)).slice(-2)).toEqual([1, 0])

  await hand.page.locator('[data-layer="0"] .swatch').click()
  await hand.page.waitForSelector('.pop-up')
  await hand.page.evaluate(() => app.cycleTab(1))
  expect(await hand.page.$('.pop-up')).toBeNull()
})

test('RECTANGLE goes from corner to corner and ignores one without a width', async () => {
  await hand.draw()
  await hand.type('rec', '5,5', '@0,5')
  expect(await hand.prompt()).toBe('RECTANGLE  first corner')
  await hand.type('5,5', '@10,-5')
  expect(await hand.objects()).toEqual(['CLOSED 5,5 15,5 15,0 5,0'])
})

test('ORTHO flattens neither a rectangle nor an ellipse', async () => {
  await hand.draw()
  await hand.page.keyboard.press('F8')
  await hand.type('rec')
  await hand.click([0, 0], [8, 5])
  await hand.type('el')
  await hand.click([20, 10], [30, 12], [21, 15])
  await hand.type('l')
  await hand.click([20, 0], [28, 5])
  await hand.press('Escape')
  await hand.page.keyboard.press('F8')
  expect(await hand.objects()).toEqual([
    'CLOSED 0,0 8,0 8,5 0,5',
    'ELLIPSE 20,10 10,0 0.5',
    'LINE 20,0 28,0',
  ])
})

test('CIRCLE takes its radius from a point or a typed number', async () => {
  await hand.draw()
  await hand.type('c')
  await hand.click([0, 0], [0, 0], [0, 0], [3, 4])
  await hand.type('10,10', '2,5')
  expect(await hand.objects()).toEqual(['CIRCLE 0,0 r5', 'CIRCLE 10,10 r2.5'])
  expect(await hand.steps()).toEqual(['Draw', 'Draw'])
})

test('ARC goes through three points and refuses a line', async () => {
  await hand.draw()
  await hand.type('a', '0,0', '1,0', '2,0')
  expect(await hand.toast()).toBe('The three points are in a line.')
  await hand.type('0,0', '1,1', '2,0')
  expect(await hand.objects()).toEqual(['ARC 1,0 r1 0..180'])
})

test('ELLIPSE keeps its longer half axis as the major one, and asks again for a flat one', async () => {
  await hand.draw()
  await hand.type('el', '0,0', '0,0', '3,4')
  expect(await hand.toast()).toContain('must differ from the center')
  await hand.type('10,0', '5,0')
  expect(await hand.toast()).toContain('pick a point off the first axis')
  await hand.type('3,4', '0,0', '10,0', '0,20')
  await hand.type('0,0', '10,0', '5')
  await quillmere().page.evaluate(() => {
    app.doc.units = 1
  })
  await hand.move(20, 20)
  await hand.type('0,0', '12,0', '6"')
  expect(await hand.objects()).toEqual([
    'ELLIPSE 0,0 10,0 0.4',
    'ELLIPSE 0,0 0,20 0.5',
    'ELLIPSE 0,0 10,0 0.5',
    'ELLIPSE 0,0 12,0 0.5',
  ])
})

test('TEXT writes one line as a text and several as one paragraph text', async () => {
  const { page } = quillmere()
  await hand.draw()
  const offered = await page.evaluate(
    () =>
      app.defaults.textHeight ??
      Number((app.vp.view.height / app.vp.view.zoom / 50).toPrecision(2)),
  )
  await hand.type('t')
  await hand.click([5, 5])
  await page.keyboard.type('Kitchen')
  await page.click('#dlg .primary')
  await hand.click([5, 15])
  await page.keyboard.type('Bath {A}\nC:\\Pumps')
  await page.$eval('#dlg input', (field) => {
    field.value = '2'
  })
  await page.click('#dlg .primary')
  await hand.click([5, 20])
  await page.keyboard.type('  ')
  await page.click('#dlg .primary')
  expect(await hand.objects()).toEqual([
    `TEXT 5,5 h${offered} Kitchen`,
    'MTEXT 5,15 h2 Bath \\{A\\}\\PC:\\\\Pumps',
  ])
  expect(await page.evaluate(() => app.defaults.textHeight)).toBe(2)
})

test('a double click presses nothing in the dialog that its first click opened, but a third click does', async () => {
  const { page } = quillmere()
  await hand.draw()
  await hand.type('t')
  await hand.click([5, 5])
  const cancel = (await page.$('#dlg ::-p-aria([name="Cancel"])'))!
  const { x, y } = await cancel.clickablePoint()
  await cancel.click()
  await page.mouse.click(x, y, { count: 3 })
  expect(await page.$('#dlg[open]')).toBeNull()
  await page.mouse.click(x, y, { count: 2 })
  await page.keyboard.type('Kitchen')
  await page.click('#dlg .primary')
  expect(await hand.objects()).toEqual([expect.stringContaining('Kitchen')])
})

test('a text written while another drawing came to the front lands in neither', async () => {
  const { page } = quillmere()
  await hand.draw()
  await hand.type('t')
  await hand.click([5, 5])
  await page.keyboard.type('Kitchen')
  await page.evaluate(() => void app.newDrawing())
  await page.click('#dlg .primary')
  expect(await hand.objects()).toEqual([])
  await page.evaluate(() => app.cycleTab(-1))
  expect(await hand.objects()).toEqual([])
})

test('HATCH fills the region around the point', async () => {
  await hand.draw(() => [entities.makeRect({ x: 0, y: 0 }, { x: 20, y: 10 })])
  await hand.type('h')
  await hand.click([30, 5])
  expect(await hand.toast()).toBe('No closed boundary found around that point')
  await hand.doubleClick(10, 5)
  const hatch = await hand.page.evaluate(() => {
    const added = app.doc.entities[1]
    return added.type === 'HATCH' ? { ...added, loops: added.loops.length } : null
  })
  expect(hatch).toMatchObject({ pattern: 'ANSI31', solid: false, scale: 1, angle: 0, loops: 1 })
  expect(await hand.steps()).toEqual(['Draw'])
})

test('HATCH finds an outline and its islands beyond the view', async () => {
  const loops = () =>
    hand.page.evaluate(() => {
      const added = app.doc.entities.at(-1)
      return added?.type === 'HATCH' ? added.loops.length : null
    })
  await hand.draw(() => [
    entities.makeRect({ x: -2000, y: -1000 }, { x: 2000, y: 1000 }),
    entities.makeCircle({ x: 1000, y: 0 }, 5),
  ])
  await hand.type('h')
  await hand.click([10, 5])
  expect(await loops()).toBe(2)
  await hand.draw(() => [
    entities.makeCircle({ x: 1000, y: 0 }, 1000),
    entities.makeCircle({ x: 1000, y: 0 }, 5),
  ])
  await hand.type('h')
  await hand.click([10, 5])
  expect(await loops()).toBe(2)
})

test('POLYGON is drawn by clicks alone, by its radius or on an edge', async () => {
  await hand.draw()
  await hand.type('pol')
  await hand.click([0, 0], [0, 0], [10, 0])
  await hand.type('2')
  expect(await hand.toast()).toBe('Enter an integer between 3 and 1024.')
  await hand.type('4', '0,0', 'c', '0')
  expect(await hand.toast()).toBe('The radius must be positive.')
  await hand.type('10', '', 'e', '0,0', '5,0')
  expect(await hand.objects()).toEqual([
    'CLOSED 10,0 0,10 -10,0 0,-10',
    'CLOSED -10,-10 10,-10 10,10 -10,10',
    'CLOSED 0,0 5,0 5,5 0,5',
  ])
  expect(await hand.prompt()).toBe('POLYGON  number of sides <4>')
})

test('SPLINE runs through the points, and leaves with Escape', async () => {
  await hand.draw()
  await hand.type('spl')
  await hand.click([0, 0], [10, 0], [10, 0], [10, 10])
  await hand.type('c')
  await hand.click([20, 0], [30, 0], [30, 10])
  await hand.type('u')
  await hand.press('Enter')
  await hand.click([20, 0], [30, 0])
  await hand.press('Escape')
  const splines = await hand.page.evaluate(() => [
    app.toolId,
    ...app.doc.entities.map((e) => e.type === 'SPLINE' && [e.fit.length, e.closed]),
  ])
  expect(splines).toEqual(['select', [3, true], [2, false]])
})

test('the donuts of one run are undone together, those after an undo by themselves', async () => {
  await hand.draw()
  await hand.type('do', '2', '1')
  await hand.click([0, 0], [10, 0])
  await hand.undo()
  expect(await hand.objects()).toEqual([])
  await hand.click([20, 0], [30, 0])
  await hand.doubleClick(20, 10)
  await hand.press('Enter')
  expect(await hand.objects()).toHaveLength(3)
  expect(await hand.steps()).toEqual(['Draw'])
  const width = await hand.page.evaluate(() => {
    const [donut] = app.doc.entities
    return donut.type === 'LWPOLYLINE' ? donut.width : null
  })
  expect(width).toBe(0.5)
})

test('XLINE goes through points, at angles, halves them and lies parallel', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeCircle({ x: 20, y: 0 }, 3),
  ])
  await hand.type('xl', '0,5', '3,9', '0,5', '0,9', '')
  await hand.type('xl', 'h', '5,5', '', 'xl', 'a', '90', '1,1', '')
  await hand.type('xl', 'b', '0,0', '10,0', '-10,0', '')
  await hand.type('xl', 'o', '5')
  await hand.click([17, 0])
  expect(await hand.toast()).toContain('Select a line, construction line')
  await hand.click([5, 0], [3, 2])
  await hand.press('Enter')
  expect((await hand.objects()).slice(2)).toEqual([
    'XLINE 0,5 0.6,0.8',
    'XLINE 0,5 0,1',
    'XLINE 5,5 1,0',
    'XLINE 1,1 0,1',
    'XLINE 0,0 0,1',
    'XLINE 0,5 1,0',
  ])
  expect(await hand.steps()).toHaveLength(5)
  await hand.type('ray', '0,0', '1,0', '0,1', '')
  expect((await hand.objects()).slice(-2)).toEqual(['RAY 0,0 1,0', 'RAY 0,0 0,1'])
})

test('what was selected before a drawing command is not deleted with what it drew', async () => {
  await hand.draw(() => [entities.makeCircle({ x: 0, y: 0 }, 4)])
  await hand.click([4, 0])
  await hand.type('l', '0,10', '20,10', '')
  await hand.press('Escape')
  await hand.click([15, 10])
  await hand.page.keyboard.press('Delete')
  expect(await hand.objects()).toEqual(['CIRCLE 0,0 r4'])
  // Nor what a search has found meanwhile, though a panel may go on changing it.
  const change = (color: number) =>
    hand.page.evaluate((wanted) => {
      app.session.transact('Properties', (tx) => {
        for (const entity of app.vp.selectedEntities()) tx.replace({ ...entity, color: wanted })
      })
      return app.vp.selection.size
    }, color)
  await hand.type('po', 'all')
  expect([await change(1), await change(2)]).toEqual([1, 1])
  await hand.type('9,9')
  expect(await change(3)).toBe(0)
  await hand.press('Escape')
})
