import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import { addEntity, newDocument } from '../src/core/model/document.ts'
import { makeText } from '../src/core/model/entities.ts'
import { newLayout } from '../src/core/model/layouts.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const rows = () =>
  hand.page.$$eval('#find-panel [role=option]', (all) =>
    all.map((row) => row.textContent + (row.ariaSelected === 'true' ? ' <' : '')),
  )
const status = () => hand.page.$eval('#find-panel .count', ({ textContent }) => textContent)
const press = (label: string) => hand.page.click(`#find-panel ::-p-aria([name="${label}"])`)
const texts = () =>
  hand.page.evaluate(() => app.doc.entities.map((e) => (e.type === 'TEXT' ? e.text : e.type)))

async function find(query: string, replacement = ''): Promise<void> {
  const { keyboard } = hand.page
  await keyboard.down('Control')
  await keyboard.press('f')
  await keyboard.up('Control')
  await keyboard.type(query)
  await keyboard.press('Tab')
  await keyboard.press('Backspace')
  await keyboard.type(replacement)
}

test('each match is replaced once, though the new text holds the old', async () => {
  await hand.draw(() => [
    entities.makeText({ x: 0, y: 0 }, 1, 'PUMP'),
    entities.makeText({ x: 9, y: 9 }, 1, 'PUMP'),
    { ...entities.makeDimension('*D1'), text: 'PUMP' },
  ])
  await find('pump', 'PUMP-1')
  await hand.press('Enter')
  await press('Replace')
  await press('Replace')
  expect(await texts()).toEqual(['PUMP-1', 'PUMP-1', 'DIMENSION'])
  await press('Replace')
  expect(await hand.toast()).toBe('Dimension text can be found but not replaced.')
  expect(await hand.steps()).toEqual(['Replace text', 'Replace text'])
  await press('Replace all')
  expect(await hand.toast()).toBe('2 replaced (1 in dimension text not changed)')
  await hand.press('Escape')
  expect(await hand.page.evaluate(() => document.activeElement?.id)).toBe('cv')
  expect(await hand.page.evaluate(() => app.find.isOpen)).toBe(false)
})

test('a text that was found is not erased with what is clicked next', async () => {
  await hand.draw(() => [
    entities.makeText({ x: 50, y: 50 }, 1, 'KITCHEN'),
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeLine({ x: 0, y: 5 }, { x: 10, y: 5 }),
  ])
  await find('kitchen')
  await hand.press('Enter', 'Escape')
  expect(await hand.page.evaluate(() => app.vp.selection.size)).toBe(1)
  await hand.page.evaluate(() => app.vp.zoomExtents())
  await hand.click([5, 0], [5, 5])
  await hand.page.keyboard.press('Delete')
  expect(await texts()).toEqual(['KITCHEN'])
  // Nor by ERASE, when Enter repeats that.
  await hand.type('e')
  await hand.press('Escape')
  await find('kitchen')
  await hand.press('Enter', 'Escape', 'Enter', 'Escape')
  expect(await texts()).toEqual(['KITCHEN'])
})

test('what is locked or hidden is found but not selected, and what is locked not replaced', async () => {
  await hand.draw(() => {
    const { layers } = app.doc
    for (const [name, flags] of [
      ['Locked', { locked: true }],
      ['Frozen', { frozen: true }],
    ] as const)
      layers.set(name, { ...layers.get('0')!, name, ...flags })
    return ['Locked', '0', 'Frozen'].map((layer, i) => ({
      ...entities.makeText({ x: 9 * i, y: 0 }, 1, 'VALVE'),
      layer,
    }))
  })
  await find('valve', 'TAP')
  const selected: number[] = []
  for (let i = 0; i < 3; i++) {
    await hand.press('Enter')
    selected.push(await hand.page.evaluate(() => app.vp.selection.size))
  }
  expect(selected).toEqual([0, 1, 0])
  await press('Replace all')
  expect(await hand.toast()).toBe('2 replaced (1 on locked layers not changed)')
  expect(await texts()).toEqual(['VALVE', 'TAP', 'TAP'])
  await hand.press('Escape')
})

test('a result on a layout is shown there, and beside the panel', async () => {
  const { dialogs, folder } = quillmere()
  const doc = newDocument()
  addEntity(doc, makeText({ x: 0, y: 0 }, 1, 'Door A'))
  doc.layouts = [newLayout('Sheet', 1)]
  addEntity(doc, makeText({ x: 50, y: 50 }, 5, 'Door B'), doc.layouts[0].entities)
  const path = join(folder, 'doors.dxf')
  await writeFile(path, writeDxf(doc))
  dialogs.answerNext([path])
  await hand.page.evaluate(() => app.open())
  await hand.page.setViewport({ width: 1024, height: 700 })
  await find('door')
  await hand.page.keyboard.down('Shift')
  await hand.press('Enter')
  await hand.page.keyboard.up('Shift')
  expect(await rows()).toEqual(['Door AModel · 0', 'Door BLayout Sheet · 0 <'])
  const place = await hand.page.evaluate(() => {
    const panel = document.getElementById('find-panel') as HTMLElement
    const { left } = app.vp.canvas.getBoundingClientRect()
    const end = app.vp.toScreen({ x: 70, y: 50 }).x + left
    return [
      app.vp.layout?.name,
      app.vp.selectedEntities()[0].type,
      end < panel.getBoundingClientRect().left,
    ]
  })
  expect(place).toEqual(['Sheet', 'TEXT', true])
  await hand.press('Escape')
})

test('a text that no tag of an attribute can be is refused with the reason', async () => {
  await hand.draw()
  await hand.page.evaluate(() => {
    const attdef = { tag: 'ROOM_NO', prompt: '', default: '', flags: 0 }
    const tag = { ...entities.makeText({ x: 0, y: 0 }, 1, 'ROOM_NO'), attdef }
    app.doc.blocks.set('B', { name: 'B', base: { x: 0, y: 0 }, entities: [tag] })
  })
  await hand.type('bedit', '')
  await find('_', ' ')
  await press('Replace all')
  const rule = 'the tag of an attribute can neither be empty nor hold blanks'
  expect(await hand.toast()).toBe(`0 replaced. 1 left: ${rule}`)
  expect(await texts()).toEqual(['ROOM_NO'])
  await hand.press('Escape')
  await hand.type('bclose')
})

test('the list is always that of the drawing in front', async () => {
  await hand.draw(() => [entities.makeText({ x: 0, y: 0 }, 1, 'Axis')])
  await find('axis', 'Row')
  await hand.press('Enter')
  await hand.page.evaluate(() => {
    app.newDrawing()
    app.session.transact('Before', (tx) => tx.add(entities.makeText({ x: 0, y: 0 }, 1, 'Axis 2')))
  })
  // The drawing changed: the list follows, with its first row marked but nothing selected.
  expect(await rows()).toEqual(['Axis 2Model · 0 <'])
  await hand.page.evaluate(() => app.cycleTab(-1))
  expect(await rows()).toEqual(['AxisModel · 0'])
  await press('Replace')
  expect(await texts()).toEqual(['Axis'])
  await press('Replace')
  expect([await texts(), await status()]).toEqual([['Row'], 'No matches'])
  await hand.page.evaluate(() => {
    for (const tab of app.tabs) tab.session.markSaved()
    return app.closeTab()
  })
})
