import { expect, test } from 'vitest'
import { newDocument } from '../model/document.ts'
import { entityHead, makeHatch, makeLine, makeRect, makeText } from '../model/entities.ts'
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

test('hatches stay on the picture that they were drawn on, though not on a logo within them', () => {
  const picture = (x: number, size: number): Entity => ({
    ...entityHead('IMAGE'),
    ...{ p: { x, y: 0 }, u: { x: 1, y: 0 }, v: { x: 0, y: 1 }, size: { x: size, y: size } },
    ...{ clip: { on: false, type: 1, pts: [] }, flags: 3, brightness: 50, contrast: 50, fade: 0 },
    ...{ def: null, path: 'plan.png' },
  })
  const hatch = (x: number, size: number) =>
    makeHatch([{ pts: makeRect({ x, y: 0 }, { x: x + size, y: size }).vertices, closed: true }])
  const frame = makeLine(origin, origin)
  const [plan, logo] = [picture(0, 100), picture(210, 10)]
  const [room, field] = [hatch(10, 20), hatch(200, 50)]
  const wall = makeLine(origin, origin)
  const session = new Session(newDocument())
  addEntities(session, [frame, plan, wall, logo, room, field])
  expect(hatchToBack(session)).toBe(2)
  expect(session.doc.entities).toEqual([field, frame, plan, room, wall, logo])
  expect(hatchToBack(session)).toBe(0)
})
