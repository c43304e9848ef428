import { bench, describe } from 'vitest'
import { makeArc, makeCircle, makeLine, makePolyline } from '../model/entities.ts'
import type { Entity } from '../model/types.ts'
import { bboxOf } from './bounds.ts'
import { intersections } from './intersect.ts'
import { translation } from './matrix.ts'
import { tessellate } from './tessellate.ts'
import { transformEntity } from './transform.ts'

/** Ten thousand entities, mixed as in a floor plan. */
const drawing: Entity[] = Array.from({ length: 10000 }, (_, i) => {
  const p = { x: 500000 + (i % 100) * 10, y: 5400000 + Math.floor(i / 100) * 10 }
  const q = { x: p.x + 12, y: p.y + 7 }
  if (i % 10 === 0) return makeCircle(p, 5)
  if (i % 10 === 1) return makeArc(p, 8, 20, 110)
  if (i % 10 < 5)
    return makePolyline([p, { x: q.x, y: p.y }, { ...q, bulge: 0.4 }, { x: p.x, y: q.y }], true)
  return makeLine(p, q)
})

describe('10000 entities', () => {
  bench('tessellate', () => {
    for (const entity of drawing) tessellate(entity)
  })
  bench('box', () => {
    for (const entity of drawing) bboxOf(entity)
  })
  bench('intersect with the next', () => {
    for (let i = 1; i < drawing.length; i++) intersections(drawing[i - 1], drawing[i])
  })
  bench('move', () => {
    const m = translation(5, 3)
    for (const entity of drawing) transformEntity(entity, m)
  })
})
