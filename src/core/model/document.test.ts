/*
 * Exercises the document's tables and entity list, the factories and copies of entities, and the
 * conversions of transparency and units. Tests that need a document make a new one, so ids start
 * at 1 in each. The shared `origin` stays unchanged because the factories copy the points they
 * get.
 */
import { describe, expect, it } from 'vitest'
import {
  addEntity,
  addLayer,
  addLinetype,
  alphaFromPercent,
  cloneEntity,
  copyEntity,
  getEntity,
  getLayer,
  mmPerUnit,
  newDocument,
  parseTransparency,
  percentFromAlpha,
  removeEntities,
} from './document.ts'
import { entityHead, makeLine, makeXline } from './entities.ts'
import type { EntityOf } from './types.ts'

const origin = { x: 0, y: 0 }
const line = (layer = '0') => makeLine(origin, { x: 1, y: 0 }, { layer })

describe('a document', () => {
  it('numbers entities once and keeps ids that were given', () => {
    const doc = newDocument()
    expect(addEntity(doc, line()).id).toBe(1)
    addEntity(doc, { ...line(), id: 57 })
    addEntity(doc, { ...line(), id: 3 })
    // Id 57 pushes `nextId` to 58; the later 3 lies below that and leaves it alone.
    expect([doc.entities.map((e) => e.id), doc.nextId]).toEqual([[1, 57, 3], 58])
  })

  it('tells layers apart by case, and linetypes not', () => {
    const doc = newDocument()
    addLayer(doc, { name: 'WALLS' })
    addEntity(doc, line('Walls'))
    expect([...doc.layers.keys()]).toEqual(['0', 'WALLS', 'Walls'])
    // The number 0 misses the string keys and is found on the second try, as '0'.
    expect(getLayer(doc, 0)?.name).toBe('0')
    expect(addLinetype(doc, { name: 'dashed' })).toBe(doc.linetypes.get('DASHED'))
  })

  it('removes entities in place and finds the others where they moved to', () => {
    const doc = newDocument()
    const list = doc.entities
    for (let i = 0; i < 40; i++) addEntity(doc, line())
    // Looking up every id before the removal would expose places remembered from the longer list.
    for (let id = 1; id <= 40; id++) expect(getEntity(doc, id)?.id).toBe(id)
    // The result follows list order, not the order asked for, and the unknown 99 is ignored.
    expect(removeEntities(doc, [2, 1, 99]).map((e) => e.id)).toEqual([1, 2])
    expect(doc.entities).toBe(list)
    for (let id = 1; id <= 40; id++) expect(getEntity(doc, id)?.id).toBe(id > 2 ? id : undefined)
  })

  it('clones deeply', () => {
    const doc = newDocument()
    const source = line()
    const copy = cloneEntity(source, doc)
    copy.p1.x = 9
    expect([source.p1.x, copy.id, doc.nextId, cloneEntity(source).id]).toEqual([0, 1, 2, 0])
  })

  it('shares the bytes of an embedded object between copies, whose picture hangs on them', () => {
    const ole = { ...entityHead('OLE2FRAME'), data: ['00'] } as EntityOf<'OLE2FRAME'>
    // `toBe` demands the same array, not an equal one.
    for (const copy of [copyEntity(ole), cloneEntity(ole)]) expect(copy.data).toBe(ole.data)
  })
})

it('makes no endless line without a direction', () => {
  expect(makeXline('RAY', origin, origin)).toBeNull()
  // An infinite length would turn the division into NaN.
  expect(makeXline('RAY', origin, { x: Infinity, y: 1 })).toBeNull()
  expect(makeXline('XLINE', origin, { x: 0, y: -5 })?.dir).toEqual({ x: 0, y: -1 })
})

// Opacity is rounded down: 12,5 leaves 87.5 percent of 255, 223.125, hence 223.
it.each([
  ['50%', { alpha: 127 }],
  [' 50 % ', { alpha: 127 }],
  ['12,5', { alpha: 223 }],
  ['ByBlock', { alpha: -2 }],
  ['BYLAYER', {}],
  ['91', null],
  ['-1', null],
  ['%', null],
  ['', null],
])('reads the transparency %j', (text, expected) => {
  expect(parseTransparency(text)).toEqual(expected)
})

it('keeps every whole percentage through its opacity byte', () => {
  // Rounding down loses less than one step of 100/255, about 0.39 percent, so rounding to the
  // nearest restores `t`.
  for (let t = 0; t <= 90; t++) expect(percentFromAlpha(alphaFromPercent(t))).toBe(t)
})

it('counts a drawing without known units as millimetres', () => {
  expect([0, 1, 99].map(mmPerUnit)).toEqual([1, 25.4, 1])
  // A US survey mile is 6336/3937 km.
  expect([21, 22, 23, 24].map((code) => mmPerUnit(code) * 3937)).toEqual(
    [1_200_000, 100_000, 3_600_000, 6_336_000_000].map((length) => expect.closeTo(length, 4)),
  )
})
