import { expect, test } from 'vitest'
import { signedLoopArea } from '../../src/core/geometry/measure.ts'
import { addEntity, newDocument } from '../../src/core/model/document.ts'
import {
  makeArc,
  makeCircle,
  makeLine,
  makePolyline,
  makeRect,
} from '../../src/core/model/entities.ts'
import type { Entity } from '../../src/core/model/types.ts'
import { SpatialIndex } from '../../src/core/pick/spatialIndex.ts'
import { findHatchBoundary } from './hatchBoundary.ts'

const at = (x: number, y: number) => ({ x, y })

test('a plate is closed where a line misses an arc by the last digit of a file', () => {
  const doc = newDocument()
  const area = (zoom = 40) => {
    const view = { cx: 5, cy: 2, zoom, width: 1000, height: 700 }
    const loops = findHatchBoundary(doc, { x: 5, y: 2 }, { view, index: new SpatialIndex(doc) })
    return signedLoopArea(loops?.[0].pts ?? [])
  }
  addEntity(doc, makeLine({ x: 1, y: 0 }, { x: 10, y: 0 }))
  addEntity(doc, makeLine({ x: 10, y: 0 }, { x: 10, y: 4 }))
  addEntity(doc, makeLine({ x: 10, y: 4 }, { x: 0, y: 4 }))
  addEntity(doc, makeLine({ x: 0, y: 4 }, { x: 0, y: 1 }))
  addEntity(doc, makeArc({ x: 1.0000002, y: 1.0000002 }, 1, 180, 270))
  expect(area()).toBeCloseTo(39 + Math.PI / 4, 5)
  // where it reaches out of the view, too
  expect(area(200)).toBeCloseTo(39 + Math.PI / 4, 5)
  // Around it lies a site too large to be searched for the region that runs out of the view.
  const zigzag = Array.from({ length: 60_000 }, (_, i) => ({ x: 100 + i, y: (i % 2) * 9 }))
  addEntity(doc, makePolyline(zigzag))
  expect(area()).toBeCloseTo(39 + Math.PI / 4, 5)
  addEntity(doc, makeRect({ x: -5, y: -5 }, { x: 15, y: 9 }))
  expect(area()).toBeCloseTo(39 + Math.PI / 4, 5)
})

/** The areas of a lawn of 50 by 30 m and of what lies on it. */
function lawn(...objects: Entity[]): number[] {
  const doc = newDocument()
  for (const e of [makeRect(at(0, 0), at(50, 30)), ...objects]) addEntity(doc, e)
  const view = { cx: 25, cy: 15, zoom: 10, width: 1000, height: 700 }
  const loops = findHatchBoundary(doc, at(5, 5), { view, index: new SpatialIndex(doc) }) ?? []
  return loops.map(({ pts }) => Number(signedLoopArea(pts).toFixed(2)))
}

test.each([0.5, 8])(
  'a lawn leaves out what is %s m wide and misses a corner by the last digit of a file',
  (size) => {
    const end = 10 + size
    const outline = [at(10, 10), at(end, 10), at(end, end), at(10, end), at(10, 10.0004)]
    expect(lawn(makePolyline(outline))).toEqual([1500, -size * size])
  },
)

test('a lawn around ponds leaves out a small bed that misses its edge by the last digit of a file', () => {
  const bed = makePolyline([at(49.4, 0), at(49.4, 1), at(49.9996, 1)])
  const ponds = [makeCircle(at(15, 15), 10), makeCircle(at(37, 15), 10)]
  expect(lawn(bed, ...ponds)).toEqual([1499.4, -314.16, -314.16])
})
