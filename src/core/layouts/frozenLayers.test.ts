import { expect, test } from 'vitest'
import { addLayer, newDocument } from '../model/document.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import { docWithFrozen } from '../scene/draw/paperSheet.ts'
import { matchLayerNames, setVpFreeze, vpFrozen } from './frozenLayers.ts'
import { spaceDoc } from './spaces.ts'
import { makeViewport } from './viewports.ts'

function drawing(...names: string[]) {
  const doc = newDocument()
  for (const name of names) addLayer(doc, { name })
  return doc
}

test.each([
  ['a*', 'AXES apart a.c'],
  ['WALL?', 'Wall1'],
  ['*', '0 AXES apart Wall Wall1 WALL10 a.c'],
  ['wall,NOPE, ,a.c,X?', 'Wall a.c - NOPE'],
  ['*a*1*', 'Wall1 WALL10'],
])('"%s" names layers', (list, expected) => {
  const doc = drawing('AXES', 'apart', 'Wall', 'Wall1', 'WALL10', 'a.c')
  const { names, missing } = matchLayerNames(doc, list)
  expect([...names, ...missing.map((name) => `- ${name}`)].join(' ')).toBe(expected)
})

test('a layer is frozen in single windows, as a step of their layout', () => {
  const doc = drawing('WALL')
  doc.layouts = [newLayout('Plan', 1)]
  const sheet = spaceDoc(doc, doc.layouts[0])
  const session = new Session(doc)
  const corner = { x: 9, y: 9 }
  const [one, two] = [1, 2].map(() => makeViewport({ x: 0, y: 0 }, corner))
  one.frozen = ['wall']
  const before = one.frozen
  expect(setVpFreeze(session, [one, two], ['WALL'], true, sheet)).toBe(1)
  expect(setVpFreeze(session, [one, two], ['WALL'], true, sheet)).toBe(0)
  expect(setVpFreeze(session, [one, two], ['WALL'], false, sheet)).toBe(2)
  expect([one.frozen, two.frozen]).toEqual([[], []])
  expect([session.doc, session.undoStack.map((step) => step.doc)]).toEqual([doc, [sheet, sheet]])
  session.undo()
  expect(one.frozen).toBe(before)
  expect(two.frozen).toEqual(['WALL'])
})

test('a layer of a nested reference is frozen by the name that other programs give it', () => {
  const layer = 'Site|House|Walls'
  const doc = drawing(layer, 'Walls')
  const window = makeViewport({ x: 0, y: 0 }, { x: 9, y: 9 })
  window.frozen = ['HOUSE|Walls']
  const shown = docWithFrozen(doc, window.frozen)
  expect(Array.from(shown.layers.values(), ({ frozen }) => frozen)).toEqual([false, true, false])
  expect(['Walls', layer].map((name) => vpFrozen(window, name))).toEqual([false, true])
  setVpFreeze(new Session(doc), [window], [layer], false)
  expect(window.frozen).toEqual([])
})
