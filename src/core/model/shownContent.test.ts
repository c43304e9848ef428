import { expect, test } from 'vitest'
import { trimCommand } from '../edit/editCommands.ts'
import { findInDocument } from '../edit/findReplace.ts'
import { collect } from '../geometry/boundary/boundaryOutlines.ts'
import { Effort } from '../geometry/boundary/effort.ts'
import { docExtents } from '../geometry/extents.ts'
import { pickEntity, selectInBox, selectInTurnedBox } from '../pick/pick.ts'
import { findSnap } from '../pick/snaps.ts'
import { SpatialIndex } from '../pick/spatialIndex.ts'
import { docWithFrozen } from '../scene/draw/paperSheet.ts'
import { buildScene, visibleItems } from '../scene/scene.ts'
import { addBlock, addEntity, addLayer, newDocument } from './document.ts'
import { makeInsert, makeLine, makeMText, makeText } from './entities.ts'
import { Session } from './session.ts'

const at = (x: number, y: number) => ({ x, y })
const LINES = [0, 1, 10, 11, 20, 21, 30, 31, 40, 41]

/** A block of lines at these heights, brought by an INSERT on a layer. */
function drawing(layer: string) {
  const doc = newDocument()
  addLayer(doc, { name: 'ON' })
  addLayer(doc, { name: 'OFF', visible: false })
  addLayer(doc, { name: 'ICE', frozen: true })
  const line = (y: number, layer: string) => makeLine(at(0, y), at(10, y), { layer })
  const pair = [line(0, '0'), line(1, 'ON')]
  addBlock(doc, 'INNER', at(0, 0), pair)
  const inner = (y: number, layer: string) => makeInsert('INNER', at(0, y), { layer })
  const inners = [inner(10, '0'), inner(20, 'OFF'), inner(30, 'ON'), inner(40, 'ICE')]
  addBlock(doc, 'OUTER', at(0, 0), [...pair, ...inners])
  return { doc, insert: addEntity(doc, makeInsert('OUTER', at(0, 0), { layer })) }
}

test.each([
  ['ON', [0, 1, 10, 11, 21, 30, 31]],
  ['OFF', [1, 11, 21, 30, 31]],
  ['ICE', []],
])('of a block on the layer %s everything meets what is drawn', (layer, shown) => {
  const { doc, insert } = drawing(layer)
  const scene = buildScene(doc)
  const index = new SpatialIndex(doc)
  const near = (y: number) => ({ minx: 4, miny: y - 0.1, maxx: 6, maxy: y + 0.1 })
  const turned = (y: number) => ({ minx: y - 0.1, miny: -6, maxx: y + 0.1, maxy: -4 })
  const bounds = collect(doc, doc.entities, null, new Effort()).map(({ box }) => box.miny)
  const snap = { kinds: new Set(['near'] as const), budgetMs: 1e6 }
  const cuts = (y: number) => {
    const session = new Session(drawing(layer).doc)
    const { id } = addEntity(session.doc, makeLine(at(5, y - 0.4), at(5, y + 0.4)))
    const edges = index.sees(insert) ? [insert.id] : []
    return trimCommand(session, id, edges, at(5, y + 0.3)).done > 0
  }
  const answers: Record<string, (y: number) => unknown> = {
    drawn: (y) => visibleItems(scene, 4, y - 0.1, 6, y + 0.1).length,
    picked: (y) => pickEntity(index, at(5, y), 0.1),
    crossed: (y) => selectInBox(index, near(y), true).length,
    'crossed on a turned view': (y) =>
      selectInTurnedBox(index, turned(y), -Math.PI / 2, true).length,
    snapped: (y) => findSnap(index, at(5, y), 0.1, snap),
    bounding: (y) => bounds.includes(y),
    cutting: cuts,
  }
  for (const [how, answer] of Object.entries(answers)) {
    expect([how, LINES.filter(answer)]).toEqual([how, shown])
  }
  expect(docExtents(doc)).toEqual(scene.bbox)
  expect(index.sees(insert)).toBe(shown.length > 0)
})

test('a block that lies wholly on its own layer goes with it, and so does one frozen in a window', () => {
  const { doc, insert } = drawing('OFF')
  const index = new SpatialIndex(doc)
  const frozen = ['ON']
  index.frozenHere = () => frozen
  expect(index.sees(insert)).toBe(false)
  expect(buildScene(docWithFrozen(doc, frozen)).count).toBe(0)
  addBlock(doc, 'LOOP', at(0, 0), [makeLine(at(0, 0), at(1, 0)), makeInsert('LOOP', at(1, 1))])
  const loop = addEntity(doc, makeInsert('LOOP', at(0, 0), { layer: 'OFF' }))
  expect(new SpatialIndex(doc).sees(loop)).toBe(false)
  for (const make of [makeText, makeMText]) {
    const attdef = { tag: 'NO', prompt: '', default: '', flags: 0 }
    addBlock(doc, make.name, at(0, 0), [{ ...make(at(0, 0), 1, 'NO', { layer: 'ON' }), attdef }])
    const tag = addEntity(doc, makeInsert(make.name, at(0, 0), { layer: 'OFF' }))
    expect(new SpatialIndex(doc).sees(tag)).toBe(false)
  }
})

test('a block whose own layers hide all of it is hidden; one that is empty or missing is not', () => {
  const { doc } = drawing('ON')
  const line = (layer: string) => makeLine(at(0, 0), at(10, 0), { layer })
  addBlock(doc, 'CHAIR', at(0, 0), [line('OFF'), line('ICE')])
  addBlock(doc, 'TABLE', at(0, 0), [line('OFF'), makeInsert('CHAIR', at(0, 0))])
  addBlock(doc, 'EMPTY', at(0, 0), [])
  const inserts = ['CHAIR', 'TABLE', 'EMPTY', 'MISSING'].map((name) =>
    addEntity(doc, makeInsert(name, at(100, 100), { layer: 'ON' })),
  )
  const index = new SpatialIndex(doc)
  const seen = inserts.filter((insert) => index.sees(insert)).map(({ block }) => block)
  expect(seen).toEqual(['EMPTY', 'MISSING'])

  const labelled = (text: string) => {
    const label = { ...makeText(at(0, 0), 1, text), attrib: { tag: 'NO', flags: 0 } }
    return index.sees({ ...inserts[0], attribs: [label] })
  }
  expect(['A1', ''].map(labelled)).toEqual([true, false])
})

test('texts and attributes in blocks are found on their own layer, whatever that of their INSERT is', () => {
  const { doc, insert } = drawing('OFF')
  const text = (layer: string) => makeText(at(0, 0), 1, `on ${layer}`, { layer })
  Object.assign(insert, { attribs: ['0', 'ON'].map(text) })
  doc.blocks.get('INNER')!.entities.push(text('0'), text('ON'))
  const found = findInDocument(doc, 'on ').map(({ text, where, isOutOfReach }) => {
    const [, block] = /in block (\w+)/.exec(where) ?? []
    return [text, block, isOutOfReach]
  })
  const inner = [true, false, true, false, false, false, true, true]
  expect(found).toEqual([
    ['on 0', undefined, true],
    ['on ON', undefined, false],
    ...inner.map((isOutOfReach, i) => [i % 2 ? 'on ON' : 'on 0', 'INNER', isOutOfReach]),
  ])
})
