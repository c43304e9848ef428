import { expect, test } from 'vitest'
import { IdIndex } from './idIndex.ts'

test('ids that begin far up, and some far apart, keep their latest number', () => {
  const index = new IdIndex()
  const model = new Map<number, number>()
  const set = (id: number, value: number) => {
    index.set(id, value)
    model.set(id, value)
  }
  const remove = (id: number) => {
    index.delete(id)
    model.delete(id)
  }
  for (let i = 0; i < 30_000; i++) set(90_000 + i, i)
  for (const id of [0, 3, 1e9, 2 ** 40, 90_001, 119_000]) set(id, id % 1000)
  for (let i = 0; i < 30_000; i += 7) remove(90_000 + i)
  for (let i = 0; i < 30_000; i += 14) set(90_000 + i, 2 * i)
  remove(1e9)
  for (const id of [1e9, 5, 90_007, ...model.keys()]) expect(index.get(id)).toBe(model.get(id))
})
