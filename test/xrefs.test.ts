import { copyFile, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDxf } from '../src/core/dxf/write/writeDxf.ts'
import {
  addBlock,
  addEntity,
  addLayer,
  addLinetype,
  newDocument,
} from '../src/core/model/document.ts'
import { entityHead, makeInsert, makeLine } from '../src/core/model/entities.ts'
import { imageFromTags } from '../src/core/objects/image.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

/** A house of as many lines on the layer Walls, with a door; `refers` names a drawing inside it. */
function house(lines: number, refers?: string): string {
  const doc = newDocument()
  addLayer(doc, { name: 'Walls', color: 3 })
  for (let y = 0; y < lines; y++) {
    addEntity(doc, makeLine({ x: 0, y }, { x: 10, y }, { layer: 'Walls' }))
  }
  addBlock(doc, 'DOOR').entities.push(makeLine({ x: 0, y: 0 }, { x: 0, y: 5 }))
  addEntity(doc, makeInsert('DOOR', { x: 5, y: 0 }))
  if (refers) {
    addBlock(doc, 'INNER').xref = { path: refers, status: 'pending' }
    addEntity(doc, makeInsert('INNER', { x: 0, y: 0 }))
  }
  return writeDxf(doc)
}

const button = (name: string) =>
  hand.page.locator(`#dlg[open] ::-p-aria([name="${name}"][role="button"])`).click()
const status = () =>
  hand.page.$$eval('#dlg[open] tbody tr', (rows) =>
    rows.map((row) => [...row.children].slice(0, 4).map((cell) => cell.textContent)),
  )
const remarks = () =>
  hand.page.$$eval('#dlg[open] .remarks li', (lines) => lines.map((line) => line.textContent))
/** At 0,0, which can be typed once the native dialog is closed. */
async function attach(path: string, at = '0,0'): Promise<void> {
  quillmere().dialogs.answerNext([path])
  await hand.type('xa')
  await expect.poll(hand.prompt.bind(hand)).toContain('specify insertion point')
  await hand.type(at)
}
const layers = () =>
  hand.page.evaluate(() => [...app.fileDoc.layers.keys()].filter((name) => name.includes('|')))

test('a drawing is attached, changed, moved and found again, and each is told', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  await mkdir(at('plans'))
  await writeFile(at('plans/house.dxf'), house(2))
  await writeFile(at('site.dxf'), writeDxf(newDocument()))
  dialogs.answerNext([at('site.dxf')])
  await hand.page.evaluate(() => app.open())

  await hand.type('xr')
  dialogs.answerNext([at('plans/house.dxf')])
  await button('Attach…')
  await expect.poll(hand.prompt.bind(hand)).toContain('house.dxf: specify insertion point')
  await hand.type('20,10')
  expect(await hand.toast()).toBe('XATTACH: HOUSE attached')
  expect(await hand.steps()).toEqual(['Attach xref'])

  await writeFile(at('plans/house.dxf'), house(3))
  await hand.type('xr')
  expect(await status()).toEqual([['HOUSE', 'Loaded', './plans/house.dxf', '1']])
  await expect
    .poll(remarks)
    .toEqual(['HOUSE: house.dxf has changed since it was loaded. Reload shows it as it is now.'])
  await button('Reload HOUSE')
  await expect.poll(() => hand.toast()).toBe('HOUSE: loaded')
  const held = () => hand.page.evaluate(() => app.fileDoc.blocks.get('HOUSE')?.entities.length)
  expect(await held()).toBe(4)

  await rename(at('plans/house.dxf'), at('house2.dxf'))
  await button('Reload HOUSE')
  await expect.poll(() => hand.toast()).toBe('HOUSE: Not found')
  expect([(await status())[0][1], (await remarks())[0]]).toEqual([
    'Not found',
    expect.stringContaining('If it was moved, Browse… points to its new place.'),
  ])
  expect(await layers()).toEqual([])
  dialogs.answerNext([at('house2.dxf')])
  await button('Browse… HOUSE')
  await expect.poll(status).toEqual([['HOUSE', 'Loaded', './house2.dxf', '1']])
  await button('Close')

  // Undo and redo keep what is loaded and what is said of it together.
  await hand.undo()
  await hand.type('xr')
  expect(await status()).toEqual([['HOUSE', 'Not found', './plans/house.dxf', '1']])
  expect(await layers()).toEqual([])
  await button('Close')
  await hand.page.evaluate(() => app.redo())
  expect([await layers(), await held()]).toEqual([['HOUSE|Walls'], 4])
  await writeFile(at('other.dxf'), house(7))
  dialogs.answerNext([at('other.dxf')])
  await hand.type('xr')
  await button('Browse… HOUSE')
  await expect.poll(held).toBe(8)
  await button('Close')
  await hand.undo()
  expect([await layers(), await held()]).toEqual([['HOUSE|Walls'], 4])
  await hand.undo()
  await hand.undo()
  const left = await hand.page.evaluate(() => [app.fileDoc.blocks.size, app.doc.entities.length])
  expect([...left, ...(await layers())]).toEqual([0, 0])
})

test('a reference that is open with unsaved changes is said to show its file', async () => {
  const { folder, dialogs } = quillmere()
  const host = newDocument()
  addBlock(host, 'SHED').xref = { path: 'shed.dxf', status: 'pending' }
  addEntity(host, makeInsert('SHED', { x: 0, y: 0 }))
  const paths = ['shed.dxf', 'yard.dxf'].map((name) => join(folder, name))
  await writeFile(paths[0], house(1))
  await writeFile(paths[1], writeDxf(host))
  dialogs.answerNext([paths[0]])
  await hand.page.evaluate(() => app.open())
  await hand.type('l', '0,0', '5,5', '')
  dialogs.answerNext([paths[1]])
  await hand.page.evaluate(() => app.open())
  await hand.type('xr')
  const unsaved = 'shed.dxf is open with unsaved changes. Save it, and Reload shows them here.'
  expect(await remarks()).toEqual([`SHED: ${unsaved}`])
  await button('Reload SHED')
  await expect.poll(() => hand.toast()).toBe(`SHED: loaded as last saved. ${unsaved}`)
  expect((await status())[0][1]).toBe('Loaded')
  await button('Unload SHED')
  await expect.poll(async () => (await status())[0][1]).toBe('Unloaded')
  await button('Close')
  await attach(paths[0])
  expect(await hand.toast()).toBe(`XATTACH: SHED_2 attached. ${unsaved}`)
})

test('objects of a reference that cannot be shown are told when it is attached, opened and listed', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  const unseen = '0\n3DSOLID\n8\n0\n0\nATTDEF\n8\n0\n40\n1\n1\nB\n2\nREV\n3\nRevision\n70\n0'
  await writeFile(at('shaft.dxf'), house(1).replace('ENTITIES', `ENTITIES\n${unseen}`))
  await writeFile(at('plan.dxf'), house(1, './shaft.dxf'))
  await writeFile(at('ducts.dxf'), writeDxf(newDocument()))
  dialogs.answerNext([at('ducts.dxf')])
  await hand.page.evaluate(() => app.open())
  for (const [name, said] of [
    ['shaft.dxf', "SHAFT attached. Some of its objects can't be shown: 1 3DSOLID, 1 ATTDEF."],
    ['plan.dxf', 'PLAN attached. Reload it'],
  ]) {
    await attach(at(name))
    await expect.poll(() => hand.toast()).toContain(said)
  }
  const attached = await hand.page.evaluate(() => app.doc.entities)
  expect(attached.filter((e) => e.type === 'INSERT' && e.attribs)).toEqual([])
  await hand.page.evaluate(() => app.save())
  await hand.page.evaluate(() => app.closeTab())

  dialogs.answerNext([at('ducts.dxf')])
  await hand.page.evaluate(() => void app.open())
  await expect
    .poll(() => hand.page.$eval('#dlg', (dialog) => dialog.textContent))
    .toContain(
      "1 external reference with objects that can't be shown (View > External references… lists them): shaft.dxf.",
    )
  await button('OK')
  await hand.type('xr')
  expect(await remarks()).toEqual([
    "SHAFT: shaft.dxf has objects that can't be shown: 1 3DSOLID, 1 ATTDEF.",
    "PLAN: shaft.dxf, which it refers to, has objects that can't be shown: 1 3DSOLID, 1 ATTDEF.",
  ])
  await button('Close')
})

test('a sheet that is published without a reference, or with one as it was, is told', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  await writeFile(at('frame.dxf'), house(2))
  await writeFile(at('sheet.dxf'), house(1, 'lost.dxf'))
  dialogs.answerNext([at('sheet.dxf')])
  await hand.page.evaluate(() => void app.open())
  await button('OK')
  await attach(at('frame.dxf'))
  await expect.poll(() => hand.toast()).toBe('XATTACH: FRAME attached')
  await writeFile(at('frame.dxf'), house(3))

  await hand.type('publish')
  await hand.page.locator('#dlg ::-p-aria([name="sheet.dxf — Model"])').click()
  dialogs.answerNext(at('sheet.pdf'))
  await button('Publish')
  await expect
    .poll(() => hand.page.$eval('#dlg', (dialog) => dialog.textContent))
    .toMatch(
      /sheet.dxf: INNER is missing, because lost.dxf isn't loaded.*sheet.dxf: FRAME is plotted as it was loaded, but frame.dxf has changed since/s,
    )
  await button('OK')
})

test('files behind a reference are followed, from where the drawing was when they were loaded', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  await mkdir(at('away'))
  await mkdir(at('site/parts'), { recursive: true })
  const host = newDocument()
  addBlock(host, 'HALL').xref = { path: 'parts/hall.dxf', status: 'pending' }
  addEntity(host, makeInsert('HALL', { x: 0, y: 0 }))
  await writeFile(at('site/host.dxf'), writeDxf(host))
  await writeFile(at('site/parts/hall.dxf'), house(1, 'steel.dxf'))
  await writeFile(at('site/parts/steel.dxf'), house(1))
  dialogs.answerNext([at('site/host.dxf')])
  await hand.page.evaluate(() => app.open())
  dialogs.answerNext(at('away/host.dxf'))
  await hand.page.evaluate(() => app.saveAs('dxf'))
  await hand.type('xr')
  await expect
    .poll(remarks)
    .toEqual([expect.stringContaining('HALL: hall.dxf is still in the folder')])
  await button('Close')

  await writeFile(at('site/parts/steel.dxf'), house(2))
  await hand.type('xr')
  await expect
    .poll(remarks)
    .toEqual([
      expect.stringMatching(
        'HALL: steel.dxf, which it refers to, has changed since .* Browse… points to where it is',
      ),
    ])
  await button('Close')
  await hand.type('publish')
  // What was chosen the last time is chosen again.
  await hand.page.evaluate(() => {
    const rows = [...document.querySelectorAll<HTMLLabelElement>('#dlg label')]
    const box = rows.find((row) => row.textContent?.includes('host.dxf — Model'))?.control
    if (!(box as HTMLInputElement).checked) box?.click()
  })
  dialogs.answerNext(at('host.pdf'))
  await button('Publish')
  await expect
    .poll(() => hand.page.$eval('#dlg', (dialog) => dialog.textContent))
    .toContain('HALL is plotted as it was loaded, but steel.dxf has changed since.')
  await button('OK')
})

test('a drawing saved into another folder tells which references it has left behind', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  await mkdir(at('moved/parts'), { recursive: true })
  await mkdir(at('next/parts'), { recursive: true })
  await mkdir(at('parts'))
  for (const name of ['parts/left.dxf', 'parts/there.dxf', 'moved/parts/there.dxf']) {
    await writeFile(at(name), house(1))
  }
  await writeFile(at('next/parts/left.dxf'), house(2))
  const logo = new URL('pictures/blocks.png', import.meta.url)
  for (const name of ['parts/logo.png', 'moved/parts/logo.png']) await copyFile(logo, at(name))
  const host = newDocument()
  const one = { x: 1, y: 1 }
  const def = { path: 'parts/logo.png', size: one, pixel: one, units: 0, loaded: 1 }
  addEntity(host, { ...entityHead('IMAGE'), ...imageFromTags([], def) })
  for (const name of ['left', 'there']) {
    addBlock(host, name).xref = { path: `parts\\${name}.dxf`, status: 'pending' }
    addEntity(host, makeInsert(name, { x: 0, y: 0 }))
  }
  await writeFile(at('host.dxf'), writeDxf(host))
  dialogs.answerNext([at('host.dxf')])
  await hand.page.evaluate(() => app.open())
  dialogs.answerNext(at('moved/host.dxf'))
  await hand.page.evaluate(() => app.saveAs('dxf'))
  expect(await hand.toast()).toBe(
    'Saved. Not found from the new folder: left.dxf. Copy them there too.',
  )
  dialogs.answerNext(at('next/host.dxf'))
  await hand.page.evaluate(() => app.saveAs('dxf'))
  expect(await hand.toast()).toBe(
    'Saved. Not found from the new folder: there.dxf, logo.png. Copy them there too. From its new place, the drawing refers to other files of the same name, which show when it is opened again: left.dxf.',
  )
  await hand.type('xr')
  await expect
    .poll(remarks)
    .toEqual([
      expect.stringContaining('leads to another left.dxf, which Reload shows.'),
      expect.stringContaining('there.dxf is still in the folder that this drawing was saved from'),
    ])
  await button('Close')
})

test('whether a reference is unloaded is a change, which undo takes back and the saved drawing keeps', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  const open = () => {
    dialogs.answerNext([at('floor.dxf')])
    return hand.page.evaluate(() => app.open())
  }
  const state = async () => {
    await hand.type('xr')
    return [await status(), await remarks(), await layers()]
  }
  await writeFile(at('stairs.dxf'), house(1))
  await writeFile(at('floor.dxf'), house(1, 'stairs.dxf'))
  await open()
  expect(await state()).toEqual([[['INNER', 'Loaded', 'stairs.dxf', '1']], [], ['INNER|Walls']])
  await button('Reload INNER')
  await expect.poll(() => hand.toast()).toBe('INNER: loaded')
  expect(await hand.steps()).toEqual([])
  await button('Close')
  await hand.page.evaluate(() =>
    app.session.transact('Off', (tx) => tx.layer('INNER|Walls', { visible: false })),
  )
  await hand.undo()
  await hand.type('xr')
  await button('Unload INNER')
  await button('Unload INNER')
  await button('Close')
  expect(await hand.steps()).toEqual(['Unload xref'])
  await hand.undo()
  const shown = () =>
    hand.page.evaluate(() => [
      app.fileDoc.blocks.get('INNER')?.entities.length,
      app.fileDoc.layers.get('INNER|Walls')?.visible,
    ])
  expect(await shown()).toEqual([2, true])
  await hand.redo()
  expect(await shown()).toEqual([0, null])
  await hand.page.evaluate(() => app.save())
  await hand.page.evaluate(() => app.closeTab())

  await open()
  expect(await state()).toEqual([[['INNER', 'Unloaded', 'stairs.dxf', '1']], [], []])
  // Undone before the file is there: a redo loads it.
  await hand.page.evaluate(() => {
    document.querySelector<HTMLElement>('[aria-label="Reload INNER"]')?.click()
    app.undo()
  })
  await hand.page.waitForSelector('#dlg[open] .references:not([aria-busy])')
  expect(await layers()).toEqual([])
  await button('Close')
  await hand.redo()
  await expect.poll(layers).toEqual(['INNER|Walls'])
  await rename(at('stairs.dxf'), at('away.dxf'))
  await hand.undo()
  expect(await shown()).toEqual([0, null])
  await hand.redo()
  expect(await shown()).toEqual([2, true])
  await rename(at('away.dxf'), at('stairs.dxf'))
  expect(await hand.page.evaluate(() => app.session.dirty)).toBe(true)
  await hand.page.evaluate(() => app.save())
  await hand.page.evaluate(() => app.closeTab())
  await open()
  expect(await state()).toEqual([[['INNER', 'Loaded', 'stairs.dxf', '1']], [], ['INNER|Walls']])
  await button('Unload INNER')
  await button('Close')
  await hand.page.evaluate(() => app.save())

  // Nor does it come with another drawing, which lacks nothing then.
  await writeFile(at('tower.dxf'), house(1, 'floor.dxf'))
  dialogs.answerNext([at('tower.dxf')])
  await hand.page.evaluate(() => app.open())
  expect(await state()).toEqual([[['INNER', 'Loaded', 'floor.dxf', '1']], [], ['INNER|Walls']])
  await button('Close')
})

test('a drawing that leads back to its host is told, and so is what a reference lacks', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  const site = newDocument()
  addBlock(site, 'HOUSE').xref = { path: 'house.dxf', status: 'pending' }
  addEntity(site, makeInsert('HOUSE', { x: 0, y: 0 }))
  await writeFile(at('loop.dxf'), writeDxf(site))
  await writeFile(at('house.dxf'), house(1, 'loop.dxf'))
  dialogs.answerNext([at('loop.dxf')])
  await hand.page.evaluate(() => app.open())
  await hand.type('xref')
  expect(await remarks()).toEqual([
    'HOUSE: loop.dxf, which it refers to, leads back to a drawing that contains it, and is left out there.',
  ])
  dialogs.answerNext([at('loop.dxf')])
  await button('Browse… HOUSE')
  await expect.poll(status).toEqual([['HOUSE', 'Circular reference', './loop.dxf', '1']])
  await button('Close')

  dialogs.answerNext([at('loop.dxf')])
  await hand.type('xa')
  await expect.poll(() => hand.toast()).toContain('a drawing cannot refer to itself')
  await writeFile(at('broken.dxf'), 'no drawing')
  dialogs.answerNext([at('broken.dxf')])
  await hand.type('xa')
  await expect.poll(() => hand.toast()).toMatch(/^XATTACH: broken.dxf could not be read \(/)
  expect(await hand.steps()).toEqual(['Xref path'])
  await rm(at('broken.dxf'))
})

test('what was attached before the first save counts from the folder that the drawing then gets', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  await mkdir(at('plans'), { recursive: true })
  for (const name of ['first', 'second']) await writeFile(at(`plans/${name}.dxf`), house(1))
  await hand.draw()
  await attach(at('plans/first.dxf'))
  const written = () => hand.page.evaluate(() => app.fileDoc.blocks.get('FIRST')?.xref?.path)
  dialogs.answerNext([at('plans/second.dxf')])
  await hand.type('xr')
  await button('Browse… FIRST')
  await expect.poll(written).toBe(at('plans/second.dxf'))
  await button('Close')
  // Nothing can be written where a folder has the name of the backup.
  await writeFile(at('full.dxf'), '')
  await mkdir(at('full.dxf.bak'))
  dialogs.answerNext(at('full.dxf'))
  await hand.type('save')
  await button('OK')
  expect(await written()).toBe(at('plans/second.dxf'))

  dialogs.answerNext(at('new.dxf'))
  await hand.type('save')
  const saved = () => readFile(at('new.dxf'), 'utf8').catch(() => '')
  await expect.poll(saved).toContain('\n./plans/second.dxf')
  // A save asked for while one is still ending would be refused.
  const ended = () => expect.poll(() => hand.page.evaluate(() => app.active?.saving)).toBeNull()
  await ended()
  expect(await hand.page.evaluate(() => app.file.path)).toBe(at('new.dxf'))
  expect(await written()).toBe('./plans/second.dxf')
  // What an undo brings back was named before the drawing had a folder.
  await hand.undo()
  await hand.type('save')
  await expect.poll(saved).toContain('\n./plans/first.dxf')
  await ended()

  await mkdir(at('elsewhere'))
  dialogs.answerNext(at('elsewhere/new.dxf'))
  await hand.type('saveas')
  await expect.poll(() => hand.toast()).toContain('Not found from the new folder: first.dxf.')
  await hand.type('xr')
  await expect.poll(remarks).toEqual([expect.stringContaining('is still in the folder that')])
  await button('Close')
})

test('a file without units is said to have none when it is attached', async () => {
  const doc = newDocument()
  doc.units = 0
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 9, y: 0 }))
  const path = join(quillmere().folder, 'survey.dxf')
  await writeFile(path, writeDxf(doc))
  await hand.draw()
  await attach(path)
  expect(await hand.toast()).toContain('It has no units, and this drawing is in Millimetres')
})

test('a plan in map coordinates is said to lie far from where it was put, and a block from its base point', async () => {
  const doc = newDocument()
  addEntity(doc, makeLine({ x: 3567000, y: 5812000 }, { x: 3567009, y: 5812000 }))
  const path = join(quillmere().folder, 'map.dxf')
  await writeFile(path, writeDxf(doc))
  await hand.draw(() => [entities.makeCircle({ x: 5, y: 5 }, 2)])
  await attach(path, '3567001,5812001')
  expect(await hand.toast()).toContain('attach it in the model at 0,0')
  await hand.undo()
  await attach(path, '-3567000,-5812000')
  expect(await hand.toast()).not.toMatch(/far away|out of sight/)
  await hand.undo()
  await attach(path)
  expect(await hand.toast()).toContain('type ZOOM and OBJECT to see it')
  await hand.type('zoom', 'object')
  expect(await hand.page.evaluate(() => app.vp.view.cx)).toBeCloseTo(3567004.5)
  await hand.type('block', 'SITE')
  expect(await hand.toast()).toContain('its base point is far away')

  // On a locked layer it can't be selected.
  await hand.draw()
  await hand.page.evaluate(() => Object.assign(app.doc.layers.get('0')!, { locked: true }))
  await attach(path)
  expect(await hand.toast()).toContain('It is out of sight.')

  // At this zoom a house beside its base point is out of sight, too.
  await hand.draw()
  await hand.type('rec', '300,0', '900,400')
  await hand.press('Escape')
  await hand.type('all', 'block', 'HOUSE')
  expect(await hand.toast()).toMatch(/^Block "HOUSE" defined \(1 objects\)$/)
})

test('a reference whose dashes are scaled otherwise is told', async () => {
  const { folder } = quillmere()
  await hand.draw()
  const doc = newDocument()
  doc.header.ltscale = 50
  addLinetype(doc, { name: 'HIDDEN', pattern: [3, -1] })
  addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 900, y: 0 }, { linetype: 'HIDDEN' }))
  await writeFile(join(folder, 'dashed.dxf'), writeDxf(doc))
  await attach(join(folder, 'dashed.dxf'))
  expect(await hand.toast()).toContain('LTSCALE 50 shows its dashes as there.')
  await hand.type('xr')
  expect(await remarks()).toEqual([expect.stringContaining('LTSCALE 50')])
  await button('Close')
  await hand.type('ltscale', '50', 'xr')
  expect(await remarks()).toEqual([])
  await button('Close')
  // Its dashes don't grow with it.
  await hand.page.evaluate(() => app.vp.setSelection([app.doc.entities[0].id]))
  await hand.type('scale', '0,0', '2', 'xr')
  expect(await remarks()).toEqual([expect.stringContaining('LTSCALE 100 shows')])
  await button('Close')
})

test('a half-written file never takes the place of a whole one, and a copied reference is loaded', async () => {
  const { folder, dialogs } = quillmere()
  const at = (name: string) => join(folder, name)
  const whole = house(3)
  const half = whole.slice(0, whole.lastIndexOf('DOOR'))
  const host = newDocument()
  addBlock(host, 'HOUSE').xref = { path: 'house.dxf', status: 'pending' }
  addEntity(host, makeInsert('HOUSE', { x: 0, y: 0 }))
  await writeFile(at('host.dxf'), writeDxf(host))
  await writeFile(at('house.dxf'), half)
  const open = async (name: string) => {
    dialogs.answerNext([at(name)])
    await hand.page.evaluate(() => void app.open())
  }
  const notes = () =>
    hand.page.$$eval('#dlg[open] li', (lines) => lines.map((li) => li.textContent))
  const held = () => hand.page.evaluate(() => app.fileDoc.blocks.get('HOUSE')?.entities.length)
  await open('host.dxf')
  await expect.poll(notes).toEqual([expect.stringMatching(/shown only in part .*: house.dxf\.$/)])
  await button('OK')
  await hand.type('xr')
  expect((await status())[0][1]).toBe('Incomplete')
  await writeFile(at('house.dxf'), whole)
  await button('Reload HOUSE')
  await expect.poll(() => hand.toast()).toBe('HOUSE: loaded')
  await writeFile(at('house.dxf'), half)
  await button('Reload HOUSE')
  await expect.poll(() => hand.toast()).toMatch('the file is incomplete')
  dialogs.answerNext([at('house.dxf')])
  await button('Browse… HOUSE')
  await button('Cancel')
  await expect.poll(status).toEqual([['HOUSE', 'Loaded', 'house.dxf', '1']])
  expect([await held(), await hand.steps()]).toEqual([4, []])
  await button('Close')

  await writeFile(at('house.dxf'), whole)
  await writeFile(at('other.dxf'), writeDxf(newDocument()))
  await hand.page.evaluate(() => app.vp.setSelection([app.doc.entities[0].id]))
  await hand.type('copyclip')
  await hand.copied()
  await open('other.dxf')
  await expect.poll(() => hand.page.evaluate(() => app.file.name)).toBe('other.dxf')
  await hand.type('pasteorig')
  await expect.poll(held).toBe(4)
})

test('a point given while the reference is still being read is where it goes', async () => {
  const { folder, dialogs } = quillmere()
  await writeFile(join(folder, 'ahead.dxf'), house(2))
  await hand.draw()
  dialogs.answerNext([join(folder, 'ahead.dxf')])
  await hand.page.evaluate(() => {
    app.submit('xattach')
    app.submit('20,10')
  })
  await expect.poll(() => hand.toast()).toMatch(/^XATTACH: AHEAD attached/)
  const [insert] = await hand.page.evaluate(() => app.doc.entities)
  expect(insert).toMatchObject({ type: 'INSERT', p: { x: 20, y: 10 } })

  // Its file couldn't be found again before the drawing has a folder.
  await hand.type('xr')
  await button('Unload AHEAD')
  await button('Reload AHEAD')
  await expect.poll(() => hand.toast()).toMatch('save this drawing first')
  expect((await status())[0][1]).toBe('Unloaded')
  await button('Close')
})

test('inserting a reference leaves none of its pieces in the drawing', async () => {
  const path = join(quillmere().folder, 'house.dxf')
  await writeFile(path, house(1))
  await hand.draw()
  await attach(path)
  await hand.type('i')
  await hand.page.locator('#dlg[open] ::-p-aria([name="Explode"][role="checkbox"])').click()
  await button('OK')
  await expect
    .poll(() => hand.toast())
    .toBe('INSERT: HOUSE is an external reference, which cannot be exploded.')
  await button('Cancel')
})
