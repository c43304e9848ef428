import { describe, expect, test } from 'vitest'
import { aciToRgb, type Rgb } from '../model/colors.ts'
import { newDocument } from '../model/document.ts'
import type { ResolvedStyle } from '../scene/sceneItems.ts'
import { BUILTIN_TABLES, OBJECT_PEN, type PlotPen, type PlotStyleTable } from './plotStyleTable.ts'
import { type ColorOptions, colorRgb, dashUnits, lineweightMm, runRgb } from './plottedLook.ts'

const style = (aci: number | null, rgb: Rgb = aciToRgb(aci ?? 0)): ResolvedStyle => ({
  color: { rgb, auto: aci === 7 },
  lw: -3,
  lt: 'CONTINUOUS',
  lts: 1,
  layerName: '0',
  aci,
})
const tableOf = (pen: Partial<PlotPen>): PlotStyleTable => ({
  ...BUILTIN_TABLES.get('acad.ctb')!,
  styles: Array.from({ length: 255 }, () => ({ ...OBJECT_PEN, ...pen })),
})
const red = style(1)
const trueColor = style(null, [60, 70, 80])
const monochrome = BUILTIN_TABLES.get('monochrome.ctb')!

describe('a colour', () => {
  const amber = style(null, [255, 191, 0])
  const cases: [string, ResolvedStyle, ColorOptions, PlotStyleTable | null, Rgb][] = [
    ['of its own is kept', red, {}, null, [255, 0, 0]],
    ['that is automatic is black on light', style(7), {}, null, [0, 0, 0]],
    [
      'that is automatic is white on dark',
      style(7),
      { darkBackground: true },
      null,
      [255, 255, 255],
    ],
    ['is black in monochrome', red, { monochrome: true, darkBackground: true }, null, [0, 0, 0]],
    [
      'that is grey can be kept',
      style(8),
      { monochrome: true, keepGreys: true },
      null,
      [128, 128, 128],
    ],
    [
      'that is white is no grey',
      style(255),
      { monochrome: true, keepGreys: true },
      null,
      [0, 0, 0],
    ],
    ['of a change stays apart', amber, { monochrome: true, compare: true }, null, [96, 96, 96]],
    [
      'like that of a change is no other',
      amber,
      { monochrome: true, keepGreys: true },
      null,
      [0, 0, 0],
    ],
    ['goes by its pen', red, {}, monochrome, [0, 0, 0]],
    ['without an index has no pen', trueColor, { monochrome: true }, monochrome, [60, 70, 80]],
    ['can be printed as a grey', red, {}, BUILTIN_TABLES.get('grayscale.ctb')!, [76, 76, 76]],
    ['fades by its screening', red, {}, tableOf({ screening: 50 }), [255, 128, 128]],
    ['ignores a named table', red, {}, { ...monochrome, kind: 'stb' }, [255, 0, 0]],
  ]
  test.each(cases)('%s', (_, look, options, table, rgb) => {
    expect(colorRgb(look, options, table)).toEqual(rgb)
  })
})

test('runs of text have pens of their own; in monochrome they have no colour', () => {
  expect(runRgb({ aci: 5 }, red)).toEqual([0, 0, 255])
  expect(runRgb({ aci: 5 }, red, { monochrome: true })).toEqual([0, 0, 0])
  const bluePen = tableOf({})
  const styles = bluePen.styles.map((pen, i) =>
    i === 4 ? { ...pen, color: [1, 2, 3] as Rgb } : pen,
  )
  expect(runRgb({ aci: 5 }, red, {}, { ...bluePen, styles })).toEqual([1, 2, 3])
  expect(runRgb({ rgb: [9, 8, 7] }, red, {}, monochrome)).toEqual([9, 8, 7])
})

test("a pen's lineweight counts even where lineweights are off", () => {
  const hairline = { ...red, lw: 0 }
  expect([lineweightMm(red), lineweightMm(hairline), lineweightMm(hairline, false)]).toEqual([
    0.25, 0, 0.25,
  ])
  expect(lineweightMm(hairline, false, tableOf({ lineweight: 0.5 }))).toBe(0.5)
})

test('dashes come from the pen, or from the object where the drawing lacks what the pen wants', () => {
  const doc = newDocument()
  const linetype = (name: string, pattern: number[]) =>
    doc.linetypes.set(name, { name, description: '', pattern })
  linetype('OWN', [0.5, -0.25, 0, -0.25])
  linetype('DASHED', [1, -0.5])
  linetype('LETTERS', [1, -0.2, -0.1])
  linetype('GAP FIRST', [-1, 3])
  const own = { ...red, lt: 'own', lts: 2 }
  expect(dashUnits(doc, own)).toEqual([1, 0.5, 0, 0.5])
  expect(dashUnits(doc, own, tableOf({ linetype: 0 }))).toBeNull()
  expect(dashUnits(doc, { ...own, lts: 1 }, tableOf({ linetype: 1 }))).toEqual([1, 0.5])
  expect(dashUnits(doc, own, tableOf({ linetype: 2 }))).toEqual([1, 0.5, 0, 0.5])
  expect(dashUnits(doc, { ...red, lt: 'LETTERS' })).toEqual([1, expect.closeTo(0.3)])
  expect(dashUnits(doc, { ...red, lt: 'GAP FIRST' })).toEqual([3, 1])
})
