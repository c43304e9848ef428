import { expect, test } from 'vitest'
import { ATT_CONSTANT, ATT_INVISIBLE, instantiate, makeAttdef } from '../blocks/attributes.ts'
import { createDimension } from '../dimension/dimension.ts'
import { arrowLength } from '../dimension/drawnStyle.ts'
import { readDxf } from '../dxf/read/readDxf.ts'
import { dxfOf } from '../dxf/shorthand.ts'
import { writeDxf } from '../dxf/write/writeDxf.ts'
import { defaultDimStyle } from '../model/dimensionStyles.ts'
import { addLinetype, makeLayer, newDocument } from '../model/document.ts'
import {
  entityHead,
  makeCircle,
  makeInsert,
  makeLeader,
  makeLine,
  makePoint,
  makeText,
} from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { Entity, LeaderEntity } from '../model/types.ts'
import { imageFromTags } from '../objects/image.ts'
import { builtinSymbols } from './builtin.ts'
import { insertSymbol } from './insertSymbol.ts'
import { drawSymbolThumb, symbolPolylines } from './linework.ts'
import { symbolsFromDoc, symbolsFromDxf } from './reading.ts'
import { cleanSymbolName, type LibrarySymbol, symbolScale } from './symbol.ts'

const at = (x: number, y = 0) => ({ x, y })

function drawing(blocks: Record<string, Entity[]>, ...entities: Entity[]) {
  const doc = newDocument()
  for (const [name, content] of Object.entries(blocks)) {
    doc.blocks.set(name, { name, base: at(0), entities: content })
  }
  doc.entities.push(...entities)
  return doc
}

function builtin(name: string): LibrarySymbol {
  return builtinSymbols().find((symbol) => symbol.name === name) as LibrarySymbol
}

test.each([
  ['Elec_Power_Outlets_DoubleSocket-Outlet.dxf', 'Double Socket Outlet'],
  ['a/b\\Valve_Gate.DWG', 'Valve Gate'],
  ['__.dxf', 'Symbol'],
])('the file %s is called %s', (file, name) => {
  expect(cleanSymbolName(file)).toBe(name)
})

test('a symbol comes in its true size, a device in its size on the sheet', () => {
  const [metre, millimetre, unitless] = [6, 4, 0]
  const scaled = { drawingScale: 100 }
  expect(symbolScale(builtin('Return Grille'), metre, scaled)).toBe(0.001)
  expect(symbolScale(builtin('Smoke Detector'), metre, scaled)).toBe(0.1)
  expect(symbolScale(builtin('Smoke Detector'), millimetre, scaled)).toBe(100)
  expect(symbolScale(builtin('Smoke Detector'), unitless, { scale: 2 })).toBe(2)
})

test.each([
  ['drawn about the origin', at(-5, 0), at(5, 4), at(0, 0)],
  ['touching it', at(0, 0), at(10, 4), at(0, 0)],
  ['away from it', at(10, 10), at(20, 30), at(15, 20)],
])('a symbol %s has its base there', (_, from, to, base) => {
  const [symbol] = symbolsFromDoc(drawing({}, makeLine(from, to)))
  expect(symbol.base).toEqual(base)
})

test('the blocks of a library are symbols, but for those inside others', () => {
  const line = makeLine(at(0), at(1))
  const library = drawing({
    Gate: [makeInsert('HANDLE', at(0))],
    Handle: [line],
    '*U1': [line],
    Empty: [],
    Globe: [line],
  })
  const symbols = symbolsFromDoc(library)
  expect(symbols.map(({ name, blocks }) => [name, [...blocks.keys()]])).toEqual([
    ['Gate', ['Handle']],
    ['Globe', []],
  ])
})

test.each([
  ['Double_Tap.dxf', 'DOUBLE_TAP', '1', 1],
  // Under another name, or of another size, it proposes what was filled in.
  ['Mixer.dxf', 'Mixer', '7', 1],
  ['Double_Tap.dxf', 'Double Tap', '7', 25.4],
  ['Mixer.dxf', 'Mixer', '7', -1],
])('%s, a drawing of one block, is the symbol %s that asks for %s', (file, name, proposed, sx) => {
  const constant = makeAttdef(at(0), 1, 'NO', { default: 'No.', flags: ATT_CONSTANT })
  const number = makeAttdef(at(2), 1, 'NO', { default: '1' })
  const doc = drawing({ DOUBLE_TAP: [makeLine(at(0), at(1)), constant, number] })
  const placed = { sx, sy: Math.abs(sx), values: new Map([['NO', '7']]) }
  doc.entities.push(instantiate(doc.blocks.get('DOUBLE_TAP')!, at(50), placed))
  const [symbol] = symbolsFromDoc(doc, file)
  const session = new Session(newDocument())
  const { block, insert } = insertSymbol(session, symbol, at(7))
  expect(block).toBe(name)
  expect(insert.attribs).toMatchObject([{ text: proposed, height: placed.sy, p: at(7 + 2 * sx) }])
})

test('a symbol keeps a text whose definition is gone', () => {
  const doc = drawing({ TAP: [makeLine(at(0), at(1)), makeAttdef(at(2), 1, 'NO')] })
  const block = doc.blocks.get('TAP')!
  doc.entities.push(instantiate(block, at(50), { values: new Map([['NO', '7']]) }))
  block.entities.pop()
  const { insert } = insertSymbol(
    new Session(newDocument()),
    symbolsFromDoc(doc, 'Tap.dxf')[0],
    at(0),
  )
  expect(insert.attribs).toMatchObject([{ text: '7' }])
})

test.each([
  ['logo.png', '/jobs/school/plan.dxf', '../../library/titles/logo.png'],
  ['..\\logo.png', '/library/plan.dxf', './logo.png'],
  ['/office/logo.png', null, '/office/logo.png'],
])('the picture %s of a symbol is found from the drawing %s', (written, file, path) => {
  const def = { path: written, size: at(2, 2), pixel: at(1, 1), units: 0, loaded: 1 }
  const picture = { ...entityHead('IMAGE'), ...imageFromTags([], def) }
  const title = writeDxf(drawing({ Logo: [picture] }, picture, makeInsert('Logo', at(0))))
  const [symbol] = symbolsFromDxf(title, '/library/titles/Title.dxf')
  const doc = newDocument()
  for (const x of [0, 5]) insertSymbol(new Session(doc), symbol, at(x), { drawing: file })
  const pictures = [...doc.blocks.values()].map(({ entities }) => entities[0])
  expect(pictures).toMatchObject([1, 2].map(() => ({ path, def: { path } })))
})

test('a symbol taken out of its block looks as it did there, dimensions and all', () => {
  const hidden = makeAttdef(at(2), 1, 'NO', { flags: ATT_INVISIBLE })
  const edge = makeLine(at(0), at(1), { linetype: 'BYBLOCK', lineweight: -2 })
  const doc = drawing({ TAP: [edge, hidden] })
  const block = doc.blocks.get('TAP')!
  const width = createDimension(doc, { kind: 'aligned', p1: at(0), p2: at(1), at: at(0, 5) })
  block.entities.push(width)
  const look = { layer: 'Pipes', linetype: 'DASHED', lineweight: 0.5 }
  const insert = instantiate(block, at(50), look)
  insert.attribs![0].attrib!.flags = 0
  doc.entities = [insert]
  const [{ entities, blocks }] = symbolsFromDoc(doc, 'Mixer.dxf')
  expect(entities.map(({ type, layer }) => `${type} ${layer}`)).toEqual([
    'LINE Pipes',
    'DIMENSION Pipes',
    'TEXT Pipes',
  ])
  expect(entities[0]).toMatchObject(look)
  expect(entities[2]).toMatchObject({ attdef: { flags: 0 } })
  expect(blocks.size).toBe(1)
})

test('a stretched block that can only stay whole keeps the layer of its texts in a symbol', () => {
  const handle = makeInsert('HANDLE', at(0), { rot: 30 })
  const number = makeAttdef(at(2), 1, 'NO')
  const doc = drawing({ HANDLE: [makeLine(at(0), at(1))], TAP: [handle, number] })
  doc.entities = [instantiate(doc.blocks.get('TAP')!, at(50), { sx: 2, sy: 1, layer: 'Pipes' })]
  const [{ entities }] = symbolsFromDoc(doc, 'Mixer.dxf')
  expect(entities.map(({ type, layer }) => `${type} ${layer}`)).toEqual([
    'INSERT Pipes',
    'TEXT Pipes',
  ])
})

test('a symbol of texts and points only has no picture', () => {
  const [symbol] = symbolsFromDoc(drawing({}, makeText(at(0), 1, 'M'), makePoint(at(1))))
  const nothing = { clearRect() {} } as unknown as Parameters<typeof drawSymbolThumb>[0]
  expect(drawSymbolThumb(nothing, symbol, 64, 64)).toBe(false)
})

test('blocks that would multiply without end make a picture in no time', () => {
  const blocks: Record<string, Entity[]> = { level0: [makeCircle(at(0), 1)] }
  for (let level = 1; level <= 9; level++) {
    blocks[`level${level}`] = Array.from({ length: 10 }, (_, i) =>
      makeInsert(`level${level - 1}`, at(i), { cols: 1000, colSp: 1 }),
    )
  }
  blocks.level0.push(makeInsert('level9', at(0)))
  const started = process.cpuUsage()
  const [symbol] = symbolsFromDoc(drawing(blocks, makeInsert('level9', at(50, 50))))
  expect(symbol.base).toEqual(at(0, 0))
  expect(symbolPolylines(symbol).length).toBeLessThan(100_000)
  expect(process.cpuUsage(started).user).toBeLessThan(5_000_000)
})

test.each([
  ['', 'empty file'],
  ['no drawing', 'unreadable DXF ('],
  [writeDxf(newDocument()), 'no objects in the file'],
])('a file without a symbol says why (%#)', (content, reason) => {
  expect(() => symbolsFromDxf(content)).toThrow(
    expect.objectContaining({ code: 'BAD_SYMBOL', message: expect.stringContaining(reason) }),
  )
})

test('a symbol is defined once, beside another block of its name, also after the drawing was saved', () => {
  const file = drawing({ knob: [makeCircle(at(0), 1)] }, makeInsert('KNOB', at(0)))
  const [symbol] = symbolsFromDoc(file, 'Tap.dxf')
  const doc = drawing({ TAP: [makeLine(at(0), at(1))], Knob: [makeLine(at(0), at(2))] })
  const session = new Session(doc)
  for (const x of [1, 2]) expect(insertSymbol(session, symbol, at(x)).block).toBe('Tap (2)')
  insertSymbol(session, builtin('VAV Box'), at(3), { values: new Map([['TAG', 'V7']]) })
  expect([...doc.blocks.keys()]).toEqual(['TAP', 'Knob', 'knob (2)', 'Tap (2)', 'VAV Box'])
  expect(doc.blocks.get('Tap (2)')?.entities).toMatchObject([{ block: 'knob (2)' }])
  expect(doc.entities[2]).toMatchObject({ attribs: [{ text: 'V7' }] })

  const again = readDxf(new TextEncoder().encode(writeDxf(doc)))
  const known = [...again.blocks.keys()]
  const later = new Session(again)
  for (const each of [symbol, builtin('VAV Box')]) insertSymbol(later, each, at(0))
  expect([...again.blocks.keys()]).toEqual(known)
})

test('what nobody named in a symbol has no name among the blocks of the drawing', () => {
  const file = drawing(
    { '*U7': [makeCircle(at(0), 1)] },
    makeInsert('*U7', at(0)),
    makePoint(at(9)),
  )
  const [symbol] = symbolsFromDoc(file, 'Desk.dxf')
  const doc = drawing({ '*U1': [] })
  for (const x of [1, 2]) insertSymbol(new Session(doc), symbol, at(x))
  expect([...doc.blocks.keys()]).toEqual(['*U1', '*U2', 'Desk'])
})

test('a symbol is known again in a saved drawing, whatever the save changed about it', () => {
  const mask = 'WIPEOUT 11=10 22=10 13=1 23=1 280=1 290=0 71=1 14=-0.5 24=-0.5 14=0.5 24=0.5'
  const text = 'MTEXT 1=A 11=0.9902680687415704 21=0.13917310096006544'
  const curve = 'SPLINE 70=8 71=1 12=1 22=0 40=0 40=0 40=1 40=1 10=0 20=0 10=1 20=0'
  const line = 'LINE 370=33 10=0 20=0 11=1 21=0'
  const file = dxfOf(`SECTION 2=ENTITIES ${mask} ${text} ${curve} ${line} ENDSEC EOF`)
  const [symbol] = symbolsFromDxf(file, 'Socket.dxf')
  const doc = newDocument()
  insertSymbol(new Session(doc), symbol, at(0))
  const again = readDxf(new TextEncoder().encode(writeDxf(doc)))
  const placed = () => insertSymbol(new Session(again), symbol, at(0))
  expect(placed()).toMatchObject({ block: 'Socket', isRenamed: false })
  for (const entity of again.blocks.get('Socket')!.entities) {
    if (entity.type === 'MTEXT') entity.text = 'B'
  }
  expect(placed()).toMatchObject({ block: 'Socket (2)', isRenamed: true })
})

test('a symbol leaves out solids, which would be lost with the next save, and keeps what other objects show', () => {
  const proxy = (name: string, ...parts: Entity[]): Entity => ({
    ...entityHead('PROXY'),
    name,
    parts,
  })
  const solid = proxy('3DSOLID')
  const shown = proxy('AECC_PIPE', makeLine(at(0), at(9)))
  const [symbol] = symbolsFromDoc(
    drawing({ PART: [solid, shown] }, solid, makeInsert('PART', at(0))),
  )
  expect(symbol.entities.map(({ type }) => type)).toEqual(['INSERT'])
  expect(symbol.blocks.get('PART')?.entities).toMatchObject([{ type: 'LINE' }])
  expect(symbolsFromDoc(drawing({}, solid))).toEqual([])
  expect(symbolsFromDoc(drawing({ PART: [solid] }, makeInsert('PART', at(0))))).toEqual([])
})

test('a symbol brings its layers and linetypes, and leaves those of the drawing alone', () => {
  const file = drawing(
    {},
    makeLine(at(0), at(1), { layer: 'DUCT' }),
    makeLine(at(0), at(1), { layer: 'Wall' }),
  )
  addLinetype(file, { name: 'DASHED', pattern: [1, -1] })
  file.layers.set('DUCT', makeLayer({ name: 'DUCT', color: 1, linetype: 'DASHED' }))
  file.layers.set('Wall', makeLayer({ name: 'Wall', color: 1 }))
  const doc = newDocument()
  doc.layers.set('WALL', makeLayer({ name: 'WALL', color: 3 }))
  const session = new Session(doc)
  const { block } = insertSymbol(session, symbolsFromDoc(file)[0], at(0))
  expect([...doc.layers.values()].map(({ name, color }) => [name, color])).toEqual([
    ['0', 7],
    ['WALL', 3],
    ['DUCT', 1],
  ])
  expect(doc.linetypes.has('DASHED')).toBe(true)
  expect(doc.blocks.get(block)?.entities.map(({ layer }) => layer)).toEqual(['DUCT', 'WALL'])
  session.undo()
  expect([doc.layers.size, doc.blocks.size, doc.entities.length]).toEqual([2, 0, 0])
})

test('a leader keeps its arrowhead in a symbol, and its style suits the drawing', () => {
  const file = drawing({}, makeLeader([at(0), at(900)]), {
    ...makeLeader([at(0), at(900)]),
    style: 'Plan',
  })
  file.units = 4
  const styleOf = (name: string, DIMSCALE: number) => ({ ...defaultDimStyle(name), DIMSCALE })
  file.dimStyles = new Map(['Standard', 'Plan'].map((name) => [name, styleOf(name, 100)]))
  const [symbol] = symbolsFromDoc(file, 'Note.dxf')
  const doc = newDocument()
  doc.units = 6
  doc.dimStyles = new Map([['Standard', styleOf('Standard', 7)]])
  for (const x of [1, 2]) insertSymbol(new Session(doc), symbol, at(x), { scale: 0.001 })
  expect([...doc.blocks.keys()]).toEqual(['Note'])
  const arrows = doc.blocks.get('Note')!.entities.map((e) => arrowLength(doc, e as LeaderEntity))
  expect(arrows).toEqual([18, 250])
  expect([...doc.dimStyles].map(([, { DIMSCALE }]) => DIMSCALE)).toEqual([7, 0.1])
})

test('a multiline keeps its style in a symbol', () => {
  const mline = {
    styleH: '4F',
    styleName: 'WALL',
    scale: 1,
    just: 0,
    flags: 1,
    start: at(0),
    verts: [],
  }
  const file = drawing({}, { ...entityHead('MLINE'), ...mline })
  file.mlineStyles = new Map([['4F', { name: 'WALL', flags: 0, elements: [], tags: [] }]])
  const doc = newDocument()
  const { block } = insertSymbol(new Session(doc), symbolsFromDoc(file)[0], at(0))
  const [placed] = doc.blocks.get(block)?.entities ?? []
  expect(placed.type === 'MLINE' && doc.mlineStyles?.get(placed.styleH)?.name).toBe('WALL')
})

test('a symbol never goes into its own block', () => {
  const valve = builtin('Gate Valve')
  const doc = newDocument()
  insertSymbol(new Session(doc), valve, at(0))
  const edited = {
    ...doc,
    entities: [],
    blockEdit: { name: 'Gate Valve', base: at(0) },
    modelDoc: doc,
  }
  expect(insertSymbol(new Session(edited), valve, at(0)).block).toBe('Gate Valve (2)')
})
