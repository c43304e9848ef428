/*
 * Checks whether a change made in a session leaves the look of everything it does not name as it
 * was. Each row gives a transaction and the expected answer; the body runs it on a small drawing
 * and hands the reported change to keepsOthers.
 */
import { expect, test } from 'vitest'
import { newDocument } from '../../src/core/model/document.ts'
import { makeInsert, makeLine } from '../../src/core/model/entities.ts'
import { type ChangeInfo, Session, type Tx } from '../../src/core/model/session.ts'
import { keepsOthers } from './layerChanges.ts'

const origin = { x: 0, y: 0 }
const insertOf = (block: string) => makeInsert(block, origin)
const addDoor = (tx: Tx) => tx.block('Door', { name: 'Door', base: origin, entities: [] })

test.each<[string, (tx: Tx) => void, boolean]>([
  ['a locked layer', (tx) => tx.layer('Walls', { locked: true }), true],
  ['a layer of another colour', (tx) => tx.layer('Walls', { color: 1 }), false],
  [
    'a new block with its insert',
    (tx) => {
      addDoor(tx)
      tx.add(insertOf('Door'))
    },
    true,
  ],
  [
    'a block that an insert was waiting for',
    (tx) => tx.block('Lost', { name: 'Lost', base: origin, entities: [] }),
    false,
  ],
])('%s', (_what, change, keeps) => {
  const session = new Session(newDocument())
  session.transact('Before', (tx) => {
    tx.layer('Walls', {})
    tx.add(makeLine(origin, { x: 1, y: 0 }, { layer: 'Walls' }))
    // No block called Lost exists yet, so the last case, which adds it, alters the look of this
    // older insert.
    tx.add(insertOf('Lost'))
  })
  const told: ChangeInfo[] = []
  // Set after the first transaction, so that told[0] is the change under test.
  session.onChange = (info) => told.push(info)
  session.transact('Change', change)
  expect(keepsOthers(session, told[0])).toBe(keeps)
})
