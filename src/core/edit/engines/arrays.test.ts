import { expect, test } from 'vitest'
import { createDimension } from '../../dimension/dimension.ts'
import { newDocument } from '../../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makeHatch,
  makeInsert,
  makeLine,
  makeMText,
  makePoint,
  makePolyline,
  makeRect,
  makeSpline,
  makeText,
} from '../../model/entities.ts'
import { Session } from '../../model/session.ts'
import type { Entity, InsertEntity, Point, ViewportEntity } from '../../model/types.ts'
import { applyEditSet } from '../editCommands.ts'
import { arrayPath, arrayPolar, arrayRect, type PathArray, pathItemCount } from './arrays.ts'
import { shown } from './shown.ts'

const p = (x: number, y: number): Point => ({ x, y })
const dot = { ...makePoint(p(1, 0)), id: 1 }
const label = { ...makeText(p(0, 0), 1, 'A'), id: 2 }
const places = (add: readonly Entity[]) => add.map((e) => shown(e).replace(/^.*?[A-Z]+ /, ''))

test('a grid is filled row by row and turned as a whole', () => {
  const grid = { rows: 2, cols: 3, rowSpacing: 10, colSpacing: 20 }
  expect(places(arrayRect([label], grid).add)).toEqual(['20,0', '40,0', '0,10', '20,10', '40,10'])
  const turned = arrayRect([label], { ...grid, angle: 90 }).add
  expect(places(turned)).toEqual(['0,20', '0,40', '-10,0', '-10,20', '-10,40'])
  expect(arrayRect([label], { rowSpacing: 1, colSpacing: 1 }).add).toEqual([])
})

test('copies around a centre', () => {
  const center = p(0, 0)
  const around = (entity: Entity, options: object) =>
    places(arrayPolar([entity], { center, count: 4, ...options }).add)
  expect(around(dot, {})).toEqual(['0,1', '-1,0', '0,-1'])
  expect(around(dot, { fillAngle: -360 })).toEqual(['0,-1', '-1,0', '0,1'])
  expect(around(dot, { fillAngle: 180, count: 3 })).toEqual(['0,1', '-1,0'])
  expect(around(label, { count: 2, basePoint: p(1, 0) })).toEqual(['0,0 turned 180'])
  expect(around(label, { count: 2, basePoint: p(1, 0), rotate: false })).toEqual(['-2,0'])
})

const line = makeLine(p(0, 0), p(10, 0))

test.each<[string, Entity, PathArray, string[]]>([
  ['a line', line, { count: 3 }, ['0,0', '5,0', '10,0']],
  ['a line by spacing', line, { spacing: 5 }, ['0,0', '5,0', '10,0']],
  ['a line as far as it reaches', line, { count: 6, spacing: 4 }, ['0,0', '4,0', '8,0']],
  ['a line by a rounded spacing', line, { count: 3, spacing: 5.1 }, ['0,0', '5.1,0', '10,0']],
  ['a circle', makeCircle(p(0, 0), 5), { count: 4, align: false }, ['5,0', '0,5', '-5,0', '0,-5']],
  [
    'a closed outline by spacing, with one item where it starts and ends',
    makeRect(p(0, 0), p(10, 10)),
    { spacing: 10, align: false },
    ['0,0', '10,0', '10,10', '0,10'],
  ],
  [
    'a closed outline that the spacing does not divide',
    makeRect(p(0, 0), p(10, 10)),
    { spacing: 12, align: false },
    ['0,0', '10,2', '6,10', '0,4'],
  ],
  [
    'an outline that ends on its first corner',
    makePolyline([p(0, 0), p(10, 0), p(10, 10), p(0, 10), p(0, 0)]),
    { count: 4, align: false },
    ['0,0', '10,0', '10,10', '0,10'],
  ],
  [
    'a closed outline by a rounded spacing',
    makeRect(p(0, 0), p(10, 10)),
    { spacing: 9.99, align: false },
    ['0,0', '9.99,0', '10,9.98', '0.03,10'],
  ],
  [
    'an ellipse',
    makeEllipse(p(0, 0), p(5, 0), 0.5),
    { count: 4 },
    ['5,0', '0,2.5 turned 90', '-5,0 turned 180', '0,-2.5 turned -90'],
  ],
  [
    'a spline whose first two control points are one',
    makeSpline({ ctrl: [p(0, 0), p(0, 0), p(0, 5), p(0, 9)], knots: [0, 0, 0, 0, 1, 1, 1, 1] }),
    { count: 2 },
    ['0,0', '0,9'],
  ],
  ['a quarter', makeArc(p(0, 0), 5, 0, 90), { count: 2 }, ['5,0', '0,5 turned 90']],
  [
    'a hatch with a hole',
    makeHatch(
      [makeRect(p(0, 0), p(10, 10)), makeRect(p(4, 4), p(6, 6))].map(({ vertices }) => ({
        pts: vertices,
        closed: true,
      })),
    ),
    { count: 2, align: false },
    ['0,0', '10,10'],
  ],
  [
    'a corner after a doubled vertex',
    makePolyline([p(0, 0), p(0, 0), p(0, 10), p(10, 10)]),
    { spacing: 10 },
    ['0,0', '0,10', '10,10 turned -90'],
  ],
])('copies along %s', (_, path, options, expected) => {
  const set = arrayPath([label], path, { basePoint: p(0, 0), ...options })
  expect(places(set.add)).toEqual(expected)
  expect(set.remove).toEqual([2])
  expect(pathItemCount(path, options)).toBe(expected.length)
})

test('a clipped viewport finds the copy of its own boundary', () => {
  const doc = newDocument()
  const session = new Session(doc)
  const viewport = { type: 'VIEWPORT', layer: '0', c: p(0, 0), width: 4, height: 4, frozen: [] }
  const [ring, view] = applyEditSet(session, 'Draw', {
    change: [],
    remove: [],
    add: [makeRect(p(-2, -2), p(2, 2)), viewport as unknown as ViewportEntity],
  }) as [Entity, ViewportEntity]
  view.clipId = ring.id
  const grid = { cols: 3, rowSpacing: 0, colSpacing: 9 }
  const added = applyEditSet(session, 'Array', arrayRect([ring, view], grid))
  const links = added.map((e) => (e.type === 'VIEWPORT' ? e.clipId : e.id))
  expect(links[1]).toBe(links[0])
  expect(links[3]).toBe(links[2])
  const [alone] = applyEditSet(session, 'Array', arrayRect([view], { ...grid, cols: 2 }))
  expect(alone).not.toHaveProperty('clipId')
})

test.each<[string, () => unknown]>([
  ['a polar array needs at least 2 items', () => arrayPolar([dot], { center: p(0, 0), count: 1 })],
  ['the path has no length', () => arrayPath([dot], makePolyline([p(0, 0)]), { count: 2 })],
  ['spacing must be > 0', () => arrayPath([dot], line, { spacing: 0 })],
  ['give a count or a spacing', () => arrayPath([dot], line, { count: null })],
  ['give a count or a spacing', () => arrayPath([dot], line, { count: 0, spacing: 1 })],
  ['path array along TEXT', () => arrayPath([dot], label, { count: 2 })],
])('refuses: %s', (message, make) => {
  expect(make).toThrow(expect.objectContaining({ message, code: expect.any(String) }))
})

test('of a block with several lines, none is taken for the path', () => {
  const doc = newDocument()
  const kerbs = [line, makeLine(p(0, 5), p(10, 5))]
  doc.blocks.set('KERBS', { name: 'KERBS', base: p(0, 0), entities: kerbs })
  const along = () => pathItemCount(makeInsert('KERBS', p(0, 0)), { count: 2 }, doc)
  expect(along).toThrow('path array along INSERT')
})

test('a symbol with a handle stays on its pipe, and on its circle', () => {
  const doc = newDocument()
  const handle = makeLine(p(0, 0), p(0, 5))
  doc.blocks.set('VALVE', { name: 'VALVE', base: p(0, 0), entities: [handle] })
  const valve = { ...makeInsert('VALVE', p(10, 0)), id: 1 }
  expect(places(arrayPath([valve], line, { count: 2, doc }).add)).toEqual(['0,0', '10,0'])
  const upright = { center: p(0, 0), count: 4, rotate: false, doc }
  expect(places(arrayPolar([valve], upright).add)).toEqual(['0,10', '-10,0', '0,-10'])
  const table = makeLine(p(5000, 2995), p(5000, 3005))
  doc.blocks.set('TABLE', { name: 'TABLE', base: p(0, 0), entities: [table] })
  const tables = [makeInsert('TABLE', p(0, 0))]
  const around = { ...upright, center: p(4900, 3000), count: 2 }
  expect(places(arrayPolar(tables, around).add)).toEqual(['-200,0'])
  expect(places(arrayPath(tables, line, { count: 1, doc }).add)).toEqual(['-5000,-3000'])
  const number = makeMText(p(10, 0), 2.5, '5', { attach: 5 })
  const { add } = arrayPolar([number], { ...upright, count: 2 })
  expect(add).toMatchObject([{ p: { x: -10 } }])
})

test.each<[string, Entity[], Partial<InsertEntity>, string]>([
  ['a column placed by its corner', [makeRect(p(0, 0), p(4, 4))], {}, '-14,-4'],
  ['such a column when turned', [makeRect(p(0, 0), p(4, 4))], { rot: 45 }, '-10,-5.657 turned 45'],
  ['a chair placed by the middle of its table', [makeRect(p(3, -2), p(7, 2))], {}, '-20,0'],
  ['a bench placed on the centre', [makeRect(p(0, -2), p(4, 2))], { p: p(0, 0) }, '-4,0'],
  [
    'a number over a line',
    [makeText(p(-1, -1), 2, '12'), makeLine(p(-2, -2), p(2, -2))],
    {},
    '-10,0',
  ],
  [
    'a turned gauge by its stem',
    [makeLine(p(0, 0), p(0, 3)), makeCircle(p(0, 5), 2)],
    { rot: 45 },
    '-10,0 turned 45',
  ],
])('opposite, without turning: %s', (_, entities, placing, expected) => {
  const doc = newDocument()
  doc.blocks.set('SYMBOL', { name: 'SYMBOL', base: p(0, 0), entities })
  const symbol = { ...makeInsert('SYMBOL', p(10, 0)), ...placing }
  const { add } = arrayPolar([symbol], { center: p(0, 0), count: 2, rotate: false, doc })
  expect(places(add)).toEqual([expected])
})

test('copies of a dimension are dimensions', () => {
  const doc = newDocument()
  const source = createDimension(doc, { kind: 'aligned', p1: p(5, 0), p2: p(9, 0), at: p(5, 2) })
  const turned = arrayPolar([source], { center: p(0, 0), count: 4 })
  const copies = applyEditSet(new Session(doc), 'Array', turned)
  expect(copies).toMatchObject([{ block: '*D2' }, { block: '*D3' }, { block: '*D4' }])
  expect(copies[1]).toMatchObject({ type: 'DIMENSION', dimText: '4' })
  expect(doc.entities).toHaveLength(4)
})
