import { expect, test } from 'vitest'
import { addBlock, newDocument } from '../model/document.ts'
import { makeInsert, makePoint } from '../model/entities.ts'
import { BlockWalker, InsertCells } from './blockWalker.ts'
import { apply } from './matrix.ts'

const doc = newDocument()
const pair = addBlock(doc, 'PAIR', { x: 1, y: 0 }, [
  makePoint({ x: 0, y: 0 }),
  makePoint({ x: 1, y: 0 }),
])
const other = addBlock(doc, 'OTHER')

test('a block inside itself ends the walk, the same block beside itself does not', () => {
  const walker = new BlockWalker()
  expect(walker.enter(pair)).toBe(1)
  expect(walker.enter(other)).toBe(1)
  expect(walker.cut).toBe(false)
  expect(walker.enter(pair)).toBe(0)
  expect(walker.cut).toBe(true)
  walker.leave()
  expect(walker.enter(other)).toBe(1)
})

test('an array is cut to the pieces that the budget allows, a single large block is not', () => {
  const walker = new BlockWalker({ pieces: 7 })
  expect(walker.enter(pair, 32767 * 32767)).toBe(3)
  expect([walker.cut, walker.enter(other)]).toEqual([true, 1])
  expect(walker.enter(pair)).toBe(0)
  expect(new BlockWalker({ pieces: 1 }).enter(pair)).toBe(1)
})

test('cells go row by row; their spacing turns with the INSERT and is not scaled', () => {
  const insert = makeInsert('PAIR', { x: 100, y: 0 }, { sx: 2, sy: 2, rot: 90, cols: 3, rows: 2 })
  const cells = new InsertCells({ ...insert, colSp: 10, rowSp: 5 }, pair.base)
  const at = (cell: number) => apply(cells.matrix(cell), { x: 1, y: 0 })
  expect(cells.count).toBe(6)
  expect([at(0).x, at(0).y]).toEqual([100, expect.closeTo(0)])
  expect([at(1).x, at(1).y]).toEqual([expect.closeTo(100), expect.closeTo(10)])
  expect([at(3).x, at(3).y]).toEqual([expect.closeTo(95), expect.closeTo(0)])
  expect(cells.corners()).toEqual([0, 2, 3, 5])
})
