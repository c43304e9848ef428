import { beforeEach, describe, expect, it } from 'vitest'
import { makeAttdef } from '../blocks/attributes.ts'
import {
  addBlock,
  addEntity,
  addLayer,
  addLinetype,
  addTextStyle,
  newDocument,
} from '../model/document.ts'
import {
  entityHead,
  makeCircle,
  makeInsert,
  makeLine,
  makeMText,
  makePolyline,
  makeText,
} from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import type { Document, Entity } from '../model/types.ts'
import { applyPurge, isZeroOrEmpty, KINDS, planPurge, purgeable } from './purge.ts'

const origin = { x: 0, y: 0 }
const line = (layer = '0', linetype = 'BYLAYER') =>
  makeLine(origin, { x: 1, y: 0 }, { layer, linetype })
let doc: Document
const plan = (options: Parameters<typeof planPurge>[1]) =>
  planPurge(doc, options).map(({ kind, name }) => `${kind}: ${name}`)

beforeEach(() => {
  doc = newDocument()
})

it('sets free what a purged item used, pass by pass', () => {
  addLinetype(doc, { name: 'DASHED' })
  addLayer(doc, { name: 'A', linetype: 'DASHED' })
  addLayer(doc, { name: 'Free' })
  addBlock(doc, 'B', origin, [line('a')])
  const all = ['Blocks: B', 'Layers: Free', 'Layers: A', 'Linetypes: DASHED']
  expect(plan({ nested: true })).toEqual(all)
  expect(plan({})).toEqual(all.slice(0, 2))
  expect(plan({ nested: true, pick: { Blocks: ['B', 'none'] } })).toEqual([all[0], all[2], all[3]])
})

it('keeps the text styles of letters along linetypes as long as these', () => {
  addTextStyle(doc, { name: 'Pipes' })
  const letters = { element: 0, isShape: false, isUpright: false, shape: 0, scale: 1, rotation: 0 }
  addLinetype(doc, { name: 'GAS', pattern: [1, -1] }).marks = [
    { ...letters, style: 'PIPES', offset: origin, text: 'GAS' },
  ]
  expect(plan({})).toEqual(['Linetypes: GAS'])
  expect(plan({ nested: true })).toEqual(['Linetypes: GAS', 'Text styles: PIPES'])
})

it('keeps a dynamic block as long as one of its shapes stands in the drawing', () => {
  addBlock(doc, 'DOOR')
  for (const name of ['*U1', '*U2']) addBlock(doc, name).effectiveName = 'DOOR'
  doc.entities = [makeInsert('*U1', origin)]
  expect(plan({ nested: true })).toEqual(['Blocks: *U2'])
  doc.entities = []
  expect(plan({ nested: true })).toEqual(['Blocks: *U1', 'Blocks: *U2', 'Blocks: DOOR'])
})

it('follows blocks that lie in each other thousands deep', () => {
  const depth = 8000
  for (let i = 0; i < depth; i++) {
    addBlock(doc, `B${i}`, origin, i ? [makeInsert(`B${i - 1}`, origin)] : [])
  }
  expect(plan({ nested: true })).toHaveLength(depth)
})

it('counts every way of using a name', () => {
  for (const name of ['Entity', 'Attribute', 'Frozen', 'b', 'A', 'C']) addLayer(doc, { name })
  for (const name of ['Note', 'Dim', 'Override', 'Text', 'Free']) addTextStyle(doc, { name })
  addLinetype(doc, { name: 'Element' })
  doc.mlineStyles = new Map([
    [
      '1',
      { name: 'M', flags: 0, elements: [{ offset: 0, color: 1, linetype: 'Element' }], tags: [] },
    ],
  ])
  doc.dimStyles = new Map([['Standard', { name: 'Standard', DIMTXSTY: 'Dim', DIMBLK: 'Arrow' }]])
  addBlock(doc, 'Arrow')
  addBlock(doc, 'Used')
  addBlock(doc, 'Free')
  addEntity(doc, line('entity'))
  const attribs = [makeText(origin, 1, 'x', { layer: 'Attribute', style: 'TEXT' })]
  addEntity(doc, { ...makeInsert('USED', origin), attribs })
  const layout = newLayout('L', 1)
  doc.layouts = [layout]
  layout.entities.push(
    { ...entityHead('VIEWPORT'), frozen: ['Frozen'] } as Entity,
    { ...entityHead('MLEADER'), textStyle: 'NOTE' } as Entity,
    { ...entityHead('DIMENSION'), dimOverrides: { DIMTXSTY: 'OVERRIDE' } } as unknown as Entity,
  )
  expect(purgeable(doc)).toEqual({
    Blocks: ['Free'],
    Layers: ['A', 'b', 'C'],
    Linetypes: [],
    'Text styles': ['FREE'],
    'Dimension styles': [],
  })
})

it('never offers what a drawing needs', () => {
  for (const name of ['Defpoints', 'Now', 'X|A']) addLayer(doc, { name })
  addLayer(doc, { name: 'Dependent', xrefDep: 'X' })
  addLinetype(doc, { name: 'Current' })
  for (const name of ['*Paper_Space3', '$MODEL_SPACE', 'X|B']) addBlock(doc, name)
  addBlock(doc, 'X').xref = { path: '', flags: 4, overlay: false, status: 'notfound' }
  doc.header = { dimStyles: ['Standard', 'Iso-25'], currentDimStyle: 'ISO-25' }
  const names = purgeable(doc, { currentLayer: 'now', currentLinetype: 'CURRENT' })
  expect(KINDS.flatMap((kind) => names[kind])).toEqual([])
})

it.each([
  [makeLine(origin, { x: 1e-13, y: 0 }), true],
  [makeLine(origin, { x: 1e-12, y: 0 }), false],
  [makePolyline([origin, origin]), true],
  [makeCircle(origin, 0), true],
  [makeText(origin, 1, ' \u00a0'), true],
  [makeText(origin, 1, '%%u'), false],
  [makeAttdef(origin, 1, ''), false],
  [makeMText(origin, 1, '{\\fArial;\\~}'), true],
] as [Entity, boolean][])('judges %o as empty: %s', (entity, expected) => {
  expect(isZeroOrEmpty(entity)).toBe(expected)
})

describe('applying', () => {
  it('takes a dimension style out of both of its lists, and undo puts it back', () => {
    doc.header = { dimStyles: ['Iso-25', 'Standard'], currentDimStyle: 'Standard' }
    doc.dimStyles = new Map([
      ['ISO-25', { name: 'ISO-25' }],
      ['Standard', { name: 'Standard' }],
    ])
    const session = new Session(doc)
    const items = planPurge(doc)
    expect(items).toEqual([{ kind: 'Dimension styles', name: 'Iso-25' }])
    expect(applyPurge(session, doc, items)).toEqual({ items: 1, geometry: 0 })
    expect([doc.header.dimStyles, doc.dimStyles.size]).toEqual([['Standard'], 1])
    session.undo()
    expect([doc.header.dimStyles?.[0], [...doc.dimStyles.keys()][0]]).toEqual(['Iso-25', 'ISO-25'])
  })

  it('cleans every list in place, so that later steps can be undone and redone', () => {
    const empty = makeLine(origin, origin)
    const block = addBlock(doc, 'B', origin, [empty, line()])
    addEntity(doc, makeCircle(origin, 0))
    addEntity(doc, line())
    const session = new Session(doc)
    expect(applyPurge(session, doc, [], { zeroLength: true })).toEqual({ items: 0, geometry: 2 })
    session.transact('Draw', (tx) => tx.add(line()))
    while (session.undo());
    expect([doc.entities.length, block.entities[0]]).toEqual([2, empty])
    while (session.redo());
    expect([doc.entities.map(({ id }) => id), block.entities.length]).toEqual([[2, 3], 1])
    applyPurge(session, doc, [], { zeroLength: true })
    expect(session.undoStack.length).toBe(2)
  })
})
