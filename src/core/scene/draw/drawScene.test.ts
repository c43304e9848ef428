import fc from 'fast-check'
import { expect, test } from 'vitest'
import { boxesTouch } from '../../geometry/boxes.ts'
import { addEntity, newDocument } from '../../model/document.ts'
import { makeHatch, makeLine, makePolyline, makeText } from '../../model/entities.ts'
import { buildScene } from '../scene.ts'
import type { DrawingContext } from './drawingContext.ts'
import { drawScene } from './drawScene.ts'
import { colourOn } from './strokeLook.ts'

const at = (x: number, y: number) => ({ x, y })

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

test('a dashed line that would end in a gap gets a dash at its end', () => {
  const doc = newDocument()
  doc.linetypes.set('DASHED', { name: 'DASHED', description: '', pattern: [4, -2] })
  addEntity(doc, makeLine(at(0, 0), at(16.5, 0), { linetype: 'DASHED' }))
  const points: number[][] = []
  const canvas = new Proxy({} as DrawingContext, {
    get:
      (_target, name) =>
      (...point: number[]) => {
        if (name === 'moveTo' || name === 'lineTo') points.push(point)
      },
  })
  drawScene(canvas, buildScene(doc), { cx: 10, cy: 5, zoom: 10, width: 200, height: 100 })
  const xs = points.map(([x]) => Math.round(x))
  expect(xs).toEqual([0, 165, 165, 160])
})

/** At ten pixels to a unit, from too small to see to larger than the view. */
const thing = fc.record({
  kind: fc.constantFrom('line', 'text', 'fill', 'pattern', 'dense'),
  x: fc.double({ min: -5, max: 20, noNaN: true }),
  y: fc.double({ min: -5, max: 20, noNaN: true }),
  size: fc.constantFrom(0.05, 0.3, 2, 9, 40),
})

test('a solid fill hides what was drawn before it, and nothing that came after', () => {
  const view = { cx: 10, cy: 10, zoom: 10, width: 200, height: 200 }
  const isInOrder = fc.property(fc.array(thing, { maxLength: 24 }), (things) => {
    const doc = newDocument()
    for (const [i, { kind, x, y, size }] of things.entries()) {
      const color = 10 * (i + 1)
      const corners = [at(x, y), at(x + size, y), at(x + size, y + size), at(x, y + size)]
      const loops = [{ pts: corners.map((corner) => ({ ...corner, bulge: 0 })), closed: true }]
      const pattern = { solid: false, pattern: 'ANSI31', scale: kind === 'dense' ? 0.01 : 0.3 }
      if (kind === 'line') addEntity(doc, makeLine(corners[0], corners[2], { color }))
      else if (kind === 'text') addEntity(doc, makeText(corners[0], size, 'I', { color }))
      else addEntity(doc, makeHatch(loops, { color, ...(kind !== 'fill' && pattern) }))
    }
    const scene = buildScene(doc)
    const painted: unknown[] = []
    const canvas = new Proxy({} as Record<string, unknown>, {
      get: (state, name) => () => {
        if (name === 'stroke') painted.push(state.strokeStyle)
        if (name === 'fill' || name === 'fillText') painted.push(state.fillStyle)
        return { width: 1 }
      },
    })
    drawScene(canvas as unknown as DrawingContext, scene, view)
    const colours = scene.items.map(({ style }) => colourOn(true, style.color))
    for (const [i, later] of scene.items.entries()) {
      for (const [j, earlier] of scene.items.slice(0, i).entries()) {
        const fills = [later, earlier].filter((item) => item.kind === 'hatch' && item.solid)
        // What is too small to see is a dot, and hides nothing.
        if (!fills.some(({ bbox }) => bbox!.maxx - bbox!.minx > 0.1)) continue
        if (!boxesTouch(later.bbox!, earlier.bbox!) || !painted.includes(colours[i])) continue
        expect(painted.lastIndexOf(colours[j])).toBeLessThan(painted.indexOf(colours[i]))
      }
    }
  })
  fc.assert(isInOrder, { numRuns: 300 })
})
