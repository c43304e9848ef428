import { expect, test } from 'vitest'
import { newDocument } from '../model/document.ts'
import { makeHatch, makeLine, makeText } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { Entity } from '../model/types.ts'
import { type DrawOrderMode, drawOrder, hatchToBack, textToFront } from './drawOrder.ts'
import { addEntities } from './editCommands.ts'

const origin = { x: 0, y: 0 }

function drawing(): { session: Session; order: () => string } {
  const session = new Session(newDocument())
  addEntities(session, [
    makeLine(origin, origin),
    makeText(origin, 1, 'A'),
    makeLine(origin, origin),
    makeHatch([]),
    makeText(origin, 1, 'B'),
    makeLine(origin, origin),
  ])
  return { session, order: () => session.doc.entities.map(({ id }) => id).join('') }
}

test.each<[number[], DrawOrderMode, number[], string, number]>([
  [[1, 3], 'front', [], '245613', 2],
  [[5, 2], 'back', [], '251346', 2],
  [[1], 'above', [5, 2], '234516', 1],
  [[6], 'under', [5, 2], '162345', 1],
  [[1, 5], 'above', [5, 2], '234516', 1],
  [[6, 5], 'front', [], '123456', 0],
  [[1], 'above', [99], '123456', 0],
  [[99], 'front', [], '123456', 0],
])('%j %s %j', (ids, mode, references, expected, count) => {
  const { session, order } = drawing()
  expect(drawOrder(session, ids, mode, references)).toBe(count)
  expect(order()).toBe(expected)
  expect(session.undoStack).toHaveLength(count ? 2 : 1)
  if (!count) return
  session.undo()
  expect(order()).toBe('123456')
  session.redo()
  expect(order()).toBe(expected)
})

test('texts come forward, hatches go back', () => {
  const { session, order } = drawing()
  expect(textToFront(session)).toBe(2)
  expect(hatchToBack(session)).toBe(1)
  expect(order()).toBe('413625')
  expect(textToFront(session)).toBe(0)
})

test('hatches stay on a scanned plan that lies below all', () => {
  const session = new Session(newDocument())
  const scan = { ...makeLine(origin, origin), type: 'IMAGE' } as unknown as Entity
  addEntities(session, [scan, makeLine(origin, origin), makeHatch([])])
  expect(hatchToBack(session)).toBe(1)
  expect(session.doc.entities.map(({ type }) => type)).toEqual(['IMAGE', 'HATCH', 'LINE'])
})
