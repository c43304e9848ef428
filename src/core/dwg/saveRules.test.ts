import { expect, test } from 'vitest'
import { ctrlSaveRoute, dwgSaveVersionFrom, dwgVersionFromHeader } from './saveRules.ts'

test.each([
  ['AC1032', 'acad2018'],
  [new TextEncoder().encode('AC1024\0\0'), 'acad2010'],
  ['AC1014', 'acad2000'],
  ['AC1.50', 'acad2000'],
  ['AC1033', null],
  ['  0\nSE', null],
])('a DWG that begins with %j is saved again as %s', (head, version) => {
  expect(dwgVersionFromHeader(head)).toBe(version)
})

test.each([
  [{ format: 'dxf', odaWrite: true }, 'dxf-overwrite', undefined],
  [{ format: 'dwg', odaWrite: false }, 'dxf-confirm', undefined],
  [{ format: 'dwg', odaWrite: true, tabVersion: 'r14' }, 'dwg-writeback', 'acad2000'],
  [
    { format: 'dwg', odaWrite: true, tabVersion: 'acad2007', header: 'AC1032' },
    'dwg-writeback',
    'acad2007',
  ],
  [{ format: 'dwg', odaWrite: true, header: 'AC1024' }, 'dwg-writeback', 'acad2010'],
  [{ format: 'dwg', odaWrite: true, header: 'AC1033' }, 'dwg-writeback', 'acad2018'],
  [{ format: 'png', odaWrite: true }, 'save-as', undefined],
])('saving %j goes to %s %s', (drawing, action, version) => {
  expect(ctrlSaveRoute(drawing)).toEqual(version ? { action, version } : { action })
})

test('only an offered version is remembered', () => {
  expect(['acad2010', 'r2000', 7].map(dwgSaveVersionFrom)).toEqual([
    'acad2010',
    'acad2018',
    'acad2018',
  ])
})
