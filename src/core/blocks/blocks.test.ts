import { describe, expect, it } from 'vitest'
import { createDimension } from '../dimension/dimension.ts'
import { records } from '../dxf/records.ts'
import { tokenizeDxf } from '../dxf/tokens.ts'
import { explode } from '../geometry/explode.ts'
import { compose, dist, rotation, scaling } from '../geometry/matrix.ts'
import { transformEntity } from '../geometry/transform.ts'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import { makeInsert, makeLine, makeMText, makeText } from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import type { Entity, InsertEntity, TextEntity } from '../model/types.ts'
import {
  ATT_CONSTANT,
  ATT_INVISIBLE,
  blockContentView,
  buildAttribute,
  instantiate,
  makeAttdef,
  withAttribValues,
} from './attributes.ts'
import { attSync, syncAttribs } from './attSync.ts'
import { blockNameError, blocksWithAttdefs, insertableBlocks, makeBlock } from './blocks.ts'

const origin = { x: 0, y: 0 }
const tag = (name: string, flags = 0) => makeAttdef(origin, 2.5, name, { default: '-', flags })
const texts = (insert: Entity | undefined) =>
  (insert as InsertEntity).attribs?.map(({ text }) => text)

describe('an attribute record', () => {
  it.each([
    ['left on the baseline', [72, 0, 74, 0, 73, 5, 11, 8, 21, 9], { x: 1, y: 2 }],
    ['left in the middle', [72, 0, 74, 2, 11, 8, 21, 9], { x: 8, y: 9 }],
    ['left in the middle without a second point', [72, 0, 74, 2], { x: 1, y: 2 }],
    ['centred, as the text was built', [72, 1, 74, 0, 11, 8, 21, 9], { x: 5, y: 5 }],
  ] as [string, number[], object][])('stands %s', (_, groups, p) => {
    const lines = [0, 'ATTRIB', 10, 1, 20, 2, 2, 'ROOM', 70, 8, ...groups].join('\n')
    const tokens = tokenizeDxf(new TextEncoder().encode(`${lines}\n`))
    const built = makeText({ x: 5, y: 5 }, 1, 'Hall', { vAlign: 3 })
    const attribute = buildAttribute([...records(tokens, 0, tokens.count)][0], built)
    expect(attribute).toMatchObject({ p, text: 'Hall', attrib: { tag: 'ROOM', flags: 8 } })
    expect(attribute.vAlign).toBe(groups[3])
  })
})

it.each([
  ['  ', 'Enter a block name.'],
  ['x'.repeat(256), 'Block names are limited to 255 characters.'],
  ['a,b', 'Block names cannot contain < > / \\ " : ; ? * | , = `'],
  [' DOOR', 'A block named "Door" already exists.'],
  [` ${'x'.repeat(255)} `, null],
])('judges the name %j', (name, message) => {
  const doc = newDocument()
  addBlock(doc, 'Door')
  expect(blockNameError(doc, name)).toBe(message)
})

it('makes a block of entities and shows it in their place', () => {
  const line = makeLine({ x: 10, y: 10 }, { x: 11, y: 10 })
  const room = makeAttdef({ x: 10, y: 12 }, 2, 'room', { default: 'Hall' })
  const { block, insert } = makeBlock(newDocument(), ' B ', [line, room], { x: 10, y: 10 })
  expect(block).toMatchObject({ name: 'B', entities: [{ p1: origin }, { p: { x: 0, y: 2 } }] })
  expect(insert).toMatchObject({
    block: 'B',
    p: { x: 10, y: 10 },
    attribs: [{ p: { x: 10, y: 12 }, text: 'Hall', attrib: { tag: 'ROOM' } }],
  })
  expect(() => makeBlock(newDocument(), '', [], origin)).toThrow(
    expect.objectContaining({ code: 'BAD_NAME' }),
  )
})

it('keeps the dimensions in a block what they are', () => {
  const doc = newDocument()
  const [p1, p2, at] = [origin, { x: 10, y: 0 }, { x: 5, y: 5 }]
  const dimension = createDimension(doc, { kind: 'aligned', p1, p2, at })
  const { block } = makeBlock(doc, 'B', [dimension], { x: 4, y: 0 })
  expect(block.entities).toMatchObject([{ type: 'DIMENSION', def: { p2: { x: 6, y: 0 } } }])
})

it('gives an INSERT an attribute for each definition that is not constant', () => {
  const block = addBlock(newDocument(), 'B', { x: 1, y: 0 }, [tag('A', 15), tag('C', 13), tag('D')])
  const insert = instantiate(block, { x: 10, y: 0 }, { sx: 2, values: new Map([['D', 5]]) })
  expect([insert.sy, texts(insert)]).toEqual([2, ['-', '5']])
  expect(insert.attribs![0]).toMatchObject({ p: { x: 8, y: 0 }, height: 5, attrib: { flags: 9 } })
  const renamed = withAttribValues(insert, new Map([['C', 'new']]))
  expect([texts(renamed), texts(insert)]).toEqual([
    ['new', '5'],
    ['-', '5'],
  ])
  block.entities = [tag('A', ATT_CONSTANT)]
  expect(instantiate(block, origin)).not.toHaveProperty('attribs')
})

it('gives an INSERT the lines of a definition that has several, in its size', () => {
  const lines: Entity = {
    ...makeMText({ x: 1, y: 0 }, 2, 'NOTE', { attach: 5 }),
    attdef: { tag: 'NOTE', prompt: '', default: '\\H3;a\\Pb', flags: 0 },
  }
  const block = addBlock(newDocument(), 'B', origin, [lines])
  const insert = instantiate(block, origin, { sx: 2 })
  const attribute = { type: 'MTEXT', text: '\\H6;a\\Pb', height: 4, attach: 5, p: { x: 2, y: 0 } }
  expect(insert.attribs).toMatchObject([attribute])
  expect(explode(insert, { ...newDocument(), blocks: new Map([['B', block]]) })).toMatchObject([
    attribute,
  ])
  expect(syncAttribs(insert, block)).toBeNull()
  block.entities = [makeAttdef(origin, 2, 'NOTE')]
  const single = syncAttribs(insert, block)!
  expect(single.attribs).toMatchObject([{ type: 'TEXT', text: 'a b' }])
  block.entities = [lines]
  expect(syncAttribs(single, block)?.attribs).toMatchObject([{ type: 'MTEXT', text: 'a b' }])
})

it.each([
  [ATT_CONSTANT, '-'],
  [0, undefined],
  [ATT_CONSTANT | ATT_INVISIBLE, undefined],
])('shows a definition with the flags %i inside an INSERT as %j', (flags, text) => {
  expect((blockContentView(tag('A', flags)) as { text?: string } | null)?.text).toBe(text)
})

it('offers the blocks a person made, not those that a reference brought', () => {
  const doc = newDocument()
  addBlock(doc, 'PLAN|DOOR', origin, [tag('T')]).xrefDep = 'PLAN'
  for (const name of ['b', '*D1', 'A', '$MODEL_SPACE']) addBlock(doc, name, origin, [tag('T')])
  addBlock(doc, 'C')
  expect(insertableBlocks(doc)).toEqual(['A', 'b', 'C'])
  expect(blocksWithAttdefs(doc)).toEqual(['A', 'b'])
})

describe('synchronising attributes', () => {
  it('reaches every space and block but references, in one step that undo takes back', () => {
    const doc = newDocument()
    const layout = newLayout('L', 1)
    doc.layouts = [layout]
    const block = addBlock(doc, 'B', origin, [tag('OLD'), tag('GONE')])
    const insert = () => instantiate(block, origin, { values: new Map([['OLD', 'kept']]) })
    const outer = addBlock(doc, 'Outer', origin, [insert()])
    const reference = addBlock(doc, 'X', origin, [insert()])
    reference.xref = { path: 'x.dwg', flags: 4, overlay: false, status: 'loaded' }
    addEntity(doc, insert())
    addEntity(doc, insert(), layout.entities)
    block.entities = [tag('NEW'), tag('OLD')]
    const session = new Session(doc)
    expect(attSync(session, 'B')).toBe(3)
    const all = () => [doc, layout, doc.blocks.get('Outer')!, reference]
    const synced = ['-', 'kept']
    const before = ['kept', '-']
    expect(all().map((owner) => texts(owner.entities[0]))).toEqual([synced, synced, synced, before])
    expect([attSync(session, 'B'), session.undoStack.length]).toEqual([0, 1])
    session.undo()
    expect(all().map((owner) => texts(owner.entities[0]))).toEqual([before, before, before, before])
    expect(doc.blocks.get('Outer')).toBe(outer)
  })

  it('keeps both texts of a tag that occurs twice', () => {
    const doc = newDocument()
    const block = addBlock(doc, 'B', origin, [tag('X'), tag('X')])
    const insert = addEntity(doc, instantiate(block, origin))
    insert.attribs![0].text = 'a'
    insert.attribs![1].text = 'b'
    block.entities.push(tag('Y'))
    expect(attSync(new Session(doc), 'B')).toBe(1)
    expect(texts(doc.entities[0])).toEqual(['a', 'b', '-'])
  })

  it('leaves other INSERTs and the samples of a symbol schedule alone', () => {
    const doc = newDocument()
    addBlock(doc, 'B', origin, [tag('X')])
    addEntity(doc, makeInsert('b', origin))
    addEntity(doc, makeInsert('B', origin, { layer: 'Symbol-Schedule' }))
    expect([attSync(new Session(doc), 'B'), attSync(new Session(doc), 'none')]).toEqual([0, 0])
  })
})

it('places attributes where a text of the block would be, however the block is mirrored and turned', () => {
  const doc = newDocument()
  const at = { x: 5, y: 3 }
  const constant = makeAttdef(at, 2, 'a', { default: 'x', flags: ATT_CONSTANT })
  addBlock(doc, 'Flat').entities.push(constant, makeAttdef(at, 2, 'b', { default: 'x' }))
  const block = doc.blocks.get('Flat')!
  const mirror = compose(rotation(0.3), scaling(-1, 1))
  const placed = instantiate(block, origin, { sx: 1, sy: -1 })
  for (const insert of [placed, transformEntity(instantiate(block, origin), mirror)]) {
    const [text, attribute] = explode(insert, doc) as TextEntity[]
    const { p, hAlign, vAlign } = text
    expect(attribute).toMatchObject({ hAlign, vAlign })
    expect(dist(attribute.p, p)).toBeLessThan(1e-9)
    const turned = transformEntity(insert, rotation(6)) as InsertEntity
    expect(syncAttribs(transformEntity(turned, rotation(-6)) as InsertEntity, block)).toBeNull()
  }
})
