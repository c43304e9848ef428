import { expect, test } from 'vitest'
import { parseDxf } from '../../../src/core/dxf/read/readDxf.ts'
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

test('embedded objects that have no picture are told of, unless they have no size either', () => {
  const frame = (x: number, y: number) =>
    `0\nOLE2FRAME\n10\n0\n20\n${y}\n11\n${x}\n21\n0\n310\n00\n`
  const frames = frame(5, 3) + frame(0, 0) + frame(5, 0)
  const doc = parseDxf(`0\nSECTION\n2\nENTITIES\n${frames}0\nENDSEC\n0\nEOF\n`)
  expect(drain(openingNotesSteps(doc, [])).notes).toEqual([
    '1 OLE object shown as frames (no preview picture it can show).',
  ])
})
