import { expect, test } from 'vitest'
import { parseDxf } from '../dxf/read/readDxf.ts'
import { writeDxf } from '../dxf/write/writeDxf.ts'
import { makeViewport } from '../layouts/viewports.ts'
import {
  addBlock,
  addEntity,
  addLayer,
  addLinetype,
  addTextStyle,
  newDocument,
} from '../model/document.ts'
import { makeInsert, makeLine, makeText } from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import type { Document } from '../model/types.ts'
import {
  attachXref,
  listXrefs,
  loadXref,
  matchContent,
  uniqueXrefName,
  unloadXref,
} from './records.ts'

const o = { x: 0, y: 0 }
const line = (layer = '0') => makeLine(o, { x: 1, y: 1 }, { layer })

/** A house with a door, which also holds an INSERT of a block it lacks. */
function house(): Document {
  const doc = newDocument()
  addLayer(doc, { name: 'Walls', color: 3, frozen: true })
  addBlock(doc, 'DOOR').entities.push(line('Walls'))
  for (const e of [line(), line('Walls'), makeInsert('DOOR', o), makeInsert('GONE', o)]) {
    addEntity(doc, e)
  }
  return doc
}

function site(): Document {
  const doc = newDocument()
  addBlock(doc, 'GONE').entities.push(line())
  addBlock(doc, 'House').xref = { path: 'house.dxf', status: 'pending' }
  addEntity(doc, makeInsert('House', o))
  return doc
}

test('loaded content has names of its own, and leaves with the reference', () => {
  const doc = site()
  const source = house()
  loadXref(doc, 'House', source, '/house.dxf')
  const block = loadXref(doc, 'House', source)
  expect(block.xref).toEqual({ path: 'house.dxf', status: 'loaded', resolved: '/house.dxf' })
  expect(block.entities.map((e) => (e.type === 'INSERT' ? e.block : e.layer))).toEqual([
    '0',
    'House|Walls',
    'House|DOOR',
    'House|GONE',
  ])
  expect([...doc.layers.keys()]).toEqual(['0', 'House|Walls'])
  expect(doc.layers.get('House|Walls')).toMatchObject({ color: 3, frozen: true, xrefDep: 'House' })
  expect([...doc.blocks.keys()]).toEqual(['GONE', 'House', 'House|DOOR'])
  expect(listXrefs(doc)).toMatchObject([{ name: 'House', status: 'Loaded', inserts: 1 }])

  expect(unloadXref(doc, 'House')).toBe(true)
  expect([doc.layers.size, doc.blocks.size, block.entities.length]).toEqual([1, 2, 0])
  expect(unloadXref(doc, 'GONE')).toBe(false)
  expect(() => loadXref(doc, 'GONE', source)).toThrow('"GONE" is not an external reference')
})

test('a layer of a reference is saved only when something of the drawing lies on it', () => {
  const doc = site()
  const source = house()
  addLayer(source, { name: 'Unused' })
  loadXref(doc, 'House', source)
  addEntity(doc, line('House|Walls'))
  const read = parseDxf(writeDxf(doc))
  expect([...read.layers.keys()]).toEqual(['0', 'House|Walls'])
  expect(read.layers.get('House|Walls')).toMatchObject({ color: 3, frozen: true })
  expect(read.blocks.get('House')).toMatchObject({ xref: { path: 'house.dxf' }, entities: [] })
})

test('a layer of a reference stays as the drawing shows it, through a reload and a save', () => {
  const look = { color: 8, frozen: false }
  const doc = site()
  const source = house()
  addLayer(source, { name: 'Doors', color: 4 })
  loadXref(doc, 'House', source)
  new Session(doc).transact('Thaw', (tx) => tx.layer('House|Walls', look))
  unloadXref(doc, 'House')
  addLayer(source, { name: 'Doors', color: 5 })
  for (const drawing of [doc, parseDxf(writeDxf(doc))]) {
    loadXref(drawing, 'House', source)
    const read = parseDxf(writeDxf(drawing))
    expect([...read.layers.keys()]).toEqual(['0'])
    loadXref(read, 'House', source)
    expect(read.layers.get('House|Walls')).toMatchObject({ ...look, xrefDep: 'House' })
    expect(read.layers.get('House|Doors')).toMatchObject({ color: 5 })
  }
  const followed = writeDxf(doc).replace(
    '9\r\n$HANDSEED',
    '9\r\n$VISRETAIN\r\n70\r\n0\r\n9\r\n$HANDSEED',
  )
  const following = parseDxf(followed)
  loadXref(following, 'House', source)
  expect(following.layers.get('House|Walls')).toMatchObject({ color: 3, frozen: true })
})

test('a layer of a nested reference is saved by the name that other programs give it', () => {
  const walls = (drawing: Document) => drawing.layers.get('Site|House|Walls')
  const open = (file: string) => {
    const inner = site()
    loadXref(inner, 'House', house())
    delete inner.blocks.get('House')!.xref
    const doc = parseDxf(file)
    loadXref(doc, 'Site', inner)
    return doc
  }
  const bare = newDocument()
  addBlock(bare, 'Site').xref = { path: 'site.dxf', status: 'pending' }
  const window = makeViewport(o, { x: 9, y: 9 })
  // The reference may have spelled it otherwise then.
  window.frozen = ['HOUSE|WALLS']
  bare.layouts = [{ ...newLayout('Sheet', 1), entities: [window] }]
  // Saved without the reference at hand, it keeps what is known of its layers.
  const file = writeDxf(parseDxf(writeDxf(bare)))
  const doc = open(file)
  const frozen = ({ layouts }: Document) =>
    layouts![0].entities.map((e) => (e.type === 'VIEWPORT' ? e.frozen : null))
  expect(frozen(doc)).toEqual([['HOUSE|WALLS']])
  new Session(doc).transact('Recolour', (tx) => tx.layer('Site|House|Walls', { color: 8 }))
  const saved = writeDxf(doc)
  expect(frozen(parseDxf(saved))).toEqual([['House|Walls']])
  expect(parseDxf(saved).referenceLayers?.get('HOUSE|WALLS')).toMatchObject({ color: 8 })
  expect(walls(open(saved))).toMatchObject({ color: 8 })
  const unloaded = open(saved)
  unloadXref(unloaded, 'Site')
  const kept = parseDxf(writeDxf(unloaded)).referenceLayers
  expect([...kept!.keys()]).toEqual(['HOUSE|WALLS'])

  // Two of that name: the record is not made that of either.
  const other = site()
  loadXref(other, 'House', house())
  delete other.blocks.get('House')!.xref
  addBlock(doc, 'Town').xref = { path: 'town.dxf', status: 'pending' }
  loadXref(doc, 'Town', other)
  const both = writeDxf(doc)
  expect(
    Array.from(parseDxf(both).referenceLayers!.values(), ({ name, color }) => [name, color]),
  ).toEqual([
    ['Site|House|Walls', 8],
    ['HOUSE|WALLS', 7],
    ['Town|House|Walls', 3],
  ])
  expect(both.match(/^House\|Walls\r?$/gim)).toHaveLength(1)
})

test('linetypes and text styles come with a reference, and are never saved', () => {
  const doc = site()
  addLinetype(doc, { name: 'DOTS', pattern: [0, -1] })
  const source = house()
  addLinetype(source, { name: 'HIDDEN', pattern: [3, -1] })
  addTextStyle(source, { name: 'STANDARD', font: 'Courier' })
  source.layers.get('Walls')!.linetype = 'HIDDEN'
  addEntity(source, { ...line(), linetype: 'HIDDEN' })
  addEntity(source, { ...line(), linetype: 'DOTS' })
  addEntity(source, makeText(o, 1, 'A', { style: 'GONE' }))
  const { entities } = loadXref(doc, 'House', source)
  const [dashed, dotted, text] = entities.slice(-3)
  expect([dashed.linetype, dotted.linetype]).toEqual(['HOUSE|HIDDEN', 'DOTS'])
  expect(doc.layers.get('House|Walls')).toMatchObject({ linetype: 'HOUSE|HIDDEN' })
  expect(doc.linetypes.get('HOUSE|HIDDEN')).toMatchObject({ pattern: [3, -1], xrefDep: 'House' })
  expect(text.type === 'TEXT' && doc.textStyles.get(text.style)?.font).toBe('Courier')

  new Session(doc).transact('Freeze', (tx) => tx.layer('House|Walls', { frozen: true }))
  const written = writeDxf(doc)
  expect(written).not.toMatch(/HIDDEN|Courier/)
  const read = parseDxf(written)
  loadXref(read, 'House', source)
  expect(read.layers.get('House|Walls')).toMatchObject({ linetype: 'HOUSE|HIDDEN', frozen: true })
  unloadXref(doc, 'House')
  expect([doc.linetypes.size, doc.textStyles.size]).toEqual([2, 1])
})

test('a frozen layer of a reference follows its file in all else', () => {
  const doc = site()
  const source = house()
  addLayer(source, { name: 'Doors', color: 4 })
  loadXref(doc, 'House', source)
  const session = new Session(doc)
  session.transact('Thaw', (tx) => tx.layer('House|Walls', { frozen: false }))
  addLayer(source, { name: 'Walls', color: 5, frozen: true })
  const window = makeViewport(o, { x: 9, y: 9 })
  window.frozen = ['House|Doors']
  doc.layouts = [{ ...newLayout('Sheet', 1), entities: [window] }]
  const read = parseDxf(writeDxf(doc))
  addLayer(source, { name: 'Doors', color: 6 })
  for (const drawing of [doc, read]) {
    loadXref(drawing, 'House', source)
    expect(drawing.layers.get('House|Walls')).toMatchObject({ color: 5, frozen: false })
    expect(drawing.layers.get('House|Doors')).toMatchObject({ color: 6 })
  }
  // What is undone while the file is newer, or while it isn't loaded, is undone all the same.
  session.undo()
  matchContent(doc)
  expect(doc.layers.get('House|Walls')).toMatchObject({ color: 5, frozen: true })
  session.redo()
  unloadXref(doc, 'House')
  session.undo()
  matchContent(doc)
  expect([...doc.layers.keys()]).toEqual(['0'])
  loadXref(doc, 'House', source)
  expect(doc.layers.get('House|Walls')).toMatchObject({ color: 5, frozen: true })
})

test('a layer that something of the drawing lies on stays with its dashes when the reference is unloaded', () => {
  const doc = site()
  const source = house()
  addLinetype(source, { name: 'HIDDEN', pattern: [3, -1] })
  addLinetype(source, { name: 'DOTS', pattern: [0, -1] })
  source.layers.get('Walls')!.linetype = 'HIDDEN'
  loadXref(doc, 'House', source)
  addEntity(doc, line('House|Walls'))
  unloadXref(doc, 'House')
  matchContent(doc)
  expect(doc.layers.get('House|Walls')).toMatchObject({ color: 3, linetype: 'HOUSE|HIDDEN' })
  expect([...doc.linetypes.keys()]).toEqual(['CONTINUOUS', 'HOUSE|HIDDEN'])
})

test('attaching is undone at once', () => {
  const doc = newDocument()
  const session = new Session(doc)
  session.transact('Attach', (tx) => {
    attachXref(tx, 'House', 'house.dxf', house())
    tx.add(makeInsert('House', o))
  })
  expect([doc.layers.size, doc.blocks.size]).toEqual([2, 2])
  expect(doc.blocks.get('House')?.entities).toHaveLength(4)
  session.undo()
  expect([doc.layers.size, doc.blocks.size, doc.entities.length]).toEqual([1, 0, 0])
})

test('a new reference gets a name that is free in any letter case', () => {
  const doc = newDocument()
  addBlock(doc, 'site plan_rev_2')
  const names = ['site plan;rev=2.dwg', 'C:\\a\\house.v2.dxf', '.dxf']
  expect(names.map((name) => uniqueXrefName(doc, name))).toEqual([
    'SITE PLAN_REV_2_2',
    'HOUSE.V2',
    'XREF',
  ])
})
