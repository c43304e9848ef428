import { expect, test } from 'vitest'
import { makePolyline } from '../../src/core/model/entities.ts'
import { describe } from './entityFacts.ts'

test('the length of a polyline is that of its arcs, not of the chords that draw them', () => {
  const halfCircle = makePolyline(
    [
      { x: 0, y: 0, bulge: 1 },
      { x: 200, y: 0 },
    ],
    true,
  )
  expect(describe(halfCircle)).toContainEqual(['Length', '514.16'])
})
