import { expect, test } from 'vitest'
import { newDocument } from '../model/document.ts'
import { makeXline } from '../model/entities.ts'
import { infiniteItem } from './infiniteItem.ts'
import { buildScene } from './scene.ts'
import type { PathItem } from './sceneItems.ts'

test('the dashes of an endless line stay in place, whatever part of it is drawn', () => {
  const doc = newDocument()
  doc.entities.push(makeXline('XLINE', { x: 5, y: 1 }, { x: -1, y: 0 })!)
  const line = buildScene(doc).table.itemAt(0) as PathItem
  const startIn = (minx: number, maxx: number) =>
    infiniteItem(line, { minx, miny: 0, maxx, maxy: 2 }, 4)?.ops[1]
  expect(startIn(0, 30)).toBe(33)
  expect(startIn(-7.5, 11)).toBe(13)
  expect(startIn(-90, -10)).toBe(-7)
})
