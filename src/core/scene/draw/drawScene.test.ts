import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../../model/document.ts'
import { makePolyline } from '../../model/entities.ts'
import { buildScene } from '../scene.ts'
import type { DrawingContext } from './drawingContext.ts'
import { drawScene } from './drawScene.ts'

test('wide contour lines, and selected ones, are stroked a few at a time: a canvas is slow with many', () => {
  const doc = newDocument()
  for (let y = 0; y < 100; y++) {
    const points = Array.from({ length: 1000 }, (_, x) => ({ x, y: 9 * y + (x % 7) }))
    addEntity(doc, makePolyline(points, false, { lineweight: 100 }))
  }
  const strokes: number[] = []
  let lines = 0
  const canvas = new Proxy({} as DrawingContext, {
    get: (_target, name) => () => {
      if (name === 'lineTo') lines++
      if (name !== 'stroke') return
      strokes.push(lines)
      lines = 0
    },
  })
  const view = { cx: 500, cy: 450, zoom: 1, width: 1000, height: 1000 }
  const highlight = new Set(doc.entities.map(({ id }) => id))
  drawScene(canvas, buildScene(doc), view, { highlight, showLineweight: true })
  expect(strokes.reduce((sum, count) => sum + count, 0)).toBe(2 * 99_900)
  expect(Math.max(...strokes)).toBeLessThan(5000)
})
