import fc from 'fast-check'
import { expect, test } from 'vitest'
import type { HatchEdge, Point } from '../../model/types.ts'
import { hatchMeasure } from '../measure.ts'
import { edgeRings, isClosedRing } from './edgeRings.ts'

const at = (x: number, y: number): Point => ({ x, y })
/** A line through points, as single edges. */
const lines = (...points: [number, number][]): HatchEdge[] =>
  points.slice(1).map((to, i) => ({ type: 'line', p1: at(...points[i]), p2: at(...to) }))
const square = (x: number, y: number) =>
  lines([x, y], [x + 1, y], [x + 1, y + 1], [x, y + 1], [x, y])

const area = (segs: HatchEdge[]) => hatchMeasure([{ segs, closed: true }])?.area ?? 0

/** Each edge in both directions, going round from (0, 0). */
const EDGES: [HatchEdge, HatchEdge][] = [
  [lines([0, 0], [4, 0])[0], lines([4, 0], [0, 0])[0]],
  [
    { type: 'arc', c: at(4, 1), r: 1, a0: -90, a1: 90, ccw: true },
    { type: 'arc', c: at(4, 1), r: 1, a0: -90, a1: 90, ccw: false },
  ],
  [
    {
      type: 'spline',
      degree: 2,
      ctrl: [at(4, 2), at(3, 5), at(0, 2)],
      fit: [],
      knots: [0, 0, 0, 1, 1, 1],
      weights: [1, 2, 3],
    },
    {
      type: 'spline',
      degree: 2,
      ctrl: [at(0, 2), at(3, 5), at(4, 2)],
      fit: [],
      knots: [0, 0, 0, 1, 1, 1],
      weights: [3, 2, 1],
    },
  ],
  [
    { type: 'ellipse', c: at(0, 1), major: at(0, 1), ratio: 0.5, a0: 0, a1: Math.PI, ccw: true },
    {
      type: 'ellipse',
      c: at(0, 1),
      major: at(0, 1),
      ratio: 0.5,
      a0: Math.PI,
      a1: 2 * Math.PI,
      ccw: false,
    },
  ],
]

test('edges in any order and direction enclose the same area', () => {
  const whole = area(EDGES.map(([edge]) => edge))
  const order = fc.shuffledSubarray([0, 1, 2, 3], { minLength: 4 })
  const turned = fc.array(fc.constantFrom(0, 1), { minLength: 4, maxLength: 4 })
  fc.assert(
    fc.property(order, turned, (places, sides) => {
      const rings = edgeRings(places.map((place) => EDGES[place][sides[place]]))
      expect(rings).toHaveLength(1)
      expect(area(rings[0])).toBeCloseTo(whole, 6)
    }),
  )
})

test.each<[what: string, edges: HatchEdge[], areas: number[]]>([
  ['rings one after another', [...square(0, 0), ...square(5, 5)], [1, 1]],
  [
    'rings that begin in one corner and run against each other',
    [...square(0, 0), ...lines([0, 0], [0, -1], [-1, -1], [-1, 0], [0, 0])],
    [1, 1],
  ],
  [
    'rings among one another',
    [0, 1, 2, 3].flatMap((i) => [square(0, 0)[i], square(3, 0)[i]]),
    [1, 1],
  ],
  [
    'the lines between which two boards lie',
    [
      ...lines([100, 80], [0, 80]),
      ...lines([1, 78], [1, 80]),
      ...lines([98, 78], [1, 78]),
      ...lines([100, 0], [100, 80]),
      ...lines([98, 2], [98, 78]),
      ...lines([20, 80], [70, 80]),
    ],
    [99 * 2 + 2 * 76 + 2],
  ],
])('%s', (_, edges, areas) => {
  expect(edgeRings(edges).map((ring) => Math.round(area(ring)))).toEqual(areas)
})

test.each<[what: string, edges: HatchEdge[], isClosed: boolean]>([
  ['a square', square(0, 0), true],
  ['a circle', [{ type: 'arc', c: at(-14.67, 7.5), r: 2, a0: 0, a1: 360, ccw: true }], true],
  ['three sides of a square', square(0, 0).slice(1), false],
  ['two squares', [...square(0, 0), ...square(3, 0)], false],
])('%s is told from what has gaps', (_, edges, isClosed) => {
  expect(isClosedRing(edges)).toBe(isClosed)
})
