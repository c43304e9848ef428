import { expect, test } from 'vitest'
import {
  dimOverridesFromXData,
  dimOverridesXData,
  dimStyleFromTags,
  dimStyleTags,
  ensureDimStyle,
  resolveDimStyle,
  withDimOverrides,
} from './dimensionStyles.ts'
import { newDocument } from './document.ts'
import type { RawPair } from './types.ts'

test.each<[string, RawPair[], Record<string, unknown>]>([
  ['imperial defaults by name', [[2, 'STANDARD']], { DIMASZ: 0.18, DIMDEC: 4, DIMDSEP: 46 }],
  ['metric defaults for others', [[2, '']], { name: '', DIMASZ: 2.5, DIMDEC: 2 }],
  [
    'what a record of a later release leaves out',
    [
      [100, 'AcDbDimStyleTableRecord'],
      [2, 'ISO-25'],
      [140, '2.5'],
    ],
    { name: 'ISO-25', DIMTXT: 2.5, DIMTAD: 0, DIMDEC: 4, DIMDSEP: 46 },
  ],
  ['no name', [], { name: 'Standard', DIMASZ: 0.18 }],
  [
    'the first value counts',
    [
      [40, '5'],
      [40, '6'],
    ],
    { DIMSCALE: 5 },
  ],
  [
    'bad numbers',
    [
      [140, 'x'],
      [178, 'red'],
    ],
    { DIMTXT: 0.18, DIMCLRT: 0 },
  ],
  ['a colour word', [[178, String(0xc2ff0000 | 0)]], { DIMCLRT: 1 }],
  ['an unknown text style', [[340, '99']], { DIMTXSTY: '' }],
  [
    'arrows by name',
    [
      [5, 'DOTBLK'],
      [7, 'TICK'],
    ],
    { DIMBLK: 'DOTBLK', DIMBLK2: 'TICK' },
  ],
  [
    'arrows of their own that are closed filled',
    [
      [100, 'AcDbDimStyleTableRecord'],
      [173, '1'],
    ],
    { DIMBLK1: '', DIMBLK2: '' },
  ],
  [
    'a scale that each dimension has for itself',
    [
      [40, '1'],
      [1001, 'AcadAnnotative'],
      [1000, 'AnnotativeData'],
      [1070, '1'],
      [1070, '1'],
    ],
    { DIMSCALE: 0 },
  ],
  ['a record handle is no arrow', [[5, 'D07']], { DIMBLK: '' }],
  ['closed filled is the default', [[342, 'A1']], { DIMBLK: '' }],
])('a style record: %s', (_, tags, expected) => {
  const names = (_variable: string, handle: string) => (handle === 'A1' ? '_CLOSEDFILLED' : null)
  expect(dimStyleFromTags(tags, names)).toMatchObject(expected)
})

test('every variable of a style record is written back', () => {
  const read = dimStyleFromTags(
    [
      [2, 'Site'],
      [71, '1'],
      [142, '2.5'],
      [75, '1'],
      [46, '0.3'],
      [343, 'A1'],
      [284, '8'],
    ],
    () => 'Dot',
  )
  expect(read).toMatchObject({ DIMTOL: 1, DIMTSZ: 2.5, DIMSE1: 1, DIMBLK1: 'Dot' })
  const written = dimStyleTags(read, () => 'A1').map(([code, v]): RawPair => [code, String(v)])
  expect(
    dimStyleFromTags([[2, 'Site'], ...written], (v) => (v === 'DIMBLK1' ? 'Dot' : 'Standard')),
  ).toEqual(read)
})

test('overrides keep their order, unknown groups included', () => {
  const pairs: RawPair[] = [
    [1000, 'dstyle'],
    [1002, '{'],
    [1070, '40'],
    [1040, '50'],
    [1070, '288'],
    [1070, '1'],
    [1070, '77'],
    [1070, '0'],
    [1070, '345'],
    [1005, '1F'],
    [1070, '342'],
    [1005, 'A1'],
    [1002, '}'],
  ]
  const overrides = dimOverridesFromXData(pairs, () => 'ClosedFilled')
  expect(Object.entries(overrides ?? {})).toEqual([
    ['DIMSCALE', 50],
    ['G288', { x: 1070, v: '1' }],
    ['DIMTAD', 0],
    ['DIMBLK', ''],
  ])
  const written = dimOverridesXData(overrides, (_, name) =>
    name === '_ClosedFilled' ? 'A1' : null,
  )
  expect(written.map(([code, value]) => [code, String(value)])).toEqual([
    [1000, 'DSTYLE'],
    ...pairs.slice(1, 8),
    ...pairs.slice(10),
  ])
  expect(dimOverridesFromXData(pairs.slice(8))).toBeUndefined()
  expect(dimOverridesXData({ DIMBLK: '' }, () => null)).toEqual([])
})

test('styles are found ignoring case, and stored only on request', () => {
  const doc = newDocument()
  expect(resolveDimStyle(doc, 'ISO-25').DIMASZ).toBe(2.5)
  expect(doc.dimStyles).toBeUndefined()
  const stored = ensureDimStyle(doc, 'ISO-25')
  expect(resolveDimStyle(doc, 'iso-25')).toBe(stored)
  expect(withDimOverrides(stored, { DIMSAH: 1, G288: { x: 1070, v: '1' } })).toEqual({
    ...stored,
    DIMSAH: 1,
  })
  expect(stored.DIMSAH).toBeUndefined()
})
