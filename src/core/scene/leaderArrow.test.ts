import { expect, test } from 'vitest'
import { bboxOf } from '../geometry/bounds.ts'
import { defaultDimStyle } from '../model/dimensionStyles.ts'
import { newDocument } from '../model/document.ts'
import { makeLeader } from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import type { Document, LeaderEntity } from '../model/types.ts'
import { leaderArrow } from './leaderArrow.ts'

function drawing(): Document {
  const doc = newDocument()
  doc.dimStyles = new Map([['Site', { ...defaultDimStyle('Site'), DIMASZ: 3, DIMSCALE: 2 }]])
  doc.header.dimScale = 5
  return doc
}
const sheet = (): Document => ({ ...drawing(), layout: newLayout('Sheet', 1) })

test.each<[what: string, doc: Document, own: Partial<LeaderEntity>, length: number | null]>([
  ['the size of its style', drawing(), {}, 6],
  ['a size of its own', drawing(), { dimOverrides: { DIMASZ: 4 } }, 8],
  ['the scale of the drawing', drawing(), { dimOverrides: { DIMSCALE: 0 } }, 15],
  ['its size on a sheet', sheet(), { dimOverrides: { DIMSCALE: 0 } }, 3],
  ['the size of the usual style', drawing(), { style: undefined }, 0.18],
  ['no arrowhead where it is too long', drawing(), { dimOverrides: { DIMASZ: 21 } }, null],
  ['no arrowhead when it has none', drawing(), { arrow: false }, null],
  ['the shape of its style', drawing(), { dimOverrides: { DIMLDRBLK: '_None' } }, null],
])('a leader has %s', (_, doc, own, length) => {
  const points = [0, 40, 60].map((x) => ({ x, y: 0 }))
  const [arrow] = leaderArrow({ ...makeLeader(points), style: 'Site', ...own }, doc)
  const box = arrow && bboxOf(arrow, doc)
  expect(box ? [box.minx, box.maxx] : null).toEqual(length && [0, length])
})
