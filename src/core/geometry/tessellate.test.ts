import { describe, expect, test } from 'vitest'
import { addBlock, newDocument } from '../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeHatch,
  makeInsert,
  makeLine,
  makePoint,
  makePolyline,
  makeRect,
  makeSolid,
  makeSpline,
  makeXline,
} from '../model/entities.ts'
import type { Entity, FaceEntity, Point, XlineEntity } from '../model/types.ts'
import { hatchLoopPoints } from './curvePoints.ts'
import { boxOfPoints, dist } from './matrix.ts'
import { clipInfinite, tessellate } from './tessellate.ts'

const point = (x: number, y: number) => ({ x, y })
const count = (e: Entity, tol = 0) => tessellate(e, null, tol)[0].length

test.each([
  ['a circle of any radius', makeCircle(point(0, 0), 0.1), 0, 51],
  ['a huge circle', makeCircle(point(0, 0), 1e6), 0, 51],
  ['a circle within a tolerance', makeCircle(point(0, 0), 1), 0.01, 24],
  ['a larger one within the same', makeCircle(point(0, 0), 1000), 0.01, 704],
  ['the smallest arc', makeArc(point(0, 0), 5, 0, 0.05), 0, 3],
  ['an arc with equal angles, a full circle', makeArc(point(0, 0), 1, 40, 40), 0, 51],
  ['a circle without radius', makeCircle(point(3, 3), 0), 0, 2],
  ['a spline', makeSpline({ ctrl: [0, 1, 2, 3].map((x) => point(x, x * x)) }), 0.005, 129],
  ['a spline of two points', makeSpline({ ctrl: [point(0, 0), point(1, 0)] }), 0, 33],
  [
    'a large spline',
    makeSpline({ ctrl: Array.from({ length: 200 }, (_, x) => point(x, 0)) }),
    0,
    2001,
  ],
])('%s takes this many points', (_, entity, tol, expected) => {
  expect(count(entity, tol)).toBe(expected)
})

test('a spline through fit points has each of them as a vertex', () => {
  const fit = [point(0, 0), point(3, 4), point(7, 1)]
  const [outline] = tessellate(makeSpline({ fit }))
  expect(outline).toHaveLength(33)
  for (const p of fit) expect(Math.min(...outline.map((q) => dist(p, q)))).toBeLessThan(1e-12)
})

test('a damaged degree shows the control polygon at once', () => {
  const ctrl = Array.from({ length: 3001 }, (_, x) => point(x, x % 7))
  expect(tessellate(makeSpline({ degree: 3000, ctrl }))).toEqual([ctrl])
})

test('closed outlines end with a copy of their first point', () => {
  const corners = [point(0, 0), point(1, 0), point(0, 1), point(1, 1)]
  const [solid] = tessellate(makeSolid(corners))
  expect(solid).toEqual([corners[0], corners[1], corners[3], corners[2], corners[0]])
  const triangle = makePolyline([{ ...corners[0], bulge: 1 }, corners[0], corners[1]], true)
  const [outline] = tessellate(triangle)
  expect(outline).toEqual([corners[0], corners[0], corners[1], corners[0]])
  expect(outline[3]).not.toBe(outline[0])
})

test('hidden and collapsed edges of a face are left out', () => {
  const corners = [point(0, 0), point(1, 0), point(1, 1), point(1, 1)]
  const face: FaceEntity = { ...makePoint(corners[0]), type: '3DFACE', pts: corners, inv: 0 }
  expect(tessellate(face)).toHaveLength(3)
  expect(tessellate({ ...face, inv: 15 })).toEqual([])
})

test('a clockwise hatch edge runs against its stored angles', () => {
  const points = hatchLoopPoints({
    closed: true,
    segs: [{ type: 'arc', c: point(0, 0), r: 1, a0: 0, a1: 90, ccw: false }],
  })
  expect(points[0]).toEqual(point(1, expect.closeTo(0) as unknown as number))
  expect(points[points.length - 1].y).toBeCloseTo(-1)
})

test('endless lines are cut to a box', () => {
  const box = { minx: 0, miny: 0, maxx: 10, maxy: 10 }
  expect(clipInfinite(point(5, 20), point(1, 0), false, box)).toBeNull()
  expect(clipInfinite(point(5, 5), point(1, 0), true, box)).toEqual([point(5, 5), point(10, 5)])
  expect(clipInfinite(point(-5, 5), point(-1, 0), true, box)).toBeNull()
  expect(tessellate(makeXline('XLINE', point(0, 0), point(1, 0)) as XlineEntity)).toEqual([])
})

describe('what blocks draw', () => {
  const doc = newDocument()
  const line = makeLine(point(1, 0), point(2, 0))
  addBlock(doc, 'INNER', point(1, 0), [line])
  addBlock(doc, 'OUTER', point(0, 0), [makeInsert('INNER', point(0, 0), { rot: 45 })])
  const self = addBlock(doc, 'SELF', point(0, 0), [line])
  for (let i = 0; i < 10; i++) self.entities.push(makeInsert('SELF', point(i, i)))

  test('is placed, turned and leaned as it is drawn', () => {
    const [[from, to]] = tessellate(makeInsert('OUTER', point(10, 0), { sx: 2 }), doc)
    const half = Math.SQRT1_2
    expect(from).toEqual(point(10, 0))
    expect(dist(to, point(10 + 2 * half, half))).toBeLessThan(1e-12)
  })

  test('ends at a block inside itself', () => {
    expect(tessellate(makeInsert('SELF', point(0, 0)), doc)).toHaveLength(1)
  })

  test('is nothing without the block or the document', () => {
    expect(tessellate(makeInsert('MISSING', point(0, 0)), doc)).toEqual([])
    expect(tessellate(makeInsert('INNER', point(0, 0)))).toEqual([])
  })

  test('is cut to the clip of its INSERT', () => {
    const insert = makeInsert('INNER', point(10, 0), { cols: 2, colSp: 5 })
    const clip = { pts: [point(1.5, -1), point(3, 1)], inverted: false, showFrame: true }
    const outlines = tessellate({ ...insert, clip }, doc)
    expect(outlines.map(([a, b]) => [a.x, b.x])).toEqual([
      [10.5, 11],
      [15.5, 16],
    ])
  })

  test.each<[string, string, clip: [Point, Point], ends: number[]]>([
    ['within a picture', 'PICTURE', [point(2, 1), point(12, 5)], [2, 1, 8, 5]],
    ['within a fill that it cuts on all sides', 'FILL', [point(1, 1), point(5, 4)], [1, 1, 5, 4]],
    ['but not in a hole', 'FILL', [point(4, 4), point(5, 5)], []],
  ])('ends at the clip %s', (_where, name, pts, ends) => {
    const frame = { u: point(1, 0), v: point(0, 1), size: point(8, 6) }
    const picture = { ...makePoint(point(0, 0)), ...frame, type: 'IMAGE' } as unknown as Entity
    const square = (from: number, to: number) => ({
      pts: makeRect(point(from, from), point(to, to)).vertices,
      closed: true,
    })
    addBlock(doc, 'PICTURE', point(0, 0), [picture])
    addBlock(doc, 'FILL', point(0, 0), [makeHatch([square(0, 9), square(3, 6)])])
    const clip = { pts, inverted: false, showFrame: true }
    const corners = tessellate({ ...makeInsert(name, point(0, 0)), clip }, doc).flat()
    expect(Object.values(boxOfPoints(corners) ?? {})).toEqual(ends)
  })
})

test('points are fresh: changing them leaves the entity alone', () => {
  const vertices: Point[] = [point(0, 0), point(1, 0), point(1, 1)]
  const entities = [
    makePolyline(vertices),
    makeHatch([{ pts: vertices.map((v) => ({ ...v, bulge: 0 })), closed: true }]),
  ]
  for (const entity of entities) {
    const before = JSON.stringify(entity)
    for (const p of tessellate(entity).flat()) p.x = 99
    expect(JSON.stringify(entity)).toBe(before)
  }
})
