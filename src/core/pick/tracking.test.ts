/*
 * Exercises tracking from acquiring points to the label shown for a result. Points are acquired
 * directly or from the ends of lines and arcs, then a pointer and a tolerance are matched against
 * the lines through them. The later cases hold that result to ortho or polar from a last point,
 * and check the list handling and angle arithmetic on their own.
 */
import { expect, test } from 'vitest'
import { makeArc, makeLine } from '../model/entities.ts'
import type { Point } from '../model/types.ts'
import {
  type AcquiredPoint,
  extensionEnds,
  keptLine,
  keptTo,
  orthoPoint,
  polarPoint,
  pruneAcquired,
  resolveTracking,
  toggleAcquired,
  trackAngles,
  trackingSnap,
  trackLabel,
} from './tracking.ts'

const at = (x: number, y: number): Point => ({ x, y })

test('the crossing of two tracking lines wins over a nearer line', () => {
  const acquired = [{ at: at(0, 0) }, { at: at(10, 5) }]
  // The horizontal through (0, 0) is only 0.001 away, but its crossing with the upright through
  // (10, 5) is about 0.5 away, within the tolerance of 1, so it is returned first.
  const snap = trackingSnap(acquired, at(9.5, 0.001), 1, { otrack: true })
  expect(snap).toMatchObject({ x: 10, y: 0, kind: 'trackint', lines: [{ deg: 0 }, { deg: 90 }] })
  expect(trackLabel(snap!)).toBe('Tracking: <0°, <90°')
})

test('one acquired point gives its nearest line, and none on itself', () => {
  const options = { otrack: true }
  expect(trackingSnap([{ at: at(0, 0) }], at(-8, 0.2), 1, options)).toMatchObject({
    ...at(-8, 0),
    dist: 8,
    angle: 180,
    deg: 0,
    track: { from: at(0, 0), dir: at(-1, 0) },
  })
  expect(trackingSnap([{ at: at(0, 0) }], at(0, 0), 1, options)).toBeNull()
})

test('lines and arcs go on beyond their ends only', () => {
  const [, lineEnd] = extensionEnds(makeLine(at(0, 0), at(10, 0)))
  const beyond = trackingSnap([lineEnd], at(1244.5, 0.1), 1, { ext: true })!
  expect(trackLabel(beyond)).toBe('Extension: 1234.5 < 0°')
  expect(trackingSnap([lineEnd], at(9, 0.1), 1, { ext: true })).toBeNull()

  const [, arcEnd] = extensionEnds(makeArc(at(0, 0), 5, 0, 90))
  // The pointer stands at 180°, past the arc's end at 90°; `dist` is the straight chord from (0,
  // 5) to (-5, 0), not the length along the curve.
  const round = trackingSnap([arcEnd], at(-5.1, 0), 1, { ext: true })!
  expect(round).toMatchObject({ x: -5, dist: expect.closeTo(Math.hypot(5, 5)) })
  expect(round.track).toBeUndefined()
  expect(trackingSnap([arcEnd], at(3.6, 3.6), 1, { ext: true })).toBeNull()
  expect(extensionEnds(makeArc(at(0, 0), 5, 30, 30))).toEqual([])
})

test('kept to a line, a tracked point lies where that is met', () => {
  const acquired = [{ at: at(10, 5) }, extensionEnds(makeArc(at(0, 6), 5, 180, 270))[1]]
  const snap = (p: Point, last: Point, ortho = true) => {
    const found = trackingSnap(acquired, p, 0.3, { otrack: true, ext: true })!
    const kept = keptLine(last, p, { ortho, polarStep: 90, polarExtra: [] })
    return kept ? keptTo(kept, found, p) : found
  }
  const origin = at(0, 0)
  expect(snap(at(10.2, 0.1), origin)).toMatchObject(at(10, 0))
  // The crossing (10, 0) is 3 from the pointer, far over the tolerance of 0.3; it counts because
  // the last point is farther still.
  expect(trackLabel(snap(at(9.9, 3), origin)!)).toBe('Tracking: <90°, <0°')
  // Level with the last point, the tracking line is the one it is kept to.
  expect(snap(at(14, 5.1), at(2, 5))).toMatchObject({ ...at(14, 5), kind: 'track', dist: 4 })
  // Upright lines through both never meet.
  expect(snap(at(10.1, 30), at(9.8, 0))).toBeNull()
  // The level line y = 3 cuts the circle at x = 4 and x = -4; the latter lies on the drawn arc, so
  // it is no extension.
  expect(snap(at(4.1, 3.1), at(-9, 3))).toMatchObject({ ...at(4, 3), kind: 'ext' })
  // Polar leaves other directions free.
  expect(snap(at(10.2, 6), origin, false)).toMatchObject({ ...at(10, 6), kind: 'track' })
  expect(snap(at(10.2, 0.1), origin, false)).toMatchObject(at(10, 0))
})

test('an object snap wins', () => {
  const osnap = { x: 1, y: 1, kind: 'end' as const, id: 1 }
  expect(resolveTracking(osnap, [{ at: at(0, 0) }], at(1, 0), 2, { otrack: true })).toBe(osnap)
})

test('points are acquired, released and forgotten', () => {
  let list: AcquiredPoint[] = []
  // The eighth point pushes out the oldest, id 0.
  for (let i = 0; i < 8; i++) list = toggleAcquired(list, { at: at(i, 0), id: i })
  expect(list.map(({ id }) => id)).toEqual([1, 2, 3, 4, 5, 6, 7])
  expect(toggleAcquired(list, { at: at(3, 1e-10) })).toHaveLength(6)
  expect(pruneAcquired(list, (id) => id !== 7)).toHaveLength(6)
  expect(pruneAcquired(list, () => true)).toBe(list)
})

test('tracking angles follow the polar step', () => {
  // An angle of 200° is the same line as 20°, so extras are folded into 0 up to 180.
  expect(trackAngles(true, 45, [200])).toEqual([0, 20, 45, 90, 135])
  expect(trackAngles(false, 45, [200])).toEqual([0, 90])
  // So tiny a step would loop without end but for the cap on the count.
  expect(trackAngles(true, 1e-300).length).toBeLessThan(5000)
})

// At 51° the nearest step is 6° off, over the limit of 5; 359° rounds to 360 and comes back as 0.
test.each([
  [47, [], 45],
  [51, [], null],
  [98, [100], 100],
  [359, [], 0],
])('a direction of %i degrees with extra angles %j snaps to %s', (angle, extra, snapped) => {
  const radians = (angle * Math.PI) / 180
  const p = at(10 * Math.cos(radians), 10 * Math.sin(radians))
  const result = polarPoint(at(0, 0), p, 45, 5, extra)
  expect(result.snapped).toBe(snapped !== null)
  expect(result.angle).toBeCloseTo(snapped ?? angle)
  expect(Math.hypot(result.x, result.y)).toBeCloseTo(10)
})

test('ortho goes along the longer side', () => {
  expect(orthoPoint(at(0, 0), at(3, 3))).toEqual(at(3, 0))
  expect(orthoPoint(at(0, 0), at(2, 3))).toEqual(at(0, 3))
})
