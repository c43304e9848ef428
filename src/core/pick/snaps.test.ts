import { describe, expect, test } from 'vitest'
import { addBlock, addEntity, newDocument } from '../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makeHatch,
  makeInsert,
  makeLine,
  makePolyline,
  makeSpline,
  makeXline,
} from '../model/entities.ts'
import type { Entity, Point } from '../model/types.ts'
import { cleanModes, parseAngles, type SnapKind } from './snapModes.ts'
import { findSnap } from './snaps.ts'
import { SpatialIndex } from './spatialIndex.ts'
import { directionAt, geometricCenter, tangentPoints } from './specialSnaps.ts'

const at = (x: number, y: number): Point => ({ x, y })
const only = (...kinds: SnapKind[]) => ({ kinds: new Set(kinds), budgetMs: 1e6 })

function indexOf(...entities: Entity[]): SpatialIndex {
  const doc = newDocument()
  for (const entity of entities) addEntity(doc, entity)
  return new SpatialIndex(doc)
}

describe('the snap under the pointer', () => {
  const cross = () => indexOf(makeLine(at(0, 0), at(10, 0)), makeLine(at(1, -1), at(1, 1)))

  test('is the most important kind, however near the others are', () => {
    const index = cross()
    expect(findSnap(index, at(1, 0), 1.2)).toEqual({ x: 0, y: 0, kind: 'end', id: 1 })
    expect(findSnap(index, at(1, 0), 0.9, { budgetMs: 1e6 })).toMatchObject({ kind: 'int', id: 1 })
    expect(findSnap(index, at(1, 0), 1.2, only('near'))).toMatchObject({ kind: 'near' })
    expect(findSnap(index, at(5, 5), 1)).toBeNull()
  })

  test('is the centre of a hole that is pointed at, whatever lies between it and the rim', () => {
    const mark = makeLine(at(-0.25, 0), at(0.25, 0))
    const index = indexOf(mark, makeCircle(at(0, 0), 1), makeLine(at(0, -0.6), at(0, -9)))
    expect(findSnap(index, at(0.15, 0), 1)).toMatchObject({ kind: 'cen', x: 0, y: 0 })
    expect(findSnap(index, at(0, -0.7), 1)).toMatchObject({ kind: 'end', y: -0.6 })
    expect(findSnap(index, at(0, -0.4), 1, only('int', 'cen'))).toMatchObject({ kind: 'cen' })
    expect(findSnap(index, at(0, -0.7), 1, only('int', 'cen'))).toMatchObject({ kind: 'int' })
    const pad = indexOf(makeCircle(at(0, 0), 0.2), makeLine(at(0.2, 0), at(9, 0)))
    expect(findSnap(pad, at(0.2, 0), 1)).toMatchObject({ kind: 'end', x: 0.2 })
  })

  test('is only a point of an entity itself once the time is up', () => {
    let time = 0
    const now = () => (time += 100)
    expect(
      findSnap(cross(), at(1, 0), 0.9, { ...only('int', 'near'), budgetMs: 8, now }),
    ).toBeNull()
    expect(findSnap(cross(), at(0.5, 0), 0.9, { now })).toMatchObject({ kind: 'end' })
  })

  test.each<[SnapKind, Point, Point, Point]>([
    ['per', at(3, 5), at(3.2, 0), at(3, 0)],
    ['tan', at(20, 0), at(24, 3), at(24, 3)],
    ['par', at(0, 5), at(7, 5.2), at(7, 5)],
  ])('%s needs the last point', (kind, from, p, q) => {
    const tangential = makeCircle(at(20, 0), 1)
    const index = indexOf(makeLine(at(0, 0), at(10, 0)), tangential)
    if (kind === 'tan') {
      const [touch] = tangentPoints(tangential, at(20, 2))
      expect(findSnap(index, touch, 0.1, { ...only('tan'), from: at(20, 2) })).toMatchObject(touch)
      return
    }
    const options = { ...only(kind), parallel: at(2, 0) }
    expect(findSnap(index, p, 0.5, { ...options, from })).toMatchObject({ ...q, kind })
    expect(findSnap(index, p, 0.5, options)).toBeNull()
  })

  test('is no crossing of a circle with the hatch that fills it', () => {
    const round = [at(5, 0), at(-5, 0)].map((p) => ({ ...p, bulge: 1 }))
    const index = indexOf(makeCircle(at(0, 0), 5), makeHatch([{ pts: round, closed: true }]))
    expect(findSnap(index, at(0, 5), 0.5)).toMatchObject({ kind: 'quad', y: 5 })
    addEntity(index.doc, makeLine(at(0, -9), at(0, 9)))
    const crossing = findSnap(new SpatialIndex(index.doc), at(0, 4.9), 0.5, only('int'))
    expect(crossing).toMatchObject({ y: expect.closeTo(5, 9) })
  })

  test('is the centre of an arc wherever that lies, also after an edit, and keeps out nothing on the way', () => {
    const between = Array.from({ length: 200 }, (_, i) => makeArc(at(i / 9, -30), 90, 50, 70))
    const index = indexOf(...between, makeArc(at(0, 0), 900, 30, 31), makeLine(at(9, 9), at(10, 9)))
    const centre = { x: 0, y: 0, kind: 'cen' }
    expect(findSnap(index, at(0.4, 0.3), 1)).toMatchObject(centre)
    expect(findSnap(index, at(9.3, 9), 0.4)).toMatchObject({ x: 9, y: 9, kind: 'end' })
    const { entities } = index.doc
    const { id } = entities[200]
    entities[200] = { ...makeArc(at(0, 50), 900, 30, 31), id }
    index.update([id])
    expect(findSnap(index, at(0.4, 0.3), 1)).toBeNull()
    expect(findSnap(index, at(0.4, 50), 1)).toMatchObject({ ...centre, y: 50 })
  })

  test('is found on curves where they cross lines', () => {
    const index = indexOf(makeEllipse(at(0, 0), at(2, 0), 0.5), makeLine(at(0, -5), at(0, 5)))
    const snap = findSnap(index, at(0.1, 1.1), 0.3, only('int'))
    expect(snap).toMatchObject({ x: expect.closeTo(0), y: expect.closeTo(1) })
  })
})

test.each<[string, Entity]>([
  ['a construction line', makeXline('XLINE', at(600, -9000), at(0, 1))!],
  ['another ellipse', makeEllipse(at(600, 0), at(0, 400), 0.9)],
])('%s crosses an ellipse on the curve itself', (_name, other) => {
  const index = indexOf(makeEllipse(at(0, 0), at(1000, 0), 0.5), other)
  const snap = findSnap(index, at(601, 401), 20, only('int'))
  expect(snap).toMatchObject({ x: expect.closeTo(600, 6), y: expect.closeTo(400, 6) })
})

test('the nearest point of a spline lies on it, so that TRIM finds a line that ends there', () => {
  const ctrl = [at(0, 0), at(0, 40), at(40, 40), at(40, 0)]
  const spline = makeSpline({ ctrl, knots: [0, 0, 0, 0, 1, 1, 1, 1] })
  const { x, y } = findSnap(indexOf(spline), at(9, 25), 1, only('near'))!
  const t = (1 - Math.sqrt(1 - y / 30)) / 2
  expect(x).toBeCloseTo(40 * (3 * t ** 2 - 2 * t ** 3), 9)
})

test('a line crosses a circle in a block on the circle itself', () => {
  const doc = newDocument()
  addBlock(doc, 'RING').entities.push(makeCircle(at(0, 0), 1000))
  addEntity(doc, makeInsert('RING', at(0, 0)))
  addEntity(doc, makeLine(at(0, 333), at(2000, 333)))
  const x = Math.sqrt(1000 ** 2 - 333 ** 2)
  const snap = findSnap(new SpatialIndex(doc), at(x + 1, 334), 20, only('int'))
  expect(snap).toMatchObject({ x: expect.closeTo(x, 6), y: expect.closeTo(333, 6) })
})

test('among thousands of entities the nearest are looked at', () => {
  const lines = Array.from({ length: 5000 }, (_, i) => makeLine(at(i, 0), at(i, 1)))
  const index = indexOf(...lines)
  expect(findSnap(index, at(2500, 0), 1e5, only('end'))).toMatchObject({ x: 2500, y: 0 })
  const far = { ...only('end'), maxCandidates: 1 }
  expect(findSnap(index, at(2500.4, 5), 1e5, far)).toMatchObject({ x: 2500, y: 1 })
})

describe('INSERTs', () => {
  const withPieces = (count: number) => {
    const doc = newDocument()
    const lines = Array.from({ length: count }, (_, i) => makeLine(at(i, 10), at(i, 20)))
    addBlock(doc, 'B', at(0, 0), lines)
    addEntity(doc, makeInsert('B', at(0, 0)))
    return doc
  }

  test('offer the points of their block, however large, and of those in it', () => {
    const doc = withPieces(501)
    addBlock(doc, 'HOUSE', at(0, 0), [makeInsert('B', at(0, 30), { rot: 90 })])
    addEntity(doc, makeInsert('HOUSE', at(0, 0)))
    const index = new SpatialIndex(doc)
    expect(findSnap(index, at(3, 20), 0.1)).toMatchObject({ x: 3, y: 20, kind: 'end', id: 1 })
    const inner = { x: expect.closeTo(-20), y: expect.closeTo(33), kind: 'end', id: 2 }
    expect(findSnap(index, at(-20, 33), 0.1)).toMatchObject(inner)
  })

  test('are crossed and met however large they are', () => {
    const doc = withPieces(501)
    doc.blocks.get('B')!.entities.push(makeCircle(at(50, 50), 30))
    addEntity(doc, makeLine(at(0, 68), at(99, 68)))
    const index = new SpatialIndex(doc)
    expect(findSnap(index, at(74.1, 68), 0.5, only('int'))).toMatchObject({
      x: expect.closeTo(74),
      y: expect.closeTo(68),
    })
    const { x, y } = findSnap(index, at(33, 25), 0.9, only('near'))!
    expect(Math.hypot(x - 50, y - 50)).toBeCloseTo(30)
  })

  test('offer the nearest corner however slow the moment is, so that a click takes the one that was marked', () => {
    const doc = withPieces(1000)
    doc.blocks.get('B')!.entities.push(makeLine(at(3.5, 20), at(3.5, 30)))
    let time = 0
    const now = () => (time += 5)
    const snap = findSnap(new SpatialIndex(doc), at(3.4, 20), 1000, { now })
    expect(snap).toMatchObject({ x: 3.5, y: 20, kind: 'end' })
  })

  test('are met at the first move, although their block takes long to look through', () => {
    const doc = withPieces(501)
    const far = makeLine(at(900, 0), at(901, 0))
    let time = 0
    Object.defineProperty(far, 'p1', {
      get() {
        time += 100
        return at(900, 0)
      },
    })
    doc.blocks.get('B')!.entities.push(far)
    const snap = findSnap(new SpatialIndex(doc), at(3, 18), 0.1, { now: () => time })
    expect(snap).toMatchObject({ x: 3, y: 18, kind: 'near' })
  })

  test.each([100, 1e5])('offer the corners of a line of %i points', (count) => {
    const doc = newDocument()
    const contour = makePolyline(Array.from({ length: count }, (_, i) => at(i, i % 2)))
    addBlock(doc, 'MAP', at(0, 0), [contour])
    addEntity(doc, makeInsert('MAP', at(0, 0)))
    const corner = at(0.7 * count, 0)
    const options = { budgetMs: 1e6 }
    expect(findSnap(new SpatialIndex(doc), corner, 0.2, options)).toMatchObject(corner)
  })

  test('offer no corners of hatches, which may have one every few pixels', () => {
    const doc = newDocument()
    const pts = Array.from({ length: 100 }, (_, i) => ({ ...at(i, i % 2 ? 0 : i), bulge: 0 }))
    addBlock(doc, 'LAWN', at(0, 0), [makeHatch([{ pts, closed: true }], { solid: true })])
    addEntity(doc, makeInsert('LAWN', at(0, 0)))
    expect(findSnap(new SpatialIndex(doc), at(51, 0.1), 0.2, only('end'))).toBeNull()
  })

  test('offer the centre of a bend that lies beside all that they show', () => {
    const doc = newDocument()
    addBlock(doc, 'BEND', at(10, 0), [makeArc(at(0, 0), 10, 0, 90)])
    addBlock(doc, 'PIPE', at(0, 0), [makeInsert('BEND', at(0, 0))])
    addEntity(doc, makeInsert('PIPE', at(10 * Math.SQRT1_2, 10 * Math.SQRT1_2), { rot: 45 }))
    expect(findSnap(new SpatialIndex(doc), at(0, 0.1), 0.5, only('cen'))).toMatchObject({
      x: expect.closeTo(0),
      y: expect.closeTo(0),
    })
  })

  test.each([5, 501])(
    'offer only what their clip shows of %i lines, in other blocks too',
    (count) => {
      const doc = withPieces(count)
      const pts = [at(-1, 15), at(9, 25)]
      Object.assign(doc.entities[0], { clip: { pts, inverted: false, showFrame: true } })
      addBlock(doc, 'SHEET', at(0, 0), [doc.entities[0]])
      addEntity(doc, makeInsert('SHEET', at(0, 50)))
      const index = new SpatialIndex(doc)
      for (const up of [0, 50]) {
        expect(findSnap(index, at(3, 20 + up), 0.1)).toMatchObject({ kind: 'end' })
        const beside = findSnap(index, at(3, 18 + up), 0.1, { budgetMs: 1e6 })
        expect(beside).toMatchObject({ kind: 'near' })
        expect(findSnap(index, at(3, 10 + up), 0.1)).toBeNull()
      }
    },
  )
})

test('two contours of 50000 vertices that cross under the pointer are tested only there', () => {
  const wave = (phase: number) =>
    makePolyline(Array.from({ length: 50000 }, (_, i) => at(i / 10, Math.sin(i / 10 + phase))))
  const index = indexOf(wave(0), wave(Math.PI))
  const p = at(Math.PI * 500, 0)
  const options = only('int')
  const started = process.cpuUsage()
  expect(findSnap(index, p, 0.04, options)).toMatchObject({ kind: 'int' })
  expect(process.cpuUsage(started).user).toBeLessThan(10_000_000)
})

test('of long polylines seen from afar the nearest end or middle is found, and the clock is looked at all along', () => {
  const points = Array.from({ length: 5000 }, (_, i) => at(i / 10, Math.sin(i / 10)))
  const [one, other] = [0, 0.5].map((up) => makePolyline(points.map(({ x, y }) => at(x, y + up))))
  const index = indexOf(one, other)
  const p = at(points[2000].x + 0.01, 0.5 + points[2000].y)
  expect(findSnap(index, p, 1e3)).toEqual({ x: 200, y: 0.5 + points[2000].y, kind: 'end', id: 2 })
  const middle = findSnap(index, p, 1e3, only('mid', 'near'))
  expect(middle).toMatchObject({ x: expect.closeTo(200.05), kind: 'mid', id: 2 })

  let reads = 0
  findSnap(index, p, 1e3, { ...only('int'), now: () => reads++ })
  expect(reads).toBeGreaterThan(100)
})

describe('the geometric centre', () => {
  const square = (x: number, y: number) =>
    makePolyline([at(x, y), at(x + 0.1, y), at(x + 0.1, y + 0.1), at(x, y + 0.1)], true)

  test('is exact in survey coordinates', () => {
    const centre = geometricCenter(square(500000, 5400000))!
    expect(centre.x - 500000).toBeCloseTo(0.05, 6)
    expect(centre.y - 5400000).toBeCloseTo(0.05, 6)
  })

  test('counts arcs for what they enclose', () => {
    const half = makePolyline(
      [
        { ...at(-1, 3), bulge: 1 },
        { ...at(1, 3), bulge: 0 },
      ],
      true,
    )
    expect(geometricCenter(half)).toEqual({
      x: expect.closeTo(0),
      y: expect.closeTo(3 - 4 / (3 * Math.PI)),
    })
  })

  test('is missing for open, flat and self-crossing rings', () => {
    expect(geometricCenter(makePolyline([at(0, 0), at(1, 1), at(1, 0), at(0, 1)], true))).toBeNull()
    expect(geometricCenter(makePolyline([at(0, 0), at(1, 1), at(2, 2)], true))).toBeNull()
    expect(geometricCenter(makePolyline([at(0, 0), at(1, 0), at(1, 1)]))).toBeNull()
  })
})

test('tangents touch only the drawn part of an arc, and none start inside', () => {
  expect(tangentPoints(makeArc(at(0, 0), 1, 0, 90), at(2, 0))).toHaveLength(1)
  expect(tangentPoints(makeCircle(at(0, 0), 1), at(0.5, 0))).toEqual([])
})

test('a direction is taken from the straight piece nearest to the point', () => {
  const bent = makePolyline([at(0, 0), at(10, 0), { ...at(10, 10), bulge: 1 }, at(0, 10)])
  expect(directionAt(bent, at(9, 4))).toEqual({ x: 0, y: 1 })
  expect(directionAt(bent, at(5, 9))).toBeNull()
})

test('stored modes and typed angles are cleaned', () => {
  expect(cleanModes(['end', 'app', 'end', 3, 'ext'])).toEqual(['end', 'ext'])
  expect(cleanModes('end')).toBeNull()
  expect(parseAngles('5;5, 365 x -90 12.5')).toEqual([5, 270, 12.5])
})
