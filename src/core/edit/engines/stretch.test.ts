import { describe, expect, test } from 'vitest'
import { createDimension } from '../../dimension/dimension.ts'
import { type SplineEnds, splineFromFit } from '../../geometry/curves/splineFromFit.ts'
import { makeViewport } from '../../layouts/viewports.ts'
import { addEntity, newDocument } from '../../model/document.ts'
import {
  makeArc,
  makeCircle,
  makeHatch,
  makeLine,
  makePolyline,
  makeSpline,
  makeText,
} from '../../model/entities.ts'
import { Session } from '../../model/session.ts'
import type { DimensionDefinition, Entity, Point } from '../../model/types.ts'
import { applyEditSet } from '../editCommands.ts'
import { type LengthenOptions, lengthen } from './lengthen.ts'
import { shownSet } from './shown.ts'
import { leftBehind, type StretchWindow, stretch, withMeasures } from './stretch.ts'

const p = (x: number, y: number): Point => ({ x, y })
const numbered = <E extends Entity>(e: E): E => ({ ...e, id: 1 })
const line = numbered(makeLine(p(0, 0), p(10, 0)))
const quarter = numbered(makeArc(p(0, 0), 2, 0, 90))
const half = numbered(makeArc(p(0, 0), 5, 0, 180))

test.each<[Entity, Point, LengthenOptions, string]>([
  [line, p(9, 0), { value: 5 }, '1: 0,0 15,0'],
  [line, p(5, 0), { mode: 'percent', value: 50 }, '1: 0,0 5,0'],
  [line, p(1, 0), { mode: 'total', value: 4 }, '1: 6,0 10,0'],
  [line, p(9, 0), { mode: 'dynamic', point: p(12, 3) }, '1: 0,0 12,0'],
  [quarter, p(0, 2), { value: Math.PI }, '1: arc 0,0 r2 0..180'],
  [quarter, p(2, 0), { value: 90, angle: true }, '1: arc 0,0 r2 270..90'],
  [quarter, p(0, 2), { mode: 'dynamic', point: p(-9, 0) }, '1: arc 0,0 r2 0..180'],
])('lengthens %#', (e, pick, options, expected) => {
  expect(shownSet(lengthen(e, pick, options))).toEqual([expected])
})

const window = (minx: number, miny: number, maxx: number, maxy: number): StretchWindow => ({
  minx,
  miny,
  maxx,
  maxy,
})
const square = makePolyline([p(0, 0), { ...p(9, 0), bulge: 1 }, p(9, 9), p(0, 9)], true)
const loop = { pts: [0, 4, 4].map((x, i) => ({ x, y: i, bulge: 0 })), closed: true }

test.each<[string, Entity, StretchWindow, string[]]>([
  ['the end of a line', line, window(8, -1, 12, 1), ['1: 0,0 15,0']],
  ['no line that only passes through', line, window(4, -1, 6, 1), []],
  ['a side of a polyline', square, window(5, -1, 10, 10), ['1: closed 0,0 14,0~1 14,9 0,9']],
  ['an arc, which stays as high', half, window(4, -1, 6, 1), ['1: arc 2.5,-3.125 r8.125 23..157']],
  [
    'a whole turn by its ends',
    makeArc(p(0, 0), 5, 0, 360),
    window(4, -1, 6, 1),
    ['1: arc 5,0 r5 0..0'],
  ],
  ['a circle by its centre', makeCircle(p(0, 0), 5), window(-1, -1, 1, 1), ['1: circle 5,0 r5']],
  [
    'a text by its insertion point',
    makeText(p(0, 0), 5, 'wide'),
    window(-1, -1, 1, 1),
    ['1: TEXT 5,0'],
  ],
  ['no hatch by a corner', makeHatch([loop]), window(3, 0, 5, 3), []],
  ['a hatch that lies within', makeHatch([loop]), window(-1, -1, 5, 3), ['1: HATCH']],
])('stretches %s', (_, e, box, expected) => {
  expect(shownSet(stretch([numbered(e)], box, 5, 0))).toEqual(expected)
})

test('a spline goes by what moved of it: its controls, or else the points it passes through', () => {
  const ctrl = [p(0, 0), p(3, 9), p(9, 0)]
  const fit = [p(0, 0), p(9, 0)]
  const moved = (spline: Entity) => stretch([numbered(spline)], window(2, 8, 10, 10), 1, 0).change
  const bent = { ctrl: [p(0, 0), p(4, 9), p(9, 0)], fit: [] }
  expect(moved(makeSpline({ degree: 2, ctrl, fit }))).toMatchObject([bent])
  expect(moved(makeSpline({ fit: ctrl }))).toMatchObject([{ ctrl: [], fit: bent.ctrl }])
})

test.each<[ends: string, SplineEnds?]>([['free ends'], ['ends of its own', [p(0, -1), p(1, 0)]]])(
  'a spline with %s goes through the moved point and those that stayed',
  (_, ends) => {
    const drawn = (middle: Point) =>
      splineFromFit([p(0, 9), p(10, 4), middle, p(30, 2)], false, ends)!
    const before = drawn(p(20, 1))
    // SCALE leaves the knots as they were.
    const enlarged = makeSpline({ ...before, knots: before.knots.map((knot) => knot / 2) })
    const [e] = stretch([numbered(enlarged)], window(15, -3, 25, 3), 0, -1).change
    const { ctrl, fit } = drawn(p(20, 0))
    const near = ctrl.map(({ x, y }) => ({ x: expect.closeTo(x), y: expect.closeTo(y) }))
    expect(e).toMatchObject({ ctrl: near, fit })
  },
)

test('on a twisted view the window is turned, too', () => {
  // What shows as a square from (0,0) to (10,0) with the view twisted by 45 degrees.
  const side = 10 * Math.SQRT1_2
  const turned = { ...window(0, 0, side, side), rot: Math.PI / 4 }
  const crossing = numbered(makeLine(p(5, -2), p(20, -2)))
  expect(shownSet(stretch([crossing], turned, 0, 1))).toEqual(['1: 5,-1 20,-2'])
  const within = numbered(
    makeHatch([
      {
        pts: [
          [1, 0],
          [5, -4],
          [9, 0],
        ].map(([x, y]) => ({ x, y, bulge: 0 })),
        closed: true,
      },
    ]),
  )
  expect(stretch([within], turned, 0, 1).change).toHaveLength(1)
})

test.each<[string, () => unknown]>([
  ['the new length must be positive', () => lengthen(line, p(9, 0), { value: -10 })],
  [
    'the new arc angle must be between 0 and 360 degrees',
    () => lengthen(quarter, p(0, 2), { mode: 'total', value: 400, angle: true }),
  ],
  ['lengthen of CIRCLE', () => lengthen(makeCircle(p(0, 0), 5), p(0, 5))],
  ['stretch would collapse the arc', () => stretch([half], window(4, -1, 6, 1), -10, 0)],
])('refuses: %s', (message, make) => {
  expect(make).toThrow(expect.objectContaining({ message, code: expect.any(String) }))
})

describe('a dimension', () => {
  const across = { kind: 'linear', p1: p(0, 0), p2: p(100, 0), at: p(50, 20) } as const
  const hole = { kind: 'ordinate', feature: p(30, 0), end: p(30, 20), xType: true } as const
  const ring = { kind: 'radius', center: p(0, 0), p: p(50, 0) } as const

  test.each<[string, DimensionDefinition, StretchWindow, object]>([
    ['measures anew', across, window(90, -5, 110, 5), { dimText: '105', def: { p1: p(0, 0) } }],
    [
      'has its line held at the second end, wherever that was clicked',
      { ...across, at: p(10, 20) },
      window(90, -5, 110, 30),
      { def: { at: p(105, 20) } },
    ],
    [
      'follows its text',
      across,
      window(45, 15, 55, 30),
      { dimText: '100', def: { p2: p(100, 0) } },
    ],
    [
      'is moved as a whole',
      across,
      window(-5, -5, 110, 30),
      { dimText: '100', def: { p1: p(5, 0), at: p(55, 20) } },
    ],
    ['goes with the centre of its circle', ring, window(-5, -5, 5, 5), { def: { p: p(55, 0) } }],
    [
      'still measures from its origin',
      { ...hole, origin: p(0, 0) },
      window(20, -5, 50, 50),
      { dimText: '35', def: { origin: p(0, 0) } },
    ],
  ])('%s', (_, def, box, expected) => {
    const doc = newDocument()
    const session = new Session(doc)
    const before = createDimension(doc, def)
    const picture = JSON.stringify(doc.blocks.get(before.block))
    applyEditSet(session, 'Stretch', stretch([before], box, 5, 0, doc))
    expect(doc.entities).toMatchObject([{ id: before.id, type: 'DIMENSION', ...expected }])
    session.undo()
    expect(doc.entities[0]).toBe(before)
    expect(JSON.stringify(doc.blocks.get(before.block))).toBe(picture)
  })
})

describe('dimensions of which the window holds what they measure', () => {
  const [angle, hole, edge]: DimensionDefinition[] = [
    { kind: 'angular3', vertex: p(0, 0), p1: p(9, 0), p2: p(0, 9), at: p(2, 2) },
    { kind: 'ordinate', feature: p(30, 0), end: p(30, 20), xType: true, origin: p(0, 1e-9) },
    { kind: 'ordinate', feature: p(2, 0), end: p(2, 20), xType: true },
  ]

  test.each<[string, DimensionDefinition[], [number, number], StretchWindow, string[]]>([
    ['measure anew', [angle], [0, 50], window(8, -1, 10, 1), ['83°']],
    ['measure from where they did', [hole, edge], [-50, 50], window(-1, -1, 3, 21), ['30', '1']],
    ['move with all from there', [hole, edge], [0, 50], window(-1, -1, 31, 21), ['30', '2']],
    ['move with their whole view', [hole, edge], [0, 2], window(-1, -1, 3, 21), ['30', '2']],
    ['move with it without their ends', [hole, edge], [0, 30], window(-1, -1, 31, 1), ['30', '2']],
  ])('%s', (_, defs, [from, to], box, texts) => {
    const doc = newDocument()
    const session = new Session(doc)
    for (const def of defs) createDimension(doc, def)
    const parts = [makeLine(p(from, 0), p(to, 0)), makeCircle(p(0, 0), 1)]
    const ids = parts.map((e) => addEntity(doc, e).id)
    const held = withMeasures(doc.entities, box, new Set(ids))
    applyEditSet(session, 'Stretch', stretch(held, box, -1, 1, doc))
    const shown = doc.entities.flatMap((e) => (e.type === 'DIMENSION' ? [e.dimText] : []))
    expect(shown).toEqual(texts)
  })
})

test('a radius stays by its circle, and the length of an arc is told to stay', () => {
  const doc = newDocument()
  const ends = { center: p(0, 0), p1: p(9, 0), p2: p(0, 9), at: p(9, 9) }
  const length = createDimension(doc, { kind: 'arc', ...ends })
  createDimension(doc, { kind: 'radius', center: p(9, 0), p: p(13, 0) })
  const held = withMeasures(doc.entities, window(8, -1, 10, 0), new Set())
  expect(held).toEqual([length])
  expect(leftBehind(held, stretch(held, window(8, -1, 10, 0), 5, 0, doc))).toEqual([length])
})

test('a window of a sheet is only left behind where its boundary is', () => {
  const free = { ...makeViewport(p(0, 0), p(10, 10)), id: 2 }
  const clipped = { ...free, id: 3, clipId: 1 }
  const sheet = [numbered(square), free, clipped]
  expect(leftBehind(sheet, stretch(sheet, window(5, -1, 9.5, 9.5), 5, 0))).toEqual([free])
})
