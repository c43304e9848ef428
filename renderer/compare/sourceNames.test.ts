/*
 * Checks which folders `namesApart` puts before drawings of the same name, using plain objects
 * that hold little more than a path and a name.
 */
import { expect, test } from 'vitest'
import type { DocState } from '../app/docState.ts'
import { namesApart } from './sourceNames.ts'

test.each([
  [['/jobs/rev1/a.dxf', '/jobs/rev2/b.dxf'], 'a.dxf', 'b.dxf'],
  [['/jobs/rev1/a.dxf', '/jobs/rev2/a.dxf'], '(rev1) a.dxf', '(rev2) a.dxf'],
  [['C:\\rev1\\plans\\a.dxf', 'C:\\rev2\\plans\\a.dxf'], '(rev1) a.dxf', '(rev2) a.dxf'],
  [['/jobs/a.dxf', '/jobs/rev2/a.dxf'], '(jobs) a.dxf', '(rev2) a.dxf'],
  [['/x/p/a.dxf', '/x/q/a.dxf', '/y/p/a.dxf'], '(x/p) a.dxf', '(q) a.dxf', '(y/p) a.dxf'],
])('%j', (paths, ...expected) => {
  // Each path in the table ends in a name of five characters, such as a.dxf; a new row must too.
  const files = paths.map((path) => ({ file: { path, name: path.slice(-5) } }))
  expect(namesApart(files)).toEqual(expected)
})

test('an open drawing beside its own file', () => {
  const file = { path: '/jobs/a.dxf', name: 'a.dxf' }
  expect(namesApart([{ file, tab: {} as DocState }, { file }])).toEqual([
    'a.dxf',
    '(as saved) a.dxf',
  ])
})
