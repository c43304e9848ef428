import { expect, test } from 'vitest'
import { CommandHistory } from './history.ts'

test('entered lines keep their prompt, reports their inner blank lines', () => {
  const history = new CommandHistory()
  history.input('', '')
  history.input('LINE  first point', ' 10,5 ')
  history.message('X = 1\r\n\nY = 2  \r\n\r\n')
  history.message('\n\n')
  expect(history.lines).toEqual(['Command:', 'LINE  first point: 10,5', 'X = 1', '', 'Y = 2'])
  expect(history.toText()).toBe(`${history.lines.join('\n')}\n`)
})

test('recall walks back to the oldest input and forward to an empty line', () => {
  const history = new CommandHistory()
  for (const entry of ['L', 'C', 'C', '', 'L']) history.input('', entry)
  expect([history.older(), history.older(), history.older(), history.older()]).toEqual([
    'L',
    'C',
    'L',
    'L',
  ])
  expect([history.newer(), history.newer(), history.newer(), history.newer()]).toEqual([
    'C',
    'L',
    '',
    null,
  ])
})

test('the oldest lines go when the limit is reached, and the total goes on', () => {
  const history = new CommandHistory(3)
  history.message('1\n2\n3\n4')
  expect(history.lines).toEqual(['2', '3', '4'])
  expect(history.total).toBe(4)
})
