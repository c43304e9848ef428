import { expect, test } from 'vitest'
import { newDocument } from '../../model/document.ts'
import type { ResolvedStyle } from '../sceneItems.ts'
import { dashFor } from './strokeLook.ts'

test.each([
  ['a dot', [10, -2, 0, -2], [20, 4, 1, 4]],
  ['letters between two gaps', [10, -2, -6], [20, 16]],
  ['a pattern too small to see', [0.5, -0.5], []],
])('the dashes of a linetype with %s', (_name, pattern, dashes) => {
  const doc = newDocument()
  doc.linetypes.set('GAS', { name: 'GAS', description: '', pattern })
  expect(dashFor(doc, { lt: 'Gas', lts: 1 } as ResolvedStyle, 2)).toEqual(dashes)
})
