/*
 * Checks the autosave rules on plain values and an in-memory session, without writing a copy: when
 * one is due, its recovered name and the accepted intervals.
 */
import { expect, test } from 'vitest'
import { newDocument } from '../model/document.ts'
import { makeLine } from '../model/entities.ts'
import { Session } from '../model/session.ts'
import { autosaveMinutesFrom } from './interval.ts'
import { dueTabs, recoveredName, unsavedState } from './rules.ts'

const draw = (session: Session) =>
  session.transact('line', (tx) => tx.add(makeLine({ x: 0, y: 0 }, { x: 1, y: 0 })))

test('a drawing is due whenever its state is neither the saved nor the copied one', () => {
  const tab = {
    session: new Session(newDocument()),
    autosavedSig: null as string | null,
  }
  const isDue = () => dueTabs([tab], new Set()).length === 1
  expect(isDue()).toBe(false)
  draw(tab.session)
  draw(tab.session)
  expect(isDue()).toBe(true)
  tab.autosavedSig = unsavedState(tab)
  expect(isDue()).toBe(false)
  // Undo changes both the top step and the redo count. The next drawing empties the redo stack
  // again, as at the copy, so only a different `topStep` makes the tab due.
  tab.session.undo()
  expect(isDue()).toBe(true)
  draw(tab.session)
  expect(isDue()).toBe(true)
})

test.each([
  ['Plan A.dwg', 'Plan A (recovered).dxf'],
  ['C:\\d\\Plan A.DXF', 'Plan A (recovered).dxf'],
  ['notes.txt', 'notes.txt (recovered).dxf'],
  ['', 'Drawing (recovered).dxf'],
])('the copy of "%s" opens as "%s"', (name, recovered) => {
  expect(recoveredName(name)).toBe(recovered)
})

// 15 isn't offered and '5' is a string, so both give 10; 0 must survive as "off".
test('only an interval that is offered counts', () => {
  expect([0, 30, 15, '5', undefined].map(autosaveMinutesFrom)).toEqual([0, 30, 10, 10, 10])
})
