import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

/** Fills in the fields with these labels and presses a button. */
async function answer(button: string, fields: Record<string, string> = {}): Promise<void> {
  const { page } = hand
  await page.waitForSelector('dialog[open]')
  for (const [label, value] of Object.entries(fields)) {
    const field = await page.waitForSelector(`dialog ::-p-aria([name="${label}"][role="textbox"])`)
    await field?.evaluate((input) => (input as HTMLInputElement).select())
    await page.keyboard.type(value)
  }
  await page.click(`dialog ::-p-aria([name="${button}"][role="button"])`)
}

const inserts = () =>
  hand.page.evaluate(() =>
    app.doc.entities.flatMap((e) =>
      e.type === 'INSERT'
        ? [{ p: `${e.p.x},${e.p.y}`, sx: e.sx, texts: e.attribs?.map(({ text }) => text) }]
        : [],
    ),
  )

test('BLOCK keeps what was typed until it can be defined', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
  await hand.type('b')
  await answer('OK', { Name: 'DOOR', X: '1,5', Y: 'abc' })
  expect(await hand.toast()).toBe('BLOCK: Select objects for the block.')
  // Over the dialog that came back.
  expect(await hand.page.$('#toast:popover-open')).not.toBeNull()
  await answer('Select objects')
  await hand.click([5, 0])
  expect(await hand.prompt()).toBe('BLOCK  select objects (1 selected, Enter = done)')
  await hand.press('Enter')
  await answer('OK', { Y: `5'` })
  expect(await hand.toast()).toBe(`BLOCK: The base point can't be at "5'": type a number.`)
  await answer('OK')
  expect(await inserts()).toEqual([{ p: '1.5,0', sx: 1 }])
  expect(await hand.steps()).toEqual(['Block'])
  await hand.type('b')
  await answer('OK', { Name: 'door' })
  expect(await hand.toast()).toBe('BLOCK: A block named "DOOR" already exists.')
  await answer('Pick point')
  await hand.press('Escape')
  expect(await hand.steps()).toEqual(['Block'])

  await hand.page.evaluate(() => {
    app.session.transact('Layer', (tx) => tx.layer('Ducts', { visible: false }))
    app.state.layer = 'Ducts'
  })
  await hand.type('all', 'b')
  await answer('OK', { Name: 'HOUSE' })
  expect(await hand.toast()).toBe("The current layer Ducts is off; new objects on it won't show.")
})

test('BLOCK tells of an object that can not go into a block, and goes on asking', async () => {
  await hand.draw(() => [
    {
      ...entities.makePoint({ x: 0, y: 0 }),
      type: 'PROXY',
      name: 'WALL',
      parts: [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })],
    },
  ])
  await hand.type('all', 'b')
  await answer('OK', { Name: 'DOOR' })
  expect(await hand.toast()).toContain('BLOCK: This object is shown from its saved graphics')
  await answer('Cancel')
  expect(await hand.steps()).toEqual([])
})

test('INSERT proposes what was chosen last, and tells that what it places is hidden', async () => {
  await hand.draw()
  await hand.page.evaluate(() => {
    const base = { x: 0, y: 0 }
    app.session.transact('Before', (tx) => {
      const line = entities.makeLine(base, { x: 1, y: 0 }, { layer: 'Post' })
      tx.block('Post', { name: 'Post', base, entities: [line] })
      tx.layer('Post', { visible: false })
    })
  })
  await hand.type('i')
  await answer('OK', { 'Scale X': '3' })
  await hand.press('Escape')
  await hand.type('i')
  await answer('OK')
  await hand.click([15, 0])
  expect(await inserts()).toMatchObject([{ sx: 3 }])
  expect(await hand.toast()).toBe("What was placed won't show: all of it is on hidden layers.")
})

test('attributes are asked for and edited one by one, even when two have the same tag', async () => {
  // Its text is the same everywhere, so nobody is asked for it.
  await hand.draw(() => [
    {
      ...entities.makeText({ x: 0, y: 6 }, 2, 'NO'),
      attdef: { tag: 'NO', prompt: 'Constant', default: 'No.', flags: 2 },
    },
  ])
  for (const [prompt, y] of [
    ['First', 0],
    ['Second', 3],
  ] as const) {
    await hand.type('att')
    await answer('OK', { Tag: 'no', Prompt: prompt, Default: '-', 'Text height': '2' })
    await hand.click([0, y])
  }
  await hand.type('all', 'b')
  await answer('OK', { Name: 'TAG' })
  await hand.type('i')
  await answer('OK', { 'Scale X': '0' })
  expect(await hand.toast()).toContain('scale must be a non-zero number')
  await answer('OK', { 'Scale X': '-1' })
  await hand.click([20, 0])
  await answer('Cancel')
  await hand.click([30, 0])
  await answer('OK', { First: 'A', Second: 'B' })
  expect((await inserts())[1]).toEqual({ p: '30,0', sx: -1, texts: ['A', 'B'] })

  await hand.click([0.5, 1])
  await hand.type('ate')
  await answer('OK', { First: '1', Second: '2' })
  await hand.click([0.5, 1])
  await hand.type('ate')
  await answer('OK')
  expect((await inserts())[0].texts).toEqual(['1', '2'])
  expect(await hand.steps()).toEqual(['Draw', 'Draw', 'Block', 'Insert', 'Edit attributes'])

  await hand.page.evaluate(() =>
    app.session.transact('Lock', (tx) => tx.layer('0', { locked: true })),
  )
  const locked = 'This block is on a locked layer. Unlock that to change its texts.'
  await hand.doubleClick(0.5, 1)
  expect(await hand.toast()).toBe(locked)
  await hand.type('ate')
  await hand.click([20, 9])
  expect(await hand.toast()).toBe('EATTEDIT: select a block that has attributes.')
  await hand.click([0.5, 1])
  expect(await hand.toast()).toBe(locked)
})

test('an attribute in several lines is edited line by line, and copied with all of them', async () => {
  await hand.draw(() => [
    {
      ...entities.makeInsert('TAG', { x: 0, y: 0 }),
      attribs: [
        {
          ...entities.makeMText({ x: 0, y: 9 }, 2, 'Hall\\PNorth'),
          attrib: { tag: 'NOTE', flags: 0 },
        },
      ],
    },
  ])
  await hand.page.evaluate(() =>
    app.session.transact('Before', (tx) =>
      tx.block('TAG', { name: 'TAG', base: { x: 0, y: 0 }, entities: [] }),
    ),
  )
  await hand.doubleClick(1, 8)
  await answer('OK', { NOTE: 'C:\\Plans\nSouth' })
  const texts = ['C:\\\\Plans\\PSouth']
  expect((await inserts())[0].texts).toEqual(texts)
  // Deleting what is selected next takes none that was only opened.
  expect(await hand.page.evaluate(() => app.vp.selection.size)).toBe(0)
  await hand.type('all', 'copyclip')
  await hand.copied()
  await hand.type('pasteorig')
  await expect.poll(async () => (await inserts())[1]?.texts).toEqual(texts)
})

const editor = () =>
  hand.page.$eval('#beditbar', (bar) => (bar as HTMLElement).hidden || bar.textContent)

/** A drawing with the block DOOR, a line, placed once. */
async function door(): Promise<void> {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
  await hand.type('all', 'b')
  await answer('OK', { Name: 'DOOR' })
}

const control = async (key: 's' | 'w' | 'o') => {
  const { keyboard } = hand.page
  await keyboard.down('Control')
  await keyboard.press(key)
  await keyboard.up('Control')
}

test('a title block is made, inserted, edited, clipped, saved and opened again', async () => {
  const { page } = hand
  const { dialogs, folder, screenshot } = quillmere()
  await hand.draw()
  await hand.type('rec', '0,0', '40,12', 'l', '0,6', '40,6')
  await hand.press('Enter')
  for (const [tag, value, y] of [
    ['title', 'Untitled', 7.5],
    ['sheet', '1', 1.5],
  ] as const) {
    await hand.type('att')
    await answer('OK', { Tag: tag, Default: value, 'Text height': '3' })
    await hand.click([2, y])
  }
  await hand.type('all', 'b')
  await answer('OK', { Name: 'TITLE' })
  for (const [title, place] of [
    ['Ground floor', '0,15'],
    ['Roof', '0,30'],
  ]) {
    await hand.type('i')
    await answer('OK', { 'Scale X': '1' })
    await hand.type(place)
    await answer('OK', { TITLE: title })
  }
  await page.evaluate(() => app.vp.zoomExtents())

  await hand.click([20, 0])
  await page.mouse.click(500, 300, { button: 'right' })
  await page.click('::-p-aria([name="Edit block"])')
  expect(await editor()).toContain('TITLE')
  await hand.type('c', '35,6', '4', 'units')
  expect(await hand.toast()).toBe('Close the block editor first (BCLOSE).')
  await screenshot('block-editor')

  // Whatever becomes of the window now, the circle is kept.
  await page.evaluate(() => app.newDrawing())
  expect(await editor()).toBe(true)
  expect(await page.evaluate(() => app.autosave.now())).toBe(1)
  const copy = await page.evaluate(async () => {
    const [{ id }] = (await api.autosaveList?.()) ?? []
    return new TextDecoder().decode(await api.autosaveRead?.(id))
  })
  expect(copy).toContain('CIRCLE')
  await page.evaluate(() => app.cycleTab(-1))
  expect(await editor()).toContain('TITLE')
  await control('s')
  await answer('Cancel')
  expect(await hand.objects()).toContain('CIRCLE 35,6 r4')

  await hand.type('base', '40,0', 'bsave')
  expect(await hand.toast()).toBe('Block "TITLE" saved; attributes updated in 3 references.')
  await hand.type('bclose')
  expect(await editor()).toBe(true)
  await page.evaluate(() => app.vp.zoomExtents())
  await hand.click([-20, 30])
  await hand.type('xc')
  await hand.press('Enter', 'Enter')
  await hand.type('-40,30', '-10,42')

  const placed = [await inserts(), await clips()]
  expect(placed).toEqual([
    [
      { p: '0,0', sx: 1, texts: ['Untitled', '1'] },
      { p: '0,15', sx: 1, texts: ['Ground floor', '1'] },
      { p: '0,30', sx: 1, texts: ['Roof', '1'] },
    ],
    [null, null, '0,0 30,12'],
  ])
  const path = join(folder, 'titles.dxf')
  dialogs.answerNext(path)
  await control('s')
  await expect.poll(() => page.evaluate(() => app.session.dirty)).toBe(false)
  await control('w')
  await expect.poll(() => page.evaluate(() => app.file.name)).not.toBe('titles.dxf')
  dialogs.answerNext([path])
  await control('o')
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('titles.dxf')
  expect([await inserts(), await clips()]).toEqual(placed)
  await screenshot('title-blocks')
})

/** The clips of the INSERTs, each as the corners in its block. */
const clips = () =>
  hand.page.evaluate(() =>
    app.doc.entities.flatMap((e) => {
      if (e.type !== 'INSERT') return []
      const n = (value: number) => Number(value.toFixed(4)) + 0
      return [e.clip ? e.clip.pts.map(({ x, y }) => `${n(x)},${n(y)}`).join(' ') : null]
    }),
  )

test('XCLIP keeps the boundary in the coordinates of each block', async () => {
  await door()
  await hand.page.evaluate(() => {
    const { makeInsert, makeLine } = entities
    app.session.transact('Before', (tx) => {
      tx.add(makeInsert('DOOR', { x: 0, y: 5 }, { rot: 90 }))
      tx.add(makeInsert('DOOR', { x: 0, y: 0 }, { rot: 30, sx: 2, sy: 2 }))
      tx.add(makeInsert('DOOR', { x: 0, y: 0 }, { sx: -1e-5, sy: 1e-5 }))
      tx.add(makeInsert('GONE', { x: 0, y: 0 }))
      tx.add(makeLine({ x: 0, y: 0 }, { x: 1, y: 1 }))
    })
  })
  await hand.type('all', 'xc')
  expect(await hand.toast()).toBe('XCLIP: 1 object ignored (not block references).')
  await hand.press('Enter')
  await hand.type('0,0')
  expect(await hand.toast()).toContain('no point is asked for yet')
  await hand.type('i', 'r', '0,0', '0,5')
  expect(await hand.toast()).toBe('XCLIP: the rectangle has no area.')
  await hand.type('4,5')
  expect(await hand.toast()).toBe('XCLIP: Block clipped (4 blocks).')
  expect(await clips()).toEqual([
    '0,0 4,5',
    '-5,-4 0,0',
    '0,0 1.7321,-1 2.9821,1.1651 1.25,2.1651',
    '-400000,0 0,500000',
    null,
  ])
  await hand.type('all', 'x')
  expect(await hand.toast()).toContain(
    '4 clipped block(s) exploded whole: what their clip hid is shown again.',
  )
  await hand.type('u', 'all', 'xc', 'd')
  expect(await clips()).toEqual([null, null, null, null, null])
  expect(await hand.steps()).toEqual(['Block', 'XCLIP', 'XCLIP'])
  await hand.type('all', 'xc', 'on')
  expect(await hand.toast()).toBe('XCLIP: no clipping boundary on the selected blocks.')
})

test('undo leads XCLIP back to its blocks and BLOCK to its dialog, and undoes nothing drawn', async () => {
  await door()
  await hand.type('xc')
  await hand.click([5, 0])
  await hand.type('', '', 'p', '0,0')
  const prompts: string[] = []
  for (let steps = 0; steps < 2; steps++) {
    await hand.undo()
    prompts.push(await hand.prompt())
  }
  expect(prompts).toEqual([
    'XCLIP  Specify first point:',
    'XCLIP  select objects (0 selected, Enter = done)',
  ])
  await hand.press('Escape')
  await hand.click([5, 0])
  await hand.type('b')
  await answer('Pick point', { Name: 'WALL' })
  await hand.undo()
  await answer('OK')
  expect(await hand.toast()).toBe('Block "WALL" defined (1 objects)')
  expect(await hand.steps()).toEqual(['Block', 'Block'])
})

test('a named view of the model is not shown on a block, nor turns the drawing from there', async () => {
  await hand.draw(() => [entities.makeCircle({ x: 0, y: 0 }, 5)])
  await hand.page.evaluate(() => {
    const { fileDoc } = app
    const view = {
      name: 'A',
      center: { x: 0, y: 0 },
      width: 9,
      height: 9,
      twist: 30,
      space: 'model',
    }
    fileDoc.views = new Map([['A', view]])
    fileDoc.blocks.set('B', { name: 'B', base: { x: 0, y: 0 }, entities: fileDoc.entities })
  })
  await hand.type('bedit', '')
  expect(await editor()).toContain('B')
  await hand.page.evaluate(() => app.commands.run('view-1'))
  expect(await hand.toast()).toContain('close the block editor first')
  expect(await hand.page.evaluate(() => app.fileDoc.viewTwist ?? 0)).toBe(0)
})
