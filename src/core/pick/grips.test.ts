import { expect, test } from 'vitest'
import { createDimension } from '../dimension/dimension.ts'
import { boxBetween, boxInside } from '../geometry/boxes.ts'
import { dist } from '../geometry/matrix.ts'
import { polar } from '../geometry/vectors.ts'
import { spaceDoc } from '../layouts/spaces.ts'
import { makeViewport } from '../layouts/viewports.ts'
import { newDocument } from '../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeEllipse,
  makeInsert,
  makeLine,
  makePolyline,
  makeRect,
  makeText,
  makeXline,
} from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import { Session } from '../model/session.ts'
import type { Box, DimensionEntity, Entity, InsertEntity, Point } from '../model/types.ts'
import { editEntity, gripEdit, gripMatrix, gripModeEdit, gripsStretch } from './gripCommands.ts'
import { applyGrip, stretched } from './gripEdits.ts'
import { gripsOf, visitGrips } from './grips.ts'

const at = (x: number, y: number): Point => ({ x, y })
const round = (value: number) => Number(value.toFixed(6)) + 0
/** Where all grips lie, "x,y" each. */
const places = (e: Entity | null) =>
  e &&
  gripsOf(e)
    .map(({ x, y }) => `${round(x)},${round(y)}`)
    .join(' ')

const line = makeLine(at(0, 0), at(10, 0))
const rectangle = makeRect(at(0, 0), at(4, 3))
const halfCircle = makeArc(at(0, 0), 1, 0, 180)
const bulged = makePolyline([{ ...at(0, 0), bulge: 1 }, at(10, 0)])
const ellipse = makeEllipse(at(0, 0), at(4, 0), 0.5)
const xline = makeXline('XLINE', at(0, 0), at(1, 0))!

test.each<[string, Entity, number, Point, string | null]>([
  ['the middle of a line moves it', line, 2, at(5, 2), '0,2 10,2 5,2'],
  [
    'a straight side takes both its corners along',
    rectangle,
    4,
    at(2, -1),
    '0,-1 4,-1 4,3 0,3 2,-1 4,1 2,3 0,1',
  ],
  ['an arc segment passes through the point', bulged, 2, at(5, 5), '0,0 10,0 5,5'],
  ['an arc segment cannot pass a point beyond its chord', bulged, 2, at(20, 0), null],
  ['the middle of an arc keeps its ends', halfCircle, 2, at(0, 0.5), '1,0 -1,0 0,0.5 0,-0.75'],
  ['an arc cannot become straight', halfCircle, 2, at(0, 0), null],
  ['a circle needs a radius', makeCircle(at(1, 1), 2), 1, at(1, 1), null],
  ['a long axis keeps the short one', ellipse, 1, at(0, 8), '0,0 0,8 0,-8 -2,0 2,0'],
  ['a short axis stays the shorter', ellipse, 3, at(0, 5), null],
  ['an endless line turns to the point behind', xline, 2, at(0, 3), '0,0 0,-10 0,10'],
])('%s', (_name, entity, grip, point, grips) => {
  const edited = applyGrip(entity, grip, point)
  expect(places(edited)).toBe(grips)
})

test.each<[string, Entity, number[], Point, string]>([
  [
    'the corner between two sides',
    rectangle,
    [5, 6],
    at(1, 0),
    '0,0 5,0 5,3 1,3 2.5,0 5,1.5 3,3 0.5,1.5',
  ],
  ['both ends and the middle of a line', line, [0, 1, 2], at(1, 1), '1,1 11,1 6,1'],
])('several grips move %s once', (_name, entity, grips, d, expected) => {
  expect(places(stretched(entity, grips, d))).toBe(expected)
})

test('both ends of an arc move without changing places', () => {
  const arc = stretched(halfCircle, [0, 1], at(0, 3))!
  const [, , middle] = gripsOf(arc)
  expect(
    gripsOf(arc)
      .slice(0, 2)
      .map(({ y }) => round(y)),
  ).toEqual([3, 3])
  expect(dist(middle, at(0, 1))).toBeLessThan(1e-9)
})

function drawing(...entities: Entity[]): Session {
  const session = new Session(newDocument())
  session.transact('Draw', (tx) => {
    for (const entity of entities) tx.add(structuredClone(entity))
  })
  return session
}

test('a stretch changes nothing when one object cannot take it', () => {
  const s = drawing(line, halfCircle)
  const [a, b] = s.doc.entities
  expect(
    gripsStretch(
      s,
      [
        { id: a.id, i: 0 },
        { id: b.id, i: 2 },
      ],
      at(0, -1),
    ),
  ).toBe(false)
  expect(s.undoStack).toHaveLength(1)
})

test('copies of one grip command are one step, and unsaved again after a save between them', () => {
  const s = drawing(line)
  const ids = [s.doc.entities[0].id]
  const copy = (x: number, join: number | null) =>
    gripModeEdit(s, ids, 'MOVE', at(0, 0), { p: at(x, 5) }, { copy: true, join })!.step
  const first = copy(1, null)
  s.markSaved()
  copy(2, first)
  expect(s.dirty).toBe(true)
  expect(s.doc.entities).toHaveLength(3)
  s.undo()
  expect(s.doc.entities).toHaveLength(1)
})

test('a mode needs a point or value that gives a transformation', () => {
  const base = at(1, 1)
  expect(gripMatrix('ROTATE', base, { p: base })).toBeNull()
  expect(gripMatrix('MIRROR', base, { value: 3 })).toBeNull()
  expect(gripMatrix('SCALE', base, { value: 0 })).toBeNull()
  expect(gripMatrix('SCALE', base, { p: at(1, 3) })).toEqual([2, 0, 0, 2, -1, -1])
})

test('the attributes of a block go with it', () => {
  const insert: InsertEntity = makeInsert('DOOR', at(10, 0), { rot: 90 })
  insert.attribs = [makeText(at(11, 0), 2, 'D1')]
  const s = drawing(insert)
  gripEdit(s, s.doc.entities[0].id, 0, at(20, 5))
  expect((s.doc.entities[0] as InsertEntity).attribs![0].p).toEqual(at(21, 5))
})

test('a turned block that is made longer keeps its attributes along it', () => {
  const insert: InsertEntity = makeInsert('STAND', at(0, 0), { rot: 30 })
  insert.attribs = [makeText(polar(at(0, 0), 10, Math.PI / 6), 2, 'A01', { rot: 30 })]
  const s = drawing(insert)
  editEntity(s, s.doc.entities[0].id, (copy) => Object.assign(copy, { sx: 2 }))
  const [{ p, rot }] = (s.doc.entities[0] as InsertEntity).attribs!
  expect([dist(p, at(0, 0)), rot]).toEqual([expect.closeTo(20), expect.closeTo(30)])
})

test('a dimension is measured anew, and undo shows the old one', () => {
  const s = drawing()
  const { id, block } = createDimension(s.doc, {
    kind: 'aligned',
    p1: at(0, 0),
    p2: at(10, 0),
    at: at(5, 3),
  })
  const shown = () => s.doc.entities.find((entity) => entity.id === id) as DimensionEntity
  const before = s.doc.blocks.get(block)!.entities.length
  gripEdit(s, id, 1, at(25, 0))
  expect(shown().dimText).toBe('25')
  s.undo()
  expect(shown().block).toBe(block)
  expect(s.doc.blocks.get(block)!.entities).toHaveLength(before)
})

test('a radius turns about its centre and goes with it, and measures what it did', () => {
  const { doc } = drawing()
  for (const kind of ['radius', 'diameter'] as const) {
    const e = createDimension(doc, { kind, center: at(1, 1), p: at(6, 1) })
    expect(places(applyGrip(e, 1, at(1, 40)))).toMatch(/^1,1 1,6/)
    expect(places(applyGrip(e, 0, at(2, 3)))).toMatch(/^2,3 7,3/)
    expect(places(stretched(e, [0, 1], at(1, 0)))).toMatch(/^2,1 7,1/)
    expect(applyGrip(e, 1, at(1, 1))).toBeNull()
  }
})

test('a dimension offers no grip that can not be moved', () => {
  const { doc } = drawing()
  const [center, p] = [at(0, 0), at(5, 0)]
  const jogged = { center, chord: p, override: at(1, 1), jog: at(3, 0), at: at(4, 0) }
  for (const [def, count] of [
    [{ kind: 'radius', center, p }, 2],
    [{ kind: 'diameter', center, p }, 2],
    [{ kind: 'jogged', ...jogged }, 1],
    [{ kind: 'ordinate', feature: center, end: p, xType: false }, 3],
  ] as const) {
    const e = createDimension(doc, def)
    const moved = gripsOf(e).map(({ x, y }, i) => applyGrip(e, i, at(x + 1, y + 2)))
    expect(moved).toEqual(Array(count).fill(expect.anything()))
  }
})

test('of a line of very many points only the grips near a place are looked at, and from afar few', () => {
  const e = makePolyline(
    Array.from({ length: 50_000 }, (_, i) => ({
      ...polar(at(0, 0), 1000 + (i % 7), (i * Math.PI) / 25_000),
      bulge: i % 3 ? 0 : 0.4,
    })),
    true,
  )
  const all = gripsOf(e)
  let reads = 0
  e.vertices = new Proxy(e.vertices, {
    get(vertices, key) {
      reads++
      return Reflect.get(vertices, key)
    },
  })
  const visited = (around: Box, apart?: number): number[] => {
    const numbers: number[] = []
    visitGrips(e, around, (_, i) => numbers.push(i) < 0, apart)
    return numbers
  }
  const seen = visited({ minx: -2000, miny: -2000, maxx: 2000, maxy: 2000 }, 50)
  expect(seen.length).toBeLessThan(2000)
  for (let i = 0; i < all.length; i += 999) {
    expect(Math.min(...seen.map((other) => dist(all[i], all[other])))).toBeLessThan(50)
  }
  reads = 0
  const near = { minx: 1001, miny: -1, maxx: 1003, maxy: 2 }
  const isNear = (i: number) => boxInside(boxBetween(all[i], all[i]), near)
  const there = [...all.keys()].filter(isNear)
  expect(there.length).toBeGreaterThan(5)
  expect(visited(near).filter(isNear)).toEqual(there)
  expect(reads).toBeLessThan(5000)
})

test('a window reaches as far as the boundary that is pulled outwards', () => {
  const sheet = newLayout('Sheet', 1)
  const session = new Session(spaceDoc(newDocument(), sheet))
  sheet.entities = [
    { ...makeRect(at(0, 0), at(4, 3)), id: 1 },
    { ...makeViewport(at(0, 0), at(4, 3)), id: 2, clipId: 1 },
  ]
  gripEdit(session, 1, 2, at(10, 5))
  expect(sheet.entities[1]).toMatchObject({ c: at(5, 2.5), width: 10, height: 5 })
  session.undo()
  expect(sheet.entities[1]).toMatchObject({ width: 4, height: 3 })
})
