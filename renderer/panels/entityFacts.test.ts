import { expect, test } from 'vitest'
import { addBlock, newDocument } from '../../src/core/model/document.ts'
import { makeEllipse, makeInsert, makePolyline } from '../../src/core/model/entities.ts'
import { describe, measuresOf } from './entityFacts.ts'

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

test('a dynamic block goes by its own name', () => {
  const doc = newDocument()
  addBlock(doc, '*U20').effectiveName = 'Door'
  const facts = (name: string) => describe(makeInsert(name, { x: 0, y: 0 }), doc)
  expect(facts('*U20')).toContainEqual(['Block', 'Door'])
  expect(facts('Chair')).toContainEqual(['Block', 'Chair'])
})

test('an ellipse takes no ratio that files refuse', () => {
  const ellipse = makeEllipse({ x: 0, y: 0 }, { x: 2, y: 0 }, 0.5)
  const ratio = measuresOf(ellipse, 0).find(({ label }) => label === 'Ratio')
  expect([0, 1e-9, 0.001, 1, 2].filter((typed) => ratio?.change(typed))).toEqual([0.001, 1])
})
