import { expect, test } from 'vitest'
import { newDocument } from '../model/document.ts'
import type { MLeaderEntity } from '../model/types.ts'
import { makeMLeader } from '../objects/mleader.ts'
import { framedMLeaderParts } from './mleaderFrame.ts'

const from = (x: number) =>
  makeMLeader({ x: 0, y: 0 }, { x, y: 5 }, 'A\\Plonger', { landingGap: 0 })

test.each<[string, number, MLeaderEntity['landings'], boolean]>([
  ['from the left', 10, { left: 6, right: 1 }, true],
  ['from the right', -10, { left: 1, right: 5 }, true],
  ['from the other side', 10, { left: 1, right: 6 }, false],
])('a leader %s runs on below the text where it underlines it', (_, x, landings, isUnderlined) => {
  const parts = framedMLeaderParts({ ...from(x), landings, textFrame: true }, newDocument())
  const lines = parts.flatMap((part) => (part.type === 'LWPOLYLINE' ? [part.vertices] : []))
  expect(lines).toHaveLength(isUnderlined ? 3 : 2)
  if (!isUnderlined) return
  const [leader, underline, [left, right]] = lines
  expect(underline[0]).toEqual(leader.at(-1))
  expect(underline[1].y).toBe(5)
  expect(underline[1].x).toBeCloseTo(x > 0 ? right.x : left.x)
})

test('a leader that underlines all lines leaves that to the text', () => {
  const parts = framedMLeaderParts({ ...from(10), landings: { left: 8, right: 1 } }, newDocument())
  expect(parts.at(-1)).toMatchObject({ type: 'MTEXT', text: '\\LA\\Plonger' })
})
