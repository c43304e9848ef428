/*
 * Takes multilines through their tag readers and writer, then through the geometry that splits
 * them into parts, breaks their lines and transforms them. Every case starts from one builder: a
 * path 30 units long with two parallel lines, where the case gives the first line's values at the
 * starting vertex.
 */
import { expect, test } from 'vitest'
import {
  type MLineFields,
  mlineElementPaths,
  mlineParts,
  transformMline,
} from '../geometry/parts/mlines.ts'
import type { RawPair } from '../model/types.ts'
import { mlineFromTags, mlineStyleFromTags, mlineStyleLike, mlineTags } from './mline.ts'

/**
 * One empty fill list goes with each line, because the reader makes one per 75 group and the round
 * trip compares them.
 */
const vertex = (x: number, params: number[][]) => ({
  p: { x, y: 0 },
  dir: { x: 1, y: 0 },
  miter: { x: 0, y: 1 },
  params,
  fills: params.map(() => []),
})

const mline = (first: number[], flags = 1): MLineFields => ({
  styleH: '1F',
  styleName: 'Wall',
  scale: 1,
  just: 0,
  flags,
  start: { x: 0, y: 0 },
  verts: [
    vertex(0, [first, [-0.5, 0]]),
    vertex(30, [
      [0.5, 0],
      [-0.5, 0],
    ]),
  ],
})

const raw = (pairs: readonly (readonly [number, string | number])[]): RawPair[] =>
  pairs.map(([code, value]) => [code, String(value)])

test('a style made from a closed multiline has its lines as far apart as they run beside the corner', () => {
  // The corner's direction and miter cross at 0.7071, so √2 * 0.7071 / 2 gives 0.5.
  const closed = mline([Math.SQRT2, 0], 2)
  closed.verts[0].miter = { x: Math.SQRT1_2, y: Math.SQRT1_2 }
  const [{ offset }] = mlineStyleLike({ ...closed, scale: 2 }).elements
  expect(offset).toBeCloseTo(0.5)
})

test('a record reads back as written, and takes only as many values as announced', () => {
  const original = mline([0.5, 0, 5])
  expect(mlineFromTags(raw(mlineTags(original, '1F', 'Wall')))).toEqual(original)
  // The 9 comes before any count, the 3 exceeds the announced two, and the 4 follows a 75, which
  // accepts only 42 groups.
  const read = mlineFromTags(
    raw([
      [41, 9],
      [11, 1],
      [74, 2],
      [41, 1],
      [41, 2],
      [41, 3],
      [75, 0],
      [41, 4],
    ]),
  )
  expect(read?.verts[0].params).toEqual([[1, 2]])
  expect(mlineFromTags([[340, '1F']])).toBeNull()
})

// After the offset comes where the line starts, then where it stops and resumes in turn; a line
// still running ends at 30.
test.each([
  [[0.5, 0], [[0, 30]]],
  [
    [0.5, 0, 5, 8, 20],
    [
      [0, 5],
      [8, 20],
    ],
  ],
  [
    [0.5, 0, 5, 8],
    [
      [0, 5],
      [8, 30],
    ],
  ],
  [[0.5, 3], [[3, 30]]],
])('breaks %j leave the pieces %j', (marks, pieces) => {
  const paths = mlineElementPaths(mline(marks)).filter(({ el }) => el === 0)
  expect(paths.map(({ pts }) => pts.map(({ x }) => x))).toEqual(pieces)
})

test('the style gives colours, linetypes and caps', () => {
  const style = mlineStyleFromTags(
    raw([
      [5, '1F'],
      [2, 'Wall'],
      [70, 272],
      [62, 3],
      [71, 2],
      [49, 0.5],
      [62, 1],
      [6, 'ByLayer'],
      [49, -0.5],
      [6, 'DASHED'],
    ]),
  )
  const looks = (flags: number) =>
    mlineParts(mline([0.5, 0], flags), style).map(({ type, color, linetype }) => [
      type,
      color,
      linetype,
    ])
  // The 62 ahead of group 71 is skipped, and by-layer values come out as by-block.
  expect(looks(1)).toEqual([
    ['LWPOLYLINE', 1, 'BYBLOCK'],
    ['LWPOLYLINE', 0, 'DASHED'],
    ['LINE', 0, 'BYBLOCK'],
    ['LINE', 0, 'BYBLOCK'],
  ])
  expect([looks(1 + 2).length, looks(1 + 4).length]).toEqual([2, 3])
  expect(mlineParts(mline([0.5, 0]))).toHaveLength(2)
})

test('a mirror keeps every line on its side, a scale widens them', () => {
  const moved = transformMline(mline([0.5, 0, 5]), [2, 0, 0, -2, 7, 0])
  expect(moved).toMatchObject({ scale: 2, start: { x: 7 } })
  expect(moved.verts[0]).toMatchObject({ p: { x: 7 }, dir: { x: 1 }, miter: { y: -1 } })
  // Offset and break distances double, while the flipped miter carries the mirroring.
  expect(moved.verts[0].params[0]).toEqual([1, 0, 10])
})
