import { expect, test } from 'vitest'
import { newDocument } from '../../src/core/model/document.ts'
import { createDocState } from './docState.ts'
import {
  cycleIndex,
  findTabByPath,
  indexAfterClose,
  tabsToClose,
  withoutRecovered,
} from './tabs.ts'

const open = (path: string | null) =>
  createDocState(newDocument(), { path, name: 'plan.dxf', format: 'dxf' })

test.each([
  ['C:/Work/Plan.DXF', 'c:\\work\\plan.dxf', true],
  ['\\\\server\\Share\\a.dxf', '\\\\SERVER\\share\\A.dxf', true],
  ['/home/u/Plan.dxf', '/home/u/plan.dxf', false],
  [null, null, false],
])('%s and %s name one file: %s', (path, other, same) => {
  expect(findTabByPath([open(path)], other) !== null).toBe(same)
})

test('a file that is open as a recovered copy is not opened again beside it', () => {
  const tab = open(null)
  tab.recoveredFrom = { path: 'C:\\d\\A.dxf', name: 'A.dxf' }
  const files = [{ path: 'c:/d/a.dxf' }, { path: null }, { path: 'c:/d/b.dxf' }]
  expect(withoutRecovered(files, [tab])).toEqual(files.slice(1))
  tab.recoveredFrom.isOutdated = true
  expect(withoutRecovered(files, [tab])).toEqual(files)
})

test('the tab shown after a close, and the next one round', () => {
  const cases = [
    [5, 1, 3],
    [5, 4, 1],
    [5, 2, 2],
    [5, 4, 4],
    [1, 0, 0],
  ] as const
  expect(cases.map(([count, closing, active]) => indexAfterClose(count, closing, active))).toEqual([
    2, 1, 2, 3, -1,
  ])
  expect([cycleIndex(3, 2, 1), cycleIndex(3, 0, -1), cycleIndex(0, 0, 1)]).toEqual([0, 2, -1])
})

test('what the entries of the tab menu close', () => {
  const ids = [4, 7, 9]
  const chosen = (['this', 'others', 'left', 'right', 'all'] as const).map((which) =>
    tabsToClose(ids, 7, which),
  )
  expect(chosen).toEqual([[7], [4, 9], [4], [9], ids])
  expect(tabsToClose(ids, 5, 'others')).toEqual([])
})
