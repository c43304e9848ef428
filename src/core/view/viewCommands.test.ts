import { expect, test } from 'vitest'
import { parseZoomInput, ViewHistory, wheelScale } from './viewCommands.ts'
import { parseZoomFactor } from './zoomFactor.ts'

const view = (zoom: number) => ({ cx: 0, cy: 0, zoom })

test('a run of quick changes is one step back, and each space has its own way back', () => {
  const history = new ViewHistory()
  history.observe('1:Model', view(1), 0)
  for (const [zoom, time] of [
    [2, 1000],
    [3, 1100],
    [4, 1200],
    [5, 2000],
  ])
    history.observe('1:Model', view(zoom), time)
  history.breakGesture('1:Model')
  history.observe('1:Model', view(6), 2001)
  history.observe('1:Sheet', view(9), 2002)
  const back = [1, 2, 3, 4].map(() => history.previous('1:Model', 3000)?.zoom)
  expect(back).toEqual([5, 4, 1, undefined])
})

test('a view that was turned comes back as it was', () => {
  const history = new ViewHistory()
  history.observe('Model', view(1), 0)
  history.observe('Model', { ...view(1), rot: 1 }, 1000)
  expect(history.previous('Model')).toEqual({ ...view(1), rot: 0 })
})

test.each([
  ['E', { opt: 'extents' }],
  ['previous', { opt: 'previous' }],
  ['2x', { scale: 2 }],
  ['0,5 X', { scale: 0.5 }],
  ['1/50xp', { mode: 'xp', k: 0.02 }],
  ['1/0xp', null],
  ['-2x', null],
  ['10,20', null],
])('ZOOM reads %s', (text, input) => {
  expect(parseZoomInput(text)).toEqual(input)
})

test('the wheel zooms by its setting, at most four notches at once', () => {
  expect([60, '60.0', '', 2, 12.5, 101, true, null].map(parseZoomFactor)).toEqual([
    60,
    60,
    null,
    null,
    null,
    null,
    null,
    null,
  ])
  expect(wheelScale(60, -100)).toBeCloseTo(1.2727, 4)
  expect(wheelScale(60, 3, 1)).toBeCloseTo(1 / wheelScale(60, -99), 9)
  expect(wheelScale(60, -5000)).toBeCloseTo(2.6239, 4)
})
