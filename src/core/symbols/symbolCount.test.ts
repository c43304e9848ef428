import { expect, test } from 'vitest'
import { transformEntity } from '../geometry/transform.ts'
import { addBlock, addEntity, addLayer, newDocument } from '../model/document.ts'
import { makeInsert, makeLine } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { Document, Entity, InsertEntity } from '../model/types.ts'
import { isSample } from './samples.ts'
import { placeSchedule, textHeightOnPlan } from './schedule.ts'
import { countHiddenSymbols, countSymbols, symcountCsv } from './symbolCount.ts'

const o = { x: 0, y: 0 }
const insert = (block: string, options = {}) => makeInsert(block, o, options)

/** Blocks by name with what they hold, and what stands in the model. */
function drawing(blocks: Record<string, Entity[]>, model: Entity[]): Document {
  const doc = newDocument()
  for (const [name, entities] of Object.entries(blocks)) addBlock(doc, name, o, entities)
  for (const entity of model) addEntity(doc, entity)
  return doc
}
const counts = (doc: Document, nested = true) =>
  countSymbols(doc, { nested }).rows.map(({ name, count }) => `${name} ${count}`)

test('what counts, and under which name', () => {
  const doc = drawing(
    { V10: [], V2: [], '*U1': [], '*U2': [], '*D1': [], HOUSE: [], 'HOUSE|V2': [], door: [] },
    [
      insert('V10', { rows: 3, cols: 4, layer: 'B' }),
      insert('v10', { rows: 0, layer: 'A' }),
      ...['V2', '*U1', '*U2', '*D1', 'HOUSE', 'HOUSE|V2', 'DOOR', 'Gone', 'GONE'].map((name) =>
        insert(name),
      ),
    ],
  )
  const block = (name: string) => doc.blocks.get(name)!
  block('*U1').effectiveName = 'v2'
  block('*U2').effectiveName = 'Valve'
  block('HOUSE').xref = { path: 'house.dxf', status: 'loaded' }
  block('HOUSE|V2').xrefDep = 'HOUSE'
  const { rows, total } = countSymbols(doc)
  expect(rows.map(({ name, count, block }) => [name, count, block])).toEqual([
    ['door', 1, 'door'],
    ['Gone', 2, 'Gone'],
    ['V2', 2, 'V2'],
    ['V10', 13, 'V10'],
    ['Valve', 1, '*U2'],
  ])
  expect(total).toBe(19)
  expect(symcountCsv(rows)).toContain('\r\nV10,13,A; B\r\n')
  expect(countSymbols(doc, { entities: [] })).toEqual({ rows: [], total: 0 })
})

test('the items of an array of another program count as if they stood alone', () => {
  // The array holds a nameless block for each item, which holds the chair.
  const row = Array.from({ length: 12 }, () => insert('*U1'))
  const blocks = { CHAIR: [insert('LEG')], LEG: [], '*U1': [insert('CHAIR')], '*U2': row }
  const doc = drawing(blocks, [insert('CHAIR'), insert('*U2'), insert('*U2')])
  expect([counts(doc, false), counts(doc)]).toEqual([['CHAIR 25'], ['CHAIR 25', 'LEG 25']])
})

test('of a dynamic block only the look that shows counts', () => {
  const looks = [insert('OAK'), { ...insert('ELM'), invisible: true }]
  const doc = drawing({ OAK: [], ELM: [], TREE: looks }, [insert('TREE'), insert('TREE')])
  expect(counts(doc)).toEqual(['OAK 2', 'TREE 2'])
})

test('tells how many of the symbols nobody sees', () => {
  const inner = [insert('V'), makeLine(o, { x: 1, y: 0 }, { layer: 'WALLS' })]
  const doc = drawing({ V: [], DOOR: inner }, [
    insert('DOOR'),
    insert('V', { layer: 'OFF', cols: 3 }),
    // Its wall shows, as it lies on a layer of its own.
    insert('DOOR', { layer: 'OFF' }),
    insert('DOOR', { layer: 'FROZEN' }),
  ])
  addLayer(doc, { name: 'OFF', visible: false })
  addLayer(doc, { name: 'FROZEN', frozen: true })
  expect(countHiddenSymbols(doc, doc.entities)).toBe(4)
  expect(countHiddenSymbols(doc, doc.entities, true)).toBe(5)
})

test('symbols inside symbols count as often as what holds them, cycles once along each way', () => {
  const twice = (name: string) => [insert(name), insert(name)]
  const doc = drawing({ A: twice('B'), B: [] }, [insert('A', { rows: 3 })])
  expect([counts(doc, false), counts(doc)]).toEqual([['A 3'], ['A 3', 'B 6']])
  expect(counts(drawing({ A: [insert('A')] }, [insert('A')]))).toEqual(['A 2'])
  // A leads to B and back; C is held by both and leads nowhere.
  const ring = { A: [insert('B'), insert('C')], B: [insert('a'), ...twice('C')], C: [] }
  expect(counts(drawing(ring, [insert('A')]))).toEqual(['A 2', 'B 1', 'C 3'])
})

test('neither deep nesting nor a tangle of cycles holds the window up', () => {
  const names = Array.from({ length: 40 }, (_, i) => `N${i}`)
  const deep = names.map((name, i) => [name, i ? [insert(`N${i - 1}`), insert(`N${i - 1}`)] : []])
  expect(counts(drawing(Object.fromEntries(deep), [insert('N39')]))[0]).toBe(`N0 ${2 ** 39}`)
  const tangle = names.map((name) => [name, names.map((inner) => insert(inner))])
  expect(
    countSymbols(drawing(Object.fromEntries(tangle), [insert('N0')]), { nested: true }).cut,
  ).toBe(true)
})

test.each([
  [6, 100, 0.25],
  [0, 1, 2.5],
  [1, 0, 0.0984252],
])('texts of a schedule in units %i at 1:%i are %d high', (units, scale, height) => {
  expect(textHeightOnPlan(units, scale)).toBeCloseTo(height, 7)
})

test('a schedule is a table with a picture in each symbol cell, and one step', () => {
  const hidden = { ...makeLine(o, { x: 9000, y: 9000 }), invisible: true }
  const doc = drawing({ DOOR: [makeLine({ x: 5, y: 5 }, { x: 105, y: 5 }), hidden] }, [
    insert('DOOR'),
    insert('GONE'),
  ])
  addLayer(doc, { name: 'Symbol-Schedule' })
  const session = new Session(doc)
  const { rows, total } = countSymbols(doc)
  const placed = placeSchedule(session, doc, rows, total, { x: 1000, y: 500 }, 10)
  expect(new Set(placed.map(({ layer }) => layer))).toEqual(new Set(['Symbol-Schedule']))
  expect(doc.layers.size).toBe(2)
  const texts = placed.flatMap((e) => (e.type === 'TEXT' ? e.text : []))
  expect(texts.join()).toBe('SYMBOL SCHEDULE,Symbol,Description,Qty,DOOR,1,GONE,1,Total,2')
  // Rows are 24 high: five of them, and the door in the middle of the third.
  const frame = placed[6]
  expect(frame).toMatchObject({ p1: { x: 1000, y: 500 }, p2: { x: 1000, y: 380 } })
  const pictures = placed.filter(({ type }) => type === 'INSERT')
  expect(pictures).toMatchObject([
    { sx: expect.closeTo(0.192), p: { y: expect.closeTo(440 - 5 * 0.192) } },
  ])
  // On another layer, turned and enlarged, they are samples still; one that was copied from there isn't.
  const turned = placed.map((e) => ({
    ...transformEntity(e, [0, 2, -2, 0, 7, 0]),
    layer: 'Legend',
  }))
  const [sample] = turned.filter(({ type }) => type === 'INSERT') as InsertEntity[]
  const copy = { ...sample, p: { x: 0, y: 0 } }
  expect([...turned, copy].filter(isSample)).toEqual([sample])
  session.undo()
  expect(doc.entities).toHaveLength(2)
})
