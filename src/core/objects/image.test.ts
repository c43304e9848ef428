import { expect, test } from 'vitest'
import {
  imageClipWorld,
  imageCorners,
  transformImage,
  wipeoutRing,
} from '../geometry/parts/rasters.ts'
import { entityHead } from '../model/entities.ts'
import type { ImageEntity, Point, RawPair } from '../model/types.ts'
import { imageDefFromTags, imageDefTags, imageFromTags, imageTags } from './image.ts'

const raw = (pairs: readonly (readonly [number, string | number])[]): RawPair[] =>
  pairs.map(([code, value]) => [code, String(value)])

const points = (...xy: [number, number][]): Point[] => xy.map(([x, y]) => ({ x, y }))

const image = (pts: Point[], type = 1): ImageEntity => ({
  ...entityHead('IMAGE'),
  ...imageFromTags([
    [13, '100'],
    [23, '50'],
  ]),
  clip: { on: true, type, pts },
})

test('clips are counted from the middle of the top left pixel', () => {
  const whole = image(points([-0.5, -0.5], [99.5, 49.5]))
  expect(imageCorners(whole)).toEqual(points([0, 0], [100, 0], [100, 50], [0, 50]))
  expect(imageClipWorld(whole)).toEqual(points([0, 50], [100, 50], [100, 0], [0, 0]))
  expect(wipeoutRing(image(points([1, 1])))).toEqual(imageCorners(whole))
})

test.each([
  ['a rectangle', 1, points([0, 0], [9, 9]), 2],
  ['a polygon, written closed', 2, points([0, 0], [9, 0], [9, 9]), 4],
])('%s reads back as written', (_, type, pts, written) => {
  const original = image(pts, type)
  const pairs = raw(imageTags(original, '50', '51'))
  expect(pairs.find(([code]) => code === 91)?.[1]).toBe(String(written))
  expect({ ...entityHead('IMAGE'), ...imageFromTags(pairs) }).toEqual(original)
})

test('a definition reads back, with its path decoded', () => {
  const definition = { ...imageDefFromTags([]), path: 'plan°.png', size: { x: 3, y: 4 }, units: 5 }
  const pairs = raw(imageDefTags({ ...definition, path: 'plan\\U+00B0.png' }))
  expect(imageDefFromTags(pairs)).toEqual(definition)
})

test('turning a picture turns its pixels, not its clip', () => {
  const turned = transformImage(image(points([1, 2], [3, 4])), [0, 1, -1, 0, 5, 0])
  expect(turned).toMatchObject({ p: { x: 5 }, u: { x: 0, y: 1 }, v: { x: -1, y: 0 } })
  expect(turned.clip.pts).toEqual(points([1, 2], [3, 4]))
})
