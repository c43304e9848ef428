import { describe, expect, test } from 'vitest'
import { direction } from '../geometry/vectors.ts'
import { defaultDimStyle } from '../model/dimensionStyles.ts'
import type { DimensionDefinition, Entity, LineEntity, Point } from '../model/types.ts'
import { arrowEntities } from './arrows.ts'
import { buildDimension } from './build.ts'
import { baselineDimension, continueDimension } from './chain.ts'

const iso = defaultDimStyle('ISO-25')
const standard = defaultDimStyle('Standard')

describe.each([
  ['at the origin', { x: 0, y: 0 }],
  ['on a survey grid', { x: 500000, y: 5400000 }],
])('%s', (_where, origin) => {
  const at = (x: number, y: number): Point => ({ x: origin.x + x, y: origin.y + y })
  const from = (p: Point): [number, number] => [p.x - origin.x, p.y - origin.y]
  const near = (numbers: readonly number[]) => numbers.map((n) => expect.closeTo(n, 7))
  const lines = (entities: Entity[]) =>
    entities
      .filter((e): e is LineEntity => e.type === 'LINE')
      .map((e) => [...from(e.p1), ...from(e.p2)])
  const across = (width: number): DimensionDefinition => ({
    kind: 'linear',
    p1: at(0, 0),
    p2: at(width, 0),
    at: at(width / 2, 20),
    angle: 0,
  })

  test('a linear dimension has extension lines, its line, arrows and the text above', () => {
    const build = buildDimension(across(100), iso)
    expect(build).toMatchObject({ measurement: 100, text: '100', textRot: 0 })
    expect(lines(build.entities)).toEqual([
      near([0, 0.625, 0, 21.25]),
      near([100, 0.625, 100, 21.25]),
      near([0, 20, 100, 20]),
    ])
    expect(build.entities.map((e) => e.type).slice(3)).toEqual(['SOLID', 'SOLID', 'MTEXT'])
    expect(from(build.textMid)).toEqual(near([50, 21.875]))
    expect(from(build.P10)).toEqual(near([100, 20]))
  })

  test('text in the line breaks it', () => {
    const build = buildDimension(across(100), standard)
    expect(build.text).toBe('100.0000')
    expect(lines(build.entities).slice(2)).toEqual([
      near([0, 20, 49.334, 20]),
      near([50.666, 20, 100, 20]),
    ])
  })

  test.each([
    ['', 100, 0, 50, [0, 48.125, 51.875, 100]],
    ['\\S1/2;', 100, 0, 50, [0, 46 + 11 / 24, 53 + 13 / 24, 100]],
    ['beside the first arrow', 100, 1, 6.25, [0, 4.375, 8.125, 100]],
    ['without room for arrows', 8, 0, 4, [-5, 2.125, 5.875, 13, -5, 0, 8, 13]],
  ])('horizontal text "%s" breaks an upright line', (text, length, DIMJUST, middle, ends) => {
    const upright = { p1: at(0, 0), p2: at(0, length), at: at(0, 0), angle: 90, text }
    const style = { ...iso, DIMTIH: 1, DIMTOH: 1, DIMJUST }
    const build = buildDimension({ kind: 'linear', ...upright }, style)
    expect(lines(build.entities).flatMap(([, y1, , y2]) => [y1, y2])).toEqual(near(ends))
    expect(from(build.textMid)).toEqual(near([0, middle]))
  })

  test('arrows that do not fit point in from outside', () => {
    const build = buildDimension(across(4), { ...iso, DIMTOFL: 0 })
    expect(lines(build.entities).slice(2)).toEqual([near([-5, 20, 0, 20]), near([4, 20, 9, 20])])
    const [first] = build.entities.filter((e) => e.type === 'SOLID')
    expect(from(first.pts[1])[0]).toBeCloseTo(-2.5)
  })

  test.each<[string, DimensionDefinition, number, string]>([
    [
      'right angle',
      { kind: 'angular3', vertex: at(0, 0), p1: at(10, 0), p2: at(0, 10), at: at(5, 5) },
      Math.PI / 2,
      '90°',
    ],
    [
      'its other side',
      { kind: 'angular3', vertex: at(0, 0), p1: at(10, 0), p2: at(0, 10), at: at(-5, -5) },
      1.5 * Math.PI,
      '270°',
    ],
    [
      'between two lines',
      { kind: 'angular', l1: [at(1, 1), at(9, 9)], l2: [at(2, 0), at(8, 0)], at: at(0, 4) },
      (3 * Math.PI) / 4,
      '135°',
    ],
    ['radius', { kind: 'radius', center: at(0, 0), p: at(5, 0) }, 5, 'R5'],
    ['diameter', { kind: 'diameter', center: at(0, 0), p: at(0, 5) }, 10, 'Ø10'],
    [
      'arc length',
      { kind: 'arc', center: at(0, 0), p1: at(10, 0), p2: at(0, 10), at: at(9, 9) },
      5 * Math.PI,
      '⌒15,71',
    ],
    [
      'jogged radius',
      {
        kind: 'jogged',
        center: at(0, 0),
        chord: at(0, 100),
        override: at(10, 40),
        jog: at(0, 60),
        at: at(0, 80),
      },
      100,
      'R100',
    ],
    [
      'X datum',
      { kind: 'ordinate', feature: at(30, 10), end: at(30, 40), xType: true, origin },
      30,
      '30',
    ],
    [
      'Y datum',
      { kind: 'ordinate', feature: at(30, -10), end: at(60, 0), xType: false, origin },
      -10,
      '-10',
    ],
  ])('%s', (_name, def, measurement, text) => {
    const build = buildDimension(def, iso)
    expect(build.measurement).toBeCloseTo(measurement, 7)
    expect(build.text).toBe(text)
    for (const entity of build.entities) expect(JSON.stringify(entity)).not.toContain('null')
  })

  test('a dimension line through a measured point has no extension line there', () => {
    const [p1, p2] = [at(0.1, 0.2), at(70.3, 33.4)]
    const through = { x: p1.x + (p2.x - p1.x) * 0.37, y: p1.y + (p2.y - p1.y) * 0.37 }
    const build = buildDimension({ kind: 'aligned', p1, p2, at: through }, iso)
    expect(lines(build.entities)).toHaveLength(1)
  })

  test('parallel lines have no angle', () => {
    const l1: [Point, Point] = [at(0.1, 0.2), at(100.1, 70.2)]
    const l2: [Point, Point] = [at(0.3, 10.7), at(50.3, 45.7)]
    expect(() => buildDimension({ kind: 'angular', l1, l2, at: at(5, 5) }, iso)).toThrow(
      'angular dimension: the lines are parallel',
    )
  })

  test('an ordinate beside its feature steps over, its text beyond the end', () => {
    const def: DimensionDefinition = {
      kind: 'ordinate',
      feature: at(30, 10),
      end: at(33, 40),
      xType: true,
      origin,
    }
    const build = buildDimension(def, iso)
    expect(lines(build.entities)).toHaveLength(3)
    expect(build.textRot).toBe(90)
    expect(from(build.textMid)).toEqual(near([33, 42.625]))
  })

  test('the text of a jogged radius stays where it was when built from itself', () => {
    const def: DimensionDefinition = {
      kind: 'jogged',
      center: at(0, 0),
      chord: at(60, 80),
      override: at(30, 10),
      jog: at(30, 40),
      at: at(70, 90),
    }
    const first = buildDimension(def, iso).textMid
    expect(from(buildDimension({ ...def, at: first }, iso).textMid)).toEqual(near(from(first)))
  })

  test('chains share a line, baselines step outwards', () => {
    const below = { ...across(10), at: at(5, -20) } as DimensionDefinition
    const next = baselineDimension(below, at(30, 0), iso)
    expect(next).toMatchObject({ kind: 'linear', p1: at(0, 0), p2: at(30, 0) })
    expect(next?.kind === 'linear' && from(next.at)).toEqual(near([5, -23.75]))
    const aligned: DimensionDefinition = {
      kind: 'aligned',
      p1: at(0, 0),
      p2: at(9, 9),
      at: at(0, 3),
    }
    expect(continueDimension(aligned, at(30, 0))).toMatchObject({ angle: 45, p1: at(9, 9) })
    expect(continueDimension(aligned, at(20, 20.001))).toMatchObject({ kind: 'aligned' })
    const level: DimensionDefinition = { ...aligned, p2: at(9, 0) }
    expect(continueDimension(level, at(20, 0))).toMatchObject({ kind: 'linear', angle: 0 })
    const quarter = { vertex: at(0, 0), p1: at(10, 0), p2: at(0, 10), at: at(5, 5) }
    const angle = continueDimension({ kind: 'angular3', ...quarter }, at(-10, 0))
    expect(angle && buildDimension(angle, iso).text).toBe('90°')
    expect(
      continueDimension({ kind: 'radius', center: at(0, 0), p: at(1, 0) }, at(5, 5)),
    ).toBeNull()
  })
})

test.each([
  [90, 90, [-1.875, 50]],
  [180, 0, [50, 1.875]],
])('a dimension line at %d° has text at %d°', (angle, rot, [x, y]) => {
  const vertical = angle === 90
  const def: DimensionDefinition = {
    kind: 'linear',
    p1: vertical ? { x: 9, y: 0 } : { x: 100, y: 9 },
    p2: vertical ? { x: 9, y: 100 } : { x: 0, y: 9 },
    at: { x: 0, y: 0 },
    angle,
  }
  const build = buildDimension(def, iso)
  expect(build.textRot).toBeCloseTo(rot)
  expect(build.textMid.x).toBeCloseTo(x)
  expect(build.textMid.y).toBeCloseTo(y)
})

describe('the dimension line runs clear of', () => {
  const middles = (def: DimensionDefinition, variables: Record<string, number>) =>
    buildDimension(def, { ...iso, ...variables }).entities.flatMap((e) =>
      e.type === 'MTEXT' ? [e.p] : [],
    )

  const near = (value: number) => expect.closeTo(value, 7)
  const tolerance = { DIMTOL: 1, DIMTP: 0.2, DIMTM: 0.1 }
  // How high the text is, for letters 1 high.
  test.each<[string, Record<string, number>, number[]]>([
    ['<>\\PCLEAR', {}, [8 / 3]],
    ['<>\\PCLEAR', { DIMTAD: 4 }, [-8 / 3]],
    ['<>{\\H0.7x;\\S+0.2^ -0.1;}', {}, [0.7 + 2 * 0.7 * (2 / 3)]],
    ['', { ...tolerance, DIMTFAC: 1 }, [7 / 3]],
    ['{\\H6x;<>}', {}, [6]],
    ['{\\H2x;<>\\XTYP}', { ...tolerance, DIMTFAC: 1 }, [14 / 3, -2]],
  ])('"%s" with %o', (text, variables, heights) => {
    const def: DimensionDefinition = {
      kind: 'linear',
      p1: { x: 0, y: 0 },
      p2: { x: 100, y: 0 },
      at: { x: 0, y: 20 },
      text,
    }
    const lifted = heights.map((h) => 20 + Math.sign(h) * (0.625 + Math.abs(h) * 1.25))
    expect(middles(def, variables).map(({ y }) => y)).toEqual(lifted.map((y) => near(y)))
  })

  test.each(['', '<>\\XTYP'])('a wide text inside its arc, "%s"', (text) => {
    const [p1, p2] = [-135, -45].map((angle) => direction((angle * Math.PI) / 180))
    const vertex = { x: 0, y: 0 }
    const def: DimensionDefinition = {
      kind: 'angular3',
      vertex,
      p1,
      p2,
      at: { x: 0, y: -30 },
      text,
    }
    const [{ x, y }] = middles(def, { ...tolerance, DIMTDEC: 2 })
    // "90°+0,20°", its lower edge as wide as it is.
    const corner = { x: (9 * 2.5 * 0.8) / 2, y: y - (7 / 3) * 1.25 }
    expect(x).toBeCloseTo(0)
    expect(Math.hypot(corner.x, corner.y)).toBeCloseTo(30)
  })
})

test('the dimension arc of a short arc ends at its parallel extension lines', () => {
  const [p1, p2] = [-30, 30].map((angle) => direction((angle * Math.PI) / 180))
  const [center, at] = [0, 2].map((x) => ({ x, y: 0 }))
  const { entities } = buildDimension({ kind: 'arc', center, p1, p2, at }, iso)
  const ends = entities.flatMap((e) => (e.type === 'ARC' ? [e.a0, e.a1] : []))
  const sides = entities.flatMap((e) => (e.type === 'LINE' ? [e.p1.y, e.p2.y] : []))
  expect(ends.map((a) => 2 * Math.sin((a * Math.PI) / 180))).toEqual(
    [-0.5, 0.5].map((y) => expect.closeTo(y)),
  )
  expect(sides).toEqual([-0.5, -0.5, 0.5, 0.5].map((y) => expect.closeTo(y)))
})

test('an arrow name finds the drawn arrow, else a block, else the filled arrow', () => {
  const tip = { x: 0, y: 0 }
  const right = { x: 1, y: 0 }
  const types = (name: string, block = false) =>
    arrowEntities(name, tip, right, 2, {}, (found) =>
      block ? { name: found, base: tip, entities: [] } : null,
    ).map((e) => e.type)
  expect(types('ArchTick', true)).toEqual(['LINE'])
  expect(types('Mine', true)).toEqual(['INSERT'])
  expect(types('Mine')).toEqual(['SOLID'])
})
