import { beforeEach, describe, expect, it } from 'vitest'
import { addLayer, addLinetype, newDocument } from './document.ts'
import {
  exportLas,
  frozenCurrent,
  getLayerState,
  importLayerStates,
  LS,
  layerStateFromTags,
  layerStateTags,
  parseLas,
  readLayerStates,
  renameLayerState,
  restoreLayerState,
  saveLayerState,
  stateMatches,
} from './layerStates.ts'
import { Session } from './session.ts'
import type { Document, Pair, RawPair } from './types.ts'

let doc: Document
let session: Session
const layer = (name: string) => doc.layers.get(name)!

beforeEach(() => {
  doc = newDocument()
  addLinetype(doc, { name: 'Dashed' })
  addLayer(doc, { name: 'A', linetype: 'DASHED', lineweight: 0.25, alpha: 127 })
  addLayer(doc, { name: 'B', color: { r: 255, g: 128, b: 0 }, frozen: true })
  addLayer(doc, { name: 'X|C', xrefDep: 'X' })
  session = new Session(doc)
})

describe('saving and restoring', () => {
  it('brings back every setting of every own layer, as one step each', () => {
    saveLayerState(session, 'Day', 'bright')
    expect(session.undoLabel).toBe('Save layer state Day')
    const before = structuredClone([...doc.layers.values()])
    Object.assign(layer('A'), { visible: false, locked: true, plot: false, linetype: 'CONTINUOUS' })
    Object.assign(layer('A'), { color: 3, lineweight: -3 })
    delete layer('A').alpha
    Object.assign(layer('B'), { frozen: false, color: 3, alpha: 20 })
    expect(stateMatches(doc, getLayerState(doc, 'DAY')!)).toBe(false)
    expect(restoreLayerState(session, 'day')).toBe(2)
    expect([...doc.layers.values()]).toEqual(before)
    expect(stateMatches(doc, getLayerState(doc, 'DAY')!)).toBe(true)
    session.undo()
    expect(layer('B')).toMatchObject({ frozen: false, color: 3, alpha: 20 })
    session.undo()
    expect(doc.layerStates).toBeUndefined()
  })

  it('keeps the current layer thawed, and says so', () => {
    layer('A').frozen = true
    saveLayerState(session, 'S')
    layer('A').frozen = layer('B').frozen = false
    expect(frozenCurrent(doc, 'S', { currentLayer: 'A' })).toBe('A')
    expect(frozenCurrent(doc, 'S', { currentLayer: 'A', mask: LS.on })).toBeNull()
    expect(restoreLayerState(session, 'S', { currentLayer: 'A' })).toBe(1)
    expect([layer('A').frozen, layer('B').frozen]).toEqual([false, true])
  })

  it('sets only what both masks allow, and turns off unknown layers when asked', () => {
    saveLayerState(session, 'S').mask = LS.color
    layer('A').visible = false
    const steps = session.undoStack.length
    expect(restoreLayerState(session, 'S', { mask: LS.on })).toBe(0)
    expect(session.undoStack.length).toBe(steps)
    addLayer(doc, { name: 'New' })
    expect(restoreLayerState(session, 'S', { mask: LS.on, offMissing: true })).toBe(1)
    expect([layer('New').visible, restoreLayerState(session, 'none')]).toEqual([false, -1])
  })

  it('leaves a linetype alone that the drawing lacks', () => {
    const state = saveLayerState(session, 'S')
    state.layers.get('A')!.linetype = 'HIDDEN'
    state.layers.get('B')!.linetype = 'dashed'
    restoreLayerState(session, 'S')
    expect([layer('A').linetype, layer('B').linetype]).toEqual(['DASHED', 'DASHED'])
  })

  it('tells states apart ignoring case', () => {
    saveLayerState(session, 'Day', 'bright')
    expect(saveLayerState(session, 'DAY')).toMatchObject({ name: 'Day', description: 'bright' })
    expect(session.undoLabel).toBe('Update layer state Day')
    const night = saveLayerState(session, 'Night')
    expect(renameLayerState(session, 'day', ' NIGHT ')).toBe(false)
    expect(renameLayerState(session, 'day', ' DAY ')).toBe(true)
    expect(getLayerState(doc, 'Day')?.name).toBe('DAY')
    expect(importLayerStates(session, [night])).toEqual([])
    expect(importLayerStates(session, [night], () => true)).toEqual(['Night'])
  })
})

describe('the records of a state', () => {
  it('hold colours, lineweights and transparency in their own ways', () => {
    const pairs = layerStateTags(saveLayerState(session, 'S'))
    const of = (name: string) => {
      const entry = pairs.slice(pairs.findIndex(([c, value]) => c === 8 && value === name) + 1)
      const end = entry.findIndex(([code]) => code === 8)
      return Object.fromEntries(end < 0 ? entry : entry.slice(0, end))
    }
    expect(of('A')).toMatchObject({ 90: 8, 62: 7, 370: 25, 6: 'DASHED', 440: 33554559 })
    expect(of('B')).toMatchObject({ 90: 10, 62: 30, 92: 16744448, 2: 'Color_30', 440: 0 })
  })

  it.each([
    [[[1, 'a']], { plotStyle: 'a' }],
    [
      [
        [1, 'a'],
        [1, 'b'],
      ],
      { plotStyle: undefined },
    ],
    [
      [
        [1, 'a'],
        [2, 'b'],
        [1, 'c'],
      ],
      { plotStyle: 'b' },
    ],
    [
      [
        [92, '255'],
        [62, '3'],
      ],
      { color: { r: 0, g: 0, b: 255 } },
    ],
    [[[62, '-3']], { color: 3 }],
    [[[90, '33']], { on: false, plot: false, flags: 32 }],
  ] as [Pair[], object][])('read %j', (pairs, expected) => {
    const entry = layerStateFromTags('S', [[8, 'A'], ...pairs]).layers.get('A')!
    expect({ plotStyle: undefined, ...entry }).toMatchObject(expected)
  })

  it('are found from the extension dictionary on', () => {
    const objects = new Map<string, RawPair[]>([
      [
        '1F',
        [
          [3, 'acad_layerstates'],
          [360, '020'],
        ],
      ],
      [
        '20',
        [
          [3, 'Day'],
          [350, '21'],
          [3, 'Lost'],
          [350, '99'],
        ],
      ],
      [
        '21',
        [
          [5, '21'],
          [100, 'AcDbXrecord'],
          [280, '1'],
          [91, '2047'],
          [8, 'A'],
        ],
      ],
    ])
    const states = readLayerStates('01f', (handle) => objects.get(handle))
    expect([...states!.keys()]).toEqual(['DAY'])
    expect(states!.get('DAY')).toMatchObject({ name: 'Day', mask: 2047 })
    expect(states!.get('DAY')!.extra).toBeUndefined()
    expect(readLayerStates('5', (handle) => objects.get(handle))).toBeNull()
  })
})

describe('a .las file', () => {
  it('reads back as it was written, line breaks becoming blanks', () => {
    const state = saveLayerState(session, 'Day', 'two\nlines')
    const text = exportLas([state])
    expect(text.startsWith('\uFEFF  0\r\nLAYERSTATEDICTIONARY\r\n')).toBe(true)
    const [read] = parseLas(text)
    expect(read.description).toBe('two lines')
    expect(layerStateTags({ ...read, description: state.description })).toEqual(
      layerStateTags(state),
    )
  })

  it.each(['', 'hello\nworld\n', '  0\r\nLAYERSTATE\r\n'])('is not %j', (text) => {
    expect(() => parseLas(text)).toThrow('This is not a layer states (.las) file.')
  })
})
