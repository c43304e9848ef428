import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const hand = new Drafter(sharedQuillmere())

const choices = (label: string) =>
  hand.page.$eval(`#dlg ::-p-aria([name="${label}"][role="combobox"])`, (list) =>
    [...(list as HTMLSelectElement).options].map(({ text }) => text),
  )
const choose = async (label: string, value: string) => {
  const list = await hand.page.$(`#dlg ::-p-aria([name="${label}"][role="combobox"])`)
  await list?.select(value)
}
const selected = () =>
  hand.page.evaluate(() =>
    app.vp.selectedEntities().map((e) => (e.type === 'CIRCLE' ? e.r : e.type)),
  )

const objects = () => [
  entities.makeCircle({ x: 0, y: 0 }, 5),
  entities.makeCircle({ x: 9, y: 9 }, 2),
  entities.makeLine({ x: 0, y: 20 }, { x: 9, y: 20 }),
  entities.makeLine({ x: 0, y: 25 }, { x: 9, y: 25 }),
  entities.makeLine({ x: 0, y: 30 }, { x: 9, y: 30 }, { layer: 'Other' }),
]

test('each control offers what those above it leave', async () => {
  await hand.draw(objects)
  await hand.click([5, 20])
  await hand.type('qselect')
  expect(await choices('Apply to')).toEqual(['Entire drawing', 'Current selection'])
  expect(await choices('Object type')).toEqual(['Multiple', 'LINE'])
  await choose('Apply to', 'all')
  await choose('Object type', 'CIRCLE')
  await choose('Properties', 'Radius')
  await choose('Operator', '>')
  await hand.page.focus('#dlg .quick-select input[type=text]')
  await hand.page.keyboard.type('much')
  await hand.press('Enter')
  expect([await selected(), await hand.toast()]).toEqual([[], '0 objects selected'])
  await hand.type('qselect')
  expect(await choices('Apply to')).toEqual(['Entire drawing'])
  await choose('Object type', 'CIRCLE')
  await choose('Properties', 'Radius')
  await hand.page.focus('#dlg .quick-select input[type=text]')
  await hand.type('2')
  expect(await selected()).toEqual([2])
})

test('similar objects are selected by what is picked before the next Enter', async () => {
  await hand.draw(objects)
  await hand.type('selectsimilar')
  await hand.click([5, 20])
  await hand.press('Enter')
  expect(await selected()).toEqual(['LINE', 'LINE'])
  // The Enter after that starts the last tool again.
  await hand.press('Enter')
  expect(await hand.page.evaluate(() => app.toolId)).not.toBe('select')
  // So does the next one after Escape, and the clicks until then draw nothing.
  await hand.press('Escape', 'Escape')
  await hand.type('l', 'selectsimilar')
  await hand.click([5, 20])
  await hand.press('Escape')
  await hand.click([5, 20])
  await hand.press('Enter')
  expect([await selected(), await hand.prompt()]).toEqual([[], 'LINE  first point'])
  await hand.press('Escape')
})

test('what is hidden or locked is not selected with the rest', async () => {
  await hand.draw(objects)
  await hand.page.evaluate(() =>
    app.session.transact('Lock', (tx) => tx.layer('Other', { locked: true })),
  )
  const selectLines = async () => {
    await hand.type('qselect')
    await choose('Object type', 'LINE')
    await hand.press('Enter')
    expect(await selected()).toEqual(['LINE', 'LINE'])
    expect(await hand.toast()).toBe('2 objects selected, 1 hidden or on locked layers left out')
  }
  await selectLines()
  await hand.press('Escape')
  await hand.type('all')
  expect(await hand.toast()).toMatch(
    /^\d+ objects selected, 1 hidden or on locked layers left out$/,
  )

  // A sheet also holds a view of its own paper, which other programs need.
  await hand.page.click('#spacebar ::-p-text(Model)', { button: 'right' })
  await hand.page.click('.pop-up ::-p-text(New layout)')
  await hand.page.waitForSelector('dialog[open]')
  await hand.press('Enter')
  await hand.page.waitForFunction(() => app.vp.layout)
  await hand.type('mv', '0,0', '90,90', '100,0', '190,90')
  await hand.press('Escape')
  await hand.click([0, 40])
  await hand.type('selectsimilar')
  expect(await selected()).toEqual(['VIEWPORT', 'VIEWPORT'])
  expect(await hand.objects()).toHaveLength(3)
  await hand.press('Escape')
  await hand.type('ms')
  await selectLines()
})

test('only what is ticked is purged, in one step', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 0, y: 0 }),
    entities.makeLine({ x: 0, y: 0 }, { x: 9, y: 0 }),
  ])
  await hand.page.evaluate(() =>
    app.session.transact('Before', (tx) => {
      for (const name of ['Axes', 'Beams', 'Current']) tx.layer(name, {})
    }),
  )
  await hand.page.evaluate(() => {
    app.state.layer = 'Current'
  })
  const press = (label: string) =>
    hand.page.locator(`#dlg ::-p-aria([name="${label}"][role="button"])`).click()
  await hand.type('pu')
  await hand.page.click('#dlg ::-p-aria([name="Axes"])')
  await hand.page.click('#dlg ::-p-text(Purge zero-length)')
  await press('Purge checked')
  expect(await hand.toast()).toBe('Purged 1 item(s), 1 zero-length/empty object(s).')
  const left = () => hand.page.evaluate(() => [...app.doc.layers.keys()])
  expect(await left()).toEqual(['0', 'Axes', 'Current'])
  await hand.undo()
  expect(await left()).toEqual(['0', 'Axes', 'Beams', 'Current'])
  await hand.type('purge')
  await hand.press('Escape')
  expect(await hand.steps()).toEqual([])
})
