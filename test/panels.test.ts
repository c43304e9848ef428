import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const text = (selector: string) => hand.page.$eval(selector, (element) => element.textContent)
const layers = () =>
  hand.page.evaluate(() =>
    [...app.fileDoc.layers.values()].map(
      ({ name, visible, frozen }) => name + (visible ? '' : ' off') + (frozen ? ' frozen' : ''),
    ),
  )

/** Types into the field of the Properties panel with this label, in place of what it holds. */
async function enter(label: string, value: string): Promise<void> {
  const field = await hand.page.$(`#props label ::-p-aria([name="${label}"])`)
  await field?.click({ count: 3 })
  await hand.page.keyboard.type(value)
}

const shown = (label: string) =>
  hand.page.$eval(
    `#props ::-p-aria([name="${label}"])`,
    (element) => (element as HTMLInputElement).value,
  )

test('layers are made, switched and renamed with the keyboard alone', async () => {
  await hand.draw()
  const { keyboard } = hand.page
  // No file can have the first.
  for (const name of ['In/out', 'Walls', 'Doors']) {
    await hand.page.click('#layers [title="New layer"]')
    await hand.type(name)
  }
  expect(await hand.page.evaluate(() => app.state.layer)).toBe('Doors')
  await hand.page.focus('#layers [data-layer="Doors"]')
  await keyboard.press('ArrowDown')
  await keyboard.press('ArrowRight')
  await keyboard.press('Space')
  expect(await layers()).toEqual(['0', 'Walls off', 'Doors'])
  // The switch keeps the keyboard although its row is new.
  await keyboard.press('ArrowRight')
  await keyboard.press('Space')
  expect(await layers()).toEqual(['0', 'Walls off frozen', 'Doors'])

  await keyboard.press('ArrowLeft')
  await keyboard.press('ArrowLeft')
  await keyboard.press('F2')
  await hand.type('doors')
  expect(await hand.toast()).toBe('A layer named "Doors" already exists.')
  await hand.type('Inner walls')
  expect(await layers()).toEqual(['0', 'Doors', 'Inner walls off frozen'])
  expect(await hand.steps()).toEqual(['Layer', 'Layer', 'Layer', 'Layer', 'Rename layer'])
  await hand.undo()
  expect(await layers()).toEqual(['0', 'Walls off frozen', 'Doors'])
  // Taken back, a new layer is not the one to draw on.
  for (let steps = 0; steps < 3; steps++) await hand.undo()
  expect(await layers()).toEqual(['0', 'Walls'])
  expect(await hand.page.evaluate(() => app.state.layer)).toBe('Walls')
})

test('a layer hidden by LAYISO comes back, also after its new name is taken back', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 9, y: 0 })])
  await hand.page.click('#layers [title="New layer"]')
  await hand.type('Walls')
  await hand.click([5, 0])
  await hand.type('LAYISO')
  await hand.page.focus('#layers [data-layer="Walls"]')
  await hand.page.keyboard.press('F2')
  await hand.type('Outer walls')
  expect(await layers()).toEqual(['0', 'Outer walls off'])
  await hand.undo()
  await hand.type('LAYUNISO')
  expect(await layers()).toEqual(['0', 'Walls'])
})

test('new objects are not drawn in a linetype that was taken back', async () => {
  await hand.draw()
  await hand.page.evaluate(() => {
    app.session.transact('Paste', (tx) =>
      tx.set(app.doc.linetypes, 'CENTER', { name: 'CENTER', description: '', pattern: [9, -3] }),
    )
    app.state.linetype = 'CENTER'
  })
  await hand.undo()
  expect(await shown('Linetype')).toBe('BYLAYER')
})

test('the properties of a selected object are in sight with every panel open', async () => {
  await hand.draw(() => [entities.makeCircle({ x: 10, y: 10 }, 5)])
  await hand.click([15, 10])
  const isOnTop = await hand.page.$eval('#props ::-p-aria([name="Layer"])', (field) => {
    const { left, top } = field.getBoundingClientRect()
    return document.elementFromPoint(left + 5, top + 5) === field
  })
  expect(isOnTop).toBe(true)
})

test('a dimension tells what it measures, also when its file says that nobody ever did', async () => {
  await hand.draw(() => {
    const [p1, p2, at] = [0, 10, 5].map((x) => ({ x, y: 0 }))
    const def = { kind: 'aligned', p1, p2, at } as const
    // The second one lies on a sheet, and measures the model through a window.
    return [-1, 5000].map((measurement) => ({ ...entities.makeDimension(''), def, measurement }))
  })
  for (const [index, length] of [10, 5000].entries()) {
    await hand.page.evaluate((i) => app.vp.setSelection([app.doc.entities[i].id]), index)
    await expect.poll(() => text('#props')).toContain(`Measurement${length}`)
  }
})

test('measures are typed as numbers, and what makes no sense is taken back', async () => {
  await hand.draw(() => [entities.makeCircle({ x: 10, y: 10 }, 5)])
  await hand.click([15, 10])
  for (const wrong of ['-5', '0', 'abc', '1e999', 'Infinity', '']) {
    await enter('Radius', wrong)
    if (!wrong) await hand.page.keyboard.press('Backspace')
    await hand.press('Enter')
    expect(await shown('Radius')).toBe('5')
    if (wrong) expect(await hand.toast()).toBe(`Radius: "${wrong}" can't be used.`)
  }
  expect(await hand.steps()).toEqual([])
  await enter('Diameter', '12,5')
  await hand.press('Enter')
  expect(await hand.objects()).toEqual(['CIRCLE 10,10 r6.25'])
  // The next field takes the keyboard although the drawing changed meanwhile.
  await enter('Center X', '20')
  await hand.page.keyboard.press('Tab')
  await hand.page.keyboard.type('30')
  await hand.press('Enter')
  expect(await hand.objects()).toEqual(['CIRCLE 20,30 r6.25'])
  expect(await hand.steps()).toEqual(['Properties', 'Properties', 'Properties'])
  await hand.undo()
  expect(await hand.objects()).toEqual(['CIRCLE 20,10 r6.25'])
  // The menu may save it.
  await enter('Radius', '7')
  await hand.page.click('[data-menu=File]')
  expect(await hand.objects()).toEqual(['CIRCLE 20,10 r7'])
  await hand.press('Escape')
})

test('Enter takes in a line of text, and goes on to the next line of several', async () => {
  await hand.draw(() => [
    entities.makeText({ x: 0, y: 0 }, 2, 'One'),
    entities.makeMText({ x: 0, y: 9 }, 2, '{\\H4;One}'),
  ])
  const choose = (i: number) =>
    hand.page.evaluate((index) => app.vp.setSelection([app.doc.entities[index].id]), i)
  await choose(0)
  await enter('Text', 'Hall')
  await hand.press('Enter', 'Enter')
  expect(await hand.objects()).toContain('TEXT 0,0 h2 Hall')
  await choose(1)
  expect(await shown('Height')).toBe('4')
  await enter('Height', '10')
  await hand.press('Enter')
  await enter('Text', 'Hall')
  await hand.press('Enter')
  await hand.page.keyboard.type('Bath')
  await hand.page.keyboard.press('Tab')
  expect(await hand.objects()).toEqual(['TEXT 0,0 h2 Hall', 'MTEXT 0,9 h5 Hall\\PBath'])
  expect(await hand.steps()).toEqual(['Edit text', 'Properties', 'Edit text'])
})

test('a value typed for an object reaches it, and no other, when another drawing is shown', async () => {
  await hand.draw(() => [entities.makeCircle({ x: 10, y: 10 }, 5)])
  await hand.page.evaluate(() => {
    const [before] = app.tabs
    app.newDrawing()
    app.session.transact('Before', (tx) => tx.add(entities.makeCircle({ x: 0, y: 0 }, 5)))
    app.vp.setSelection([app.doc.entities[0].id])
    app.switchTo(before)
    app.vp.setSelection([app.doc.entities[0].id])
  })
  await enter('Radius', '77')
  await hand.page.keyboard.down('Control')
  await hand.page.keyboard.press('Tab')
  await hand.page.keyboard.up('Control')
  expect(await shown('Radius')).toBe('5')
  const radii = () =>
    hand.page.evaluate(() =>
      app.tabs.flatMap(({ doc }) => doc.entities.map((e) => (e.type === 'CIRCLE' ? e.r : 0))),
    )
  expect(await radii()).toEqual([77, 5])
  await hand.page.evaluate(() => {
    for (const tab of app.tabs) tab.session.markSaved()
    return app.closeTab()
  })
})

test('the layer list moves selected objects in one step, and is quick with 5,000 layers', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }, { layer: 'Layer 7' }),
    entities.makeLine({ x: 0, y: 5 }, { x: 10, y: 5 }, { layer: 'Layer 4000' }),
  ])
  await hand.page.evaluate(() =>
    app.session.transact('Before', (tx) => {
      for (let at = 0; at < 5000; at++) tx.layer(`Layer ${at}`, {})
    }),
  )
  await hand.click([5, 0], [5, 5])
  expect(await text('.layer-combo .name')).toBe('(varies)')
  expect(await text('#props header')).toBe('2 selected')
  await hand.page.click('.layer-combo .head')
  expect(await hand.page.$$eval('[role=option]', (rows) => rows.length)).toBeLessThan(31)
  await hand.page.keyboard.type('layer 321')
  await hand.page.keyboard.press('ArrowDown')
  await hand.press('Enter')
  expect(await text('.layer-combo .name')).toBe('Layer 3210')
  expect(await hand.page.evaluate(() => app.doc.entities.map(({ layer }) => layer))).toEqual([
    'Layer 3210',
    'Layer 3210',
  ])
  expect(await hand.steps()).toEqual(['Properties'])
  const took = await hand.page.evaluate(() => {
    const times = Array.from({ length: 20 }, () => {
      const start = performance.now()
      app.refreshPanels()
      return performance.now() - start
    })
    // The quickest: a busy machine holds up some of them, a slow panel all.
    return Math.min(...times)
  })
  expect(took).toBeLessThan(50)
})

test('what is moved to a hidden or locked layer is not erased with what is selected next', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeLine({ x: 0, y: 5 }, { x: 10, y: 5 }),
  ])
  await hand.page.evaluate(() =>
    app.session.transact('Before', (tx) => {
      tx.layer('Old', { visible: false })
      tx.layer('Kept', { locked: true })
    }),
  )
  await hand.click([5, 0])
  await hand.page.select('#props select', 'Kept')
  await hand.page.keyboard.press('Delete')
  await hand.undo()
  await hand.click([5, 0])
  await hand.page.select('#props select', 'Old')
  expect(await hand.toast()).toBe("The layer Old is hidden: what was moved there won't show.")
  // The same by redo.
  await hand.undo()
  await hand.click([5, 0])
  await hand.redo()
  await hand.click([5, 5])
  await hand.page.keyboard.press('Delete')
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0'])
})

test('after a choice from a list with the pointer, typing is a command again', async () => {
  await hand.draw(() => [entities.makeCircle({ x: 10, y: 10 }, 5)])
  await hand.click([15, 10])
  const { keyboard } = hand.page
  await (await hand.page.$('#props select::-p-aria([name="Colour"])'))?.click()
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter'] as const) await keyboard.press(key)
  await expect.poll(() => shown('Colour')).toBe('2')
  await keyboard.press('ArrowDown')
  await hand.type('line')
  expect(await hand.prompt()).toMatch(/^LINE/)
  expect(await hand.page.evaluate(() => app.doc.entities[0].color)).toBe(2)
  await hand.press('Escape')
})

test('undo in a field changes that field alone', async () => {
  const { page } = quillmere()
  const { keyboard } = page
  const scale = '[title="Hatch scale"]'
  const filter = '#layer-filter'
  const control = async (...keys: ('z' | 'y')[]) => {
    await keyboard.down('Control')
    for (const key of keys) await keyboard.press(key)
    await keyboard.up('Control')
  }
  const values = () =>
    page.evaluate(
      (...fields) => {
        const value = (field: string) => document.querySelector<HTMLInputElement>(field)?.value
        return [...fields.map(value), app.defaults.hatchScale]
      },
      scale,
      filter,
    )

  await page.click(scale, { count: 3 })
  await keyboard.type('0.2')
  await page.click(filter)
  await keyboard.type('wall')
  await control('z', 'z', 'z', 'z', 'z', 'z', 'z')
  expect(await values()).toEqual(['0.2', '', 0.2])
  await control('y', 'y', 'y', 'y', 'y', 'y')
  expect(await values()).toEqual(['0.2', 'wall', 0.2])

  // What was undone there is not redone from elsewhere.
  await control('z', 'z', 'z', 'z')
  await page.click(scale)
  await control('y')
  expect(await values()).toEqual(['0.2', '', 0.2])
})

test('writing in the properties moves no other panel', async () => {
  const { page } = hand
  const scrolled = () => page.$eval('#side-sections', (sections) => sections.scrollTop)
  await page.$eval('#side-sections', (sections) => sections.scrollTo(0, 0))
  await enter('Transparency', '5')
  expect(await scrolled()).toBe(0)
  await page.keyboard.press('Escape')
})

test('the side panel is as wide as before once a small window is large again', async () => {
  const { page } = hand
  const width = () => page.$eval('#side', (side) => side.getBoundingClientRect().width)
  const before = await width()
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }))
  await page.setViewport({ ...size, width: 500 })
  await expect.poll(width).toBe(250)
  await page.setViewport(size)
  await expect.poll(width).toBe(before)
})

test('collapsed, the side panel opens a section over the drawing, and stays collapsed', async () => {
  const { page } = await quillmere().renew()
  const width = () => page.$eval('#cv', (canvas) => canvas.getBoundingClientRect().width)
  const wide = await width()
  await page.keyboard.down('Control')
  await page.keyboard.press('3')
  await page.keyboard.up('Control')
  expect(await width()).toBe(wide + 300)
  await page.click('[data-section="layers"]')
  expect(await page.$eval('#layers', (panel) => panel.getBoundingClientRect().width)).toBe(338)
  expect(await width()).toBe(wide + 300)
  await page.focus('#layers input')
  await page.keyboard.press('Escape')
  expect(await page.evaluate(() => [app.sidePanel.fly, document.activeElement?.id])).toEqual([
    null,
    'cv',
  ])
  await expect.poll(() => page.evaluate(() => api.settingsGet('side.mode'))).toBe('collapsed')
  await page.reload()
  expect(await page.evaluate(() => app.sidePanel.mode)).toBe('collapsed')
})
