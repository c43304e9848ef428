import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../model/document.ts'
import { makeInsert, makeLine } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import type { InsertClip } from '../model/types.ts'
import { xclipInserts } from './clipInserts.ts'

test('clips change in one undo step, and only on INSERTs', () => {
  const doc = newDocument()
  const line = addEntity(doc, makeLine({ x: 0, y: 0 }, { x: 1, y: 0 }))
  const insert = addEntity(doc, makeInsert('A', { x: 0, y: 0 }))
  const session = new Session(doc)
  const clip: InsertClip = {
    pts: [
      { x: 0, y: -1 },
      { x: 2, y: 1 },
    ],
    enabled: true,
    inverted: false,
    showFrame: true,
  }
  expect(xclipInserts(session, [line.id], () => clip)).toBe(0)
  expect(xclipInserts(session, [line.id, insert.id], () => null)).toBe(0)
  expect(session.canUndo).toBe(false)
  expect(xclipInserts(session, [line.id, insert.id], () => clip)).toBe(1)
  expect(doc.entities[1]).toMatchObject({ clip })
  session.undo()
  expect(doc.entities[1]).toBe(insert)
})
