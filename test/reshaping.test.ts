import { expect, test } from 'vitest'
import { Drafter } from './harness/drafter.ts'
import { sharedQuillmere } from './harness/quillmere.ts'

const quillmere = sharedQuillmere()
const hand = new Drafter(quillmere)

const line = () => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 })]
const lineAndCircle = () => [
  entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
  entities.makeCircle({ x: 20, y: 0 }, 4),
]
const places = () =>
  hand.page.evaluate(() =>
    app.doc.entities.flatMap((e) =>
      e.type === 'POINT' || e.type === 'INSERT' ? [Number(e.p.x.toFixed(3))] : [],
    ),
  )

test('DIVIDE and MEASUREPOINTS place points and blocks, and say what they refuse', async () => {
  await hand.draw(line)
  await hand.type('div')
  await hand.click([5, 0])
  await hand.type('2.5')
  expect(await hand.toast()).toBe('DIVIDE: enter an integer between 2 and 32767.')
  await hand.type('5')
  expect(await places()).toEqual([2, 4, 6, 8])

  await hand.type('me')
  await hand.click([9.5, 0])
  await hand.type('3')
  expect((await places()).slice(4)).toEqual([7, 4, 1])

  await hand.page.evaluate(() => {
    const bolt = { name: 'Bolt', base: { x: 0, y: 0 }, entities: [] }
    app.session.transact('Before', (tx) => {
      tx.block('Bolt', bolt)
      tx.add(entities.makeInsert('Bolt', { x: 0, y: 20 }, { sx: 50, sy: 50 }))
    })
  })
  await hand.click([5, 0])
  await hand.type('div', 'b', 'nut')
  expect(await hand.toast()).toBe('DIVIDE: block "nut" not found.')
  await hand.type('bolt', '', '2')
  expect((await places()).slice(7)).toEqual([0, 5])
  expect(await hand.page.evaluate(() => app.doc.entities.at(-1))).toMatchObject({ sx: 1, sy: 1 })
  expect(await hand.steps()).toEqual(['Divide', 'Measure', 'Divide'])
})

test('what an undo takes away is asked for again', async () => {
  await hand.draw()
  await hand.type('l', '0,0', '10,0', '', 'all', 'pe')
  await hand.undo()
  expect(await hand.prompt()).toBe('PEDIT  select polyline or [Multiple]')
  await hand.press('Escape')
  await hand.type('l', '0,0', '10,0', '', 'all', 'al', '0,0')
  await hand.undo()
  expect(await hand.prompt()).toBe('ALIGN  specify first source point')
  await hand.undo()
  expect(await hand.prompt()).toBe('ALIGN  select objects (0 selected, Enter = done)')
  await hand.press('Escape')
})

test('DRAWORDER goes by reference objects, and is undone exactly', async () => {
  await hand.draw(() => [
    entities.makeText({ x: 0, y: 10 }, 2, 'A'),
    entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 0 }),
    entities.makeCircle({ x: 20, y: 0 }, 4),
  ])
  const before = await hand.objects()
  await hand.click([5, 0])
  await hand.type('dr', 'a')
  await hand.click([24, 0])
  await hand.press('Enter')
  expect(await hand.toast()).toBe('Draw order: 1 object(s) moved')
  expect(await hand.objects()).toEqual([before[0], before[2], before[1]])
  await hand.type('texttofront')
  expect(await hand.toast()).toBe('TEXTTOFRONT: 1 object(s) brought to front')
  await hand.type('texttofront', 'hatchtoback')
  expect(await hand.toast()).toBe('HATCHTOBACK: nothing to move')
  expect(await hand.steps()).toEqual(['Draw Order', 'Text to Front'])
  await hand.undo()
  await hand.undo()
  expect(await hand.objects()).toEqual(before)
})

test('ALIGN moves, turns and scales', async () => {
  await hand.draw(line)
  await hand.click([5, 0])
  await hand.type('al', '0,0', '10,0', '0,0', '10,2')
  await hand.press('Enter')
  expect(await hand.toast()).toBe('ALIGN: the source points coincide')
  await hand.click([5, 0])
  await hand.type('al', '0,0', '10,0', '1,0', '10,2', 'y')
  expect(await hand.objects()).toEqual(['LINE 10,0 10,20'])
  expect(await hand.steps()).toEqual(['Align'])
  await hand.undo()
  await hand.page.keyboard.press('F8')
  await hand.click([5, 0])
  await hand.type('al', '0,0', '20,0')
  await hand.click([10, 5])
  await hand.page.keyboard.press('F8')
  await hand.type('20,30', 'n')
  expect(await hand.objects()).toEqual(['LINE 20,0 24.472,8.944'])
})

test('BREAK, BREAKATPOINT, JOIN and REVERSE', async () => {
  await hand.draw(lineAndCircle)
  await hand.type('br')
  await hand.click([2, 0])
  await hand.type('f', '4,0', '@2,0')
  expect(await hand.objects()).toEqual(['LINE 0,0 4,0', 'CIRCLE 20,0 r4', 'LINE 6,0 10,0'])
  await hand.type('br')
  await hand.click([24, 0])
  await hand.type('@')
  expect(await hand.toast()).toBe('Break: a circle cannot be broken at a single point')
  await hand.click([2, 0], [8, 0])
  await hand.type('j')
  expect(await hand.toast()).toBe('2 objects joined into 1')
  await hand.click([5, 0])
  await hand.type('breakatpoint', '3,0', 'all', 'reverse')
  expect(await hand.toast()).toBe(
    '2 object(s) direction has been reversed; 1 could not be (lines, arcs, polylines and splines only).',
  )
  expect(await hand.objects()).toEqual(['LINE 3,0 0,0', 'CIRCLE 20,0 r4', 'LINE 10,0 3,0'])
  expect(await hand.steps()).toEqual(['Break', 'Join', 'Break', 'Reverse'])
})

test('BREAK cuts a sloped line where it is clicked, with ORTHO on too', async () => {
  await hand.draw(() => [entities.makeLine({ x: 0, y: 0 }, { x: 10, y: 10 })])
  await hand.page.keyboard.press('F8')
  await hand.type('br')
  await hand.click([3, 3], [6, 6])
  await hand.page.keyboard.press('F8')
  expect(await hand.objects()).toEqual(['LINE 0,0 3,3', 'LINE 6,6 10,10'])
})

test('LENGTHEN measures, changes one object after the other, and keeps its mode', async () => {
  await hand.draw(lineAndCircle)
  await hand.type('len')
  await hand.click([9, 0])
  expect(await hand.toast()).toBe('Current length: 10')
  await hand.type('de', '-20')
  await hand.click([9, 0])
  expect(await hand.toast()).toBe('Lengthen: the new length must be positive')
  await hand.type('de', '2')
  await hand.click([9, 0], [1, 0])
  await hand.type('', 'len')
  expect(await hand.prompt()).toContain('(delta 2)')
  await hand.type('dy')
  await hand.click([11, 0], [6, 3])
  expect((await hand.objects())[0]).toBe('LINE -2,0 6,0')
  await hand.type('')
})

test('STRETCH moves what its window holds, also on a turned view', async () => {
  await hand.draw(lineAndCircle)
  await hand.type('str')
  await hand.drag([-10, 20], [-5, 15])
  expect(await hand.toast()).toBe('No objects cross that window.')
  await hand.drag([8, -2], [12, 2])
  await hand.type('', '0,0', '@5,1')
  expect((await hand.objects())[0]).toBe('LINE 0,0 15,1')

  await hand.draw(() => [entities.makeLine({ x: 5, y: -2 }, { x: 20, y: -2 })])
  await hand.page.evaluate(() => app.vp.setRot(Math.PI / 4))
  await hand.type('str', '0,0', '10,0', '0,0', '0,-5')
  expect(await hand.objects()).toEqual(['LINE 5,-7 20,-2'])
  expect(await hand.steps()).toEqual(['Stretch'])
})

test('STRETCH measures dimensions anew, and tells what it leaves as it was', async () => {
  await hand.draw()
  await hand.type('rec', '0,0', '20,10', 'h', '10,5', 'dli', '0,0', '20,0', '10,-5', 'str')
  await hand.drag([25, 15], [15, -10])
  await hand.type('0,0', '@5,0')
  expect((await hand.objects())[0]).toBe('CLOSED 0,0 25,0 25,10 0,10')
  const measured = () =>
    hand.page.evaluate(() =>
      app.doc.entities.flatMap((e) => (e.type === 'DIMENSION' ? [e.dimText] : [])),
    )
  expect(await measured()).toEqual(['25'])
  expect(await hand.toast()).toMatch(/^Not stretched: 1 HATCH\./)
  await hand.undo()
  expect(await measured()).toEqual(['20'])

  await hand.page.evaluate(() =>
    app.session.transact('Lock', (tx) => {
      tx.layer('Sizes', { locked: true })
      for (const e of app.doc.entities)
        if (e.type === 'DIMENSION') tx.replace({ ...e, layer: 'Sizes' })
    }),
  )
  await hand.type('str')
  await hand.drag([25, 15], [15, -10])
  await hand.type('0,0', '@5,0')
  expect(await hand.toast()).toMatch(/^1 object\(s\) on locked layers stayed as they were\./)
})

const bend = () => [
  entities.makePolyline([
    { x: 0, y: 0 },
    { x: 10, y: 0 },
    { x: 10, y: 10 },
  ]),
  entities.makeLine({ x: 10, y: 10 }, { x: 0, y: 10 }),
  entities.makeCircle({ x: 30, y: 0 }, 4),
]

test('PEDIT shows each option at once, takes back its last, and leaves one step', async () => {
  await hand.draw(bend)
  await hand.type('pe')
  await hand.click([34, 0])
  expect(await hand.toast()).toBe('PEDIT: that object is not a polyline, line or arc.')
  await hand.click([5, 0])
  await hand.type('u')
  expect(await hand.toast()).toBe('PEDIT: nothing to undo.')
  await hand.type('j')
  await hand.click([5, 10])
  await hand.press('Enter')
  expect(await hand.toast()).toBe('1 segment(s) added to polyline')
  await hand.undo()
  expect(await hand.objects()).toHaveLength(3)
  await hand.redo()
  await hand.type('e', 'p')
  expect(await hand.toast()).toBe('PEDIT: already at the first vertex.')
  await hand.type('x', 'c', 'u', 'r')
  expect(await hand.objects()).toEqual(['OPEN 0,10 10,10 10,0 0,0', 'CIRCLE 30,0 r4'])
  expect(await hand.steps()).toEqual(['Pedit', 'Pedit'])
  await hand.press('Enter')
  expect(await hand.steps()).toEqual(['Pedit'])
  await hand.undo()
  expect(await hand.objects()).toHaveLength(3)
})

test('undo leads back from a join to picking the polyline, and undoes nothing drawn', async () => {
  await hand.draw(bend)
  await hand.type('pe')
  const asked = await hand.prompt()
  await hand.click([5, 0])
  await hand.type('j')
  await hand.click([5, 10])
  await hand.press('Enter')
  for (let steps = 0; steps < 2; steps++) await hand.undo()
  expect([await hand.prompt(), (await hand.objects()).length]).toEqual([asked, 3])
  await hand.press('Escape')
})

test('PEDIT edits several objects, lines as well once they are polylines', async () => {
  await hand.draw(bend)
  await hand.type('all', 'pe')
  expect(await hand.prompt()).toBe('PEDIT  Convert Lines and Arcs to polylines [Yes/No]? <Y>')
  await hand.type('', 'j', '-1')
  expect(await hand.toast()).toBe('Enter a distance of 0 or more.')
  await hand.type('0', 'c', '')
  expect(await hand.objects()).toEqual(['CLOSED 0,0 10,0 10,10 0,10', 'CIRCLE 30,0 r4'])
  expect(await hand.steps()).toEqual(['Pedit'])
})

test('an array fills its path, and refuses to make too much', async () => {
  await hand.draw(lineAndCircle)
  await hand.click([24, 0])
  await hand.type('arraypath')
  await hand.click([5, 0])
  await hand.type('3')
  expect(await hand.objects()).toEqual([
    'LINE 0,0 10,0',
    'CIRCLE 0,0 r4',
    'CIRCLE 5,0 r4',
    'CIRCLE 10,0 r4',
  ])
  await hand.click([5, 0])
  await hand.type('ar', '100001')
  expect(await hand.toast()).toBe('Array: too many items (at most 100000)')
  expect(await hand.steps()).toEqual(['Array'])

  await hand.draw(() => [
    entities.makePolyline(Array.from({ length: 5000 }, (_, x) => ({ x, y: x % 2 }))),
  ])
  await hand.type('all', 'ar', '1000')
  expect(await hand.toast()).toBe('Array: too many items with so many points (at most 800)')
})
