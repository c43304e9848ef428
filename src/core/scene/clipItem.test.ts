/*
 * Runs clipItem on endless lines and cropped images, with boundaries given directly in world
 * coordinates. Crops are compared by area, since joined pieces and holes come back as a single
 * ring whose corner order is of no interest.
 */
import { expect, test } from 'vitest'
import { area2, type WorldClip, worldClip } from '../geometry/clip/clipPolygon.ts'
import type { Point } from '../model/types.ts'
import { clipItem } from './clipItem.ts'
import type { ImageItem, PathItem, ResolvedStyle } from './sceneItems.ts'

const points = (...flat: number[]): Point[] =>
  flat.flatMap((x, i) => (i % 2 ? [] : [{ x, y: flat[i + 1] }]))
const boundary = (pts: Point[], inverted = false): WorldClip =>
  worldClip({ pts, inverted, showFrame: true }, (p) => p)

const square = points(0, -1, 2, 1)
const lShape = points(0, 0, 4, 0, 4, 2, 2, 2, 2, 4, 0, 4)
const style: ResolvedStyle = {
  color: { rgb: [0, 0, 0], auto: true },
  lw: 0,
  lt: 'CONTINUOUS',
  lts: 1,
  layerName: '0',
}
const head = { style, id: 0, pos: 0 }

/**
 * A fixed answer in place of the real line clipper; it matches the width of the square's box.
 */
const endless = () => [points(0, 0)[0], points(2, 0)[0]] as [Point, Point]

test('an endless line becomes a segment with a box, even when the boundary is a rectangle', () => {
  const line: PathItem = {
    ...head,
    kind: 'path',
    ops: [],
    bbox: null,
    inf: { p: { x: 9, y: 0 }, dir: { x: 1, y: 0 }, ray: false },
  }
  const cut = clipItem(line, boundary(square), endless) as PathItem
  expect(cut.inf).toBeUndefined()
  expect(cut).toMatchObject({ ops: [0, 0, 0, 1, 2, 0], bbox: { minx: 0, maxx: 2 } })
  // Outside an inverted boundary an endless line has no finite segment to become, so the item is
  // handed back whole.
  expect(clipItem(line, boundary(square, true), endless)).toBe(line)
})

test('an image stays cropped under an L-shaped boundary', () => {
  const image: ImageItem = {
    ...head,
    kind: 'image',
    ops: [0, 0, 0, 1, 4, 0, 1, 4, 4, 1, 0, 4, 4],
    bbox: { minx: 0, miny: 0, maxx: 4, maxy: 4 },
    image: {
      p: { x: 0, y: 0 },
      u: { x: 1, y: 0 },
      v: { x: 0, y: 1 },
      size: { x: 4, y: 4 },
      clipPts: points(1, 1, 4, 1, 4, 4, 1, 4),
    },
  }
  const cut = clipItem(image, boundary(lShape), endless) as ImageItem
  // The L is cut as convex parts joined by lines there and back. Those add no area, so 3 + 2 = 5
  // remains.
  expect(Math.abs(area2(cut.image.clipPts!)) / 2).toBeCloseTo(5)
  const shown = clipItem(image, boundary(lShape, true), endless) as ImageItem
  // The hidden ring runs the other way round and so subtracts: the crop of 3 × 3 less 5 gives 4.
  expect(Math.abs(area2(shown.image.clipPts!)) / 2).toBeCloseTo(4)
  expect(clipItem(image, boundary(points(-1, -1, 5, 5), true), endless)).toBeNull()
  expect(clipItem(image, boundary(points(5, 5, 6, 6), true), endless)).toBe(image)
  // All its corners are hidden, and yet a part of it shows.
  const uShape = points(-1, -1, 5, -1, 5, 5, 3, 5, 3, 2, 2, 2, 2, 5, -1, 5)
  // Only the notch, x from 2 to 3 and y from 2 up to the crop's edge at 4, stays visible. A null
  // result would count as area 0 and fail.
  const between = clipItem(image, boundary(uShape, true), endless) as ImageItem | null
  expect(Math.abs(area2(between?.image.clipPts ?? [])) / 2).toBeCloseTo(2)
})
