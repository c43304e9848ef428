import { expect, test } from 'vitest'
import { isSameName, nameElsewhere } from './names.ts'

test.each([
  ['Wände', 'WÄNDE'],
  ['жилой', 'ЖИЛОЙ'],
  ['Όροφος', 'ΌΡΟΦΟΣ'],
  ['Straße Süd', 'STRAßE SÜD'],
])('%s and %s are one name', (a, b) => {
  expect(isSameName(a, b)).toBe(true)
})

test.each([
  ['Maße', 'MASSE'],
  ['kapı', 'KAPI'],
  ['İç', 'iç'],
  ['µ', 'Μ'],
  ['ﬁlter', 'FILTER'],
])('%s and %s are two names', (a, b) => {
  expect(isSameName(a, b)).toBe(false)
})

test.each([
  ['Site|House|Walls', 'House|Walls'],
  ['House|Walls', 'House|Walls'],
  ['Walls', 'Walls'],
])('%s is %s in other programs', (name, elsewhere) => {
  expect(nameElsewhere(name)).toBe(elsewhere)
})
