import { describe, expect, test } from 'vitest'
import type { DimensionStyle } from '../model/types.ts'
import {
  angleText,
  composeText,
  fmtDecimal,
  formatAngle,
  formatLinear,
  lengthText,
} from './text.ts'

const style = (variables: Record<string, number | string>): DimensionStyle => ({
  name: 'Test',
  DIMDEC: 2,
  ...variables,
})

test.each([
  // decimal
  [12.5, { DIMZIN: 8, DIMDSEP: 44 }, '12,5'],
  [12, { DIMZIN: 8, DIMDSEP: 44 }, '12'],
  [100, { DIMZIN: 8, DIMDEC: 0 }, '100'],
  [0.25, { DIMZIN: 12, DIMDSEP: 44 }, ',25'],
  [12.5, { DIMDEC: 4 }, '12.5000'],
  [0.125, {}, '0.13'],
  // a half that lies a little below in binary
  [67.85, { DIMDEC: 1 }, '67.9'],
  [0.365, { DIMLUNIT: 3 }, '0.37"'],
  [67.85, { DIMDEC: 1, DIMRND: 0.1 }, '67.9'],
  // measured between points with rounding of their own
  [0.124999999998, {}, '0.13'],
  [-0.001, {}, '0.00'],
  [-3, {}, '-3.00'],
  [10.13, { DIMRND: 0.25 }, '10.25'],
  // scientific
  [0.00125, { DIMLUNIT: 1 }, '1.25E-3'],
  [12.5, { DIMLUNIT: 1, DIMDEC: 0 }, '1E+1'],
  // fractional
  [2.5, { DIMLUNIT: 5, DIMDEC: 3 }, '2 1/2'],
  [0.375, { DIMLUNIT: 5, DIMDEC: 3 }, '3/8'],
  [1 / 256, { DIMLUNIT: 5, DIMDEC: 12 }, '1/256'],
  // architectural
  [30.5, { DIMLUNIT: 4, DIMDEC: 4 }, '2\'-6 1/2"'],
  [24, { DIMLUNIT: 4, DIMZIN: 2 }, "2'"],
  [24, { DIMLUNIT: 4, DIMZIN: 3 }, '2\'-0"'],
  [-6, { DIMLUNIT: 4, DIMZIN: 3 }, '-6"'],
  [6, { DIMLUNIT: 4, DIMZIN: 1 }, '0\'-6"'],
  // engineering: rounded before the feet are taken out
  [30.5, { DIMLUNIT: 3 }, '2\'-6.50"'],
  [23.999, { DIMLUNIT: 3 }, "2'"],
  // what a damaged file may say
  [1.5, { DIMDEC: 200 }, '1.50000000'],
  [1.5, { DIMDSEP: 10 }, '1.50'],
])('%d with %o reads %s', (value, variables, text) => {
  expect(formatLinear(value, style(variables))).toBe(text)
})

test.each([
  [{ DIMADEC: 0 }, '45°'],
  [{ DIMADEC: -1, DIMDSEP: 44 }, '45,00°'],
  [{ DIMAZIN: 2 }, '45°'],
  [{ DIMAUNIT: 1 }, '45°0\'0"'],
  [{ DIMAUNIT: 2, DIMADEC: 0 }, '50g'],
  [{ DIMAUNIT: 3, DIMADEC: 4 }, '0.7854r'],
])('half a right angle with %o reads %s', (variables, text) => {
  expect(formatAngle(Math.PI / 4, style(variables))).toBe(text)
})

describe('the composed text', () => {
  test.each([
    ['', undefined, '12,5'],
    ['<> mm', '<>', '12,5 mm'],
    [' mm', '<> TYP', '12,5 mm TYP'],
    ['', ' ', ''],
    ['<> mm', '35', '35'],
    ['$&<>', "<>$'", "$&12,5$'"],
  ])('of the template "%s" and the override "%s" is "%s"', (template, override, text) => {
    expect(composeText('12,5', style({ DIMPOST: template }), override)).toBe(text)
  })
})

test.each([
  [{ DIMTOL: 1, DIMTP: 0.1, DIMTM: 0.15 }, '', 'R\\A1;350\\S+0.10^ -0.15;'],
  [{ DIMTOL: 1, DIMTP: 0.1, DIMTM: 0.1, DIMTFAC: 0.5 }, '', 'R\\A1;350{\\H0.5x;±0.10}'],
  // Both tolerances above the value, or one of them none.
  [{ DIMTOL: 1, DIMTP: 0.2, DIMTM: -0.1, DIMTZIN: 8 }, '', 'R\\A1;350\\S+0.2^ +0.1;'],
  [{ DIMTOL: 1, DIMTP: 0.2, DIMTOLJ: 0, DIMTZIN: 8 }, '', 'R\\A0;350\\S+0.2^ 0;'],
  [{ DIMLIM: 1, DIMTOL: 1, DIMTP: 0.1, DIMTM: 0.15, DIMPOST: ' mm' }, '', 'R\\S350.10^ 349.85; mm'],
  [{ DIMALT: 1, DIMALTF: 2, DIMALTD: 1, DIMAPOST: 'm' }, '', 'R350 [700.0m]'],
  [{ DIMALT: 1, DIMALTF: 2, DIMALTD: 0 }, '<> TYP', 'R350 [700] TYP'],
  [{ DIMALT: 1, DIMALTF: 2, DIMALTD: 0 }, '[] = <>', '[700] = R350'],
  // Above and below the dimension line.
  [{ DIMALT: 1, DIMALTF: 2, DIMALTD: 0, DIMPOST: '\\X' }, '', 'R350\\X[700]'],
  [{ DIMPOST: ' mm\\X' }, '', 'R350 mm'],
])('a length with %o and the override "%s" is "%s"', (variables, override, text) => {
  expect(lengthText(350, 'R', style({ DIMZIN: 8, DIMTDEC: 2, ...variables }), override)).toBe(text)
})

test('fractions stand over each other as tolerances', () => {
  const inches = style({ DIMLUNIT: 4, DIMTOL: 1, DIMTP: 0.5, DIMTM: 0.25, DIMTDEC: 2 })
  expect(lengthText(24, '', inches, '')).toBe('\\A1;2\'\\S+0 1\\/2"^ -0 1/4";')
})

test('the tolerance of an angle is in degrees', () => {
  const tolerance = { DIMADEC: 0, DIMTOL: 1, DIMTP: 0.5, DIMTM: 0.5, DIMTDEC: 1 }
  expect(angleText(Math.PI / 2, style(tolerance), '')).toBe('\\A1;90°±0.5°')
})

test('trailing zeros go only behind the separator', () => {
  expect(fmtDecimal(100, 0, 8)).toBe('100')
  expect(fmtDecimal(100, 2, 8)).toBe('100')
})
