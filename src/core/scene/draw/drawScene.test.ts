import { expect, test } from 'vitest'
import { addEntity, newDocument } from '../../model/document.ts'
import { makeHatch, makeLine, makePolyline } from '../../model/entities.ts'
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

test('a solid fill hides what was drawn before it, and nothing that came after', () => {
  const doc = newDocument()
  const square = [0, 10, 10, 0].map((x, i) => ({ x, y: i < 2 ? 0 : 10, bulge: 0 }))
  const line = (color: number) =>
    addEntity(doc, makeLine({ x: 2, y: 5 }, { x: 8, y: 5 }, { color }))
  line(1)
  addEntity(doc, makeHatch([{ pts: square, closed: true }], { solid: true, color: 2 }))
  line(3)
  const painted: unknown[] = []
  const canvas = new Proxy({} as Record<string, unknown>, {
    get: (state, name) => () => {
      if (name === 'stroke') painted.push(state.strokeStyle)
      if (name === 'fill') painted.push(state.fillStyle)
    },
  })
  const view = { cx: 5, cy: 5, zoom: 10, width: 200, height: 200 }
  drawScene(canvas as unknown as DrawingContext, buildScene(doc), view)
  expect(painted).toEqual(['rgb(255,0,0)', 'rgb(255,255,0)', 'rgb(0,255,0)'])
})
