import { expect, test } from 'vitest'
import { num } from '../dialogs/numberField.ts'
import { fmt } from './labels.ts'

test('measured numbers are short and keep their size', () => {
  const texts = [1234.56, 999.9999, 12.5, 1234, 0.0123456, 1e-10, 1e-7, 0].map(fmt)
  expect(texts).toEqual(['1234.6', '1000', '12.5', '1234', '0.01235', '1e-10', '1e-7', '0'])
})

test('typed numbers may have a comma, and one only', () => {
  expect([' 7 ', '1,5', '1,5,5', '', 'x', '1e999'].map(num)).toEqual([
    7,
    1.5,
    null,
    null,
    null,
    null,
  ])
})
