/*
 * Writes clips out as filter groups and reads them back, checking the round trip, the direction
 * and layout of the two transforms, and when the reader gives up. The groups come from `stored`,
 * and later tests alter them by code or by position.
 */
import { expect, test } from 'vitest'
import { makeInsert } from '../model/entities.ts'
import type { InsertClip, Pair } from '../model/types.ts'
import { clipFromSpatialFilter, spatialFilterTags } from './spatialFilter.ts'

const rectangle: InsertClip = {
  pts: [
    { x: 0, y: 0 },
    { x: 10, y: 5 },
  ],
  enabled: true,
  inverted: false,
  showFrame: true,
}

function stored(clip: InsertClip): Pair[] {
  const insert = makeInsert('DOOR', { x: 100, y: 0 }, { rot: 90 })
  insert.clip = clip
  return spatialFilterTags(insert, { x: 0, y: 0 })
}

test.each([
  ['on', rectangle],
  ['inverted and off', { ...rectangle, enabled: false, inverted: true }],
])('a clip that is %s reads back as written', (_, clip) => {
  expect(clipFromSpatialFilter(stored(clip))).toEqual(clip)
})

test('the first transform leads from the drawing back into the block', () => {
  const rows = stored(rectangle)
    .filter(([code]) => code === 40)
    .map(([, value]) => Number(value))
  expect(rows).toHaveLength(24)
  // Turned by 90 degrees at (100, 0), the insert puts block point (10, 0) at (100, 10), so the
  // inverse has to lead back to it.
  expect(rows[0] * 100 + rows[1] * 10 + rows[3]).toBeCloseTo(10)
  expect(rows[4] * 100 + rows[5] * 10 + rows[7]).toBeCloseTo(0)
  expect(rows.slice(12)).toEqual([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0])
})

test('a point count that does not match makes the filter unusable, a missing one does not', () => {
  const tags = stored(rectangle)
  const withCount = (count: number) =>
    clipFromSpatialFilter(tags.map(([code, value]) => [code, code === 70 ? count : value]))
  expect(withCount(3)).toBeNull()
  expect(withCount(0)?.pts).toHaveLength(2)
})

test('the clip transform moves the boundary, also behind a front clip distance', () => {
  const moved: Pair[] = stored(rectangle)
  // Ninth from the end is the x shift of the second transform, which takes (0, 0) to (5, 0). The
  // extra 7 makes 25 values, of which the reader uses the last twelve.
  moved[moved.length - 9] = [40, 5]
  moved.splice(3, 0, [40, 7])
  expect(clipFromSpatialFilter(moved)?.pts[0]).toEqual({ x: 5, y: 0 })
})
