import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { makeMarkup } from '../src/core/markups/markups.ts'
import { addBlock, addEntity, newDocument } from '../src/core/model/document.ts'
import { makeCircle, makeInsert, makeLine, makeText } from '../src/core/model/entities.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import type { Entity } from '../src/core/model/types.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const p = (x: number, y: number) => ({ x, y })

/** Opens drawings one after another, each a plan with more objects of its own, in metres. */
async function open(...drawings: [name: string, dx: number, ...more: Entity[]][]): Promise<void> {
  const { dialogs, folder } = quillmere()
  for (const [name, dx, ...more] of drawings) {
    const doc = newDocument()
    doc.units = 6
    for (let i = 0; i < 40; i++) {
      addEntity(doc, makeLine(p(dx + i, 0), p(dx + 1.1 * i, 2 + i / 7)))
    }
    for (const entity of more) addEntity(doc, entity)
    const path = join(folder, name)
    await writeFile(path, writeDxf(doc))
    dialogs.answerNext([path])
    await hand.page.evaluate(() => app.open())
  }
}

const text = (selector: string) => hand.page.$eval(selector, (element) => element.textContent ?? '')
const button = (label: string) => hand.page.click(`#dlg ::-p-aria([name="${label}"])`)
const rows = () =>
  hand.page.$$eval('#compare-panel [role=option]', (all) => all.map((row) => row.textContent))
const result = () => hand.page.waitForFunction(() => app.active.compare)

test('two revisions are compared, gone through, listed and told apart by properties', async () => {
  const { folder, dialogs } = quillmere()
  await open(
    [
      'rev1.dxf',
      0,
      makeCircle(p(5, 20), 1),
      makeText(p(30, 20), 1, 'old'),
      makeCircle(p(60, 5), 2),
    ],
    ['rev2.dxf', 500, makeText(p(530, 20), 1, 'new'), makeCircle(p(560, 5), 2, { color: 1 })],
  )
  await hand.type('compare')
  expect(await hand.page.$eval('#cmp-tol', (field) => (field as HTMLInputElement).value)).toBe(
    '0.001',
  )
  await hand.page.evaluate(() => {
    document.querySelector<HTMLElement>('#dlg .primary')?.click()
    void app.commands.run('layout')
  })
  await expect.poll(() => hand.toast()).toMatch(/rev2.dxf is ready and will show when/)
  await hand.press('Escape')
  await result()
  expect(await hand.toast()).toBe('0 added, 1 removed, 1 changed, 1 property-only (pieces)')
  expect(await text('#compare-panel .alignment')).toContain('moved 500, 0 (automatic; 95 % of A')
  expect(await rows()).toEqual(['1.−1 removed', '2.~1 changed'])

  await hand.page.click('#cmp-next')
  await hand.page.click('#cmp-next')
  expect(await text('#compare-panel .position')).toBe('2 of 2')
  await hand.page.click('#cmp-listprops')
  await hand.page.waitForFunction(() => app.active.compare?.clusterProps)
  expect(await rows()).toHaveLength(3)
  expect(await hand.steps()).toEqual([])

  // The drawing is one that can be edited: marks erased there come back with the clusters they belong to.
  const marks = () =>
    hand.page.evaluate(() => app.doc.entities.filter((e) => e.layer === 'COMPARE-MARKS').length)
  await hand.page.evaluate(() => {
    const mark = app.doc.entities.findLast((e) => e.layer === 'COMPARE-MARKS')
    app.vp.setSelection(mark ? [mark.id] : [])
    app.deleteSelection()
  })
  await hand.page.click('#cmp-listprops')
  await hand.page.waitForFunction(() => !app.active.compare?.clusterProps)
  expect([await marks(), await rows()]).toEqual([4, ['1.−1 removed', '2.~1 changed']])
  // The tick box has the focus, and no text to undo.
  await hand.undo()
  await hand.undo()
  expect([await marks(), (await rows()).length]).toEqual([6, 3])

  const list = join(folder, 'list.csv')
  dialogs.answerNext(list)
  await hand.page.click('#cmp-csv')
  await expect.poll(() => readFile(list, 'utf8').catch(() => '')).toContain('properties: color')

  // Regrouped on a sheet, which goes on being drawn on.
  await hand.page.click('#spacebar button:last-child', { button: 'right' })
  await hand.page.click('.pop-up ::-p-text(New layout)')
  await hand.page.waitForSelector('dialog[open]')
  await hand.page.keyboard.press('Enter')
  await hand.page.waitForFunction(() => app.vp.layout)
  await hand.page.click('#cmp-listprops')
  await hand.page.waitForFunction(() => !app.active.compare?.clusterProps)
  await hand.type('l', '0,0', '5,5', '')
  expect(await hand.objects()).toEqual(['LINE 0,0 5,5'])
  await hand.page.click('#cmp-next')
  expect(await hand.page.evaluate(() => app.vp.layout)).toBeNull()

  await hand.page.evaluate(() => app.cycleTab(1))
  expect(await hand.page.$eval('#compare-panel', (panel) => (panel as HTMLElement).hidden)).toBe(
    true,
  )
})

test('a markup seen on the result is answered in its drawing, where the answer is kept', async () => {
  const marked = makeMarkup(newDocument(), 'text', { p: p(5, 20) }, { comment: 'Low' })
  await open(['seen1.dxf', 0], ['seen2.dxf', 0, ...marked])
  await hand.type('compare')
  await button('Compare')
  await result()
  await hand.page.waitForSelector('.markup')
  await hand.page.select('.markup [data-control=status]', 'Closed')
  expect(await hand.toast()).toContain('belongs to seen2.dxf')
  expect(await hand.page.$eval('.markup select', ({ value }) => value)).toBe('Open')
  await hand.page.click('#mk-panel ::-p-aria([name="Renumber…"])')
  expect(await hand.page.$('#dlg[open]')).toBeNull()
})

test('drawings of the same name are told apart by their folders', async () => {
  for (const name of ['old', 'new']) await mkdir(join(quillmere().folder, name))
  await open(['old/plan.dxf', 0], ['new/plan.dxf', 0, makeCircle(p(5, 20), 1)])
  await hand.type('compare')
  expect(await text('#cmp-a option:checked')).toBe('(old) plan.dxf')
  await button('Compare')
  await result()
  const names = '(old) plan.dxf  →  B: (new) plan.dxf'
  expect(await text('#compare-panel')).toContain(`A: ${names}`)
  expect(await hand.page.title()).toContain('Compare (old) plan.dxf vs (new) plan.dxf')
})

test('a drawing is read for the compare, and points are picked in both, Enter leaving out the second', async () => {
  await open(['b.dxf', 30])
  await hand.page.evaluate(() => app.closeTab())
  await open(['a.dxf', 0])
  const { dialogs, folder } = quillmere()
  await hand.type('compare')
  dialogs.answerNext([join(folder, 'b.dxf')])
  await hand.page.click('#cmp-b + button')
  await hand.page.waitForFunction(
    () => document.querySelector<HTMLSelectElement>('#cmp-b')?.selectedOptions[0].text === 'b.dxf',
  )
  await hand.page.select('#cmp-a', 'a.dxf')
  await hand.page.select('#cmp-align', 'pick')
  await button('Compare')
  expect(await hand.prompt()).toBe('Compare: pick a base point in A')
  await hand.type('0,0', '')
  expect(await hand.prompt()).toBe('Compare: pick a base point in B')
  await hand.type('30,0')
  await result()
  expect(await text('#compare-panel .alignment')).toBe(
    'A aligned to B: moved 30, 0 (picked points)',
  )
  expect(await text('#compare-panel .position')).toBe('No differences')
})

test('while a compare runs its drawings stay open, and its Cancel comes back after other messages', async () => {
  await open(['c.dxf', 0], ['d.dxf', 1])
  await hand.page.evaluate(() => {
    // Enough that it takes a while.
    const { entities, nextId } = app.fileDoc
    const [line] = entities
    for (let i = 0; i < 200_000; i++) {
      const end = { x: i % 499, y: i % 503 }
      entities.push(Object.assign({ ...line }, { id: nextId + i, p1: end, p2: { x: i, y: 0 } }))
    }
  })
  await hand.type('compare')
  await button('Compare')
  await hand.page.waitForSelector('#toast button')
  const tabs = await hand.page.evaluate(async () => {
    await app.closeTab()
    return app.tabs.length
  })
  expect(await hand.toast()).toMatch(/^A compare is running on this drawing/)
  await hand.type('compare')
  expect(await hand.toast()).toBe('A compare is already running.')
  await hand.page.evaluate(() => app.toast('', 1))
  const cancel = await hand.page.waitForSelector('#toast button')
  await cancel?.click()
  await hand.page.waitForFunction(
    () => document.getElementById('toast')?.textContent === 'Compare cancelled.',
  )
  expect(await hand.page.evaluate(() => app.tabs.length)).toBe(tabs)
})

test('what is not compared is named: layouts, and references, also those whose files changed', async () => {
  const { dialogs, folder } = quillmere()
  const paths: string[] = []
  for (const [revision, end] of Object.entries({ before: 5, after: 6 })) {
    const sheet = newDocument()
    sheet.units = 6
    const layout = newLayout('A1', 1)
    sheet.layouts = [layout]
    addEntity(sheet, makeText(p(9, 9), 5, revision), layout.entities)
    await mkdir(join(folder, revision))
    for (const [name, length] of Object.entries({ GROUND: end, SITE: 3 })) {
      addBlock(sheet, name).xref = { path: `./${name}.dxf`, status: 'pending' }
      addEntity(sheet, makeInsert(name, p(0, 0)))
      const plan = newDocument()
      addEntity(plan, makeLine(p(0, 0), p(length, 0)))
      await writeFile(join(folder, revision, `${name}.dxf`), writeDxf(plan))
    }
    paths.push(join(folder, revision, `${revision}.dxf`))
    await writeFile(paths[paths.length - 1], writeDxf(sheet))
  }
  dialogs.answerNext([paths[0]])
  await hand.page.evaluate(() => app.open())
  await hand.type('compare')
  dialogs.answerNext([paths[1]])
  await hand.page.click('#cmp-a + button')
  await hand.page.waitForFunction(() =>
    document
      .querySelector<HTMLSelectElement>('#cmp-a')
      ?.selectedOptions[0].text.startsWith('after'),
  )
  await button('Compare')
  await result()
  const remarks = await text('#compare-panel .counts')
  expect(remarks).toContain('not what stands on the layouts')
  expect(remarks).toContain('What GROUND, SITE hold was not compared.')
  expect(await hand.toast()).toMatch(/The files of these references differ: GROUND$/)
  expect(await text('#compare-panel .position')).toBe('No differences but in references')
})
