import { expect, test } from 'vitest'
import { makeArc, makeCircle, makeLine, makePolyline } from '../../model/entities.ts'
import type { LineEntity, Point } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { chamfer, chamferPolyline, fillet, filletPolyline } from './corners.ts'
import { shownSet } from './shown.ts'

const p = (x: number, y: number): Point => ({ x, y })
const line = (id: number, x1: number, y1: number, x2: number, y2: number): LineEntity => ({
  ...makeLine(p(x1, y1), p(x2, y2), { layer: `Layer ${id}` }),
  id,
})
const at = ({ x, y }: Point) => `${Number(x.toFixed(3)) + 0},${Number(y.toFixed(3)) + 0}`

const across = line(1, 0, 0, 10, 0)
const up = line(2, 0, 0, 0, 10)

test.each<[string, () => EditSet, string[]]>([
  [
    'a round corner',
    () => fillet(across, p(5, 0), up, p(0, 5), 1),
    ['1: 1,0 10,0', '2: 0,1 0,10', '0: arc 1,1 r1 180..270'],
  ],
  [
    'a round corner picked nearer to the crossing than the arc begins',
    () => fillet(across, p(2, 0), up, p(0, 2), 5),
    ['1: 5,0 10,0', '2: 0,5 0,10', '0: arc 5,5 r5 180..270'],
  ],
  [
    'a sharp corner by extending',
    () => fillet(across, p(5, 0), line(2, 12, 2, 12, 10), p(12, 6), 0),
    ['1: 0,0 12,0', '2: 12,0 12,10'],
  ],
  [
    'one of the four corners of a crossing',
    () => fillet(line(1, -10, 0, 10, 0), p(-3, 0), line(2, 0, -10, 0, 10), p(0, 3), 2),
    ['1: -10,0 -2,0', '2: 0,2 0,10', '0: arc -2,2 r2 270..0'],
  ],
  [
    'a line picked a little past its end at the crossing',
    () => fillet(line(1, 0, 0, 10, 0), p(10.1, 0), line(2, 10, 0, 10, 9), p(10, 5), 1),
    ['1: 0,0 9,0', '2: 10,1 10,9', '0: arc 9,1 r1 270..0'],
  ],
  [
    'parallel lines',
    () => fillet(across, p(9, 0), line(2, 2, 4, 8, 4), p(0, 0), 7),
    ['2: 2,4 10,4', '0: arc 10,2 r2 270..90'],
  ],
  [
    'a circle, which stays whole',
    () => fillet(across, p(9, 0), { ...makeCircle(p(0, 0), 5), id: 2 }, p(5, 0), 0),
    ['1: 5,0 10,0'],
  ],
  [
    'an arc, which is cut',
    () => fillet(across, p(9, 0), { ...makeArc(p(0, 0), 5, 270, 90), id: 2 }, p(0, 5), 0),
    ['1: 5,0 10,0', '2: arc 0,0 r5 0..90'],
  ],
  [
    'a line and an arc, both picked nearer to their corner than the new arc begins',
    () => fillet(across, p(1, 0), { ...makeArc(p(-10, 0), 10, 0, 90), id: 2 }, p(-0.05, 1), 2),
    ['1: 1.832,0 10,0', '2: arc -10,0 r10 10..90', '0: arc 1.832,2 r2 190..270'],
  ],
  [
    'a line and an arc, passing over nearer arcs that would turn back',
    () => fillet(across, p(6, 0), { ...makeArc(p(0, 0), 5, 0, 270), id: 2 }, p(-3, -4), 1),
    ['1: 5.916,0 10,0', '2: arc 0,0 r5 10..270', '0: arc 5.916,1 r1 190..270'],
  ],
  [
    'a circle from its inside',
    () => fillet(across, p(2, 0), makeCircle(p(0, -3), 5), p(0, 2), 2),
    ['1: 0,0 2.828,0', '0: arc 2.828,-2 r2 19..90'],
  ],
  [
    'an arc whose nearer end grows to the corner, wherever it was picked',
    () => fillet(makeArc(p(0, 0), 5, 0, 90), p(5, 0), line(2, -9, 0, -6, 0), p(-7, 0), 0),
    ['0: arc 0,0 r5 0..180', '2: -9,0 -5,0'],
  ],
  [
    'two circles, which stay whole',
    () =>
      fillet(
        { ...makeCircle(p(0, 0), 5), id: 1 },
        p(3, 4),
        { ...makeCircle(p(16, 0), 5), id: 2 },
        p(13, 4),
        5,
      ),
    ['0: arc 8,6 r5 217..323'],
  ],
  [
    'only the new piece without trimming',
    () => fillet(across, p(5, 0), up, p(0, 5), 1, { trim: false }),
    ['0: arc 1,1 r1 180..270'],
  ],
  [
    'a cut corner',
    () => chamfer(across, p(1, 0), up, p(0, 1), { d1: 2, d2: 3 }),
    ['1: 2,0 10,0', '2: 0,3 0,10', '0: 2,0 0,3'],
  ],
  [
    'a corner cut at an angle',
    () => chamfer(across, p(5, 0), up, p(0, 5), { d1: 2, angle: 45 }),
    ['1: 2,0 10,0', '2: 0,2 0,10', '0: 2,0 0,2'],
  ],
])('%s', (_, make, expected) => {
  const before = JSON.stringify([across, up])
  expect(shownSet(make())).toEqual(expected)
  expect(JSON.stringify([across, up])).toBe(before)
})

test('the new piece looks like the first object', () => {
  expect(fillet(across, p(5, 0), up, p(0, 5), 1).add[0].layer).toBe('Layer 1')
})

test.each<[string, () => unknown, string]>([
  [
    'fillet radius must be >= 0',
    () => fillet(across, p(5, 0), up, p(0, 5), Number.NaN),
    'GEOMETRY',
  ],
  [
    'no fillet possible with this radius',
    () => fillet(across, p(5, 0), up, p(0, 5), 11),
    'GEOMETRY',
  ],
  [
    'no fillet possible with this radius',
    // They already run into each other.
    () => fillet(across, p(5, 0), makeArc(p(10, 5), 5, 270, 0), p(14, 2), 1),
    'GEOMETRY',
  ],
  [
    'collinear lines cannot be filleted',
    () => fillet(across, p(5, 0), line(2, 20, 0, 30, 0), p(25, 0), 1),
    'GEOMETRY',
  ],
  [
    'chamfer needs two lines',
    () => chamfer(across, p(5, 0), makeCircle(p(0, 0), 5), p(0, 5), { d1: 1 }),
    'UNSUPPORTED',
  ],
  [
    'chamfer angle too large for this corner',
    () => chamfer(across, p(5, 0), up, p(0, 5), { d1: 1, angle: 90 }),
    'GEOMETRY',
  ],
  [
    'the lines are too short for this chamfer',
    () => chamfer(across, p(5, 0), up, p(0, 5), { d1: 1, d2: 11 }),
    'GEOMETRY',
  ],
])('refuses: %s', (message, make, code) => {
  expect(make).toThrow(expect.objectContaining({ message, code }))
})

test('every corner of a polyline that has the room is changed', () => {
  const square = makePolyline([p(0, 0), p(10, 0), p(10, 10), p(0, 10)], true)
  const { change, count } = filletPolyline(square, 1)
  const [rounded] = change
  if (rounded.type !== 'LWPOLYLINE') throw new Error('not a polyline')
  expect(count).toBe(4)
  expect(rounded.vertices.slice(0, 2).map(at)).toEqual(['0,1', '1,0'])
  expect(rounded.vertices[0].bulge).toBeCloseTo(Math.tan(Math.PI / 8))

  const twice = makePolyline([p(0, 0), p(10, 0), p(10, 0), p(10, 10), p(0, 10), p(0, 0)], true)
  expect(filletPolyline(twice, 1).count).toBe(4)
  // Many outlines end on their first corner instead of being flagged closed.
  expect(filletPolyline({ ...twice, closed: false }, 1).count).toBe(4)

  const slot = filletPolyline(makePolyline([p(0, 0), p(4, 0), p(4, 2), p(0, 2)], true), 1).change[0]
  expect(slot).toMatchObject({ vertices: { length: 6 }, closed: true })

  const open = makePolyline([p(0, 0), p(10, 0), p(10, 1), p(20, 1)])
  expect(filletPolyline(open, 1).count).toBe(1)
  expect(chamferPolyline(open, { d1: 0 }).count).toBe(2)
  expect(filletPolyline(open, 50)).toEqual({ change: [], remove: [], add: [], count: 0 })
})
