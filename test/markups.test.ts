import { copyFile, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { makeViewport } from '../src/core/layouts/viewports.ts'
import { addEntity, newDocument } from '../src/core/model/document.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const press = (scope: string, name: string) =>
  hand.page.locator(`${scope} ::-p-aria([name="${name}"][role="button"])`).click()
const chosen = (choice: Element) => (choice as HTMLSelectElement).value
const panel = (name: string) => press('#mk-panel', name)
/** Types into the dialog that opens, and presses one of its buttons. */
const answer = async (title: string, text: string, button = 'OK') => {
  await hand.page.waitForSelector(`#dlg[open] ::-p-text(${title})`)
  await hand.page.keyboard.type(text)
  await press('#dlg[open]', button)
}
const listed = () =>
  hand.page.$$eval('.markup', (rows) =>
    rows.map((row) => {
      const texts = [...row.querySelectorAll('b, .comment, .said span')]
      return texts.map(({ textContent }) => textContent).join('|')
    }),
  )
/** Comments on the only markup of a drawing. The reviewer may have been asked for in an earlier test. */
const commentFirst = async (comment: string) => {
  await hand.page.waitForSelector('#dlg[open]')
  if (await hand.page.$('#dlg[open] ::-p-text(Reviewer name)')) await answer('Reviewer name', 'EF')
  await answer('Markup comment', comment)
  await expect.poll(listed).toHaveLength(1)
}
const save = async (keys = 's') => {
  await hand.page.keyboard.down('Control')
  await hand.page.keyboard.press(keys as 's')
  await hand.page.keyboard.up('Control')
  // An empty drawing has nothing unsaved from the start, and no key is taken until its place is chosen.
  const isSaved = () => app.file.path !== null && !app.session.dirty && !app.active?.saving
  await expect.poll(() => hand.page.evaluate(isSaved)).toBe(true)
}

test('a drawing goes through two review rounds with two reviewers, and its list is exported', async () => {
  const { folder, dialogs, screenshot } = quillmere()
  const [plan, copy, revised] = ['plan.dxf', 'copy.dxf', 'revised.dxf'].map((name) =>
    join(folder, name),
  )
  const today = new Date().toISOString().slice(0, 10)
  await hand.draw(() => {
    const { makeRect, makeLine, makeCircle } = entities
    const o = { x: 0, y: 0 }
    const wall = makeLine({ x: 25, y: 0 }, { x: 25, y: 20 })
    return [makeRect(o, { x: 40, y: 20 }), wall, makeCircle({ x: 35, y: 5 }, 2), makeCircle(o, 1)]
  })
  dialogs.answerNext(plan)
  await save()
  await copyFile(plan, copy)

  await hand.type('mkc')
  await hand.click([10, 10])
  await hand.type('3')
  await answer('Reviewer name or initials', 'AB')
  await answer('Markup comment', 'Door too narrow')
  await expect.poll(listed).toEqual([`1|Door too narrow|AB · ${today}|Rev.00`])
  await hand.press('Escape')
  await save()

  dialogs.answerNext([copy])
  await hand.page.evaluate(() => app.open())
  await panel('Author…')
  await hand.page.waitForSelector('#dlg[open]')
  await answer('Reviewer name', 'CD')
  await hand.type('mkr')
  await hand.click([20, 5], [30, 15])
  await answer('Markup comment', 'Wall is missing')
  await expect.poll(listed).toEqual([`1|Wall is missing|CD · ${today}|Rev.00`])
  await hand.press('Escape')
  await save()

  await hand.page.evaluate(() => app.cycleTab(-1))
  const bring = async (file: string) => {
    dialogs.answerNext([file])
    await panel('Import…')
    await hand.page.waitForSelector('#dlg[open] ::-p-text(Aligned automatically)')
    await press('#dlg[open]', 'Import')
  }
  await bring(copy)
  await expect.poll(hand.toast.bind(hand)).toMatch(/^Imported 1 markup; numbers already used: 1;/)
  await panel('Renumber…')
  await answer('Renumber all markups', '')
  await expect
    .poll(listed)
    .toEqual([`1|Door too narrow|AB · ${today}|Rev.00`, `2|Wall is missing|CD · ${today}|Rev.00`])
  await bring(copy)
  await expect.poll(hand.toast.bind(hand)).toBe('Imported 0 markups; skipped 1 already here.')
  await save()

  await hand.draw(() => {
    const { makeRect, makeLine, makeCircle } = entities
    const at = { x: 5, y: -8 }
    const wall = makeLine({ x: 30, y: -8 }, { x: 30, y: 12 })
    return [
      makeRect(at, { x: 45, y: 12 }),
      wall,
      makeCircle({ x: 40, y: -3 }, 2),
      makeCircle(at, 1),
    ]
  })
  dialogs.answerNext(revised)
  await save()
  await bring(plan)
  await expect.poll(listed).toHaveLength(2)
  expect(await hand.page.$eval('#mk-panel input', ({ value }) => value)).toBe('Rev.01')
  expect((await hand.objects())[4]).toBe('CIRCLE 15,2 r3')
  await hand.page.click('.markup [data-control=followup]')
  await answer('Follow-up on markup 1', 'Widened to 90', 'Save')
  await hand.page.select('.markup [data-control=code]', 'A')
  await expect.poll(async () => (await listed())[0]).toMatch(/Rev\.01$/)
  // What is closed keeps its code, and the list goes on saying so.
  await hand.page.select('.markup [data-control=code]', '')
  expect(await hand.page.$eval('.markup [data-control=code]', chosen)).toBe('A')
  await screenshot('markups')

  const exported = async (name: string, button: string) => {
    dialogs.answerNext(join(folder, name))
    await panel(button)
    await expect.poll(() => readFile(join(folder, name), 'utf8').catch(() => '')).not.toBe('')
    expect(dialogs.shown.at(-1)?.options).toMatchObject({ path: join(folder, name) })
    return readFile(join(folder, name), 'utf8')
  }
  expect((await exported('revised-markups.csv', 'CSV')).split('\r\n').slice(1, 3)).toEqual([
    `1,Rev.00,Door too narrow,AB,${today},Closed,Rev.01: Widened to 90`,
    `2,Rev.00,Wall is missing,CD,${today},Open,`,
  ])
  expect(await exported('revised-CRS.xlsx', 'Export to CRS (xlsx)…')).toContain('Widened to 90')
})

test('markups come from an open drawing as it is, not as it was saved', async () => {
  const { folder, dialogs } = quillmere()
  const path = join(folder, 'before.dxf')
  await hand.draw()
  dialogs.answerNext(path)
  await save()
  await hand.type('mkt', '5,5')
  await commentFirst('Low')
  await hand.press('Escape')
  await hand.page.evaluate(() => app.newDrawing())
  dialogs.answerNext([path])
  await panel('Import…')
  await hand.page.waitForSelector('#dlg[open] ::-p-text(1 markup found)')
  await press('#dlg[open]', 'Import')
  await expect.poll(listed).toHaveLength(1)
  expect(await hand.page.$eval('#mk-panel input', ({ value }) => value)).toBe('Rev.01')
  await hand.page.evaluate(() => app.tabs[0].session.markSaved())
})

test('who marks up while markups are hidden is told why none appears', async () => {
  await hand.draw()
  await hand.type('mkt')
  await hand.click([5, 5])
  await commentFirst('Seen')
  for (const [state, why] of [
    [{ frozen: true }, 'Markups are hidden: the layer KELVANE-MARKUP is frozen.'],
    [{ frozen: false, visible: false }, 'Markups are hidden. View > Show markups shows them.'],
  ] as const) {
    await hand.page.evaluate((change) => {
      app.session.transact('Layer', (tx) => tx.layer('KELVANE-MARKUP', change))
    }, state)
    await hand.click([10, 5])
    await answer('Markup comment', 'Unseen')
    await expect.poll(() => hand.toast()).toBe(why)
    await hand.page.evaluate(() => app.toast('', 1))
    await hand.page.click('.markup .comment')
    expect(await hand.toast()).toBe(why)
  }
})

test('who puts markups into a block is told that the list lacks them, until it is exploded', async () => {
  await hand.draw()
  await hand.type('mkt')
  await hand.click([5, 5])
  await commentFirst('Kept')
  await hand.press('Escape')
  const selectAll = () =>
    hand.page.evaluate(() => app.vp.setSelection(new Set(app.doc.entities.map(({ id }) => id))))
  await selectAll()
  await hand.type('block')
  await answer('Block definition', 'B1')
  await expect.poll(() => hand.toast()).toMatch('markups in a block are not listed until')
  expect(await listed()).toEqual([])
  await selectAll()
  await hand.type('explode')
  await expect.poll(listed).toHaveLength(1)
})

test('the comment beside a small spot can be read in the view, and on paper however close the sheet is seen', async () => {
  const { folder, dialogs } = quillmere()
  const proposed = async () => {
    await hand.type('mkc', '0,0', '0.2')
    await hand.page.waitForSelector('#dlg[open]')
    if (await hand.page.$('#dlg[open] ::-p-text(Reviewer name)'))
      await answer('Reviewer name', 'EF')
    const field = await hand.page.waitForSelector('#dlg[open] [inputmode=decimal]')
    const height = await field?.evaluate((input) => (input as HTMLInputElement).value)
    await press('#dlg[open]', 'Cancel')
    await hand.press('Escape', 'Escape')
    return height
  }
  // Ten pixels to a unit.
  await hand.draw()
  expect(await proposed()).toBe('1')

  const doc = newDocument()
  const sheet = newLayout('Sheet', 1)
  doc.layouts = [sheet]
  const window = makeViewport({ x: 10, y: 10 }, { x: 210, y: 110 }, null, 2)
  addEntity(doc, { ...window, viewCenter: { x: 0, y: 0 }, viewHeight: 1000 }, sheet.entities)
  const path = join(folder, 'sheet.dxf')
  await writeFile(path, writeDxf(doc))
  dialogs.answerNext([path])
  await hand.page.evaluate(() => app.open())
  await hand.page.locator('#spacebar ::-p-text(Sheet)').click()
  await hand.type('z', '20x', 'mspace')
  expect(await proposed()).toBe('25')
})

test('what is typed after the round has been set is a command, not more of the round', async () => {
  await hand.draw()
  await hand.page.locator('#mk-panel input').click({ count: 3 })
  await hand.type('Rev.07', 'mkt')
  expect(await hand.prompt()).toMatch(/^MARKUP NOTE/)
  expect(await hand.page.$eval('#mk-panel input', ({ value }) => value)).toBe('Rev.07')
})

test('who answers in the same round as another reviewer leaves the answer and the status of that one as they are', async () => {
  await hand.draw()
  await hand.type('mkt', '5,5')
  await commentFirst('Low')
  await hand.press('Escape')
  const status = '.markup [data-control=status]'
  await hand.page.select(status, 'In progress')
  for (const [author, text] of [
    ['GH', 'Raised'],
    ['IJ', 'Still low'],
    ['KL', ''],
  ]) {
    await panel('Author…')
    await answer('Reviewer name', author)
    if (!text) continue
    await hand.page.click('.markup [data-control=followup]')
    await answer('Follow-up on markup 1', text, 'Save')
    expect(await hand.page.$eval(status, chosen)).toBe('In progress')
  }
  await hand.page.select(status, 'Closed')
  await hand.page.click('.markup [data-control=followup]')
  const said = await hand.page.$$eval('.answers .one p', (all) => all.map((p) => p.textContent))
  expect(said).toEqual([
    expect.stringMatching(/Raised.* GH ·/),
    expect.stringMatching(/Still low.*In progress · IJ ·/),
    expect.stringMatching(/Closed.* KL ·/),
  ])
  await hand.press('Escape')
})

test('who answers a markup whose text was erased is told that only the lists show it', async () => {
  await hand.draw()
  await hand.type('mkc', '5,5', '3')
  await commentFirst('Low')
  await hand.press('Escape')
  await hand.page.evaluate(() => {
    const text = app.doc.entities.find(({ type }) => type === 'MTEXT')
    app.vp.setSelection(new Set([text!.id]))
  })
  await hand.type('erase')
  await hand.page.click('.markup [data-control=followup]')
  await answer('Follow-up on markup 1', 'Raised', 'Save')
  await expect.poll(() => hand.toast()).toMatch('show only in the lists')
})
