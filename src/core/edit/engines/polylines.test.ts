import { describe, expect, test } from 'vitest'
import { plSegs, segPoint } from '../../geometry/polylineParams.ts'
import { transformEntity } from '../../geometry/transform.ts'
import { newDocument } from '../../model/document.ts'
import { makeArc, makeCircle, makeLine, makePolyline, makeSpline } from '../../model/entities.ts'
import { Session } from '../../model/session.ts'
import type { Entity, Point, PolylineEntity, Vertex } from '../../model/types.ts'
import type { EditSet } from '../editCommands.ts'
import { addEntities } from '../editCommands.ts'
import { mergeTopSteps } from '../mergeSteps.ts'
import { joinMany, joinToPolyline } from './joinPolylines.ts'
import { decurve, fitCurve, splineFit, validFrame } from './polylineCurves.ts'
import {
  breakBetweenVertices,
  insertVertex,
  moveVertex,
  setClosed,
  setSegmentWidth,
  setWidth,
  straightenBetween,
} from './polylines.ts'
import { toPolyline } from './polylineVertices.ts'
import { reverse, reverseEntity } from './reversing.ts'
import { shown, shownSet } from './shown.ts'

const p = (x: number, y: number): Point => ({ x, y })
const numbered = <E extends Entity>(e: E, id = 1): E => ({ ...e, id })
const polyline = (vertices: readonly (Point & Partial<Vertex>)[], closed = false, id = 1) => {
  const made = makePolyline(vertices, closed)
  for (const [i, { sw, ew }] of vertices.entries()) {
    if (sw !== undefined) Object.assign(made.vertices[i], { sw, ew })
  }
  return numbered(made, id)
}
const only = ({ change }: EditSet) => change[0] as PolylineEntity

const zigzag = polyline([p(0, 0), { ...p(10, 0), sw: 1, ew: 3 }, p(10, 10), p(20, 10)])
const square = polyline([p(0, 0), { ...p(9, 0), bulge: 1 }, p(9, 9), p(0, 9)], true)

describe('curves', () => {
  const corner = (e: PolylineEntity): number => {
    const segments = plSegs(e).filter(({ len }) => len > 1e-9)
    const turns = segments.slice(1).map((segment, i) => {
      const before = segPoint(segments[i], 1 - 1e-6)
      const at = segPoint(segment, 0)
      const after = segPoint(segment, 1e-6)
      const angle =
        Math.atan2(after.y - at.y, after.x - at.x) - Math.atan2(at.y - before.y, at.x - before.x)
      return Math.abs(Math.atan2(Math.sin(angle), Math.cos(angle)))
    })
    return Math.max(...turns)
  }

  test('a fit curve passes through all vertices without a corner', () => {
    const fitted = only(fitCurve(zigzag))
    expect(fitted.vertices).toHaveLength(7)
    expect(fitted.vertices[2]).toMatchObject({ x: 10, y: 0, sw: 1, ew: 2 })
    expect(fitted.vertices[3]).toMatchObject({ sw: 2, ew: 3 })
    expect(corner(fitted)).toBeLessThan(1e-4)
    expect(only(fitCurve(fitted)).vertices).toEqual(fitted.vertices)
    const ring = only(fitCurve(polyline([p(0, 0), p(9, 0), p(9, 9), p(0, 9)], true)))
    for (const { bulge } of ring.vertices) expect(bulge).toBeCloseTo(Math.tan(Math.PI / 16))
    expect(shown(only(fitCurve(polyline([p(0, 0), p(4, 0)]))))).toBe('1: open 0,0 2,0 4,0')
    const endsMeet = polyline([p(0, 0), p(9, 0), p(9, 9), p(0, 0)])
    expect(corner(only(fitCurve(endsMeet)))).toBeLessThan(1e-4)
  })

  test.each<[PolylineEntity, number, string]>([
    [zigzag, 9, '0,0'],
    [polyline([p(0, 0), p(4, 0)]), 9, '0,0'],
    [polyline([p(0, 0), p(0, 0), p(6, 0), p(0, 6)], true), 24, '3,0'],
    [polyline([p(0, 0), p(6, 0), p(6, 6), p(0, 6)], true), 32, '5,1'],
  ])('a spline follows its frame: %#', (e, count, first) => {
    const { vertices } = only(splineFit(e))
    expect(vertices).toHaveLength(count)
    expect(shown(polyline(vertices.slice(0, 1)))).toBe(`1: open ${first}`)
  })

  test('straightening gives back the frame, also after a move far from the origin', () => {
    const moved = (e: Entity) =>
      transformEntity(e, [1, 0, 0, 1, 512345.678, 5423456.789]) as PolylineEntity
    for (const curve of [fitCurve, splineFit]) {
      expect(only(decurve(only(curve(zigzag))))).toEqual(zigzag)
      expect(only(decurve(moved(only(curve(zigzag)))))).toEqual(moved(zigzag))
    }
    const wide = only(decurve(only(setWidth(only(fitCurve(zigzag)), 2))))
    expect(wide.width).toBe(2)
    expect(wide.vertices[1]).toEqual({ ...p(10, 0), bulge: 0 })
  })

  test('a curve that was edited has no frame any more', () => {
    const fitted = only(fitCurve(zigzag))
    expect(validFrame(fitted)).not.toBeNull()
    expect(validFrame(only(setClosed(fitted, true)))).toBeNull()
    const edited = only(moveVertex(fitted, 1, p(3, 3)))
    expect(edited).not.toHaveProperty('frame')
    expect(only(decurve(edited)).vertices).toHaveLength(7)
  })
})

test.each<[string, () => EditSet, string[]]>([
  ['an arc', () => toPolyline(numbered(makeArc(p(0, 0), 5, 0, 180))), ['1: open 5,0~1 -5,0']],
  ['a new vertex', () => insertVertex(square, 1, p(12, 4)), ['1: closed 0,0 9,0 12,4 9,9 0,9']],
  ['a moved vertex', () => moveVertex(square, 2, p(9, 5)), ['1: closed 0,0 9,0~1 9,5 0,9']],
  [
    'a ring opened at a vertex',
    () => breakBetweenVertices(square, 1, 1),
    ['1: open 9,0~1 9,9 0,9 0,0 9,0'],
  ],
  [
    'a ring closed where it meets',
    () => setClosed(polyline([p(0, 0), p(9, 0), p(9, 9), p(0, 0)]), true),
    ['1: closed 0,0 9,0 9,9'],
  ],
  ['a ring without a side', () => breakBetweenVertices(square, 2, 1), ['1: open 9,9 0,9 0,0 9,0']],
  [
    'two pieces',
    () => breakBetweenVertices(zigzag, 1, 2),
    ['1: open 0,0 10,0', '0: open 10,10 20,10'],
  ],
  ['one piece', () => breakBetweenVertices(zigzag, 0, 2), ['1: open 10,10 20,10']],
  ['a shortcut', () => straightenBetween(square, 3, 1), ['1: closed 0,0 9,0 0,9']],
  ['a straight side', () => straightenBetween(square, 1, 1), ['1: closed 0,0 9,0 9,9 0,9']],
])('edits vertices: %s', (_, make, expected) => {
  const before = JSON.stringify([square, zigzag])
  expect(shownSet(make())).toEqual(expected)
  expect(JSON.stringify([square, zigzag])).toBe(before)
})

test('reversing twice changes nothing', () => {
  const spline = makeSpline({
    ctrl: [p(0, 0), p(1, 5), p(5, 5), p(9, 0)],
    knots: [0, 0, 0, 1, 3, 3, 3],
    degree: 2,
    weights: [1, 2, 1, 1],
    startTan: p(1, 0),
  })
  expect(reverseEntity(spline)).toMatchObject({ knots: [0, 0, 0, 2, 3, 3, 3], endTan: p(-1, 0) })
  for (const e of [square, zigzag, spline]) expect(reverseEntity(reverseEntity(e))).toEqual(e)
  expect(shown(reverseEntity(square))).toBe('1: closed 0,9 9,9~-1 9,0 0,0')
  expect((reverseEntity(zigzag) as PolylineEntity).vertices[1]).toMatchObject({ sw: 3, ew: 1 })
  const circle = numbered(makeCircle(p(0, 0), 1), 5)
  expect(reverse([zigzag, circle]).failed).toEqual([{ id: 5, reason: 'reverse of CIRCLE' }])
})

describe('joining polylines', () => {
  const line = (x1: number, y1: number, x2: number, y2: number, id: number) =>
    numbered(makeLine(p(x1, y1), p(x2, y2)), id)
  const start = polyline([p(0, 0), p(10, 0)])

  test('pieces join in any order and direction, and close small gaps themselves', () => {
    const pieces = [
      line(30, 0, 20, 0, 2),
      numbered(makeArc(p(15, 0), 5, 0, 180), 3),
      line(0.1, 0, 0, -9, 4),
      { ...square, id: 5 },
    ]
    const set = joinToPolyline(start, pieces, { fuzz: 0.2 })
    expect(shownSet(set)).toEqual([
      '1: open 0,-9 0,0 10,0~-1 20,0 30,0',
      '3 removed',
      '4 removed',
      '2 removed',
    ])
    expect(joinToPolyline(start, pieces).joined).toBe(2)
  })

  test('a chain that is closed takes no more, and has each corner once', () => {
    const sides = [line(10, 0, 10, 9, 2), line(10, 9, 0, 0.1, 3), line(10, 9, 10, 0, 4)]
    const { change, left } = joinToPolyline(start, sides, { fuzz: 0.2 })
    expect(left).toBe(1)
    expect(shownSet(setClosed(change[0], true))).toEqual(['1: closed 0,0 10,0 10,9'])
  })

  test('an arc meets a line far from the origin', () => {
    const c = p(512345.678, 5423456.789)
    const arc = numbered(makeArc(c, 3.7, 33, 147), 1)
    const [end] = toPolyline(arc).change as PolylineEntity[]
    const { x, y } = end.vertices[1]
    expect(joinMany([arc, line(x - 1e-9, y + 1e-9, x - 5, y, 2)]).joined).toBe(1)
  })

  test('many become one for each chain', () => {
    const lines = [line(0, 5, 1, 5, 2), line(10, 0, 10, 9, 3), line(2, 5, 1, 5, 4), start]
    expect(shownSet(joinMany([...lines, line(50, 0, 60, 0, 6)]))).toEqual([
      '2: open 0,5 1,5 2,5',
      '3: open 0,0 10,0 10,9',
      '6: open 50,0 60,0',
      '4 removed',
      '1 removed',
    ])
  })
})

test('merged steps are undone at once and count as a change since the last save', () => {
  const session = new Session(newDocument())
  for (let i = 0; i < 3; i++) addEntities(session, [makeCircle(p(i, 0), 1)])
  session.markSaved()
  expect(mergeTopSteps(session, 1, 'Pedit')).toBe(false)
  expect(mergeTopSteps(session, 4, 'Pedit')).toBe(false)
  expect(session.dirty).toBe(false)
  expect(mergeTopSteps(session, 2, 'Pedit')).toBe(true)
  expect(session.dirty).toBe(true)
  session.undo()
  expect(session.doc.entities).toHaveLength(1)
})

test.each<[string, () => unknown]>([
  ['not a polyline', () => setWidth(makeLine(p(0, 0), p(1, 1)), 1)],
  ['CIRCLE cannot be turned into a polyline', () => toPolyline(makeCircle(p(0, 0), 1))],
  ['a polyline needs two vertices to close', () => setClosed(polyline([p(0, 0)]), true)],
  ['width must be 0 or more', () => setSegmentWidth(zigzag, 0, 1, -1)],
  [
    'a polyline needs two distinct vertices to fit',
    () => fitCurve(polyline([p(1, 1), p(1, 1)], true)),
  ],
  ['spline type must be 5 or 6', () => splineFit(zigzag, { splineType: 4 })],
  ['segments per span must be a whole number of 1 or more', () => splineFit(zigzag, { segs: 1.5 })],
  ['no vertex 4', () => insertVertex(zigzag, 4, p(0, 0))],
  ['cannot break off the whole polyline', () => breakBetweenVertices(zigzag, 3, 0)],
  ['cannot break a polyline at its end', () => breakBetweenVertices(zigzag, 3, 3)],
  ['no segment after the last vertex', () => straightenBetween(zigzag, 3, 3)],
  ['cannot join to a closed polyline', () => joinToPolyline(square, [zigzag])],
])('refuses: %s', (message, make) => {
  expect(make).toThrow(expect.objectContaining({ message, code: expect.any(String) }))
})
