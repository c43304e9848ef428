/*
 * Pins the colour text of layers and the order of their list, using bare objects with just the
 * fields that are read.
 */
import { expect, test } from 'vitest'
import { layerCss, sortedLayers } from './properties.ts'

// The sign of -3 is dropped, so it shows as index 3, green.
test.each([
  [-3, 'rgb(0, 255, 0)'],
  [7, '#dddddd'],
  [{ r: 10, g: 20, b: 30 }, 'rgb(10, 20, 30)'],
])('a layer of colour %j shows as %s', (color, css) => {
  expect(layerCss({ color })).toBe(css)
})

test('layers sort by the numbers in their names', () => {
  const layers = ['A10', 'B', 'A9'].map((name) => [name, { name }])
  const doc = { layers: new Map(layers as [string, { name: string }][]) }
  const sorted = sortedLayers(doc as Parameters<typeof sortedLayers>[0])
  expect(sorted.map(({ name }) => name)).toEqual(['A9', 'A10', 'B'])
})
