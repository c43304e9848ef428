import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../model/document.ts'
import { makeArc, makeLine, makeXline } from '../model/entities.ts'
import { SpatialIndex } from '../pick/spatialIndex.ts'
import { parseZoomFactor } from './zoomFactor.ts'
import { entitiesBox, parseZoomInput, wheelScale } from './zooming.ts'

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

test('the box around objects leaves out endless and damaged ones', () => {
  const doc = newDocument()
  const at = (x: number, y: number) => ({ x, y })
  addEntity(doc, makeXline('XLINE', at(0, 0), at(1, 0))!)
  addEntity(doc, makeArc(at(1e100, 0), 3, 0, 90))
  expect(entitiesBox(doc.entities, new SpatialIndex(doc))).toBeNull()
  addEntity(doc, makeLine(at(1, 2), at(3, 4)))
  const box = entitiesBox(doc.entities, new SpatialIndex(doc))
  expect(box).toEqual({ minx: 1, miny: 2, maxx: 3, maxy: 4 })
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
