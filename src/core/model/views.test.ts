/*
 * Exercises the named-view functions from three sides: editing the stored views through a session,
 * converting between a view and a display, and going through DXF pairs and back. The tests that
 * store views build their own document and session, so none sees another's views. The DXF tests
 * share one record and one layout list, and extend or shorten copies of the record instead of
 * changing it.
 */
import { expect, it } from 'vitest'
import { newDocument } from './document.ts'
import { Session } from './session.ts'
import type { NamedView, RawPair } from './types.ts'
import {
  deleteView,
  findView,
  renameView,
  restorable,
  restoreView,
  saveView,
  validViewName,
  viewFromDxf,
  viewFromScreen,
  viewToDxf,
} from './views.ts'

const view = (name: string): NamedView => ({
  name,
  center: { x: 5, y: 6 },
  width: 20,
  height: 10,
  twist: 0,
  space: 'model',
})

it('saves, renames and deletes views by name, whatever its case', () => {
  const session = new Session(newDocument())
  // Checked inside the callback, so it covers whatever changes the session reports during the rest
  // of the test.
  session.onChange = (change) => expect(change).toMatchObject({ ids: [], structure: false })
  saveView(session, view(' Plan '))
  saveView(session, view('East'))
  // Shares its key with ' Plan ', so it replaces that view and keeps its place ahead of East.
  saveView(session, { ...view('PLAN'), width: 8 })
  const names = () => [...session.doc.views!.values()].map(({ name }) => name)
  expect([names(), findView(session.doc, 'plan')?.width]).toEqual([['PLAN', 'East'], 8])
  expect(() => renameView(session, 'plan', ' east ')).toThrow('A view named "east" already exists.')
  expect(() => renameView(session, 'west', 'x')).toThrow('There is no view "west".')
  // Only the case differs, so both names have one key and the check for duplicates must let this
  // pass.
  renameView(session, 'PLAN', 'plan')
  expect(deleteView(session, 'East')).toBe(true)
  expect(deleteView(session, 'East')).toBe(false)
  expect(names()).toEqual(['plan'])
  while (session.undo());
  expect(names()).toEqual([])
})

it.each([
  ['A/B', false],
  ['  ', false],
  ['x'.repeat(256), false],
  [` ${'x'.repeat(255)} `, true],
])('judges the name %j', (name, valid) => {
  expect(validViewName(name)).toBe(valid)
})

it('shows all of a view, turned in model space only', () => {
  const doc = newDocument()
  const session = new Session(doc)
  saveView(session, { ...view('M'), twist: 90 })
  saveView(session, { ...view('P'), twist: 90, space: 'Layout1' })
  // The canvas allows 100 / 20 = 5 across and 100 / 10 = 10 upwards; the smaller zoom shows all.
  expect(restoreView(doc, 'm', 100, 100)).toMatchObject({ cx: 5, cy: 6, zoom: 5, rot: Math.PI / 2 })
  expect(restoreView(doc, 'p', 100, 100)?.rot).toBe(0)
  const display = { cx: 1, cy: 2, zoom: 2, width: 10, height: 6, rot: 1 }
  expect(viewFromScreen('S', display, 'Layout1')).toMatchObject({ width: 5, height: 3, twist: 0 })
})

const record: RawPair[] = [
  [2, ' Front '],
  [70, '1'],
  [40, '10'],
  [41, '20.5'],
  [10, '0.1'],
  [20, '0.2'],
  [11, '1'],
  [21, '-1'],
  [31, '1'],
  [12, '500000.3'],
  [50, '30'],
  [42, '35'],
]
const layouts = [
  { name: 'Second', tab: 2 },
  { name: 'First', tab: 1 },
]

it('writes an unmoved view as it was read, and computes a moved one', () => {
  const read = viewFromDxf(record, layouts)!
  expect(read).toMatchObject({ name: 'Front', space: 'First' })
  expect(restorable(read)).toBe(false)
  const apps: string[] = []
  const written = viewToDxf(read, (name) => apps.push(name))
  const groups = new Map(written)
  // The name is left out because viewToDxf doesn't write it. The comparison is exact, so a centre
  // that was recomputed with a rounding error would fail.
  for (const [code, value] of record.slice(1)) expect(groups.get(code)).toBe(Number(value))
  expect([apps, written.slice(-2)]).toEqual([
    ['QUILLMERE'],
    [
      [1001, 'QUILLMERE'],
      [1000, 'First'],
    ],
  ])
  read.center.x += 1
  const moved = new Map(viewToDxf(read, () => {}))
  // One unit along x in the world is cos 30° along the turned x axis, so 0.1 becomes about 0.966.
  expect(moved.get(10)).toBeCloseTo(0.1 + Math.cos(Math.PI / 6), 8)
})

it.each([
  [
    [
      [1001, 'QUILLMERE'],
      [1000, 'Second'],
    ],
    'Second',
  ],
  [
    [
      [1001, 'OTHER'],
      [1000, 'x'],
      [1001, 'QUILLMERE'],
      [1000, 'Second'],
    ],
    'First',
  ],
] as [RawPair[], string][])('finds the layout of a paper view with %j', (data, space) => {
  expect(viewFromDxf([...record, ...data], layouts)?.space).toBe(space)
})

it('drops a view without a name or a size', () => {
  expect(viewFromDxf(record.slice(1), layouts)).toBeUndefined()
  // The first value of a group counts, so '0x10' hides the good width behind it and is itself
  // refused as a number.
  expect(viewFromDxf([[41, '0x10'], ...record], layouts)).toBeUndefined()
})
