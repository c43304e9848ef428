import fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { copyEntity } from '../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeDimension,
  makeEllipse,
  makeHatch,
  makeInsert,
  makeMText,
  makePoint,
  makePolyline,
  makeSpline,
  makeText,
} from '../model/entities.ts'
import type {
  Entity,
  HatchEntity,
  Matrix,
  OleFrameEntity,
  Point,
  ProxyEntity,
  ViewportEntity,
} from '../model/types.ts'
import { CLOSELY } from './chords.ts'
import { patternLines } from './hatch/hatchPatterns.ts'
import { distToSegment } from './intersect.ts'
import {
  apply,
  compose,
  DEG,
  dist,
  IDENTITY,
  invert,
  isSimilarity,
  mirrorLine,
  rotation,
  scaling,
  TAU,
  translation,
} from './matrix.ts'
import { tessellate } from './tessellate.ts'
import { transformEntity, transformViewport } from './transform.ts'

const point = (x: number, y: number) => ({ x, y })
const FLIP_X = scaling(-1, 1)
const FLIP_Y = scaling(1, -1)
const shear = expect.objectContaining({ code: 'SHEAR' })
const about = (value: number) => expect.closeTo(value, 6)

describe.each([point(0, 0), point(500000, 5400000)])('shapes at ($x, $y)', (origin) => {
  const at = (x: number, y: number): Point => point(origin.x + x, origin.y + y)
  const shapes: Entity[] = [
    makeCircle(at(1, 2), 3),
    makeArc(at(1, 2), 3, 20, 250),
    makeEllipse(at(0, 1), point(3, 1), 0.4, 0.5, 4),
    makePolyline([{ ...at(0, 0), bulge: 0.7 }, at(4, 0), { ...at(5, 5), bulge: -2 }], true),
    makeSpline({ ctrl: [at(0, 0), at(1, 5), at(4, -2), at(6, 3)], weights: [1, 2, 1, 3] }),
    makeSpline({ ctrl: [], fit: [at(0, 0), at(1, 5), at(4, -2), at(6, 3)] }),
    makeSpline({ ctrl: [], fit: [at(0, 0), at(1, 5), at(6, 3)], closed: true }),
  ]

  /** How far the points of one outline lie from the other's chords. */
  function stray(points: Point[], outline: Point[]): number {
    const toOutline = (p: Point) => {
      let least = Infinity
      for (let i = 1; i < outline.length; i++) {
        least = Math.min(least, distToSegment(p, outline[i - 1], outline[i]))
      }
      return least
    }
    return Math.max(...points.map(toOutline))
  }

  /** A new start or sense is the same shape. Chords lie up to 0.2% of a radius, here at most 6, off it. */
  function expectSameOutline([a]: Point[][], [b]: Point[][]): void {
    expect(Math.max(stray(a, b), stray(b, a))).toBeLessThan(0.03)
    const isRing = dist(b[0], b[b.length - 1]) < 1e-6
    if (isRing) return
    const ends = [a[0], a[a.length - 1]]
    const gap = (p: Point) => Math.min(...ends.map((end) => dist(p, end)))
    expect(Math.max(gap(b[0]), gap(b[b.length - 1]))).toBeLessThan(1e-6)
  }

  const matrices = fc
    .record({
      angle: fc.double({ min: -4, max: 4, noNaN: true }),
      sx: fc.double({ min: 0.5, max: 2, noNaN: true }),
      sy: fc.double({ min: 0.5, max: 2, noNaN: true }),
      kind: fc.constantFrom('even', 'mirrored', 'uneven'),
    })
    .map(({ angle, sx, sy, kind }): Matrix => {
      const scale =
        kind === 'even'
          ? scaling(sx)
          : scaling(kind === 'mirrored' ? -sx : sx, kind === 'mirrored' ? sx : sy)
      const local = compose(rotation(angle), scale)
      return compose(
        translation(origin.x + 7, origin.y),
        compose(local, translation(-origin.x, -origin.y)),
      )
    })

  test.each(shapes.map((shape) => [shape.type, shape] as const))(
    'a transformed %s lies where its points go, and comes back',
    (type, shape) => {
      fc.assert(
        fc.property(matrices, (m) => {
          const moved = transformEntity(shape, m)
          if (type !== 'ELLIPSE' && moved.type !== 'ELLIPSE') {
            const direct = tessellate(shape).map((outline) => outline.map((p) => apply(m, p)))
            expectSameOutline(tessellate(moved), direct)
          }
          expectSameOutline(tessellate(transformEntity(moved, invert(m))), tessellate(shape))
        }),
        { numRuns: 60 },
      )
    },
  )
})

test.each<[string, Entity, Matrix, object]>([
  [
    'a circle under an uneven scale',
    makeCircle(point(0, 0), 1),
    scaling(2, 1),
    { type: 'ELLIPSE', major: point(2, 0), ratio: 0.5, a0: 0, a1: TAU },
  ],
  [
    'an arc under an uneven scale',
    makeArc(point(0, 0), 1, 0, 90),
    scaling(1, 2),
    {
      major: { x: about(0), y: about(2) },
      ratio: about(0.5),
      a0: about(1.5 * Math.PI),
      a1: about(TAU),
    },
  ],
  ['a mirrored arc', makeArc(point(0, 0), 1, 0, 90), FLIP_X, { a0: 90, a1: 180 }],
  [
    'a mirrored elliptical arc',
    makeEllipse(point(0, 0), point(2, 0), 0.5, 0, TAU / 4),
    FLIP_Y,
    { major: { x: 2 }, ratio: 0.5, a0: about(1.5 * Math.PI), a1: about(TAU) },
  ],
  ['text mirrored sideways', makeText(point(3, 0), 1, 'a'), FLIP_X, { p: { x: -3 }, rot: 0 }],
  [
    'text mirrored upside down',
    makeText(point(0, 0), 1, 'a', { rot: 30 }),
    FLIP_Y,
    { rot: about(330) },
  ],
  [
    'a text with heights and indents of its own',
    makeMText(point(0, 0), 2, '\\pi-1.5,l2,t2,c4;\\H3;A \\H2x;B \\\\H4;\\P\\pxi1,l2;C'),
    scaling(10),
    { height: 20, text: '\\pi-15,l20,t20,c40;\\H30;A \\H2x;B \\\\H4;\\P\\pxi1,l2;C' },
  ],
  [
    'an evenly placed block',
    makeInsert('B', point(0, 0), { sx: 2 }),
    scaling(1, 2),
    { sx: 2, sy: 2, rot: 0 },
  ],
  ['a mirrored block', makeInsert('B', point(0, 0)), FLIP_X, { sx: 1, sy: -1, rot: 180 }],
  [
    'a moved block',
    makeInsert('B', point(0, 0), { sx: 3, sy: 0.1, rot: 33.3 }),
    translation(5, 0),
    { p: { x: 5, y: 0 }, sx: 3, sy: 0.1, rot: 33.3 },
  ],
  [
    'a turned array',
    makeInsert('B', point(0, 0), { rot: 30, colSp: 4, rowSp: 3 }),
    scaling(2),
    { rot: about(30), colSp: about(8), rowSp: about(6) },
  ],
  [
    'a dimension that can not be rebuilt',
    makeDimension('*D1', { p: point(1, 1) }),
    translation(5, 0),
    { type: 'INSERT', block: '*D1', p: { x: 5, y: 0 }, rot: 0, cols: 1 },
  ],
])('%s', (_, entity, m, expected) => {
  expect(transformEntity({ ...entity, id: 7 }, m)).toMatchObject({ id: 7, ...expected })
})

test('a polyline is scaled with its widths; its arcs are flattened where they would not stay round', () => {
  const vertices = [{ ...point(0, 0), bulge: 0.5, sw: 1, ew: 2 }, point(2, 0)]
  const source = {
    ...makePolyline(vertices, true),
    vertices: vertices.map((v) => ({ bulge: 0, ...v })),
  }
  expect(transformEntity(source, FLIP_X)).toMatchObject({
    vertices: [{ bulge: -0.5, sw: 1, ew: 2 }, {}],
  })
  expect(transformEntity({ ...source, width: 0.3 }, scaling(2, 2))).toMatchObject({
    width: 0.6,
    vertices: [{ bulge: 0.5, sw: 2, ew: 4 }, {}],
  })
  const { vertices: flat } = transformEntity(source, scaling(1, 2)) as typeof source
  expect(flat.length).toBeGreaterThan(5)
  expect(flat.every((v) => v.bulge === 0)).toBe(true)
  expect(dist(flat[0], flat[flat.length - 1])).toBeGreaterThan(0.1)
})

test('a flat arc that is stretched stays within a five-thousandth of its length', () => {
  const street = makePolyline([{ ...point(0, 0), bulge: 0.1 }, point(80, 0)])
  const { vertices } = transformEntity(street, scaling(1, 1.02)) as typeof street
  vertices.slice(1).forEach((to, i) => {
    const middle = point((vertices[i].x + to.x) / 2, (vertices[i].y + to.y) / 2.04)
    expect(Math.abs(dist(middle, point(40, 198)) - 202)).toBeLessThan(80 / 5000)
  })
})

test.each([
  [0, point(1, 1), 45],
  [0, point(1, 0), 135],
  [20, point(0, 1), 115],
])(
  'a library pattern at %i°, mirrored along %o, has lines and an angle that agree',
  (angle, axis, seen) => {
    const square = [point(0, 0), point(9, 0), point(9, 9)].map((p) => ({ ...p, bulge: 0 }))
    const look = { solid: false, pattern: 'ANSI31', angle }
    const hatch = makeHatch([{ pts: square, closed: true }], look)
    const mirrored = transformEntity(hatch, mirrorLine(point(0, 0), axis)) as HatchEntity
    expect(mirrored.loops[0].pts).toHaveLength(3)
    const [asNamed] = patternLines('ANSI31', 1, mirrored.angle ?? 0) ?? []
    for (const line of [mirrored.patLines?.[0], asNamed]) {
      expect(((line?.angle ?? 0) + 360) % 180).toBeCloseTo(seen)
    }
  },
)

test('a library pattern goes where its hatch goes', () => {
  const tiles = makeHatch([], { solid: false, pattern: 'NET' })
  const moved = transformEntity(tiles, translation(-12, 5)) as HatchEntity
  expect(moved.patLines?.map(({ base }) => base)).toEqual([point(-12, 5), point(-12, 5)])
})

test('what an entity can not represent is refused', () => {
  const head = makePoint(point(0, 0))
  const proxy: ProxyEntity = { ...head, type: 'PROXY', name: 'x', parts: [] }
  const ole = {
    ...head,
    type: 'OLE2FRAME',
    p1: point(0, 2),
    p2: point(3, 0),
  } as unknown as OleFrameEntity
  const turned = makeInsert('B', point(0, 0), { rot: 30, sx: 2 })
  const small = makeInsert('B', point(0, 0), { rot: 45, sx: 0.001, sy: 0.001 })
  for (const [entity, m] of [
    [proxy, IDENTITY],
    [ole, rotation(0.8)],
    [turned, scaling(1, 2)],
    [small, scaling(1, 0.5)],
  ] as const) {
    expect(() => transformEntity(entity, m)).toThrow(shear)
  }
  const upright = transformEntity(ole, rotation(Math.PI / 2))
  expect(upright).toMatchObject({
    p1: { x: about(-2), y: about(3) },
    p2: { x: about(0), y: about(0) },
  })
})

test('a viewport keeps an upright frame and shows the model at the same scale', () => {
  const sheetWindow = {
    ...makePoint(point(0, 0)),
    type: 'VIEWPORT',
    c: point(0, 0),
    width: 4,
    height: 2,
    viewHeight: 20,
    twist: 0,
  } as unknown as ViewportEntity
  expect(transformViewport(sheetWindow, scaling(2, 1))).toMatchObject({
    sheetWindow: { width: 8, height: 2, viewHeight: 20 },
    ring: null,
  })
  expect(transformViewport(sheetWindow, rotation(Math.PI / 2))).toMatchObject({
    sheetWindow: {
      width: about(2),
      height: about(4),
      viewHeight: about(40),
      twist: about(Math.PI / 2),
    },
    ring: null,
  })
  const { sheetWindow: leaning, ring } = transformViewport(sheetWindow, rotation(45 * DEG))
  expect([leaning.width, leaning.twist]).toEqual([about(6 * Math.SQRT1_2), about(Math.PI / 4)])
  expect(ring).toHaveLength(4)
  expect(() => transformEntity(sheetWindow, rotation(45 * DEG))).toThrow(shear)
})

test('copies share nothing with their source and leave out what they are told to', () => {
  const text = makeText(point(0, 0), 1, 'a')
  const source = {
    ...text,
    attrib: { tag: 'T', flags: 0 },
    xdata: JSON.parse('{"__proto__":[[1000,"x"]]}'),
  }
  const copy = copyEntity(source, 'attrib')
  expect(copy.attrib).toBeUndefined()
  expect(Object.keys(copy.xdata)).toEqual(['__proto__'])
  expect(copy.p).not.toBe(source.p)
  const piece = transformEntity({ ...text, parent: makeInsert('B', point(0, 0)) }, IDENTITY)
  expect('parent' in piece).toBe(false)
})

test('a hatch keeps its arcs where circles stay round, and its area everywhere', () => {
  const arc = { type: 'arc', c: point(3, 1), r: 2, a0: 20, a1: 200, ccw: false } as const
  const hatch = makeHatch([{ segs: [arc], closed: true }])
  for (const m of [rotation(0.7, 4, 5), mirrorLine(point(1, 2), point(4, 9)), scaling(1, 3)]) {
    const placed = transformEntity(hatch, m) as HatchEntity
    expect(placed.loops[0].segs?.[0].type).toBe(isSimilarity(m) ? 'arc' : undefined)
    const [seen] = tessellate(placed, null, CLOSELY)
    for (const [i, p] of tessellate(hatch, null, CLOSELY)[0].entries()) {
      expect(dist(seen[i], apply(m, p))).toBeLessThan(1e-9)
    }
  }
})
