import { expect, test } from 'vitest'
import { aciField, aciOf, aciToRgb, decodeColor, resolveColor, rgbToAci, runAci } from './colors.ts'

test.each([
  [1, [255, 0, 0]],
  [13, [204, 102, 102]],
  [18, [76, 0, 0]],
  [21, [255, 159, 127]],
  [40, [255, 191, 0]],
  [57, [127, 127, 63]],
  [101, [127, 255, 159]],
  [249, [76, 38, 47]],
  [254, [214, 214, 214]],
  [0, [255, 255, 255]],
  [-3, [255, 255, 255]],
])('index %d is %j', (index, rgb) => {
  expect(aciToRgb(index)).toEqual(rgb)
})

test.each([
  [' 5 ', 5],
  ['5.5', null],
  [null, null],
  [-5, -5],
  [257, null],
  [0xc2ff8000, { r: 255, g: 128, b: 0 }],
  [0xc2ff8000 | 0, { r: 255, g: 128, b: 0 }],
  [0xc3000005, 5],
  [0xc0123456, 256],
  [0xc8000001, 0],
  [0xc4000000, null],
])('%j decodes to %j', (value, color) => {
  expect(decodeColor(value)).toEqual(color)
})

test('a field for an index takes the nearest one, or the fallback', () => {
  expect([{ r: 250, g: 2, b: 3 }, 'red', -7, 256].map((value) => aciField(value, 9))).toEqual([
    1, 9, 7, 256,
  ])
  expect(rgbToAci([255, 255, 255])).toBe(7)
})

test('colours come from the layer, the enclosing INSERT, or the foreground', () => {
  const off = { color: -3 }
  const insert = { rgb: [1, 2, 3] as const, auto: false }
  expect(resolveColor({ color: 256 }, off)).toEqual({ rgb: [0, 255, 0], auto: false })
  expect(aciOf({ color: 256 }, off)).toBe(3)
  expect(resolveColor({ color: 256 })).toMatchObject({ auto: true })
  expect(resolveColor({ color: 0xc1000000 | 0 }, off, insert)).toBe(insert)
  expect(resolveColor({ color: 256 }, { color: 0 }, insert)).toBe(insert)
  expect(aciOf({ color: 0 }, off, null)).toBe(null)
  expect(aciOf({ color: 0 })).toBe(7)
  expect(runAci({ aci: 256 }, { aci: 4 })).toBe(4)
})
