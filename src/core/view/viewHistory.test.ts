import { expect, test } from 'vitest'
import { ViewHistory } from './viewHistory.ts'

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
