import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import type { DimensionEntity } from '../src/core/model/types.ts'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

beforeAll(() => quillmere().page.setViewport({ width: 1280, height: 800 }))

/** What each dimension shows, with its kind and the direction of its line. */
const dimensions = () =>
  hand.page.evaluate(() =>
    app.doc.entities
      .filter((e): e is DimensionEntity => e.type === 'DIMENSION')
      .map(({ def, block }) => {
        const text = app.doc.blocks.get(block)?.entities.find((e) => e.type === 'MTEXT')
        const angle = def?.kind === 'linear' ? ` ${Number(def.angle?.toFixed(3))}°` : ''
        return `${def?.kind}${angle} ${text?.text}`
      }),
  )

async function showNewLayout(): Promise<void> {
  await hand.page.locator('#spacebar ::-p-text(Model)').click({ button: 'right' })
  await hand.page.locator('.pop-up ::-p-text(New layout)').click()
  await hand.page.waitForSelector('dialog[open]')
  await hand.page.keyboard.press('Enter')
  await hand.page.waitForFunction(() => app.vp.layout)
}

const plate = () => [
  entities.makeRect({ x: 0, y: 0 }, { x: 30, y: 20 }),
  entities.makeCircle({ x: 45, y: 10 }, 5),
  entities.makeArc({ x: -20, y: 10 }, 5, 0, 90),
  entities.makeLine({ x: 0, y: -10 }, { x: 20, y: -10 }),
  entities.makeLine({ x: 0, y: -10 }, { x: 10, y: 0 }),
  entities.makeLine({ x: 0, y: -14 }, { x: 20, y: -14 }),
  // A short and a long arc of one circle.
  entities.makePolyline(
    [
      { x: 60, y: -10, bulge: Math.tan(Math.PI / 8) },
      { x: 50, y: 0, bulge: Math.tan((3 * Math.PI) / 8) },
    ],
    true,
  ),
]

test('each kind of dimension measures what was picked, and is the same after a save', async () => {
  const { dialogs, folder, page } = quillmere()
  await hand.draw(plate)
  await hand.type('dli', '0,0', '30,20')
  await hand.click([15, 25])
  await hand.type('dli', '0,0', '30,20')
  await hand.click([35, 12])
  // The line would be horizontal here, and measure nothing.
  await hand.type('dli', '0,0', '0.00001,20', '3,40')
  await hand.type('dli', '0,0', '30,20', 'R', 'x', '45', '15,30')
  // A line instead of two points.
  await hand.type('dal', '')
  await hand.click([25, 20])
  expect(await hand.toast()).toBe('Select a line.')
  await hand.click([15, -10], [15, -12])

  await hand.type('dra')
  await hand.click([50, 10], [53, 10])
  await hand.type('ddi')
  await hand.click([40, 10], [47, 15])
  await hand.type('djo')
  await hand.click([-15, 10], [-17, 4], [-16, 14], [-17, 9])
  await hand.type('dar')
  await hand.click([50, 10])
  expect(await hand.toast()).toBe('Select an arc or a polyline arc segment.')
  await hand.click([-20, 15], [-15, 15])
  await hand.type('dar')
  await hand.click([43, -17], [40, -20])

  await hand.type('dan')
  await hand.click([15, -10], [15, -14])
  expect(await hand.toast()).toMatch(/^The lines are parallel/)
  await hand.click([5, -5], [8, -7])
  // Beyond the arc's own angle it is still that angle that counts.
  await hand.type('dan')
  await hand.click([-15, 10], [-28, 2])
  await hand.type('dan', '', '0,0', '10,0', '0,10', '-3,-3')
  await hand.type('dor', '30,20', '30,30')
  await hand.type('dor', '30,20', 'Y', '30,30')

  const made = [
    'linear 0° 30',
    'linear 90° 20',
    'linear 90° 20',
    'linear 45° 35,36',
    'aligned 20',
    'radius R5',
    'diameter Ø10',
    'jogged R5',
    'arc ⌒7,85',
    'arc ⌒47,12',
    'angular 45°',
    'angular3 90°',
    'angular3 270°',
    'ordinate 30',
    'ordinate 20',
  ]
  expect(await dimensions()).toEqual(made)
  expect(await hand.steps()).toEqual(made.map(() => 'Draw'))

  const path = join(folder, 'plate.dxf')
  dialogs.answerNext(path)
  await hand.type('saveas')
  await expect.poll(() => page.evaluate(() => app.session.dirty)).toBe(false)
  await page.evaluate(() => app.closeTab())
  dialogs.answerNext([path])
  await hand.type('open')
  await expect.poll(() => page.evaluate(() => app.file.name)).toBe('plate.dxf')
  expect(await dimensions()).toEqual(made)
})

test('a chain goes on from the dimension that is selected', async () => {
  await hand.draw(plate)
  await hand.type('dli', '0,0', '10,0', '5,-5', 'dli', '50,0', '60,0', '55,-5')
  const select = (place: number) =>
    hand.page.evaluate((i) => app.vp.setSelection([app.doc.entities.at(i)!.id]), place)
  for (const command of ['dco', 'dba']) {
    await select(-2)
    await hand.type(command)
    await hand.doubleClick(12, 0)
    await hand.press('Enter')
  }
  // Nothing else is one, and no selection is left for the next command.
  await select(0)
  await hand.type('dba', '70,0', '')
  expect(await dimensions()).toEqual([10, 10, 2, 38, 20].map((length) => `linear 0° ${length}`))
  expect(await hand.page.evaluate(() => app.vp.selection.size)).toBe(0)
})

test('a chain goes on in the style of its row, and measures and looks as this does', async () => {
  await hand.draw(plate)
  await hand.page.evaluate(() => {
    for (const style of app.doc.textStyles.values()) style.height = 4
  })
  await hand.type('dli', '0,0', '10,0', '5,-5')
  await hand.page.evaluate(() => {
    const row = app.doc.entities.at(-1)
    if (row?.type === 'DIMENSION') row.dimOverrides = { DIMLFAC: 5, DIMTXT: 1, DIMPOST: 'M<>' }
    app.doc.header.currentDimStyle = 'Standard'
  })
  await hand.type('dco', '30,0', '')
  const next = await hand.page.evaluate(() => {
    const e = app.doc.entities.at(-1)
    if (e?.type !== 'DIMENSION') return null
    const text = app.doc.blocks.get(e.block)?.entities.find(({ type }) => type === 'MTEXT')
    return [e.style, e.dimText, text?.type === 'MTEXT' && text.height]
  })
  expect(next).toEqual(['ISO-25', '100', 4])
})

test('a chain goes on from the last dimension that is still there', async () => {
  await hand.draw(plate)
  await hand.type('dco')
  expect(await hand.prompt()).toBe('DIMCONTINUE  select continued dimension')
  await hand.type('dli', '0,0', '10,0', '5,-5', 'dco', '15,0', '30,0')
  expect(await dimensions()).toEqual(['linear 0° 10', 'linear 0° 5', 'linear 0° 15'])
  await hand.undo()
  await hand.type('25,0')
  expect(await dimensions()).toEqual(['linear 0° 10', 'linear 0° 5', 'linear 0° 10'])
  await hand.undo()
  await hand.undo()
  await hand.undo()
  expect(await hand.prompt()).toBe('DIMCONTINUE  select continued dimension')
  await hand.press('Enter')

  await hand.type('dli', '0,0', '10,0', '5,-5', 'dba', '20,0', '30,0', '')
  const heights = await hand.page.evaluate(() =>
    app.doc.entities.flatMap((e) =>
      e.type === 'DIMENSION' && e.def?.kind === 'linear' ? [e.def.at.y] : [],
    ),
  )
  expect(heights).toEqual([-5, -8.75, -12.5])

  await hand.type('dli', '40,0', '50,0', '45,-5')
  await hand.undo()
  await hand.type('dco')
  await hand.click([8, -5])
  await hand.type('13,0', '18,0')
  for (let steps = 0; steps < 3; steps++) await hand.undo()
  expect(await hand.prompt()).toBe('DIMCONTINUE  select continued dimension')
  for (let steps = 0; steps < 2; steps++) await hand.redo()
  await hand.type('20,0', '')
  expect((await dimensions()).slice(3)).toEqual(['linear 0° 3', 'linear 0° 7'])
})

test('a style without a scale leaves it to the chain, to what is there, or to the window', async () => {
  await hand.draw()
  await hand.type('dli', '0,0', '10,0', '5,-5')
  const texts = await hand.page.evaluate(() => {
    const [first] = app.doc.entities as DimensionEntity[]
    app.doc.dimStyles!.get(first.style!)!.DIMSCALE = 0
    first.dimOverrides = { DIMSCALE: 2 }
    app.submit('dba')
    app.submit('20,0')
    const [, next] = app.doc.entities as DimensionEntity[]
    const text = app.doc.blocks.get(next.block)?.entities.find((e) => e.type === 'MTEXT')
    return [next.def?.kind === 'linear' && next.def.at.y, text?.type === 'MTEXT' && text.height]
  })
  expect(texts).toEqual([-12.5, 5])

  // Others are as large as what is there, or as the window that they are drawn through shows it.
  const newHeight = async () => {
    await hand.type('dli', '0,20', '10,20', '5,25')
    return hand.page.evaluate(() => {
      const { block } = app.doc.entities.at(-1) as DimensionEntity
      const text = app.doc.blocks.get(block)?.entities.find((e) => e.type === 'MTEXT')
      return text?.type === 'MTEXT' && text.height
    })
  }
  expect(await newHeight()).toBe(5)
  await hand.page.evaluate(() => {
    const { dimStyles, entities, header } = app.doc
    const { style } = entities[0] as DimensionEntity
    dimStyles!.set('COPY', { ...dimStyles!.get(style!)!, name: 'COPY' })
    header.currentDimStyle = 'COPY'
  })
  expect(await newHeight(), 'in a new style').toBe(5)
  await showNewLayout()
  // What the file names for the model is not for its sheets.
  await hand.page.evaluate(() => {
    app.fileDoc.header.dimScale = 100
  })
  expect(await newHeight()).toBe(2.5)
  await hand.undo()
  await hand.type('mv', '0,0', '120,200')
  await hand.press('Escape')
  await hand.click([0, 70])
  await hand.page.select('#vpscale', '20')
  await hand.type('ms')
  expect(await newHeight()).toBe(50)
  await hand.page.evaluate(() => {
    for (const style of app.doc.dimStyles?.values() ?? []) style.DIMSCALE = 1
  })
  expect(await newHeight()).toBe(2.5)
  expect(await hand.toast()).toContain('set "Overall scale"')
})

test('on a sheet, feet and inches are those of the paper, and a bare number counts its units', async () => {
  await hand.draw()
  await showNewLayout()
  await hand.type('dli', '0,0', '100,0', '50,20')
  await hand.page.evaluate(() => {
    for (const style of app.fileDoc.dimStyles!.values()) {
      Object.assign(style, { DIMLUNIT: 4, DIMDEC: 4 })
    }
  })
  await hand.type('dli', '0,0', '100,0', '50,40')
  await hand.page.evaluate(() => {
    app.vp.layout!.plot.units = 0
  })
  await hand.type('dli', '0,0', '4,0', '2,2')
  expect(await dimensions()).toEqual(['linear 0° 100', 'linear 0° 3 15/16"', 'linear 0° 4"'])
})

test('undo takes back the second line of an angle alone, and redo gives it again, at any zoom', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 20, y: 0 }),
    entities.makeLine({ x: 0, y: 0 }, { x: 0, y: 15 }),
  ])
  await hand.type('dan')
  await hand.click([15, 0.3], [0.3, 2])
  await hand.page.evaluate(() => {
    const { vp } = app
    vp.view = { ...vp.view, zoom: 80 }
  })
  await hand.undo()
  expect(await hand.prompt()).toBe('DIMANGULAR  select second line')
  await hand.redo()
  await hand.type('5,5')
  expect(await dimensions()).toEqual(['angular 90°'])
})

test('what was picked is asked for again when that or the object is undone', async () => {
  await hand.draw()
  for (const [tool, question] of [
    ['dra', 'DIMRADIUS  select arc or circle'],
    ['dan', 'DIMANGULAR  select arc, circle, line or <specify vertex>'],
    ['dce', 'DIMCENTER  select arc or circle'],
  ]) {
    await hand.type('c', '0,0', '5', '', tool)
    if ((await hand.prompt()) !== question) await hand.press('Escape')
    await hand.type(tool)
    await hand.click([5, 0])
    const next = await hand.prompt()
    expect(next).not.toBe(question)
    await hand.undo()
    expect([await hand.prompt(), await hand.objects()]).toEqual([question, ['CIRCLE 0,0 r5']])
    await hand.redo()
    expect(await hand.prompt()).toBe(next)
    await hand.page.evaluate(() => app.session.undo())
    expect(await hand.prompt()).toBe(question)
    await hand.press('Escape')
    expect(await hand.objects()).toEqual([])
  }
})

test('the text of a dimension is replaced, and given back', async () => {
  const { page } = quillmere()
  await hand.draw()
  await hand.type('dli', '0,0', '30,0', '15,5')
  const answer = async (text: string) => {
    await page.waitForSelector('#dlg[open] input')
    await page.$eval('#dlg input', (field) => (field as HTMLInputElement).select())
    await page.keyboard.press('Backspace')
    await hand.type(text)
  }
  await hand.type('ed')
  await hand.click([15, 5])
  await answer('<> (typ.)')
  expect(await dimensions()).toEqual(['linear 0° 30 (typ.)'])

  await hand.move(15, 5)
  await page.evaluate(() => app.vp.setSelection([app.doc.entities[0].id]))
  await hand.type('textedit')
  await answer('')
  expect(await dimensions()).toEqual(['linear 0° 30'])
  expect(await hand.steps()).toEqual(['Draw', 'Edit dimension text', 'Edit dimension text'])
  await hand.undo()
  expect(await dimensions()).toEqual(['linear 0° 30 (typ.)'])

  // On its text, and on a grip that appears under the pointer with the first click.
  for (const [x, text] of [
    [14, 'door'],
    [30, 'window'],
  ] as const) {
    await page.evaluate(() => app.vp.setSelection([]))
    await hand.move(x, x === 30 ? 5 : 6.9)
    for (const clickCount of [1, 2]) {
      await page.mouse.down({ clickCount })
      await page.mouse.up({ clickCount })
    }
    await answer(text)
    expect(await dimensions()).toEqual([`linear 0° ${text}`])
    expect(await hand.prompt()).toMatch(/^Select objects/)
  }

  // The next one begins on the grip, as the dimension is selected, and the hand slips: also further than the browser allows.
  const before = await hand.steps()
  const { x, y } = await page.evaluate(() => {
    const { left, top } = app.vp.canvas.getBoundingClientRect()
    const at = app.vp.toScreen({ x: 15, y: 6.875 })
    return { x: left + at.x, y: top + at.y }
  })
  for (const [slip, clickCount] of [
    [2, 2],
    [4, 1],
  ] as const) {
    const { mouse } = page
    await Promise.all([
      mouse.move(x, y),
      mouse.down({ clickCount: 1 }),
      mouse.up({ clickCount: 1 }),
      mouse.move(x + slip, y),
      mouse.down({ clickCount }),
      mouse.up({ clickCount }),
    ])
    await page.waitForSelector('#dlg[open] input')
    await hand.press('Escape')
  }
  expect(await hand.steps()).toEqual(before)
})

test('styles are made, changed and chosen in the manager', async () => {
  const { page } = quillmere()
  const press = (label: string) => page.locator(`#dlg ::-p-text(${label})`).click()
  const fill = (label: string, value: string) =>
    page
      .locator(`#dlg label ::-p-text(${label})`)
      .click()
      .then(async () => {
        await page.evaluate(() => (document.activeElement as HTMLInputElement).select())
        await page.keyboard.type(value)
      })
  await hand.draw()
  await hand.type('dli', '0,0', '30,0', '15,5', 'd')

  await press('Modify…')
  await fill('Arrow size', '-1')
  await fill('Text gap', 'wide')
  await press('OK')
  expect(await hand.toast()).toBe(
    'Arrow size: "-1" is not a valid value; the style was not changed.',
  )
  // As files have them; nobody touches these fields.
  const foreign = { DIMSCALE: 0, DIMGAP: -0.625, DIMBLK: '_ArchTick' }
  await page.evaluate((foreign) => {
    for (const style of app.doc.dimStyles?.values() ?? []) Object.assign(style, foreign)
    app.doc.textStyles.get('STANDARD')!.height = 3
  }, foreign)
  await press('Modify…')
  expect(await page.$eval('#dlg .note', (note) => note.textContent)).toBe(
    'Text height has no effect: the text style "Standard" has its own, 3.',
  )
  expect(
    await page.$$eval('#dlg option', (options) =>
      options.map(({ textContent }) => textContent).filter((text) => /tick/i.test(text)),
    ),
  ).toEqual(['Architectural tick'])
  await fill('Text height', '3,5')
  await fill('Prefix', 'L=')
  await press('OK')
  expect(await dimensions()).toEqual(['linear 0° L=30'])
  expect(await page.evaluate(() => app.doc.dimStyles?.get('ISO-25'))).toMatchObject(foreign)

  for (const [name, refusal] of [
    ['iso-25', 'A dimension style named "iso-25" already exists.'],
    ['A/B', 'A dimension style name cannot contain < > / \\ " : ; ? * | , = `'],
  ]) {
    await press('New…')
    await page.$eval('#dlg input', (field) => (field as HTMLInputElement).select())
    await hand.type(name)
    expect(await hand.toast()).toBe(refusal)
  }
  await press('New…')
  await page.$eval('#dlg input', (field) => (field as HTMLInputElement).select())
  await hand.type('Site')
  await fill('Linear scale factor', '2')
  await press('OK')
  await press('Set current')
  await press('Close')

  expect(await page.$eval('#dimstyle', (list) => (list as HTMLSelectElement).value)).toBe('Site')
  await hand.type('dli', '0,0', '30,0', '15,10')
  expect(await dimensions()).toEqual(['linear 0° L=30', 'linear 0° L=60'])
  expect(await hand.steps()).toEqual(['Draw', 'Dimension Style', 'Dimension Style', 'Draw'])
})

test('center marks come in one step, a centerline between two lines, a leader with its text', async () => {
  await hand.draw(() => [
    entities.makeCircle({ x: 10, y: 10 }, 10),
    entities.makeCircle({ x: 40, y: 10 }, 2),
    entities.makeLine({ x: 0, y: -10 }, { x: 10, y: -10 }),
    entities.makeLine({ x: 0, y: -14 }, { x: 10, y: -14 }),
  ])
  const before = await hand.objects()
  await hand.type('cm')
  await hand.click([20, 10], [42, 10])
  await hand.press('Escape')
  await hand.type('centerline')
  await hand.click([5, -10], [5, -14])
  expect(await hand.toast()).toMatch(/the CENTER linetype is not loaded/)
  expect((await hand.objects()).slice(before.length)).toEqual([
    'LINE 7.5,10 12.5,10',
    'LINE 10,7.5 10,12.5',
    'LINE 15,10 22.5,10',
    'LINE 5,10 -2.5,10',
    'LINE 10,15 10,22.5',
    'LINE 10,5 10,-2.5',
    'LINE 37.5,10 42.5,10',
    'LINE 40,7.5 40,12.5',
    'LINE -2.5,-12 12.5,-12',
  ])

  await hand.type('mld', '0,0', '0,0', '-10,5')
  await hand.page.keyboard.type('two\nlines')
  await hand.page.keyboard.press('Tab')
  await hand.page.keyboard.type('3')
  await hand.page.locator('#dlg ::-p-text(OK)').click()
  const leader = await hand.page.evaluate(() => app.doc.entities.at(-1))
  expect(leader).toMatchObject({
    text: 'two\\Plines',
    textHeight: 3,
    arrowSize: 3,
    leaders: [{ dir: { x: -1 }, doglegLen: 3 }],
  })
  expect(await hand.steps()).toEqual(['Center Mark', 'Centerline', 'Draw'])
})

test('text and patterns too small to see tell where their scale is, arrowheads where ticks are', async () => {
  await hand.draw()
  await hand.type('rec', '0,0', '8000,6000', 'ze', 'dli', '0,0', '8000,0', '0,-500')
  expect(await hand.toast()).toContain('set "Overall scale"')
  await hand.type('h', '4000,3000')
  expect(await hand.toast()).toContain('enter a larger scale under Hatch')
  await hand.press('Escape')
  await hand.type('dli', '0,0', '0,6000', '-500,0', 'nonsense')
  await hand.type('dli', '0,0', '0,6000', '-500,0')
  expect(await hand.toast()).toBe('Unknown command "nonsense".')

  await hand.page.evaluate(() => {
    for (const style of app.doc.dimStyles?.values() ?? []) style.DIMTSZ = 2.5
  })
  await hand.type('dli', '0,0', '0,6000', '-900,0')
  expect(await hand.toast()).toContain('arrowheads where its style asks for ticks')
  await hand.type('nonsense', 'dli', '0,0', '0,6000', '-1300,0')
  expect(await hand.toast()).toBe('Unknown command "nonsense".')

  await hand.page.evaluate(() => {
    app.defaults.hatchScale = 800
  })
  await hand.type('c', '7000,1000', '500', 'h', '4000,3000')
  expect(await hand.toast()).toBe('Unknown command "nonsense".')
  await hand.type('7000,1000')
  expect(await hand.toast()).toContain('enter a smaller scale under Hatch')
  await hand.draw()
  await hand.page.evaluate(() => {
    Object.assign(app.defaults, { hatchScale: 1, textHeight: 2.5 })
  })
  await hand.type('rec', '0,0', '8000,6000', 'ze', 't', '9,9')
  await hand.page.waitForSelector('#dlg[open]')
  await hand.page.keyboard.type('Hall')
  await hand.page.click('#dlg .primary')
  expect(await hand.toast()).toContain('the usual height is 125:')

  // Letters of 2.5 m are right on a plan at 1:1000.
  await hand.draw()
  await hand.page.evaluate(() => {
    app.doc.units = 6
  })
  await hand.type('nonsense', 'rec', '0,0', '900,600', 'ze', 'dli', '0,0', '900,0', '0,-50')
  expect(await hand.toast()).toBe('Unknown command "nonsense".')

  // Those of 0.18 inches are as on paper.
  await hand.draw()
  await hand.page.evaluate(() => {
    app.doc.units = 1
    app.doc.header.currentDimStyle = 'Standard'
  })
  await hand.type('rec', '0,0', '900,600', 'ze', 'dli', '0,0', '900,0', '0,-50')
  expect(await hand.toast()).toContain('"Overall scale" of the dimension style to 50 (')
})
