import * as fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { mirrorLine, rotation, translation } from '../geometry/matrix.ts'
import { spaceDoc } from '../layouts/spaces.ts'
import { defaultDimStyle, ensureDimStyle } from '../model/dimensionStyles.ts'
import { addBlock, addTextStyle, newDocument } from '../model/document.ts'
import { makeLine, makeMText } from '../model/entities.ts'
import { newLayout } from '../model/layouts.ts'
import type {
  DimensionDefinition,
  DimensionEntity,
  Document,
  Entity,
  Pair,
  Point,
  RawPair,
} from '../model/types.ts'
import { buildScene } from '../scene/scene.ts'
import { anonBlockName, retireBlockNames } from './blockNames.ts'
import { buildDimension } from './build.ts'
import { dimDefFromTags, dimensionTags, r2000DimensionTags } from './codec.ts'
import {
  createDimension,
  rebuildDimension,
  regenerateDimension,
  transformDimension,
  transformInDrawing,
} from './dimension.ts'
import { dimRegenNote } from './picture.ts'

const iso = defaultDimStyle('ISO-25')

describe.each([
  ['at the origin', { x: 0, y: 0 }],
  ['on a survey grid', { x: 500000, y: 5400000 }],
])('the groups of a dimension %s', (_where, origin) => {
  const point = fc
    .tuple(fc.integer({ min: -9999, max: 9999 }), fc.integer({ min: -9999, max: 9999 }))
    .map(([x, y]): Point => ({ x: origin.x + x / 8, y: origin.y + y / 8 }))
  const text = fc.constantFrom('', '<> TYP', ' ')
  const angle = fc.integer({ min: 0, max: 359 })
  const definition: fc.Arbitrary<DimensionDefinition> = fc.oneof(
    fc.record({ kind: fc.constant('linear'), p1: point, p2: point, at: point, angle, text }),
    fc.record({ kind: fc.constant('aligned'), p1: point, p2: point, at: point, text }),
    fc.record({
      kind: fc.constant('angular'),
      l1: fc.tuple(point, point),
      l2: fc.tuple(point, point),
      at: point,
      text,
    }),
    fc.record({ kind: fc.constant('angular3'), vertex: point, p1: point, p2: point, at: point }),
    fc.record({ kind: fc.constantFrom('radius', 'diameter'), center: point, p: point, text }),
    fc.record({ kind: fc.constant('arc'), center: point, p1: point, p2: point, at: point }),
    fc.record({
      kind: fc.constant('jogged'),
      center: point,
      chord: point,
      override: point,
      jog: point,
      at: point,
      jogAngle: fc.constantFrom(0.5, 1),
    }),
    fc.record({
      kind: fc.constant('ordinate'),
      feature: point,
      end: point,
      xType: fc.boolean(),
      origin: point,
      direction: fc.constantFrom(0, 30, 250),
    }),
  ) as fc.Arbitrary<DimensionDefinition>

  test('read back to a definition that builds the same block', () => {
    fc.assert(
      fc.property(definition, (def) => {
        const doc = newDocument()
        try {
          buildDimension(def, iso)
        } catch {
          fc.pre(false)
        }
        const written = dimensionTags(createDimension(doc, def))
        const read = dimDefFromTags(written.map(([code, value]): Pair => [code, String(value)]))
        expect(read).not.toBeNull()
        expectSameBlock(buildDimension(read!, iso).entities, buildDimension(def, iso).entities)
      }),
      { numRuns: 200 },
    )
  })
})

/** The same entities with every number as good as equal. */
function expectSameBlock(actual: Entity[], expected: Entity[]): void {
  const numbers: number[] = []
  const shape = (entities: Entity[]) =>
    JSON.stringify(entities, (_key, value) => {
      if (typeof value !== 'number') return value
      numbers.push(value)
      return 0
    })
  expect(shape(actual)).toBe(shape(expected))
  const half = numbers.length / 2
  for (let i = 0; i < half; i++) {
    expect(Math.abs(numbers[i] - numbers[half + i])).toBeLessThan(1e-6)
  }
}

test.each([
  ['33', { kind: 'aligned' }],
  ['70', { kind: 'ordinate', xType: true }],
  ['160', { kind: 'linear' }],
  [null, { kind: 'linear', p1: { x: 0, y: 0 } }],
  ['7', null],
])('group 70 of %s', (type, expected) => {
  const def = dimDefFromTags(type === null ? [] : [[70, type]])
  if (expected) expect(def).toMatchObject(expected)
  else expect(def).toBeNull()
})

test.each([
  ['without its sign', 30, '30'],
  ['with its sign', -30, '-30'],
])('an ordinate that was read %s is built so', (_how, measurement, text) => {
  const def = dimDefFromTags([
    [70, '6'],
    [42, String(measurement)],
    [23, '-30'],
  ])!
  expect(buildDimension(def, iso)).toMatchObject({ text, measurement })
})

test.each([
  ['as other programs write it', 13, 14, 15],
  ['as earlier versions of this program wrote it', 14, 15, 13],
])('a jogged radius %s', (_who, override, jog, chord) => {
  const point = (code: number, x: number, y: number): Pair[] => [
    [code, String(x)],
    [code + 10, String(y)],
  ]
  const read = dimDefFromTags([
    ...point(10, 0, 0),
    [42, '50'],
    [100, 'AcDbRadialDimensionLarge'],
    ...point(override, 20, 60),
    ...point(jog, 30, 5),
    ...point(chord, 50, 0),
  ])
  expect(read).toMatchObject({
    override: { x: 20, y: 60 },
    jog: { x: 30, y: 5 },
    chord: { x: 50, y: 0 },
  })
})

test('a newer file is written in the order of R2000', () => {
  const raw: Pair[] = [
    [8, 'dropped'],
    [100, 'AcDbDimension'],
    [280, '0'],
    [2, '*D7'],
    [1, 'text'],
    [10, '5'],
    [100, 'AcDbAlignedDimension'],
    [52, '15'],
    [14, '2'],
    [13, '1'],
    [100, 'AcDbNewThing'],
    [90, '1'],
    [90, '2'],
  ]
  expect(r2000DimensionTags(raw, null)).toEqual([
    [100, 'AcDbDimension'],
    [2, '*D7'],
    [10, '5'],
    [70, 0],
    [1, 'text'],
    [52, '15'],
    [100, 'AcDbAlignedDimension'],
    [13, '1'],
    [14, '2'],
    [100, 'AcDbNewThing'],
    [90, '1'],
    [90, '2'],
  ])
  const swapped: Pair[] = [
    [100, 'AcDbDimension'],
    [16, '16'],
    [70, '2'],
    [100, 'AcDb2LineAngularDimension'],
    [13, '13'],
    [10, '10'],
  ]
  expect(r2000DimensionTags(swapped, null)).toEqual([
    [100, 'AcDbDimension'],
    [10, '10'],
    [70, '2'],
    [100, 'AcDb2LineAngularDimension'],
    [13, '13'],
    [16, '16'],
  ])
  const upright: Pair[] = [
    [100, 'AcDbDimension'],
    [52, '0.0'],
  ]
  expect(r2000DimensionTags(upright, null).some(([code]) => code === 52)).toBe(false)
  const untyped: Pair[] = [
    [100, 'AcDbDimension'],
    [70, '160'],
    [100, 'AcDbArcDimension'],
    [70, '0'],
  ]
  expect(r2000DimensionTags(untyped, dimDefFromTags(untyped))).toEqual(
    untyped.with(1, [70, 160 + 5]),
  )
})

describe('a dimension in a drawing', () => {
  const across: DimensionDefinition = {
    kind: 'linear',
    p1: { x: 0, y: 0 },
    p2: { x: 100, y: 0 },
    at: { x: 50, y: 20 },
    angle: 0,
  }

  test('gets the lowest free block name, and never one that was taken before', () => {
    const doc = newDocument()
    addBlock(doc, '*D1')
    addBlock(doc, '*d2')
    addBlock(doc, '*D4')
    expect(anonBlockName(doc)).toBe('*D3')
    expect(anonBlockName(doc)).toBe('*D5')
    addBlock(doc, '*D6')
    retireBlockNames(doc, ['*D6'])
    doc.blocks.delete('*D6')
    expect(anonBlockName(doc)).toBe('*D7')
  })

  test('keeps its old block when it is rebuilt', () => {
    const doc = newDocument()
    const old = createDimension(doc, across)
    const before = JSON.stringify(doc.blocks.get('*D1'))
    const moved = transformDimension(doc, old, rotation(Math.PI / 2))
    expect(moved).toMatchObject({ id: old.id, block: '*D2', def: { angle: 90 } })
    expect(old.block).toBe('*D1')
    expect(JSON.stringify(doc.blocks.get('*D1'))).toBe(before)
    const mirrored = transformDimension(doc, old, mirrorLine({ x: 0, y: 0 }, { x: 0, y: 1 }))
    expect(mirrored.def).toMatchObject({ angle: 180 })
    expect(mirrored.measurement).toBeCloseTo(100)
  })

  test('keeps the picture that another program drew when it is only moved', () => {
    const doc = newDocument()
    const e = createDimension(doc, across)
    doc.blocks.get(e.block)!.entities = [makeLine({ x: 0, y: 0 }, { x: 100, y: 77 })]
    const moved = transformInDrawing(doc, e, translation(5, 0)) as DimensionEntity
    expect(moved).toMatchObject({ block: '*D2', measurement: 100 })
    expect(doc.blocks.get('*D2')?.entities).toMatchObject([{ p2: { x: 105, y: 77 } }])
  })

  const said = (doc: Document, e: DimensionEntity) =>
    doc.blocks.get(e.block)?.entities.flatMap((piece) => (piece.type === 'MTEXT' ? [piece] : []))[0]

  test('keeps the picture of another program when it is turned, while the text can be read', () => {
    const doc = newDocument()
    const groups: RawPair[] = [
      [100, 'AcDbDimension'],
      [10, '100'],
      [20, '20'],
      [100, 'AcDbAlignedDimension'],
      [13, '0'],
      [23, '0'],
    ]
    const e = { ...createDimension(doc, across), raw: groups }
    doc.blocks.get(e.block)!.entities = [makeMText({ x: 50, y: 25 }, 3, 'about 100', { attach: 5 })]
    const turned = transformInDrawing(doc, e, rotation(Math.PI / 4)) as DimensionEntity
    expect(said(doc, turned)).toMatchObject({ text: 'about 100', height: 3, rot: 45 })
    expect(dimDefFromTags(turned.raw!)).toMatchObject({ angle: 45 })
    expect(turned.def).toMatchObject({ angle: 45 })
    const reversed = transformInDrawing(doc, e, rotation(Math.PI)) as DimensionEntity
    expect(said(doc, reversed)).toMatchObject({ text: '100', rot: 0 })
    expect(dimRegenNote(doc, e)).toBe(
      'Check the text: regenerated, a dimension that said "about 100" says "100".',
    )
  })

  test.each([
    ['turned', rotation(0.7, 500000, 5400000)],
    ['turned by half', rotation(Math.PI, 3, 4)],
    ['mirrored', mirrorLine({ x: 0, y: 9 }, { x: 5, y: 0 })],
    ['moved', translation(5, 7)],
  ])('an ordinate %s measures what it measured', (_how, matrix) => {
    const doc = newDocument()
    for (const xType of [true, false]) {
      const feature = { x: 30, y: -10 }
      const e = createDimension(doc, { kind: 'ordinate', feature, end: { x: 45, y: 20 }, xType })
      const moved = transformInDrawing(doc, e, matrix) as DimensionEntity
      expect(moved.dimText).toBe(e.dimText)
      const written = dimensionTags(moved).map(([code, value]): Pair => [code, String(value)])
      expect(buildDimension(dimDefFromTags(written)!, iso).text).toBe(e.dimText)
    }
  })

  test('takes its scale from its text when the style has none', () => {
    const doc = newDocument()
    const e = createDimension(doc, across)
    const { entities } = doc.blocks.get(e.block)!
    entities.splice(0, entities.length, makeMText({ x: 50, y: 25 }, 130, '100'))
    doc.dimStyles!.get('ISO-25')!.DIMSCALE = 0
    const edited = rebuildDimension(doc, e)
    expect(said(doc, edited)?.height).toBe(130)
    // Also once it has shown no text for a while.
    const silent = rebuildDimension(doc, edited, { ...across, text: ' ' })
    expect(said(doc, rebuildDimension(doc, silent, across))?.height).toBe(130)
  })

  test('is saved as it was read, when it is only moved', () => {
    const doc = newDocument()
    const e = createDimension(doc, across)
    const read = (raw: RawPair[]) =>
      (transformInDrawing(doc, { ...e, raw }, translation(5, 0.5)) as DimensionEntity).raw
    const groups: RawPair[] = [
      [100, 'AcDbDimension'],
      [10, '100.0'],
      [20, '10.0'],
      [12, '0.0'],
      [22, '0.0'],
      [70, '160'],
      [53, '15.0'],
    ]
    const moved = groups.map(([code, value]) => [code, { 10: '105', 20: '10.5' }[code] ?? value])
    expect(read(groups)).toEqual(moved)
    // Its points lie in a plane of its own, where the way is another.
    expect(read([...groups, [230, '-1.0']])).toBeNull()
  })

  test('has the text height of a text style that has one', () => {
    const doc = newDocument()
    const older = createDimension(doc, across)
    addTextStyle(doc, { name: 'Standard', height: 300 })
    expect(said(doc, createDimension(doc, across))?.height).toBe(300)
    expect(said(doc, rebuildDimension(doc, older))?.height).toBe(2.5)
    // In the drawing, whatever the scale; on paper where each dimension has its own.
    const style = ensureDimStyle(doc)
    style.DIMSCALE = 50
    expect(said(doc, createDimension(doc, across))?.height).toBe(300)
    style.DIMSCALE = 0
    const own = { ...createDimension(doc, across), dimOverrides: { DIMSCALE: 2 } }
    const scaled = rebuildDimension(doc, own)
    expect(said(doc, scaled)?.height).toBe(600)
    expect(said(doc, rebuildDimension(doc, { ...scaled, dimOverrides: {} }))?.height).toBe(600)
  })

  test('is built with its own overrides', () => {
    const doc = newDocument()
    const e = createDimension(doc, across)
    const halved = rebuildDimension(doc, { ...e, dimOverrides: { DIMLFAC: 0.5 } })
    expect(halved.dimText).toBe('50')
    // No factor at all, as some files say it.
    expect(rebuildDimension(doc, { ...e, dimOverrides: { DIMLFAC: 0 } }).dimText).toBe('100')
  })

  test('has lines and letters of its own weight', () => {
    const doc = newDocument()
    const def = { kind: 'aligned', p1: { x: 0, y: 0 }, p2: { x: 90, y: 0 }, at: { x: 0, y: 9 } }
    createDimension(doc, def as DimensionDefinition, 'ISO-25', { lineweight: 0.13 })
    const { items } = buildScene(doc)
    expect(new Set(items.map(({ style }) => style.lw))).toEqual(new Set([0.13]))
  })

  test('counts a length factor below 0 on sheets only', () => {
    const doc = newDocument()
    const e = { ...createDimension(doc, across), dimOverrides: { DIMLFAC: -2 } }
    expect(rebuildDimension(doc, e).dimText).toBe('100')
    const sheet = spaceDoc(doc, newLayout('A', 1))
    expect(rebuildDimension(sheet, e).dimText).toBe('200')
  })

  test('tells when building it here changes the look it had in its file', () => {
    const doc = newDocument()
    const e = createDimension(doc, across)
    expect(dimRegenNote(doc, e)).toBeNull()
    const read = { ...e, raw: [], dimType: 160 }
    expect(dimRegenNote(doc, read)).toBe("Dimension regenerated with Kelvane's text placement.")
    expect(dimRegenNote(doc, { ...read, dimOverrides: { DIMBLK: 'Mine' } })).toBe(
      "Dimension regenerated with Kelvane's arrow/text placement.",
    )
    const slanted: RawPair[] = [[52, '30.0']]
    const short = { G290: { x: 1070, v: '1' } }
    expect(dimRegenNote(doc, { ...e, raw: slanted, dimOverrides: short })).toBe(
      'Regenerated dimensions have longer extension lines and lose the slant of their extension lines.',
    )
    regenerateDimension(doc, read)
    expect(dimRegenNote(doc, read)).toBeNull()
  })

  test('a moved dimension does not search all blocks for its name', () => {
    const doc = newDocument()
    const e = createDimension(doc, across)
    for (let i = 0; i < 100_000; i++) addBlock(doc, `*D${i}`)
    const start = process.cpuUsage()
    for (let i = 0; i < 1000; i++) rebuildDimension(doc, e)
    // A tenth of a second; a search for each would take ten or more.
    expect(process.cpuUsage(start).user).toBeLessThan(5_000_000)
  })
})
