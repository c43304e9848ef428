import * as fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { intersections, nearestOnPrimitive, nearestPoint } from '../../geometry/intersect.ts'
import { dist } from '../../geometry/matrix.ts'
import { type Primitive, toPrims } from '../../geometry/primitives.ts'
import { tessellate } from '../../geometry/tessellate.ts'
import { addBlock, newDocument } from '../../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makeHatch,
  makeInsert,
  makeLine,
  makePolyline,
  makeSpline,
  makeText,
  makeXline,
} from '../../model/entities.ts'
import type { Entity, Point } from '../../model/types.ts'
import { extendEntity } from './extend.ts'
import { trimEntity } from './trim.ts'

describe.each([
  ['at the origin', { x: 0, y: 0 }],
  ['on a survey grid', { x: 500000, y: 5400000 }],
])('%s', (_where, origin) => {
  const at = (x: number, y: number): Point => ({ x: origin.x + x, y: origin.y + y })
  const line = (x1: number, y1: number, x2: number, y2: number) => makeLine(at(x1, y1), at(x2, y2))
  const upright = (x: number) => line(x, -50, x, 50)
  const numbered = <E extends Entity>(e: E): E => ({ ...e, id: 7 })
  /** The ends of each piece, rounded, with its type and id. */
  const shown = (pieces: readonly Entity[] | undefined) =>
    pieces?.map((e) => {
      if (e.type === 'XLINE' || e.type === 'RAY') {
        const [x, y] = [e.p.x - origin.x, e.p.y - origin.y].map((n) => Math.round(n * 1e5) / 1e5)
        return `${e.type} ${e.id}: ${x},${y} > ${Math.round(e.dir.x)},${Math.round(e.dir.y)}`
      }
      const outline = tessellate(e)[0]
      const ends = [outline[0], outline[outline.length - 1]].map((p) =>
        [p.x - origin.x, p.y - origin.y].map((n) => Math.round(n * 1e5) / 1e5 || 0).join(),
      )
      return `${e.type} ${e.id}: ${ends.join(' ')}`
    })
  const ray = (type: 'XLINE' | 'RAY') => numbered(makeXline(type, at(0, 0), { x: 1, y: 0 })!)
  const square = numbered(makePolyline([at(0, 0), at(10, 0), at(10, 10), at(0, 10)], true))
  const wave = numbered(
    makeSpline({
      ctrl: [at(0, 0), at(10, 20), at(20, -20), at(30, 0)],
      knots: [0, 0, 0, 0, 1, 1, 1, 1],
    }),
  )
  const base = numbered(line(0, 0, 10, 0))

  test.each<[string, Entity, Entity[], Point, string[] | undefined]>([
    [
      'of a circle that is hatched',
      numbered(makeCircle(at(0, 0), 5)),
      [
        upright(-3),
        upright(3),
        makeHatch([
          {
            pts: [
              { ...at(5, 0), bulge: 1 },
              { ...at(-5, 0), bulge: 1 },
            ],
            closed: true,
          },
        ]),
      ],
      at(0, 5),
      ['ARC 7: -3,4 3,4'],
    ],
    [
      'round the corner of a room that is hatched',
      square,
      [
        upright(7),
        line(5, 3, 15, 3),
        // It begins at another corner.
        makeHatch([{ pts: [...square.vertices.slice(1), square.vertices[0]], closed: true }]),
      ],
      at(9, 0),
      ['LWPOLYLINE 7: 10,3 7,0'],
    ],
    [
      'between two edges',
      base,
      [upright(3), upright(7)],
      at(5, 0),
      ['LINE 7: 0,0 3,0', 'LINE 0: 7,0 10,0'],
    ],
    ['past the last edge', base, [upright(3), upright(7)], at(8, 0), ['LINE 7: 0,0 7,0']],
    ['touched only at its end', base, [upright(10)], at(5, 0), []],
    ['that nothing crosses', base, [upright(11)], at(5, 0), undefined],
    [
      'a circle',
      numbered(makeCircle(at(0, 0), 5)),
      [line(-9, 0, 9, 0)],
      at(0, 5),
      ['ARC 7: -5,0 5,0'],
    ],
    [
      'a circle touched once',
      numbered(makeCircle(at(200.3, 800.1), 25.2)),
      [line(0, 825.3, 2000, 825.3)],
      at(200, 775),
      undefined,
    ],
    [
      'an arc near its start',
      numbered(makeArc(at(0, 0), 5, 0, 180)),
      [line(0, 0, 0, 9)],
      at(5, -0.01),
      ['ARC 7: 0,5 -5,0'],
    ],
    ['a construction line', ray('XLINE'), [upright(3)], at(5, 0), ['RAY 7: 3,0 > -1,0']],
    [
      'a construction line between',
      ray('XLINE'),
      [upright(3), upright(7)],
      at(5, 0),
      ['RAY 7: 3,0 > -1,0', 'RAY 0: 7,0 > 1,0'],
    ],
    ['a ray beyond', ray('RAY'), [upright(3)], at(5, 0), ['LINE 7: 0,0 3,0']],
    ['a closed polyline', square, [upright(3), upright(7)], at(5, 0), ['LWPOLYLINE 7: 7,0 3,0']],
    ['a closed polyline at its seam', square, [upright(3)], at(0, 0), ['LWPOLYLINE 7: 3,0 3,10']],
    [
      'an ellipse',
      numbered(makeEllipse(at(0, 0), { x: 8, y: 0 }, 0.5)),
      [line(0, -9, 0, 9)],
      at(8, 0),
      ['ELLIPSE 7: 0,4 0,-4'],
    ],
    ['a spline', wave, [line(15, -50, 15, 50)], at(25, -5), ['SPLINE 7: 0,0 15,0']],
    ['a text', numbered(makeText(at(0, 0), 5, 'TEXT')), [upright(3)], at(3, 0), undefined],
  ])('TRIM %s', (_name, e, edges, pick, expected) => {
    expect(shown(trimEntity(e, edges, pick)?.replace)).toEqual(expected)
  })

  test('a contour of thousands of points is cut where it is crossed', () => {
    const points = Array.from({ length: 3000 }, (_, x) => at(x, x % 2))
    const contour = numbered(makePolyline(points, false))
    const pieces = trimEntity(contour, [upright(1000.25), upright(2500.25)], at(2000, 0))?.replace
    expect(shown(pieces)).toEqual([
      'LWPOLYLINE 7: 0,0 1000.25,0.25',
      'LWPOLYLINE 0: 2500.25,0.25 2999,1',
    ])
  })

  test('a crossed hatch is refused', () => {
    const hatch = makeHatch([{ pts: square.vertices, closed: true }])
    expect(() => trimEntity(hatch, [upright(3)], at(3, 0))).toThrow('trim of HATCH')
  })

  test('the pieces lie on the source and cover all of it but the cut part', () => {
    const entities: Entity[] = [
      base,
      makeCircle(at(5, 0), 4),
      makeArc(at(5, 0), 5, 200, 100),
      makeEllipse(at(5, 0), { x: 5, y: 1 }, 0.6),
      makeEllipse(at(5, 0), { x: 5, y: 1 }, 0.6, 1, 5.5),
      wave,
      square,
      makePolyline([{ ...at(0, 0), bulge: 1 }, { ...at(10, 0), bulge: -0.5 }, at(3, 8)]),
    ]
    const cut = fc.tuple(fc.integer({ min: 1, max: 99 }), fc.integer({ min: -9, max: 9 }))
    fc.assert(
      fc.property(
        fc.constantFrom(...entities),
        fc.array(cut, { minLength: 1, maxLength: 3 }),
        fc.integer({ min: 0, max: 1000 }),
        (e, cuts, picked) => {
          const edges = cuts.map(([x, lean]) => line(x / 10 - lean, -50, x / 10 + lean, 50.3))
          const samples = tessellate(e)[0]
          const pick = samples[Math.floor((picked / 1000) * (samples.length - 1))]
          const trimmed = trimEntity(e, edges, pick)
          if (!trimmed) return
          const pieces = trimmed.replace
          const stray = (points: Point[], outline: Primitive[]) =>
            points.map((p) => Math.min(...outline.map((q) => dist(p, nearestOnPrimitive(q, p)))))
          // Splines are compared with their chords, which lie up to 0.011 off the curve.
          const source = toPrims(e)
          const farthest = pieces.flatMap((piece) => stray(tessellate(piece)[0], source))
          expect(Math.max(0, ...farthest)).toBeLessThan(0.02)
          // What is gone is one stretch, and the pick is in it.
          const gone = stray(
            samples,
            pieces.flatMap((piece) => toPrims(piece)),
          ).map((distance) => distance > 0.02)
          const toCut = Math.min(
            ...edges.flatMap((edge) => intersections(e, edge)).map((p) => dist(p, pick)),
          )
          if (toCut > 0.5) expect(gone[samples.indexOf(pick)]).toBe(true)
          const isRing = dist(samples[0], samples[samples.length - 1]) < 1e-6
          const starts = gone.filter((is, i) => is && !gone[i - 1]).length
          const wraps = isRing && gone[0] && gone[gone.length - 1] && starts > 1
          expect(starts - (wraps ? 1 : 0)).toBeLessThanOrEqual(1)
        },
      ),
      { numRuns: 150 },
    )
  })

  const chords = tessellate(makeCircle(at(0, 0), 10))[0]
  const arcFrom = (a0: number, a1: number) => numbered(makeArc(at(0, 0), 10, a0, a1))
  test.each<[string, Entity, Entity[], Point, string | null]>([
    ['a line', base, [upright(20), upright(30)], at(9, 0), 'LINE 7: 0,0 20,0'],
    ['its start', base, [upright(20), upright(-5)], at(1, 0), 'LINE 7: -5,0 10,0'],
    ['never back', base, [upright(9.995), upright(20)], at(9, 0), 'LINE 7: 0,0 20,0'],
    ['not to where it ends', base, [upright(10)], at(9, 0), null],
    ['to a parallel', base, [line(0, 5, 50, 5)], at(9, 0), null],
    ['too far', base, [upright(2e7)], at(9, 0), null],
    ['an arc', arcFrom(0, 90), [line(0, 0, -50, 0)], at(0, 10), 'ARC 7: 10,0 -10,0'],
    [
      'an arc along a hatch of chords',
      arcFrom(0, 90),
      [line(0, 0, -50, 0), makeHatch([{ pts: makePolyline(chords).vertices, closed: true }])],
      at(0, 10),
      'ARC 7: 10,0 -10,0',
    ],
    [
      'an arc round to its other end',
      arcFrom(195, 225),
      [line(0, 0, 20 * Math.cos((195 * Math.PI) / 180), 20 * Math.sin((195 * Math.PI) / 180))],
      at(-7, -7),
      null,
    ],
    [
      'a polyline ending in an arc',
      numbered(makePolyline([at(-5, -10), { ...at(0, -10), bulge: Math.SQRT2 - 1 }, at(10, 0)])),
      [line(0, 0, 0, 50)],
      at(10, 0),
      'LWPOLYLINE 7: -5,-10 0,10',
    ],
    [
      'an elliptical arc',
      numbered(makeEllipse(at(0, 0), { x: 10, y: 0 }, 0.5, 0, 1)),
      [line(0, 0, 0, 50)],
      at(5, 4),
      'ELLIPSE 7: 10,0 0,5',
    ],
    ['a spline', wave, [line(0, 20, 60, 20)], at(30, 0), 'SPLINE 7: 0,0 40,20'],
    ['a closed polyline', square, [upright(20)], at(10, 5), null],
  ])('EXTEND %s', (_name, e, boundaries, pick, expected) => {
    const extended = extendEntity(e, boundaries, pick)
    expect(extended && shown([extended])![0]).toBe(expected)
  })

  test('an extended spline keeps its shape', () => {
    const extended = extendEntity(wave, [line(0, 20, 60, 20)], at(30, 0))!
    const sample = tessellate(wave)[0]
    for (const p of sample) expect(dist(p, nearestPoint(extended, p)!)).toBeLessThan(0.01)
    expect(extended.type === 'SPLINE' && extended.ctrl.slice(0, 4)).toEqual(wave.ctrl)
  })
})

test.each([
  ['placed', {}, 10 + Math.sqrt(75)],
  ['turned and scaled', { rot: 90, sx: 2, sy: 2 }, 10 + Math.sqrt(375)],
  [
    'cut off there',
    {
      clip: {
        pts: [
          { x: -20, y: -20 },
          { x: 0, y: 20 },
        ],
      },
    },
    10 - Math.sqrt(75),
  ],
])('TRIM meets the arc itself in a block that is %s', (_name, placing, x) => {
  const doc = newDocument()
  addBlock(doc, 'RING').entities.push(makeCircle({ x: 0, y: 0 }, 10))
  const insert = Object.assign(makeInsert('RING', { x: 10, y: 5 }), placing)
  if (insert.clip) Object.assign(insert.clip, { inverted: false, showFrame: false })
  const line = makeLine({ x: 0, y: 0 }, { x: 100, y: 0 })
  const [left] = trimEntity(line, [insert], { x: 99, y: 0 }, doc)!.replace
  expect(left.type === 'LINE' && left.p2.x).toBeCloseTo(x, 9)
})

test('a pick just past the end of a polyline cuts that end off', () => {
  const [top, tip] = [
    { x: 59.278, y: 51.982 },
    { x: 41.456, y: 13.029 },
  ]
  const edge = makeLine({ x: 30, y: 20 }, { x: 60, y: 30 })
  for (let angle = 3; angle < 5; angle += 0.05) {
    const pick = { x: tip.x + 0.1 * Math.cos(angle), y: tip.y + 0.1 * Math.sin(angle) }
    const [left] = trimEntity(makePolyline([top, tip]), [edge], pick)!.replace
    expect(left).toMatchObject({ vertices: [top, { y: expect.closeTo(25.76, 2) }] })
  }
})
