import { expect, test } from 'vitest'
import { OP_A, OP_L, OP_M, OP_Z, type PathOps } from '../../geometry/outlines/pathOps.ts'
import { endDashes } from './endDashes.ts'

const inf = { p: { x: 0, y: 0 }, dir: { x: 1, y: 0 }, ray: false }

test.each<[string, PathOps, number[], PathOps, object?]>([
  ['in a dash', [OP_M, 0, 0, OP_L, 15, 0], [4, 2], []],
  ['far into a gap', [OP_M, 0, 0, OP_L, 17.5, 0], [4, 2], [OP_M, 17.5, 0, OP_L, 16.75, 0]],
  ['a little into a gap', [OP_M, 0, 0, OP_L, 16.5, 0], [4, 2], [OP_M, 16.5, 0, OP_L, 16, 0]],
  ['after whole patterns', [OP_M, 0, 0, OP_L, 18.000001, 0], [4, 2], [OP_M, 18, 0, OP_L, 17, 0]],
  ['in a mere speck', [OP_M, 0, 0, OP_L, 18.2, 0], [4, 2], [OP_M, 18.2, 0, OP_L, 17.1, 0]],
  ['after a dot', [OP_M, 0, 0, OP_L, 0, 9], [4, 2, 0, 4], [OP_M, 0, 9, OP_L, 0, 7.5]],
  [
    'just after a corner',
    [OP_M, 0, 0, OP_L, 5, 0, OP_L, 5, 0.5],
    [4, 2],
    [OP_M, 5, 0.5, OP_L, 5, 0, OP_L, 4.75, 0],
  ],
  [
    'on an arc',
    [OP_M, 1, 0, OP_A, 0, 0, 1, 0, 3],
    [1, 2],
    [OP_M, Math.cos(3), Math.sin(3), OP_A, 0, 0, 1, 3, -1],
  ],
  ['where it starts', [OP_M, 0, 0, OP_L, 5, 0, OP_Z], [4, 2], []],
  ['after a full turn', [OP_M, 1, 0, OP_A, 0, 0, 1, 0, 2 * Math.PI], [0.1, 1], []],
  ['nowhere', [OP_M, 0, 0, OP_L, 5, 0], [4, 2], [], inf],
])('a dashed line that ends %s', (_name, ops, dashes, strokes, endless?) => {
  const found = endDashes({ ops, inf: endless as typeof inf }, dashes)
  expect(found).toEqual(strokes.map((number) => expect.closeTo(number, 1)))
})
