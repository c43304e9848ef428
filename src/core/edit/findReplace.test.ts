import { describe, expect, it } from 'vitest'
import { ATT_CONSTANT, ATT_INVISIBLE, instantiate, makeAttdef } from '../blocks/attributes.ts'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import { makeDimension, makeInsert, makeMText, makeText } from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import type { Document, Entity } from '../model/types.ts'
import { makeMLeader } from '../objects/mleader.ts'
import {
  BLOCK_HIT_CAP,
  findInDocument,
  replaceInDocument,
  resultAfterReplacing,
} from './findReplace.ts'
import { displayText, findInText, replaceInRaw, textTokens } from './textTokens.ts'

const origin = { x: 0, y: 0 }
const text = (content: string) => makeText(origin, 1, content)
const mtext = (content: string) => makeMText(origin, 1, content)

it.each([
  [true, '{\\fArial|b1;Hello} World', 'Hello World'],
  [true, '\\LNote: A; B', 'Note: A; B'],
  [true, 'a\\Pb\\~c\\\\d\\{e\\}f\\S1^ 2;g\\Sh', 'a\nb\u00a0c\\d{e}f1/2gh'],
  [true, '%%c50%%%u \\U+00D8%%065\\x', '\u00d850% \u00d8A'],
  [true, 'a\\M+1828Bb; \\M+4ABCD\\Xc;', 'a\uff4bb; '],
  [false, 'C:\\Temp\\{A}.dwg 5%', 'C:\\Temp\\{A}.dwg 5%'],
  [false, '%%c{%%u}\\M+1828B\\M+41234', '\u00d8{}\uff4b\\M+41234'],
])('shows (MTEXT: %s) %j', (isMText, raw, shown) => {
  expect(displayText(raw, { mtext: isMText })).toBe(shown)
  const tokens = textTokens(raw, { mtext: isMText })
  expect(tokens.map(({ out }) => out).join('')).toBe(shown)
  expect(tokens.map(({ rs, re }) => raw.slice(rs, re)).join('')).toBe(raw)
})

it('reads a long text of broken codes without delay', () => {
  const started = process.cpuUsage()
  displayText('\\S/'.repeat(200_000))
  displayText('\\f'.repeat(200_000))
  expect(process.cpuUsage(started).user).toBeLessThan(10_000_000)
})

it('finds whole words and either case', () => {
  const words = 'cat_1 cats cat-1 (CAT)'
  expect(findInText(words, 'cat', { wholeWord: true })).toEqual([
    [11, 14],
    [18, 21],
  ])
  expect(findInText(words, 'CAT', { matchCase: true })).toEqual([[18, 21]])
  expect(findInText('a.b', '.')).toEqual([[1, 2]])
  expect(findInText('\u00d850', '\u00f850')).toEqual([[0, 3]])
})

describe('replacing', () => {
  it.each([
    ['{\\fArial|b1;Hello} World', 'Hello World', 'Hi', '{\\fArial|b1;Hi}', 1],
    ['\\S1/2;', '1', '3', '3/2', 1],
    // Both matches lie in one code.
    ['\\S12/12;X', '12', '3', '3/3X', 2],
    ['a\\S1/2;b1', '1', '{\n', 'a\\{\\P/2b\\{\\P', 2],
    ['\\C1;a\\C2;b\\C3;c', 'bc', 'x', '\\C1;a\\C2;x\\C3;', 1],
    // A number without its ";" must not swallow the digits that follow now.
    ['{\\C1red}', 'red', '2nd', '{\\C1;2nd}', 1],
    ['aXbX', 'X', '', 'ab', 2],
  ])('in %j %j by %j', (raw, query, replacement, result, count) => {
    const replaced = replaceInRaw(raw, query, replacement, {}, { mtext: true })
    expect(replaced).toEqual({ text: result, count })
  })

  it('keeps single-line text on its line, and takes matches by number', () => {
    expect(replaceInRaw('%%c50', '\u00d850', 'D\n{', {})).toEqual({ text: 'D {', count: 1 })
    const only = new Set([1])
    expect(replaceInRaw('x x x', 'x', 'y', {}, { only })).toEqual({ text: 'x y x', count: 1 })
  })
})

describe('over a drawing', () => {
  function drawing(): Document {
    const doc = newDocument()
    const first = newLayout('One', 2)
    const second = newLayout('Two', 1)
    doc.layouts = [first, second]
    const block = addBlock(doc, 'Door', origin, [
      makeAttdef(origin, 1, 'TAG', { default: 'oak' }),
      makeAttdef(origin, 1, 'HID', { default: 'oak', flags: ATT_INVISIBLE }),
      makeAttdef(origin, 1, 'FIX', { default: 'oak', flags: ATT_CONSTANT }),
      { ...text('oak in another variant'), invisible: true },
    ])
    addBlock(doc, 'Outer', origin, [makeInsert('Door', origin), makeInsert('Outer', origin)])
    addEntity(doc, mtext('{oak} oak'))
    addEntity(doc, instantiate(block, origin))
    addEntity(doc, makeInsert('Outer', origin))
    addEntity(doc, { ...makeDimension('*D1'), text: '<> oak' })
    addEntity(doc, text('oak 1'), first.entities)
    addEntity(doc, makeMLeader(origin, origin, '{oak} 2'), second.entities)
    return doc
  }

  it('finds what it shows, space by space, and says where', () => {
    const results = findInDocument(drawing(), 'OAK')
    const found = results.map(({ id, place, where, editable }) => [id, place, where, editable])
    expect(found).toEqual([
      [1, 'Model', '', true],
      [1, 'Model', '', true],
      [2, 'Model', 'attribute TAG of block Door', true],
      [2, 'Model', 'in block Door', false],
      [3, 'Model', 'in block Door in block Outer', false],
      [4, 'Model', '', false],
      [6, 'Layout Two', '', true],
      [5, 'Layout One', '', true],
    ])
    expect(results[1]).toMatchObject({ start: 4, end: 7, index: 1, space: 'Model', layer: '0' })
  })

  it('replaces in every space in one step, also after the space shown has changed', () => {
    const doc = drawing()
    const session = new Session(doc)
    const layout = doc.layouts![0]
    expect(replaceInDocument(session, 'oak', 'elm')).toBe(5)
    const left = findInDocument(doc, 'oak').map(({ editable }) => editable)
    expect(left).toEqual([false, false, false])
    expect((layout.entities[0] as { text: string }).text).toBe('elm 1')
    session.doc = Object.create(doc, {
      modelDoc: { value: doc },
      entities: { value: layout.entities },
    })
    session.transact('Erase', (tx) => tx.remove([5]))
    session.undo()
    session.undo()
    expect((layout.entities[0] as { text: string }).text).toBe('oak 1')
  })

  it('replaces the results chosen, and nothing else', () => {
    const doc = drawing()
    const session = new Session(doc)
    const results = findInDocument(doc, 'oak')
    expect(replaceInDocument(session, 'oak', 'elm', {}, [results[1], results[3]])).toBe(1)
    expect((doc.entities[0] as { text: string }).text).toBe('{oak} elm')
    expect(replaceInDocument(session, 'oak', 'elm', {}, [results[2]])).toBe(1)
    expect(findInDocument(doc, 'elm').map(({ where }) => where)).toEqual(['', results[2].where])
    expect([replaceInDocument(session, '', 'x'), session.undoStack.length]).toEqual([0, 2])
  })

  it('goes on behind what was put in, though it holds the query', () => {
    const doc = newDocument()
    for (const content of ['PUMP, PUMP', 'PUMP']) addEntity(doc, text(content))
    const session = new Session(doc)
    const visited: number[] = []
    for (let at = 0; at >= 0 && visited.length < 9; ) {
      visited.push(at)
      const before = findInDocument(doc, 'PUMP')
      replaceInDocument(session, 'PUMP', 'PUMP-1', {}, [before[at]])
      at = resultAfterReplacing(before, at, findInDocument(doc, 'PUMP'))
    }
    expect(visited).toEqual([0, 1, 2])
    expect(doc.entities.map((entity) => (entity as { text: string }).text)).toEqual([
      'PUMP-1, PUMP-1',
      'PUMP-1',
    ])
  })

  it('replaces in the lines of an attribute, not in its codes', () => {
    const doc = newDocument()
    const attribute = { ...mtext('Pump\\Proom'), attrib: { tag: 'NOTE', flags: 0 } }
    addEntity(doc, { ...makeInsert('Door', origin), attribs: [attribute] })
    expect(findInDocument(doc, 'P').map(({ text }) => text)).toEqual(['Pump\nroom', 'Pump\nroom'])
    expect(replaceInDocument(new Session(doc), 'room', 'P')).toBe(1)
    expect(doc.entities).toMatchObject([{ attribs: [{ text: 'Pump\\PP' }] }])
  })

  it('leaves only what is locked, in attributes too', () => {
    const doc = newDocument()
    const zero = doc.layers.get('0')!
    doc.layers.set('Off', { ...zero, name: 'Off', visible: false })
    doc.layers.set('Locked', { ...zero, name: 'Locked', locked: true })
    const attribs = ['Off', 'Locked'].map((layer) => ({
      ...text('oak'),
      layer,
      attrib: { tag: layer, flags: 0 },
    }))
    for (const layer of ['Off', 'Locked'])
      addEntity(doc, { ...makeInsert('Door', origin), layer, attribs })
    expect(replaceInDocument(new Session(doc), 'oak', 'elm')).toBe(1)
    expect(findInDocument(doc, 'oak').map(({ isLocked }) => isLocked)).toEqual([true, true, true])
  })

  it('changes the tag that an attribute definition shows', () => {
    const doc = newDocument()
    addEntity(doc, makeAttdef(origin, 1, 'ROOM'))
    const session = new Session(doc)
    expect(replaceInDocument(session, 'room', ' WEST HALL')).toBe(1)
    expect(doc.entities[0]).toMatchObject({ text: 'WEST_HALL', attdef: { tag: 'WEST_HALL' } })
    expect(replaceInDocument(session, 'west_hall', ' ')).toBe(0)
  })

  it('searches nested blocks to a depth, and lists a limited number', () => {
    const doc = newDocument()
    const chain = (i: number): Entity[] => [text(`t${i}.`), makeInsert(`B${i + 1}`, origin)]
    for (let i = 0; i < 10; i++) addBlock(doc, `B${i}`, origin, chain(i))
    addEntity(doc, makeInsert('B0', origin))
    expect([findInDocument(doc, 't7.').length, findInDocument(doc, 't8.').length]).toEqual([1, 0])
    // Ten of each inside the next would be a hundred million texts.
    for (let i = 0; i < 8; i++) {
      addBlock(doc, `B${i}`, origin, [
        text('x'),
        ...Array(10).fill(makeInsert(`B${i + 1}`, origin)),
      ])
    }
    addEntity(doc, text('x'))
    const results = findInDocument(doc, 'x')
    expect([results.length, results.blockHitsCapped]).toEqual([BLOCK_HIT_CAP + 1, true])
  })
})
