/*
 * Writes clips as groups of a filter object, alters single groups the way other programs store
 * them, and reads the result back. Most tests start from the same two-point rectangle and compare
 * the points that return. The reader finds the two transforms by counting values of code 40 from
 * the end, twelve for each, so tests that alter them depend on the order in which the tags are
 * written.
 */
import { expect, test } from 'vitest'
import { keepsPoint, worldClip } from '../geometry/clip/clipPolygon.ts'
import type { InsertClip, Pair } from '../model/types.ts'
import { clipFromSpatialFilter, hiddenArea, spatialFilterTags } from './spatialFilter.ts'

const rectangle: InsertClip = {
  pts: [
    { x: 0, y: 0 },
    { x: 10, y: 5 },
  ],
  enabled: true,
  inverted: false,
  showFrame: true,
}

test('a clip reads back as written', () => {
  for (const clip of [rectangle, { ...rectangle, enabled: false }]) {
    expect(clipFromSpatialFilter(spatialFilterTags(clip))).toEqual(clip)
  }
  // Earlier files say so when it hides its inside.
  const tags: Pair[] = [...spatialFilterTags(rectangle), [290, 1]]
  expect(clipFromSpatialFilter(tags)).toEqual({ ...rectangle, inverted: true })
})

const notch = [
  { x: 0, y: 0 },
  { x: 10, y: 0 },
  { x: 6, y: 5 },
  { x: 10, y: 10 },
  { x: 0, y: 10 },
]

test.each([
  ['a rectangle', rectangle.pts],
  ['a notch', notch],
  ['a notch the other way round', notch.toReversed()],
])('programs that know no hidden areas hide %s, too', (_, pts) => {
  const clip = { ...rectangle, pts, inverted: true }
  const hidden = hiddenArea(clip, { minx: -90, miny: 0, maxx: 20, maxy: 20 })
  const tags = spatialFilterTags(clip, hidden.around)
  // The hidden area is not passed along here, so the boundary is read as by a program that knows
  // nothing else: an ordinary clip, not an inverted one.
  const elsewhere = worldClip(clipFromSpatialFilter(tags)!, (p) => p)
  expect(elsewhere.inverted).toBe(false)
  // At x = 9 the notch's lower edge lies at y = 1.25, so (9, 0.5) is hidden and (9, 4) is shown,
  // while the rectangle hides both.
  for (const [x, y] of [
    [1, 1],
    [5, 2],
    [9, 0.5],
    [9, 4],
    [-90, 20],
    [20, 0],
  ]) {
    expect(keepsPoint(elsewhere, x, y), `${x}, ${y}`).toBe(
      keepsPoint(
        worldClip(clip, (p) => p),
        x,
        y,
      ),
    )
  }
})

/** As drawing programs store it: where it was drawn, with the way back into a block inserted at 100, 0. */
function storedInDrawing(clip: InsertClip, rows: number[]): Pair[] {
  const tags = spatialFilterTags(clip)
  const first = tags.findIndex(([code]) => code === 40)
  // Before the first 40 the index is negative and finds no row value, so those groups stay as they
  // are. Past the end of a short `rows` the identity's own numbers remain.
  return tags.map(([code, value], i) => [code, rows[i - first] ?? value])
}

test('a boundary stored as it was drawn is led back into the block', () => {
  const drawn = { ...rectangle, pts: rectangle.pts.map((p) => ({ x: p.x + 100, y: p.y })) }
  const straight = storedInDrawing(drawn, [1, 0, 0, -100])
  expect(clipFromSpatialFilter(straight)?.pts).toEqual(rectangle.pts)
  const turned = storedInDrawing(rectangle, [0, 1, 0, 0, -1, 0, 0, 0])
  // The rows map (x, y) to (y, -x), and the two corners become four before they turn: (10, 5) ends
  // at (5, -10). Adding 0 makes a -0 a plain 0, which `toEqual` would tell apart.
  expect(clipFromSpatialFilter(turned)?.pts.map(({ x, y }) => [x, y + 0])).toEqual([
    [0, 0],
    [0, -10],
    [5, -10],
    [5, 0],
  ])
})

test('a boundary that only fits the block as it stands is left so', () => {
  // The transform would put the corners at x = -100 and -90, where the check below finds nothing,
  // so the boundary stays as stored.
  const tags = storedInDrawing(rectangle, [1, 0, 0, -100])
  const isNearOrigin = (pts: readonly { x: number }[]) => pts.some((p) => p.x >= 0)
  expect(clipFromSpatialFilter(tags, isNearOrigin)?.pts).toEqual(rectangle.pts)
})

test('a point count that does not match makes the filter unusable, a missing one does not', () => {
  const tags = spatialFilterTags(rectangle)
  const withCount = (count: number) =>
    clipFromSpatialFilter(tags.map(([code, value]) => [code, code === 70 ? count : value]))
  expect(withCount(3)).toBeNull()
  expect(withCount(0)?.pts).toHaveLength(2)
})

test('the clip transform moves the boundary, also behind a front clip distance', () => {
  const moved: Pair[] = spatialFilterTags(rectangle)
  // Ninth from the end is the fourth value of the last transform, its shift in x. The 7 put in
  // before the boundary makes 25 values of code 40, and counting from the end leaves it out.
  moved[moved.length - 9] = [40, 5]
  moved.splice(3, 0, [40, 7])
  expect(clipFromSpatialFilter(moved)?.pts[0]).toEqual({ x: 5, y: 0 })
})
