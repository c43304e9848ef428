import { expect, test } from 'vitest'
import { sideFoldedFrom, sideModeFrom } from '../../src/core/settings/sidePanel.ts'
import { sideWidthClamp } from './sideSettings.ts'

test.each([
  ['hidden', false, 'hidden'],
  [undefined, false, 'collapsed'],
  [undefined, undefined, 'expanded'],
  ['sideways', false, 'collapsed'],
])('the stored mode %j, with the older setting %j, is %s', (mode, shown, expected) => {
  expect(sideModeFrom(mode, shown)).toBe(expected)
})

test('folded sections are read in the order of the page, each once', () => {
  expect(sideFoldedFrom(['props', 'other', 'layers', 'props'])).toEqual(['layers', 'props'])
  expect(sideFoldedFrom('layers')).toEqual([])
})

test.each([
  [900, 1000, 500],
  [100, 1000, 220],
  [340, 400, 220],
])('a width of %i in a window of %i is %i', (width, windowWidth, expected) => {
  expect(sideWidthClamp(width, windowWidth)).toBe(expected)
})
