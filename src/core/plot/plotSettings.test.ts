import { expect, test } from 'vitest'
import {
  layoutPlotStart,
  PLOT_DEFAULTS,
  plotSettingsFrom,
  plotSettingsToStore,
} from './plotSettings.ts'
import { addStyleTable, styleTablesFrom } from './styleTables/kept.ts'

test('each stored choice that can be used is, and no other', () => {
  const sound = {
    pageSize: 'ARCH E1',
    n: 50,
    customW: 10,
    customH: 5000,
    publishArea: 'view',
    styleTable: 'Office.CTB',
    keepGreys: true,
  }
  const stored = { ...sound, what: 'window', orientation: 'Landscape', monochrome: 'true', x: 1 }
  expect(plotSettingsFrom(stored)).toEqual({ ...PLOT_DEFAULTS, ...sound })
  for (const broken of [
    null,
    'text',
    { n: 0, customW: 9.99, customH: 5000.5, pageSize: 'a3', layoutPaper: 'fit' },
    { n: '50', styleTable: ' a.ctb', what: 'named' },
    { n: Number.NaN, styleTable: 'a/b.ctb' },
    { styleTable: 'named.stb' },
  ]) {
    expect(plotSettingsFrom(broken)).toEqual(PLOT_DEFAULTS)
  }
  const used = { ...PLOT_DEFAULTS, namedView: 'Hall' }
  expect(plotSettingsToStore(used)).toEqual(PLOT_DEFAULTS)
})

test('a layout starts as it was set up, or else as the last one was plotted', () => {
  const last = { layoutPaper: 'A4', layoutFit: false }
  expect(layoutPlotStart({ stdScale: 0 }, last)).toEqual({ paper: 'layout', fit: true })
  expect(layoutPlotStart({ stdScale: 16 }, last)).toEqual({ paper: 'layout', fit: false })
  expect(layoutPlotStart({}, last)).toEqual({ paper: 'A4', fit: false })
})

test('the newest pen tables are kept, as many as have room', () => {
  const table = (name: string, data = 'QUJD') => ({ name, data })
  const names = (list: readonly { name: string }[]) => list.map(({ name }) => name)
  const eight = Array.from({ length: 8 }, (_, i) => table(`${i}.ctb`))
  const list = styleTablesFrom([...eight, table('x.stb'), table('y.ctb', '<'), null])
  expect(names(list)).toEqual(['3.ctb', '4.ctb', '5.ctb', '6.ctb', '7.ctb'])

  expect(names(addStyleTable(list, table('4.CTB')).list)).toEqual([
    '3.ctb',
    '5.ctb',
    '6.ctb',
    '7.ctb',
    '4.CTB',
  ])
  expect(addStyleTable(list, table('new.ctb')).dropped).toEqual(['3.ctb'])
  expect(names(addStyleTable(list, table('l.ctb', 'A'.repeat(59_950))).list)).toEqual(['l.ctb'])
  const { dropped, stored, list: left } = addStyleTable(list, table('l.ctb', 'A'.repeat(60_000)))
  expect({ dropped, stored, left }).toEqual({ dropped: [], stored: false, left: list })
})
