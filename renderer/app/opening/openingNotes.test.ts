import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../../../src/core/model/document.ts'
import { entityHead, makeRect, makeText } from '../../../src/core/model/entities.ts'
import { drain } from '../../../src/core/model/steps.ts'
import type { Entity } from '../../../src/core/model/types.ts'
import { openingNotesSteps } from './openingNotes.ts'

test('objects that their program saved as bare boxes are told, those with a look of their own are not', () => {
  const doc = newDocument()
  const [from, to] = [
    { x: 0, y: 0 },
    { x: 2, y: 1 },
  ]
  for (const label of [
    'AeccDbCogoPoint (AeccLand130)',
    'AecDbWall (AecArchBase80)',
    'Room 12 (west)',
  ]) {
    const parts = [makeText(from, 1, label), makeRect(from, to)]
    const head = entityHead('PROXY', { layer: '0' })
    addEntity(doc, { ...head, name: 'AECC_COGO_POINT', parts } as Entity)
  }
  expect(drain(openingNotesSteps(doc, [])).notes).toEqual([
    '2 objects of other programs shown as boxes (the file has no more of their look).',
  ])
})
