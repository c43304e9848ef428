import { expect, test } from 'vitest'
import {
  cleanLayout,
  compactKeys,
  defaultLayout,
  foldMode,
  groupOf,
  moveToGroup,
  panelGroups,
  quickRow,
  samePanel,
  setGroupShown,
  setHidden,
} from './toolLayout.ts'

test.each([{}, null, [], 7, 'not JSON', JSON.stringify(defaultLayout())])(
  'reads %j as the layout of a new user',
  (stored) => expect(cleanLayout(stored)).toEqual(defaultLayout()),
)

test('a stored layout keeps its arrangement and gains what it lacks', () => {
  const usual = defaultLayout()
  const read = cleanLayout({
    groupOrder: ['modify', 'draw', 'modify', 'constructor'],
    order: { modify: ['line', 'move', 7, 'gone'], draw: ['text', 'line', 'donut'] },
    hidden: ['select', 'gone', 'move', 'move'],
    quick: ['|', '|', 'new', 'new', 'gone', '|', '|', 'save'],
    quickRow: 'no',
  })
  expect(read.groupOrder.filter((key) => ['select', 'modify', 'draw'].includes(key))).toEqual([
    'select',
    'modify',
    'draw',
  ])
  expect([...read.groupOrder].sort()).toEqual([...usual.groupOrder].sort())
  expect(groupOf(read, 'line')).toBe('modify')
  expect(read.order.draw.indexOf('hatch')).toBe(read.order.draw.indexOf('text') + 1)
  expect(Object.values(read.order).flat().sort()).toEqual(Object.values(usual.order).flat().sort())
  // Donut had a button; the other less common tools are new to this layout.
  expect(read.hidden).toEqual(['move', ...usual.hidden.filter((id) => id !== 'donut')])
  expect(read.quick).toEqual(['|', 'new', '|', 'save'])
  expect(quickRow(read)).toEqual([['file', 'new'], '|', ['file', 'save']])
  expect(read.quickRow).toBe(true)
})

test('an edit leaves the layout it was given as it was', () => {
  const before = defaultLayout()
  const after = moveToGroup(setGroupShown(before, 'select', false), 'line', 'modify')
  expect(before).toEqual(defaultLayout())
  expect(panelGroups(after)[0].tools).toEqual([['select', 'Select']])
  expect(after.order.modify.at(-1)).toBe('line')
  expect(quickRow(after)).toContainEqual(['modify', 'line'])
  expect(samePanel(before, after)).toBe(false)
  expect(samePanel(before, { ...defaultLayout(), quick: [] })).toBe(true)
  expect(setHidden(before, 'select', true)).toEqual(before)
})

test.each([
  [[], 'expanded'],
  [['no group'], 'expanded'],
  [compactKeys(), 'compact'],
  [[...compactKeys(), 'select'], 'custom'],
  [['draw'], 'custom'],
])('with %j folded the panel is %s', (folded, mode) => expect(foldMode(folded)).toBe(mode))
