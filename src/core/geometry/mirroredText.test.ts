import { expect, test } from 'vitest'
import { makeMText, makeText } from '../model/entities.ts'
import type { Matrix, MTextEntity, Point, TextEntity } from '../model/types.ts'
import { textCorners, textFrame } from '../text/metrics.ts'
import { apply, mirrorLine } from './matrix.ts'
import { transformEntity } from './transform.ts'

const at = (x: number, y: number): Point => ({ x, y })
const MIRRORS: [string, Matrix][] = [
  ['sideways', mirrorLine(at(9, 0), at(9, 1))],
  ['upside down', mirrorLine(at(0, 9), at(1, 9))],
  ['aslant', mirrorLine(at(0, 9), at(5, 2))],
]

/** The middle of its capitals: numbers in a circle stay in the middle of it. */
function middle(text: TextEntity): Point {
  const [a, , c] = textCorners({ ...textFrame(text), desc: 0 })
  return at((a.x + c.x) / 2, (a.y + c.y) / 2)
}

test.each(MIRRORS)('text mirrored %s lies where its box is mirrored to, and comes back', (_, m) => {
  const looks: Parameters<typeof makeText>[3][] = [{ hAlign: 4 }, { hAlign: 5, p2: at(9, 5) }]
  for (const vAlign of [0, 1, 2, 3]) {
    for (const hAlign of [0, 1, 2]) looks.push({ hAlign, vAlign, oblique: 15, rot: 20 })
  }
  for (const genFlags of [2, 4, 6]) looks.push({ genFlags, oblique: 15 })
  for (const look of looks) {
    const text = makeText(at(3, 4), 2, 'Hall', look)
    const mirrored = transformEntity(text, m) as TextEntity
    const [is, wanted] = [middle(mirrored), apply(m, middle(text))]
    expect([is.x, is.y], JSON.stringify(look)).toEqual([
      expect.closeTo(wanted.x, 9),
      expect.closeTo(wanted.y, 9),
    ])
    const { p, hAlign, vAlign } = transformEntity(mirrored, m) as TextEntity
    expect([p.x, p.y, hAlign, vAlign], JSON.stringify(look)).toEqual([
      expect.closeTo(3, 9),
      expect.closeTo(4, 9),
      text.hAlign,
      text.vAlign,
    ])
  }
})

test('formatted text hangs from the mirrored corner', () => {
  const corners = MIRRORS.map(([, m]) => {
    const mirrored = transformEntity(
      makeMText(at(3, 4), 2, 'Hall', { attach: 1 }),
      m,
    ) as MTextEntity
    return [mirrored.attach, (transformEntity(mirrored, m) as MTextEntity).attach]
  })
  expect(corners).toEqual([
    [3, 1],
    [7, 1],
    [3, 1],
  ])
})
