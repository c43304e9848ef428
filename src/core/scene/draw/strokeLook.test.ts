import { expect, test } from 'vitest'
import { newDocument } from '../../model/document.ts'
import type { LinetypeMark } from '../../model/types.ts'
import type { ResolvedStyle } from '../sceneItems.ts'
import { dashFor } from './strokeLook.ts'

test.each([
  ['a dot', [10, -2, 0, -2], [20, 4, 1, 4]],
  ['letters between two gaps', [10, -2, -6], [20, 16]],
  ['shapes on an unbroken line', [2, 2], []],
  ['a shape in a gap between unlike dashes', [2, -1, -1, 8], [20, 4]],
  ['a dot at the end of a dash', [-2, 4, 0], [8, 4]],
  ['nothing but dots', [0, -2, 0], [1, 4]],
  ['nothing but a gap', [-2], []],
  ['nothing but shapes between gaps', [0.001, -1, -2, -1], []],
  ['nothing but a shape in a gap', [0.001, -4], [], [{ element: 1 } as LinetypeMark]],
  ['a pattern too small to see', [0.5, -0.5], []],
])('the dashes of a linetype with %s', (_name, pattern, dashes, marks?: LinetypeMark[]) => {
  const doc = newDocument()
  doc.linetypes.set('GAS', { name: 'GAS', description: '', pattern, marks })
  expect(dashFor(doc, { lt: 'Gas', lts: 1 } as ResolvedStyle, 2)).toEqual(dashes)
})
