import { describe, expect, test } from 'vitest'
import { addBlock, addEntity, addLayer, newDocument } from '../../model/document.ts'
import {
  makeCircle,
  makeEllipse,
  makeInsert,
  makeLine,
  makePolyline,
  makeRect,
  makeSpline,
  makeText,
} from '../../model/entities.ts'
import type { Entity, Point } from '../../model/types.ts'
import { SpatialIndex } from '../../pick/spatialIndex.ts'
import { signedLoopArea } from '../measure.ts'
import { type BoundaryOptions, findBoundary, findBoundaryNearby } from './boundary.ts'
import { Effort } from './effort.ts'

const point = (x: number, y: number): Point => ({ x, y })

describe.each([
  ['at the origin', { x: 0, y: 0 }],
  ['on a survey grid', { x: 500000, y: 5400000 }],
])('%s', (_where, origin) => {
  const at = (x: number, y: number): Point => ({ x: origin.x + x, y: origin.y + y })
  const rect = (x1: number, y1: number, x2: number, y2: number) => makeRect(at(x1, y1), at(x2, y2))
  const line = (x1: number, y1: number, x2: number, y2: number) => makeLine(at(x1, y1), at(x2, y2))
  const circle = (x: number, y: number, r: number) => makeCircle(at(x, y), r)
  const round = (r: number) => Math.PI * r * r
  /** The areas of the outline and its islands (those negative), or null. */
  const areas = (entities: Entity[], p: Point, options: BoundaryOptions = {}) =>
    findBoundary({ ...newDocument(), entities }, p, options)?.map(({ pts }) =>
      signedLoopArea(pts),
    ) ?? null

  const room = rect(0, 0, 10, 10)
  const pool = makeEllipse(at(5, 5), { x: 2.4, y: 3.2 }, 0.5)
  const needle = makeEllipse(at(5, 5), { x: 4, y: 0 }, 0.001, 2, 2 + 2 * Math.PI)
  const pillar = circle(5, 5, 2)
  const markup = { ...pillar, xdata: { KELVANE_MARKUP: [] } }
  test.each<[string, Entity[], Point, number[] | null]>([
    ['a circle, at its centre', [pillar], at(5, 5), [round(2)]],
    ['a small room', [rect(0, 0, 4, 4)], at(1, 1), [16]],
    ['a room with a pillar', [room, pillar], at(1, 1), [100, -round(2)]],
    ['a room with a review markup', [room, markup], at(1, 1), [100]],
    ['the pillar', [room, pillar], at(5, 6.99), [round(2)]],
    ['a pillar with a core', [room, pillar, rect(4, 4, 6, 6)], at(5, 6.9), [round(2), -4]],
    ['only the outermost islands', [room, pillar, rect(4, 4, 6, 6)], at(1, 1), [100, -round(2)]],
    ['a divided room', [room, line(-5, 4, 15, 4)], at(1, 1), [40]],
    [
      'walls that end on one another',
      [line(0, 0, 9, 0), line(0, 0, 0, 9), line(4, 0, 4, 9), line(-2, 5, 4, 5)],
      at(1, 1),
      [20],
    ],
    [
      'a side of two lines that lie on one another for a while',
      [line(0, 0, 6, 0), line(4, 0, 9, 0), line(9, 0, 9, 9), line(9, 9, 0, 0)],
      at(8, 1),
      [40.5],
    ],
    ['a loose end', [room, line(0, 5, 3, 5)], at(1, 1), [100]],
    ['a bridge to an island', [room, pillar, line(0, 5, 3, 5)], at(1, 1), [100, -round(2)]],
    ['an overlap', [room, rect(6, 6, 20, 20)], at(7, 7), [16]],
    ['what an overlap leaves', [room, rect(6, 6, 20, 20)], at(1, 1), [84]],
    ['doubled lines', [room, rect(0, 0, 10, 10), line(2, 0, 12, 0)], at(1, 1), [100]],
    ['a circle touching a side', [room, circle(5, 8, 2)], at(1, 1), [100 - round(2)]],
    [
      'a circle touching a line inside',
      [room, line(0, 3, 10, 3), circle(5, 5, 2)],
      at(1, 4),
      [70 - round(2)],
    ],
    ['outside', [room], at(20, 5), null],
    ['an ellipse', [pool], at(5, 5), [round(4) / 2]],
    ['a narrow ellipse', [needle], at(5, 5), [round(4) / 1000]],
    ['a room with an ellipse', [room, pool], at(1, 1), [100, -round(4) / 2]],
    ['an open shape', [line(0, 0, 9, 0), line(0, 0, 0, 9)], at(1, 1), null],
    ['text', [room, makeText(at(5, 5), 2, 'TEXT')], at(5.5, 5.5), [100]],
  ])('%s', (_name, entities, p, expected) => {
    expect(areas(entities, p)).toEqual(expected?.map((area) => expect.closeTo(area, 5)) ?? null)
  })

  test('arcs stay arcs', () => {
    const [loop] = findBoundary({ ...newDocument(), entities: [pillar] }, at(5, 5))!
    expect(loop.pts.map(({ bulge }) => bulge)).toEqual([expect.closeTo(1, 9), expect.closeTo(1, 9)])
  })

  test('a spline bounds with its curve, except where something crosses it', () => {
    const corners = [at(0, 0), at(0, 10), at(10, 10), at(10, 0)]
    const arch = makeSpline({ degree: 3, ctrl: corners })
    const floor = line(0, 0, 10, 0)
    // A cubic curve within a square takes up three fifths of it.
    expect(areas([arch, floor], at(5, 1))).toEqual([expect.closeTo(60, 4)])
    expect(areas([arch, floor, line(5, -1, 5, 9)], at(4, 1))).toEqual([expect.closeTo(30, 1)])
  })

  test('a gap closes within its tolerance', () => {
    const gap = [makePolyline([at(0.01, 0), at(10, 0), at(10, 10), at(0, 10), at(0, 0.01)])]
    expect(areas(gap, at(1, 1))).toBeNull()
    expect(areas(gap, at(1, 1), { gapTol: 0.05 })).toEqual([expect.closeTo(100, 0)])
  })

  test('blocks bound regions, on the layer they are inserted on', () => {
    const doc = newDocument()
    addLayer(doc, { name: 'Walls' })
    addBlock(doc, 'Wall', { x: 0, y: 0 }, [makeLine({ x: 0, y: 0 }, { x: 1, y: 0 })])
    // A line turned inside a block that is scaled unequally.
    addBlock(doc, 'Side', { x: 0, y: 0 }, [makeInsert('Wall', { x: 0, y: 0 }, { rot: 45 })])
    addEntity(doc, makePolyline([at(10, 10), at(0, 0), at(10, 0)]))
    const closing = makeInsert('Side', at(10, 0), { sx: 0, sy: 10 * Math.SQRT2 })
    addEntity(doc, { ...closing, layer: 'Walls' })
    const [loop] = findBoundary(doc, at(8, 2)) ?? []
    expect(signedLoopArea(loop.pts)).toBeCloseTo(50)
    doc.layers.get('Walls')!.frozen = true
    expect(findBoundary(doc, at(8, 2))).toBeNull()
  })

  test('only what touches the view counts', () => {
    const view = {
      minx: origin.x + 1,
      miny: origin.y - 5,
      maxx: origin.x + 20,
      maxy: origin.y + 20,
    }
    const sides = [line(0, 0, 10, 0), line(10, 0, 10, 10), line(10, 10, 0, 10), line(0, 10, 0, 0)]
    expect(areas(sides, at(5, 5))).toEqual([expect.closeTo(100, 5)])
    expect(areas(sides, at(5, 5), { view })).toBeNull()
  })

  test.each<[string, number, number, number[]]>([
    ['beside the clip, what it hides bounds nothing', 25, 2, [10_000, -1]],
    ['nor does it in the hidden part of a room', 11, 2, [10_000, -1]],
    ['nor beside what shows', 3, 3, [10_000, -1]],
    ['a room that is cut keeps its walls', 7, 2, [32]],
  ])('of a clipped plan: %s', (_what, x, y, expected) => {
    const doc = newDocument()
    const corners = [point(5, 0), point(13, 0), point(13, 4), point(5, 4)]
    const walls = corners.map((corner, i) => makeLine(corner, corners[(i + 1) % 4]))
    const house = makeRect(point(1, 1), point(2, 2))
    const frame = makeRect(point(-30, -30), point(60, 30))
    addBlock(doc, 'Plan', point(0, 0), [house, ...walls, frame, makeCircle(point(20, 0), 2)])
    const clip = { pts: [point(0, -1), point(9, 6)], inverted: false, showFrame: true }
    addBlock(doc, 'Site', point(0, 0), [{ ...makeInsert('Plan', point(0, 0)), clip }])
    addEntity(doc, makeInsert('Site', origin))
    addEntity(doc, rect(-50, -50, 50, 50))
    const areas = findBoundary(doc, at(x, y))?.map(({ pts }) => signedLoopArea(pts))
    expect(areas).toEqual(expected.map((area) => expect.closeTo(area)))
  })

  test('a room drawn over a clipped plan is not divided by a hidden wall', () => {
    const doc = newDocument()
    const room = makeRect(point(0, 0), point(20, 8))
    addBlock(doc, 'Plan', point(0, 0), [room, makeLine(point(15, 0), point(15, 8))])
    const clip = { pts: [point(-1, -1), point(9, 9)], inverted: false, showFrame: true }
    addEntity(doc, { ...makeInsert('Plan', origin), clip })
    addEntity(doc, rect(0, 0, 20, 8))
    const areas = findBoundary(doc, at(3, 3))?.map(({ pts }) => signedLoopArea(pts))
    expect(areas).toEqual([expect.closeTo(160)])
  })
})

test('a block of endless arrays does not hang the search', () => {
  const doc = newDocument()
  const endless = { cols: 32767, rows: 32767, colSp: 1, rowSp: 1 }
  addBlock(doc, 'A', { x: 0, y: 0 }, [makeInsert('A', { x: 0, y: 0 }, endless)])
  addEntity(doc, makeInsert('A', { x: 0, y: 0 }, endless))
  addEntity(doc, makeRect({ x: 0, y: 0 }, { x: 4, y: 4 }))
  expect(findBoundary(doc, { x: 1, y: 1 })).toHaveLength(1)
})

test('outlines stacked by nested blocks bound once, and a search without end is given up', () => {
  const doc = newDocument()
  const origin = { x: 0, y: 0 }
  addBlock(doc, 'B0', origin, [makeLine(origin, { x: 1, y: 1 })])
  for (let i = 1; i <= 5; i++) {
    addBlock(doc, `B${i}`, origin, Array(10).fill(makeInsert(`B${i - 1}`, origin)))
  }
  addEntity(doc, makeInsert('B5', origin))
  addEntity(doc, makeRect(origin, { x: 4, y: 4 }))
  const view = { minx: -9, miny: -9, maxx: 9, maxy: 9 }
  expect(findBoundaryNearby(new SpatialIndex(doc), { x: 1, y: 2 }, view)).toHaveLength(1)

  for (let i = 0; i < 50; i++) addEntity(doc, makeCircle({ x: i / 100, y: 0 }, 5))
  expect(() => findBoundary(doc, { x: 1, y: 2 }, { effort: new Effort(500_000) })).toThrow(
    expect.objectContaining({ code: 'TOO_MANY' }),
  )
})

test.each([
  ['rows', (i: number) => makeLine({ x: 1, y: i / 100 }, { x: 99, y: i / 100 })],
  ['columns', (i: number) => makeLine({ x: i / 100, y: 1 }, { x: i / 100, y: 99 })],
])('%s of long lines that touch nothing cost little', (_name, lineAt) => {
  const doc = newDocument()
  addEntity(doc, makeRect({ x: 0, y: 0 }, { x: 100, y: 100 }))
  for (let i = 100; i < 9900; i++) addEntity(doc, lineAt(i))
  const effort = new Effort(1_000_000)
  expect(findBoundary(doc, { x: 50.005, y: 50.005 }, { effort })).toHaveLength(1)
})

describe('in a large drawing, looking only around the point finds', () => {
  const doc = newDocument()
  const side = 40
  for (let row = 0; row <= side; row++) {
    for (let k = 0; k < side; k++) {
      addEntity(doc, makeLine({ x: k, y: row }, { x: k + 1, y: row }))
      addEntity(doc, makeLine({ x: row, y: k }, { x: row, y: k + 1 }))
    }
  }
  addEntity(doc, makeCircle({ x: 7.5, y: 7.5 }, 0.25))
  addEntity(doc, makeRect({ x: -20, y: -20 }, { x: 60, y: 60 }))
  const index = new SpatialIndex(doc)
  const view = { minx: -90, miny: -90, maxx: 90, maxy: 90 }
  test.each<[string, Point, number[] | null]>([
    ['a room', { x: 20.5, y: 20.5 }, [1]],
    ['a room with a pillar', { x: 7.1, y: 7.1 }, [1, -Math.PI / 16]],
    ['the yard around all rooms', { x: -1, y: 20.5 }, [6400, -1600]],
    ['nothing outside', { x: -50, y: 20.5 }, null],
  ])('%s', (_name, p, expected) => {
    const areas = findBoundaryNearby(index, p, view)?.map(({ pts }) => signedLoopArea(pts)) ?? null
    expect(areas).toEqual(expected?.map((area) => expect.closeTo(area, 5)) ?? null)
  })
})

test('a small file with an array of a billion cells is refused at once', () => {
  const doc = newDocument()
  const cross = [makeLine({ x: 0, y: 0 }, { x: 1, y: 1 }), makeLine({ x: 0, y: 1 }, { x: 1, y: 0 })]
  addBlock(doc, 'B', { x: 0, y: 0 }, cross)
  const array = { ...makeInsert('B', { x: 0, y: 0 }), cols: 32767, rows: 32767, colSp: 1, rowSp: 1 }
  addEntity(doc, array)
  const started = process.cpuUsage()
  expect(() => findBoundary(doc, { x: 5, y: 5.5 })).toThrow('Too many objects')
  expect(process.cpuUsage(started).user).toBeLessThan(5_000_000)
})
