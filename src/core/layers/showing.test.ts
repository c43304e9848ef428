import { expect, test } from 'vitest'
import { addEntity, addLayer, newDocument } from '../model/document.ts'
import { makeInsert, makePoint } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import { layFreeze, layIsolate, layOn, layThaw, layUnisolate } from './showing.ts'

function drawing() {
  const doc = newDocument()
  addLayer(doc, { name: 'WALLS', visible: false, frozen: true })
  addLayer(doc, { name: 'DOORS' })
  addLayer(doc, { name: 'OLD', visible: false, frozen: true })
  const wall = addEntity(doc, makePoint({ x: 0, y: 0 }, { layer: 'WALLS' }))
  // A file may spell the layer of an object in another case.
  wall.layer = 'walls'
  const shown = () =>
    [...doc.layers.values()].map(
      ({ name, visible, frozen }) => `${name} ${visible ? 'on' : 'off'}${frozen ? ' frozen' : ''}`,
    )
  return { doc, wall, shown, session: new Session(doc) }
}

test('isolating leaves only the layers of the objects on, and is taken back but for thawing', () => {
  const { session, shown, wall, doc } = drawing()
  const saved = layIsolate(session, [wall.id, 999])
  expect(shown()).toEqual(['0 off', 'WALLS on', 'DOORS off', 'OLD off frozen'])
  addLayer(doc, { name: 'NEW' })
  expect(layUnisolate(session, saved)).toBe(true)
  expect(shown()).toEqual(['0 on', 'WALLS off', 'DOORS on', 'OLD off frozen', 'NEW on'])
  session.undo()
  session.undo()
  expect(shown().slice(0, 4)).toEqual(['0 on', 'WALLS off frozen', 'DOORS on', 'OLD off frozen'])
  expect([layIsolate(session, [999]), layUnisolate(session, null)]).toEqual([null, false])
})

test('isolating a block leaves it to be seen', () => {
  const { doc, session, shown } = drawing()
  const base = { x: 0, y: 0 }
  const leaf = makePoint(base, { layer: 'DOORS' })
  doc.blocks.set('LEAF', { name: 'LEAF', base, entities: [leaf] })
  doc.blocks.set('DOOR', { name: 'DOOR', base, entities: [makeInsert('LEAF', base)] })
  layIsolate(session, [addEntity(doc, makeInsert('DOOR', base, { layer: 'WALLS' })).id])
  expect(shown()).toEqual(['0 off', 'WALLS on', 'DOORS on', 'OLD off frozen'])
})

test('what changes nothing is no step, and still answers', () => {
  const { session, wall } = drawing()
  expect(layFreeze(session, [wall.id])).toEqual(['WALLS'])
  expect(session.canUndo).toBe(false)
  expect([layOn(session), layThaw(session), layOn(session), layThaw(session)]).toEqual([2, 2, 0, 0])
  expect(session.undoStack.map(({ label }) => label)).toEqual(['Layers on', 'Thaw all layers'])
})
