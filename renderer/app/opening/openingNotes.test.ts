import { expect, test } from 'vitest'
import { parseDxf } from '../../../src/core/dxf/read/readDxf.ts'
import { drain } from '../../../src/core/model/steps.ts'
import { openingNotesSteps } from './openingNotes.ts'

test('embedded objects that have no picture are told of, unless they have no size either', () => {
  const frame = (x: number, y: number) =>
    `0\nOLE2FRAME\n10\n0\n20\n${y}\n11\n${x}\n21\n0\n310\n00\n`
  const frames = frame(5, 3) + frame(0, 0) + frame(5, 0)
  const doc = parseDxf(`0\nSECTION\n2\nENTITIES\n${frames}0\nENDSEC\n0\nEOF\n`)
  expect(drain(openingNotesSteps(doc, [])).notes).toEqual([
    '1 OLE object shown as frames (no preview picture it can show).',
  ])
})
