import { expect, onTestFinished, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { makeViewport } from '../src/core/layouts/viewports.ts'
import { addEntity, newDocument } from '../src/core/model/document.ts'
import { makeLine } from '../src/core/model/entities.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import { Drafter } from './harness/drafter.ts'
import type { QuickShell } from './harness/quickShell.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const keys = async (...names: string[]) => {
  const { keyboard } = hand.page
  const held = names.slice(0, -1) as 'Control'[]
  for (const key of held) await keyboard.down(key)
  await keyboard.press(names.at(-1) as 'a')
  for (const key of held) await keyboard.up(key)
}
const message = () => hand.page.$eval('#toast', ({ textContent }) => textContent)

test('objects go to another drawing with what they need, by a base point, and in its units', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }, { layer: 'Walls' }),
    entities.makeCircle({ x: 5, y: 5 }, 2),
  ])
  await keys('Control', 'a')
  await keys('Control', 'Shift', 'C')
  expect(await hand.prompt()).toBe('COPYBASE  Specify base point:')
  await hand.type('10,0')
  expect(await hand.copied()).toBe('2 object(s) copied')

  await hand.page.evaluate(() => {
    app.newDrawing().doc.units = 5
  })
  await keys('Control', 'v')
  await expect.poll(() => hand.prompt()).toBe('PASTECLIP  Specify insertion point:')
  await hand.type('3,3')
  await expect
    .poll(message)
    .toBe('2 object(s) pasted - scaled ×0.1 from Millimetres to Centimetres')
  expect(await hand.objects()).toEqual(['LINE 2,3 3,3', 'CIRCLE 2.5,3.5 r0.2'])
  expect(
    await hand.page.evaluate(() => [app.doc.layers.has('Walls'), app.vp.selection.size]),
  ).toEqual([true, 2])
  await hand.undo()
  expect(await hand.objects()).toEqual([])

  await hand.page.evaluate(() => {
    const hidden = { ...app.doc.layers.get('0')!, name: 'Walls', visible: false }
    app.session.transact('Hide', (tx) => tx.layer('Walls', hidden))
  })
  await keys('Control', 'v')
  await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
  await hand.type('3,3')
  await expect
    .poll(message)
    .toMatch(/; 1 can't be seen, as their layers are off or frozen here \(Walls\)$/)
})

test('what is erased before all of it was copied can still be pasted, with its layer', async () => {
  await hand.draw()
  await hand.page.evaluate(() => {
    const line = entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }, { layer: 'Walls' })
    app.session.transact('Draw', (tx) => tx.add(line))
    app.selectAll()
    void app.commands.run('copyclip')
    app.session.undo()
  })
  expect(await hand.copied()).toBe('1 object(s) copied')
  await hand.type('pasteorig')
  await expect.poll(() => hand.objects()).toEqual(['LINE 0,0 10,0'])
  expect(await hand.page.evaluate(() => app.doc.layers.has('Walls'))).toBe(true)
})

test('Enter erases neither what was copied nor what was pasted, though ERASE came before', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
  await hand.type('e')
  await hand.press('Escape')
  await hand.click([5, 0])
  await keys('Control', 'c')
  await hand.copied()
  await hand.press('Enter')
  expect(await hand.prompt()).toBe('ERASE  select objects (0 selected, Enter = done)')
  await hand.press('Escape')
  await hand.page.evaluate(() => app.commands.run('pasteorig'))
  await expect.poll(() => hand.objects()).toHaveLength(2)
  await hand.press('Enter')
  await expect.poll(() => hand.objects()).toHaveLength(3)
})

test('Ctrl+A in a dialog or panel selects no text that Ctrl+C then takes for objects', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
  const selectedText = () => hand.page.evaluate(() => String(getSelection()))
  await hand.type('mea', '0,0', '7,0')
  await hand.press('Escape')

  await hand.type('list')
  await hand.click([5, 0])
  await hand.press('Enter')
  await hand.page.waitForSelector('#dlg[open]')
  await keys('Control', 'a')
  expect(await selectedText()).toMatch(/^LIST\s.*LINE/s)
  await hand.press('Escape')
  expect(await selectedText()).toBe('')

  await hand.page.focus('#mk-panel select')
  await keys('Control', 'a')
  expect(await selectedText()).toBe('')
  await hand.click([5, 0])
  await keys('Control', 'c')
  expect(await hand.copied()).toBe('1 object(s) copied')
})

test('what is copied without a base point lands where the user clicks, in units that were only told', async () => {
  await hand.draw(() => [
    entities.makeLine(
      { x: 2600010, y: 1200000 },
      { x: 2600000, y: 1200005 },
      { linetype: 'DASHED' },
    ),
    // It has no corner.
    entities.makeXline('XLINE', { x: 0, y: 0 }, { x: 1, y: 0 })!,
  ])
  await hand.page.evaluate(() => {
    app.doc.units = 0
    app.active.assumedUnits = 1
    app.doc.linetypes.set('DASHED', { name: 'DASHED', description: '', pattern: [0.5, -0.25] })
  })
  await keys('Control', 'a')
  await keys('Control', 'c')
  await hand.copied()
  await hand.draw()
  await keys('Control', 'v')
  await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
  await hand.click([4, 7])
  await expect
    .poll(message)
    .toMatch(/scaled ×25.4 from Inches to Millimetres; linetype scale here is 1: LTSCALE 25.4 /)
  expect((await hand.objects())[0]).toBe('LINE 258,7 4,134')
  // What stays so is told once.
  await keys('Control', 'v')
  await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
  await hand.click([4, 9])
  await expect.poll(message).toMatch(/scaled ×25.4 from Inches to Millimetres$/)
})

test('with GSNAP on, a copy comes to lie on the grid as its source does', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeCircle({ x: 10, y: 0 }, 2),
  ])
  const paste = async (x: number, y: number) => {
    await hand.copied()
    await keys('Control', 'v')
    await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
    await hand.click([x, y])
  }
  await keys('F9')
  onTestFinished(() => keys('F9'))
  await keys('Control', 'a')
  await keys('Control', 'Shift', 'C')
  await hand.click([0.8, 0.9])
  await paste(19, 11)
  const pasted = ['LINE 20,10 30,10', 'CIRCLE 30,10 r2']
  await expect.poll(async () => (await hand.objects()).slice(2)).toEqual(pasted)
  await hand.press('Escape')
  // Nobody says by which point: a terminal has none of the grid among its corners.
  await hand.click([12, 0])
  await keys('Control', 'c')
  await paste(41, 19)
  await expect.poll(async () => (await hand.objects()).at(-1)).toBe('CIRCLE 40,20 r2')
})

test('a pasted text that gets another font here is told, and a line beside it needs no word', async () => {
  const give = (font: string) =>
    hand.page.evaluate((font) => {
      const standard = { name: 'STANDARD', font, height: 0, widthFactor: 1, oblique: 0 }
      app.doc.textStyles.set('STANDARD', standard)
    }, font)
  const paste = async () => {
    await give('romans')
    await keys('Control', 'a')
    await keys('Control', 'c')
    await hand.copied()
    await hand.draw()
    await give('isocp')
    await keys('Control', 'v')
    await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
    await hand.type('0,0')
  }
  await hand.draw(() => [entities.makeText({ x: 0, y: 0 }, 1, 'A')])
  await paste()
  await expect
    .poll(message)
    .toBe('1 object(s) pasted - texts in STANDARD have the font isocp here, not romans')
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 1, y: 0 })])
  await paste()
  await expect.poll(message).toBe('1 object(s) pasted')
})

test('who copies everything is told what locked layers hold back', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 1, y: 0 }, { layer: 'Walls' }),
    entities.makeCircle({ x: 5, y: 5 }, 2),
    entities.makeCircle({ x: 9, y: 5 }, 1),
  ])
  await hand.page.evaluate(() => {
    const locked = { ...app.doc.layers.get('Walls')!, locked: true }
    app.session.transact('Lock', (tx) => tx.layer('Walls', locked))
  })
  await keys('Control', 'a')
  await keys('Control', 'c')
  expect(await hand.copied()).toBe('2 object(s) copied. Not copied: 1 on locked layers')
  await hand.press('Escape')
  await hand.click([7, 5])
  await keys('Control', 'c')
  await expect.poll(message).toBe('1 object(s) copied')
})

test('between the model and a sheet of one drawing a unit stays a unit', async () => {
  const doc = newDocument()
  doc.units = 6
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 20, y: 0 }))
  const sheet = newLayout('Sheet', 1)
  addEntity(doc, makeViewport({ x: 5, y: 5 }, { x: 20, y: 20 }), sheet.entities)
  doc.layouts = [sheet]
  await hand.page.evaluate(async (text) => {
    const bytes = new TextEncoder().encode(text)
    await app.openFromFile({ path: null, name: 'metres.dxf', bytes })
  }, writeDxf(doc))
  await keys('Control', 'a')
  await keys('Control', 'c')
  await hand.copied()
  await hand.page.locator('#spacebar ::-p-text(Sheet)').click()
  await expect.poll(() => hand.page.evaluate(() => app.vp.layout?.name)).toBe('Sheet')
  await keys('Control', 'v')
  await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
  await hand.type('30,40')
  await expect.poll(message).toBe('1 object(s) pasted')
  expect(await hand.objects()).toContain('LINE 30,40 50,40')

  // The window isn't copied, and its corner isn't that of the copy.
  await keys('Control', 'a')
  await keys('Control', 'c')
  expect(await hand.copied()).toMatch(/^1 object\(s\) copied\. Not copied: /)
  await keys('Control', 'v')
  await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
  await hand.type('60,70')
  await expect.poll(() => hand.objects()).toContain('LINE 60,70 80,70')
})

test('a command interrupted for a point goes on without taking the selection for its own', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
  await hand.type('e')
  await hand.click([5, 0])
  await keys('Control', 'Shift', 'C')
  await hand.type('0,0')
  expect(await hand.copied()).toBe('1 object(s) copied')
  expect(await hand.prompt()).toBe('ERASE  select objects (1 selected, Enter = done)')
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0'])

  // A question is over with the drawing that it was about.
  await keys('Control', 'v')
  await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
  await hand.page.evaluate(() => app.newDrawing())
  expect(await hand.page.evaluate(() => [app.toolId, app.lastCommand])).toEqual(['select', 'erase'])
  await hand.page.evaluate(() => {
    app.commands.run('pasteorig')
    app.newDrawing()
  })
  await expect.poll(message).toMatch(/^PASTEORIG was cancelled/)
  expect(await hand.objects()).toEqual([])
})

test('who does not wait for many objects pastes what was copied last, and takes all of it back', async () => {
  await hand.draw(() => [entities.makeCircle({ x: 5, y: 5 }, 2)])
  await keys('Control', 'a')
  await keys('Control', 'c')
  expect(await hand.copied()).toBe('1 object(s) copied')
  await hand.draw(() =>
    Array.from({ length: 20_000 }, (_, x) => entities.makeLine({ x, y: 0 }, { x, y: 1 })),
  )
  const count = () => hand.page.evaluate(() => app.doc.entities.length)
  await keys('Control', 'a')
  await keys('Control', 'c')
  await keys('Control', 'v')
  await expect.poll(() => hand.prompt()).toMatch(/^PASTECLIP/)
  await hand.type('0,5')
  await keys('Control', 'z')
  expect([await message(), await count()]).toEqual(['Undo', 20_000])
  await keys('Control', 'y')
  expect(await count()).toBe(40_000)
})

test('what is typed before the clipboard has answered is for the paste, and goes with it', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
  await keys('Control', 'a')
  await keys('Control', 'c')
  await hand.copied()
  const { clipboard } = quillmere().host.services.shell as QuickShell
  const { readText } = clipboard
  let answer = () => {}
  const isAsked = () => {
    const asked = new Promise<void>((resolve) => {
      clipboard.readText = async () => {
        resolve()
        await new Promise<void>((go) => {
          answer = go
        })
        return readText()
      }
    })
    return asked
  }
  onTestFinished(() => {
    clipboard.readText = readText
  })

  let asked = isAsked()
  await keys('Control', 'v')
  await asked
  await hand.type('5,5', 'l', '0,1')
  await hand.click([3, 1])
  answer()
  await expect.poll(() => hand.steps()).toEqual(['Paste', 'Draw'])
  expect((await hand.objects()).slice(1)).toEqual(['LINE 5,5 15,5', 'LINE 0,1 3,1'])

  // What has nothing to do with it, such as saving, doesn't wait, or outlives it; another command comes instead.
  const isFinding = () => hand.page.evaluate(() => !!document.querySelector('#find-panel :focus'))
  for (const typed of ['5,5', null]) {
    asked = isAsked()
    await keys('Control', 'v')
    await asked
    if (typed) await hand.type(typed)
    await keys('Control', 'f')
    expect(await isFinding()).toBe(!typed)
    if (!typed) continue
    await hand.press('Escape')
    await expect.poll(isFinding).toBe(true)
    await hand.press('Escape')
  }
  await hand.page.evaluate(() => app.setTool('circle'))
  expect(await message()).toBe('PASTECLIP was cancelled. Something else began first.')
  answer()
  expect(await hand.prompt()).toBe('CIRCLE  center point')

  // It never answers, and the user gives up or saves.
  for (const leave of [() => hand.press('Escape'), () => hand.page.evaluate(() => app.undo())]) {
    await hand.press('Escape', 'Escape')
    asked = isAsked()
    await keys('Control', 'v')
    await asked
    await hand.type('5,5')
    await leave()
    await expect.poll(message).toMatch(/PASTECLIP was cancelled|Undo/)
    expect(await hand.prompt()).toMatch(/^Select objects/)
  }
})
