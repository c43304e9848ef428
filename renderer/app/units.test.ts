import { expect, test } from 'vitest'
import {
  cleanUnitAnswers,
  rememberUnit,
  UNIT_ANSWERS_MAX_CHARS,
} from '../../src/core/settings/unitAnswers.ts'
import { shownUnits, unitKey } from './units.ts'

test('a file is known by its path, else by its name and size', () => {
  expect(unitKey({ path: 'C:/Work/Plan.DXF' })).toBe('p:c:\\work\\plan.dxf')
  expect(unitKey({ path: `/${'x'.repeat(300)}` })).toBe(`p:${'x'.repeat(240)}`)
  expect(unitKey({ path: null, name: 'Plan.DXF', size: 1234 })).toBe('n:plan.dxf:1234')
  expect(unitKey({ path: null, name: 'Plan.DXF' })).toBe('')
})

test('stored answers are cleaned, the later of two standing', () => {
  const stored = [['a', 3], ['', 4], ['b', 4], 'x', ['a', 1], ['a', 6]]
  expect(cleanUnitAnswers(stored)).toEqual([
    ['b', 4],
    ['a', 6],
  ])
  expect(cleanUnitAnswers('text')).toEqual([])
})

test('the oldest answers go when there are too many or they take too much room', () => {
  const many = cleanUnitAnswers(Array.from({ length: 200 }, (_, index) => [`f${index}`, 4]))
  const more = rememberUnit(many, 'f0', 6)
  expect([more.length, more.at(-1)]).toEqual([200, ['f0', 6]])
  expect(rememberUnit(more, 'new', 1)[0]).toEqual(['f2', 4])

  const long = Array.from({ length: 200 }, (_, index) => [`${'\\'.repeat(240)}${index}`, 4])
  const fitting = JSON.stringify(cleanUnitAnswers(long))
  expect(fitting.length).toBeLessThanOrEqual(UNIT_ANSWERS_MAX_CHARS)
  expect(fitting.length).toBeGreaterThan(UNIT_ANSWERS_MAX_CHARS - 500)
})

test('lengths count in the units of the drawing, on a sheet in those of its paper', () => {
  const inside = (units: number, layout: object | null = null, mspace: object | null = null) =>
    shownUnits({ vp: { layout, mspace }, active: { doc: { units }, assumedUnits: 1 } } as never)
  const [millimetres, inches] = [{ plot: { units: 1 } }, { plot: { units: 0 } }]
  expect([inside(6), inside(0), inside(6, millimetres), inside(6, inches)]).toEqual([6, 1, 4, 1])
  expect(inside(6, millimetres, {})).toBe(6)
})
