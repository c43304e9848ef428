import * as fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { nearestPoint } from '../../../geometry/intersect.ts'
import { apply, dist, rotation } from '../../../geometry/matrix.ts'
import { loopMeasure } from '../../../geometry/measure.ts'
import { plSegs, segPoint } from '../../../geometry/polylineParams.ts'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makeLine,
  makePolyline,
  makeSpline,
  makeText,
  makeXline,
} from '../../../model/entities.ts'
import type { Entity, Point, PolylineEntity, SplineEntity } from '../../../model/types.ts'
import { offsetEntity } from './offset.ts'

describe.each([
  ['at the origin', { x: 0, y: 0 }],
  ['on a survey grid', { x: 500000, y: 5400000 }],
])('%s', (_where, origin) => {
  const at = (x: number, y: number): Point => ({ x: origin.x + x, y: origin.y + y })
  const path = (points: [number, number, number?][], closed = false) =>
    makePolyline(
      points.map(([x, y, bulge]) => ({ ...at(x, y), bulge })),
      closed,
    )
  const near = (n: number) => expect.closeTo(n, 6)
  const vertices = ([e]: Entity[]) =>
    (e as PolylineEntity).vertices.map((v) => [v.x - origin.x, v.y - origin.y, v.bulge])
  const square = path(
    [
      [0, 0],
      [10, 0],
      [10, 10],
      [0, 10],
    ],
    true,
  )
  const slot = path(
    [
      [0, 0],
      [10, 0, 1],
      [10, 10],
      [0, 10, 1],
    ],
    true,
  )
  const recess: [number, number][] = [
    [0, 0],
    [10, 0],
    [10, 10],
    [6, 10],
    [6, 8],
    [4, 8],
    [4, 10],
    [0, 10],
  ]
  const corner = path([
    [0, 0],
    [10, 0],
    [10, 10],
  ])

  test.each<[string, PolylineEntity, number, Point, [number, number, number?][]]>([
    [
      'a square inwards',
      square,
      1,
      at(5, 5),
      [
        [1, 1],
        [9, 1],
        [9, 9],
        [1, 9],
      ],
    ],
    [
      'a square outwards',
      square,
      1,
      at(15, 5),
      [
        [-1, -1],
        [11, -1],
        [11, 11],
        [-1, 11],
      ],
    ],
    [
      'a corner to its left',
      corner,
      1,
      at(5, 1),
      [
        [0, 1],
        [9, 1],
        [9, 10],
      ],
    ],
    [
      'a corner to its right',
      corner,
      1,
      at(5, -1),
      [
        [0, -1],
        [11, -1],
        [11, 10],
      ],
    ],
    [
      'a slot',
      slot,
      2,
      at(5, 5),
      [
        [0, 2],
        [10, 2, 1],
        [10, 8],
        [0, 8, 1],
      ],
    ],
    [
      'a niche whose radius is twice the distance',
      path([
        [0, 0],
        [10, 0, 1],
        [14, 0],
        [24, 0],
      ]),
      1,
      at(5, 5),
      [
        [0, 1],
        [10, 1, 1 - Math.SQRT2],
        [11, 0, 1],
        [13, 0, 1 - Math.SQRT2],
        [14, 1],
        [24, 1],
      ],
    ],
    [
      'a shape with a narrow recess',
      path(recess, true),
      1.2,
      at(20, 5),
      [
        [-1.2, -1.2],
        [11.2, -1.2],
        [11.2, 11.2],
        [-1.2, 11.2],
      ],
    ],
    [
      'a step',
      path([
        [0, 0],
        [10, 0],
        [10, 1],
        [20, 1],
      ]),
      3,
      at(5, 9),
      [
        [0, 3],
        [7, 3],
        [7, 4],
        [20, 4],
      ],
    ],
    [
      'a closed line',
      path(
        [
          [0, 0],
          [10, 3],
          [20, 6],
        ],
        true,
      ),
      Math.hypot(10, 3),
      at(5, -5),
      [
        [3, -10],
        [13, -7],
        [23, -4],
        [17, 16],
        [-3, 10],
      ],
    ],
    [
      'equal halves that cross',
      path(
        [
          [0, 0],
          [10, 10],
          [10, 0],
          [0, 10],
        ],
        true,
      ),
      1,
      at(9, 5),
      [
        [-1, -1 - Math.SQRT2],
        [9, 9 - Math.SQRT2],
        [9, 1 + Math.SQRT2],
        [-1, 11 + Math.SQRT2],
      ],
    ],
  ])('%s', (_name, source, distance, side, expected) => {
    expect(vertices(offsetEntity(source, distance, side))).toEqual(
      expected.map(([x, y, bulge = 0]) => [near(x), near(y), near(bulge)]),
    )
  })

  test('a point past the tip of a corner lies outside it', () => {
    const tip = path([
      [0, 0],
      [10, 0],
      [0, 1],
    ])
    const [first] = vertices(offsetEntity(tip, 0.1, at(12, 0.1)))
    expect(first).toEqual([near(0), near(-0.1), 0])
  })

  test('a nearly straight arc that runs into a niche leads nowhere beyond it', () => {
    const niche = path(
      [
        [0, 8, 0.0002],
        [7, 8, 1],
        [7, 3.67],
        [9.4, 0.07],
      ],
      true,
    )
    const outlines = offsetEntity(niche, 1, at(3, 7))
    expect(Math.max(...vertices(outlines).map(([x]) => x))).toBeCloseTo(4.057, 3)
  })

  test('sides that rounding has bent are straight', () => {
    const bent = { ...square, vertices: square.vertices.map((v) => ({ ...v, bulge: 1e-10 })) }
    expect(vertices(offsetEntity(bent, 0.1, at(5, 5)))).toEqual([
      [near(0.1), near(0.1), 0],
      [near(9.9), near(0.1), 0],
      [near(9.9), near(9.9), 0],
      [near(0.1), near(9.9), 0],
    ])
  })

  const rounded = path(
    [
      [1, 0],
      [9, 0, Math.SQRT2 - 1],
      [10, 1],
      [10, 9, Math.SQRT2 - 1],
      [9, 10],
      [1, 10, Math.SQRT2 - 1],
      [0, 9],
      [0, 1, Math.SQRT2 - 1],
    ],
    true,
  )
  test.each<[string, Entity, number, Point, string]>([
    ['a square past its middle', square, 6, at(5, 5), 'offset distance too large'],
    ['a slot whose ends vanish', slot, 6, at(5, 5), 'offset distance too large'],
    ['a square onto its middle', square, 5, at(5, 5), 'offset distance too large'],
    ['a rounded square past its middle', rounded, 6, at(5, 5), 'offset distance too large'],
    ['a circle to nothing', makeCircle(at(0, 0), 5), 5, at(5, 0), 'offset radius'],
    ['a flat ellipse', makeEllipse(at(0, 0), { x: 9, y: 0 }, 0.1), 1, at(0, 0), 'collapse'],
    ['a text', makeText(at(0, 0), 1, 'A'), 1, at(0, 0), 'offset of TEXT'],
  ])('%s is refused', (_name, source, distance, side, message) => {
    expect(() => offsetEntity(source, distance, side)).toThrow(
      expect.objectContaining({ code: 'UNSUPPORTED', message: expect.stringContaining(message) }),
    )
  })

  test.each<[string, Entity]>([
    ['line', makeLine(at(0, 0), at(10, 3))],
    ['construction line', makeXline('XLINE', at(0, 0), { x: 3, y: 1 })!],
    ['arc', makeArc(at(0, 0), 8, 200, 100)],
    ['ellipse', makeEllipse(at(0, 0), { x: 12, y: 5 }, 0.6)],
    [
      'spline',
      makeSpline({
        ctrl: [at(0, 0), at(10, 10), at(20, -5), at(30, 0)],
        knots: [0, 0, 0, 0, 1, 1, 1, 1],
      }),
    ],
  ])('the parallel of a %s keeps its distance', (_name, source) => {
    for (const side of [at(3, 20), at(3, -20)]) {
      const [parallel] = offsetEntity(source, 0.5, side)
      expect(parallel.id).toBe(0)
      const middle = nearestPoint(parallel, side)!
      expect(dist(middle, nearestPoint(source, middle)!)).toBeCloseTo(0.5, 2)
      expect(dist(middle, side)).toBeLessThan(dist(nearestPoint(source, side)!, side))
    }
  })

  test('the parallel of a convex outline keeps its distance all along', () => {
    const outline = fc
      .record({
        angles: fc.uniqueArray(fc.integer({ min: 0, max: 35 }), { minLength: 5, maxLength: 12 }),
        bulge: fc.constantFrom(0, 0.05),
        clockwise: fc.boolean(),
        outwards: fc.boolean(),
      })
      .filter(({ angles }) => {
        // The middle has to lie inside.
        const sorted = [...angles].sort((a, b) => a - b)
        return sorted.every((a, i) => (sorted[(i + 1) % sorted.length] - a + 36) % 36 < 17)
      })
    fc.assert(
      fc.property(outline, ({ angles, bulge, clockwise, outwards }) => {
        const around = [...angles].sort((a, b) => (clockwise ? b - a : a - b))
        const source = makePolyline(
          around.map((a) => ({
            ...at(100 * Math.cos((a * Math.PI) / 18), 100 * Math.sin((a * Math.PI) / 18)),
            bulge: clockwise ? -bulge : bulge,
          })),
          true,
        )
        const [parallel] = offsetEntity(source, 0.5, outwards ? at(500, 0) : at(0, 0))
        for (const segment of plSegs(parallel as PolylineEntity)) {
          const p = segPoint(segment, 0.5)
          expect(Math.abs(dist(p, nearestPoint(source, p)!) - 0.5)).toBeLessThan(1e-6)
        }
      }),
    )
  })

  test('a sharp notch parts a shape, and its long tip stays inside', () => {
    const notched = path(
      [
        [0, 0],
        [40, 0],
        [40, 20],
        [20.5, 20],
        [20, 8],
        [19.5, 20],
        [0, 20],
      ],
      true,
    )
    const parts = offsetEntity(notched, 1, at(5, 5)) as PolylineEntity[]
    expect(parts.map((part) => part.vertices.length)).toEqual([4, 4])
    for (const { x, y } of parts.flatMap((part) => part.vertices)) {
      expect(Math.abs(x - origin.x - 20)).toBeLessThan(19.001)
      expect(Math.abs(y - origin.y - 10)).toBeLessThan(9.001)
    }
  })

  test('the parallel of any outline or path is nowhere nearer than the distance', () => {
    const shape = fc.record({
      radii: fc.array(fc.integer({ min: 20, max: 100 }), { minLength: 4, maxLength: 12 }),
      bulge: fc.constantFrom(0, 0.1, -0.1),
      distance: fc.integer({ min: 1, max: 30 }),
      closed: fc.boolean(),
      outwards: fc.boolean(),
    })
    fc.assert(
      fc.property(shape, ({ radii, bulge, distance, closed, outwards }) => {
        const source = makePolyline(
          radii.map((r, i) => {
            const angle = (i / radii.length) * 2 * Math.PI
            // Two arcs of neighbours may not cross.
            const isBent = i % 2 === 1 && radii.length > 5
            return { ...at(r * Math.cos(angle), r * Math.sin(angle)), bulge: isBent ? bulge : 0 }
          }),
          closed,
        )
        let parallels: PolylineEntity[] = []
        try {
          const side = outwards ? at(500, 0) : at(0, 0)
          parallels = offsetEntity(source, distance, side) as PolylineEntity[]
        } catch (error) {
          expect(error).toMatchObject({ code: 'UNSUPPORTED' })
        }
        for (const parallel of parallels) {
          expect(parallel.closed || !closed).toBe(true)
          for (const segment of plSegs(parallel)) {
            for (const f of [0, 0.1, 0.3, 0.5, 0.7, 0.9]) {
              const p = segPoint(segment, f)
              expect(dist(p, nearestPoint(source, p)!)).toBeGreaterThan(distance - 1e-5)
            }
          }
        }
      }),
    )
  })
})

test.each<[string, string, number, number]>([
  [
    'two rooms joined by a passage',
    '0,0 9,0 9,3.5 11,3.5 11,0 20,0 20,9 11,9 11,5.5 9,5.5 9,9 0,9',
    1.75,
    2 * 5.5 * 5.5,
  ],
  [
    'a room beside a corridor twice as wide as the distance, with a niche',
    '4,0 8,0 8,18 28,18 28,38 4,38 4,20 0,20 0,18 4,18',
    2,
    20 * 16,
  ],
  [
    'a round room with two niches',
    '1,-9.949874371,0.904534034 1,9.949874371 1,12 -1,12 -1,9.949874371,0.904534034 -1,-9.949874371 -1,-12 1,-12',
    1.75,
    Math.PI * 8.25 * 8.25,
  ],
])(
  '%s: every room is kept, wherever it lies and however it is turned',
  (_name, walls, distance, area) => {
    const corners = walls.split(' ').map((corner) => corner.split(',').map(Number))
    for (const [x, y] of [
      [0, 0],
      [130000, 90000],
      [500000, 5400000],
    ]) {
      for (let degrees = 0; degrees < 360; degrees += 1.5) {
        // Some files have six decimals.
        for (const decimals of [6, 16]) {
          const at = ([u, v, bulge = 0]: number[]) => {
            const p = apply(rotation((degrees * Math.PI) / 180), { x: u, y: v })
            return {
              x: Number((x + p.x).toFixed(decimals)),
              y: Number((y + p.y).toFixed(decimals)),
              bulge,
            }
          }
          const outline = makePolyline(corners.map(at), true)
          const kept = offsetEntity(outline, distance, at([6, 4])) as PolylineEntity[]
          const sum = kept.reduce((total, { vertices }) => total + loopMeasure(vertices).area, 0)
          expect(sum, `${degrees}° at ${x},${y}, ${decimals} decimals`).toBeCloseTo(area, 3)
        }
      }
    }
  },
)

test.each<[string, Entity, Point]>([
  [
    'a flat arc',
    makePolyline(
      [
        { x: 0, y: 0, bulge: 0.01 },
        { x: 1000, y: 0 },
        { x: 1000, y: 500 },
        { x: 0, y: 500 },
      ],
      true,
    ),
    { x: 250, y: -3 },
  ],
  [
    'a closed spline',
    makeSpline({
      fit: [
        { x: 0, y: 0 },
        { x: 1000, y: 0 },
        { x: 1000, y: 1000 },
        { x: 0, y: 1000 },
      ],
      closed: true,
    }),
    { x: 352.45, y: -137.85 },
  ],
])('a point between %s and its chords lies inside', (_name, source, side) => {
  const [parallel] = offsetEntity(source, 20, side)
  expect(dist(nearestPoint(parallel, side)!, side)).toBeLessThan(20)
})

const at = (x: number, y: number): Point => ({ x, y })

test('outlines of drawing programs have parallels, though handles lie on their corners and ends', () => {
  const corners = [at(0, 0), at(40, 0), at(40, 20), at(0, 20), at(0, 0)]
  const ctrl = corners.flatMap((corner, i) => Array(i % 4 ? 3 : 2).fill(corner))
  const knots = [0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4, 4, 4]
  const source = makeSpline({ ctrl, knots, closed: true })
  const [parallel] = offsetEntity(source, 1, at(20, 5)) as PolylineEntity[]
  expect(loopMeasure(parallel.vertices).area).toBeCloseTo(38 * 18, 6)

  const hill = {
    ctrl: [at(0, 0), at(0, 0), at(10, 20), at(20, 0)],
    knots: [0, 0, 0, 0, 1, 1, 1, 1],
  }
  const [above] = offsetEntity(makeSpline(hill), 1, at(10, 30))
  expect(nearestPoint(above, at(20, 0))).toMatchObject({ x: expect.closeTo(20.894, 2) })
})

test('the parallel of a spline with an inner corner ends where it meets itself', () => {
  const corners = [at(0, 0), at(20, 0), at(20, 10), at(10, 10), at(10, 20), at(0, 20), at(0, 0)]
  const third = (a: Point, b: Point) => at((2 * a.x + b.x) / 3, (2 * a.y + b.y) / 3)
  const ctrl = corners.slice(1).flatMap((to, i) => {
    const from = corners[i]
    return [from, third(from, to), third(to, from)]
  })
  const knots = [0, ...corners.flatMap((_, i) => [i, i, i]), 6]
  // Many letters end where they begin without being flagged closed.
  const source = makeSpline({ ctrl: [...ctrl, corners[0]], knots })
  const [parallel, ...others] = offsetEntity(source, 1, at(15, 15)) as PolylineEntity[]
  expect(others).toEqual([])
  expect(parallel.closed).toBe(true)
  expect(loopMeasure(parallel.vertices).area).toBeCloseTo(22 * 12 + 12 * 10, 6)
})

test.each<[string, Partial<SplineEntity>]>([
  [
    'bends too slightly to be seen',
    {
      ctrl: [at(0, 0), at(4, 0), at(8, 0), at(12, 0.06), at(16, 3)],
      degree: 2,
      knots: [0, 0, 0, 1, 1, 2, 2, 2],
    },
  ],
  [
    'turns in less than the distance',
    { ctrl: [at(0, 0), at(0, 20), at(10, 20), at(10, 0)], knots: [0, 0, 0, 0, 1, 1, 1, 1] },
  ],
])('the parallel of a spline that %s is a spline', (_name, shape) => {
  expect(offsetEntity(makeSpline(shape), 4, at(5, 9))).toMatchObject([{ type: 'SPLINE' }])
})

test('an ellipse passes on how it looks and nothing else', () => {
  const source = { ...makeEllipse({ x: 0, y: 0 }, { x: 4, y: 0 }, 0.5, 0, 2), color: 3, alpha: 9 }
  const [parallel] = offsetEntity(source, 1, { x: 9, y: 0 })
  expect(parallel).toMatchObject({ type: 'LWPOLYLINE', closed: false, color: 3, id: 0 })
  expect(parallel).not.toHaveProperty('alpha')
})

test('a polyline keeps the widths of its segments', () => {
  const arrow = makePolyline([
    { x: 0, y: 0 },
    { x: 9, y: 0 },
    { x: 9, y: 9 },
  ])
  Object.assign(arrow.vertices[0], { sw: 1, ew: 1 })
  Object.assign(arrow.vertices[1], { sw: 3, ew: 0 })
  const [{ vertices }] = offsetEntity(arrow, 1, { x: 0, y: 5 }) as PolylineEntity[]
  expect(vertices.map(({ sw, ew }) => [sw, ew]).slice(0, 2)).toEqual([
    [1, 1],
    [3, 0],
  ])
})

test('a very long outline that comes too near to itself is right or refused', () => {
  const count = 20_100
  const ring = Array.from({ length: count }, (_, i) => {
    const angle = (i / count) * 2 * Math.PI
    return { x: 1000 * Math.cos(angle), y: 1000 * Math.sin(angle), bulge: 0 }
  })
  const [{ x, y }] = ring
  const recess = [
    { x, y: y - 1, bulge: 0 },
    { x: x - 50, y: y - 1, bulge: 0 },
    { x: x - 50, y, bulge: 0 },
  ]
  const source = makePolyline([...ring.slice(0, -10), ...recess], true)
  const beside = { x: 5000, y: 0 }
  expect(offsetEntity(source, 0.1, beside)).toHaveLength(1)
  expect(() => offsetEntity(source, 1, beside)).toThrow(
    expect.objectContaining({ code: 'UNSUPPORTED', words: expect.stringContaining('too many') }),
  )
})
