import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const line = () => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })]
const tool = () => hand.page.evaluate(() => app.toolId)

test('MOVE chooses, asks for two points, and is undone in one step', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeCircle({ x: 5, y: 5 }, 2),
  ])
  await hand.type('m')
  await hand.click([5, 0], [7, 5])
  expect(await hand.prompt()).toBe('MOVE  select objects (2 selected, Enter = done)')
  // A wrong pick is taken back, and nothing drawn before.
  await hand.type('u')
  expect(await hand.prompt()).toBe('MOVE  select objects (1 selected, Enter = done)')
  await hand.click([7, 5])
  await hand.press('Enter')
  await hand.click([0, 0])
  await hand.type('@20,5')
  expect(await hand.objects()).toEqual(['LINE 20,5 30,5', 'CIRCLE 25,10 r2'])
  expect(await tool()).toBe('select')
  await hand.undo()
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0', 'CIRCLE 5,5 r2'])
  await hand.type('m')
  await hand.press('Enter')
  expect(await tool()).toBe('select')
})

test('a typed point chooses no objects, and that is told', async () => {
  await hand.draw(line)
  for (const entries of [['m'], ['ma'], ['li'], ['pe'], ['z', 'o']]) {
    await hand.type(...entries, '5,0')
    expect(await hand.toast()).toContain('"5,0" chooses nothing')
    await hand.page.evaluate(() => app.toast('', 1))
    await hand.press('Escape')
  }
})

test('what is locked while a command waits for its points stays as it is', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeCircle({ x: 5, y: 5 }, 2, { layer: 'FIXED' }),
  ])
  await hand.click([5, 0], [7, 5])
  await hand.type('m', '0,0')
  await hand.page.evaluate(() =>
    app.session.transact('Lock', (tx) => tx.layer('FIXED', { locked: true })),
  )
  await hand.type('@20,5')
  expect(await hand.objects()).toEqual(['LINE 20,5 30,5', 'CIRCLE 5,5 r2'])
  for (const command of ['m', 'tr']) {
    await hand.type(command)
    await hand.click([5, 7])
    expect(await hand.toast()).toBe('What is there lies on a locked layer.')
    await hand.page.evaluate(() => app.toast('', 1))
    await hand.click([30, 20])
    expect(await hand.toast()).toBe('')
    await hand.press('Escape')
  }
})

test('undo takes back what was chosen for a command, and nothing drawn before', async () => {
  const { page } = hand
  await hand.draw(line)
  await hand.type('c', '5,10', '2')
  const drawn = await hand.objects()
  const count = async () => /\d+ selected/.exec(await hand.prompt())?.[0]
  const entries = { m: [], dr: ['all', '', 'a'], li: [], z: ['o'] }
  for (const [command, options] of Object.entries(entries)) {
    await hand.type(command, ...options)
    const asked = await hand.prompt()
    await hand.click([5, 0])
    await hand.type('all')
    expect(await page.evaluate(() => app.vp.selection.size)).toBe(2)
    await hand.undo()
    expect(await page.evaluate(() => app.vp.selection.size)).toBe(1)
    await hand.redo()
    expect(await page.evaluate(() => app.vp.selection.size)).toBe(2)
    for (let steps = 0; steps < 3; steps++) await hand.undo()
    expect([command, await hand.prompt(), await hand.objects()]).toEqual([command, asked, drawn])
    expect(await hand.toast()).toContain('no choice is left to undo')
    await hand.press('Escape', 'Escape')
  }
  expect(await count()).toBeUndefined()
  // Or the one object that it is about, but first what was done with that.
  const about = ['f', 'div', 'br', 'ma', 'str', 'pe', 'xl o 2', 'dan', 'dli ', 'mea n']
  for (const entries of about.map((typed) => typed.split(' '))) {
    await hand.type(...entries)
    const asked = await hand.prompt()
    if (entries[0] === 'str') await hand.drag([6, 1], [4, -1])
    else await hand.click([5, 0])
    expect(await hand.prompt()).not.toBe(asked)
    await hand.undo()
    expect([await hand.prompt(), await hand.objects()]).toEqual([asked, drawn])
    await hand.press('Escape')
  }
  await page.evaluate(() => Object.assign(app.state, { color: 1 }))
  await hand.type('po', '0,5', '', 'ma')
  await hand.click([0, 5], [5, 0])
  await hand.undo()
  expect(await hand.prompt()).toContain('select destination')
  await hand.undo()
  expect(await hand.prompt()).toContain('select source')
  await page.evaluate(() => Object.assign(app.state, { color: 256 }))
  await hand.press('Escape')
})

test('undo leads back from the base point to the objects, after what a panel did with them', async () => {
  await hand.draw(line)
  await hand.type('c', '0,10', '2', 'co')
  await hand.click([5, 0], [2, 10])
  await hand.press('Enter')
  await hand.page.evaluate(() =>
    app.session.transact('Properties', (tx) => {
      for (const entity of app.vp.selectedEntities()) tx.replace({ ...entity, color: 1 })
    }),
  )
  await hand.type('0,0', '0,20')
  const prompts: string[] = []
  for (let steps = 0; steps < 5; steps++) {
    await hand.undo()
    prompts.push(await hand.prompt())
  }
  expect(prompts).toEqual([
    'COPY  second point (or @dx,dy)',
    'COPY  base point',
    'COPY  base point',
    'COPY  select objects (1 selected, Enter = done)',
    'COPY  select objects (0 selected, Enter = done)',
  ])
  expect(await hand.steps()).toEqual(['Draw'])
  expect(await hand.page.evaluate(() => app.doc.entities.map(({ color }) => color))).toEqual([
    256, 256,
  ])
  await hand.press('Escape')
})

test('the prompt counts what is selected, however that came about', async () => {
  const { page } = hand
  const count = async () => /\d+ selected/.exec(await hand.prompt())?.[0]
  await hand.draw(line)
  await hand.type('e')
  await page.keyboard.down('Control')
  await page.keyboard.press('a')
  await page.keyboard.up('Control')
  expect(await count()).toBe('1 selected')
  await page.evaluate(() => app.newDrawing())
  expect(await count()).toBe('0 selected')
  await page.evaluate(() => app.cycleTab(-1))
  expect(await count()).toBe('1 selected')
  await hand.press('Enter')
  expect(await hand.objects()).toEqual([])
})

test('a press whose release another window took changes nothing', async () => {
  await hand.draw(line)
  await hand.click([5, 0])
  const press = async (x: number, y: number) => {
    await hand.move(x, y)
    await hand.page.mouse.down()
    await hand.move(x + 3, y + 3)
    await hand.page.evaluate(() => dispatchEvent(new Event('blur')))
    await hand.page.mouse.up()
  }
  // Beside the end, but on its grip.
  await press(10.2, 0.2)
  expect(await hand.page.evaluate(() => app.vp.gripHot)).toBeNull()
  await press(20, 5)
  expect(await hand.page.evaluate(() => app.vp.rubber)).toBeNull()
  expect(await hand.steps()).toEqual([])
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0'])
})

test('COPY measures every copy from the same base point', async () => {
  await hand.draw(line)
  await hand.click([5, 0])
  await hand.type('co', '0,0', '@0,5', '@0,10')
  await hand.press('Enter')
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0', 'LINE 0,5 10,5', 'LINE 0,10 10,10'])
  expect(await hand.steps()).toEqual(['Copy', 'Copy'])
  await hand.click([5, 0])
  await hand.type('co', '0,0')
  await hand.doubleClick(0, 20)
  expect((await hand.objects()).slice(3)).toEqual(['LINE 0,20 10,20'])
  await hand.press('Escape')
  expect(await hand.prompt()).toBe('COPY  select objects (0 selected, Enter = done)')
  await hand.undo()
  expect(await hand.objects()).toHaveLength(3)
  // What was chosen before the copies comes back after them.
  await hand.undo()
  expect(await hand.prompt()).toBe('COPY  select objects (1 selected, Enter = done)')
  await hand.press('Escape')
})

test('what was selected first goes on from a command begun by mistake, but not from one that used it', async () => {
  await hand.draw(line)
  await hand.click([5, 0])
  await hand.type('m', 'co')
  expect(await hand.prompt()).toBe('COPY  base point')
  await hand.type('0,0', '0,5', 'e')
  expect(await hand.prompt()).toBe('ERASE  select objects (0 selected, Enter = done)')
  await hand.click([5, 0])
  await hand.type('m')
  expect(await hand.prompt()).toBe('MOVE  select objects (0 selected, Enter = done)')
  await hand.press('Escape')
})

test('COPY that another command has ended takes what is chosen for it the next time', async () => {
  await hand.draw(line)
  await hand.click([5, 0])
  await hand.type('co', '0,0', '0,5', 'l')
  await hand.press('Escape')
  await hand.type('co')
  await hand.click([5, 0])
  await hand.press('Enter')
  expect(await hand.prompt()).toBe('COPY  base point')
  await hand.press('Escape', 'Escape')
})

test('copies cover each other as their sources do, in whatever order these were chosen', async () => {
  await hand.draw(() => [
    entities.makeCircle({ x: 30, y: 10 }, 5),
    entities.makeCircle({ x: 24, y: 10 }, 5),
    ...Array.from({ length: 30 }, (_, x) => entities.makeCircle({ x, y: -3 }, 1)),
  ])
  await hand.type('regen')
  await hand.drag([15, 0], [40, 20])
  await hand.type('co', '0,0', '0,20')
  expect((await hand.objects()).slice(-2)).toEqual(['CIRCLE 30,30 r5', 'CIRCLE 24,30 r5'])
  await hand.press('Escape', 'Escape')
  await hand.click([19, 10], [35, 10])
  await hand.type('block', 'B')
  await hand.click([19, 10])
  await hand.type('bedit')
  expect(await hand.objects()).toEqual(['CIRCLE 30,10 r5', 'CIRCLE 24,10 r5'])
})

test.each([
  ['ROTATE by a typed angle', ['ro', '0,0', '90'], 'LINE 0,0 0,10', 'Rotate'],
  ['ROTATE towards a point', ['ro', '0,0', '0,-7'], 'LINE 0,0 0,-10', 'Rotate'],
  ['SCALE by a typed factor', ['sc', '0,0', '0', '0,0', '2.5'], 'LINE 0,0 25,0', 'Scale'],
  ['SCALE by typed points', ['sc', '0,0', '-4,0', '@0,6'], 'LINE 0,0 15,0', 'Scale'],
])('%s', async (_, entries, result, step) => {
  await hand.draw(line)
  await hand.click([5, 0])
  await hand.type(...entries)
  expect(await hand.objects()).toEqual([result])
  expect(await hand.steps()).toEqual([step])
  expect(await tool()).toBe('select')
})

test('a pair of whole numbers that was taken for one number is told', async () => {
  await hand.draw(line)
  for (const [entry, reading] of [
    ['ro', 'ROTATE: turned by 5.7°'],
    ['sc', 'SCALE: the factor was 5.7'],
    ['c', 'CIRCLE: the radius is 5.7'],
  ]) {
    if (entry !== 'c') await hand.page.evaluate(() => app.vp.setSelection([1]))
    await hand.type(entry, '0,0', '5,7')
    expect(await hand.toast()).toBe(`${reading}. For a point, type 5;7.`)
  }
  await hand.press('Escape')
})

test('SCALE by a length and what it becomes', async () => {
  await hand.draw(line)
  await hand.click([5, 0])
  await hand.type('sc')
  await hand.click([0, 0], [0, 0], [2, 0], [3, 4])
  expect(await hand.objects()).toEqual(['LINE 0,0 25,0'])
})

test('MIRROR copies, or turns the objects over, and remembers which', async () => {
  await hand.draw(line)
  await hand.click([5, 0])
  await hand.type('mi', '0,-5', '10,-5')
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0', 'LINE 0,-10 10,-10'])
  await hand.click([5, 0])
  await hand.type('mi', 'd', '0,5')
  expect(await hand.prompt()).toContain('(D = delete source: yes)')
  await hand.type('0,5', '10,5', 'mi', 'd')
  expect(await hand.objects()).toEqual(['LINE 0,10 10,10', 'LINE 0,-10 10,-10'])
  await hand.press('Escape')
})

test('EXPLODE takes polylines apart and counts what it cannot', async () => {
  await hand.draw(() => [
    entities.makePolyline([
      { x: 0, y: 0 },
      { x: 10, y: 0 },
      { x: 10, y: 10 },
    ]),
    entities.makeCircle({ x: 20, y: 0 }, 5),
  ])
  await hand.type('all', 'x')
  expect(await hand.toast()).toContain('1 object(s) cannot be exploded')
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0', 'LINE 10,0 10,10', 'CIRCLE 20,0 r5'])
  expect(await hand.steps()).toEqual(['Explode'])
})

test('OFFSET measures its distance, keeps it, and says what it cannot', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeText({ x: 20, y: 0 }, 5, 'Room'),
  ])
  await hand.type('o')
  await hand.click([0, 5], [0, 5], [3, 9])
  expect(await hand.prompt()).toBe('OFFSET  (distance 5)  click the object to offset')
  await hand.click([5, 0])
  await hand.type('6,5')
  expect(await hand.toast()).toBe('OFFSET: the distance is now 6.5. For a point, type 6;5.')
  await hand.type('5')
  await hand.click([5, 8], [22, 2], [22, 9])
  expect(await hand.toast()).toContain('Cannot offset this object (not possible with texts)')
  await hand.type('0')
  expect(await hand.toast()).toBe('OFFSET: the distance must be above 0.')
  await hand.type('2')
  await hand.click([5, 0])
  await hand.type('-1,8')
  expect(await hand.objects()).toEqual([
    'LINE 0,0 10,0',
    'TEXT 20,0 h5 Room',
    'LINE 0,5 10,5',
    'LINE 0,2 10,2',
  ])
  expect(await hand.steps()).toEqual(['Offset', 'Offset'])
  await hand.page.evaluate(() =>
    app.session.transact('Lock', (tx) => tx.layer('0', { locked: true })),
  )
  await hand.click([5, 0])
  expect(await hand.toast()).toBe('What is there lies on a locked layer.')
})

test('whatever asks for a length takes feet and inches in a drawing in inches, and no angle or count does', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })])
  await hand.page.evaluate(() => {
    app.doc.units = 1
  })
  const length = `1'1-1/2"`
  for (const [typed, answer] of [
    [['o', length], /distance 13.5/],
    [['f', 'r', length], /13.5/],
    [['cha', 'd', length], /second chamfer distance <13.5>/],
    [['len', 'de', length], /delta 13.5/],
    [['len', 'p', length], /percentage length/],
    [['do', '0', length, '', 'do', ''], /outside diameter <13.5>/],
    [['xl', 'o', length, '', 'xl', 'o'], /<13.5>/],
    [['all', 'div', length], /number of segments/],
  ] as const) {
    await hand.press('Escape', 'Escape')
    await hand.type(...typed)
    expect([typed, await hand.prompt()]).toEqual([typed, expect.stringMatching(answer)])
  }
  await hand.press('Escape')
  await hand.type('all', 'me', `5"`)
  expect(await hand.objects()).toEqual(['LINE 0,0 10,0', 'POINT'])
})

test('a double click on an object takes no grip of it', async () => {
  await hand.draw(() => [entities.makeText({ x: 0, y: 0 }, 2, 'Room')])
  await hand.doubleClick(0.3, 0.3)
  await hand.click([10, 10])
  expect(await hand.objects()).toEqual(['TEXT 0,0 h2 Room'])
})

test('two quick points of a command are no double click, though it ends with them', async () => {
  await hand.draw(() => [entities.makeMText({ x: 0, y: 0 }, 2, 'Room')])
  await hand.click([0.3, -0.3])
  await hand.type('m')
  await hand.doubleClick(0.3, -0.3)
  const isWriting = () => hand.page.evaluate(() => !!document.querySelector('[contenteditable]'))
  expect([await hand.prompt(), await isWriting()]).toEqual([
    expect.stringContaining('Select objects'),
    false,
  ])
  await hand.doubleClick(0.3, -0.3)
  expect(await isWriting()).toBe(true)
})

test('what a double click drops or pastes stays there, and nothing is opened', async () => {
  await hand.draw(() => [entities.makeMText({ x: 0, y: 0 }, 2, 'Room')])
  const state = async () => [
    await hand.objects(),
    await hand.page.evaluate(() => [
      [...app.vp.selection],
      !!document.querySelector('[contenteditable]'),
    ]),
  ]
  // By its grip.
  await hand.click([4, -1], [0, 0])
  await hand.doubleClick(20, 0)
  expect(await state()).toEqual([['MTEXT 20,0 h2 Room'], [[1], false]])
  await hand.click([10, 10])

  await hand.type('all', 'copybase', '20,0')
  await hand.copied()
  await hand.type('pasteclip')
  await expect.poll(() => hand.prompt()).toContain('insertion point')
  await hand.doubleClick(22, -1)
  const pasted = ['MTEXT 20,0 h2 Room', 'MTEXT 22,-1 h2 Room']
  expect(await state()).toEqual([pasted, [[2], false]])
  await hand.click([40, 10])
  expect(await hand.objects()).toEqual(pasted)
})

test('a quick click after the key that ended a command chooses what is there', async () => {
  const { keyboard, mouse } = hand.page
  await hand.draw(() => [1, 2].map(() => entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })))
  await hand.type('e')
  await hand.click([5, 0])
  await keyboard.press('Enter')
  // The browser takes it for the second of a double click.
  await mouse.down({ clickCount: 2 })
  await mouse.up({ clickCount: 2 })
  expect(await hand.objects()).toHaveLength(1)
  expect(await hand.page.evaluate(() => app.vp.selection.size)).toBe(1)
})

test('a slow double click on a grip opens the object, though the hand slips', async () => {
  await hand.draw(() => [entities.makeMText({ x: 0, y: 0 }, 2, 'Room')])
  await hand.click([0.3, -0.3])
  const { x, y } = await hand.place(0, 0)
  const devtools = await hand.page.createCDPSession()
  const now = Date.now() / 1000
  for (const [slip, after] of [
    [0, 1],
    [4, 1.45],
  ]) {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await devtools.send('Input.dispatchMouseEvent', {
        type,
        x: x + slip,
        y,
        button: 'left',
        clickCount: 1,
        timestamp: now + after,
      })
    }
  }
  await devtools.detach()
  await hand.page.waitForSelector('[contenteditable]')
  expect(await hand.objects()).toEqual(['MTEXT 0,0 h2 Room'])
})

test('a hatch over the lines that bound it keeps no command from them', async () => {
  await hand.draw()
  await hand.type('rec', '0,0', '20,10', 'h', '10,5', 'o', '2')
  await hand.click([10, 0], [10, -5])
  await hand.press('Escape')
  expect(await hand.objects()).toEqual([
    'CLOSED 0,0 20,0 20,10 0,10',
    'HATCH',
    'CLOSED -2,-2 22,-2 22,12 -2,12',
  ])
})

test('a colour is no line, and hides none from the commands that need lines', async () => {
  await hand.draw(() => {
    const { vertices } = entities.makeRect({ x: 0, y: 0 }, { x: 20, y: 10 })
    const fill = entities.makeHatch([{ pts: vertices, closed: true }])
    return [entities.makePolyline(vertices, true), fill]
  })
  await hand.type('pe')
  await hand.click([0, 5])
  expect(await hand.prompt()).toMatch('PEDIT  enter an option [Open/')
  await hand.press('Enter')
  await hand.type('f')
  await hand.click([10, 5])
  expect(await hand.prompt()).toMatch('select first object')
  await hand.press('Escape')
  // What a window chose is taken out again by its colour, though, and the line below it where it was clicked.
  await hand.type('j')
  await hand.drag([-1, -1], [21, 11])
  await hand.page.keyboard.down('Shift')
  await hand.click([10, 5])
  expect(await hand.prompt()).toBe('JOIN  select objects (1 selected, Enter = done)')
  await hand.click([10, 0])
  await hand.page.keyboard.up('Shift')
  expect(await hand.prompt()).toBe('JOIN  select objects (0 selected, Enter = done)')
  await hand.press('Escape')
})

test('TRIM and EXTEND work between all other objects, and say when there is nothing to do', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 20, y: 0 }),
    entities.makeLine({ x: 5, y: -5 }, { x: 5, y: 5 }),
    entities.makeLine({ x: 15, y: -5 }, { x: 15, y: 5 }),
    entities.makeLine({ x: 0, y: 20 }, { x: 10, y: 20 }),
    entities.makeLine({ x: 30, y: 20 }, { x: 40, y: 20 }),
    entities.makeXline('RAY', { x: 50, y: 15 }, { x: 0, y: 1 })!,
  ])
  await hand.type('tr')
  await hand.click([5, 20])
  expect(await hand.toast()).toBe('No cutting edge crosses that object.')
  await hand.click([10, 0])
  expect((await hand.objects())[0]).toBe('LINE 0,0 5,0')
  await hand.type('ex')
  await hand.click([4, 0])
  expect((await hand.objects())[0]).toBe('LINE 0,0 15,0')
  await hand.click([1, 20])
  expect(await hand.toast()).toBe('Nothing to extend to.')
  await hand.click([39, 20])
  expect((await hand.objects())[4]).toBe('LINE 30,20 50,20')
  expect(await hand.steps()).toEqual(['Trim', 'Extend', 'Extend'])
  await hand.press('Enter')
  expect(await tool()).toBe('select')
})

test('notes about the drawing are no edges', async () => {
  await hand.draw(() => [
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeLine({ x: 40, y: -5 }, { x: 40, y: 5 }),
    entities.makeLeader([
      { x: 20, y: -5 },
      { x: 20, y: 5 },
    ]),
    Object.assign(entities.makeCircle({ x: 20, y: 0 }, 3), {
      xdata: { KELVANE_MARKUP: [[1000, 'uid=1']] },
    }),
  ])
  await hand.type('dal', '25,-5', '25,5', '30,0', 'ex')
  await hand.click([9, 0])
  expect((await hand.objects())[0]).toBe('LINE 0,0 40,0')
  await hand.press('Enter')
})

const corner = () => [
  entities.makeLine({ x: 0, y: 0 }, { x: 20, y: 0 }),
  entities.makeLine({ x: 0, y: 0 }, { x: 0, y: 20 }),
]

test('FILLET asks its radius in between, and refuses in words', async () => {
  await hand.draw(corner)
  await hand.type('f')
  await hand.click([10, 0])
  await hand.type('r', '-1')
  expect(await hand.toast()).toBe('Enter a value of 0 or more.')
  await hand.type('50')
  expect(await hand.prompt()).toBe('FILLET  select second object')
  await hand.click([10, 0])
  expect(await hand.toast()).toContain('Select a different object')
  await hand.click([0, 10])
  expect(await hand.toast()).toBe('FILLET: no fillet possible with this radius')
  await hand.type('r', '5')
  await hand.click([2, 0], [0, 2])
  expect(await hand.objects()).toEqual(['LINE 5,0 20,0', 'LINE 0,5 0,20', 'ARC 5,5 r5 180..270'])
  expect(await hand.steps()).toEqual(['FILLET'])
  expect(await tool()).toBe('select')
})

test('CHAMFER by distances and by an angle, one corner after the other', async () => {
  await hand.draw(corner)
  await hand.type('cha', 'd', '5', '', 't', 'm')
  expect(await hand.prompt()).toContain('(distances 5, 5, No trim, Multiple)')
  await hand.click([10, 0], [0, 10])
  await hand.type('t', 'a', '3', '90')
  expect(await hand.toast()).toBe('Enter an angle from 0 to 90.')
  await hand.type('45')
  await hand.click([10, 0], [0, 10])
  await hand.type('m', '')
  expect(await hand.objects()).toEqual([
    'LINE 3,0 20,0',
    'LINE 0,3 0,20',
    'LINE 5,0 0,5',
    'LINE 3,0 0,3',
  ])
})

test('FILLET rounds all corners of a polyline at once', async () => {
  await hand.draw(() => [
    entities.makeRect({ x: 0, y: 0 }, { x: 20, y: 10 }),
    entities.makeLine({ x: 0, y: 20 }, { x: 20, y: 20 }),
  ])
  await hand.type('f', 'r', '2', 'p')
  await hand.click([10, 20])
  expect(await hand.toast()).toBe('That is not a 2D polyline.')
  await hand.click([10, 0])
  expect(await hand.toast()).toBe('4 corner(s) filleted')
  await hand.undo()
  expect((await hand.objects())[0]).toBe('CLOSED 0,0 20,0 20,10 0,10')
})

test('the parameter dialog tells of valid values only, Enter confirms them, and it stays for others', async () => {
  const { page, addModule } = quillmere()
  await addModule('renderer/tools/modify/kit.ts', 'kit')
  await page.evaluate(`{
    globalThis.told = []
    kit.paramsDialog('Array', [
      ['rows', 'Rows', null, 'num'],
      ['angle', 'Angle', null, 'opt'],
      ['turn', 'Turn items', true, 'bool'],
    ], (values) => told.push(values)).then((answer) => { globalThis.answer = answer })
    void 0
  }`)
  await page.keyboard.type('x3')
  await page.keyboard.press('Enter')
  await expect.poll(() => hand.toast()).toBe('Rows: enter a number.')
  await page.keyboard.type('3')
  await page.keyboard.press('Enter')
  const expected = { rows: 3, angle: null, turn: true }
  expect(await page.evaluate('[told, answer]')).toEqual([[expected], expected])
})
