import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const button = (name: string) =>
  hand.page.locator(`#dlg[open] ::-p-aria([name="${name}"][role="button"])`).click()
const shown = () =>
  hand.page.$eval('#dlg[open] .symbol-count', (body) =>
    [...body.querySelectorAll('p, tbody tr')].map(({ textContent }) => textContent),
  )

test('symbols are counted, exported and placed as a schedule that is not counted itself', async () => {
  const { folder, dialogs } = quillmere()
  await hand.draw(() => [])
  await hand.page.evaluate(() => {
    const { makeCircle, makeInsert, makeLine } = entities
    const o = { x: 0, y: 0 }
    app.session.transact('Before', (tx) => {
      tx.block('DOOR', { name: 'DOOR', base: o, entities: [makeLine(o, { x: 3, y: 3 })] })
      const inner = makeInsert('DOOR', { x: 2, y: 0 })
      const entities = [makeCircle(o, 2), inner]
      tx.block('Smoke detector, optical', { name: 'Smoke detector, optical', base: o, entities })
      for (const x of [0, 10, 20]) tx.add(makeInsert('DOOR', { x, y: 0 }))
      tx.add(makeInsert('Smoke detector, optical', { x: 30, y: 0 }))
    })
  })
  const all = [
    'Counting: Model space',
    'DOOR30',
    'Smoke detector, optical10',
    'Total: 4 in 2 symbols',
  ]
  await hand.type('symcount')
  await hand.page.waitForSelector('#dlg[open]')
  expect(await shown()).toEqual(all)
  await hand.page.locator('#dlg ::-p-aria([name="Include nested blocks"])').click()
  expect((await shown())[1]).toBe('DOOR40')

  const save = async (kind: string, name: string) => {
    dialogs.answerNext(join(folder, name))
    await button(kind)
    await expect.poll(() => readFile(join(folder, name)).catch(() => null)).not.toBeNull()
    return readFile(join(folder, name), 'utf8')
  }
  expect(await save('CSV…', 'count.csv')).toBe(
    '\uFEFFSymbol,Count,Layers\r\nDOOR,4,0\r\n"Smoke detector, optical",1,0\r\n',
  )
  expect(await save('Excel (.xlsx)…', 'count.xlsx')).toMatch(/^PK.*Symbol count - Drawing/s)
  await hand.page.locator('#dlg ::-p-aria([name="Include nested blocks"])').click()
  await button('Place in drawing')
  expect(await hand.prompt()).toBe('SYMCOUNT  Specify top-left corner of the schedule:')
  await hand.click([0, 30])
  expect(await hand.toast()).toBe('Symbol schedule placed (2 symbols, layer SYMBOL-SCHEDULE).')
  expect(await hand.steps()).toEqual(['Symbol schedule'])

  expect(await hand.page.evaluate(() => app.vp.selection.size)).toBe(0)
  await hand.type('bcount')
  await hand.page.waitForSelector('#dlg[open]')
  expect(await shown()).toEqual(all)
  await button('Close')
  await hand.type('all', 'bcount')
  await hand.page.waitForSelector('#dlg[open]')
  expect(await shown()).toEqual(['Counting: 4 selected objects', ...all.slice(1)])
  await button('Close')
  await hand.press('Escape')
  await hand.undo()
  expect(await hand.page.evaluate(() => [app.doc.entities.length, app.doc.layers.size])).toEqual([
    4, 1,
  ])
})

test('references whose symbols are not counted are named', async () => {
  await hand.draw()
  await hand.page.evaluate(() => {
    const o = { x: 0, y: 0 }
    app.session.transact('Before', (tx) => {
      const xref = { path: 'plan.dxf', status: 'notfound' } as const
      tx.block('PLAN', { name: 'PLAN', base: o, entities: [], xref })
      tx.add(entities.makeInsert('PLAN', o))
    })
  })
  await hand.type('symcount')
  await hand.page.waitForSelector('#dlg[open]')
  expect(await shown()).toContain('Not counted: the symbols in external references (PLAN)')
  await button('Close')
})
